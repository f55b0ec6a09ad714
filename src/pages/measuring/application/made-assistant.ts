/*
 * Plays an assistant in memory for one canvas and counts the projections it publishes. The first
 * piece given to `streamAnswer` switches the runtime to its streaming state, and later pieces
 * lengthen the same reply. `endAnswer` brings the idle state back and forgets the text.
 */
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import { createStandInRuntime, type StandInState } from '#pages/app/assistant/testing/stand-in-runtime.ts'
import { STATES } from '#pages/app/assistant/testing/states.ts'

/**
 * Both ids must exist in the streaming state, since the reply is looked up and changed under them.
 */
const WRITING_THREAD = 'thread-1'
const WRITING_RUN = 'run-2'

/** A conversation about a film. Nothing in it moves until an answer is written. */
export function createMadeAssistant(scope: CanvasScope) {
  const inScope = ({ threads, ...state }: StandInState): StandInState => ({
    ...state,
    threads: Object.fromEntries(
      Object.entries(threads).map(([threadId, thread]) => [threadId, { ...thread, scope: { ...scope, threadId } }]),
    ),
  })
  const idle = inScope(STATES.idle())
  const runtime = createStandInRuntime(idle, scope)
  let answer = ''
  let published = 0
  runtime.port.onAssistantRuntimeProjection(() => void (published += 1))

  function streamAnswer(text: string): void {
    // An empty `answer` means that none is under way. The switch has to come first, as it brings
    // in the run that is read below.
    if (answer === '') runtime.change(() => inScope(STATES.streaming()), WRITING_THREAD)
    answer += text
    const { mainPublicReply } = runtime.getState().runs[WRITING_RUN]!
    runtime.changeRun(WRITING_THREAD, WRITING_RUN, { mainPublicReply: { ...mainPublicReply!, text: answer } })
  }

  function endAnswer(): void {
    answer = ''
    runtime.change(() => idle, WRITING_THREAD)
  }

  const getProjections = () => ({ published, read: runtime.commands.length })
  return Object.freeze({ port: runtime.port, streamAnswer, endAnswer, getProjections })
}
