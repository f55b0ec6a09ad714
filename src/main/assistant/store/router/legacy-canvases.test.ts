/*
 * Follows a canvas whose conversations lie in the central folder through its move, the release of
 * its old copy, and recovery after interruptions, renames and damage. `installed` fills the
 * central folder with a plain runtime store, and each `start` builds a new router over the same
 * folders, so bindings are lost between starts and only the disk carries over. The tests work on
 * real temporary files and alter the ledger and journals by path to reach states that a crash
 * would leave.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import { CREATION, RUN, THREAD } from '../../records/runs/testing.ts'
import { messageOf } from '../../records/threads/testing.ts'
import { createAssistantRuntimeStoreV1 } from '../runtime-store.ts'
import { createAssistantOwnedRuntimeRouterV1 } from './router.ts'

/**
 * The thread's scope without its thread is the canvas scope that the page binds.
 */
const { threadId: _threadId, ...CANVAS } = THREAD
/**
 * Shares the central folder, so that a release which took more than the moved canvas would show.
 */
const OTHER = { ...THREAD, canvasId: 'other', workflowId: 'other' }
const MOVE = '11111111-1111-4111-8111-111111111111'
const EVENT = { sender: { id: 1 } } as PageEvent
const TERMINAL = { status: 'failed', reasonCode: 'test', settledAt: 2_000 } as const

/** One computer with two canvases in the central folder, each with one thread, and one settled run. */
async function installed({ isSettled = true } = {}) {
  const base = temporaryFolder()
  const legacyRoot = join(base, 'central')
  const { threadStore, createAndBindRun, settleRunAndThread } = createAssistantRuntimeStoreV1({ ownedRoot: legacyRoot })
  await threadStore.createThread({ scope: OTHER, now: 1 })
  // The first message must name the cursor that creating the thread gave.
  const { cursor: expected } = await threadStore.createThread({ scope: THREAD, now: 1 })
  await threadStore.appendMessage({ expected, message: messageOf('m1', '画海') })
  await createAndBindRun({ run: CREATION })
  // Left out, the run stays open, and that is what makes the move refuse.
  if (isSettled) await settleRunAndThread({ scope: RUN, terminal: TERMINAL, now: 2_000 })

  // One object for all starts, spread at each resolution: a new rootPath takes effect at the next
  // bind.
  const place = { rootPath: temporaryFolder() }
  // A function, because a test may change rootPath after the set-up.
  const runtimeRoot = () => join(place.rootPath, '.tessary/assistant-runtime-v1')
  /** A start of the application. */
  async function start(processId: number) {
    // Another process id makes the same test process count as a restarted application for the
    // migration.
    const router = createAssistantOwnedRuntimeRouterV1({
      legacyRoot,
      migrationProcessId: processId,
      // Epoch and revision stay the same, so a second bind within one start counts as the same
      // opening.
      resolveContext: (_event, { canvasId }) => ({
        authorityEpoch: 1,
        canvasId,
        identityRevision: 0,
        rootIdentityKey: '1:2:3:4',
        storageKind: 'project',
        workflowFileName: `${canvasId}.kelpflow.json`,
        ...place,
      }),
    })
    // Binding belongs to the start, so a reopening that fails makes `start` itself reject.
    const binding = await router.bind(EVENT, CANVAS)
    const migrate = (isCancelled = () => false) =>
      router.migrateLegacyCanvas(EVENT, CANVAS, { transactionId: MOVE, isCancelled, onProgress: () => {} })
    const say = async (text: string) => {
      // The cursor is read anew for each message, since every append moves it on.
      const { cursor } = (await router.threadStore.getThread({ scope: THREAD }))!
      await router.threadStore.appendMessage({ expected: cursor, message: messageOf(text, text) })
    }
    const read = async () => {
      const { items } = await router.threadStore.readMessages({ scope: THREAD, limit: 9 })
      return items.map(({ body }) => body)
    }
    // The bin is a rename into the base folder. Each item adds an entry there, so the count gives
    // the next one another name.
    const trashItem = async (path: string) => renameSync(path, join(base, `bin-${readdirSync(base).length}`))
    const release = () => router.releaseLegacyStorage({ transactionId: MOVE, confirmed: true, trashItem })
    return { router, binding, migrate, say, read, release }
  }
  // The receipts lie beside the central folder and outside the project, so renaming the project
  // does not take them along.
  const receipts = join(base, 'storage-migrations-v1/assistant')
  const ledger = join(receipts, `${MOVE}.json`)
  const proof = join(receipts, 'cleanup-proofs', `${MOVE}.json`)
  const bundle = join(receipts, 'cleanup-bundles', MOVE, 'runtime')
  const central = () => readdirSync(join(legacyRoot, 'threads'))
  return { legacyRoot, place, runtimeRoot, start, ledger, proof, bundle, central }
}

describe('a canvas in the central folder', () => {
  it('moves to its own folder, and its old copy goes after a restart, whatever was said in between', async () => {
    const { start, central, legacyRoot, proof } = await installed()
    const first = await start(1)
    expect(first.binding.migrationRequired).toBe(true)
    expect(await first.migrate()).toMatchObject({ ok: true, status: 'migrated', transactionId: MOVE })
    // The first move switched the binding in place, so this call finds the canvas owned and copies
    // nothing.
    expect(await first.migrate()).toMatchObject({ ok: true, status: 'already-owned' })
    await first.say('再亮一点')
    // In the start that made the move the status is still "awaiting-restart", which does not allow
    // a release.
    expect(await first.release()).toMatchObject({ ok: false, status: 'not-eligible' })

    // The new router knows no binding, so it verifies what was moved; the message added since must
    // not count as damage.
    const second = await start(2)
    expect(second.binding).toMatchObject({ mode: 'owned', migrationReopenStatus: 'reopen-verified' })
    expect(second.router.listLegacyCleanupProofs()).toMatchObject([{ transactionId: MOVE, state: 'eligible' }])
    // Every command of the page binds its canvas; only the first one reads all that was moved.
    const { mtimeNs } = statSync(proof, { bigint: true })
    expect(await second.router.bind(EVENT, CANVAS)).toEqual(second.binding)
    // An unchanged time in nanoseconds shows that the second bind did not write the proof again.
    expect(statSync(proof, { bigint: true }).mtimeNs).toBe(mtimeNs)
    expect(await second.release()).toMatchObject({ ok: true, status: 'cleaned', preservedCount: 0 })
    // The thread of the other canvas stays; the runs folder goes, since its one run belonged to
    // the moved canvas.
    expect([central(), existsSync(join(legacyRoot, 'runs'))]).toEqual([[scopeDigest(OTHER)], false])
    expect(await second.read()).toEqual(['画海', '再亮一点'])
    expect((await start(3)).binding.migrationReopenStatus).toBe('cleaned')
  })

  it('leaves nothing behind when the release of its old copy was cut off between two files', async () => {
    const { start, central, legacyRoot, bundle } = await installed()
    await (await start(1)).migrate()
    const { release } = await start(2)
    // Builds the state between two files by hand: the first journal file already lies in the
    // bundle, and the rest of the thread is still in the central folder.
    const journal = join('threads', scopeDigest(THREAD))
    mkdirSync(join(bundle, journal), { recursive: true })
    const events = join(journal, 'events-000001.jsonl')
    renameSync(join(legacyRoot, events), join(bundle, events))
    expect(await release()).toMatchObject({ ok: true, status: 'cleaned', preservedCount: 0 })
    expect(central()).toEqual([scopeDigest(OTHER)])
  })

  it('stays there while work is open, and when the user changes their mind', async () => {
    const busy = await installed({ isSettled: false })
    await expect((await busy.start(1)).migrate()).rejects.toThrow('ASSISTANT_OWNED_MIGRATION_ACTIVE_WORK')

    const { start, runtimeRoot, ledger } = await installed()
    const { migrate, read } = await start(1)
    await expect(migrate(() => true)).rejects.toThrow('ASSISTANT_OWNED_MIGRATION_CANCELED')
    // A cancelled move leaves neither files in the runtime folder nor a ledger, so the same
    // transaction id works again below.
    expect([readdirSync(runtimeRoot()), existsSync(ledger)]).toEqual([[], false])
    expect(await read()).toEqual(['画海'])
    expect(await migrate()).toMatchObject({ status: 'migrated' })
  })

  it('is found again when a crash came before the switch was written down', async () => {
    const { start, ledger } = await installed()
    await (await start(1)).migrate()
    // Sets the ledger back one step while the moved data is already in place, as a crash just
    // before the last write would.
    writeFileSync(ledger, readFileSync(ledger, 'utf8').replace('"switched"', '"verified"'))
    const { binding, read } = await start(2)
    expect(binding.migrationReopenStatus).toBe('reopen-verified')
    expect(await read()).toEqual(['画海'])
    expect(JSON.parse(readFileSync(ledger, 'utf8'))).toMatchObject({ recoveredPublishedTarget: true })
  })

  it('opens after its project was renamed, and not with a journal that lost what was moved', async () => {
    const { start, place, runtimeRoot } = await installed()
    await (await start(1)).migrate()
    const { rootPath } = place
    place.rootPath = `${rootPath}-neu`
    renameSync(rootPath, place.rootPath)
    // The receipt names the folder from before the rename, so nothing is reopened, yet the canvas
    // is owned and its messages can be read.
    const renamed = await start(2)
    expect(renamed.binding).toMatchObject({ mode: 'owned', migrationRequired: false })
    expect(await renamed.read()).toEqual(['画海'])

    renameSync(place.rootPath, rootPath)
    place.rootPath = rootPath
    const journal = join(runtimeRoot(), 'threads', scopeDigest(THREAD), 'events-000001.jsonl')
    const text = readFileSync(journal, 'utf8')
    // One character less is enough: the file no longer holds all that was moved.
    writeFileSync(journal, text.slice(0, -1))
    await expect(start(3)).rejects.toThrow('no longer contains the migrated bytes')
    writeFileSync(journal, text)
    // Putting the text back does not undo the failure; a later start still demands recovery.
    await expect(start(4)).rejects.toThrow('owned migration requires recovery')
  })
})
