/*
 * Opens the canvas a thread belongs to and turns its threads into a frozen list of ids, titles and
 * update times. The digest covers the canvas scope, not the thread's, so activeThreadId is what
 * marks the asking thread.
 */
import { codedError } from '#shared/kit/errors.ts'
import { scopeDigest, type ThreadScope } from '#shared/kit/runtime-scopes.ts'
import type { AssistantThread } from '../../records/threads/types.ts'
import { canvasScopeOf } from '../../store/thread-of-run.ts'
import type { RuntimeStore } from '../../store/types.ts'
import type { CanvasRuntimeReference } from '../../tasks/model-task-runtime.ts'

const MAX_SUMMARIES = 200

/** The threads of a canvas as a new task's model may know them, its own first. */
export async function readCanvasRuntimeReference(
  threadStore: Pick<RuntimeStore['threadStore'], 'openCanvas'>,
  scope: ThreadScope,
): Promise<CanvasRuntimeReference> {
  const canvasScope = canvasScopeOf(scope)
  const { threads } = await threadStore.openCanvas({ canvasScope })
  const isOwn = (thread: AssistantThread) => thread.scope.threadId === scope.threadId
  const own = threads.find(isOwn)
  // A canvas that does not list the asking thread is an error; going on would name an active
  // thread with no summary.
  if (!own) {
    throw codedError('ASSISTANT_RUNTIME_IPC_SCOPE_MISMATCH', 'active thread is missing from its Canvas runtime')
  }
  // Putting the own thread first before the cut keeps it within the cap: of 250 threads, it and
  // the first 199 others remain.
  const ordered = [own, ...threads.filter((thread) => !isOwn(thread))].slice(0, MAX_SUMMARIES)
  return Object.freeze<CanvasRuntimeReference>({
    schema: 'assistant-runtime-canvas-ref-v1',
    storeVersion: 1,
    scopeDigest: scopeDigest(canvasScope),
    activeThreadId: scope.threadId,
    threadSummaries: Object.freeze(
      ordered.map((thread) =>
        Object.freeze({ threadId: thread.scope.threadId, title: thread.title, updatedAt: thread.updatedAt }),
      ),
    ),
  })
}
