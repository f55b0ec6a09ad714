/*
 * Checks the developer's files of runs against a real temporary folder. The first test goes
 * through the life of the folder in order: nothing written for malformed ids, one run cut to its
 * limits, old runs pushed out, and all owned files cleared. Its steps build on each other, since
 * each one works with the files the last one left. The second test feeds observed calls to
 * detailIdentity without any disk.
 */
import { existsSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { clearDeveloperAssistantDetails, type DetailEntry, detailIdentity, recordDeveloperDetails } from './details.ts'

const refOf = (digit: string) => `run_${digit.repeat(32)}`
const entriesOf = (count: number): DetailEntry[] =>
  Array.from({ length: count }, (_, at) => ({ at, taskId: 'task-1', stages: ['model-ack'] }))

test('a run keeps its last entries, the folder its last runs, and nothing of others is touched', () => {
  const rootPath = temporaryFolder()
  const folder = join(rootPath, '.tessary', 'diagnostics', 'assistant-details')
  expect(clearDeveloperAssistantDetails(rootPath)).toBe(0)
  const record = (digit: string, more: object = {}) =>
    recordDeveloperDetails({
      rootPath,
      workflowId: 'canvas',
      runRef: refOf(digit),
      runId: `run-${digit}`,
      entries: entriesOf(1),
      retainCount: 3,
      ...more,
    })
  // A space in the run id and a capital in the reference both fail their patterns, so the call
  // returns before it makes the folder.
  record('a', { runId: 'run a' })
  record('A')
  expect(existsSync(folder)).toBe(false)

  record('a', { entries: entriesOf(300) })
  const details = JSON.parse(readFileSync(join(folder, `${refOf('a')}.json`), 'utf8'))
  // Of 300 entries numbered 0 to 299 the last 256 stay, so the first one left is 44.
  expect([details.entries.length, details.entries[0].at, details.evidenceTruncated]).toEqual([256, 44, true])
  expect(() => record('a', { runId: 'another' })).toThrow('SAFE_ASSISTANT_DETAILS_INVALID')

  const foreign = join(folder, `${refOf('f')}.json`)
  writeFileSync(foreign, '{"owner":"somebody"}')
  // Times of one and two seconds after the epoch make these files older than the three runs that
  // follow, so pruning reaches them first.
  for (const [index, name] of readdirSync(folder).entries()) utimesSync(join(folder, name), index + 1, index + 1)
  for (const digit of ['b', 'c', 'd']) record(digit)
  expect(readdirSync(folder).sort()).toEqual(['b', 'c', 'd', 'f'].map((digit) => `${refOf(digit)}.json`))
  expect(clearDeveloperAssistantDetails(rootPath)).toBe(3)
  expect(readdirSync(folder)).toEqual([`${refOf('f')}.json`])
})

test('the ids of a turn stand in what is written of it', () => {
  const dataJson = JSON.stringify({ localTurnId: 'local', input: { taskId: 'task', clientTurnId: 'has a space' } })
  // An id that fails the pattern is left out, while the others of the same call still count.
  expect(detailIdentity({ method: 'prepareHarnessModelTurn', input: { dataJson } })).toEqual({
    localTurnId: 'local',
    taskId: 'task',
  })
  const eventJson = JSON.stringify({ localTurnId: 'local', status: { taskId: 'task', turnId: 'turn' } })
  expect(detailIdentity({ method: 'appendHarnessModelSession', input: { eventJson } })).toEqual({
    localTurnId: 'local',
    taskId: 'task',
    turnId: 'turn',
  })
  expect(detailIdentity({ method: 'settleTerminal', input: {} })).toEqual({})
})
