/*
 * Bounds the wait for an action's result, which several callers may await at once. Two maps keyed
 * by actionRef hold the state: one deadline and one set of waiters per action. A wait registers
 * its waiter, arms the deadline where a claim is known, and reads the owner once; after that a
 * notify, an expiry or an abort settles it. Near the end of the window the owner is read
 * repeatedly, and a reported answer goes through notify as well. Timers and reads first check that
 * their deadline is still the one in the map.
 */
import { isPlainObject } from '#shared/kit/records.ts'
import { asRecord, clamp, isOneOf } from '#shared/kit/values.ts'
import { type Deferred, defer } from '#shared/kit/waiting.ts'
import {
  deadlineExceeded,
  failBridge,
  type ProviderCanvasActionIdentity,
  type ProviderCanvasOwnerResponse,
  waitAborted,
} from './bridge-types.ts'

// How long the main process waits for what a page has claimed. A wait that ends without a result leaves the action
// uncertain; it is never a failure that the model may be told of.

const MAX_WINDOW = 30_000
/** In the last stretch of every window the stored owner is read back. */
const CHECK_WINDOW = 250
const RETRY_INTERVAL = 25

export interface ReportDeadlineOptions {
  readonly recover: (
    identity: ProviderCanvasActionIdentity,
  ) => Promise<ProviderCanvasOwnerResponse> | ProviderCanvasOwnerResponse
  readonly clock?: () => number
  /**
   * A whole number from 1 to 30,000; it is also the ceiling for a window passed to arm.
   */
  readonly reportWaitMs?: number
}

export interface ReportWait {
  readonly identity: ProviderCanvasActionIdentity
  readonly immediate: 'reported-readback' | 'reconcile-only' | 'reproject' | ProviderCanvasOwnerResponse
  /** Ends an action that no page has claimed yet. */
  readonly cancelBeforeClaim: () => Promise<ProviderCanvasOwnerResponse>
  readonly claimedAt?: number
  readonly signal?: AbortSignal
}

interface Deadline {
  readonly identity: ProviderCanvasActionIdentity
  expiresAt: number
  /**
   * True once the closing reads have begun; from then on the end is no longer moved.
   */
  isChecking: boolean
  timer?: NodeJS.Timeout
  retry?: NodeJS.Timeout
  lastFailure?: unknown
}

type Waiter = Deferred<ProviderCanvasOwnerResponse>

const invalid = (text: string): never => failBridge('INVALID', text)
const isWindow = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 1 && (value as number) <= MAX_WINDOW

export function createAssistantProviderToolReportDeadlineV1(options: ReportDeadlineOptions) {
  if (!isPlainObject(options)) invalid('deadline options are invalid')
  const { clock = Date.now, recover, reportWaitMs = MAX_WINDOW } = options
  if (typeof recover !== 'function' || typeof clock !== 'function') invalid('deadline operations are missing')
  if (!isWindow(reportWaitMs)) invalid('report window is invalid')
  const deadlines = new Map<string, Deadline>()
  const waiters = new Map<string, Set<Waiter>>()

  function now(): number {
    const time = clock()
    return Number.isSafeInteger(time) && time >= 0 ? time : invalid('clock is invalid')
  }
  // Being async, it turns a plain answer or a synchronous throw of recover into a promise, so
  // callers handle one form.
  const readOwner = async (identity: ProviderCanvasActionIdentity) => recover(identity)
  // Compares the object, not the key: the action may have been given a new deadline while a read
  // for the old one was under way.
  const isCurrent = (deadline: Deadline): boolean => deadlines.get(deadline.identity.actionRef) === deadline
  const leftOf = ({ expiresAt }: Deadline): number => Math.max(0, expiresAt - now())

  function drop(deadline: Deadline | undefined): void {
    if (!deadline || !isCurrent(deadline)) return
    deadlines.delete(deadline.identity.actionRef)
    clearTimeout(deadline.timer)
    clearTimeout(deadline.retry)
  }

  // The set leaves the map before its waiters are settled, so one added afterwards starts a new
  // set and is not ended by this round.
  function settleAll(actionRef: string, settle: (waiter: Waiter) => void): void {
    const waiting = waiters.get(actionRef) ?? []
    waiters.delete(actionRef)
    for (const waiter of waiting) settle(waiter)
  }

  function expire(deadline: Deadline): void {
    if (!isCurrent(deadline)) return
    drop(deadline)
    const failure = deadlineExceeded(deadline.lastFailure)
    settleAll(deadline.identity.actionRef, (waiter) => waiter.reject(failure))
  }

  /** A result that comes too late stands all the same; only those who waited do not get it. */
  function notify(actionRef: string, answer: ProviderCanvasOwnerResponse): void {
    const deadline = deadlines.get(actionRef)
    // With no time left the answer counts as late even if the expiry timer has not fired yet, so
    // the outcome does not hang on which of the two runs first.
    if (deadline && leftOf(deadline) === 0) return expire(deadline)
    drop(deadline)
    settleAll(actionRef, (waiter) => waiter.resolve(answer))
  }

  async function readBack(deadline: Deadline): Promise<void> {
    if (!isCurrent(deadline)) return
    try {
      const answer = await readOwner(deadline.identity)
      if (isCurrent(deadline) && answer.status === 'reported') return notify(deadline.identity.actionRef, answer)
    } catch (error) {
      deadline.lastFailure = error
    }
    // The next read is set after this one has ended, so the reads of a deadline do not overlap.
    // With 10 ms left the retry waits 10 rather than 25; with none left the expiry timer has the
    // last word.
    const left = leftOf(deadline)
    if (!isCurrent(deadline) || left === 0) return
    deadline.retry = setTimeout(() => void readBack(deadline), Math.min(RETRY_INTERVAL, left)).unref()
  }

  // Works in two stages. With 20,000 ms left, begin runs after 19,750 and the expiry after another
  // 250. With 100 left, begin runs at the next timer turn and the reads fill the 100. With nothing
  // left it expires at that turn, not inside the call that armed it.
  function schedule(deadline: Deadline, left: number): void {
    const check = Math.min(left, CHECK_WINDOW)
    const begin = () => {
      if (leftOf(deadline) === 0) return expire(deadline)
      deadline.isChecking = true
      deadline.timer = setTimeout(() => expire(deadline), Math.min(check, leftOf(deadline))).unref()
      void readBack(deadline)
    }
    // Unreferenced timers do not keep the process alive for a pending deadline.
    deadline.timer = setTimeout(begin, left - check).unref()
  }

  function assertIdentity(identity: ProviderCanvasActionIdentity): void {
    const { actionRef } = asRecord(identity)
    if (typeof actionRef !== 'string' || actionRef === '') invalid('action identity is invalid')
  }

  function armFor(identity: ProviderCanvasActionIdentity, claimedAt: number, window: number): void {
    assertIdentity(identity)
    // The upper bound keeps the sum below within the safe integers, where comparisons are exact.
    const isTime = Number.isSafeInteger(claimedAt) && claimedAt >= 0 && claimedAt <= Number.MAX_SAFE_INTEGER - window
    if (!isWindow(window) || !isTime) invalid('report deadline is invalid')
    const expiresAt = claimedAt + window
    // A claim time ahead of the clock gets at most one window, and one long past gets zero.
    const left = clamp(expiresAt - now(), 0, window)
    const known = deadlines.get(identity.actionRef)
    if (known) {
      if (known.isChecking || known.expiresAt <= expiresAt) return
      clearTimeout(known.timer)
      known.expiresAt = expiresAt
      return schedule(known, left)
    }
    // The frozen copy keeps the key stable for later lookups, even if the caller changes its own
    // object.
    const deadline: Deadline = { identity: Object.freeze({ ...identity }), expiresAt, isChecking: false }
    deadlines.set(identity.actionRef, deadline)
    schedule(deadline, left)
  }

  /** It only ever moves earlier. */
  const arm = (identity: ProviderCanvasActionIdentity, claimedAt = now(), window = reportWaitMs): void =>
    armFor(identity, claimedAt, Math.min(reportWaitMs, window))

  function assertSignal(signal: unknown): void {
    const { aborted, addEventListener, removeEventListener } = (signal ?? {}) as Partial<AbortSignal>
    const isSignal =
      typeof aborted === 'boolean' &&
      typeof addEventListener === 'function' &&
      typeof removeEventListener === 'function'
    if (!isSignal) invalid('signal is invalid')
  }

  /** A page that is already at it goes on, and may still report. */
  async function stopWaiting({ cancelBeforeClaim, claimedAt, identity }: ReportWait, waiter: Waiter): Promise<void> {
    const { actionRef } = identity
    let failure: unknown
    try {
      // The deadline comes first, so that a cancel which does not answer cannot hold the waiter
      // for ever.
      arm(identity, claimedAt)
      const answer = await cancelBeforeClaim()
      if (answer.status === 'reported') return notify(actionRef, answer)
      failure = waitAborted()
    } catch (error) {
      failure = error
    }
    const waiting = waiters.get(actionRef)
    // A report or the expiry may have settled this waiter while the cancel was running.
    if (!waiting?.delete(waiter)) return
    waiter.reject(failure)
    // While others wait the deadline stays theirs; with the last one gone its timers are stopped.
    if (waiting.size > 0) return
    waiters.delete(actionRef)
    drop(deadlines.get(actionRef))
  }

  /** Whoever was told nothing may find the result in the journal. */
  async function look({ claimedAt, identity }: ReportWait, waiter: Waiter): Promise<void> {
    const { actionRef } = identity
    const answer = await readOwner(identity)
    if (answer.status === 'reported') return notify(actionRef, answer)
    // The wait may have ended during the read, and a deadline armed now would run for nobody. A
    // status such as reproject arms nothing here.
    const isWaiting = waiters.get(actionRef)?.has(waiter) === true
    if (isWaiting && isOneOf(answer.status, ['reconcile-only', 'reconcile-final'])) arm(identity, claimedAt)
  }

  async function wait(input: ReportWait): Promise<ProviderCanvasOwnerResponse> {
    if (typeof asRecord(input).cancelBeforeClaim !== 'function') invalid('wait is invalid')
    const { claimedAt, identity, immediate, signal } = input
    assertIdentity(identity)
    const { actionRef } = identity
    // An answer already in hand is passed to the other waits for the action too, and this caller
    // gets it even when their deadline has passed.
    if (typeof immediate === 'object') {
      notify(actionRef, immediate)
      return immediate
    }
    if (signal !== undefined) assertSignal(signal)
    const waiter = defer<ProviderCanvasOwnerResponse>()
    // Keeps a rejection from counting as unhandled if it comes while nothing awaits the promise.
    waiter.promise.catch(() => {})
    const waiting = waiters.get(actionRef) ?? new Set()
    // Registered before the signal is looked at, since stopWaiting rejects only a waiter that it
    // finds in this set.
    waiters.set(actionRef, waiting.add(waiter))
    const onAbort = () => void stopWaiting(input, waiter)
    if (signal?.aborted) onAbort()
    else signal?.addEventListener('abort', onAbort, { once: true })
    try {
      if (immediate === 'reconcile-only') arm(identity, claimedAt)
      // A result that stands already gets a short time of its own, however old its claim is.
      if (immediate === 'reported-readback') armFor(identity, now(), CHECK_WINDOW)
      // A failed look does not end the wait; an armed deadline reads again in its last stretch.
      look(input, waiter).catch(() => {})
      return await waiter.promise
    } finally {
      signal?.removeEventListener('abort', onAbort)
    }
  }

  return Object.freeze({ arm, notify, wait })
}
