/*
 * Damages a canvas file in temporary storage and checks how its recovery is found, resolved,
 * interrupted and dropped. withDamagedCanvas leaves a canvas whose file is broken while its backup
 * is whole, and withCopy adds the handles that a recovery copy needs. The table tests then change
 * one thing on disk, or step in between two disk changes, and expect either a finished recovery or
 * a refusal with a given text. The refusal texts are matched as the storage returns them, so
 * rewording one there breaks a test here.
 */
import fs, { cpSync, existsSync, linkSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { basename, join } from 'node:path'
import { expect, it, vi } from 'vitest'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { managedMarkerPath } from '../../grants/identity/personal-marker.ts'
import { evidencePathOf } from '../../projects/canvases/damaged-recovery.ts'
import { documentShowing, jsonOf, putFile, textOf } from '../../projects/testing.ts'
import { finishCreate } from '../crash-operations.ts'
import { getCentralLedgerPath } from '../journal/ledger.ts'
import {
  createTestStorage,
  draftWith,
  interceptingChanges,
  namesIn,
  noteOf,
  primaryOf,
  stopAfter,
  succeeded,
} from '../testing.ts'
import { recoveryCopyIdentity } from './copy-identity.ts'

/**
 * Relative to a canvas root. In a recovery copy the same path stands under "files", so the picture
 * ends up at files/.tessary/artifacts/images/a.png.
 */
const PICTURE = join('.tessary', 'artifacts', 'images', 'a.png')
/** What cannot come along stays named as it was. */
const KEPT = { thumbnailPath: '/gone.png', objectUrl: 'https://example.test/a' }

const backupOf = ({ rootPath, workflowFileName }: ManagedCanvasRecord) =>
  join(rootPath, '.tessary', 'backups', 'workflows', `${workflowFileName}.bak`)

/**
 * Afterwards the canvas file holds "half", its backup holds the note "backed up", and one recovery
 * is open and waiting for a choice.
 */
function withDamagedCanvas() {
  const storage = createTestStorage(temporaryFolder())
  const canvas = storage.create()
  const filePath = join(canvas.rootPath, PICTURE)
  putFile(filePath, 'picture')
  const v2Canvas = documentShowing({ filePath, ...KEPT })
  // Two saves are needed: the second one turns the first version into the backup. So "backed up"
  // is what a restore brings back, and "lost" is the version that is gone.
  for (const note of ['backed up', 'lost']) {
    succeeded(storage.lifecycle.saveCanvasIfDigest(canvas.canvasId, '', { draft: { ...draftWith(note), v2Canvas } }))
  }
  // These bytes neither parse as a workflow nor match the digest in the marker, so the next run
  // opens a recovery for them.
  writeFileSync(primaryOf(canvas), 'half')
  const [item] = storage.lifecycle.recoverTransactions()
  return { ...storage, canvas, recoveryId: item!.recoveryId! }
}

// The ids are written out because they must stay the same between runs: a retry finds an earlier
// copy only by deriving the same folder and transaction from the recovery.
it('derives the ids of a copy from its recovery', () => {
  expect(recoveryCopyIdentity('11111111-1111-4111-8111-111111111111')).toEqual({
    transactionId: '6edffb27-56a1-4d02-b36d-30340fdc23f5',
    canvasId: 'b172d415-9a1d-47fa-b224-cd8062365e0f',
    workflowId: '60e1a04b-5302-4c20-9b03-6ddca919683b',
  })
})

// In each case discovery gives up before it writes a record, so the list stays empty. The first
// case uses a second hard link to make the read fail while the content stays whole.
it.each<[string, (canvas: ManagedCanvasRecord) => void]>([
  ['cannot be read just now', (canvas) => linkSync(primaryOf(canvas), join(canvas.rootPath, 'held'))],
  ['is missing', (canvas) => rmSync(primaryOf(canvas))],
  [
    'is damaged without a verified backup',
    (canvas) => {
      writeFileSync(primaryOf(canvas), 'half')
      // Without "force" this throws when the folder is missing, so the case also relies on a new
      // canvas having a backups folder.
      rmSync(join(canvas.rootPath, '.tessary', 'backups'), { recursive: true })
    },
  ],
])('offers nothing for a canvas file that %s', (_name, arrange) => {
  const { lifecycle, create } = createTestStorage(temporaryFolder())
  arrange(create())
  expect(lifecycle.recoverTransactions()).toEqual([])
})

it('locks a damaged canvas, keeps its bytes, and does not restore over bytes that came later', () => {
  const { lifecycle, canvas, recoveryId } = withDamagedCanvas()
  // An open recovery blocks an ordinary save, which would otherwise replace the damaged bytes
  // before the user has chosen.
  expect(lifecycle.saveCanvasIfDigest(canvas.canvasId, '', { draft: draftWith('') })).toMatchObject({
    error: '原画布恢复事务尚未完成确认，不能修改或删除。',
  })
  succeeded(lifecycle.resolvePrimaryRecovery(recoveryId, 'preserve-primary'))
  expect(textOf(evidencePathOf(canvas.rootPath, canvas.workflowFileName, recoveryId))).toBe('half')
  // Keeping the bytes does not end the recovery. The restore still expects "half" in the file,
  // finds "later" and leaves it alone.
  writeFileSync(primaryOf(canvas), 'later')
  expect(lifecycle.resolvePrimaryRecovery(recoveryId, 'restore-verified-backup')).toMatchObject({
    error: '损坏主文件在恢复期间发生变化。',
  })
  expect(textOf(primaryOf(canvas))).toBe('later')
})

it('takes over a whole canvas that another program wrote, also after it was caught half written', () => {
  const { lifecycle, canvas, openRecords } = withDamagedCanvas()
  const backup = jsonOf(backupOf(canvas)) as WorkflowPayload
  // A whole payload with the right file name, but with a digest that the marker does not know.
  const foreign = { ...backup, draft: { ...backup.draft, note: 'from elsewhere' } }
  putFile(primaryOf(canvas), foreign)
  // The open recovery speaks for "half", which is no longer there. Its records are dropped and the
  // new version is adopted in the same run.
  expect(lifecycle.recoverTransactions()).toEqual([])
  expect([lifecycle.listCanvases().map(noteOf), openRecords()]).toEqual([['from elsewhere'], []])
  succeeded(lifecycle.saveCanvasIfDigest(canvas.canvasId, '', { draft: draftWith('saved again') }))

  // The file of another canvas under this one's name is no version of it.
  putFile(primaryOf(canvas), { ...foreign, workflow: { id: 'b', title: 'b', fileName: 'b.kelpflow.json' } })
  // The payload is well formed, but its own file name is b.kelpflow.json, so it is not adopted and
  // a new recovery is opened.
  expect(lifecycle.recoverTransactions()).toMatchObject([{ status: 'user-decision-required' }])
})

it('makes one copy with files of its own, and restores the original after the copy was worked on', () => {
  const { lifecycle, canvas, recoveryId, takeOver, openRecords } = withDamagedCanvas()
  const saveCopy = () => succeeded(lifecycle.resolvePrimaryRecovery(recoveryId, 'save-copy'))
  saveCopy()
  // The second call must find the first copy again. "others" being empty shows that no second
  // canvas was made.
  saveCopy()
  const [copy, ...others] = lifecycle.listCanvases()
  const path = join(copy!.rootPath, 'files', PICTURE)
  expect([copy!.title, others, textOf(path)]).toEqual(['画布 1（恢复副本）', [], 'picture'])
  // The picture's path now points into the copy, while the two values in KEPT come through
  // unchanged.
  expect(jsonOf(primaryOf(copy!))).toHaveProperty('draft.v2Canvas', documentShowing({ filePath: path, ...KEPT }))

  // The copy's create has its own transaction, apart from the recovery. It is closed first, so
  // that the copy can be edited before the original is restored.
  takeOver(recoveryCopyIdentity(recoveryId).transactionId, copy!)
  succeeded(lifecycle.saveCanvasIfDigest(copy!.canvasId, '', { draft: draftWith('worked on') }))
  succeeded(lifecycle.resolvePrimaryRecovery(recoveryId, 'restore-verified-backup'))
  takeOver(recoveryId, lifecycle.getCanvas(canvas.canvasId)!)
  expect([noteOf(canvas), noteOf(copy!), openRecords()]).toEqual(['backed up', 'worked on', []])
})

/** Another folder with the same content. */
function replaceFolder(path: string): void {
  // The new folder is made while the old one still exists, so the two cannot share a file
  // identity. Deleting first could let the system hand out the same one again.
  cpSync(path, `${path}-new`, { recursive: true })
  rmSync(path, { recursive: true })
  renameSync(`${path}-new`, path)
}

/**
 * No copy exists yet when this returns. The ids are derived beforehand, so a test can name the
 * copy's folder and ledger before it calls saveCopy.
 */
function withCopy() {
  const damaged = withDamagedCanvas()
  const { canvasId, transactionId } = recoveryCopyIdentity(damaged.recoveryId)
  const ledgerPath = getCentralLedgerPath(damaged.userDataPath, transactionId)
  return {
    ...damaged,
    copyRoot: join(damaged.parent, canvasId),
    saveCopy: () => damaged.lifecycle.resolvePrimaryRecovery(damaged.recoveryId, 'save-copy'),
    // Works only after saveCopy has written the ledger, since it reads the file and lays the
    // change over it.
    changeLedger: (change: object) => putFile(ledgerPath, { ...(jsonOf(ledgerPath) as object), ...change }),
    // Closes the copy's create transaction. From then on the copy is judged by its content and no
    // longer by a ledger.
    acknowledge: () => finishCreate(damaged, transactionId, damaged.lifecycle.getCanvas(canvasId)!),
  }
}

type Copy = ReturnType<typeof withCopy>

it.each<[string, (copy: Copy) => unknown, string]>([
  ['before any choice, with its own backup', () => {}, 'backed up'],
  [
    'after its bytes were kept',
    ({ lifecycle, recoveryId }) => lifecycle.resolvePrimaryRecovery(recoveryId, 'preserve-primary'),
    'later',
  ],
  ['after its backup had become a canvas', ({ saveCopy, acknowledge }) => [saveCopy(), acknowledge()], 'backed up'],
  [
    'before its copy was opened',
    (copy) => {
      // The damaged file changes while the copy's create is still open. The recovery has to
      // outlive that change, because the copy depends on its record until it is acknowledged.
      copy.saveCopy()
      writeFileSync(primaryOf(copy.canvas), 'later')
      copy.acknowledge()
    },
    'later',
  ],
])('frees a damaged canvas that another program put right %s', (_name, choose, note) => {
  const copy = withCopy()
  choose(copy)
  // With the note "backed up" the replacement changes nothing, so the file equals the backup byte
  // for byte. With "later" it is a whole version that matches neither the backup nor the damaged
  // bytes.
  writeFileSync(primaryOf(copy.canvas), textOf(backupOf(copy.canvas)).replace('backed up', note))
  expect(copy.lifecycle.recoverTransactions()).toEqual([])
  succeeded(copy.lifecycle.saveCanvasIfDigest(copy.canvas.canvasId, '', { draft: draftWith('saved again') }))
})

const refusedWith = (error: string) => ({ ok: false, error: expect.stringContaining(error) as string })

// The first saveCopy links the copy to its recovery, then one thing is spoiled, and the second
// call must refuse. The first four cases leave the create ledger open; the last two close it
// first, which leads to the comparison with the backup.
it.each<[string, (copy: Copy) => unknown, string]>([
  ['is gone', ({ copyRoot }) => rmSync(copyRoot, { recursive: true }), '已建立的恢复副本不再存在'],
  ['stands in another folder', ({ copyRoot }) => replaceFolder(copyRoot), '恢复副本根身份与原建立事务不匹配。'],
  [
    'was created for another root',
    ({ changeLedger }) => changeLedger({ targetPathHash: '0'.repeat(64) }),
    '恢复副本事务身份与已提交画布不匹配。',
  ],
  [
    'failed its validation',
    ({ changeLedger }) => changeLedger({ phase: 'commit-validation-failed' }),
    '恢复副本提交校验失败，拒绝自动采纳。',
  ],
  [
    'was worked on',
    ({ acknowledge, lifecycle, copyRoot }) => {
      acknowledge()
      succeeded(lifecycle.saveCanvasIfDigest(basename(copyRoot), '', { draft: draftWith('worked on') }))
    },
    '恢复副本无账本内容与原已验证备份不匹配。',
  ],
  [
    'lost a picture',
    ({ acknowledge, copyRoot }) => {
      acknowledge()
      putFile(join(copyRoot, 'files', PICTURE), 'another')
    },
    'PORTABLE_COPY_COMMITTED_CLOSURE_CHANGED',
  ],
])('neither adopts nor repeats a copy that %s', (_name, spoil, error) => {
  const copy = withCopy()
  succeeded(copy.saveCopy())
  spoil(copy)
  expect(copy.saveCopy()).toMatchObject(refusedWith(error))
})

// Covers the gap between a copy being in place and its recovery recording the link.
it.each<[string, (copy: Copy) => unknown, string]>([
  ['is gone', () => {}, '恢复副本事务仍需完成启动修复'],
  [
    'is another canvas',
    ({ create, copyRoot }) => {
      // A real canvas is moved to the copy's path, and its marker and project file are made to
      // agree with that place. Only the workflow file name, which comes from the derived workflow
      // id, still gives it away.
      renameSync(create().rootPath, copyRoot)
      for (const [path, change] of [
        [managedMarkerPath(copyRoot), { canvasId: basename(copyRoot) }],
        [join(copyRoot, '.tessary', 'project.json'), { projectPath: copyRoot }],
      ] as const) {
        putFile(path, { ...(jsonOf(path) as object), ...change })
      }
    },
    '恢复副本已提交根与预分配身份不匹配。',
  ],
])('makes no second copy when the first, which its recovery does not know yet, %s', async (_name, replace, error) => {
  const copy = withCopy()
  // The last three changes put the root in place and bring the create's two records up to date.
  // The recovery's own record comes later, so it has no link to the copy yet.
  expect((await stopAfter(12, copy.saveCopy)).slice(-3)).toEqual(['root', 'anchor', 'central'])
  rmSync(copy.copyRoot, { recursive: true })
  replace(copy)
  expect(copy.saveCopy()).toMatchObject(refusedWith(error))
})

// The last column tells whether the copy's folder had already been moved to its final place when
// the refusal came.
it.each<[string, string, (copy: Copy) => void, string, boolean]>([
  [
    'a picture that changes before the copy is complete',
    'project',
    ({ parent, copyRoot }) => {
      // Before it takes its place, the copy is built beside it in a folder whose name starts with
      // a dot and the copy's id.
      const staging = namesIn(parent).find((name) => name.startsWith(`.${basename(copyRoot)}`))!
      putFile(join(parent, staging, 'files', PICTURE), 'another')
    },
    'PORTABLE_COPY_COMMITTED_CLOSURE_CHANGED',
    false,
  ],
  [
    'a picture that changes as the copy takes its place',
    'root',
    ({ copyRoot }) => putFile(join(copyRoot, 'files', PICTURE), 'another'),
    'PORTABLE_COPY_COMMITTED_CLOSURE_CHANGED',
    true,
  ],
  [
    'an original that is replaced meanwhile',
    'root',
    ({ canvas }) => replaceFolder(canvas.rootPath),
    '原画布根在建立恢复副本期间发生变化。',
    true,
  ],
])('refuses %s', async (_name, step, interfere, error, isPlaced) => {
  const copy = withCopy()
  const steps: (string | null)[] = []
  let answer: unknown
  await interceptingChanges(
    (name, change) => {
      const outcome = change()
      steps.push(name)
      // Interferes once, straight after the first change of that name. Later changes with the same
      // name find an earlier index and pass through.
      if (name === step && steps.indexOf(step) === steps.length - 1) interfere(copy)
      return outcome
    },
    () => (answer = copy.saveCopy()),
  )
  expect(answer).toMatchObject(refusedWith(error))
  expect(steps.includes('root')).toBe(isPlaced)
})

it('copies nothing onto a full volume', () => {
  const { saveCopy, copyRoot } = withCopy()
  // Block size 1 times 16,777,216 free blocks is exactly the spare room that a copy demands. The 7
  // bytes of "picture" bring the need to 16,777,223, so the copy fails by those 7 bytes.
  vi.spyOn(fs, 'statfsSync').mockReturnValue({ bsize: 1, bavail: 16_777_216 } as fs.StatsFs)
  // Named imports from node:fs see a replaced function only after this call, and they need it
  // again once the real one is back.
  syncBuiltinESMExports()
  const answer = saveCopy()
  // The real function returns before the checks, so a failed check cannot leave the fake in place.
  vi.restoreAllMocks()
  syncBuiltinESMExports()
  expect(answer).toMatchObject(refusedWith('PORTABLE_COPY_SPACE_INSUFFICIENT'))
  expect(existsSync(copyRoot)).toBe(false)
})
