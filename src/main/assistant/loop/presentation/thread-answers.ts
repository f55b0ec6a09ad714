/*
 * Rewrites the saved final answers of a thread so that references in their text are shown by what
 * the run's journal knew. For each such message the presenter finds the source run, replays its
 * journal into an answer presentation and applies that to the body. Work is shared on two levels:
 * one map of promises per call, and a small cache across calls for succeeded runs.
 */
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { type RunScope, runScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import type { JournalMethods } from '../../records/harness/run-methods.ts'
import { replayHarnessJournal } from '../../records/journal/replay.ts'
import {
  type AnswerPresentation,
  buildMainAnswerPresentation,
  hasMainAnswerReference,
  presentMainAnswer,
} from '../../records/presentation/answer-presentation.ts'
import type { ThreadMessage } from '../../records/threads/types.ts'
import type { CoreRunStore } from '../../store/types.ts'

const MAX_CACHED = 32

/** The answer of a run that the caller has read already. */
export interface CurrentAnswer {
  /**
   * Has to be the `scopeDigest` of the run's scope, since it is compared with that digest.
   */
  readonly scopeKey: string
  readonly answer: AnswerPresentation
}

export type PresentThreadAnswers = (
  messages: readonly ThreadMessage[],
  current?: CurrentAnswer,
) => Promise<readonly ThreadMessage[]>

/** Shows the saved answers of a thread as their runs would. What is stored, and what models read, stays as it is. */
export function createMainThreadAnswerPresenter(
  runStore: Pick<CoreRunStore, 'getRun'> & Pick<JournalMethods, 'readHarnessJournal'>,
): PresentThreadAnswers {
  /** Only of runs that succeeded: these never change again. */
  const cached = new Map<string, AnswerPresentation>()

  async function read(scope: RunScope, key: string): Promise<AnswerPresentation | undefined> {
    const run = await runStore.getRun({ scope })
    if (run?.runtimeProtocol !== MAIN_HARNESS_PROTOCOL) return undefined
    const hasSucceeded = run.terminal?.status === 'succeeded'
    // The run is loaded before the cache is asked, because its protocol and outcome decide whether
    // a cached answer may be used.
    const known = hasSucceeded ? cached.get(key) : undefined
    if (known) return known
    const { state } = await runStore.readHarnessJournal({ scope })
    const answer = buildMainAnswerPresentation(replayHarnessJournal(state, scope.runId))
    if (hasSucceeded) {
      // A map yields its keys in the order of insertion, so at 32 entries the one stored longest
      // ago goes. A hit doesn't renew an entry.
      if (cached.size >= MAX_CACHED) cached.delete(cached.keys().next().value!)
      cached.set(key, answer)
    }
    return answer
  }

  return async function present(messages, current) {
    const answers = new Map<string, Promise<AnswerPresentation | undefined>>()
    function answerOf(scope: RunScope): Promise<AnswerPresentation | undefined> {
      const key = scopeDigest(scope)
      if (current?.scopeKey === key) return Promise.resolve(current.answer)
      // The promise is stored, so messages of one run that are mapped together cause one read. A
      // failed read becomes `undefined`: the thread still shows, without titles, and the next call
      // tries again.
      const answer = answers.get(key) ?? read(scope, key).catch(() => undefined)
      answers.set(key, answer)
      return answer
    }

    return Promise.all(
      messages.map(async (message) => {
        const { role, source, sourceRunId, body } = message
        const isAnswer = role === 'assistant' && source === 'run-final-answer' && sourceRunId !== undefined
        // Tested first, so that a body without references costs no run or journal read.
        if (!isAnswer || !hasMainAnswerReference(body)) return message
        const shown = presentMainAnswer(body, await answerOf(runScope({ ...message.scope, runId: sourceRunId })))
        return shown === body ? message : Object.freeze({ ...message, body: shown })
      }),
    )
  }
}
