/*
 * Connects the router with the migration runtime: it reopens moved canvases during a bind, moves a
 * canvas out of the central folder, and releases the old copy later. The shared page bindings
 * carry the outcome, as move and release write into them directly. It is set up in two steps,
 * because the binder needs `reopenMigration` while the operations need the binder's `bind`. For
 * one canvas the order is bind, move, restart, bind again, release.
 */
import { realpathSync } from 'node:fs'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { type CanvasScope, canvasScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import type { LegacyAssistantStorage } from '#main/storage/locations/requests/needs.ts'
import { createAssistantOwnedRuntimeMigrationV1, type MigrationRuntimeOptions } from '../migration/migration-runtime.ts'
import type { OwnedRuntimeRouter } from '../router-types.ts'
import type { BinderNeeds } from './binder.ts'
import type { RouterFail } from './failures.ts'
import type { PageBindings } from './page-bindings.ts'

/**
 * "awaiting-restart" is not among them, so the old copy stays until a later start has verified the
 * moved data; a release that left something pending may be repeated.
 */
const RELEASABLE = ['reopen-verified', 'cleanup-pending'] as const

export interface LegacyCanvasNeeds {
  readonly migration: MigrationRuntimeOptions
  readonly pages: PageBindings
  readonly fail: RouterFail
}

type ReopenMigration = NonNullable<BinderNeeds['reopenMigration']>

/** The canvases whose conversations lie, or lay, in the central folder that earlier versions used. */
export function createLegacyCanvases({ migration: options, pages, fail }: LegacyCanvasNeeds) {
  // Made at first use and then shared by all operations.
  let created: ReturnType<typeof createAssistantOwnedRuntimeMigrationV1> | undefined
  const ensureMigrationRuntime = () => (created ??= createAssistantOwnedRuntimeMigrationV1(options))

  // Looks only among published bindings, so a bind must have come before.
  function bindingOf(scope: CanvasScope) {
    return pages.find(canvasScope(scope)) ?? fail('BINDING_REQUIRED', 'migration Canvas has no verified owner binding')
  }

  /**
   * The receipts stay with this computer and name the folder of the move. A canvas that was renamed since, or came from
   * another computer, has all its data with it; only its old copy can no longer be released.
   */
  const reopenMigration: ReopenMigration = async (descriptor, runtimeRoot) => {
    const migration = ensureMigrationRuntime()
    const { migrationTransactionId = '' } = descriptor
    // Links are resolved before the comparison with the receipt; the folder must exist, or this
    // throws.
    const state = migration.migrationReceiptState(migrationTransactionId, realpathSync(runtimeRoot))
    if (state === 'absent' || state === 'other-target') return undefined
    // A failure is not caught here, so the bind fails too, instead of opening a canvas whose moved
    // data did not pass.
    const { status } = await migration.reconcileOwnedMigration({ descriptor, targetRuntimeRoot: runtimeRoot })
    return { migrationReopenStatus: status, migrationTransactionId }
  }

  const releaseLegacyStorage: LegacyAssistantStorage['releaseLegacyStorage'] = async (request) => {
    const meant = pages.all().filter((binding) => binding.migrationTransactionId === request.transactionId)
    const releasable = meant.filter(({ migrationReopenStatus: status }) => RELEASABLE.some((each) => each === status))
    const [binding] = releasable
    // With no match, or with two bindings of the same move, it is not clear whose old copy is
    // meant, and nothing is touched.
    if (!binding || releasable.length > 1) return Object.freeze({ ok: false, status: 'not-eligible' })
    const { storedCanvasScope, rootPath: targetRuntimeRoot } = binding
    const result = await ensureMigrationRuntime().releaseLegacyEntries({
      ...request,
      storedCanvasScope,
      targetRuntimeRoot,
    })
    // Another result leaves the status as it was, so the release can be asked for again.
    if (result.status === 'cleaned' || result.status === 'cleanup-pending') {
      binding.migrationReopenStatus = result.status
    }
    return result
  }

  return {
    reopenMigration,
    operationsFor: (
      bind: OwnedRuntimeRouter['bind'],
    ): LegacyAssistantStorage & Pick<OwnedRuntimeRouter, 'resolveMigrationOwner'> => ({
      resolveMigrationOwner(scope) {
        const { rootPath: ownedRoot, storedCanvasScope } = bindingOf(scope)
        return Object.freeze({ ownedRoot, storedCanvasScope })
      },
      async migrateLegacyCanvas(event, scope, progress) {
        const canvas = canvasScope(scope)
        // Binding first checks the page's right and brings the mode up to date; `bindingOf` then
        // gives the shared object that the switch below changes.
        const { mode } = await bind(event, canvas)
        const binding = bindingOf(canvas)
        if (mode !== 'legacy-central') {
          return Object.freeze({ ok: true, status: 'already-owned', copiedBytes: 0, totalBytes: 0 })
        }
        const { storageKind, canvasId, workflowFileName, runtimeRoot: targetRuntimeRoot } = binding
        const { transactionId, isCancelled, onProgress } = progress
        const answer = await ensureMigrationRuntime().migrate({
          canvasScope: canvas,
          storageKind,
          canvasId,
          workflowFileName,
          targetRuntimeRoot,
          transactionId,
          isCancelled,
          onProgress,
          // From here on calls for this canvas go to its own folder. The fields change together
          // without an await, so no call sees the new root with the old stored scope or digest.
          onSwitch(proof) {
            binding.rootPath = proof.targetRuntimeRoot
            binding.storedCanvasScope = proof.storedCanvasScope
            binding.storedDigest = scopeDigest(proof.storedCanvasScope)
            binding.mode = 'owned'
            binding.migrationReopenStatus = 'awaiting-restart'
            binding.migrationTransactionId = proof.transactionId
          },
        })
        return deepFreeze(answer)
      },
      releaseLegacyStorage,
      listLegacyCleanupProofs: () => ensureMigrationRuntime().listCleanupProofs(),
    }),
  }
}
