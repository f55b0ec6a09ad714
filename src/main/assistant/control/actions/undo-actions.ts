/*
 * Takes back the canvas changes of a settled run through a new run in the same thread.
 * `requestUndo` collects the verified changes, builds one undo action from them and stores it in
 * the new run's `execution-started` event. The page carries it out, and `reportUndoResult` finds
 * the action again in that event and compares the result with it. Nothing is held in memory
 * between the two calls, so the journal is the only link between them.
 */
import type { ActionOutcome } from '#shared/bridge/assistant-runtime.ts'
import { HEX64_PATTERN, isPlainObject, matches } from '#shared/kit/records.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { isCount } from '#shared/assistant/undo/contract-rules.ts'
import { undoTargetIds } from '#shared/assistant/undo/net-changes.ts'
import type { StepRecovery, TaskUndoStep, UndoAction } from '#shared/assistant/undo/types.ts'
import { cleanAssistantRuntimeUndoActionV1 } from '#shared/assistant/undo/undo-action.ts'
import type { ExecutionReference } from '../../records/runs/types.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import { type ActionContext, actionId, actionText, failAction } from './action-context.ts'
import { type ReportedStatus, unverifiedStatus } from './action-results.ts'
import type { UndoEvidenceReader } from './undo-evidence.ts'

const GOAL = '撤销助手对画布的修改'
/**
 * Limits the search for the event that holds the undo action. `requestUndo` appends that event
 * right after binding the run.
 */
const OPENING_EVENTS = 200
const OPEN = ['executing', 'verifying'] as const
/**
 * A result with a key outside this list is refused as a whole, so a new field in the page's report
 * has to be added here too.
 */
const RESULT_KEYS = ['status', 'mutationCount', 'summary', 'executionKey', 'readbackDigest']

const refuse = (text: string): never => failAction('UNDO_INVALID', text)

/**
 * Keeps only what an undo step needs and renames `undoRecovery` to `recovery`. The cast relies on
 * the cleaning at the end of `undoOf` to check the outcome.
 */
function stepOf({ actionId, executionKey, canvasTransactionId, undoTransactionId, undoRecovery }: ExecutionReference) {
  return { actionId, executionKey, canvasTransactionId, undoTransactionId, recovery: undoRecovery } as TaskUndoStep
}

function schemaOf({ schema }: StepRecovery): UndoAction['schema'] {
  switch (schema) {
    case 'assistant-selected-layout-recovery-v1':
      return 'assistant-selected-layout-undo-v1'
    case 'assistant-create-node-recovery-v1':
      return 'assistant-create-node-undo-v1'
    case 'assistant-mutation-undo-recovery-v1':
      return 'assistant-mutation-undo-v1'
    // A recovery of a plain move falls through to here, as it need not carry a schema of its own.
    default:
      return 'assistant-deterministic-move-undo-v1'
  }
}

/** Several changes are taken back together, the newest first. */
function undoOf(sourceRunId: string, changes: readonly ExecutionReference[]): UndoAction {
  // The changes arrive oldest first, and a later one may start from the result of an earlier one.
  // With moves from 100 to 140 and 140 to 180, going backwards restores 140 and then 100. The
  // input list itself is left as it was.
  const steps = changes.map(stepOf).toReversed()
  // Present because `requestUndo` refuses an empty list before it comes here.
  const newest = steps[0]!
  // A single change keeps its own kind of undo. Several share the ids of the newest, whose own
  // recovery is replaced by the list of all steps; the later `recovery` key overrides the spread
  // one.
  const undo =
    steps.length === 1
      ? { schema: schemaOf(newest.recovery), ...newest }
      : {
          schema: 'assistant-task-canvas-undo-v1',
          ...newest,
          recovery: { schema: 'assistant-task-canvas-recovery-v1', steps },
        }
  return cleanAssistantRuntimeUndoActionV1({ ...undo, sourceRunId }, refuse)
}

function recoveriesOf({ recovery }: UndoAction): readonly StepRecovery[] {
  return recovery.schema === 'assistant-task-canvas-recovery-v1'
    ? recovery.steps.map((step) => step.recovery)
    : [recovery]
}

/**
 * Checks form only. Whether the result belongs to the prepared undo is decided in
 * `assertVerified`, and only for a result that claims to be verified.
 */
function readResult(result: unknown): ActionOutcome {
  if (!isPlainObject(result)) return failAction('INVALID', 'undo result must be plain data')
  if (!Object.keys(result).every((key) => RESULT_KEYS.includes(key))) refuse('undo result contains unknown fields')
  if (!isCount(result.mutationCount)) refuse('undo mutation count is invalid')
  return { ...(result as unknown as ActionOutcome), summary: actionText(result.summary, 'undo result summary', 4_000) }
}

/**
 * The claim must name the prepared execution key, bring a well-formed digest and count exactly the
 * targets of the undo. For one moved node that is 1, so a count of 0 or 2 is refused.
 */
function assertVerified(undo: UndoAction, { executionKey, readbackDigest, mutationCount }: ActionOutcome): void {
  const isOfUndo =
    actionId(executionKey, 'undo execution key') === undo.executionKey &&
    matches(readbackDigest, HEX64_PATTERN) &&
    mutationCount === undoTargetIds(recoveriesOf(undo)).length
  if (!isOfUndo) refuse('verified undo result does not match the prepared undo')
}

export interface UndoResultInput {
  readonly scope: RunScope
  readonly undoTransactionId: string
  readonly result: unknown
}

/** Every change that a task made on the canvas can be taken back once, as a whole, by the page that shows it. */
export function createAssistantRuntimeProductUndoV1(context: ActionContext, evidence: UndoEvidenceReader) {
  const { runtimeStore, runStore, threadStore, now, newId, appendEvent, endWith } = context

  async function findUndo(scope: RunScope, undoTransactionId: string): Promise<UndoAction> {
    const { items: events } = await runStore.readEvents({ scope, limit: OPENING_EVENTS })
    // The transaction id is matched against the run's own events, so a result sent to the wrong
    // run is refused before its content is read.
    const started = events.findLast(
      ({ kind, undoAction }) => kind === 'execution-started' && undoAction?.undoTransactionId === undoTransactionId,
    )
    return started?.undoAction ?? refuse('undo result does not belong to this run')
  }

  return {
    async requestUndo(input: { readonly scope: RunScope }) {
      const source = runScope(input.scope)
      const [run, thread] = await Promise.all([
        runStore.getRun({ scope: source }),
        threadStore.getThread({ scope: threadScopeOf(source) }),
      ])
      // The checks go from the run to the thread to the changes. While an undo is still running, a
      // second request therefore stops at the busy thread and not at `run was undone before`.
      if (!run?.terminal) return refuse('only a settled run can be undone')
      if (thread?.state !== 'active' || thread.activeRunId)
        return failAction('THREAD_UNAVAILABLE', 'thread is not idle')
      const changes = await evidence.readUndoable(run)
      if (changes.length === 0) return refuse('run has no Canvas change that can be undone')
      if (await evidence.isRequested(run)) return refuse('run was undone before')
      const undoAction = undoOf(source.runId, changes)
      const scope = { ...thread.scope, runId: newId('run') }
      const createdAt = now()
      // Points to the user message of the original run, since asking for an undo adds no message
      // to the thread.
      const goal = { revision: 1, summary: GOAL, sourceMessageId: run.goal.sourceMessageId }
      // The run is bound first because the event needs it; until that event is written, `findUndo`
      // has nothing to match a result with.
      await runtimeStore.createAndBindRun({ run: { scope, kind: 'run-control', goal, createdAt }, now: createdAt })
      await appendEvent(scope, 'execution-started', { reasonCode: 'canvas-undo-dispatch', undoAction })
      return Object.freeze({ status: 'execute', scope } as const)
    },

    async reportUndoResult(input: UndoResultInput): Promise<{ readonly status: ReportedStatus }> {
      const scope = runScope(input.scope)
      const undo = await findUndo(scope, actionId(input.undoTransactionId, 'undo transaction id'))
      const run = await runStore.getRun({ scope })
      // Once a result has settled the run, a repeated report ends here and cannot change the
      // outcome.
      if (!run || run.terminal || !isOneOf(run.status, OPEN)) return refuse('undo run cannot accept a result')
      const result = readResult(input.result)
      const { summary } = result
      if (result.status === 'verified') {
        // Must come before `endWith`: a mismatch throws while the run is still open, so a correct
        // report can follow.
        assertVerified(undo, result)
        await endWith(scope, { summary, status: 'succeeded', reasonCode: 'canvas-undo-verified' })
        return Object.freeze({ status: 'succeeded' })
      }
      const onInvalid = () => refuse('undo result status is invalid')
      // The mutation count matters even without proof, because a failed undo may have changed the
      // canvas. The resulting status both ends the run and completes its reason code.
      const status = unverifiedStatus(result.status, result.mutationCount, onInvalid)
      await endWith(scope, { summary, status, reasonCode: `canvas-undo-${status}` })
      return Object.freeze({ status })
    },
  }
}
