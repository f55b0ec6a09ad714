/*
 * Stores context checkpoints in the journal of the thread that owns the run, and reads them back
 * from the thread's derived state. A checkpoint is first prepared by the active run and later
 * finalized with a result. Both writes can be repeated: equal content answers the stored
 * checkpoint without a new record, and different content is a conflict. Lookups go through the
 * thread's scope, after which the checkpoint's own scope is compared.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { runScope, scopeDigest, threadScope } from '#shared/kit/runtime-scopes.ts'
import { cleanCheckpoint, cleanFinalize } from '../records/threads/clean-checkpoint.ts'
import { threadRulesFor, threadStoreError } from '../records/threads/fields.ts'
import type { CheckpointFinalization, ContextCheckpoint, FinalizedCheckpoint } from '../records/threads/types.ts'
import type { InputReader } from './store-inputs.ts'
import { threadScopeOf } from './thread-of-run.ts'
import type { ThreadStates } from './thread-states.ts'
import type { CoreThreadStore, RunProofPort } from './types.ts'

type CheckpointOperations = Pick<
  CoreThreadStore,
  'prepareContextCheckpoint' | 'finalizeContextCheckpoint' | 'getContextCheckpoint' | 'getLatestContextCheckpoint'
>

const { count, fail } = threadRulesFor('RECORD_INVALID')
const scopeInvalid = (text: string) => threadStoreError('SCOPE_INVALID', text)
/**
 * Compares canonical text, so the order of keys makes no difference.
 */
const isSame = (left: unknown, right: unknown) => canonicalJson(left) === canonicalJson(right)

/** The result that made a checkpoint final, as it was given. */
function resultOf({ compaction, summary, finalizedAt }: FinalizedCheckpoint): CheckpointFinalization {
  // A finalized checkpoint keeps the compaction fields apart; they are flattened here so that they
  // can be compared with a newly given result.
  return { ...compaction, ...(summary && { summary }), finalizedAt }
}

/**
 * Under policy version 2 a result must report that nothing was done: mode 'none', status
 * 'not-needed', no omissions, no summary and no model call or usage event. Other versions pass.
 */
function assertProviderInput(checkpoint: ContextCheckpoint, result: CheckpointFinalization): void {
  if (checkpoint.policyVersion !== 2) return
  const { mode, status, omissionCount, summary, modelCallRef, usageEventId } = result
  const isUntouched = mode === 'none' && status === 'not-needed' && omissionCount === 0
  if (!isUntouched || (summary ?? modelCallRef ?? usageEventId)) {
    fail('provider input checkpoint cannot be summarized or locally compacted')
  }
}

/** What a run's model was given to read, kept so that the next assembly can build on it. */
export function createCheckpointOperations(
  states: ThreadStates,
  { read, readWrite }: InputReader,
  runStore: Partial<RunProofPort>,
): CheckpointOperations {
  return {
    async prepareContextCheckpoint(input) {
      const fields = readWrite(input, ['checkpoint'], 'RECORD_INVALID', 'prepare checkpoint input')
      const checkpoint = cleanCheckpoint(fields.checkpoint)
      const { scope, checkpointId, createdAt } = checkpoint
      const state = await states.load(threadScopeOf(scope))
      // A thread that does not exist also fails here, since its active run reads as undefined.
      if (state?.record.activeRunId !== scope.runId) {
        throw threadStoreError('BINDING_INVALID', 'checkpoint run is not active')
      }
      const known = state.checkpoints.get(checkpointId)
      // The same id may come again only with the same content. Such a repeat skips the append, so
      // its expected cursor is not compared with the thread's.
      if (known && !isSame(known, checkpoint)) throw threadStoreError('CURSOR_CONFLICT', 'checkpoint id conflicts')
      if (!known) await states.append(state, fields.expected, 'checkpoint-prepared', { checkpoint }, createdAt)
      return checkpoint
    },

    async finalizeContextCheckpoint(input) {
      const keys = ['scope', 'checkpointId', 'result', 'now'] as const
      const fields = readWrite(input, keys, 'RECORD_INVALID', 'finalize checkpoint input')
      const scope = runScope(fields.scope)
      const result = cleanFinalize(fields.result)
      const now = count(fields.now, 'checkpoint publication time')
      const checkpointId = String(fields.checkpointId)
      const state = await states.load(threadScopeOf(scope))
      const checkpoint = state?.checkpoints.get(checkpointId)
      // Finalizing never creates a checkpoint; the prepare step must have been recorded first.
      if (!state || !checkpoint) return fail('prepared checkpoint does not exist')
      // The state was loaded by thread, so a checkpoint of another run in that thread can be found
      // here and has to be refused.
      if (scopeDigest(checkpoint.scope) !== scopeDigest(scope))
        throw scopeInvalid('scope does not match the stored owner')
      assertProviderInput(checkpoint, result)
      // Settled before the usage proof, so a repeat of a finished call needs neither the proof
      // port nor a second record.
      if (checkpoint.state === 'finalized') {
        if (isSame(resultOf(checkpoint), result)) return checkpoint
        throw threadStoreError('CURSOR_CONFLICT', 'checkpoint finalization conflicts')
      }
      const { usageEventId: eventId, modelCallRef } = result
      if (eventId !== undefined) {
        // The port is partial, so the method may be absent. A result that names a usage event is
        // then refused, because it cannot be proven.
        if (!runStore.verifyModelUsageEvent) return fail('usage proof port is unavailable')
        const usage = { scope, eventId, modelCallRef: modelCallRef ?? '', modelPurpose: 'context-compaction' }
        // Awaited before the append, so an unverified event leaves no record. The purpose is part
        // of the question: an event of another kind of model call is not what is asked for.
        if (!(await runStore.verifyModelUsageEvent(usage))) fail('compaction usage event was not verified')
      }
      const payload = { checkpointId, result, now }
      const next = await states.append(state, fields.expected, 'checkpoint-finalized', payload, now)
      // Read from the state after the append, so the caller gets the checkpoint as the journal
      // derives it.
      return next.checkpoints.get(checkpointId) as FinalizedCheckpoint
    },

    // An unknown thread or id gives null, while an id that belongs to another run throws.
    async getContextCheckpoint(input) {
      const fields = read(input, ['scope', 'checkpointId'], 'SCOPE_INVALID', 'get checkpoint input')
      const scope = runScope(fields.scope)
      const checkpoint = (await states.load(threadScopeOf(scope)))?.checkpoints.get(String(fields.checkpointId))
      if (checkpoint && scopeDigest(checkpoint.scope) !== scopeDigest(scope)) {
        throw scopeInvalid('scope does not match the stored owner')
      }
      return checkpoint ?? null
    },

    // Takes a thread scope, not a run scope, as the latest checkpoint may come from an earlier
    // run. The thread record names it; without that name the answer is null.
    async getLatestContextCheckpoint(input) {
      const { scope } = read(input, ['scope'], 'SCOPE_INVALID', 'get latest checkpoint input')
      const state = await states.load(threadScope(scope))
      const checkpointId = state?.record.contextCheckpointId
      if (!state || checkpointId === undefined) return null
      const checkpoint = state.checkpoints.get(checkpointId)
      // A name that leads to no checkpoint is treated like one that leads into another thread:
      // both throw, since null would read as "none yet".
      if (!checkpoint || scopeDigest(threadScopeOf(checkpoint.scope)) !== scopeDigest(state.record.scope)) {
        throw scopeInvalid('latest checkpoint escaped the active thread')
      }
      return checkpoint
    },
  }
}
