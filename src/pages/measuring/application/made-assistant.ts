import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import { createStandInRuntime } from '#pages/app/assistant/testing/stand-in-runtime.ts'
import { STATES } from '#pages/app/assistant/testing/states.ts'

/** A conversation about a film, in which the assistant is writing its answer. */
export function createMadeAssistant(scope: CanvasScope) {
  const { threads, ...state } = STATES.streaming()
  const own = Object.entries(threads).map(([threadId, thread]) => [
    threadId,
    { ...thread, scope: { ...scope, threadId } },
  ])
  const runtime = createStandInRuntime({ ...state, threads: Object.fromEntries(own) }, scope)
  const { scope: threadScope, activeRunId } = Object.values(runtime.getState().threads).find(
    (thread) => thread.activeRunId !== null && runtime.getState().runs[thread.activeRunId],
  )!

  return Object.freeze({
    port: runtime.port,
    streamAnswer(text: string): void {
      const { mainPublicReply } = runtime.getState().runs[activeRunId!]!
      const answer = { ...mainPublicReply!, text: mainPublicReply!.text + text }
      runtime.changeRun(threadScope.threadId, activeRunId!, { mainPublicReply: answer })
    },
  })
}
