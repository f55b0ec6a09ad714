/*
 * Shows the popup in which the pictures of an image node are acted on, in one of two modes: a list
 * of actions, or a comparison in which a click selects a picture. `CandidatePopup` holds the mode,
 * reads the toolbar model and passes choices on to the workspace, while `MidjourneyCandidateMenu`
 * draws the frame for the mode it is given. The list leads to the comparison, and nothing here
 * leads back, so the actions return only with a new mount.
 */
import { Columns2, Image, Images, LocateFixed, type LucideIcon } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { ImageCandidate } from '#shared/canvas/presentation/generation-presentations.ts'
import { clamp } from '#shared/kit/values.ts'
import { desktop } from '#pages/bridge/desktop.ts'
import { LEFT_AND_RIGHT, UP_AND_DOWN } from '#pages/ui/focus.ts'
import type { MenuBounds } from '#pages/ui/menu-placement.ts'
import type { ToolbarAnchor } from '../../menus/popup-anchor.ts'
import { useWorkspace } from '../../use-workspace.ts'
import { ToolbarPopup } from '../frame/toolbar-popup.tsx'
import type { NodeToolbarModel } from '../node/node-toolbar-model.ts'
import { MidjourneyActionPanel } from './midjourney-action-panel.tsx'
import './candidate-popup.css'

export interface MidjourneyCandidateMenuProps {
  readonly anchor: ToolbarAnchor
  readonly mode: 'actions' | 'compare'
  readonly options: readonly Pick<ImageCandidate, 'id' | 'title' | 'src' | 'role'>[]
  /**
   * Compared with the option ids; when no option has this id, no picture is marked as checked.
   */
  readonly selectedId: string
  readonly onSelect: (optionId: string) => void
  /** What the actions mode shows. */
  readonly children: ReactNode
}

/**
 * What differs between the modes when the frame is set up. The `aria-checked` selector depends on
 * the attribute that `Comparison` sets on its buttons, so the two must change together.
 */
const MODES = {
  actions: { label: '图片创作操作', preferredWidth: 228, steps: UP_AND_DOWN, firstFocus: [] },
  compare: {
    label: '图片对比',
    preferredWidth: 880,
    steps: LEFT_AND_RIGHT,
    firstFocus: ["[aria-checked='true']", 'button'],
  },
}
const PREFERRED_MAX_HEIGHT = 520

/**
 * Turns the room that the popup was given into a picture height between 60 and 360 pixels. A
 * `maxHeight` of 300 gives 228px, 520 gives 448 and is cut to 360px, and 100 gives 28 and is
 * raised to 60px.
 */
const limitPictures = (popup: HTMLElement, { maxHeight }: MenuBounds) =>
  popup.style.setProperty('--candidate-compare-height', `${clamp(maxHeight - 72, 60, 360)}px`)

export function MidjourneyCandidateMenu({ anchor, mode, children, ...comparison }: MidjourneyCandidateMenuProps) {
  const { label, preferredWidth, steps, firstFocus } = MODES[mode]
  // The mode is also the key, so a switch mounts a new popup instead of updating the old one.
  // Sizing and first focus then start afresh for the new content.
  return (
    <ToolbarPopup
      key={mode}
      anchor={anchor}
      name="mj-candidate"
      role="dialog"
      aria-label={label}
      data-mode={mode}
      dismissOn={['pointerdown', 'wheel']}
      size={{ preferredWidth, preferredMaxHeight: PREFERRED_MAX_HEIGHT }}
      onSized={limitPictures}
      firstFocus={firstFocus}
      walk={{ steps }}
    >
      {mode === 'actions' ? children : <Comparison {...comparison} />}
    </ToolbarPopup>
  )
}

function Comparison({
  options,
  selectedId,
  onSelect,
}: Omit<MidjourneyCandidateMenuProps, 'anchor' | 'mode' | 'children'>) {
  // The overview picture gets no number, so candidates are counted without it: a grid followed by
  // two pictures is labelled 总览, 候选 1, 候选 2.
  const tiles = options.filter(({ role }) => role !== 'grid')
  return (
    <>
      <h3>图片对比</h3>
      <div role="radiogroup" aria-label="图片对比">
        {options.map((option) => {
          const label = option.role === 'grid' ? '总览' : `候选 ${tiles.indexOf(option) + 1}`
          return (
            <button
              key={option.id}
              type="button"
              role="radio"
              aria-checked={option.id === selectedId}
              aria-label={label}
              title={option.title}
              onClick={() => onSelect(option.id)}
            >
              <img src={option.src} alt="" draggable={false} />
              {label}
            </button>
          )
        })}
      </div>
    </>
  )
}

function Entry(props: {
  readonly icon: LucideIcon
  readonly label: string
  readonly disabled?: boolean
  readonly onClick: () => void
}) {
  // The icon gets a capital name because JSX would take a lowercase one for an HTML tag. What
  // remains, `disabled` and `onClick`, goes to the button as it is.
  const { icon: Icon, label, ...button } = props
  return (
    <button type="button" className="ui-menu-item" {...button}>
      <Icon aria-hidden />
      {label}
    </button>
  )
}

/** What can be done with the pictures of an image node: follow them up, compare them, split them off. */
export function CandidatePopup({
  model,
  anchor,
}: {
  readonly model: NodeToolbarModel
  readonly anchor: ToolbarAnchor
}) {
  const { toolbars, slots, resourceActions, host } = useWorkspace()
  const { candidates: commands } = toolbars
  const { nodeId, mjCandidates, selectedMjCandidateId, imageCandidateSourceNodeId: sourceId } = model
  const [mode, setMode] = useState<MidjourneyCandidateMenuProps['mode']>('actions')
  const hasSeveral = mjCandidates.length > 1
  // An empty `sourceId` means that the node was not split off from another one. The divider is
  // drawn only if this holds and the Midjourney panel stands above it.
  const hasLocalEntries = hasSeveral || sourceId !== ''
  // Worked out on each render, so the split entries follow the state of the node while the popup
  // is open.
  const cannotSplit = !commands.canSplit(nodeId)

  function split(all: boolean): void {
    // Closes before the split is tried, whatever comes of it. A refusal can therefore not be shown
    // in the popup and is told in a toast.
    anchor.onClose(false)
    if (!commands.split(nodeId, all)) host.toasts.show({ text: '图片已变化，请重新选择后再拆分。', tone: 'warning' })
  }

  // The entry for the source node stays visible after that node was deleted, but disabled and with
  // a label that says so. Comparing and splitting need at least two candidates.
  return (
    <MidjourneyCandidateMenu
      anchor={anchor}
      mode={mode}
      options={mjCandidates}
      selectedId={selectedMjCandidateId}
      onSelect={(candidateId) => slots.selectImageCandidate(nodeId, candidateId)}
    >
      {model.isMidjourney && (
        <MidjourneyActionPanel
          nodeId={nodeId}
          assetId={selectedMjCandidateId}
          candidates={mjCandidates}
          independent={sourceId !== ''}
          read={desktop().readMidjourneyActions}
          onPrepare={commands.saveCanvas}
          onCreate={commands.createFollowUp}
          onClose={() => anchor.onClose(false)}
        />
      )}
      {model.isMidjourney && hasLocalEntries && <hr />}
      {hasSeveral && (
        <>
          <Entry icon={Columns2} label="图片对比" onClick={() => setMode('compare')} />
          <Entry icon={Image} label="拆出当前图片" disabled={cannotSplit} onClick={() => split(false)} />
          <Entry icon={Images} label="拆出全部图片" disabled={cannotSplit} onClick={() => split(true)} />
        </>
      )}
      {sourceId && (
        <Entry
          icon={LocateFixed}
          label={model.imageCandidateSourceAvailable ? '回到原图组' : '原图组已删除'}
          disabled={!model.imageCandidateSourceAvailable}
          onClick={() => resourceActions.selectSourceNode(sourceId)}
        />
      )}
    </MidjourneyCandidateMenu>
  )
}
