/*
 * Checks moves of personal and cache storage from the choice of a folder to the recycling of the
 * old copy. Each simulated run starts on a temporary folder, and a second startRun on that folder
 * plays the next start of the application, seeing what the first left on disk. Faults come from
 * cutting work off after a number of durable steps, from switches on the run's world, or from
 * files changed behind its back. Most checks then ask whether the canvas and its picture are
 * whole, in which place they are, and what the proofs allow next.
 */
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, describe, expect, it } from 'vitest'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { STORAGE_LOCATION_CHANNELS as CHANNELS } from '#shared/bridge/storage-locations.ts'
import { tryAcquireCanonicalObjects } from '#main/platform/files/file-gate.ts'
import { leftUnflushed, temporaryFolder } from '#main/platform/files/testing.ts'
import { draftWith, namesIn, noteOf, primaryOf, stopAfter, succeeded, withoutFlushes } from '../personal/testing.ts'
import { documentShowing, jsonOf, putFile, textOf } from '../projects/testing.ts'
import { filesOf, inventory } from './migration/inventory.ts'
import { startRun, type TestRun } from './testing.ts'

/**
 * The name is not ASCII, so paths with such characters go through every copy, digest and rewrite.
 */
const PICTURE = join('.tessary', 'artifacts', 'images', '海.png')
/**
 * The message expected when a move or the copy at the restart fails and the old place stays in
 * use.
 */
const FAILED = '迁移没有完成，原位置仍然保留且可以继续使用。'

const onlyCanvas = (run: TestRun) => run.lifecycle.listCanvases()[0]!

/**
 * The draft names its picture by absolute path, so a move has to rewrite the canvas file as well
 * as copy it.
 */
async function edit(run: TestRun, note: string): Promise<void> {
  const canvas = onlyCanvas(run)
  const v2Canvas = documentShowing({ filePath: join(canvas.rootPath, PICTURE) })
  succeeded(await run.saveAsPage(canvas, { ...draftWith(note), v2Canvas }))
}

async function runWithCanvas() {
  const folder = temporaryFolder()
  const run = await startRun(folder)
  putFile(join(run.create().rootPath, PICTURE), 'picture')
  await edit(run, 'first')
  return { run, folder }
}

/**
 * Reads the canvas from disk and expects the picture's path under the current root. A copy that
 * still pointed at the old place would fail here even though that picture exists.
 */
function expectWhole(run: TestRun, note: string): void {
  const canvas = onlyCanvas(run)
  const { draft } = jsonOf(primaryOf(canvas)) as { draft: { v2Canvas: { nodes: { data: { filePath: string } }[] } } }
  const { filePath } = draft.v2Canvas.nodes[0]!.data
  expect([noteOf(canvas), filePath, textOf(filePath)]).toEqual([
    note,
    join(run.root, canvas.canvasId, PICTURE),
    'picture',
  ])
}

/**
 * The old canvas and root are read from the first run before the next one starts; afterwards the
 * new run answers with the new place.
 */
async function movedAndRestarted() {
  const { run, folder } = await runWithCanvas()
  succeeded(await run.move('personal'))
  succeeded(await run.restart())
  return { folder, old: onlyCanvas(run), oldRoot: run.root, run: await startRun(folder) }
}

describe('a stop after each durable step', () => {
  beforeEach(withoutFlushes)

  const move = (run: TestRun) => run.move('personal')
  // The edit comes after the move, so the first copy lacks it and the copy made at the restart
  // must bring it along.
  async function moveAndEdit(run: TestRun): Promise<void> {
    succeeded(await move(run))
    await edit(run, 'latest')
  }

  it.each([
    // The settings name the target only between the switch and the record that waits for the restart.
    { name: 'the move', prepare: async () => {}, work: move, note: 'first', places: ['old', 'new', 'old'] },
    {
      name: 'the restart',
      prepare: moveAndEdit,
      work: (run: TestRun) => run.restart(),
      note: 'latest',
      places: ['old', 'new'],
    },
  ])('of $name leaves the latest canvas whole in one of the two places', async ({ prepare, work, note, places }) => {
    const seen: string[] = []
    // Each round allows one durable step more, and the loop ends after a round that used fewer
    // than it was allowed. With three steps, rounds 0 to 3 use up their allowance, round 4 does 3,
    // and the check 3 >= 4 stops it.
    for (let allowed = 0, done = 0; done >= allowed - 1; allowed += 1) {
      const { run, folder } = await runWithCanvas()
      await prepare(run)
      done = (await stopAfter(allowed, () => work(run))).length
      // Starts on the same folder, as the application would after being cut off.
      const next = await startRun(folder)
      expectWhole(next, note)
      const place = next.root === run.root ? 'old' : 'new'
      // Repeats are folded, so old, old, new, new, old is kept as old, new, old and does not
      // depend on the number of steps.
      if (seen.at(-1) !== place) seen.push(place)
      // In the new place the move must be complete enough to release the old copy. In the old
      // place, either no target is left and a fresh move works, or the target exists and its proof
      // waits for the restart.
      if (place === 'new') {
        expect((await next.overview()).personal.restartPending).toBe(false)
        succeeded(await next.release())
      } else if (!existsSync(next.target)) succeeded(await move(next))
      else expect(next.migration.listCleanupProofs()[0]?.state).toBe('awaiting-restart')
      // The start, or the move after it, must have cleared staging folders left by the stop.
      expect(namesIn(dirname(next.target)).filter((name) => name.includes('.staging-'))).toEqual([])
      expectWhole(next, note)
    }
    expect(seen).toEqual(places)
  })

  it('of a release is finished by the next one', async () => {
    for (let allowed = 0, done = 0; done >= allowed - 1; allowed += 1) {
      const { run, folder, oldRoot } = await movedAndRestarted()
      // Counted before the release, to compare with what ends up in the bin.
      const { length } = filesOf(await inventory(oldRoot))
      done = (await stopAfter(allowed, run.release)).length
      const next = await startRun(folder)
      // The stopped run may have got as far as its last record, in which case the next one finds
      // nothing left to do.
      expect(['cleaned', 'already-cleaned']).toContain((await next.release()).status)
      // Every file reached the bin and the old root is empty, so none was lost or left behind in a
      // bundle between the two attempts.
      expect([filesOf(await inventory(next.bin)).length, readdirSync(oldRoot)]).toEqual([length, []])
    }
  })

  // The first two steps remove the probes of the selection and of its confirmation.
  it.each([
    ['its receipt', 4, 'rolled-back', false],
    ['the settings', 5, 'eligible', true],
    ['its confirmation', 6, 'eligible', true],
  ])('of a cache move, after %s, is settled by the next start', async (_step, allowed, status, hasMoved) => {
    const folder = temporaryFolder()
    const run = await startRun(folder)
    await stopAfter(allowed, () => run.move('cache'))
    const next = await startRun(folder)
    expect(succeeded(next.verification).results).toMatchObject([{ status }])
    // Both outcomes end with no restart pending; they differ in whether the new cache root is
    // confirmed.
    expect(next.readStorage()).toMatchObject({ cacheRootConfirmed: hasMoved, pendingRestartReason: '' })
  })
})

it('leaves nothing that a loss of power could take, when it moves and when it restarts', async () => {
  const { run } = await runWithCanvas()
  const steps = [() => run.move('cache'), () => run.move('personal'), run.restart]
  // The steps run in order on one run, because the restart needs the personal move before it.
  for (const step of steps) expect(await leftUnflushed(async () => succeeded(await step()))).toEqual([])
})

describe('a move of personal storage', () => {
  it('takes effect only through a restart that really happens', async () => {
    const { run, folder } = await runWithCanvas()
    succeeded(await run.move('personal'))
    // The restart is asked for, but the application does not come back, so the call must report
    // failure.
    run.world.relaunches = false
    expect((await run.restart()).ok).toBe(false)
    // Saving works again after the failed restart, and this edit is missing from any copy made
    // before it.
    await edit(run, 'after the failed restart')

    // The old root is still in force here, with the move shown as pending.
    const second = await startRun(folder)
    expect((await second.overview()).personal).toMatchObject({
      path: run.root,
      restartPending: true,
      pendingPath: run.target,
    })
    const before = onlyCanvas(second)
    // Two requests at once must both succeed.
    expect(await Promise.all([second.restart(), second.restart()])).toEqual([{ ok: true }, { ok: true }])
    // Once the last copy is made, a save in the old place would be lost, so no lease is given.
    expect(second.lifecycle.acquireMany([before.rootPath]), 'a save after the last copy').toBeNull()

    const third = await startRun(folder)
    // The edit made after the failed restart arrived, which shows that the restart copied again.
    expectWhole(third, 'after the failed restart')
    expect([third.root, third.readStorage().pendingRestartReason]).toEqual([run.target, ''])
    expect((await third.overview()).retainedCopies).toHaveLength(2)
    const mayReopen = ({ migration }: TestRun) =>
      migration.canRehydratePersonalCutover(onlyCanvas(third), before.primaryDigest)
    // The first start in the new place may reopen the canvas with its old digest; a later start
    // may not.
    expect([mayReopen(third), mayReopen(await startRun(folder))]).toEqual([true, false])
  })

  // Each case spoils the run before the move and names the expected status. The unsaved page is
  // refused as blocked, while the others fail later and are rolled back.
  it.each<[string, (run: TestRun) => unknown, string, string]>([
    ['an unsaved page', (run) => (run.world.pageSaves = false), 'blocked', '当前画布尚未保存，请保存后再更改位置。'],
    ['a full volume', (run) => (run.world.freeBytes = 536_870_912), 'rolled-back', FAILED],
    ['a link', (run) => symlinkSync(run.bin, join(onlyCanvas(run).rootPath, 'link')), 'rolled-back', FAILED],
    [
      'a copy that changes during the switch',
      (run) => (run.world.afterPersist = () => putFile(join(run.target, 'stray'), '')),
      'rolled-back',
      FAILED,
    ],
  ])('is refused for %s, and frees the chosen folder', async (_name, spoil, status, error) => {
    const { run } = await runWithCanvas()
    spoil(run)
    expect(await run.move('personal')).toMatchObject({ ok: false, status, error })
    // The setting still names the old root and the chosen folder is gone, so the same choice can
    // be made again.
    expect([run.readStorage().personalCanvasRoot, existsSync(run.target)]).toEqual([run.root, false])
    await edit(run, 'goes on')
  })

  // These faults lie in the canvases themselves, and the message must tell the user which one to
  // mend.
  it.each<[string, (canvas: ManagedCanvasRecord) => void, string]>([
    ['a missing picture', ({ rootPath }) => rmSync(join(rootPath, PICTURE)), '画布“画布 1”有素材文件丢失'],
    ['a damaged canvas', (canvas) => putFile(primaryOf(canvas), '{'), '画布“画布 1”的文件已损坏'],
    ['an open save', ({ rootPath }) => putFile(join(rootPath, '.tessary/transactions/a'), ''), '还有没有完成的保存'],
  ])('says that %s is in the way, before anything is copied', async (_name, spoil, advice) => {
    const { run } = await runWithCanvas()
    spoil(onlyCanvas(run))
    expect(await run.move('personal')).toMatchObject({ ok: false, error: expect.stringContaining(advice) as string })
    // Nothing stands beside the target, not even a staging folder, so the check came before the
    // copy.
    expect(namesIn(dirname(run.target))).toEqual([])
  })

  // An open save gives busy, while a read by the assistant is waited for: its lease ends after 100
  // ms and the move then succeeds.
  it('waits for the assistant’s short reads and for no save, and lets none in', async () => {
    const { run } = await runWithCanvas()
    const save = run.lifecycle.acquireMany([onlyCanvas(run).rootPath])!
    expect((await run.move('personal')).status).toBe('busy')
    save.release()
    const read = tryAcquireCanonicalObjects([onlyCanvas(run).rootPath], 'assistant.threadStore.getThread')!
    setTimeout(read.release, 100)
    const leases: unknown[] = []
    // Tries for a lease while the move is under way, and the length check limits this to the first
    // time settings are written. The null expected below is the refusal.
    run.world.afterPersist = () =>
      leases.length === 0 && leases.push(run.lifecycle.acquireMany([onlyCanvas(run).rootPath]))
    succeeded(await run.move('personal'))
    expect(leases).toEqual([null])
  })

  it('tells where the copy for an earlier choice is, and restarts into the last one', async () => {
    const { run, folder } = await runWithCanvas()
    succeeded(await run.move('personal'))
    // A new base makes the second move choose another folder, which turns the first target into a
    // retained copy.
    run.world.base = temporaryFolder()
    succeeded(await run.move('personal'))
    expect((await run.overview()).retainedCopies).toEqual([run.target])
    succeeded(await run.restart())
    const next = await startRun(folder)
    expect(next.root).toBe(join(run.world.base, 'TessaryCorvelune', '我的画布'))
    expectWhole(next, 'first')
  })

  it('takes along the pictures of a canvas whose file was restored from an earlier place', async () => {
    const { run, folder } = await runWithCanvas()
    const primary = primaryOf(onlyCanvas(run))
    // Gives a path as JSON writes it inside a string, without the outer quotes. Where paths hold
    // backslashes these are doubled in the file, and the plain path would not be found.
    const stored = (path: string) => JSON.stringify(path).slice(1, -1)
    // The canvas now names its picture in a folder that does not hold it, while the picture still
    // lies beside the canvas. After the restart the path must lead into the new root.
    putFile(primary, textOf(primary).replaceAll(stored(run.root), stored(join(folder, 'earlier'))))
    expect(run.lifecycle.recoverTransactions()).toEqual([])
    succeeded(await run.move('personal'))
    succeeded(await run.restart())
    expectWhole(await startRun(folder), 'first')
  })

  it('does not restart into a copy that was changed, and moves nothing', async () => {
    const { run } = await runWithCanvas()
    succeeded(await run.move('personal'))
    // A file that the copy did not bring makes the target differ from its proof, and the restart
    // must neither overwrite it nor move the target aside.
    putFile(join(run.target, 'mine.txt'), 'x')
    expect(await run.restart()).toEqual({ ok: false, error: '新位置已有变化，已保留全部文件。请重新选择位置。' })
    expect(readdirSync(dirname(run.target))).toEqual(['我的画布'])
  })

  it('puts the first copy back when the one at the restart fails', async () => {
    const { run } = await runWithCanvas()
    succeeded(await run.move('personal'))
    // Without space the second copy fails at the restart. The restart after space returns can
    // succeed only if the first copy is back in its place.
    run.world.freeBytes = 0
    expect(await run.restart()).toEqual({ ok: false, error: FAILED })
    run.world.freeBytes = 2 ** 40
    succeeded(await run.restart())
  })

  it('keeps the old place when the new one was changed before its first start', async () => {
    const { run, folder } = await runWithCanvas()
    succeeded(await run.move('personal'))
    succeeded(await run.restart())
    // The text has seven bytes like 'picture', so the size agrees and only the content shows the
    // change.
    putFile(join(run.target, onlyCanvas(run).canvasId, PICTURE), 'rotten!')
    const next = await startRun(folder)
    expect(succeeded(next.verification).results).toMatchObject([{ ok: false, status: 'recovery-required' }])
    // The proof never became eligible, so the old copy cannot be released and the restart stays
    // pending.
    expect([(await next.release()).status, next.readStorage().pendingRestartReason]).toEqual([
      'not-eligible',
      'personal-root',
    ])
  })
})

describe('the release of the old copy', () => {
  it('leaves what changed since the proof, and goes on after the recycle bin failed', async () => {
    const { run, old, oldRoot, folder } = await movedAndRestarted()
    // Again seven bytes, differing only in letter case, so the digest has to tell the two apart.
    putFile(join(old.rootPath, PICTURE), 'PICTURE')
    putFile(join(oldRoot, 'new.txt'), 'mine')
    // The string 'true' is not a confirmation.
    expect((await run.release('true')).status).toBe('not-eligible')
    // The bundle is filled but not recycled, and the next request has to go on from it.
    run.world.recycles = false
    expect(await run.release()).toMatchObject({
      status: 'cleanup-pending',
      error: expect.stringContaining('没有丢失') as string,
    })
    run.world.recycles = true
    // Two files are preserved: the changed picture and new.txt, which the proof never listed.
    expect(await run.release()).toMatchObject({ status: 'cleaned', preservedCount: 2 })
    expect(textOf(join(old.rootPath, PICTURE))).toBe('PICTURE')
    expect((await run.release()).status).toBe('already-cleaned')

    // As the release of a later move does.
    rmSync(join(run.root, '.tessary-storage-proofs'), { recursive: true })
    // A cleaned move needs nothing more from a start, so it gives no result even though its
    // manifest is gone.
    expect((await startRun(folder)).verification).toEqual({ ok: true, results: [] })
  })

  // The earlier folder is renamed and not deleted, so it keeps its inode and the new folder is
  // sure to get another identity under the same path.
  function replaceFolder(folder: string): void {
    renameSync(folder, `${folder}-earlier`)
    mkdirSync(folder)
  }
  // The picture has 7 bytes, and writing 8 leaves the manifest readable but no longer what was
  // recorded.
  function editManifest({ target, migration }: TestRun): void {
    const path = join(target, '.tessary-storage-proofs', `${migration.listCleanupProofs()[0]!.transactionId}.json`)
    putFile(path, textOf(path).replace('"byteLength": 7', '"byteLength": 8'))
  }
  // Builds the same folder name as the release does, so the release finds a bundle holding a file
  // that the proof does not list.
  const spoilBundle = ({ migration }: TestRun, old: string) =>
    putFile(join(dirname(old), `.tessary-storage-cleanup-${migration.listCleanupProofs()[0]!.transactionId}`, 'a'), '')

  // The last two columns are the answer and the state left on disk. The replaced folder is refused
  // before the first record, so its proof stays eligible; the stranger is found after it, so that
  // proof is cleanup-pending. With the old place deleted the bundle stays empty and is removed
  // without recycling.
  it.each<[string, (run: TestRun, oldRoot: string) => unknown, string, string]>([
    ['an edited manifest', editManifest, 'not-eligible', 'recovery-required'],
    ['another folder of the old name', (_run, old) => replaceFolder(old), 'blocked', 'eligible'],
    ['a stranger in the bundle', spoilBundle, 'cleanup-pending', 'cleanup-pending'],
    ['an old place that the user deleted', (_run, old) => rmSync(old, { recursive: true }), 'cleaned', 'cleaned'],
  ])('recycles nothing for %s', async (_name, change, status, state) => {
    const { run, oldRoot } = await movedAndRestarted()
    change(run, oldRoot)
    expect((await run.release()).status).toBe(status)
    expect([run.migration.listCleanupProofs()[0]?.state, readdirSync(run.bin)]).toEqual([state, []])
  })
})

describe('the cache', () => {
  it('can be cleared after a move without losing the proof of that move', async () => {
    const { run, folder } = await runWithCanvas()
    succeeded(await run.move('cache'))
    succeeded(await run.move('personal'))
    expect(run.readStorage().pendingRestartReason).toBe('both')
    // Written into the old cache, which stays in use until the restart. These 3 bytes are the
    // amount released below, which shows that the inventory is taken at the next start and not at
    // the move.
    putFile(join(run.startup.thumbnailCacheRoot, 'made-after-the-move.png'), 'old')
    const next = await startRun(folder)
    putFile(join(next.startup.thumbnailCacheRoot, 'a.png'), '12345')
    // Clearing reports the 5 bytes of a.png in the new cache and must leave the proof of the move
    // usable.
    expect(await next.page.request(CHANNELS.clearCache)).toEqual({ ok: true, releasedBytes: 5 })
    expect(await next.release()).toMatchObject({ status: 'cleaned', releasedBytes: 3 })
  })

  it('stays where it was when its move cannot be confirmed', async () => {
    const { run } = await runWithCanvas()
    const before = run.readStorage()
    // Removes the new cache folder once the settings are written, so the confirmation finds no
    // target. The settings must then equal those read before the move.
    run.world.afterPersist = () => rmSync(join(dirname(run.target), '缓存'), { recursive: true, force: true })
    expect([(await run.move('cache')).status, run.readStorage()]).toEqual(['rolled-back', before])
  })
})

it('takes inventories in one order whatever the language of the system', async () => {
  const folder = temporaryFolder()
  for (const name of ['我的', 'Zebra', '缓存', 'apple']) putFile(join(folder, name), '')
  // Order by character code would be Zebra, apple, 我的, 缓存. The list expected here differs from
  // that, and it must come out the same on every system because inventories are compared and
  // stored.
  expect((await inventory(folder)).map(({ relativePath }) => relativePath)).toEqual(['缓存', '我的', 'apple', 'Zebra'])
})
