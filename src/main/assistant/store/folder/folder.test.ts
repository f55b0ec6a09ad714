/*
 * Exercises the folder modules against real files in temporary folders, with stores and
 * descriptors made by the production code. The tests cover the owner record, the business snapshot
 * while work is open and after it ends, the release of a personal canvas, and the inventory with
 * its classification. Most of them walk one folder through successive states, so the steps inside
 * a test depend on their order. Damage is written straight to disk, past the stores.
 */
import { linkSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { inspectManagedCanvasMainRunEvidence } from '#main/storage/personal/evidence/main-evidence.ts'
import { CREATION, RUN, THREAD } from '../../records/runs/testing.ts'
import { submissionOf } from '../../records/threads/testing.ts'
import { createAssistantRuntimeStoreV1 } from '../runtime-store.ts'
import { businessSnapshot } from './business-snapshot.ts'
import {
  createAssistantCentralBusinessStateReaderV1,
  readAssistantCentralMembershipFingerprintV1,
} from './central-store.ts'
import { createAssistantOwnedRuntimeDescriptorStore, exactDescriptor } from './owner-descriptors.ts'
import { readSettledAssistantScopes } from './storage-ports.ts'
import { classifyExactAssistantRuntimeBusinessState, inspectExactAssistantRuntimeData } from './runtime-inventory.ts'

/**
 * The canvas scope is the thread scope without its thread id, so data stored under THREAD belongs
 * to CANVAS.
 */
const { threadId: _threadId, ...CANVAS } = THREAD

describe('a canvas’s owner record', () => {
  const IDENTITY = { storageKind: 'project', canvasId: 'canvas', workflowFileName: 'a.kelpflow.json' } as const
  // The clock stands still because createdAt takes part in the comparison of a repeated creation
  // with the stored record.
  const open = () => createAssistantOwnedRuntimeDescriptorStore({ runtimeRoot: temporaryFolder(), now: () => 7 })

  it('is written once', () => {
    const { create, read } = open()
    expect(read(IDENTITY)).toBeNull()
    // The padded id is trimmed before the path and the digest are made, so the creation without
    // spaces below reaches the same file and gets the same record back. A createdAt of 8 against
    // the stored 7 is a conflict.
    const first = create({ ...IDENTITY, canvasId: ' canvas ', storedCanvasScope: CANVAS })
    expect(first).toMatchObject({ canvasId: 'canvas', createdAt: 7, source: 'new' })
    expect(create({ ...IDENTITY, storedCanvasScope: CANVAS })).toEqual(first)
    expect(() => create({ ...IDENTITY, storedCanvasScope: CANVAS, createdAt: 8 })).toThrow('归属说明冲突。')
  })

  it('is refused when anything in it is not as written', () => {
    const { create, read, ownersRoot } = open()
    const good = create({ ...IDENTITY, storedCanvasScope: CANVAS })
    // Each change is laid over a valid record, and the first check that fails names the fault. A
    // createdAt of 8 is valid in itself and fails only at the digest. An empty transaction id
    // counts as a surplus field, whereas 'x' is an accepted field with a malformed value. The last
    // case spells out the whole code, because the bare word INVALID would match the other faults
    // too.
    const cases: [object, string][] = [
      [{ createdAt: 8 }, 'DIGEST_INVALID'],
      [{ extra: 1 }, 'FIELDS_INVALID'],
      [{ migrationTransactionId: '' }, 'FIELDS_INVALID'],
      [{ migrationTransactionId: 'x' }, 'TRANSACTION_INVALID'],
      [{ canvasId: 'c'.repeat(129) }, 'IDENTITY_INVALID'],
      [{ workflowFileName: 'a/b.kelpflow.json' }, 'WORKFLOW_INVALID'],
      [{ workflowFileName: 'a.json' }, 'WORKFLOW_INVALID'],
      [{ storedCanvasScope: { ...CANVAS, workflowId: 'other' } }, 'SCOPE_INVALID'],
      [{ source: 'elsewhere' }, 'ASSISTANT_OWNED_DESCRIPTOR_INVALID'],
    ]
    for (const [change, code] of cases) expect(() => exactDescriptor({ ...good, ...change })).toThrow(code)
    const [name] = readdirSync(ownersRoot)
    // A second hard link raises the link count of the original, so reading is refused although the
    // content is intact.
    linkSync(join(ownersRoot, name!), join(ownersRoot, 'second'))
    expect(() => read(IDENTITY)).toThrow('FILE_INVALID')
  })
})

/**
 * Starts each test with one thread and no run. The helpers share that store and thread.
 */
async function openStore() {
  const root = temporaryFolder()
  const store = createAssistantRuntimeStoreV1({ ownedRoot: root })
  await store.threadStore.createThread({ scope: THREAD, now: 1 })
  // Each write to the thread names the cursor it expects, and earlier writes move it, so it is
  // fetched anew just before use.
  const expected = async () => (await store.threadStore.getThread({ scope: THREAD }))!.cursor
  const settle = (status: 'failed' | 'recovery-required') =>
    store.settleRunAndThread({ scope: RUN, terminal: { status, reasonCode: 'test', settledAt: 90 } })
  const putAway = async (how: 'archiveThread' | 'deleteThread') =>
    store.threadStore[how]({ expected: await expected(), scope: THREAD, queueDisposition: 'cancel-all', now: 99 })
  return { root, store, expected, settle, putAway }
}

describe('a canvas’s business', () => {
  it('is open until its work has ended, or the user has put an unproven end away', async () => {
    const { store, expected, settle, putAway } = await openStore()
    // With requireTerminal the snapshot is refused while work is open, and the message tells which
    // kind of work stands in the way.
    const take = () => businessSnapshot(store, CANVAS, { requireTerminal: true })
    const code = 'ASSISTANT_OWNED_MIGRATION_ACTIVE_WORK'
    const quiet = await take()
    await store.threadStore.appendSubmission({ expected: await expected(), submission: submissionOf('s1') })
    await expect(take()).rejects.toThrow(`${code}: Canvas has an unresolved submission`)
    await store.createAndBindRun({ run: CREATION })
    await expect(take()).rejects.toThrow(`${code}: Canvas has active or queued work`)
    // The run has now ended without proof of its outcome. The submission is withdrawn next, so
    // that the run is the only obstacle left and the next refusal can be put down to it.
    await settle('recovery-required')
    const withdrawal = { submissionId: 's1', transition: 'cancel', now: 95 } as const
    await store.threadStore.updateSubmission({ expected: await expected(), scope: THREAD, ...withdrawal })
    await expect(take()).rejects.toThrow(`${code}: Canvas has an unsettled run`)
    // Putting the thread away settles the unproven end: the run keeps the status
    // 'recovery-required', yet the snapshot is now given.
    await putAway('archiveThread')
    const settled = await take()
    expect(settled.value.threads).toMatchObject([
      { threadState: 'archived', submissionCount: 1, runStates: [[RUN.runId, 'recovery-required', true]] },
    ])
    // The digest covers the work done in between, so it differs from that of the canvas before its
    // first submission.
    expect(settled.businessDigest).not.toBe(quiet.businessDigest)
  })
})

it('lets a personal canvas go once all of its work has ended', async () => {
  const rootPath = temporaryFolder()
  const runtimeRoot = join(rootPath, '.tessary', 'assistant-runtime-v1')
  const canvas = { rootPath, canvasId: 'canvas', workflowFileName: 'a.kelpflow.json' } as ManagedCanvasRecord
  const inspect = () => inspectManagedCanvasMainRunEvidence(canvas, readSettledAssistantScopes)
  // The stored scope is the one that THREAD was cut from, which ties the thread created below to
  // this canvas.
  createAssistantOwnedRuntimeDescriptorStore({ runtimeRoot }).create({
    ...canvas,
    storageKind: 'personal',
    storedCanvasScope: CANVAS,
  })
  const store = createAssistantRuntimeStoreV1({ ownedRoot: runtimeRoot })
  await store.threadStore.createThread({ scope: THREAD, now: 1 })
  // What a Mac leaves in every folder that it shows.
  writeFileSync(join(runtimeRoot, 'threads', '.DS_Store'), '')
  // A thread without runs has no open work, and the stray file beside it does not disturb the
  // answer.
  expect(await inspect()).toBe('terminal')
  await store.createAndBindRun({ run: CREATION })
  expect(await inspect()).toBe('active')
  await store.settleRunAndThread({ scope: RUN, terminal: { status: 'failed', reasonCode: 'test', settledAt: 9 } })
  expect(await inspect()).toBe('terminal')
  // The name has the form of a journal folder, but there is no journal inside to say whose it is.
  // That is enough to withdraw the earlier 'terminal'.
  mkdirSync(join(runtimeRoot, 'runs', 'a'.repeat(64)))
  expect(await inspect()).toBe('contradictory')
})

describe('the data of a canvas in a folder', () => {
  it('is counted by the first line of each journal, and anything else is called ambiguous', async () => {
    const { root, store } = await openStore()
    await store.createAndBindRun({ run: CREATION })
    const inspect = (canvas = CANVAS) => inspectExactAssistantRuntimeData(root, canvas)
    const clear = { exactThreadCount: 1, exactRunCount: 1, hasExactMigration: false, hasAmbiguousData: false }
    expect(inspect()).toEqual({ ...clear, hasExactData: true })
    // Journals of another canvas are not ambiguous: their owner is known, it is just not the one
    // asked for.
    expect(inspect({ ...CANVAS, canvasId: 'other' })).toMatchObject({ exactThreadCount: 0, hasAmbiguousData: false })

    const first = readFileSync(join(root, 'threads', scopeDigest(THREAD), 'events-000001.jsonl'))
    // The copied line is valid and names THREAD, but the folder name is not the digest of that
    // scope. The copy is therefore not counted as a second thread and only makes the data
    // ambiguous.
    const misplaced = join(root, 'threads', 'a'.repeat(64))
    mkdirSync(misplaced)
    writeFileSync(join(misplaced, 'events-000001.jsonl'), first)
    // An empty migration folder does not count as a migration, as the first check shows; the file
    // written after it makes it one.
    mkdirSync(join(root, 'migrations', scopeDigest(CANVAS)), { recursive: true })
    expect(inspect()).toMatchObject({ ...clear, hasAmbiguousData: true })
    writeFileSync(join(root, 'migrations', scopeDigest(CANVAS), 'x'), '')
    expect(inspect().hasExactMigration).toBe(true)

    const linked = temporaryFolder()
    // The link leads to a folder with a good journal, yet nothing behind it is counted, because
    // the entry itself is no directory.
    symlinkSync(join(root, 'threads'), join(linked, 'threads'))
    expect(inspectExactAssistantRuntimeData(linked, CANVAS)).toMatchObject({
      exactThreadCount: 0,
      hasAmbiguousData: true,
    })
  })

  it('falls into a class', () => {
    const inventory = {
      exactThreadCount: 1,
      exactRunCount: 1,
      hasExactMigration: false,
      hasAmbiguousData: false,
      hasExactData: true,
    }
    const thread = (threadState: string, status = 'succeeded', ended = true) => ({
      threadId: 't',
      threadState,
      runStates: [['r', status, ended]],
    })
    // Every case changes the inventory of one thread and one run. A deleted thread with a running
    // run is still active, while 'recovery-required' counts as ended. The state 'archived' is
    // unknown to the classifier. The other ambiguous cases come from counts that disagree with the
    // snapshot, from a migration without proof, or from ambiguity already found on disk.
    const cases: [object, unknown[], string][] = [
      [{}, [thread('active')], 'active-business-data'],
      [{}, [thread('deleted', 'recovery-required')], 'deleted-only'],
      [{}, [thread('deleted', 'running', false)], 'active-business-data'],
      [{}, [thread('archived')], 'ambiguous'],
      [{ exactRunCount: 2 }, [thread('active')], 'ambiguous'],
      [{ exactThreadCount: 0 }, [], 'ambiguous'],
      [{ exactThreadCount: 0, exactRunCount: 0 }, [], 'empty'],
      [{ hasExactMigration: true }, [thread('active')], 'ambiguous'],
      [{ hasAmbiguousData: true }, [thread('active')], 'ambiguous'],
    ]
    for (const [change, threads, expected] of cases) {
      const input = { inventory: { ...inventory, ...change }, businessSnapshot: { value: { threads } } as never }
      expect(classifyExactAssistantRuntimeBusinessState({ ...input, migrationProven: false })).toBe(expected)
    }
  })

  it('in the central folder is found beside what belongs to nobody, and its digest moves with every write', async () => {
    const { root, store, putAway } = await openStore()
    const stateFor = createAssistantCentralBusinessStateReaderV1({ legacyBundle: store, legacyRoot: root })
    const fingerprint = () => readAssistantCentralMembershipFingerprintV1(root)
    const before = await fingerprint()
    // Two readings without a write between them must agree, so taking the fingerprint does not
    // itself change it.
    expect(await fingerprint()).toBe(before)
    await putAway('deleteThread')
    expect(await fingerprint()).toMatch(/^[0-9a-f]{64}$/)
    expect(await fingerprint()).not.toBe(before)
    expect(await stateFor(CANVAS)).toBe('deleted-only')
    // The folder 'runs' did not exist until now, since no run was created. A plain file in it has
    // no owner, which makes 'deleted-only' ambiguous and the fingerprint null.
    mkdirSync(join(root, 'runs'))
    writeFileSync(join(root, 'runs', 'stray'), '')
    expect([await stateFor(CANVAS), await fingerprint()]).toEqual(['ambiguous', null])
    await store.threadStore.createThread({ scope: { ...THREAD, threadId: 'thread-2' }, now: 100 })
    // The stray file is still there, but a live thread outweighs it.
    expect(await stateFor(CANVAS)).toBe('active-business-data')
  })
})
