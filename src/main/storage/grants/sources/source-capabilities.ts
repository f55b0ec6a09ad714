/*
 * Keeps files that the user chose open under random ids, so that the page can refer to them
 * without handling their paths again. Issuing checks purpose, path and room, opens the file and
 * stores its handle in one map of unused capabilities. Looking one up requires the same grant and
 * purpose, and consuming takes it out of the map before its content is used. Expiry, discarding
 * and the end of a grant all go through the same closing step, which releases handle and timer
 * together.
 */
import { randomUUID } from 'node:crypto'
import { basename } from 'node:path'
import type { SourcePurpose } from '#shared/bridge/canvas-storage.ts'
import { asText, isOneOf } from '#shared/kit/values.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import type { StableFileHandle } from '#main/platform/files/owned-files.ts'
import { openStableImportedSource } from '../../user-files/imported-source.ts'
import { isAbsolutePath } from '../../user-files/open-paths.ts'
import { isPending } from '../saved-publication.ts'
import type { StorageGrantContext } from '../types.ts'

/**
 * Five minutes.
 */
export const SOURCE_TTL_MS = 300_000
/**
 * The limits nest: 24 for one grant, 32 for one owner across its grants, 128 for all owners
 * together. Each counts only capabilities still in the map.
 */
export const SOURCE_CONTEXT_MAX_UNUSED = 24
export const SOURCE_SENDER_MAX_UNUSED = 32
export const SOURCE_GLOBAL_MAX_UNUSED = 128

const PURPOSES = ['material-import', 'runtime-reference'] as const satisfies readonly SourcePurpose[]

export interface SourceLimits {
  readonly sourceTtlMs?: number
  readonly sourceContextLimit?: number
  readonly sourceSenderLimit?: number
  readonly sourceGlobalLimit?: number
}

/** A file that the user dropped, held open for one use under one grant. */
interface SourceCapability {
  readonly capabilityId: string
  readonly expiresAt: number
  readonly grantId: string
  readonly ownerId: number
  readonly purpose: SourcePurpose
  readonly stable: StableFileHandle
  readonly timer: NodeJS.Timeout
}

export interface HeldSource {
  readonly canonicalPath: string
  readonly fileName: string
  readonly sizeBytes: number
  readonly stable: StableFileHandle
}

/** A grant that the caller has just resolved. Its id stands for its epoch too: every activation makes a new one. */
type Grant = Pick<StorageGrantContext, 'ownerId' | 'grantId'>

export type SourceCapabilities = ReturnType<typeof createSourceCapabilities>

function heldSource(stable: StableFileHandle): HeldSource {
  const { canonicalPath, size } = stable
  return Object.freeze({ canonicalPath, fileName: basename(canonicalPath), sizeBytes: Number(size), stable })
}

export function createSourceCapabilities(now: () => number, limits: SourceLimits = {}) {
  const {
    sourceTtlMs = SOURCE_TTL_MS,
    sourceContextLimit = SOURCE_CONTEXT_MAX_UNUSED,
    sourceSenderLimit = SOURCE_SENDER_MAX_UNUSED,
    sourceGlobalLimit = SOURCE_GLOBAL_MAX_UNUSED,
  } = limits
  const unused = new Map<string, SourceCapability>()
  const where = (test: (capability: SourceCapability) => boolean) => [...unused.values()].filter(test)

  function close({ capabilityId, timer, stable }: SourceCapability): void {
    unused.delete(capabilityId)
    clearTimeout(timer)
    // A handle that fails to close must not stop the others from being closed, nor hide the error
    // of a consumer that threw.
    ignoringFailure(stable.close)
  }

  const closeWhere = (test: (capability: SourceCapability) => boolean) => where(test).forEach(close)
  // The last millisecond still counts: issued at 0 with the default lifetime, a capability works
  // at 300,000 and is swept at 300,001. The timer's extra millisecond matches this. Sweeping at
  // each use is needed as well, since the injected clock and the real timer may differ.
  const sweepExpired = () => closeWhere(({ expiresAt }) => expiresAt < now())
  const discard = (id: string) => closeWhere(({ capabilityId }) => capabilityId === id)

  function assertRoomFor(grant: Grant): void {
    // Compared before the new entry is added, so with a limit of 24 the 24th is accepted and the
    // 25th refused.
    if (unused.size >= sourceGlobalLimit) throw new Error('素材来源能力总量已达安全上限，请稍后重试。')
    if (where(({ ownerId }) => ownerId === grant.ownerId).length >= sourceSenderLimit) {
      throw new Error('当前窗口持有的素材来源能力已达安全上限。')
    }
    if (where(({ grantId }) => grantId === grant.grantId).length >= sourceContextLimit) {
      throw new Error('当前画布持有的素材来源能力已达安全上限。')
    }
  }

  function issueSourceCapability(grant: Grant, filePath: unknown, purpose: unknown = 'material-import') {
    sweepExpired()
    if (!isOneOf(purpose, PURPOSES)) throw new Error('素材来源用途无效。')
    if (!isAbsolutePath(filePath)) throw new Error('素材选择路径无效。')
    // Comes after the sweep, so expired entries take no room, and before the file is opened, so a
    // refusal leaves no handle behind.
    assertRoomFor(grant)
    const stable = openStableImportedSource(filePath)
    const capabilityId = randomUUID()
    // Unreferenced, so that a waiting expiry doesn't keep the process running.
    const timer = setTimeout(() => discard(capabilityId), sourceTtlMs + 1).unref()
    const { ownerId, grantId } = grant
    unused.set(capabilityId, { capabilityId, expiresAt: now() + sourceTtlMs, grantId, ownerId, purpose, stable, timer })
    const { fileName, sizeBytes } = heldSource(stable)
    // The page learns the name and size, but not the canonical path or the handle.
    return Object.freeze({ capabilityId, fileName, sizeBytes })
  }

  function find(grant: Grant, capabilityId: unknown, purpose: SourcePurpose): SourceCapability {
    sweepExpired()
    const capability = unused.get(asText(capabilityId))
    // Unknown, spent, expired, foreign and wrongly used ids get the same answer. The entry stays
    // where it is, so a mistaken purpose doesn't use up the capability.
    if (capability?.grantId !== grant.grantId || capability.purpose !== purpose) {
      throw new Error('素材来源能力无效、过期或已经使用。')
    }
    capability.stable.verify()
    return capability
  }

  /** The file is closed as soon as the consumer returns, whatever it did. */
  function consumeSourceCapabilityWith<Result>(
    grant: Grant,
    capabilityId: unknown,
    purpose: SourcePurpose,
    consumer: (source: HeldSource) => Result,
  ): Result {
    if (typeof consumer !== 'function') throw new Error('素材来源消费器无效。')
    const capability = find(grant, capabilityId, purpose)
    // Removed before the consumer runs, so a nested call with the same id already finds it spent.
    // The timer, too, can no longer close the file in mid-use.
    unused.delete(capability.capabilityId)
    try {
      const result = consumer(heldSource(capability.stable))
      // A thenable is refused because the file is closed on return, before any later step of it
      // could read.
      if (isPending(result)) throw new Error('素材来源消费必须在稳定句柄生命周期内同步完成。')
      return result
    } finally {
      close(capability)
    }
  }

  function consumeSourceCapability(grant: Grant, id: unknown, purpose: SourcePurpose, { maxBytes = Infinity } = {}) {
    return consumeSourceCapabilityWith(grant, id, purpose, ({ canonicalPath, fileName, sizeBytes, stable }) => {
      // The size is compared before the bytes are loaded into memory.
      if (sizeBytes > maxBytes) throw new Error('受控文件超过允许大小。')
      return { bytes: stable.readBytes(), canonicalPath, fileName }
    })
  }

  return Object.freeze({
    issueSourceCapability,
    consumeSourceCapabilityWith,
    consumeSourceCapability,
    // Makes the full check of grant, purpose and expiry but doesn't spend the capability, so a
    // caller can plan with the size first.
    sizeOf: (grant: Grant, id: unknown, purpose: SourcePurpose) => Number(find(grant, id, purpose).stable.size),
    discard,
    sweepExpired,
    closeOfGrant: (id: string) => closeWhere(({ grantId }) => grantId === id),
    count: () => unused.size,
  })
}
