/*
 * Measures how repeated indexing of a 5,000-file project compares with the file work beneath it,
 * and how long indexing and marking a favourite hold up the event loop. It fills a temporary
 * folder, runs one index that must leave a library file behind, and then times the bare steps and
 * the index on that same folder. The order matters, since the bare steps read and rewrite the
 * library file. The folder is removed at the end, also when a step throws.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { lstat, readdir, readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Benchmark, longestStall, medianTime } from '#shared/kit/benchmark.ts'
import { replaceFileDurableAsync } from '#main/platform/files/atomic-publish.ts'
import { listProjectResources } from './index/project-index.ts'
import { setProjectResourceFavorite } from './library-edits.ts'
import { createResourceLibrary, projectResourceLibraryPath } from './library-file.ts'

const FOLDERS = 50
const FILES_PER_FOLDER = 100
const ROUNDS = 7
const HOLD_BUDGET_MS = 150

async function walk(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) await walk(path)
    else await lstat(path)
  }
}

const benchmark: Benchmark = async () => {
  const root = realpathSync.native(mkdtempSync(join(tmpdir(), 'tessary-bench-')))
  try {
    for (let folder = 0; folder < FOLDERS; folder += 1) {
      mkdirSync(join(root, `第 ${folder} 场`))
      for (let file = 0; file < FILES_PER_FOLDER; file += 1)
        writeFileSync(join(root, `第 ${folder} 场`, `${file}.png`), 'x')
    }
    const libraries = createResourceLibrary()
    const path = projectResourceLibraryPath(root)
    const { signal } = new AbortController()
    const index = () => listProjectResources(libraries, root, { requestId: 'a', signal, onProgress() {} })
    // Gives the floor for an index: look at each file once, one after another, then read, parse
    // and durably rewrite the library with the same data.
    async function bareSteps(): Promise<void> {
      await walk(root)
      const library: unknown = JSON.parse(await readFile(path, 'utf8'))
      await replaceFileDurableAsync(path, JSON.stringify(library, null, 2))
    }
    // Rounds 0 to 6 pick different positions among the item ids, and the round also serves as the
    // time that the edit takes as its last argument.
    const favorite = (round: number) =>
      libraries.changeProjectResourceLibrary(root, (library) =>
        setProjectResourceFavorite(library, { itemId: Object.keys(library.items)[round] }, round),
      )
    const { total } = await index()
    // A listing short of 50 × 100 = 5,000 files would make the figures below meaningless.
    if (total !== FOLDERS * FILES_PER_FOLDER) throw new Error(`Only ${total} files were found.`)
    const baseline = await medianTime(ROUNDS, bareSteps)
    const value = await medianTime(ROUNDS, index)
    // Keeps the worst stall of seven rounds and not the median, because a single long hold already
    // counts.
    const holds = { index: 0, favorite: 0 }
    for (let round = 0; round < ROUNDS; round += 1) {
      holds.index = Math.max(holds.index, await longestStall(index))
      holds.favorite = Math.max(holds.favorite, await longestStall(() => favorite(round)))
    }
    const hold = { baseline: HOLD_BUDGET_MS, limit: 1 }
    return [
      { name: 'indexing 5,000 files again, against its own steps done bare', value, baseline, limit: 2.5 },
      { name: 'indexing 5,000 files again: longest hold of the loop', value: holds.index, ...hold },
      { name: 'a favourite among 5,000 files: longest hold of the loop', value: holds.favorite, ...hold },
    ]
  } finally {
    rmSync(root, { recursive: true })
  }
}

export default benchmark
