import { join } from 'node:path'
import { linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { orNull } from '#shared/kit/records.ts'
import { openReferenceKey } from '../ledger/reference-key.ts'
import { ledgerPath, SAFE_DIAGNOSTICS_FOLDER } from '../ledger/safe-ledger.ts'
import { detailsOf } from './details.ts'
import { timelinePath } from './store.ts'
import type { TimelineLocation } from './types.ts'

/** The anonymous ones are found by the root's key. Without it they tell nothing, and nothing finds them. */
function anonymousRecords({ rootPath, workflowId }: TimelineLocation): string[] {
  const folder = join(rootPath, ...SAFE_DIAGNOSTICS_FOLDER)
  // Opening a key makes one.
  if (!linkStatusIfPresent(folder)) return []
  const workflowRef = openReferenceKey(rootPath, folder).refFor('workflow', workflowId)
  return [ledgerPath, timelinePath].map((pathOf) => pathOf(rootPath, workflowRef)).filter(linkStatusIfPresent)
}

/** The files that are kept about one canvas of a project, beside the developer's folders. Never fails. */
export const recordsOfCanvas = (canvas: TimelineLocation): string[] =>
  [detailsOf, anonymousRecords].flatMap((find) => orNull(() => find(canvas)) ?? [])
