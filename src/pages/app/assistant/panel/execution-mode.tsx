/*
 * Lets the user choose how new tasks may spend points, and spells out the limits that come with
 * the choice. Mode and offer come from the sending store; the component asks for a refresh on
 * mounting and whenever the spending settings change, and renders again when the store does.
 * Choosing writes the mode to that store and closes the menu, while the limits themselves are
 * changed only in the settings.
 */
import { Check, ChevronDown, ShieldCheck, Zap } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { ExecutionModeOffer } from '#shared/assistant/runtime/execution-modes.ts'
import { KINDS, type MaterialKind } from '#shared/settings/task-spending.ts'
import { Button } from '#pages/ui/button.tsx'
import { UP_AND_DOWN } from '#pages/ui/focus.ts'
import { Popup } from '#pages/ui/popup.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import type { ExecutionMode } from '../conversation/sending.ts'
import { placeAbove } from './place-above.ts'
import { useSurface } from './surface.ts'

/**
 * The Record type makes the compiler demand a name for each MaterialKind, so a new kind cannot go
 * unnamed.
 */
export const KIND_NAMES: Readonly<Record<MaterialKind, string>> = { image: '图片', video: '视频', audio: '音频' }

/**
 * Amounts are strings, and exactly '0' stands for no limit rather than for nothing allowed.
 */
const limitText = (amount: string) => (amount === '0' ? '不限' : `${amount} 积分`)

/**
 * An offer comes in one of two shapes, told apart by whether it has materialLimits: a limit per
 * kind of material, or one for the conversation and one for generation.
 */
function describeLimits(offer: ExecutionModeOffer): string {
  if ('materialLimits' in offer) {
    // KINDS sets the order. Limits of '0' for image and '50' for video read "图片 不限" and "视频 50
    // 积分".
    const limits = KINDS.map((kind) => `${KIND_NAMES[kind]} ${limitText(offer.materialLimits[kind])}`)
    return `每个任务：${limits.join('，')}，最多生成 ${offer.maxGenerationRequests} 次。`
  }
  // These amounts are printed as they are, without the reading of '0' as unlimited.
  const { generationMaxChargePoints, maxGenerationRequests, modelMaxChargePoints } = offer
  return `每个任务：对话最多 ${modelMaxChargePoints} 积分，生成最多 ${generationMaxChargePoints} 积分、${maxGenerationRequests} 次。`
}

const MODES: readonly { readonly mode: ExecutionMode; readonly title: string; readonly hint: string }[] = [
  { mode: 'generation-confirm', title: '生成前确认', hint: '每次花积分生成素材之前，都先让你确认。' },
  { mode: 'automatic', title: '自动生成', hint: '在任务额度以内直接生成，不再逐次询问。' },
]

/** How far a new task may spend. It is not shown where new tasks have no such choice. */
export function ExecutionModeButton({ disabled }: { readonly disabled: boolean }) {
  const { assistant, openSettings, settings } = useSurface()
  const { mode, offer } = useStore(assistant.sending.modes)
  const { taskSpending } = useStore(settings)
  /** The pressed button, while its menu is open. */
  const [trigger, setTrigger] = useState<HTMLElement | null>(null)
  // The offer names the limits under which it was made.
  useEffect(() => void assistant.sending.refreshModes(), [assistant, taskSpending])
  // Tested before the offer, so that unreadable limits still leave a way into the settings even
  // when there is no offer. This button also ignores disabled.
  if (taskSpending.schema === 'assistant-material-limits-invalid') {
    return (
      <Button size="small" variant="quiet" className="chat-mode" data-broken onClick={openSettings}>
        任务额度无法读取，请重新设置
      </Button>
    )
  }
  if (!offer) return null
  // The assertion holds only while MODES lists each ExecutionMode; a mode added to the type needs
  // an entry there too.
  const current = MODES.find((each) => each.mode === mode)!

  function choose(next: ExecutionMode): void {
    assistant.sending.setMode(next)
    setTrigger(null)
  }

  // The popup exists only while a trigger is set, and the trigger is also what it is placed
  // against. Focus starts on the checked mode, and arrow keys walk the items.
  return (
    <>
      <Button
        size="small"
        variant="quiet"
        className="chat-mode"
        icon={mode === 'automatic' ? Zap : ShieldCheck}
        aria-haspopup="menu"
        aria-expanded={trigger !== null}
        title="新任务花费积分的方式"
        disabled={disabled}
        onClick={({ currentTarget }) => setTrigger(trigger ? null : currentTarget)}
      >
        {current.title}
        <ChevronDown aria-hidden />
      </Button>
      {trigger && (
        <Popup
          role="menu"
          aria-label="新任务花费积分的方式"
          className="chat-modes"
          trigger={trigger}
          place={(popup) => placeAbove(popup, trigger)}
          dismissOn={['pointerdown', 'focusin', 'blur']}
          firstFocus={['[aria-checked="true"]']}
          returnsFocus
          walk={{ steps: UP_AND_DOWN }}
          onClose={() => setTrigger(null)}
        >
          {MODES.map((each) => (
            <button
              key={each.mode}
              type="button"
              role="menuitemradio"
              aria-checked={each.mode === mode}
              className="ui-menu-item"
              onClick={() => choose(each.mode)}
            >
              <span>
                <strong>{each.title}</strong>
                <small>{each.hint}</small>
              </span>
              {each.mode === mode && <Check aria-hidden />}
            </button>
          ))}
          <hr />
          <p>{describeLimits(offer)}</p>
          <button type="button" role="menuitem" className="ui-menu-item" onClick={openSettings}>
            调整额度…
          </button>
        </Popup>
      )}
    </>
  )
}
