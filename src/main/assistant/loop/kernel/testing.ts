/*
 * Gives kernel tests an in-memory journal and a tool that succeeds by default. The journal keeps
 * its events in one array whose length is the version, so an append must name the length it last
 * saw. Setting stopRequested by hand changes which appends are still taken.
 */
import { codedError } from '#shared/kit/errors.ts'
import type { HarnessJournalEvent, HarnessJournalPort } from '../../records/journal/types.ts'
import type { HarnessToolDefinition } from '../../records/tools/types.ts'

export const TASK_ID = 'run-1'

export interface MemoryJournal extends HarnessJournalPort {
  readonly events: HarnessJournalEvent[]
  /** What the run's own stop intent does to the journal. */
  stopRequested: boolean
}

/** A journal without files. It refuses what a stopped run refuses. */
export function createMemoryJournal(events: HarnessJournalEvent[] = []): MemoryJournal {
  const journal: MemoryJournal = {
    events,
    stopRequested: false,
    // The events are copied, so a state loaded earlier does not grow with later appends, while the
    // array given at creation does.
    load: async () => ({ version: events.length, events: [...events], stopRequested: journal.stopRequested }),
    async append(_taskId, expectedVersion, event) {
      // With two events stored, only an append that expects version 2 passes; the version is
      // checked before the stop.
      if (expectedVersion !== events.length) throw codedError('RUN_STORE_HARNESS_VERSION_CONFLICT')
      // After a stop, work already begun can still be closed, but no event that begins something
      // new is taken.
      const mayFollowStop = ['tool-result', 'task-ended', 'turn-result', 'stop-requested'].includes(event.type)
      if (journal.stopRequested && !mayFollowStop) throw codedError('RUN_STORE_HARNESS_STOPPED')
      events.push(event)
      return { ...(await journal.load(TASK_ID)), duplicate: false }
    },
  }
  return journal
}

/** A tool that says yes to everything. */
export function aTool(name: string, operations: Partial<HarnessToolDefinition> = {}): HarnessToolDefinition {
  // One function serves execute and recover, so both report the same receipt unless operations,
  // spread last, replaces one of them.
  const done = async () => ({ status: 'completed', effects: 'none', content: 'done', receiptRef: 'receipt' }) as const
  return {
    name,
    description: name,
    parameters: { type: 'object' },
    risk: 'read',
    validateArguments: () => true,
    prepare: async () => ({ status: 'ready', executionRef: 'plan' }),
    execute: done,
    recover: done,
    ...operations,
  }
}
