/*
 * Keeps a record for each open editing session and lets image jobs through to process under its
 * rules. A request is checked for form, waits for its authorization, and is then compared with
 * what the session knows: it joins the running job, is refused, or starts. Sessions share the
 * count of reserved bytes, which a job raises at its start and lowers when it ends in whatever
 * way. A session has to be opened before it can run anything, and after each wait it is looked up
 * again, because it may have been closed or replaced.
 */
import { createHash } from 'node:crypto'
import { setImmediate } from 'node:timers/promises'
import { canonical, IMAGE_EDITOR_ID } from '#shared/extensions/contract.ts'
import { cleanJob, MAX_MEMORY_BYTES } from '#shared/extensions/editor/clean-job.ts'
import type { CleanedEditorJob, EditorJobResult } from '#shared/extensions/editor/jobs.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import type { EditorJobOwner, EditorServices } from '../canvas/editor-services.ts'
import { failJob } from './failures.ts'

/** Runs one job, whose buffers are its own, until it is done or the signal ends it. */
export type ProcessJob = (job: CleanedEditorJob, options: { readonly signal: AbortSignal }) => Promise<EditorJobResult>

export interface EditorJobs extends NonNullable<EditorServices['editorJobs']> {
  readonly run: (owner: EditorJobOwner, job: unknown, authorize: AuthorizeJob) => Promise<EditorJobResult>
  readonly reservedBytes: () => number
}

/** Whether the session may still edit. It may wait for that, and throw a reason of its own. */
type AuthorizeJob = () => boolean | Promise<boolean>

interface ActiveJob {
  readonly requestId: string
  readonly controller: AbortController
  readonly work: Promise<EditorJobResult>
}

/** A request whose right is being checked, perhaps several times at once. */
interface Admission {
  /**
   * How many calls of run wait under this id; the entry goes when the last one leaves.
   */
  count: number
  isCanceled: boolean
}

interface JobSession {
  readonly extensionDigest: string
  /** The newest that has been seen. */
  revision: number
  /**
   * Set from the start of a job until its work has settled, so an aborted job still blocks others
   * until then.
   */
  active: ActiveJob | null
  /** By request id, the digest of every job that was admitted. */
  readonly receipts: Map<string, string>
  /** By request id. */
  readonly admissions: Map<string, Admission>
}

const MAX_SESSIONS = 16
/**
 * Counted for each session, as are the admissions.
 */
const MAX_RECEIPTS = 32
const MAX_ADMISSIONS = 16
const SESSION_ID = /^[0-9a-f]{48}$/
const SESSION_GONE = '图片编辑会话已失效。'

/** Recognises the repetition of a request. */
function digestOf({ inputs, memoryBytes: _estimate, ...description }: CleanedEditorJob): string {
  // The memory estimate is left out, so that it has no part in whether two requests are the same.
  const hash = createHash('sha256').update(canonical(description), 'utf8')
  for (const input of Object.values<ArrayBuffer | null>(inputs)) {
    // The length before each input marks where it ends: without it, inputs of 1 and 2 bytes could
    // give the same digest as inputs of 2 and 1. A null input counts as length 0.
    const length = Buffer.alloc(4)
    length.writeUInt32BE(input?.byteLength ?? 0)
    hash.update(length)
    if (input) hash.update(new Uint8Array(input))
  }
  return hash.digest('hex')
}

/**
 * Looks at the form only; whether the session is open is for the caller to find out.
 */
function isOwner({ sessionId, extensionId, extensionDigest, hostApi }: EditorJobOwner): boolean {
  return (
    matches(sessionId, SESSION_ID) &&
    extensionId === IMAGE_EDITOR_ID &&
    matches(extensionDigest, HEX64_PATTERN) &&
    hostApi === 3
  )
}

/** One job at a time for each editing session, and all of them within one budget of memory. */
export function createEditorJobs({
  process,
  maxMemoryBytes = MAX_MEMORY_BYTES,
}: {
  readonly process: ProcessJob
  readonly maxMemoryBytes?: number
}): EditorJobs {
  const sessions = new Map<string, JobSession>()
  // Bytes of all unfinished jobs in all sessions.
  let reserved = 0

  function open(owner: EditorJobOwner): void {
    if (!isOwner(owner)) failJob('EDITOR_JOB_OWNER', '图片编辑会话无效。')
    const { sessionId, extensionDigest } = owner
    const known = sessions.get(sessionId)
    if (known && known.extensionDigest !== extensionDigest) failJob('EDITOR_JOB_OWNER', '图片编辑会话不一致。')
    // Opening again keeps the revision, receipts and running job, and works even when all places
    // are taken.
    if (known) return
    if (sessions.size >= MAX_SESSIONS) failJob('EDITOR_JOB_LIMIT', '打开的编辑会话过多。')
    // Revision -1 lies below 0, so a first job with revision 0 is not stale.
    sessions.set(sessionId, {
      extensionDigest,
      revision: -1,
      active: null,
      receipts: new Map(),
      admissions: new Map(),
    })
  }

  async function admit({ admissions }: JobSession, requestId: string, authorize: AuthorizeJob): Promise<void> {
    // Requests with the same id share one entry, so one cancel reaches them all, and only a new id
    // needs a free place.
    const admission = admissions.get(requestId) ?? { count: 0, isCanceled: false }
    if (admission.count === 0 && admissions.size >= MAX_ADMISSIONS) failJob('EDITOR_JOB_LIMIT', '图片处理请求过多。')
    admissions.set(requestId, admission)
    admission.count += 1
    try {
      if (!(await authorize())) failJob('EDITOR_JOB_OWNER', SESSION_GONE)
      // Looked at after the wait, since cancel can only leave a mark while authorize is pending.
      if (admission.isCanceled) failJob('EDITOR_JOB_CANCELED', '图片处理已取消。')
    } finally {
      admission.count -= 1
      // A later request with this id gets a fresh entry, without the old cancellation.
      if (admission.count === 0) admissions.delete(requestId)
    }
  }

  /** The running job when this one repeats it; null when it may start. */
  function findRunning(session: JobSession, job: CleanedEditorJob, digest: string): Promise<EditorJobResult> | null {
    const { active, receipts, revision } = session
    // The order matters: a repetition must match its receipt before it may join, and joins before
    // the checks for a busy session and for memory, which would otherwise refuse it.
    if (job.revision < revision) failJob('EDITOR_JOB_STALE', '编辑状态已变化。')
    const receipt = receipts.get(job.requestId)
    if (receipt !== undefined && receipt !== digest) failJob('EDITOR_JOB_IDENTITY', '图片处理请求不一致。')
    if (active?.requestId === job.requestId) return active.work
    if (receipt !== undefined) failJob('EDITOR_JOB_FINISHED', '这次图片处理已结束。')
    if (active) failJob('EDITOR_JOB_BUSY', '请等待当前图片处理完成。')
    // Filling the budget exactly is allowed; a job of 9 bytes fails with a budget of 8.
    if (reserved + job.memoryBytes > maxMemoryBytes) failJob('EDITOR_JOB_MEMORY_LIMIT', '图片处理内存暂不足。')
    return null
  }

  function start(sessionId: string, session: JobSession, value: unknown, digest: string, authorize: AuthorizeJob) {
    // Comes before any change of state, so a job that is refused here leaves no receipt and no
    // reservation.
    const job = cleanJob(value)
    const { requestId, revision, memoryBytes } = job
    const controller = new AbortController()
    const { signal } = controller
    session.revision = revision
    session.receipts.set(requestId, digest)
    // A Map keeps the order of insertion, so the 33rd receipt pushes out the oldest, never the one
    // just added.
    if (session.receipts.size > MAX_RECEIPTS) session.receipts.delete(session.receipts.keys().next().value!)
    reserved += memoryBytes

    async function work(): Promise<EditorJobResult> {
      try {
        const result = await process(job, { signal })
        // Asked again, because the right to edit may have ended while process ran.
        const isAuthorized = await authorize()
        // Worked out after the last wait, so that a close, cancel or newer revision during
        // authorize counts too.
        const isCurrent = sessions.get(sessionId) === session && session.revision === revision && !signal.aborted
        return isCurrent && isAuthorized ? result : failJob('EDITOR_JOB_STALE', '编辑状态已变化，旧结果未应用。')
      } finally {
        // Runs after failures as well; otherwise the bytes would stay reserved for good.
        reserved -= memoryBytes
        if (session.active?.controller === controller) session.active = null
      }
    }
    // The digest and the copy have held the main loop: others get their turn before the program starts.
    const running = setImmediate().then(work)
    // In place before work can begin, so that a repetition finds it and the cleanup cannot come
    // first.
    session.active = { requestId, controller, work: running }
    return running
  }

  async function run(owner: EditorJobOwner, value: unknown, authorize: AuthorizeJob): Promise<EditorJobResult> {
    if (!isOwner(owner) || typeof authorize !== 'function') failJob('EDITOR_JOB_OWNER', '图片编辑会话无效。')
    // Finds the id, and refuses a malformed job before it takes up an admission.
    const { requestId } = cleanJob(value, { copy: false })
    const session = sessions.get(owner.sessionId)
    if (session?.extensionDigest !== owner.extensionDigest) return failJob('EDITOR_JOB_OWNER', SESSION_GONE)
    await admit(session, requestId, authorize)
    // Compares the object, not the id: a session closed and reopened during the wait is another
    // one.
    if (sessions.get(owner.sessionId) !== session) failJob('EDITOR_JOB_OWNER', SESSION_GONE)
    // Its giver may have changed it in the meantime.
    const job = cleanJob(value, { copy: false })
    const digest = digestOf(job)
    // Nothing waits between these checks and the reservation, so two requests cannot both pass and
    // start.
    return findRunning(session, job, digest) ?? start(owner.sessionId, session, value, digest, authorize)
  }

  return Object.freeze<EditorJobs>({
    open,
    run,
    close(sessionId) {
      const session = sessions.get(sessionId)
      // Removed before the abort, so the work that ends finds its session gone. Waiting requests
      // notice it by themselves.
      sessions.delete(sessionId)
      session?.active?.controller.abort()
    },
    // Reaches a request that waits for admission as well as one that runs; unknown ids are
    // ignored.
    cancel(sessionId, requestId) {
      const session = sessions.get(sessionId)
      const admission = session?.admissions.get(requestId)
      if (admission) admission.isCanceled = true
      if (session?.active?.requestId === requestId) session.active.controller.abort()
    },
    invalidate(sessionId, revision) {
      const session = sessions.get(sessionId)
      if (!session) return
      // NaN is not smaller than any number, so the comparison alone would let it through.
      if (!Number.isSafeInteger(revision) || revision < session.revision)
        failJob('EDITOR_JOB_STALE', '编辑状态已变化。')
      if (revision === session.revision) return
      session.revision = revision
      session.active?.controller.abort()
    },
    reservedBytes: () => reserved,
  })
}
