import { useMemo, useState } from 'react'
import type { GenerationNodeData, MediaKind } from '#shared/canvas/types.ts'
import { cleanInputText } from '#shared/generation/manual/manual-input.ts'
import type { QuoteDisplayState } from '../quotes/quote-display.ts'
import { useGenerationQuote } from '../quotes/use-generation-quote.ts'
import type { ActionState, ProductionActionButtonProps } from './controls/action-button.tsx'
import { stripPromptFromInputSignature } from './frame/quote-coverage.ts'
import type { RunQuestionKind, RunQuestionProps } from './shell/run-question.tsx'
import type { NodeEditor, NodePatch } from './use-node-editor.ts'

export const NO_ROUTE = '当前模型暂无可用的线路或规格，请重新选择。'
export const PROMPT_TOO_LONG = '提示词超过当前模型支持的长度，请缩短后再生成。'

/** What an editor makes of its draft. */
export interface RunPlan<Kind extends MediaKind> {
  /** The values as they will be sent. A press saves them first: a run is checked against the saved node. */
  readonly patch: NodePatch<Kind>
  readonly canPrice: boolean
  /** What is still to be written; said on the button only, since it is no fault. */
  readonly missing: string
  /** Why the node cannot run as it is. */
  readonly issue: string
}

export interface RunAction {
  readonly quote: QuoteDisplayState
  readonly button: ProductionActionButtonProps
  /** Offered beside the button while it only fetches an earlier result. */
  readonly offerGiveUp?: () => void
  readonly question: RunQuestionProps | null
}

const withCleanTexts = <Fields extends object>(fields: Fields): Fields =>
  Object.fromEntries(
    Object.entries(fields).map(([field, value]: [string, unknown]) => [
      field,
      typeof value === 'string' ? cleanInputText(value) : value,
    ]),
  ) as Fields

function actionStateOf(data: GenerationNodeData, quote: QuoteDisplayState, active: boolean): ActionState {
  if (quote.cancelable) return 'preparing'
  if (!active) return 'running'
  if (data.runStatus === 'error') return 'retry'
  return data.generatedAsset || data.artifactOutput ? 'regenerate' : 'idle'
}

export function useRunAction<Kind extends MediaKind>(editor: NodeEditor<Kind>, plan: RunPlan<Kind>): RunAction {
  const { kind, nodeId, data, references, controller, active } = editor
  const { canPrice, missing, issue } = plan
  const patch = withCleanTexts(plan.patch)
  const owner = useMemo(() => controller.getQuoteOwner(nodeId), [controller, nodeId])
  // A signature walks the canvas, so texts count only once they are written, never key by key.
  const settings = JSON.stringify({ ...patch, prompt: undefined, voiceDescription: undefined })
  const keys = useMemo(() => {
    const quoteKey = controller.getQuoteKey(nodeId, JSON.parse(settings) as NodePatch<Kind>)
    return { quoteKey, priceKey: stripPromptFromInputSignature(quoteKey, kind === 'audio') }
    // oxlint-disable-next-line react/exhaustive-deps -- the controller reads the node and its references by itself
  }, [controller, nodeId, kind, settings, data, references])
  const isRecoverOnly = controller.isRecoverOnly(nodeId)
  const mayHavePaid = controller.mayHavePaid(nodeId)
  const [asked, setAsked] = useState<RunQuestionKind | null>(null)
  const canRun = canPrice && !missing && !issue
  const quote = useGenerationQuote({
    owner,
    ...keys,
    available: canPrice && !isRecoverOnly,
    enabled: canRun,
    requestQuote: (requestId, previewOnly) =>
      controller.quote(nodeId, previewOnly ? patch : {}, requestId, previewOnly),
  })
  const explainsOnPress = kind === 'audio' && issue !== '' && !missing
  const isEnabled = quote.cancelable || (active && (isRecoverOnly || canRun || explainsOnPress))

  function invoke(): void {
    if (!isEnabled) return
    if (quote.cancelable || isRecoverOnly) return void controller.press(nodeId)
    if (explainsOnPress) return controller.refuse(nodeId, issue)
    if (mayHavePaid) return setAsked('buy-again')
    buy()
  }

  function buy(): void {
    editor.closeDropdowns()
    editor.write()
    const expectedKey = controller.getQuoteKey(nodeId, patch)
    editor.write(patch)
    if (expectedKey && controller.getQuoteKey(nodeId) === expectedKey) void controller.press(nodeId)
  }

  function wording(): Pick<ProductionActionButtonProps, 'label' | 'caption'> {
    if (quote.cancelable || !active) return {}
    if (isRecoverOnly) return { label: '继续获取上次的结果，不会再次计费', caption: '继续获取' }
    if (mayHavePaid && !missing) return { label: '再次付费生成，上次的点数可能已经扣除', caption: '再次付费' }
    if (quote.needsConfirmation) return { label: '确认费用并生成', caption: '确认生成' }
    return { label: missing }
  }

  const state = actionStateOf(data, quote, active)
  return {
    quote,
    button: { kind, state, disabled: !isEnabled, ...wording(), onInvoke: invoke },
    offerGiveUp: active && controller.canGiveUp(nodeId) ? () => setAsked('give-up') : undefined,
    question: asked && {
      kind: asked,
      onClose: () => setAsked(null),
      onConfirm: asked === 'buy-again' ? buy : () => controller.giveUp(nodeId),
    },
  }
}
