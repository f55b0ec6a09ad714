/*
 * Settles a run as succeeded once the same text is found in a completed item of the run and in a
 * message of the thread. `commit` compares both with the answer it was given, checks the run's
 * execution references, settles run and thread with one terminal, and then reads the result back.
 * A check that fails before the settlement leaves the run as it was; one that fails after it
 * throws without undoing anything. The paged item lookup works on its own and needs just a store's
 * `readItems`.
 */
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { type RunScope, runScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import type { RunItem, RunTerminal } from '../records/runs/types.ts'
import type { StoredMessage } from '../records/threads/types.ts'
import { threadScopeOf } from '../store/thread-of-run.ts'
import type { RuntimeStore } from '../store/types.ts'

// A run succeeds only when its answer stands in both stores: as the run's completed item and as the thread's message.

const MAX_PAGES = 32
/**
 * With the page limit this bounds a search at 32 × 2,000 = 64,000 requested items. An item further
 * back counts as not found.
 */
const PAGE_SIZE = 2_000

export interface FinalAnswerStore {
  readonly settleRunAndThread: RuntimeStore['settleRunAndThread']
  readonly runStore: Pick<RuntimeStore['runStore'], 'getRun' | 'readItems'>
  readonly threadStore: Pick<RuntimeStore['threadStore'], 'getThread' | 'verifyMessageCommit'>
}

export interface FinalAnswer {
  readonly scope: RunScope
  readonly finalItemId: string
  readonly finalMessageId: string
  readonly messageCommit: StoredMessage
  readonly output: string
  /** The run changed something outside, and all of that must be proven. */
  readonly executionExpected: boolean
  readonly reasonCode: string
}

export interface SettledAnswer {
  readonly terminal: RunTerminal
  readonly finalItem: RunItem
  readonly messageCommit: StoredMessage
}

function fail(reason: string, text: string): never {
  throw codedError(`ASSISTANT_RUNTIME_FINAL_ANSWER_${reason}`, text)
}

export async function findRunItem(
  { readItems }: Pick<RuntimeStore['runStore'], 'readItems'>,
  scope: RunScope,
  itemId: string,
): Promise<RunItem | undefined> {
  const cursors = new Set<string>()
  let before: string | undefined
  for (let pages = 0; pages < MAX_PAGES; pages += 1) {
    const { items, nextCursor } = await readItems({ scope, limit: PAGE_SIZE, ...(before && { before }) })
    const item = items.find((candidate) => candidate.itemId === itemId)
    // A cursor that comes back a second time would lead through the same pages again until the
    // limit, so it ends the search like a missing cursor does. In both cases `item` is undefined
    // here.
    if (item || nextCursor === undefined || cursors.has(nextCursor)) return item
    cursors.add(nextCursor)
    before = nextCursor
  }
  return undefined
}

export function createAssistantRuntimeFinalAnswerCoordinatorV1({
  clock,
  runtimeStore,
}: {
  readonly clock: () => number
  readonly runtimeStore: FinalAnswerStore
}) {
  const { settleRunAndThread, runStore, threadStore } = runtimeStore
  // The optional chaining lets an absent run store or thread store fail the check below with a
  // coded error, at creation and not in the middle of a commit.
  const needs = [settleRunAndThread, runStore?.getRun, runStore?.readItems]
  const threadNeeds = [threadStore?.getThread, threadStore?.verifyMessageCommit]
  if (![...needs, ...threadNeeds].every((need) => typeof need === 'function')) {
    fail('INVALID', 'coordinator ports are incomplete')
  }

  function now(): number {
    const time = clock()
    return Number.isSafeInteger(time) && time >= 0 ? time : fail('INVALID', 'clock is invalid')
  }

  async function readItem({ scope, finalItemId, output }: FinalAnswer): Promise<RunItem> {
    const item = await findRunItem(runStore, scope, finalItemId)
    // The digest is computed from the expected output, so an item with the right text but a
    // different stored digest is refused as well. A missing item fails at the first comparison.
    const isAnswer =
      item?.kind === 'final-answer' &&
      item.source === 'provider-answer' &&
      item.state === 'completed' &&
      item.content === output &&
      item.contentDigest === digest('assistant-realtime-item-content-v1', { content: output }) &&
      scopeDigest(item.scope) === scopeDigest(scope)
    return isAnswer ? item : fail('READBACK_MISMATCH', 'completed final answer item did not survive RunStore readback')
  }

  function assertMessage({ scope, finalMessageId, messageCommit, output }: FinalAnswer): void {
    // An absent commit becomes an empty object and so ends in the mismatch error. `commit` relies
    // on this check before it takes the digest out of `messageCommit`.
    const { message, messageDigest } = messageCommit ?? {}
    const isAnswer =
      message?.messageId === finalMessageId &&
      message.role === 'assistant' &&
      message.body === output &&
      message.source === 'run-final-answer' &&
      message.sourceRunId === scope.runId &&
      scopeDigest(message.scope) === scopeDigest(threadScopeOf(scope)) &&
      matches(messageDigest, HEX64_PATTERN)
    if (!isAnswer) fail('READBACK_MISMATCH', 'final ThreadStore message commit does not match the completed item')
  }

  async function assertAcceptable({ scope, executionExpected }: FinalAnswer): Promise<void> {
    const run = await runStore.getRun({ scope })
    if (!run || run.terminal) return fail('READBACK_MISMATCH', 'run cannot accept a final answer binding')
    const references = run.executionTruthRefs
    // `every` is true for an empty list, so the length has to be checked too. When execution is
    // expected, no references or one verified out of two are both refused; when it is not, a
    // single reference is refused whatever its state.
    const isProven = references.length > 0 && references.every(({ state }) => state === 'verified')
    if (executionExpected && !isProven) {
      fail('EXECUTION_EVIDENCE_MISSING', 'mutating final answer requires only verified execution references')
    }
    if (!executionExpected && references.length > 0) {
      fail('EXECUTION_EVIDENCE_UNEXPECTED', 'response-only final answer cannot absorb execution evidence')
    }
  }

  async function commit(input: FinalAnswer): Promise<SettledAnswer> {
    const answer = { ...input, scope: runScope(input.scope) }
    const { scope, finalMessageId, messageCommit, output, reasonCode } = answer
    const { runId } = scope
    const finalItem = await readItem(answer)
    assertMessage(answer)
    const { messageDigest } = messageCommit
    const proof = { scope: threadScopeOf(scope), messageId: finalMessageId, sourceRunId: runId, messageDigest }
    // Kept as a function because the thread store is asked twice: before the settlement and again
    // after it.
    const isVerified = () => threadStore.verifyMessageCommit({ ...proof, body: output })
    if ((await isVerified()) !== true) {
      fail('READBACK_MISMATCH', 'ThreadStore did not verify the final message commit')
    }
    await assertAcceptable(answer)

    const settledAt = now()
    const terminal: RunTerminal = {
      status: 'succeeded',
      reasonCode,
      finalItemId: finalItem.itemId,
      finalMessageId,
      finalMessageDigest: messageDigest,
      settledAt,
    }
    const settle = () => settleRunAndThread({ scope, terminal, now: settledAt })
    // If the thread still names this run as active, the same settlement is sent once more, with
    // the same terminal and time. There is no third attempt; a thread that still holds the run
    // fails the check below.
    if ((await settle()).thread.activeRunId === runId) await settle()

    const run = await runStore.getRun({ scope })
    const thread = await threadStore.getThread({ scope: proof.scope })
    const digestOf = (value: RunTerminal) => digest('assistant-model-task-terminal-v1', value)
    // Terminals are compared by digest, so a run that holds another one, for example with a
    // different `settledAt`, is not reported as this success.
    const hasConverged =
      run?.terminal &&
      digestOf(run.terminal) === digestOf(terminal) &&
      thread &&
      thread.activeRunId !== runId &&
      (await isVerified())
    if (!hasConverged) fail('READBACK_MISMATCH', 'terminal, thread and message owners did not converge')
    // Confirms that the item still matches after the settlement. The result carries the item from
    // the first read.
    await readItem(answer)
    return deepFreeze({ terminal, finalItem, messageCommit })
  }

  return Object.freeze({ commit })
}
