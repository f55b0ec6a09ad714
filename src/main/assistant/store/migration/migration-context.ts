/*
 * Defines the roots, stores, clock and proofs that the migration steps share, and checks that
 * moved data is still usable at its target. The check goes from bytes to meaning: recorded
 * prefixes first, then provider journals, then a load through a newly created store. The first
 * failure throws, and callers decide what that means for their records.
 */
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import type { ProjectFileGateLease } from '#main/platform/files/file-gate.ts'
import { businessSnapshot } from '../folder/business-snapshot.ts'
import { createAssistantRuntimeStoreV1 } from '../runtime-store.ts'
import type { RuntimeStore } from '../types.ts'
import type { CleanupFiles, CleanupProofs } from './cleanup-proofs.ts'
import { join } from 'node:path'
import { verifyFilePrefix } from './migrated-files.ts'
import { type OpenProviderStreams, verifyProviderPrefixes } from './provider-journals.ts'

/** What every operation on old data works with. */
export interface MigrationContext {
  readonly legacyRoot: string
  readonly ledgerRoot: string
  readonly legacyStore: Pick<RuntimeStore, 'threadStore' | 'runStore'>
  /**
   * Without this root no provider journals are found to migrate, and a release leaves provider
   * entries alone unless they are already in its bundle.
   */
  readonly legacyProviderJournalRoot?: string
  readonly openStreams: OpenProviderStreams
  /**
   * Null means that the paths are in use; a release then answers `busy`.
   */
  readonly coordinator: { readonly acquireMany: (paths: readonly string[]) => Promise<ProjectFileGateLease | null> }
  readonly availableBytes: (folder: string) => number
  readonly now: () => number
  readonly processId: number
  readonly proofs: CleanupProofs
}

/** What was moved is still there, and opens. */
export async function verifyMigratedData(
  { openStreams }: Pick<MigrationContext, 'openStreams'>,
  targetRoot: string,
  { runtimeFiles, providerFiles }: CleanupFiles,
  canvas: CanvasScope,
): Promise<void> {
  for (const entry of runtimeFiles) {
    await verifyFilePrefix(join(targetRoot, entry.relativePath), entry, 'owned runtime file')
  }
  await verifyProviderPrefixes(targetRoot, providerFiles, canvas, openStreams)
  // The snapshot itself is dropped. What counts is that the store can produce it, which matching
  // bytes alone do not show.
  await businessSnapshot(createAssistantRuntimeStoreV1({ ownedRoot: targetRoot }), canvas)
}
