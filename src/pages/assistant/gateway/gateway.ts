/*
 * Applies the assistant's proposed changes to one open canvas, takes them back, and hands out
 * views of that canvas. A commit runs from the scope check through the open editors, the
 * transaction builder and the scene store to the draft. An undo reverts the newest history step,
 * or takes the recovery path when the caller brings recovery data. Both share the records of what
 * was committed and undone here, so a repeated request is answered as a duplicate. Once disposed,
 * the gateway refuses commits, undos and adoptions as a scope mismatch, and context captures
 * answer null.
 */
import { RECEIPT_ACTION_TYPES } from '#shared/canvas/assistant/readers.ts'
import { cleanMainFrameDelivery } from '#shared/canvas/derived/frame-result.ts'
import { installDerivedFrameArtifacts } from '#shared/canvas/derived/frame-install.ts'
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { SceneCommand } from '#shared/canvas/scene/types.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import { adoptPlannedDraft, bindReceipt, canvasTransactionOf } from './adopt-change.ts'
import { projectCanvasContext } from './context-projection.ts'
import { buildTransaction } from './transaction-builder.ts'
import type {
  AuthorizedTransitionRequest,
  CanvasRuntimeGateway,
  GenerationDeliveryRunner,
  ScopeMismatch,
  TransitionResult,
  UndoIdentity,
  UndoTransitionResult,
} from './types.ts'
import { undoWithRecovery } from './undo/recovery-undo.ts'

export const GATEWAY_CONTRACT = 'assistant-canvas-gateway-v1'
const WORKFLOW_TITLE = '当前工作流'

export interface GatewayNeeds {
  readonly bridge: CanvasSceneSession
  /**
   * Writes what open editors hold, and leaves them open. Answers the nodes whose editor could not write, as during a
   * composition: a change of theirs would be lost under what the user types.
   */
  readonly flushCurrentDraft: () => readonly string[]
  readonly runtimeKey: string
  readonly workflowScopeKey: string
  readonly delivery: GenerationDeliveryRunner
}

/**
 * What stays known of a transaction under its id: enough to spot a repeat and to check the key
 * that an undo brings.
 */
interface CommittedChange {
  readonly executionKey: string
  /** Of the changes that were made here. */
  readonly inverse?: readonly SceneCommand[]
}

export function createCanvasRuntimeGateway(needs: GatewayNeeds): CanvasRuntimeGateway {
  const { bridge, delivery, flushCurrentDraft, runtimeKey, workflowScopeKey } = needs
  const { sceneStore } = bridge
  // Keyed by trimmed transaction id. Entries are never removed, they only lose their `inverse`, so
  // an old id is still recognised as a repeat.
  const committed = new Map<string, CommittedChange>()
  const executionKeys = new Set<string>()
  // `undoneIds` holds the transactions taken back, `undoIds` the ids of the undo steps. One known
  // id is enough for a plain undo to count as a repeat: after undo `u1` of `t1`, both `t1` with
  // `u2` and `t2` with `u1` answer `duplicate-undo`.
  const undoneIds = new Set<string>()
  const undoIds = new Set<string>()
  let disposed = false

  function checkScope(received: string): ScopeMismatch | undefined {
    // Disposal outranks the key, so even the right scope is refused afterwards.
    if (!disposed && received === workflowScopeKey) return undefined
    return Object.freeze({
      status: 'scope-mismatch',
      expectedWorkflowScopeKey: workflowScopeKey,
      receivedWorkflowScopeKey: received,
      reason: disposed ? 'disposed' : 'workflow-scope-mismatch',
    })
  }

  function remember(transactionId: string, change: CommittedChange): void {
    // The inverse holds two whole scenes; only a step that the history still has can be undone by it.
    const { transactionIds } = sceneStore.getHistorySnapshot()
    // Setting a key the map already has keeps its place, so the loop does not meet it again. With
    // history [b, c] and inverses stored for a and b, a is left with its execution key and b stays
    // whole.
    for (const [id, { executionKey, inverse }] of committed) {
      if (inverse && !transactionIds.includes(id)) committed.set(id, { executionKey })
    }
    committed.set(transactionId, change)
    executionKeys.add(change.executionKey)
  }

  // A refusal before the dispatch means this transaction has not touched the scene. After a
  // committed dispatch the change stands, so a later failure is reported as
  // `committed-sync-failed`, not as `rejected`.
  function commit(request: AuthorizedTransitionRequest, preparedDraft?: object): TransitionResult {
    const [transactionId, executionKey] = [request.transactionId.trim(), request.executionKey.trim()]
    const reject = (stage: 'sync' | 'adapter' | 'scene', reason: string): TransitionResult => ({
      status: 'rejected',
      transactionId: request.transactionId,
      reason,
      stage,
    })
    // Only used if the test below holds. When both the id and the key are known, the id names the
    // reason.
    const known = committed.has(transactionId) ? 'duplicate-transaction' : 'duplicate-execution-key'
    if (committed.has(transactionId) || executionKeys.has(executionKey)) {
      const key = executionKey || undefined
      const draft = bridge.flushDraft()
      return withoutAbsent({ status: 'duplicate' as const, transactionId, executionKey: key, reason: known, draft })
    }

    let unwritten: readonly string[] = []
    try {
      // The flush is skipped only if the prepared draft is the very object in `beforeDraft`; an
      // equal copy still causes a flush.
      if (!preparedDraft || preparedDraft !== request.beforeDraft) unwritten = flushCurrentDraft()
    } catch (error) {
      return reject('sync', errorMessage(error, 'draft-flush-failed'))
    }
    const built = buildTransaction(request, sceneStore)
    if (built.status === 'rejected') return reject('adapter', built.reason)
    const { changeSet, transaction } = built
    // Such an editor still holds text that the scene lacks. Only an overlap refuses the request:
    // if `n1` could not be written and the change set names just `n2`, the commit goes on.
    if (unwritten.some((id) => changeSet.nodeIds.has(id))) return reject('adapter', 'before-scene-mismatch')

    const result = sceneStore.dispatchImmediate(transaction)
    if (result.status === 'busy') {
      return {
        status: 'busy',
        transactionId,
        executionKey: result.executionKey ?? executionKey,
        reason: 'active-gesture',
      }
    }
    // The store judges repeats for itself, so a request that passed the sets above can still end
    // here. Nothing is remembered for it.
    if (result.status === 'duplicate') {
      const { reason, status } = result
      return { status, transactionId, executionKey, reason, draft: bridge.flushDraft() }
    }
    if (result.status !== 'committed') return reject('scene', result.reason)

    const { changedIds, contentChanged, geometryChanged, inverseCommands } = result.receipt
    // Must stay ahead of the draft work: if that throws, the scene has already changed, so a retry
    // must be met as a duplicate and an undo must find this entry.
    remember(transactionId, { executionKey, inverse: inverseCommands })
    const identity = canvasTransactionOf(result.receipt, executionKey)
    try {
      const planned = bindReceipt(request.afterDraft, request.proposalId.trim(), identity)
      const draft = adoptPlannedDraft(bridge, planned, changeSet, result)
      const { activeEditorChanged, selectionChanged, viewportChanged } = changeSet
      return {
        status: 'committed',
        ...identity,
        changedIds,
        contentChanged,
        geometryChanged,
        selectionChanged,
        viewportChanged,
        activeEditorChanged,
        draft,
      }
    } catch (error) {
      return {
        status: 'committed-sync-failed',
        ...identity,
        reason: errorMessage(error, 'draft-sync-failed'),
        stage: 'sync',
      }
    }
  }

  /** Undoes the newest step of the history, as long as nothing that it changed has changed since. */
  function undoNewest(identity: UndoIdentity, { executionKey, inverse = [] }: CommittedChange): UndoTransitionResult {
    const { canvasTransactionId, undoTransactionId } = identity
    if (executionKey !== identity.executionKey) return { ...identity, status: 'execution-key-mismatch' }
    // The newest applied step sits one before the cursor: with ids [a, b, c] and cursor 2, only
    // `b` passes. At cursor 0 there is nothing to undo.
    const { cursor, transactionIds } = sceneStore.getHistorySnapshot()
    if (cursor === 0 || transactionIds[cursor - 1] !== canvasTransactionId)
      return { ...identity, status: 'history-stale' }
    const scene = sceneStore.getSnapshot()
    // The inverse commands are only asked here, not run; `undo` below does the reverting. A
    // command without `validate` passes, and so does a missing inverse, which counts as an empty
    // list.
    if (inverse.some((command) => command.validate?.(scene).valid === false)) {
      return { ...identity, status: 'rejected', reason: 'command-rejected', stage: 'scene' }
    }
    const result = sceneStore.undo({ transactionId: undoTransactionId })
    if (result.status === 'duplicate') return { ...identity, status: 'duplicate-undo' }
    if (result.status !== 'committed') {
      return result.reason === 'gesture-already-active'
        ? { ...identity, status: 'busy', reason: 'active-gesture' }
        : { ...identity, status: 'rejected', reason: result.reason, stage: 'scene' }
    }
    // Noted before the draft is synced: if that throws, the step is already undone, and a second
    // try must answer `duplicate-undo`.
    undoneIds.add(canvasTransactionId)
    undoIds.add(undoTransactionId)
    const { baseRevision, changedIds, nextRevision } = result.receipt
    try {
      return { ...identity, status: 'undone', baseRevision, nextRevision, changedIds, draft: bridge.syncDraft() }
    } catch (error) {
      const reason = errorMessage(error, 'draft-sync-failed')
      // Unlike the rejections above, this one carries the revisions, because the scene did move.
      return { ...identity, status: 'rejected', reason, stage: 'sync', baseRevision, nextRevision }
    }
  }

  function undo(identity: UndoIdentity, recovery: unknown): UndoTransitionResult {
    const { canvasTransactionId, executionKey, undoTransactionId } = identity
    if (!canvasTransactionId || !executionKey || !undoTransactionId) {
      return { ...identity, status: 'transaction-not-found' }
    }
    const change = committed.get(canvasTransactionId)
    // Without recovery data only a change remembered here can be undone. With it, the id need not
    // be in `committed`, and this function makes no duplicate check of its own.
    if (recovery === undefined || recovery === null) {
      if (undoneIds.has(canvasTransactionId) || undoIds.has(undoTransactionId)) {
        return { ...identity, status: 'duplicate-undo' }
      }
      return change ? undoNewest(identity, change) : { ...identity, status: 'transaction-not-found' }
    }
    return undoWithRecovery({
      bridge,
      flushCurrentDraft,
      identity,
      recovery,
      // One recovery can undo several transactions. The undo step is itself remembered as a
      // change, so a later commit with its id or key is a duplicate.
      onCommittedIdentity(undoExecutionKey, undoneTransactionIds) {
        for (const id of undoneTransactionIds) undoneIds.add(id)
        undoIds.add(undoTransactionId)
        remember(undoTransactionId, { executionKey: undoExecutionKey })
      },
    })
  }

  return Object.freeze<CanvasRuntimeGateway>({
    contractMarker: GATEWAY_CONTRACT,
    runtimeKey,
    workflowScopeKey,
    commitAuthorizedTransition(request, options) {
      const mismatch = checkScope(request.workflowScopeKey)
      if (mismatch) return mismatch
      // One unsupported type turns the whole request away before any editor is flushed.
      const unsupportedActionTypes = request.actionTypes.filter((type) => !COMMITTED_TYPES.includes(type))
      if (unsupportedActionTypes.length > 0) return Object.freeze({ status: 'unsupported', unsupportedActionTypes })
      return Object.freeze(commit(request, options?.preparedDraft))
    },
    // Trims the ids here, since `commit` stores them trimmed and the lookups need the same form.
    undoAuthorizedTransition: ({ workflowScopeKey: received, recovery, ...ids }) =>
      checkScope(received) ??
      Object.freeze(
        undo(
          {
            canvasTransactionId: ids.canvasTransactionId.trim(),
            executionKey: ids.executionKey.trim(),
            undoTransactionId: ids.undoTransactionId.trim(),
          },
          recovery,
        ),
      ),
    adoptMetadataDraft({ draft, workflowScopeKey: received }) {
      const mismatch = checkScope(received)
      if (mismatch) return mismatch
      try {
        bridge.adoptDraftEnvelope(draft)
        return Object.freeze({ status: 'adopted', draft: bridge.syncDraft() })
      } catch (error) {
        const reason = errorMessage(error, 'draft-adoption-failed')
        // No transaction is involved, so a fixed text fills the id.
        return Object.freeze({ status: 'rejected', transactionId: 'metadata-only', reason, stage: 'sync' })
      }
    },
    installFrameArtifacts(value) {
      if (disposed) return false
      // Cleaned before the flush, so if the cleaning throws, no editor has been written yet.
      const { result, startedAt } = cleanMainFrameDelivery(value)
      flushCurrentDraft()
      return installDerivedFrameArtifacts(bridge, result, startedAt, WORKFLOW_TITLE)
    },
    runGenerationDeliveryV2: delivery.run,
    waitForGenerationIdle: delivery.waitForIdle,
    acceptGenerationTaskV1: delivery.acceptTask,
    pauseGenerationTaskV1: delivery.pauseTask,
    markUnsaved: () => void bridge.syncDraft(),
    captureContextProjection: () => (disposed ? null : projectCanvasContext(sceneStore.getSnapshot())),
    captureContextSource() {
      if (disposed) return null
      // One snapshot serves both fields, so `projection` cannot describe another scene state than
      // `snapshot`.
      const snapshot = sceneStore.getSnapshot()
      const projection = projectCanvasContext(snapshot)
      return Object.freeze({ workflowScopeKey, runtimeKey, projection, draft: bridge.readDraft(), snapshot })
    },
    getCurrentContextBinding() {
      if (disposed) return null
      const { contentRevision, geometryRevision, sceneRevision, selection } = projectCanvasContext(
        sceneStore.getSnapshot(),
      )
      const { selectionRevision } = selection
      const canvasRevision = Object.freeze({ sceneRevision, contentRevision, geometryRevision, selectionRevision })
      return Object.freeze({ runtimeKey, workflowScopeKey, canvasRevision })
    },
    dispose() {
      if (disposed) return
      disposed = true
      delivery.dispose()
    },
  })
}

/**
 * Read only when a commit is requested, after the module has loaded, so it may stand below the
 * factory.
 */
const COMMITTED_TYPES: readonly string[] = RECEIPT_ACTION_TYPES
