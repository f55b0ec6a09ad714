/*
 * Builds the model and route pickers from one shared selector on top of the dropdown. The selector
 * derives the trigger's text and whether it can open at all; the list renders the options and,
 * where a description is supplied, a card beside the hovered or focused one. Choosing calls
 * `onSelect` here, and the same click then bubbles to the dropdown, which closes the list.
 */
import { Box, Check, Route } from 'lucide-react'
import type { ModelPickerOption, SelectionOption } from '#shared/generation/selection/options.ts'
import type { CapabilityCard } from '../frame/capability-texts.ts'
import { Dropdown, type OpenState } from './dropdown.tsx'
import { useCapabilityCard } from './use-capability-card.tsx'

interface Choice {
  readonly options: readonly (SelectionOption & Partial<ModelPickerOption>)[]
  readonly selected: string | undefined
  readonly onSelect: (value: string) => void
  /**
   * Its presence switches the cards on and replaces the tooltip's label with the option's meta
   * text.
   */
  readonly describe?: (value: string) => CapabilityCard | undefined
}

export interface SelectorProps extends Choice, OpenState {
  /** 图片, 视频 or 音频. */
  readonly mediaLabel: string
}

function OptionList({ options, selected, onSelect, describe }: Choice) {
  // The hook runs even without `describe`, as hooks must not be conditional; its handlers are then
  // simply not attached.
  const cards = useCapabilityCard((value) => describe?.(value))
  const enabled = options.filter(({ disabled }) => !disabled)
  // Just one option can be reached with Tab. If the selected one is disabled or absent, the first
  // enabled option takes over, and with none enabled there is no tab stop. The dropdown looks for
  // this tabindex when it places the first focus.
  const tabStop = enabled.find(({ value }) => value === selected) ?? enabled[0]
  return (
    <>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          role="option"
          className="canvas-v3-production-option"
          aria-selected={option.value === selected}
          aria-label={option.label}
          title={describe ? option.meta : option.label}
          tabIndex={option === tabStop ? 0 : -1}
          disabled={option.disabled}
          {...(describe && cards.bind(option.value))}
          onClick={() => onSelect(option.value)}
        >
          <span className="ui-ellipsis">{option.label}</span>
          {option.badges?.map((badge) => (
            <small key={badge}>{badge}</small>
          ))}
          <Check aria-hidden />
        </button>
      ))}
      {cards.popup}
    </>
  )
}

function Selector({
  noun,
  icon: Icon,
  ...props
}: SelectorProps & { readonly noun: string; readonly icon: typeof Box }) {
  const { options, selected, mediaLabel, active, open, onOpenChange } = props
  // An empty list disables the trigger, whatever `active` says, and its text states that nothing
  // is available.
  const hasOptions = options.length > 0
  // A selected value that is not among the options shows the invitation to choose instead of a
  // label.
  return (
    <Dropdown
      label={mediaLabel + noun}
      text={options.find(({ value }) => value === selected)?.label ?? (hasOptions ? `选择${noun}` : `暂无可用${noun}`)}
      icon={<Icon aria-hidden />}
      popup="listbox"
      active={active && hasOptions}
      open={open}
      onOpenChange={onOpenChange}
    >
      <OptionList {...props} />
    </Dropdown>
  )
}

/**
 * The two differ in noun and icon alone; the noun completes the accessible name and the
 * placeholder texts.
 */
export const ProductionModelSelector = (props: SelectorProps) => <Selector {...props} noun="模型" icon={Box} />
export const ProductionRouteSelector = (props: SelectorProps) => <Selector {...props} noun="线路" icon={Route} />
