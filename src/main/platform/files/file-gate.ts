import { realpathSync } from 'node:fs'
import { resolve } from 'node:path'
import { matches, orNull } from '#shared/kit/records.ts'
import { compareCodeUnits } from '#shared/kit/values.ts'
import { defer, within } from '#shared/kit/waiting.ts'
import { fileError } from './failures.ts'
import { comparablePath, isInsideOrSame, linkStatusIfPresent } from './paths.ts'

// One holder at a time for a file-system object and everything inside it. Not re-entrant, and a lease never
// expires: hold it around file work only, never across a network call.

export const DEFAULT_GATE_WAIT_MS = 2_000
/** For saves and generation work. */
export const LONG_GATE_WAIT_MS = 30_000

const MAX_WAITERS = 1_024
const UNLABELED = 'unlabeled'
const LABEL_PATTERN = /^[A-Za-z0-9._:-]{1,80}$/
/** The assistant's store calls hold a canvas for a moment only, but often. */
const BRIEF_LABEL = /^(assistant[.-]|owned-runtime-bind$)/

export interface ObjectIdentity {
  readonly canonicalPath: string
  readonly identityKey: string
}

export interface ProjectFileGateLease {
  /** Unique and sorted by canonical path. */
  readonly identities: readonly ObjectIdentity[]
  readonly release: () => void
}

export interface GateOptions {
  readonly wait?: boolean
  readonly waitTimeoutMs?: number
}

export type GateOutcome<Value> = { readonly acquired: false } | { readonly acquired: true; readonly value: Value }

interface Holding {
  readonly ownerId: number
  readonly label: string
  readonly identities: readonly ObjectIdentity[]
  readonly acquiredAt: number
  readonly acquiredTick: number
}

// Process-wide by nature; holdings and waiters remove themselves.
const holdings = new Set<Holding>()
const waiters = new Set<() => void>()
let lastOwnerId = 0

export function canonicalObjectIdentity(path: string): ObjectIdentity {
  const realPath = orNull(() => realpathSync.native(path)) ?? resolve(path)
  const canonicalPath = comparablePath(realPath)
  const stat = linkStatusIfPresent(realPath)
  return Object.freeze({ canonicalPath, identityKey: stat ? `${stat.dev}:${stat.ino}` : `future:${canonicalPath}` })
}

export function gateKeysConflict(left: ObjectIdentity | string, right: ObjectIdentity | string): boolean {
  if (typeof left !== 'string' && typeof right !== 'string' && left.identityKey === right.identityKey) return true
  const pathOf = (key: ObjectIdentity | string) => (typeof key === 'string' ? key : key.canonicalPath)
  return isInsideOrSame(pathOf(left), pathOf(right)) || isInsideOrSame(pathOf(right), pathOf(left))
}

function holdersOf(wanted: readonly ObjectIdentity[]): readonly Holding[] {
  const isIn = ({ identities }: Holding) =>
    identities.some((held) => wanted.some((identity) => gateKeysConflict(held, identity)))
  return [...holdings].filter(isIn)
}

function isHeldBriefly(wanted: readonly ObjectIdentity[]): boolean {
  const holders = holdersOf(wanted)
  return holders.length > 0 && holders.every(({ label }) => BRIEF_LABEL.test(label))
}

function grant(observed: readonly ObjectIdentity[], label: string): ProjectFileGateLease | null {
  if (holdersOf(observed).length > 0) return null
  const byPath = new Map(observed.map((identity) => [identity.canonicalPath, identity]))
  const identities = [...byPath.values()].sort((a, b) => compareCodeUnits(a.canonicalPath, b.canonicalPath))
  lastOwnerId += 1
  const holding = {
    ownerId: lastOwnerId,
    label: matches(label, LABEL_PATTERN) ? label : UNLABELED,
    identities: Object.freeze(identities),
    acquiredAt: Date.now(),
    acquiredTick: performance.now(),
  }
  holdings.add(holding)
  function release(): void {
    if (holdings.delete(holding)) for (const wake of waiters) wake()
  }
  return Object.freeze({ identities: holding.identities, release })
}

export function tryAcquireCanonicalObjects(paths: readonly string[], label = UNLABELED): ProjectFileGateLease | null {
  return grant(paths.map(canonicalObjectIdentity), label)
}

/** A waiter never starts on a folder that took the place of the one it asked for. */
function observeAgain(paths: readonly string[], first: readonly ObjectIdentity[]): readonly ObjectIdentity[] {
  const fresh = paths.map(canonicalObjectIdentity)
  const isUnchanged = (now: ObjectIdentity, index: number) =>
    now.canonicalPath === first[index]?.canonicalPath && now.identityKey === first[index].identityKey
  if (!fresh.every(isUnchanged)) throw fileError('STORAGE_OWNER_CHANGED', 'Storage owner changed while waiting')
  return fresh
}

/** Null when the objects stay held for `timeoutMs`, or when too many requests wait already. */
export function acquireCanonicalObjects(
  paths: readonly string[],
  timeoutMs = DEFAULT_GATE_WAIT_MS,
  label = UNLABELED,
): Promise<ProjectFileGateLease | null> {
  const first = paths.map(canonicalObjectIdentity)
  const immediate = grant(first, label)
  if (immediate || waiters.size >= MAX_WAITERS) return Promise.resolve(immediate)
  return new Promise((answer, fail) => {
    const timer = setTimeout(() => settle(() => answer(null)), timeoutMs)
    function settle(finish: () => void): void {
      clearTimeout(timer)
      waiters.delete(wake)
      finish()
    }
    function wake(): void {
      try {
        const lease = grant(observeAgain(paths, first), label)
        if (lease) settle(() => answer(lease))
      } catch (error) {
        settle(() => fail(error))
      }
    }
    waiters.add(wake)
  })
}

/**
 * Runs the operation as soon as no store call holds the objects, or when that takes too long. It takes no lease: for
 * blocking work that only tries the gate, and begins in the same step.
 */
export async function behindStoreCalls<Value>(
  paths: readonly string[],
  operation: () => Value | Promise<Value>,
): Promise<Value> {
  const deadline = performance.now() + DEFAULT_GATE_WAIT_MS
  for (;;) {
    const left = deadline - performance.now()
    if (left <= 0 || !isHeldBriefly(paths.map(canonicalObjectIdentity))) return operation()
    const released = defer()
    waiters.add(released.resolve)
    await within(left, released.promise)
    waiters.delete(released.resolve)
  }
}

/** Does not wait, except for a store call. */
export const tryAcquireBehindStoreCalls = (
  paths: readonly string[],
  label?: string,
): Promise<ProjectFileGateLease | null> => behindStoreCalls(paths, () => tryAcquireCanonicalObjects(paths, label))

export async function runExclusiveCanonicalObjects<Value>(
  paths: readonly string[],
  operation: (identities: readonly ObjectIdentity[]) => Value | Promise<Value>,
  { wait = false, waitTimeoutMs = DEFAULT_GATE_WAIT_MS }: GateOptions = {},
): Promise<GateOutcome<Value>> {
  const lease = await (wait ? acquireCanonicalObjects(paths, waitTimeoutMs) : tryAcquireBehindStoreCalls(paths))
  if (!lease) return { acquired: false }
  try {
    return { acquired: true, value: await operation(lease.identities) }
  } finally {
    lease.release()
  }
}

export function runExclusiveProjectFileOperation<Value>(
  folderPath: string,
  operation: (identities: readonly ObjectIdentity[]) => Value | Promise<Value>,
  options?: GateOptions,
): Promise<GateOutcome<Value>> {
  return runExclusiveCanonicalObjects([folderPath], operation, options)
}

/** The operation's own answer, or that of `whenBusy`. Without options it waits for nothing but a store call. */
export async function runLockedProjectFileOperation<Value>(
  folderPath: string,
  operation: () => Value | Promise<Value>,
  whenBusy: () => NoInfer<Value>,
  options?: GateOptions,
): Promise<Value> {
  const outcome = await runExclusiveProjectFileOperation(folderPath, operation, options)
  return outcome.acquired ? outcome.value : whenBusy()
}

/** For diagnostics: one record for each held object. */
export function heldCanonicalOperations() {
  return [...holdings].flatMap(({ ownerId, label, identities, acquiredAt, acquiredTick }) =>
    identities.map(() => ({ ownerId, label, acquiredAt, heldMs: Math.floor(performance.now() - acquiredTick) })),
  )
}
