/*
 * Guards the paid request of a content node, so that one node has one live run and posts only
 * against a reservation that is still on disk. A run first takes its node, then hands the executor
 * a wrapped submit hook, which reads and checks the saved canvas again right before posting.
 * Whether that post was begun decides how a later error is answered: as a refusal before it, as an
 * unknown outcome after it. The set of live keys is shared by all runs of one owner.
 */
import { codedError } from '#shared/kit/errors.ts'
import type { NodeExecutionFailure, NodeExecutionResult } from '#shared/generation/requests/answers.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { CanvasStorageAuthority } from '#main/storage/grants/grants/authority.ts'
import { LONG_GATE_WAIT_MS, runExclusiveProjectFileOperation } from '#main/platform/files/file-gate.ts'
import {
  NODE_BUSY,
  OUTCOME_UNKNOWN,
  refusal,
  rejected,
  STORAGE_UNAVAILABLE,
  withLocalFailureIdentity,
} from './public-failures.ts'
import { contentKindOf, type ExecutionHooks, type Executor, type RunRequest } from './run-request.ts'
import { assertReservation, readTarget, type SavedTarget } from './saved-reservation.ts'

/**
 * The default and also the ceiling: `maxActive` may be any whole number from 1 to 128, while 0,
 * 1.5 or 129 throw at creation.
 */
const MAX_ACTIVE_RUNS = 128

const UNKNOWN_OUTCOME: NodeExecutionFailure = {
  ok: false,
  errorCode: OUTCOME_UNKNOWN,
  error: '生成结果尚未确认，请接回原任务。',
}

export interface SubmissionOwnerNeeds {
  readonly authority: Pick<CanvasStorageAuthority, 'resolve' | 'isBeingWritten'>
  readonly runDesktopNodeExecution: Executor
  readonly maxActive?: number
}

export interface OriginalRecovery {
  /** Answers the original task that this run may recover, or nothing. */
  readonly assertOriginalRecovery: (request: RunRequest, data: UnknownRecord) => string | undefined
}

export type GenerationSubmissionOwner = ReturnType<typeof createGenerationSubmissionOwnerV2>

/** One live run for each node, whose paid request leaves only while the saved canvas still holds its reservation. */
export function createGenerationSubmissionOwnerV2(needs: SubmissionOwnerNeeds) {
  const { authority, runDesktopNodeExecution, maxActive = MAX_ACTIVE_RUNS } = needs
  const isLimit = Number.isInteger(maxActive) && maxActive >= 1 && maxActive <= MAX_ACTIVE_RUNS
  if (!isLimit || !authority?.resolve || !runDesktopNodeExecution)
    throw codedError('GENERATION_SUBMISSION_OWNER_INVALID')
  const liveKeys = new Set<string>()
  let isDisposed = false

  function readLiveTarget(request: RunRequest): SavedTarget {
    // Disposal stops new runs and posts that have not left yet. A request already under way is not
    // aborted by it.
    if (isDisposed) throw refusal(STORAGE_UNAVAILABLE)
    return readTarget(authority, request)
  }

  /**
   * Nothing runs between the read and `act`. While a save has replaced the file but not yet moved the grant, the
   * read fails for no fault of this run: it is then made once more, behind that save.
   */
  async function withTarget<Value>(request: RunRequest, act: (target: SavedTarget) => Value): Promise<Value> {
    let target: SavedTarget
    try {
      // Only the read stands in the `try`. An error from `act` is thrown on, so a post that failed
      // is not made a second time.
      target = readLiveTarget(request)
    } catch (error) {
      const rootPath = request.generationStorageContext?.rootPath
      if (!rootPath || !authority.isBeingWritten(rootPath)) throw error
      // Boxed, so that the gate is not held while a request is under way.
      const behindSave = await runExclusiveProjectFileOperation(
        rootPath,
        () => [act(readLiveTarget(request))] as const,
        {
          wait: true,
          waitTimeoutMs: LONG_GATE_WAIT_MS,
        },
      )
      // If the gate was not won in time, the first error is the one reported.
      if (!behindSave.acquired) throw error
      // The promise of a post is awaited only from here on, after the gate has been released.
      return behindSave.value[0]
    }
    return act(target)
  }

  async function runOwned(request: RunRequest, hooks: ExecutionHooks, executor: Executor, recovery?: OriginalRecovery) {
    // `isSubmitted` is the point of no return, and `admissionError` keeps why a post was refused
    // before it.
    const run: { liveKey?: string; isSubmitted?: true; admissionError?: unknown } = {}
    const assertReserved = ({ data }: SavedTarget) =>
      assertReservation(request, data, recovery?.assertOriginalRecovery(request, data))

    function takeNode(target: SavedTarget): void {
      // With the default limit, a 129th run is refused like a second run on the same node. Check
      // and entry happen without an await between them, so two runs cannot both take a node.
      if (liveKeys.has(target.liveKey) || liveKeys.size >= maxActive) throw refusal(NODE_BUSY)
      assertReserved(target)
      // The key is noted on the run only once it is its own. A run refused above has none, and its
      // `finally` cannot free the node of another.
      liveKeys.add((run.liveKey = target.liveKey))
    }

    async function postIfReserved<Reply>(post: () => Promise<Reply>): Promise<Reply> {
      try {
        return await withTarget(request, (target) => {
          // The file may have been replaced or renamed since the node was taken; the key held by
          // this run would then guard a different node.
          if (target.liveKey !== run.liveKey) throw refusal(STORAGE_UNAVAILABLE)
          assertReserved(target)
          // Set before `post` is called, so that even a post that throws at once counts as sent.
          run.isSubmitted = true
          return post()
        })
      } catch (error) {
        if (!run.isSubmitted) run.admissionError = error
        throw error
      }
    }

    // A submit hook given by the caller goes around the reservation check, not inside it. The
    // check thus stays the last step before the post, however long that hook waits.
    const { withRuntimeSubmit: admit = (post) => post() } = hooks
    try {
      await withTarget(request, takeNode)
      const result = await executor(request, {
        ...hooks,
        withRuntimeSubmit: (post) => admit(() => postIfReserved(post)),
      })
      // An executor may catch the refusal and return a result of its own. As nothing was sent, the
      // recorded refusal replaces it.
      return !run.isSubmitted && run.admissionError ? rejected(run.admissionError, request) : result
    } catch (error) {
      // Once the post has begun, an error proves nothing about the outcome, so the page is told to
      // take up the original task again.
      return run.isSubmitted ? withLocalFailureIdentity(UNKNOWN_OUTCOME, request) : rejected(error, request)
    } finally {
      if (run.liveKey) liveKeys.delete(run.liveKey)
      run.liveKey = undefined
    }
  }

  return Object.freeze({
    // A request without a content kind has no saved node to guard and goes straight to the
    // executor, without a live key or a check.
    run: (request: RunRequest, hooks: ExecutionHooks = {}): Promise<NodeExecutionResult> =>
      contentKindOf(request)
        ? runOwned(request, hooks, runDesktopNodeExecution)
        : runDesktopNodeExecution(request, hooks),

    runWithExecutor(request: RunRequest, hooks: ExecutionHooks, executor: Executor, recovery?: OriginalRecovery) {
      // Thrown at the call itself, not through a rejected promise, because this method is not
      // async.
      if (!executor || !contentKindOf(request)) throw refusal(STORAGE_UNAVAILABLE)
      return runOwned(request, hooks, executor, recovery)
    },
    dispose: () => void (isDisposed = true),
  })
}
