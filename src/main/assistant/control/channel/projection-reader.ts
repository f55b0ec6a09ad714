/*
 * Turns the outcome of a command into the frozen projection that a page receives. The flags and
 * scopes of the outcome decide what is read: one page of a run's items alone, or the canvas on
 * request, then a thread, then a run of that thread. The thread comes from the outcome or else
 * from the canvas's active one, so the canvas has to be read first. A failure in reading is
 * reported inside the projection and not thrown.
 */
import type { CanvasProjection, RunDetail, ThreadProjection } from '#shared/bridge/assistant-projection.ts'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { type CanvasScope, type RunScope, scopeDigest, type ThreadScope } from '#shared/kit/runtime-scopes.ts'
import type { OwnedRuntimeRouter } from '../../store/router-types.ts'
import type { ReadRunDetail } from '../projection/run-detail.ts'
import { projectCanvas, readOpenThread, type ThreadReaderNeeds } from '../projection/thread-projection.ts'
import type { Outcome } from './commands.ts'
import type { ProjectionNotices } from './notices.ts'

/**
 * Number of items asked for when the outcome sets no page of its own, as it is when a thread is
 * shown with its run.
 */
const ITEM_PAGE = 200

export interface ProjectionReaderNeeds extends ThreadReaderNeeds {
  readonly router: Pick<OwnedRuntimeRouter, 'threadStore' | 'inspectBinding'>
  readonly readRunDetail: ReadRunDetail
  readonly notices: Pick<ProjectionNotices, 'lastRevision'>
  readonly routesNewTasks: () => boolean
  /** Threads that a canvas no longer has are not kept in mind. */
  readonly forgetOtherThreads: (canvas: CanvasScope, threads: readonly ThreadScope[]) => void
}

export type ReadProjection = (outcome: Outcome) => Promise<ThreadProjection>

/** What the page is to see after a command. A part that is left out has not been read. */
export function createProjectionReader(needs: ProjectionReaderNeeds): ReadProjection {
  const { forgetOtherThreads, router, readRunDetail, notices, routesNewTasks } = needs

  async function readCanvas({ canvasScope }: Outcome): Promise<{ canvas: CanvasProjection; activeThreadId?: string }> {
    const opened = await router.threadStore.openCanvas({ canvasScope })
    // Runs on each read of a canvas with the threads that the store has just listed, so whatever
    // is remembered for others can be dropped.
    forgetOtherThreads(
      canvasScope,
      opened.threads.map(({ scope }) => scope),
    )
    // True for this one mode only; a canvas without a binding counts as not needing migration.
    const migrationRequired = router.inspectBinding(canvasScope)?.mode === 'legacy-central'
    const canvas = projectCanvas(opened, { migrationRequired, routesNewTasks: routesNewTasks() })
    return { canvas, ...(opened.activeThreadId && { activeThreadId: opened.activeThreadId }) }
  }

  async function readRun(scope: RunScope, page: Outcome['page'] = { limit: ITEM_PAGE }) {
    const detail = await readRunDetail({ scope, ...page })
    // Keyed by run id, so a page can merge the detail into the runs that it already has.
    return { runs: { [scope.runId]: detail } satisfies Record<string, RunDetail> }
  }

  async function read(outcome: Outcome) {
    const { canvasScope, run, page, withCanvas, beforeMessageId } = outcome
    // Paging through a run ends here, so loading older items costs no read of the canvas or the
    // thread.
    if (run && page) return readRun(run, page)
    const found = withCanvas ? await readCanvas(outcome) : undefined
    const active = found?.activeThreadId && { ...canvasScope, threadId: found.activeThreadId }
    // The thread that the command names wins over the active one. With neither, no thread and no
    // run are read.
    const scope = outcome.thread ?? active
    const thread = scope ? await readOpenThread(needs, scope, beforeMessageId) : null
    // The run of the command is shown if there is one, else the newest of the thread. A thread
    // without runs leaves the part out.
    const runId = run?.runId ?? thread?.runIds.at(-1)
    return {
      ...(found && { canvas: found.canvas }),
      ...(thread && { thread }),
      ...(thread && runId && (await readRun({ ...thread.scope, runId }))),
    }
  }

  return async (outcome) => {
    const { canvasScope } = outcome
    // Taken before the reading starts. A notice published meanwhile gets a higher number than this
    // projection, so the page can tell that it may be behind. Read afterwards, the number could
    // cover a change that the content lacks.
    const projectionRevision = notices.lastRevision(canvasScope)
    const base = { canvasScopeDigest: scopeDigest(canvasScope), projectionRevision }
    try {
      // The revision and the digest are in the answer whether or not the reading succeeds.
      return deepFreeze({ ...base, ...(await read(outcome)) })
    } catch {
      // The command has taken effect all the same: the page reads again.
      return Object.freeze({ ...base, readFailed: true })
    }
  }
}
