/*
 * Edits the assistant's settings: name, persona, model, spending limit per kind of material, and
 * the look of the chat panel. There is no save button; each control writes through
 * `settings.update`, and the store renders the page anew. Fields and sliders hold a draft of their
 * own and hand it on when it is committed or let go, so half-typed names and passing slider
 * positions are not stored. Updates that change a part of a setting start from the stored value,
 * not from the rendered one.
 */
import { useState } from 'react'
import { ASSISTANT_IDS } from '#shared/settings/assistant-profile.ts'
import {
  cleanLimits,
  DEFAULT_LIMITS,
  KINDS,
  type MaterialKind,
  parseAmount,
  PRESETS,
  withLimit,
} from '#shared/settings/task-spending.ts'
import { orNull } from '#shared/kit/records.ts'
import {
  AGENT_CHAT_CONTENT_FONT_SIZE_MAX,
  AGENT_CHAT_CONTENT_FONT_SIZE_MIN,
  AGENT_CHAT_PANEL_OPACITY_MAX,
  AGENT_CHAT_PANEL_OPACITY_MIN,
  type AgentChatLayout,
  normalizeAgentChatLayout,
} from '#shared/settings/chat-layout.ts'
import { Button } from '#pages/ui/button.tsx'
import { Segmented, Select, Switch, TextInput } from '#pages/ui/field.tsx'
import { ListRow, Notice } from '#pages/ui/notice.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'

const KIND_TITLES: Readonly<Record<MaterialKind, string>> = { image: '图片', video: '视频', audio: '音频' }
const PERSONAS = { olvenna: 'Olvenna', pirrasel: 'Pirrasel', tamberlyn: 'Tamberlyn' }
/**
 * The description of the name row states the same number; change both together.
 */
const LONGEST_NAME = 18

export function AssistantPage() {
  const { assistant, settings } = useApp()
  const { agentChatLayout, assistantId, coreAssistant } = useStore(settings)
  // Without a canvas `routesNewTasks` is undefined rather than false, so the persona row stays
  // hidden then, too.
  const { canvas } = useStore(assistant.conversation)
  // Merges the change into the layout that is stored at that moment, so two quick changes do not
  // undo each other, and normalizes the whole rather than the changed part.
  const changeLayout = (change: Partial<AgentChatLayout>) =>
    void settings.update((stored) => ({
      agentChatLayout: normalizeAgentChatLayout({ ...stored.agentChatLayout, ...change }),
    }))

  return (
    <div className="settings-page">
      <h4>称呼与模型</h4>
      <div className="settings-group">
        <ListRow title="名字" description="最多 18 个字。">
          <NameField
            key={coreAssistant.displayName}
            name={coreAssistant.displayName}
            onChange={(displayName) =>
              void settings.update((stored) => ({ coreAssistant: { ...stored.coreAssistant, displayName } }))
            }
          />
        </ListRow>
        {/* The application's own agent loop has no personas. */}
        {canvas?.routesNewTasks === false && (
          <ListRow title="性格">
            <Segmented
              label="性格"
              value={assistantId}
              options={ASSISTANT_IDS.map((id) => ({ value: id, label: PERSONAS[id] }))}
              onChange={(value) => void settings.update(() => ({ assistantId: value }))}
            />
          </ListRow>
        )}
        <ModelRow />
      </div>
      <h4>单个任务的生成额度</h4>
      <TaskSpending />
      <h4>对话面板</h4>
      <div className="settings-group">
        <ListRow title="位置">
          <Segmented
            label="位置"
            value={agentChatLayout.panelPlacement}
            options={[
              { value: 'docked', label: '停靠' },
              { value: 'floating', label: '浮动' },
            ]}
            onChange={(panelPlacement) => changeLayout({ panelPlacement })}
          />
        </ListRow>
        <ListRow title="文字大小">
          <Range
            label="文字大小"
            min={AGENT_CHAT_CONTENT_FONT_SIZE_MIN}
            max={AGENT_CHAT_CONTENT_FONT_SIZE_MAX}
            step={1}
            value={agentChatLayout.contentFontSize}
            describe={(value) => `${value}`}
            onChange={(contentFontSize) => changeLayout({ contentFontSize })}
          />
        </ListRow>
        <ListRow title="毛玻璃背景" description="透出面板后面的画布。">
          <Switch
            label="毛玻璃背景"
            value={agentChatLayout.panelGlassEnabled}
            onChange={(panelGlassEnabled) => changeLayout({ panelGlassEnabled })}
          />
        </ListRow>
        <ListRow title="背景不透明度">
          {agentChatLayout.panelGlassEnabled ? (
            <Range
              key="glass"
              label="背景不透明度"
              value={agentChatLayout.panelGlassOpacity}
              onChange={(panelGlassOpacity) => changeLayout({ panelGlassOpacity })}
            />
          ) : (
            <Range
              key="background"
              label="背景不透明度"
              value={agentChatLayout.panelBackgroundOpacity}
              onChange={(panelBackgroundOpacity) =>
                changeLayout({ panelBackgroundOpacity, panelBackgroundOpacityUserSet: true })
              }
            />
          )}
        </ListRow>
      </div>
    </div>
  )
}

/**
 * The page uses the stored name as the key, so a new name mounts a new field and `typed` starts
 * from it. Enter commits as leaving the field does, except while an input method is composing:
 * there Enter only accepts the characters.
 */
function NameField({ name, onChange }: { readonly name: string; readonly onChange: (name: string) => void }) {
  const [typed, setTyped] = useState(name)
  // Three outcomes: a blank name brings the old one back, an unchanged one saves nothing, any
  // other is saved trimmed, " Mo " as "Mo".
  const commit = () => (typed.trim() === '' ? setTyped(name) : typed.trim() !== name && onChange(typed.trim()))
  return (
    <TextInput
      className="settings-assistant-name"
      aria-label="助手的名字"
      maxLength={LONGEST_NAME}
      value={typed}
      onChange={(event) => setTyped(event.target.value)}
      onBlur={commit}
      onKeyDown={(event) => event.key === 'Enter' && !event.nativeEvent.isComposing && commit()}
    />
  )
}

/** The pool's default for the assistant. */
function ModelRow() {
  const { settings } = useApp()
  const { pool } = useStore(settings).model
  const models = pool.items.filter(({ capability }) => capability === 'assistant')
  // Without an assistant model there is nothing to choose, and the row is left out. The check also
  // makes `models[0]` below certain to exist.
  if (models.length === 0) return null
  // A default that is no longer in the pool falls back to the first model. That is for display:
  // nothing is stored until the user chooses.
  const chosen = models.find(({ id }) => id === pool.defaults.assistant) ?? models[0]!
  // The nested spreads replace the assistant's default and keep the pool's items and the defaults
  // of other capabilities.
  return (
    <ListRow title="模型" description="新任务使用的对话模型。">
      <Select
        label="助手的模型"
        value={chosen.id}
        options={models.map(({ id, model, title }) => ({ value: id, label: title || model }))}
        onChange={(assistant) =>
          void settings.update(({ model }) => ({
            model: { ...model, pool: { ...model.pool, defaults: { ...model.pool.defaults, assistant } } },
          }))
        }
      />
    </ListRow>
  )
}

function TaskSpending() {
  const { settings } = useApp()
  const { taskSpending } = useStore(settings)
  // Stored limits that cannot be read end up as null and lead to the warning instead of the rows.
  // They are not replaced silently, as the defaults begin without a limit; only the button does
  // that.
  const limits = orNull(() => cleanLimits(taskSpending))
  if (!limits) {
    const reset = () => void settings.update(() => ({ taskSpending: DEFAULT_LIMITS }))
    return (
      <Notice
        tone="warning"
        actions={
          <Button size="small" onClick={reset}>
            重新设置
          </Button>
        }
      >
        保存的额度无法读取。重新设置之前，新任务不能使用生成额度；重新设置会从“不限”开始，请随后选择额度。
      </Notice>
    )
  }
  return (
    <div className="settings-group">
      {KINDS.map((kind) => (
        <LimitRow
          key={kind}
          kind={kind}
          amount={limits[kind]}
          onChange={(amount) =>
            void settings.update((stored) => ({ taskSpending: withLimit(stored.taskSpending, kind, amount) }))
          }
        />
      ))}
    </div>
  )
}

/**
 * Amounts are strings throughout, in the form that is stored, and "0" means no limit.
 */
interface LimitRowProps {
  readonly kind: MaterialKind
  readonly amount: string
  readonly onChange: (amount: string) => void
}

/**
 * A choice of the segmented control, not an amount: `choose` does not pass it on.
 */
const OWN = 'own'
const UNLIMITED = '0'

function LimitRow({ kind, amount, onChange }: LimitRowProps) {
  const known = [UNLIMITED, ...PRESETS[kind]]
  // An amount that is neither unlimited nor a preset opens the row with its text field, filled in.
  // This is decided once, at mounting; afterwards `choose` alone switches it.
  const [isOwn, setIsOwn] = useState(!known.includes(amount))
  const [typed, setTyped] = useState(isOwn ? amount : '')
  // Computed at every render, so the field is marked as soon as its text cannot be used. A typed
  // "0" would be stored as unlimited, the opposite of what it says; it becomes null, is marked
  // invalid and is not saved.
  const parsed = orNull(() => parseAmount(typed))
  // Who types a zero wants to spend nothing.
  const read = parsed === UNLIMITED ? null : parsed
  const title = KIND_TITLES[kind]
  // Runs on Enter and again on leaving the field; the comparison with `amount` spares the second
  // save once the first has arrived.
  const commit = () => read !== null && read !== amount && onChange(read)

  // A preset is saved at once and closes the field. Choosing one's own amount only opens it: the
  // earlier limit stays in force until a valid amount is committed.
  function choose(value: string): void {
    setIsOwn(value === OWN)
    if (value !== OWN) onChange(value)
  }

  return (
    <ListRow title={title} description="达到额度后任务会暂停，等你决定。">
      {isOwn && (
        <TextInput
          className="settings-assistant-limit"
          inputMode="decimal"
          aria-label={`${title}额度，积分`}
          placeholder="积分"
          value={typed}
          aria-invalid={(typed !== '' && read === null) || undefined}
          onChange={(event) => setTyped(event.target.value)}
          onBlur={commit}
          onKeyDown={(event) => event.key === 'Enter' && commit()}
        />
      )}
      <Segmented
        label={`${title}额度`}
        value={isOwn ? OWN : amount}
        options={[
          ...PRESETS[kind].map((value) => ({ value, label: value })),
          { value: UNLIMITED, label: '不限' },
          { value: OWN, label: '自定' },
        ]}
        onChange={choose}
      />
    </ListRow>
  )
}

/**
 * The optional ones default to the panel's opacity: its limits, steps of 0.05 and percent. The
 * font size passes its own for all four.
 */
interface RangeProps {
  readonly label: string
  readonly value: number
  readonly onChange: (value: number) => void
  readonly min?: number
  readonly max?: number
  readonly step?: number
  readonly describe?: (value: number) => string
}

/**
 * Rounds, as products of such fractions are not exact: 0.55 * 100 gives 55.00000000000001 and is
 * shown as 55%.
 */
const percent = (value: number) => `${Math.round(value * 100)}%`

/** Shows at once what it is moved to, and saves when it is let go. */
function Range({
  label,
  value,
  onChange,
  min = AGENT_CHAT_PANEL_OPACITY_MIN,
  max = AGENT_CHAT_PANEL_OPACITY_MAX,
  step = 0.05,
  describe = percent,
}: RangeProps) {
  // Null while nobody moves the slider; then the stored value shows. The two opacity sliders have
  // different keys on the page, so a half-made move of one does not pass to the other when the
  // glass is switched.
  const [moved, setMoved] = useState<number | null>(null)
  // Releasing the pointer, releasing a key and losing focus all end here, often one after another.
  // Moving from 14 to 16 calls `onChange(16)` once: `moved` is null again by the next event, and a
  // return to the stored value saves nothing.
  function settle(): void {
    if (moved !== null && moved !== value) onChange(moved)
    setMoved(null)
  }
  return (
    <label className="settings-range">
      <input
        type="range"
        aria-label={label}
        min={min}
        max={max}
        step={step}
        value={moved ?? value}
        onChange={(event) => setMoved(event.target.valueAsNumber)}
        onPointerUp={settle}
        onKeyUp={settle}
        onBlur={settle}
      />
      <output>{describe(moved ?? value)}</output>
    </label>
  )
}
