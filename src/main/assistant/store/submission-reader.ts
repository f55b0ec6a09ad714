import { type ThreadScope, threadScope } from '#shared/kit/runtime-scopes.ts'
import type { AssistantSubmission } from '../records/threads/types.ts'
import { MAX_PAGE_LIMIT } from './page-cursors.ts'
import type { CoreThreadStore } from './types.ts'

const MAX_PAGES = 32
const READBACK_INVALID = 'ASSISTANT_RUNTIME_SUBMISSION_LIFECYCLE_READBACK_INVALID'

export interface SubmissionReaderInput {
  readonly threadStore: Pick<CoreThreadStore, 'readSubmissions'>
  readonly scope: ThreadScope
}

/** Every submission of a thread, settled ones too, in the order in which they were stored. */
export async function readAssistantRuntimeSubmissionsV1(
  input: SubmissionReaderInput,
): Promise<readonly AssistantSubmission[]> {
  const { threadStore } = input
  if (typeof threadStore?.readSubmissions !== 'function') {
    throw new Error('ASSISTANT_RUNTIME_SUBMISSION_LIFECYCLE_INVALID')
  }
  const scope = threadScope(input.scope)
  const submissions: AssistantSubmission[] = []
  const cursors = new Set<string>()
  let before: string | undefined
  for (let pages = 0; pages < MAX_PAGES; pages += 1) {
    const page = await threadStore.readSubmissions({ scope, limit: MAX_PAGE_LIMIT, ...(before && { before }) })
    if (!Array.isArray(page?.items)) throw new Error(READBACK_INVALID)
    submissions.push(...page.items)
    const { nextCursor } = page
    if (nextCursor === undefined) return Object.freeze(submissions)
    if (typeof nextCursor !== 'string' || cursors.has(nextCursor)) throw new Error(READBACK_INVALID)
    cursors.add(nextCursor)
    before = nextCursor
  }
  throw new Error('ASSISTANT_RUNTIME_SUBMISSION_LIFECYCLE_PAGE_LIMIT')
}
