/*
 * Checks when listing canvases reads a file again and when it reuses a remembered summary, and
 * that side files of another system do not break a list. The first test counts the `jobsFor` calls
 * through a spy, since the list asks for a runner only when no remembered summary fits, so the
 * number after each title tells whether the file was read.
 */
import { statSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { getProjectMemoryLayout } from '../layout.ts'
import { putFile, testCanvas } from '../testing.ts'
import { workflowBackupFilePath } from './canvas-file.ts'
import { listProjectWorkflowSummaries } from './canvas-list.ts'
import { createCanvasWorker } from './canvas-worker.ts'

it('reads a canvas again when its file has changed in any way, and not otherwise', async () => {
  const root = temporaryFolder()
  const filePath = join(root, 'a.kelpflow.json')
  const backupPath = workflowBackupFilePath(getProjectMemoryLayout(root), 'a.kelpflow.json')
  const worker = createCanvasWorker()
  const jobsFor = vi.fn(worker.jobsFor)
  const titled = (title: string) => testCanvas('a', {}, { title })
  async function list() {
    const [canvas] = await listProjectWorkflowSummaries(root, { ...worker, jobsFor })
    return `${canvas!.title} ${jobsFor.mock.calls.length}`
  }

  putFile(filePath, titled('甲'))
  // The file is younger than the two-second clock step, so neither reading is remembered and the
  // count rises twice.
  expect([await list(), await list()]).toEqual(['甲 1', '甲 2'])
  // By now another write would leave another time.
  const later = Date.now() + 60_000
  vi.spyOn(Date, 'now').mockReturnValue(later)
  expect([await list(), await list()]).toEqual(['甲 3', '甲 3'])

  const { atime, mtime } = statSync(filePath)
  putFile(filePath, titled('乙'))
  // Size and modification time now match the earlier file, so the change has to show in the rest
  // of the state.
  utimesSync(filePath, atime, mtime)
  expect([await list(), await list()]).toEqual(['乙 4', '乙 4'])

  // A summary taken from the backup is not remembered, because the state describes the canvas file
  // alone and would miss a new backup.
  putFile(filePath, '{')
  putFile(backupPath, titled('丙'))
  expect(await list()).toBe('丙 5')
  putFile(backupPath, titled('丁'))
  expect(await list()).toBe('丁 6')
})

it('passes over what a Mac has laid beside the canvases on a disk that it shares with other systems', async () => {
  const root = temporaryFolder()
  putFile(join(root, 'a.kelpflow.json'), testCanvas())
  putFile(join(root, '._a.kelpflow.json'), '\u0000\u0005')
  expect(await listProjectWorkflowSummaries(root, createCanvasWorker())).toHaveLength(1)
})
