/*
 * Lets storage operations on the same folders run one after another. `withBoundRootTurn` notes the
 * canonical path of each folder, queues with `reserve`, waits for earlier reservations, takes the
 * file gate lease and then runs the operation in an async context. Calls made inside for the same
 * folders find that context and run without queueing behind their own turn. Folders are checked
 * against their snapshots before and after the lease is awaited, so a binding that moved meanwhile
 * is refused.
 */
import { AsyncLocalStorage } from 'node:async_hooks'
import { resolve } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { compareTexts, unique } from '#shared/kit/values.ts'
import { defer, type Deferred, within } from '#shared/kit/waiting.ts'
import {
  acquireCanonicalObjects,
  canonicalObjectIdentity,
  DEFAULT_GATE_WAIT_MS,
  type ProjectFileGateLease,
} from '#main/platform/files/file-gate.ts'
import type { RouterFail } from './failures.ts'

// One folder may be reached under several scopes and spellings. Its store calls take turns all the same, in the order
// in which they asked; a call made inside a turn belongs to it.

export const ROOT_QUEUE_TIMEOUT_MS = 30_000

const MAX_BUSY_MS = 8
const DEFAULT_LABEL = 'assistant-storage'

/** Read anew at every check: a binding may be moved to another folder while a call waits. */
export interface BoundRoot {
  readonly rootPath: string
  /** The very folder that an accepted run captured. */
  readonly fixedStorageIdentity?: string
}

interface Snapshot {
  readonly binding: BoundRoot
  readonly rootPath: string
  readonly rootKey: string
}

interface TurnContext {
  active: boolean
  readonly rootKeys: readonly string[]
  readonly parent?: TurnContext
}

export interface RootReservation {
  readonly rootKeys: readonly string[]
  readonly rootPaths: readonly string[]
  readonly wait: () => Promise<void>
  readonly release: () => void
}

export interface RootTurns {
  readonly withBoundRootTurn: <Result>(
    bindings: readonly BoundRoot[],
    operation: () => Promise<Result>,
    label?: string,
  ) => Promise<Result>
  /** A bare place in the queues of these folders; the holder releases it. */
  readonly reserveOwnerVerificationRoots: (rootPaths: readonly string[]) => RootReservation
}

const keyOf = (path: string): string => canonicalObjectIdentity(path).canonicalPath

function takeSnapshots(bindings: readonly BoundRoot[]): readonly Snapshot[] {
  return bindings.map((binding) => {
    const rootPath = resolve(binding.rootPath)
    return { binding, rootPath, rootKey: keyOf(rootPath) }
  })
}

function isCurrent({ binding, rootPath, rootKey }: Snapshot): boolean {
  if (resolve(binding.rootPath) !== rootPath) return false
  const { canonicalPath, identityKey } = canonicalObjectIdentity(rootPath)
  // Without a fixed identity the key is compared with itself and passes; with one, a new folder at
  // the old path fails.
  return canonicalPath === rootKey && (binding.fixedStorageIdentity ?? identityKey) === identityKey
}

/**
 * Goes up through the enclosing turns, skipping finished ones: a turn on B inside a turn on A owns
 * both.
 */
function ownsRoot(context: TurnContext | undefined, rootKey: string): boolean {
  for (let turn = context; turn; turn = turn.parent) if (turn.active && turn.rootKeys.includes(rootKey)) return true
  return false
}

export function createAssistantOwnedRuntimeRootTurnV1({ fail }: { readonly fail: RouterFail }): RootTurns {
  const contexts = new AsyncLocalStorage<TurnContext>()
  /** By root key, the end of the newest reservation. */
  const tails = new Map<string, Deferred<void>>()
  let lastYieldAt = performance.now()
  let pendingYield: Promise<void> | undefined

  function reserve(roots: readonly Omit<Snapshot, 'binding'>[]): RootReservation {
    if (roots.length === 0) fail('SCOPE_REQUIRED', 'routed operation has no physical owner')
    const pathByKey = new Map<string, string>()
    // Two spellings of one folder give one key; the first path is kept.
    for (const { rootKey, rootPath } of roots) if (!pathByKey.has(rootKey)) pathByKey.set(rootKey, rootPath)
    const rootKeys = [...pathByKey.keys()].sort(compareTexts)
    // One earlier turn may be the newest on several of these folders and is then waited for once.
    const predecessors = unique(rootKeys.flatMap((key) => tails.get(key) ?? []))
    const end = defer()
    // In the same step for all folders, so that no two reservations wait for each other.
    for (const key of rootKeys) tails.set(key, end)
    return Object.freeze({
      rootKeys,
      rootPaths: rootKeys.map((key) => pathByKey.get(key)!),
      async wait() {
        if (predecessors.length === 0) return
        const ends = Promise.all(predecessors.map(({ promise }) => promise)).then(() => true)
        // When the time runs out first, the call fails; its place stays queued until `release`.
        if (await within(ROOT_QUEUE_TIMEOUT_MS, ends)) return
        fail('OWNER_BUSY', 'Canvas storage admission is still waiting for another operation')
      },
      release() {
        // A newer reservation may have taken over the tail; removing that one would let the next
        // caller skip the queue.
        for (const key of rootKeys) if (tails.get(key) === end) tails.delete(key)
        end.resolve()
      },
    })
  }

  async function takeLease(snapshots: readonly Snapshot[], rootPaths: readonly string[], label: string) {
    const refuseStale = () => fail('BINDING_STALE', 'Canvas owner changed before the operation started')
    if (!snapshots.every(isCurrent)) refuseStale()
    const lease = await acquireCanonicalObjects(rootPaths, DEFAULT_GATE_WAIT_MS, label)
    if (!lease) return fail('OWNER_BUSY', 'Canvas owner is busy with another storage operation')
    // The folder may have changed while the lease was awaited. On a refusal the lease is given
    // back here, as the caller never receives it.
    if (snapshots.every(isCurrent)) return lease
    lease.release()
    return refuseStale()
  }

  /** Long batches of store calls leave room for the user's input, at most once in a while. */
  async function yieldAtStorageBoundary(): Promise<void> {
    // A caller that finds a yield pending waits for it as well. Otherwise nothing happens 5 ms
    // after the last yield, while at 9 ms a new one is started.
    if (!pendingYield && performance.now() - lastYieldAt < MAX_BUSY_MS) return
    pendingYield ??= nextTurn().then(() => {
      lastYieldAt = performance.now()
      pendingYield = undefined
    })
    await pendingYield
  }

  async function runNested<Result>(snapshots: readonly Snapshot[], operation: () => Promise<Result>): Promise<Result> {
    // No queue and no lease here: the enclosing turn holds both.
    if (!snapshots.every(isCurrent)) fail('BINDING_STALE', 'Canvas owner changed during the storage operation')
    const result = await operation()
    await yieldAtStorageBoundary()
    return result
  }

  async function withBoundRootTurn<Result>(
    bindings: readonly BoundRoot[],
    operation: () => Promise<Result>,
    label = DEFAULT_LABEL,
  ): Promise<Result> {
    const parent = contexts.getStore()
    const snapshots = takeSnapshots(bindings)
    // `every` is true for an empty list, so without the length test a call with no folders would
    // run; this way `reserve` refuses it.
    const isNested = snapshots.length > 0 && snapshots.every(({ rootKey }) => ownsRoot(parent, rootKey))
    if (isNested) return runNested(snapshots, operation)
    // Nothing is awaited before this point, so the order of calls is the order of turns.
    const { rootKeys, rootPaths, wait, release } = reserve(snapshots)
    const context: TurnContext = { active: true, rootKeys, ...(parent && { parent }) }
    let lease: ProjectFileGateLease | undefined
    try {
      await wait()
      lease = await takeLease(snapshots, rootPaths, label)
      return await contexts.run(context, operation)
    } finally {
      // Work that outlives the operation still carries this context; once it is inactive, such
      // work must queue like other calls.
      context.active = false
      // The lease goes back before the next in line is woken, which will ask for it. After a
      // failed wait there is none to return.
      lease?.release()
      release()
      // The pause comes after both are released, so it does not hold up the queue.
      await yieldAtStorageBoundary()
    }
  }

  return Object.freeze<RootTurns>({
    withBoundRootTurn,
    reserveOwnerVerificationRoots: (rootPaths) =>
      reserve(rootPaths.map((rootPath) => ({ rootPath: resolve(rootPath), rootKey: keyOf(rootPath) }))),
  })
}
