import type { CanvasDraft } from '#shared/canvas/types.ts'
import type { AssistantFocusCueController } from '#pages/canvas/core/focus/focus-cue-controller.ts'
import type { AssistantCanvasFacade } from '../facade/canvas-facade.ts'
import type { AlreadyArranged } from '../gateway/changes/arrange-selection.ts'
import { type SaveContext, saveWhile } from '../gateway/requests/save-steps.ts'
import type { AssistantCanvasHost, CanvasRuntimeGateway, TransitionResult } from '../gateway/types.ts'

/** The shown canvas, as far as the actions of cloud runs need it. */
export interface CanvasTools extends SaveContext {
  readonly facade: Pick<
    AssistantCanvasFacade,
    | 'readAssistantCanvasMutationBindingV2'
    | 'runPreparedAssistantCanvasAction'
    | 'runPreparedAssistantMutationPlanV2'
    | 'runPreparedAssistantNodeCreation'
    | 'runPreparedAssistantSelectedLayout'
    | 'runPreparedAssistantTableCreationV2'
  >
  readonly gateway: Pick<CanvasRuntimeGateway, 'runGenerationDeliveryV2'>
  readonly host: Pick<AssistantCanvasHost, 'getAssistantCanvasScope'>
  /** Null while no workspace shows the canvas. */
  readonly getController: () => AssistantFocusCueController | null
  /** Waits until the user is through with a gesture; "ready" is false when that takes too long. */
  readonly settleBeforeWrite: () => Promise<{ readonly ready: boolean }>
}

/** What an action has come to. An "open" one is looked at again when something has happened. */
export type ActionEnd = 'settled' | 'open'

/** About a minute. After that the action waits for the next look. */
const MAX_SETTLES = 8

export async function untilIdle({ settleBeforeWrite }: Pick<CanvasTools, 'settleBeforeWrite'>): Promise<boolean> {
  for (let settles = 0; settles < MAX_SETTLES; settles += 1) if ((await settleBeforeWrite()).ready) return true
  return false
}

export type Made =
  | { readonly status: 'changed' | 'unchanged' }
  | { readonly status: 'refused'; readonly reason: string }

export function madeOf(result: TransitionResult | AlreadyArranged): Made | 'busy' {
  switch (result.status) {
    case 'busy':
      return 'busy'
    case 'already-arranged':
      return { status: 'unchanged' }
    case 'committed':
    case 'committed-sync-failed':
    case 'duplicate':
      return { status: 'changed' }
    default:
      return { status: 'refused', reason: 'reason' in result ? result.reason : result.status }
  }
}

/** Nothing has been written after "refused" and "unchanged". A gesture that has just begun holds the change up. */
export async function makeChange(
  { assertCurrent, settleBeforeWrite }: Pick<CanvasTools, 'assertCurrent' | 'settleBeforeWrite'>,
  run: () => Made | 'busy',
): Promise<Made> {
  for (let attempts = 0; attempts < MAX_SETTLES; attempts += 1) {
    await settleBeforeWrite()
    assertCurrent()
    const made = run()
    if (made !== 'busy') return made
  }
  return { status: 'refused', reason: 'active-gesture' }
}

/** The proof that the canvas holds once it is saved; null when there is none, or when it could not be saved. */
export async function readSaved<Proof>(
  tools: SaveContext,
  prove: (draft: CanvasDraft) => Proof | null,
): Promise<Proof | null> {
  const saved = await saveWhile(tools, (draft) => prove(draft) !== null)
  return saved === 'saved' ? prove(tools.readDraft()) : null
}

/** What the model is told of a refusal: only that the canvas has moved on is worth a new look at it. */
export const failureCodeOf = (reason: string): 'CANVAS_REVISION_CHANGED' | 'CANVAS_ACTION_FAILED' =>
  /(context-stale|before-facts-changed|plan-changed|canvas-revision-changed)$/.test(reason)
    ? 'CANVAS_REVISION_CHANGED'
    : 'CANVAS_ACTION_FAILED'
