/*
 * Gathers the pages of a thread's submissions into one frozen array, passing the same cleaned
 * scope with each page request.
 */
import { type ThreadScope, threadScope } from '#shared/kit/runtime-scopes.ts'
import type { AssistantSubmission } from '../records/threads/types.ts'
import { readAllPages } from './page-cursors.ts'
import type { CoreThreadStore } from './types.ts'

const CODE = 'ASSISTANT_RUNTIME_SUBMISSION_LIFECYCLE'

export interface SubmissionReaderInput {
  readonly threadStore: Pick<CoreThreadStore, 'readSubmissions'>
  readonly scope: ThreadScope
}

/** Every submission of a thread, settled ones too, in the order in which they were stored. */
export async function readAssistantRuntimeSubmissionsV1(
  input: SubmissionReaderInput,
): Promise<readonly AssistantSubmission[]> {
  const { threadStore } = input
  // Checked at run time too, so a wrong store fails here with a code and not in the middle of
  // paging.
  if (typeof threadStore?.readSubmissions !== 'function') {
    throw new Error(`${CODE}_INVALID`)
  }
  const scope = threadScope(input.scope)
  return Object.freeze(
    await readAllPages(
      (page) => threadStore.readSubmissions({ scope, ...page }),
      (fault) => {
        // The fault 'limit' becomes PAGE_LIMIT and other faults become READBACK_INVALID, so no
        // partial list is returned.
        throw new Error(`${CODE}_${fault === 'limit' ? 'PAGE_LIMIT' : 'READBACK_INVALID'}`)
      },
    ),
  )
}
