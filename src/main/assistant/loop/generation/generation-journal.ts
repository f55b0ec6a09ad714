/*
 * Appends generation events to the run's stored state and publishes confirmation steps as run
 * events. Writes pass through one queue, and each reads the state afresh to get the version that
 * it appends against. Publishing reads the run itself and uses its cursor in the same way. Callers
 * get the resulting state back from write, so they need no second read.
 */
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { createQueue } from '#shared/kit/waiting.ts'
import { storeDrafts } from '../../records/generation/stored-drafts.ts'
import type { GenerationEvent, GenerationOperation, MainGenerationState } from '../../records/generation/types.ts'
import type { GenerationMethods } from '../../records/harness/run-methods.ts'
import type { AssistantRun, ExecutionReference, RuntimeEvent } from '../../records/runs/types.ts'
import type { CoreRunStore } from '../../store/types.ts'
import { withRunCursor } from '../kernel/journal-port.ts'

type DecisionKind = `confirmation-${'required' | 'approved' | 'rejected'}`

export interface ToolJournalNeeds {
  readonly runStore: GenerationMethods & Pick<CoreRunStore, 'getRun' | 'appendEvent'>
  readonly scope: RunScope
  readonly clock: () => number
  readonly addReference: (reference: ExecutionReference) => Promise<unknown>
  /** Whoever shows the run hears of each step. */
  readonly notify?: () => void
}

export type ToolJournal = ReturnType<typeof createToolJournal>

/** What the generation tool writes of its run, one after another. The same event is written once. */
export function createToolJournal({ runStore, scope, clock, addReference, notify }: ToolJournalNeeds) {
  const inTurn = createQueue()
  const read = async (): Promise<MainGenerationState> => (await runStore.readHarnessGenerations({ scope })).state

  const write = (event: GenerationEvent): Promise<MainGenerationState> =>
    inTurn(() =>
      withRunCursor(async () => {
        // The read must happen inside the queue. Read earlier, the version could be outdated by
        // the write ahead of it.
        const held = await read()
        const stored = storeDrafts(event)
        // Compares the stored text, so a repeated event returns the held state with no append and
        // no notice.
        if (held.events.includes(stored.eventJson)) return held
        const input = { scope, expectedVersion: held.version, now: clock(), ...stored }
        const { state } = await runStore.appendHarnessGeneration(input)
        notify?.()
        return state
      }),
    )

  // A call id without an operation is an error here, not an empty result.
  async function operationOf(callId: string): Promise<GenerationOperation> {
    const operation = (await read()).operations[callId]
    if (!operation) throw new Error('HARNESS_GENERATION_BINDING')
    return operation
  }

  /** Moves the run's status and tells the page. A run that is stopping asks nobody any more. */
  async function publish(
    kind: DecisionKind,
    confirmationId: string,
    facts: Pick<RuntimeEvent, 'at' | 'actionIntent' | 'evidenceDigest'>,
  ): Promise<void> {
    await withRunCursor(async () => {
      const run: AssistantRun | null = await runStore.getRun({ scope })
      if (!run || run.terminal || run.stopIntent) return
      // The same kind and confirmation give the same event id, so asking again repeats the id:
      // confirmation c1 gives confirmation-required-c1.
      const eventId = `${kind}-${confirmationId}`
      const event = { scope, goalRevision: run.goal.revision, eventId, kind, ...facts }
      await runStore.appendEvent({ expected: run.cursor, event })
    })
  }

  return Object.freeze({
    read,
    write,
    operationOf,
    publish,
    addReference,
    clock,
    getRun: () => runStore.getRun({ scope }),
  })
}
