import type { Dirent } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { isCanvasFileName, type WorkflowSummary } from '#shared/bridge/workflow-payload.ts'
import { fileError } from '#main/platform/files/failures.ts'
import { getWorkflowFilePath } from './canvas-file.ts'
import type { CanvasWorker } from './canvas-worker.ts'
import { tellCopiesApart } from './foreign-copies.ts'

/** The code of a list that fails for one file; the message names it. */
export const CANVAS_NOT_LISTABLE = 'CANVAS_NOT_LISTABLE'

/** Of the coarsest file systems. */
const CLOCK_STEP_MS = 2000

/** Newest first. One entry that cannot be trusted or read fails the whole list. */
export async function listProjectWorkflowSummaries(
  root: string,
  { jobsFor, knownSummaries }: Pick<CanvasWorker, 'jobsFor' | 'knownSummaries'>,
): Promise<WorkflowSummary[]> {
  const summarizeNamed = (entry: Dirent) =>
    summarize(entry).catch(() => {
      const text = `画布文件“${entry.name}”无法读取，项目的画布没有列出。请修复或移走这个文件后重试。`
      throw fileError(CANVAS_NOT_LISTABLE, text)
    })
  async function summarize(entry: Dirent): Promise<WorkflowSummary> {
    const filePath = getWorkflowFilePath(root, entry.name)
    if (!entry.isFile()) throw new Error('画布列表包含链接或非普通文件，已拒绝读取。')
    const stat = await lstat(filePath)
    if (!stat.isFile()) throw new Error('画布列表条目在读取前发生变化，已拒绝读取。')
    const state = [stat.ino, stat.size, stat.mtimeMs, stat.ctimeMs].join(' ')
    const known = knownSummaries.get(filePath)
    if (known?.state === state) return known.summary
    // Two writes within the clock's step leave the same state.
    const isSettled = Date.now() - stat.ctimeMs > CLOCK_STEP_MS
    const { summary, isOwn } = await jobsFor(stat.size)('summarizeCanvas', root, entry.name, stat.mtimeMs)
    if (isSettled && isOwn) knownSummaries.set(filePath, { state, summary })
    return summary
  }
  const entries = await readdir(root, { withFileTypes: true })
  const summaries = await Promise.all(entries.filter(({ name }) => isCanvasFileName(name)).map(summarizeNamed))
  return [...tellCopiesApart(summaries)].sort((a, b) => b.updatedAt - a.updatedAt)
}
