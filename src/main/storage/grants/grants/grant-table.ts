import { ignoringFailure } from '#main/platform/files/failures.ts'
import type { SourceCapabilities } from '../sources/source-capabilities.ts'
import type {
  CanvasStorageLocator,
  CanvasStorageSnapshot,
  Owner,
  RevocationReason,
  StorageGrantContext,
} from '../types.ts'

/** Only this folder may change a context. */
export type LiveContext = { -readonly [Field in keyof StorageGrantContext]: StorageGrantContext[Field] }

/** What the parts of one authority share. */
export interface GrantTable {
  /** Each page's current context, by owner id. */
  readonly contexts: Map<number, LiveContext>
  /** By grant id; during a switch also the previous context. */
  readonly grants: Map<string, LiveContext>
  readonly sources: SourceCapabilities
  readonly now: () => number
  readonly contextIdleTtlMs: number
  readonly snapshotOf: (locator: CanvasStorageLocator) => CanvasStorageSnapshot
  readonly onRevoke: (context: LiveContext, reason: RevocationReason) => void
}

export function ownerIdOf(sender: Owner): number {
  if (!Number.isSafeInteger(sender?.id) || sender.id < 1) throw new Error('渲染进程身份无效。')
  return sender.id
}

export const hasExpired = ({ now }: GrantTable, { expiresAt }: { readonly expiresAt: number }) => expiresAt < now()

export function extendLife(table: GrantTable, context: LiveContext): LiveContext {
  context.expiresAt = table.now() + table.contextIdleTtlMs
  return context
}

/** Without a reason nobody is told. */
export function endGrant(table: GrantTable, context: LiveContext, reason?: RevocationReason): void {
  table.grants.delete(context.grantId)
  table.sources.closeOfGrant(context.grantId)
  if (reason) ignoringFailure(() => table.onRevoke(context, reason))
}
