/*
 * Brings the reference to a verified canvas change into its run and confirms that the run holds
 * it. A reported action is turned into a reference, noted as verified in this process, appended
 * under the run's cursor and then read back. Repeating this is harmless for an identical
 * reference, while a differing one for the same change is refused. `awaitVerifiedExecutionTruth`
 * puts a time limit around the whole path and turns what goes wrong on it into a recovery error.
 */
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord } from '#shared/kit/values.ts'
import { within } from '#shared/kit/waiting.ts'
import { executionDigestOf } from '../../records/runs/clean-execution.ts'
import type { AssistantRun, ExecutionReference } from '../../records/runs/types.ts'
import type { CoreRunStore } from '../../store/types.ts'
import {
  assistantProviderCanvasExecutionReferenceV1,
  failTruth,
  matchingReferences,
  type ReportedAction,
} from '../evidence/execution-reference.ts'
import { recoveryError } from '../evidence/recovery-error.ts'

// A change of the canvas counts for the rest of the system once its run holds a reference to it. What cannot be brought
// there in time is uncertain, and is never told as a failure: the change was made.

const MAX_ATTEMPTS = 4
export const MAX_TRUTH_WAIT = 30_000
const RECOVERY = 'ASSISTANT_RUNTIME_PRODUCT_PROVIDER_CANVAS_EXECUTION_TRUTH_RECOVERY_REQUIRED'

/** What the owners of outside work have verified in this process. The run store takes no other reference. */
export interface VerifiedReferences {
  readonly note: (reference: ExecutionReference) => void
}

export interface ExecutionTruthNeeds<Prepared, Identity> {
  readonly runtimeStore: {
    readonly runStore: Pick<CoreRunStore, 'getRun' | 'addExecutionReference' | 'addTerminalExecutionReference'>
  }
  readonly verifiedReferences: VerifiedReferences
  readonly referenceIdentity: (scope: RunScope, reference: Prepared) => Identity
  readonly readReported: (identity: Identity) => Promise<ReportedAction>
  readonly executionTruthWaitMs?: number
}

const isRecoveryRequired = (error: unknown): boolean => asRecord(error).toolExecutionRecoveryRequired === true

/**
 * Two references are the same when their digests are; `matchesOf` is wider and also finds
 * references that belong to the same change but carry other evidence.
 */
const isSame = (left: ExecutionReference, right: ExecutionReference): boolean =>
  executionDigestOf(left) === executionDigestOf(right)

const matchesOf = ({ executionTruthRefs }: AssistantRun, wanted: ExecutionReference) =>
  matchingReferences(executionTruthRefs, wanted)

export function createAssistantProviderCanvasExecutionTruth<Prepared, Identity>(
  needs: ExecutionTruthNeeds<Prepared, Identity>,
) {
  const { executionTruthWaitMs: wait = MAX_TRUTH_WAIT, readReported, referenceIdentity, verifiedReferences } = needs
  const { runStore } = needs.runtimeStore
  // Zero, fractions and anything above the limit are refused at construction, so a wrong setting
  // does not show up first in the middle of an action.
  if (!Number.isSafeInteger(wait) || wait < 1 || wait > MAX_TRUTH_WAIT) {
    throw codedError('ASSISTANT_RUNTIME_PRODUCT_INVALID', 'execution truth wait is invalid')
  }

  const readRun = async (scope: RunScope): Promise<AssistantRun> => {
    const run = await runStore.getRun({ scope })
    if (!run) throw codedError('ASSISTANT_RUNTIME_PRODUCT_RUN_UNAVAILABLE', 'run does not exist')
    return run
  }

  /** False when the run does not hold it yet. */
  function holds(run: AssistantRun, reference: ExecutionReference): boolean {
    // There are three outcomes: no match means it can be appended, an identical match means it is
    // done, and a match with other contents throws, because appending would give one change two
    // proofs.
    const held = matchesOf(run, reference)
    if (held.length === 0) return false
    return held.some((each) => isSame(each, reference)) || failTruth('execution reference changed during a replay')
  }

  /** A run may end while its change is recorded; it still takes the proof then. */
  async function add(scope: RunScope, reference: ExecutionReference): Promise<void> {
    // Each round reads the run again to get a fresh cursor. The loop has no condition of its own:
    // it ends by a return or by the throw at the last attempt.
    for (let attempt = 1; ; attempt += 1) {
      const run = await readRun(scope)
      if (holds(run, reference)) return
      // The method is taken off the store and called on its own, so an implementation must not
      // depend on `this`.
      const append = run.terminal ? runStore.addTerminalExecutionReference : runStore.addExecutionReference
      if (typeof append !== 'function') failTruth('run store takes no execution references')
      try {
        await append({ expected: run.cursor, scope, reference })
        return
      } catch (error) {
        // An append can fail although the reference is in the run, for example when another caller
        // recorded it first. That counts as success whatever the error was.
        const now = await readRun(scope)
        if (matchesOf(now, reference).some((each) => isSame(each, reference))) return
        const code = errorCode(error) ?? ''
        // The run was open when this round read it and has ended since. The next round then picks
        // the terminal method.
        const hasEnded = !run.terminal && now.terminal !== undefined && code.includes('EXECUTION_EVIDENCE_MISSING')
        // Only a moved cursor or a run that has just ended is worth another round; other errors go
        // straight to the caller.
        if (attempt === MAX_ATTEMPTS || !(code.includes('CURSOR_CONFLICT') || hasEnded)) throw error
      }
    }
  }

  async function recordExecutionReference(
    scope: RunScope,
    reported: ReportedAction,
  ): Promise<ExecutionReference | undefined> {
    if (reported.result?.status !== 'verified') return undefined
    const reference = assistantProviderCanvasExecutionReferenceV1(reported)
    // Has to come before the append, because the run store takes only references that were noted
    // here.
    verifiedReferences.note(reference)
    await add(runScope(scope), reference)
    return reference
  }

  async function project(scope: RunScope, prepared: Prepared): Promise<true> {
    const reported = await readReported(referenceIdentity(scope, prepared))
    if (reported.status !== 'reported' || reported.result?.status !== 'verified') failTruth('action is not verified')
    // The check above has made sure that the result is verified, so this cannot be undefined.
    const reference = (await recordExecutionReference(scope, reported))!
    // Reads the run once more instead of relying on the append. Exactly one match is accepted: a
    // second one fails even if the first is identical.
    const [held, ...others] = matchesOf(await readRun(scope), reference)
    const isHeld = held !== undefined && others.length === 0 && isSame(held, reference)
    return isHeld || failTruth('run does not hold the execution reference')
  }

  return Object.freeze({
    recordExecutionReference,
    /** Resolves once the run holds the proof. What comes too late is still recorded. */
    async awaitVerifiedExecutionTruth(given: RunScope, prepared: Prepared): Promise<void> {
      const scope = runScope(given)
      let cause: unknown
      try {
        // `project` resolves to true, so any other answer means that the wait ended first.
        if (await within(wait, project(scope, prepared))) return
      } catch (error) {
        // An error that already asks for recovery keeps its own code; others become the cause of
        // the general one.
        if (isRecoveryRequired(error)) throw error
        cause = error
      }
      throw recoveryError(RECOVERY, 'verified canvas change is not in its run yet', cause)
    },
  })
}

export type ExecutionTruth = ReturnType<typeof createAssistantProviderCanvasExecutionTruth>
