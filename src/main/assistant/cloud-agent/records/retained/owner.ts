/*
 * Carries out a retained tool call in two steps. prepare reads the accepted call and turns it into
 * a preparation; executeVerified takes the arguments out of that preparation and either reads from
 * the start descriptor or commits to the thread. What the model is to hear, refusals included,
 * comes back as a result body, while an unexpected fault is thrown and so yields no answer. No
 * state is kept between calls: a repeated call is recognised by its ids, which go along with each
 * write.
 */
import { errorCode } from '#shared/kit/errors.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import type { AcceptedToolIdentity } from '../../../records/tools/accepted-identity.ts'
import { atCurrentCursor } from '../../../store/current-cursor.ts'
import { threadScopeOf } from '../../../store/thread-of-run.ts'
import type { SharedThreadStore } from '../../../store/types.ts'
import { PRESENT_PROMPT_TOOL_NAME, THREAD_TITLE_TOOL_NAME } from '../../catalogue/tool-names.ts'
import { CATALOG_V2 } from '../../schema/catalog-binding.ts'
import { fail } from '../../schema/fields.ts'
import type { ProviderStartDescriptor } from '../../types.ts'
import { type AcceptedSourceStore, createAssistantProviderAcceptedSourceReaderV2 } from '../accepted-source.ts'
import {
  cleanArguments,
  committedBody,
  failureBody,
  permissionFor,
  readBody,
  READING_NAMES,
  type ResultBody,
  type RetainedTool,
} from './contract.ts'
import { argumentsTextOf, createPreparation, type RetainedPreparation } from './preparation.ts'

export interface RetainedToolsStore extends AcceptedSourceStore {
  readonly threadStore: Pick<
    SharedThreadStore,
    'getThread' | 'suggestThreadTitle' | 'appendPresentationArtifact' | 'readPresentationArtifactCommit'
  >
}

const ATTEMPTS = 3
/** The thread was closed, named by its user, or has moved on to another model call. */
const REFUSALS = ['THREAD_STORE_LIFECYCLE_CONFLICT', 'THREAD_STORE_BINDING_INVALID']

/** Answers the calls that need no page. A thread takes the same call only once, however often it is carried out. */
export function createAssistantProviderRetainedToolsOwnerV2(runtimeStore: RetainedToolsStore, clock = Date.now) {
  /** Repeated when something else was written to the thread meanwhile. */
  function commit(
    { modelCallRef, scope: run, toolCallId }: AcceptedToolIdentity,
    toolName: RetainedTool,
    given: UnknownRecord,
  ): Promise<unknown> {
    const { threadStore } = runtimeStore
    const scope = threadScopeOf(run)
    const { runId } = run
    // The ids stay the same over all attempts, so a repeated write still names the same call.
    const call = { scope, modelCallRef, toolCallId }
    // One object serves the append and the lookup after a failure, so the lookup asks for exactly
    // what was to be written.
    const card = { ...call, sourceRunId: runId, ...given } as Parameters<
      typeof threadStore.readPresentationArtifactCommit
    >[0]
    const write = () =>
      atCurrentCursor(ATTEMPTS, async () => {
        // Read inside the repeated function, because each attempt needs the cursor as it stands
        // then. A cursor taken once outside would still be out of date on the next attempt.
        const thread = await threadStore.getThread({ scope })
        // A thread that is gone is no error: null becomes THREAD_NOT_ELIGIBLE in executeVerified.
        if (!thread) return null
        const at = { expected: thread.cursor, now: clock() }
        return toolName === THREAD_TITLE_TOOL_NAME
          ? threadStore.suggestThreadTitle({ ...at, ...call, runId, title: given.title as string })
          : threadStore.appendPresentationArtifact({ ...at, ...card })
      })
    // Only the prompt gets a second look, through the lookup that the store has for presentation
    // artifacts. A title that fails to be written just throws.
    return toolName === PRESENT_PROMPT_TOOL_NAME
      ? write().catch(async (error: unknown) => {
          // After a failed write it is open whether the artifact was stored, so the thread is
          // asked. Any other error already says what happened.
          if (errorCode(error) !== 'THREAD_STORE_IO_FAILED') throw error
          // When the lookup fails as well, the first error is thrown, since it is the one that
          // tells what went wrong.
          const found = await threadStore.readPresentationArtifactCommit(card).catch(() => Promise.reject(error))
          return found
        })
      : write()
  }

  return Object.freeze({
    /** Not in the run's turn: it reads the run as everybody does. */
    async prepare(identity: AcceptedToolIdentity, toolName: RetainedTool): Promise<RetainedPreparation> {
      // The reader is told which tool, permission and catalogue to expect.
      const expected = { toolName, permission: permissionFor(toolName), catalogVersion: CATALOG_V2 } as const
      const reader = createAssistantProviderAcceptedSourceReaderV2({ runtimeStore, expected })
      return createPreparation(identity, toolName, await reader.read(identity))
    },

    /** In the run's turn, so that a stop comes before the call or after its sealed answer. */
    async executeVerified(preparation: RetainedPreparation, start: ProviderStartDescriptor): Promise<ResultBody> {
      const { identity, toolName } = preparation
      const given = cleanArguments(toolName, argumentsTextOf(preparation))
      // Refused arguments are answered before the thread is touched, so they leave no trace there.
      if (!given) return failureBody(toolName, 'ARGUMENTS_INVALID')
      if (isOneOf(toolName, READING_NAMES)) return readBody(start, toolName, given)
      try {
        const answer = await commit(identity, toolName, given)
        if (!answer) return failureBody(toolName, 'THREAD_NOT_ELIGIBLE')
        const { status } = answer as { readonly status: string }
        // Comes from the lookup after a failed write: the thread does not hold the prompt, and the
        // model is told that it may be sent again.
        if (status === 'absent') return failureBody(toolName, 'THREAD_COMMIT_ABSENT')
        return status === 'accepted'
          ? committedBody(toolName, given)
          : fail('TAIL_INVALID', 'the thread did not take the call')
      } catch (error) {
        // Only the two listed codes count as the thread's refusal. Turning other errors into an
        // answer would seal a passing fault as final.
        if (isOneOf(errorCode(error), REFUSALS)) return failureBody(toolName, 'THREAD_NOT_ELIGIBLE')
        throw error
      }
    },
  })
}
