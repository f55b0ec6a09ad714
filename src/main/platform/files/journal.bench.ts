/*
 * Measures what the journal costs beside the file work it cannot avoid, and whether verification
 * grows in step with length. Two figures set appends, to a short journal and to one of about 4
 * MiB, against the same durable steps done by hand. The third sets the verification of 20,000
 * records against ten times that of 2,000. All files lie in one temporary folder, which is removed
 * even when a measurement throws.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Benchmark, type Figure, medianTime } from '#shared/kit/benchmark.ts'
import { fsyncDirectoryAsync, withOpenFile, writeFileDurableAsync } from './atomic-publish.ts'
import { buildRecord, cursorAt, GENESIS_CURSOR, verifyJournalBytes } from './journal-records.ts'
import { createJournal } from './journal.ts'

const IDENTITY = { journal: 'events', store: 'thread', scopeDigest: 'a'.repeat(64) }
const ENTRY = { kind: 'note', payload: { text: 'rain on the harbour at night' }, occurredAt: 1_700_000_000_000 }

/**
 * Goes through the disk steps in the journal's order: the line is synced first, then the manifest
 * is replaced, then both are read back. A caller that reads the lines itself turns `readBack` off,
 * so that the read is not counted twice.
 */
async function appendBare(folder: string, line: string, readBack = true): Promise<void> {
  const [journal, manifest, temporary] = [join(folder, 'lines'), join(folder, 'manifest'), join(folder, 'next')]
  await withOpenFile(journal, 'a', (file) => file.writeFile(line).then(() => file.sync()))
  await writeFileDurableAsync(temporary, JSON.stringify({ ...IDENTITY, cursor: GENESIS_CURSOR }))
  await rename(temporary, manifest)
  await fsyncDirectoryAsync(folder)
  await readFile(manifest)
  if (readBack) await readFile(journal)
}

/** The two take turns, so that both meet the same disk. */
async function appends(ownedRoot: string): Promise<Figure> {
  const journal = createJournal({ ...IDENTITY, ownedRoot, relativeDirectory: 'appends' })
  const line = `${JSON.stringify(buildRecord({ ...ENTRY, expected: GENESIS_CURSOR }, IDENTITY))}\n`
  let [value, baseline, expected] = [0, 0, GENESIS_CURSOR]
  for (let count = 0; count < 1_000; count += 1) {
    baseline += await medianTime(1, () => appendBare(ownedRoot, line))
    // Each append needs the cursor of the last one. With the genesis cursor and the same entry
    // again, the journal would answer a duplicate and write nothing.
    value += await medianTime(1, async () => (expected = (await journal.append({ ...ENTRY, expected })).cursor))
  }
  return { name: 'journal: 1,000 appends, against the bare durable steps', value, baseline, limit: 1.5 }
}

const LARGE_BYTES = 4 * 1024 * 1024

/** What an append to a long journal cannot do without: two reads compared with a copy, and the durable steps. */
async function appendToLarge(ownedRoot: string): Promise<Figure> {
  const journal = createJournal({ ...IDENTITY, ownedRoot, relativeDirectory: 'large' })
  const entry = { ...ENTRY, payload: { text: 'rain on the harbour at night. '.repeat(130) } }
  const line = `${JSON.stringify(buildRecord({ ...entry, expected: GENESIS_CURSOR }, IDENTITY))}\n`
  // The text alone has 30 * 130 = 3,900 characters, so at most 1,076 lines are needed, which fits
  // into a single batch.
  const count = Math.ceil(LARGE_BYTES / line.length)
  const bare = join(ownedRoot, 'bare')
  await mkdir(bare)
  await writeFile(join(bare, 'lines'), line.repeat(count))
  let { cursor: expected } = await journal.appendMany({
    expected: (await journal.open()).cursor,
    entries: Array.from({ length: count }, () => entry),
  })
  let copy = await readFile(join(bare, 'lines'))
  let [value, baseline] = [0, 0]
  for (let round = 0; round < 100; round += 1) {
    baseline += await medianTime(1, async () => {
      if (!(await readFile(join(bare, 'lines'))).equals(copy)) throw new Error('changed')
      await appendBare(bare, line, false)
      const grown = await readFile(join(bare, 'lines'))
      if (!grown.subarray(0, copy.length).equals(copy)) throw new Error('changed')
      // The next round compares with the file as it is now; the older copy is one line shorter and
      // would count as changed.
      copy = grown
    })
    value += await medianTime(1, async () => (expected = (await journal.append({ ...entry, expected })).cursor))
  }
  return { name: 'journal: 100 appends at 4 MiB, against their steps done bare', value, baseline, limit: 1.5 }
}

function verification(count: number): Promise<number> {
  let expected = GENESIS_CURSOR
  // The chain is built outside the timed part, and one by one, since each record holds the digest
  // of the last.
  const lines = Array.from({ length: count }, () => {
    const record = buildRecord({ ...ENTRY, expected }, IDENTITY)
    expected = cursorAt(record)
    return `${JSON.stringify(record)}\n`
  })
  const bytes = Buffer.from(lines.join(''))
  return medianTime(5, () => verifyJournalBytes(bytes, IDENTITY))
}

const benchmark: Benchmark = async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tessary-bench-'))
  try {
    const name = 'journal: verifying 20,000 records, against 10 times 2,000'
    // If 2,000 records take 20 ms, the baseline is 200 ms, and linear work stays near it.
    // Quadratic work would take 2,000 ms, far above the limit of 1.5.
    const reading = { name, value: await verification(20_000), baseline: 10 * (await verification(2_000)), limit: 1.5 }
    return [await appends(folder), await appendToLarge(folder), reading]
  } finally {
    rmSync(folder, { recursive: true })
  }
}

export default benchmark
