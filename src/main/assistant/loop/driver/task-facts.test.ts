/*
 * Checks which earlier tasks readTaskFacts picks, how it shortens them and how it fails, against a
 * store made of plain lists. The last test turns to the journal method that supplies the
 * observations, over an in-memory run.
 */
import { expect, test } from 'vitest'
import { createMemoryRun, SCOPE } from '../run-methods/testing.ts'
import { createJournalMethods } from '../run-methods/journal-methods.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import { readTaskFacts } from './task-facts.ts'

const run = (runId: string, createdAt: number, changes: object = {}) =>
  ({ ...createMemoryRun().state.record, scope: { ...SCOPE, runId }, createdAt, ...changes }) as AssistantRun

/** The runs of one thread, newest first; "read" ones have a journal. */
const facts = (items: readonly AssistantRun[] | null, observed: object = {}, signal?: AbortSignal) =>
  readTaskFacts({
    runtimeStore: {
      runStore: {
        // Null stands for a list that cannot be read.
        listRuns: async () => {
          if (!items) throw new Error('unreadable')
          return { items }
        },
        readThreadRunObservation: async ({ runId }) => (observed as Record<string, never>)[runId] ?? null,
      },
    },
    scope: SCOPE,
    run: run('run-1', 50),
    signal,
  })

test('a task knows the four tasks before it, however many there were', async () => {
  // Created at 49 down to 45, so all five lie before run-1 at 50.
  const earlier = [1, 2, 3, 4, 5].map((index) => run(`old-${index}`, 50 - index))
  // The run created at 60 is too new and run-1 is the task itself. Of the five left, four are kept
  // and moreTasks tells of the fifth.
  const { recentTasks, ...rest } = await facts([run('new', 60), run('run-1', 50), ...earlier])
  expect(recentTasks).toHaveLength(4)
  expect(recentTasks[0]).toMatchObject({ factsAvailable: false, continuation: 'verify-original-first' })
  expect(rest).toMatchObject({ availability: 'partial', moreTasks: true, currentRequest: 'Hello' })
  expect(await facts(null)).toMatchObject({ availability: 'unavailable', recentTasks: [] })
  // The same run listed twice is refused, not merged.
  await expect(facts([run('old', 1), run('old', 1)])).rejects.toThrow('HARNESS_TASK_FACTS_SCOPE')
  await expect(facts([], {}, AbortSignal.abort())).rejects.toThrow('HARNESS_TASK_FACTS_STOPPED')
})

test('what is too long loses its oldest steps first', async () => {
  const operation = { tool: 'look', status: 'completed', effects: 'none', target: 'a'.repeat(900) }
  // Each operation takes about 966 bytes as JSON, so 24 of them exceed the limit of 16384. Sixteen
  // fit and seventeen do not: the newer task keeps its 12, the older one 4.
  const observation = { factsAvailable: true, operations: Array(12).fill(operation), operationsOmitted: 0 }
  const { recentTasks } = await facts([run('b', 2), run('a', 1)], { a: observation, b: observation })
  expect(recentTasks.map(({ operations }) => operations.length)).toEqual([12, 4])
  expect(recentTasks[1]!.operationsOmitted).toBe(8)
})

test('a run tells what it did, as long as nobody has written to it since it was listed', async () => {
  const memory = createMemoryRun()
  const { readThreadRunObservation } = createJournalMethods(memory.ports)
  const { runId, ...threadScope } = SCOPE
  const question = { threadScope, runId, expectedCursor: memory.state.record.cursor }
  expect(await readThreadRunObservation(question)).toMatchObject({ factsAvailable: true, canvasEffects: 'none' })
  expect(await readThreadRunObservation({ ...question, runId: 'run-9' })).toBeNull()
  // The question still expects the old cursor, so the method rejects instead of mixing two states.
  memory.change({ cursor: { sequence: 3, lastDigest: '3'.repeat(64) } })
  await expect(readThreadRunObservation(question)).rejects.toThrow('RUN_STORE_HARNESS_HISTORY_CHANGED')
})
