import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { ExecutionReference } from '../../records/runs/types.ts'
import type { CoreRunStore } from '../../store/types.ts'
import { withRunCursor } from '../kernel/journal-port.ts'

export type ReferenceStore = Pick<CoreRunStore, 'getRun' | 'addExecutionReference' | 'addTerminalExecutionReference'>

/** Records what a tool has proven. A user's message may come in between, and so may the end of the run. */
export function addVerifiedReference(
  runStore: ReferenceStore,
  scope: RunScope,
  reference: ExecutionReference,
): Promise<unknown> {
  return withRunCursor(async () => {
    const run = await runStore.getRun({ scope })
    if (!run) throw new Error('HARNESS_CANVAS_RUN_MISSING')
    const input = { scope, expected: run.cursor, reference }
    return run.terminal ? runStore.addTerminalExecutionReference(input) : runStore.addExecutionReference(input)
  })
}
