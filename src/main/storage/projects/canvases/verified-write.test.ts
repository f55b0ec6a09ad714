/*
 * Drives the backup-then-replace writes of canvas files, and the recovery from their backups, on
 * real temporary folders. Each case starts from savedTwice, disturbs the sequence at one point
 * through a hook, a generator pause or a direct file change, and then checks both the error and
 * what is left on disk. The recovery cases first overwrite the canvas with torn text, so the
 * backup of revision 1 is the only good copy.
 */
import { appendFileSync, existsSync, renameSync, rmSync } from 'node:fs'
import { describe, expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { replaceTextDurable } from '#main/platform/files/text-files.ts'
import { putFile, testCanvas, textOf } from '../testing.ts'
import { strictReadWorkflowFile } from './canvas-file.ts'
import { saveProjectWorkflowPayload } from './canvas-save.ts'
import {
  readVerifiedWorkflowBackup,
  type RecoveryHooks,
  restoreWorkflowFromVerifiedBackup,
} from './damaged-recovery.ts'
import {
  canvasPaths,
  createWorkflowPayloadDurable,
  prepareWorkflowPayloadSteps,
  writeWorkflowPayloadDurable,
} from './verified-write.ts'

const FILE = 'a.kelpflow.json'
const TRANSACTION = '11111111-1111-4111-8111-111111111111'

/** The canvas file holds revision 2, its backup revision 1. */
function savedTwice() {
  const root = temporaryFolder()
  const revision = (number: number) => testCanvas('a', { projectRoot: root, revision: number })
  // It takes two saves to bring the backup one revision behind the canvas, so the tests can tell
  // by number which copy they read.
  for (const number of [1, 2]) saveProjectWorkflowPayload(root, FILE, revision(number))
  const paths = canvasPaths(root, FILE)
  return { root, revision, ...paths, stored: () => strictReadWorkflowFile(paths.filePath).payload.draft.revision }
}

describe('a verified write', () => {
  // The write kinds are listed in the order they happen. After the first, the backup holds
  // revision 2 but the record still carries the digest of revision 1, so reading the backup fails
  // (null). After the second both agree on 2, and after the third the canvas is at 3.
  it.each([
    ['staged-workflow-backup', 2, null],
    ['staged-workflow-verification', 2, 2],
    ['staged-workflow-primary', 3, 2],
  ])('that ends right after %s leaves a whole canvas and no unverified backup', (lastWrite, canvas, backup) => {
    const { root, revision, stored } = savedTwice()
    function writeTextDurable(path: string, text: string, kind: string): void {
      // The write completes before the throw, so a case models a stop between two steps and not a
      // write that failed.
      replaceTextDurable(path, text)
      if (kind === lastWrite) throw new Error('power lost')
    }
    expect(() => writeWorkflowPayloadDurable(root, FILE, revision(3), { writeTextDurable })).toThrow('power lost')
    expect(stored()).toBe(canvas)
    const backedUp = () => readVerifiedWorkflowBackup(root, FILE).payload.draft.revision
    if (backup === null) expect(backedUp).toThrow('画布文件摘要复核失败。')
    else expect(backedUp()).toBe(backup)
    saveProjectWorkflowPayload(root, FILE, revision(4))
    // The next save recovers from each of these states and backs up whatever the canvas held
    // before it, hence `canvas` as the expected backup.
    expect([stored(), backedUp()]).toEqual([4, canvas])
  })

  it('brings back no folder that was renamed meanwhile', () => {
    const { root, revision } = savedTwice()
    renameSync(root, `${root}-renamed`)
    expect(() => writeWorkflowPayloadDurable(root, FILE, revision(3))).toThrow('ENOENT')
    // The failed write must not have created missing parent folders, or a second, nearly empty
    // project would appear under the old name.
    expect(existsSync(root)).toBe(false)
    renameSync(`${root}-renamed`, root)
  })

  it('never records a backup that changed during the pause', () => {
    const { root, revision, backupPath, stored } = savedTwice()
    const record = textOf(`${backupPath}.verified.json`)
    const steps = prepareWorkflowPayloadSteps(root, FILE, revision(3))
    // The first next() stops at the pause, with the backup written but not yet verified; the
    // second one resumes with the verification.
    steps.next()
    // A trailing space leaves the JSON valid, so only the digest comparison can notice this
    // change.
    appendFileSync(backupPath, ' ')
    expect(() => steps.next()).toThrow('画布文件摘要复核失败。')
    expect([stored(), textOf(`${backupPath}.verified.json`)]).toEqual([2, record])
  })

  it('does not back up a damaged canvas file over the good backup', () => {
    const { root, revision, filePath } = savedTwice()
    // This parses as JSON but has no accepted shape. The present canvas is read before the backup
    // is written, so the refusal comes while revision 1 is still intact.
    putFile(filePath, { version: 2 })
    expect(() => saveProjectWorkflowPayload(root, FILE, revision(3))).toThrow('画布主文件内容或 schema 无效。')
    expect(readVerifiedWorkflowBackup(root, FILE).payload).toEqual(revision(1))
  })

  it.each(['{"version": 1, "work', '{"version": 2}'])('tells a damaged file, here %s, by its code', (content) => {
    const { filePath, stored } = savedTwice()
    putFile(filePath, content)
    expect(stored).toThrow(expect.objectContaining({ code: 'CANVAS_FILE_DAMAGED' }))
  })

  it('creates only under a name of which nothing is left, and yields to a file that arrives meanwhile', () => {
    const { root, revision, filePath, backupPath } = savedTwice()
    // Only the backup's record remains after this, and it alone must block the name.
    for (const path of [filePath, backupPath]) rmSync(path)
    expect(() => createWorkflowPayloadDurable(root, FILE, revision(1))).toThrow('画布身份已存在，拒绝覆盖。')
    rmSync(`${backupPath}.verified.json`)
    // Arrives after the check for leftovers and after the backup, so only the exclusive creation
    // of the canvas itself can refuse it.
    const beforePrimaryCommit = () => putFile(filePath, 'foreign')
    expect(() => createWorkflowPayloadDurable(root, FILE, revision(1), { beforePrimaryCommit })).toThrow(
      '画布文件已存在',
    )
    expect(textOf(filePath)).toBe('foreign')
  })
})

describe('the recovery of a damaged canvas file', () => {
  function damaged() {
    const saved = savedTwice()
    putFile(saved.filePath, '{torn')
    const restore = (hooks?: RecoveryHooks, id = TRANSACTION) =>
      restoreWorkflowFromVerifiedBackup(saved.root, FILE, id, '', hooks)
    return { ...saved, restore }
  }

  it('keeps the damaged bytes, and resumes after a crash only under the same transaction', () => {
    const { filePath, stored, restore } = damaged()
    const { claimPath, evidence } = restore()
    expect([stored(), textOf(claimPath), textOf(evidence.evidencePath)]).toEqual([1, '{torn', '{torn'])

    // Recreates the state of a crash after the damaged file was claimed and before the restored
    // one was in place.
    rmSync(filePath)
    expect(() => restore({}, TRANSACTION.replace('1', '2'))).toThrow('ENOENT')
    // One more file whose name merely extends the claim's blocks the resume; once it is gone, the
    // same call succeeds.
    putFile(`${claimPath}0`, '{torn')
    expect(() => restore()).toThrow('ENOENT')
    rmSync(`${claimPath}0`)
    restore()
    expect(stored()).toBe(1)
  })

  it.each<[string, RecoveryHooks, string]>([
    ['before the claim', { beforeCommit: ({ filePath }) => putFile(filePath, 'late') }, '恢复提交前发生变化'],
    ['in the claim', { afterClaim: ({ claimPath }) => putFile(claimPath, 'late') }, '仍被写入'],
    ['after the claim', { afterClaim: ({ filePath }) => putFile(filePath, 'late') }, 'JSON'],
  ])('keeps bytes that arrive %s', (_when, hooks, refusal) => {
    const { filePath, restore } = damaged()
    expect(() => restore(hooks)).toThrow(refusal)
    // In the second case the late bytes were written to the claim path, so finding them here shows
    // that the recovery put the claimed file back.
    expect(textOf(filePath)).toBe('late')
  })

  it('refuses the backup of another root', () => {
    // The backup and its record move along with the folder and still agree with each other; it is
    // the root's identity that no longer fits.
    const moved = `${temporaryFolder()}/copy`
    renameSync(damaged().root, moved)
    expect(() => restoreWorkflowFromVerifiedBackup(moved, FILE, TRANSACTION)).toThrow('受管根身份不匹配')
    expect(existsSync(`${moved}/${FILE}`)).toBe(true)
  })
})
