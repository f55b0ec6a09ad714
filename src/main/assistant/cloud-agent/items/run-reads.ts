/*
 * Reads the items or events of a run in full, page after page, and turns a fault in the paging
 * into a coded RUN_STORE_INVALID error. Both readers hand readAllPages a callback that fetches one
 * page and a refusal that names the list.
 */
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { RunItem, RuntimeEvent } from '../../records/runs/types.ts'
import { type PageFault, readAllPages } from '../../store/page-cursors.ts'
import type { CoreRunStore } from '../../store/types.ts'
import { providerProcessRuntimeFailV1 } from './runtime-checks.ts'

const FAULTS: Readonly<Record<PageFault, string>> = {
  items: 'page is invalid',
  cursor: 'cursor is invalid',
  limit: 'page limit exceeded',
}

/**
 * The list's name leads the message, as in "run item cursor is invalid".
 */
const refusePagesOf = (list: string) => (fault: PageFault) =>
  providerProcessRuntimeFailV1('RUN_STORE_INVALID', `${list} ${FAULTS[fault]}`)

/** In the order in which they started. */
export const readAllItems = (runStore: Pick<CoreRunStore, 'readItems'>, scope: RunScope): Promise<readonly RunItem[]> =>
  readAllPages((place) => runStore.readItems({ scope, ...place }), refusePagesOf('run item'))

/**
 * Reads the whole list before it searches, so one lookup costs a full read; an unknown id gives
 * undefined.
 */
export const findRunItem = async (
  runStore: Pick<CoreRunStore, 'readItems'>,
  scope: RunScope,
  itemId: string,
): Promise<RunItem | undefined> => (await readAllItems(runStore, scope)).find((item) => item.itemId === itemId)

export const readAllRunEvents = (
  runStore: Pick<CoreRunStore, 'readEvents'>,
  scope: RunScope,
): Promise<readonly RuntimeEvent[]> =>
  readAllPages((place) => runStore.readEvents({ scope, ...place }), refusePagesOf('run event'))
