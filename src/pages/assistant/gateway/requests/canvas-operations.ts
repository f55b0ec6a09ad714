/*
 * Carries out the main process's requests on the page's canvas: reading it, changing nodes,
 * capturing queries, saving, running generation steps, installing frames and moving the view. A
 * node change is turned into an answer that tells the sender whether it may plan again. Generation
 * steps and frames go to the gateway first and are then saved against a check on the draft, so
 * that 'saved' stands for a change that was found there. The operations of one instance share its
 * canvas reader, query captures and focus cues.
 */
import type { CanvasFocusRequest, CanvasSaveRequest, CanvasWriteAnswer } from '#shared/assistant/formats/main-canvas.ts'
import {
  cleanAssistantGenerationDelivery,
  isAssistantGenerationDeliverySaved,
} from '#shared/assistant/generation/delivery.ts'
import {
  cleanAssistantGenerationReservation,
  isReservedForAssistantRun,
} from '#shared/assistant/generation/reservation.ts'
import type { QueryCaptureRequest } from '#shared/assistant/formats/query-capture.ts'
import { findExecutionReceipt, receiptIdOf } from '#shared/canvas/assistant/execution-receipt.ts'
import { cleanMainFrameDelivery, verifyFramesInstalled } from '#shared/canvas/derived/frame-result.ts'
import type { CanvasDraft, GenerationNodeData } from '#shared/canvas/types.ts'
import { codedError, errorMessage } from '#shared/kit/errors.ts'
import { exactRecord, refuse } from '#shared/kit/records.ts'
import { asRecord, asText, withoutAbsent } from '#shared/kit/values.ts'
import { buildAssistantCanvasContext } from '../capture/canvas-binding.ts'
import { createCanvasReader, settleCanvas } from '../capture/canvas-reader.ts'
import { matchCanvasPlaces } from '../capture/creation-context.ts'
import { createQueryCaptures } from '../capture/query-captures.ts'
import { buildSafeCanvasSummary } from '../capture/safe-summary.ts'
import { refuseChange } from '../changes/commit-change.ts'
import { runPreparedAssistantNodeCreation } from '../changes/create-node.ts'
import { runAssistantMainNodeMutation } from '../changes/main-mutation.ts'
import type { AssistantCanvasHost, CanvasRuntimeGateway, TransitionResult } from '../types.ts'
import { createFocusCues, createGenerationFocusCues, type FocusCueHost } from './focus-cues.ts'
import type { CanvasOperations } from './request-handler.ts'
import { type SaveContext, saveWhile } from './save-steps.ts'

const fail = refuse('CANVAS_OPERATION_INVALID')

/**
 * The sender saves and reads back after "committed" alone, so everything else that reached the scene is saved here. All
 * that wrote nothing is answered alike, whatever refused it: only then does the sender know that it may plan anew.
 */
export async function answerWrite(
  result: TransitionResult,
  save: SaveContext['save'],
  userInteractionRevision?: number,
): Promise<CanvasWriteAnswer> {
  // Without a revision this is an empty object, so the answers below carry no such key at all.
  const revision = withoutAbsent({ userInteractionRevision })
  switch (result.status) {
    case 'committed':
      // The receipt id is derived from the execution key. The sender can name both in its later
      // save request, which looks for that receipt in the ledger.
      return { status: 'committed', receiptId: receiptIdOf(result.executionKey), ...revision }
    case 'duplicate':
    case 'committed-sync-failed':
      // Awaited before the answer, so a save that throws fails the request instead of being
      // reported as a finished write.
      await save()
      return { status: result.status, ...revision }
    default:
      // A result without a reason passes on its status as the reason, so the sender is always told
      // something.
      return { status: 'rejected', stage: 'adapter', reason: 'reason' in result ? result.reason : result.status }
  }
}

export interface CanvasOperationNeeds extends SaveContext, FocusCueHost {
  readonly gateway: CanvasRuntimeGateway
  readonly host: AssistantCanvasHost
}

const nodeOf = (draft: CanvasDraft, nodeId: string) => draft.nodes.find(({ id }) => id === nodeId)

/** What a page does with its canvas for the main process. */
export function createCanvasOperations(needs: CanvasOperationNeeds): CanvasOperations {
  const { gateway, getController, host } = needs
  const { capture, look, lookAtSaved } = createCanvasReader(needs)
  const deliverCue = createFocusCues(needs)
  const generationCues = createGenerationFocusCues(needs, deliverCue)
  // The controller is asked for at each use and not kept, since the workspace showing the canvas
  // can come and go.
  const queries = createQueryCaptures(() => getController()?.getUserInteractionRevision())

  const isSaved = async (isReflected: (draft: CanvasDraft) => boolean) =>
    (await saveWhile(needs, isReflected)) === 'saved'

  // Turns a null revision into undefined, the form that answerWrite drops from its answer.
  const answered = (result: TransitionResult) =>
    answerWrite(result, needs.save, getController()?.getUserInteractionRevision() ?? undefined)

  /** What could not be built or placed was not written either: then the sender may try anew. */
  function createNode(payload: unknown): TransitionResult {
    try {
      return runPreparedAssistantNodeCreation(host, capture, payload, matchCanvasPlaces)
    } catch (error) {
      // After an error the draft decides. If the node is there, the write did happen, and
      // answering 'rejected' would invite the sender to create it a second time, so the error is
      // passed on. If it is not there, the error becomes an ordinary refusal.
      const { canvasTransactionId, nodeIdentity } = asRecord(payload)
      if (nodeOf(host.getDraft(), asText(nodeIdentity))) throw error
      return refuseChange(asText(canvasTransactionId), errorMessage(error, 'assistant-create-node-failed'))
    }
  }

  return Object.freeze<CanvasOperations>({
    async context(_payload, { scope }) {
      // The canvas is settled and the draft prepared before it is looked at, so the summary and
      // the media facts come from one and the same capture.
      await settleCanvas(needs)
      host.prepareDraft?.()
      const captured = look(scope.workflowScopeKey)
      const summary = buildSafeCanvasSummary(buildAssistantCanvasContext(captured))
      return { summary, mediaCatalogFacts: captured.mediaCatalogFacts }
    },
    create: (payload) => answered(createNode(payload)),
    mutate: (payload) => answered(runAssistantMainNodeMutation(host, capture, payload)),
    async 'query-capture'(payload, { scope }) {
      // Only a beginning query looks at the canvas, and at its saved state. The four phases named
      // here pass on just their request, and any other phase is taken as a beginning.
      const query = payload as QueryCaptureRequest
      if (query.phase === 'complete') return queries.complete(query.request)
      if (query.phase === 'detail') return queries.detail(query.request)
      if (query.phase === 'graph-facts') return queries['graph-facts'](query.request)
      if (query.phase === 'release') return queries.release(query.request)
      return queries.begin(await lookAtSaved(scope.workflowScopeKey), query.request)
    },
    async save(payload) {
      const keys = ['executionKey', 'receiptId', 'canvasTransactionId'] as const
      const { canvasTransactionId, executionKey, receiptId } = exactRecord(
        payload,
        keys,
        fail,
      ) as unknown as CanvasSaveRequest
      // All three ids must agree: the receipt is found by its execution key, and then its own id
      // and its canvas transaction are compared. A receipt from another transaction does not count
      // as this write.
      const status = await saveWhile(needs, ({ assistantTaskLedger }) => {
        const receipt = findExecutionReceipt(assistantTaskLedger, executionKey)
        return receipt?.id === receiptId && receipt.canvasTransaction?.transactionId === canvasTransactionId
      })
      return { status }
    },
    async generation(payload, { scope }) {
      const delivery = cleanAssistantGenerationDelivery(payload)
      // Must run before the gateway, because it notes the user's interaction revision as it stood
      // when the run started.
      generationCues.before(scope, delivery)
      const outcome = await gateway.runGenerationDeliveryV2(delivery)
      // Any other outcome counts as done, but only for now: the draft must still show the delivery
      // once it is saved.
      const isDone = outcome !== 'rejected' && outcome !== 'recovery-required'
      const saved = isDone && (await isSaved((draft) => isAssistantGenerationDeliverySaved(draft, delivery)))
      // Not awaited, because the cue waits for painting and the answer should not. It is also
      // called after a failure, so that the revision noted for the run is forgotten; the errors
      // are therefore thrown only afterwards.
      void generationCues.after(scope, delivery, saved)
      if (outcome === 'rejected') throw codedError('GENERATION_DELIVERY_REJECTED')
      // Also covers 'recovery-required'. Unlike a rejection, it leaves open whether the result
      // reached the canvas.
      if (!saved) throw codedError('GENERATION_DELIVERY_UNCONFIRMED')
      return { saved }
    },
    async 'generation-accepted'(payload) {
      const { reservation: given, taskId } = exactRecord(payload, ['reservation', 'taskId'], fail)
      const reservation = cleanAssistantGenerationReservation(given)
      // If the gateway refuses the task, nothing is saved and the answer is false.
      const isAccepted = gateway.acceptGenerationTaskV1({ reservation, taskId: taskId as string })
      // The node must still belong to this reservation and carry this very task id; a node taken
      // over by another run does not confirm it.
      const isReflected = (draft: CanvasDraft) => {
        const node = nodeOf(draft, reservation.nodeId)
        return isReservedForAssistantRun(node, reservation) && asRecord(node?.data).runAsyncTaskId === taskId
      }
      return { saved: isAccepted && (await isSaved(isReflected)) }
    },
    async 'generation-pause'(payload) {
      const reservation = cleanAssistantGenerationReservation(exactRecord(payload, ['reservation'], fail).reservation)
      // Pausing leaves the owner fields in place, so the saved node must show both the reservation
      // and the error status.
      const isReflected = (draft: CanvasDraft) => {
        const node = nodeOf(draft, reservation.nodeId)
        return isReservedForAssistantRun(node, reservation) && (node!.data as GenerationNodeData).runStatus === 'error'
      }
      return { saved: gateway.pauseGenerationTaskV1(reservation) && (await isSaved(isReflected)) }
    },
    async frames(payload) {
      // Cleaned here to get the result that the saved draft is compared with. Malformed input
      // fails at this point, before any frame is installed.
      const { result } = cleanMainFrameDelivery(payload)
      const installed = gateway.installFrameArtifacts(payload)
      return { saved: installed && (await isSaved((draft) => verifyFramesInstalled(draft, result))) }
    },
    async focus(payload, { scope }) {
      const keys = ['cueId', 'targetNodeIds', 'userInteractionRevision', 'presentation'] as const
      const cue = exactRecord(payload, keys, fail, ['centerTargets']) as unknown as CanvasFocusRequest
      // One target is centred; three, for example, are fitted into view together.
      const behavior = cue.targetNodeIds.length === 1 ? 'center-single' : 'fit-affected'
      await deliverCue(scope, { ...cue, actionKind: 'focus-request', behavior })
    },
    'focus-state': () =>
      withoutAbsent({ userInteractionRevision: getController()?.getUserInteractionRevision() ?? undefined }),
  })
}
