import { pause } from '#shared/kit/waiting.ts'

export interface ProjectionReaderNeeds {
  /** False when it could not be read: it is tried again. */
  readonly readCanvas: () => Promise<boolean>
  readonly readRun: (runId: string) => Promise<boolean>
  /** The page shows this run at work, so its own journal tells everything new. */
  readonly isAtWork: (runId: string) => boolean
  readonly wait?: (milliseconds: number) => Promise<void>
}

export interface ProjectionReader {
  readonly onNotice: (runId: string | undefined) => void
  readonly wantCanvas: () => void
  readonly dispose: () => void
}

const FIRST_RETRY_MS = 300
const LAST_RETRY_MS = 10_000

/** One read at a time; however many notices come meanwhile, one more follows. */
export function createProjectionReader(needs: ProjectionReaderNeeds): ProjectionReader {
  const { readCanvas, readRun, isAtWork, wait = pause } = needs
  const wantedRuns = new Set<string>()
  let wantsCanvas = false
  let isReading = false
  let isDisposed = false

  function takeNext(): (() => Promise<boolean>) | null {
    if (wantsCanvas) {
      wantsCanvas = false
      wantedRuns.clear()
      return async () => (await readCanvas()) || ((wantsCanvas = true), false)
    }
    const [runId] = wantedRuns
    if (runId === undefined) return null
    wantedRuns.delete(runId)
    return async () => {
      if (!(await readRun(runId))) return wantedRuns.add(runId) && false
      // The run has ended or turned to a new goal: the thread has changed too.
      if (!isAtWork(runId)) wantsCanvas = true
      return true
    }
  }

  async function work(): Promise<void> {
    if (isReading) return
    isReading = true
    let retryMs = FIRST_RETRY_MS
    for (let read = takeNext(); read && !isDisposed; read = takeNext()) {
      if (await read().catch(() => false)) retryMs = FIRST_RETRY_MS
      else {
        await wait(retryMs)
        retryMs = Math.min(retryMs * 2, LAST_RETRY_MS)
      }
    }
    isReading = false
  }

  return Object.freeze<ProjectionReader>({
    onNotice(runId) {
      if (runId !== undefined && isAtWork(runId)) wantedRuns.add(runId)
      else wantsCanvas = true
      void work()
    },
    wantCanvas() {
      wantsCanvas = true
      void work()
    },
    dispose() {
      isDisposed = true
    },
  })
}
