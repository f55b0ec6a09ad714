/*
 * Kills a child process at one disk step after another and checks in which states a restart can
 * find the files. One loop serves the plain writes and the journal: it prepares a fresh folder,
 * runs the victim in it, restarts there and collects what was found, until a run gets through
 * alive. The restarts also write again, which shows that leftovers of the kill do not block later
 * work.
 */
import { spawnSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { unique } from '#shared/kit/values.ts'
import { bundleVictim } from './crash-bundle.ts'
import { createJournal } from './journal.ts'
import { writeScopedTextDurable } from './scoped-files.ts'
import { temporaryFolder } from './testing.ts'

const journalIn = (ownedRoot: string) => ({
  ownedRoot,
  relativeDirectory: 'threads/t',
  journal: 'events',
  store: 'thread',
  scopeDigest: 'a'.repeat(64),
})
const note = (payload: string) => ({ kind: 'note', payload, occurredAt: 1 })

/** Kills a real process before each step of a write in turn. Answers the states that the kills left, each once. */
async function statesAfterKills(
  write: string,
  prepare: (root: string) => unknown,
  restart: (root: string) => string | Promise<string>,
): Promise<string[]> {
  const file = await bundleVictim(join(import.meta.dirname, 'crash-victim.ts'), temporaryFolder())
  const states: string[] = []
  for (let step = 1; ; step += 1) {
    const root = temporaryFolder()
    await prepare(root)
    const values = [file, write, root, String(step), JSON.stringify(journalIn(root))]
    const { status, stderr } = spawnSync(process.execPath, values, { encoding: 'utf8' })
    // An error in the victim would otherwise pass for a kill, and the loop, which waits for status
    // 0, might never end. A killed process has the status null.
    expect(stderr).toBe('')
    if (status === 0) return unique(states)
    states.push(await restart(root))
  }
}

it.each(['scoped', 'staged', 'published'])(
  'leaves the old file or the new one when a %s write is killed',
  async (write) => {
    const target = (root: string) => join(root, 'state.json')
    function restart(root: string): string {
      const found = readFileSync(target(root), 'utf8')
      writeScopedTextDurable(root, target(root), '"next"\n')
      return found
    }
    const states = await statesAfterKills(write, (root) => writeFileSync(target(root), '"old"\n'), restart)
    // Both must occur: a single state would mean that the kills all fell on one side of the
    // rename.
    expect(states).toEqual(['"old"\n', '"new"\n'])
  },
)

// Three states for each start: the killed record is absent, present but ahead of its manifest, or
// complete. Appending 'next' succeeds in all of them.
it.each([
  [[], ['ready: next', 'advanced-stale-manifest: new next', 'ready: new next']],
  [['old'], ['ready: old next', 'advanced-stale-manifest: old new next', 'ready: old new next']],
])('goes on with or without the record when an append to %j is killed', async (earlier, expected) => {
  async function prepare(root: string): Promise<void> {
    for (const payload of earlier) await createJournal(journalIn(root)).appendCurrentVerified(note(payload))
  }
  async function restart(root: string): Promise<string> {
    const { recoveryStatus, records } = await createJournal(journalIn(root)).appendCurrentVerified(note('next'))
    return `${recoveryStatus}: ${records.map(({ payload }) => payload as string).join(' ')}`
  }
  expect(await statesAfterKills('journal', prepare, restart)).toEqual(expected)
})
