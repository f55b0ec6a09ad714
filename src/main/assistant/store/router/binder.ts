/*
 * Binds pages to canvases and settles, for each canvas, which folder holds its assistant's data. A
 * bind passes the fence of its sender, then a turn and a lease on the folders concerned, then the
 * verification, and only after that changes the page bindings, which are the shared state here.
 * Verification also reads those bindings, so a repeated bind within one authority epoch skips the
 * costly looks at the central folder and at moved data. Revoking a page goes through the same
 * fence as its binds.
 */
import { isAbsolute, join, resolve } from 'node:path'
import { type CanvasScope, canvasScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { acquireCanonicalObjects, DEFAULT_GATE_WAIT_MS } from '#main/platform/files/file-gate.ts'
import { linkStatusIfPresent, samePath } from '#main/platform/files/paths.ts'
import type { SenderEvent } from '#main/storage/grants/types.ts'
import type { AssistantOwnedContext } from '#main/storage/grants/work/assistant-scope.ts'
import { ASSISTANT_RUNTIME_FOLDER } from '#main/storage/personal/relocation/assistant-business.ts'
import { METADATA_FOLDER } from '#main/storage/projects/layout.ts'
import { readAssistantCentralMembershipFingerprintV1 } from '../folder/central-store.ts'
import {
  type CanvasOwnerIdentity,
  createAssistantOwnedRuntimeDescriptorStore,
  type OwnedCanvasDescriptor,
  type OwnedDescriptorStore,
} from '../folder/owner-descriptors.ts'
import { type BusinessState, inspectExactAssistantRuntimeData } from '../folder/runtime-inventory.ts'
import type { BindResult, PageOrRequest } from '../router-types.ts'
import type { VerifiedBinding } from './bindings.ts'
import type { RouterFail } from './failures.ts'
import { type PageBindings, resultOf, senderIdOf } from './page-bindings.ts'
import { createBindingPublicationFence } from './publication-fence.ts'
import type { RootTurns } from './root-turns.ts'

export interface MigrationReopening {
  readonly migrationReopenStatus: NonNullable<BindResult['migrationReopenStatus']>
  readonly migrationTransactionId: string
}

export interface BinderNeeds {
  /**
   * Reserved and leased at every bind together with the canvas's own folder, because verification
   * may have to read it.
   */
  readonly legacyRoot: string
  readonly fail: RouterFail
  readonly turns: Pick<RootTurns, 'reserveOwnerVerificationRoots'>
  readonly pages: PageBindings
  /** Throws for a page that may not use the canvas. */
  readonly resolveContext: (event: SenderEvent, scope: CanvasScope) => AssistantOwnedContext
  /**
   * Asked only for a scope with exact data in the central folder; the answer "deleted-only" counts
   * as no data.
   */
  readonly centralBusinessStateFor: (scope: CanvasScope) => Promise<BusinessState>
  /** Of a canvas whose data was moved out of the central folder. */
  readonly reopenMigration?: (
    descriptor: OwnedCanvasDescriptor,
    runtimeRoot: string,
  ) => Promise<MigrationReopening | undefined>
}

/**
 * The fingerprint is null where the central folder could not be read, and null never passes as
 * unchanged.
 */
interface Central {
  readonly isCentral: boolean
  readonly fingerprint: string | null
}

/**
 * A root of /work/sea gives /work/sea/.tessary/assistant-runtime-v1.
 */
const runtimeRootOf = ({ rootPath }: AssistantOwnedContext): string =>
  join(resolve(rootPath), METADATA_FOLDER, ASSISTANT_RUNTIME_FOLDER)

/** A canvas whose file got another name keeps its conversations, also when its folder was renamed before that. */
function adoptRenamed(
  descriptors: OwnedDescriptorStore,
  identity: CanvasOwnerIdentity,
  { rootPath }: AssistantOwnedContext,
): OwnedCanvasDescriptor | null {
  // Only a descriptor whose workflow file is gone can be the earlier name. While that file still
  // stands, the two files are separate canvases and the new one inherits nothing.
  const earlier = descriptors
    .readAllOf(identity)
    .find(({ workflowFileName }) => !linkStatusIfPresent(join(rootPath, workflowFileName)))
  if (!earlier) return null
  const { storedCanvasScope, source, migrationTransactionId } = earlier
  // The stored scope is carried over because the records on disk bear it; from here on it may
  // differ from the scope that the pages name.
  return descriptors.create({
    ...identity,
    storedCanvasScope,
    source,
    ...(migrationTransactionId && { migrationTransactionId }),
  })
}

export function createBinder(needs: BinderNeeds) {
  const { legacyRoot, fail, turns, pages, resolveContext, centralBusinessStateFor, reopenMigration } = needs
  const fence = createBindingPublicationFence({ fail })

  // Asks for the grant again after the waits. All that names the folder must be equal, while the
  // identity revision may grow: 3 before and 4 now passes, 4 before and 3 now fails as stale.
  function resolveAgain(event: SenderEvent, scope: CanvasScope, first: AssistantOwnedContext): AssistantOwnedContext {
    const context = resolveContext(event, scope)
    const isSame =
      isAbsolute(context.rootPath) &&
      samePath(context.rootPath, first.rootPath) &&
      context.canvasId === first.canvasId &&
      context.workflowFileName === first.workflowFileName &&
      context.storageKind === first.storageKind &&
      context.authorityEpoch === first.authorityEpoch &&
      // A save meanwhile renews the file's identity, and never takes it back.
      context.identityRevision >= first.identityRevision
    return isSame ? context : fail('BINDING_STALE', 'Canvas authorization changed while waiting for storage admission')
  }

  /** The operation runs while nobody else works on the canvas's folder, nor on the central one. */
  async function whileAdmitted<Result>(
    event: SenderEvent,
    scope: CanvasScope,
    operation: (context: AssistantOwnedContext) => Promise<Result>,
  ): Promise<Result> {
    // Resolved before any waiting, since the folders to reserve follow from it; a page without the
    // right is turned away before it holds anything.
    const first = resolveContext(event, scope)
    const place = turns.reserveOwnerVerificationRoots([runtimeRootOf(first), legacyRoot])
    try {
      await place.wait()
      // The lease covers the canvas's whole root, not just the runtime folder that the turn names.
      // It is taken inside the turn and given back first, also when the operation throws.
      const roots = [first.rootPath, legacyRoot]
      const lease = await acquireCanonicalObjects(roots, DEFAULT_GATE_WAIT_MS, 'owned-runtime-bind')
      if (!lease) return fail('OWNER_BUSY', 'Canvas owner is busy with another storage operation')
      try {
        // The operation gets the context resolved under turn and lease, not the one from before
        // the waits.
        return await operation(resolveAgain(event, scope, first))
      } finally {
        lease.release()
      }
    } finally {
      place.release()
    }
  }

  /** Earlier data of a canvas stays where it is until the user moves it. */
  async function hasCentralData(scope: CanvasScope): Promise<boolean> {
    if (!inspectExactAssistantRuntimeData(legacyRoot, scope).hasExactData) return false
    return (await centralBusinessStateFor(scope)) !== 'deleted-only'
  }

  /** Looked at again only when the canvas is opened anew and the central folder has changed. */
  async function verifyCentral(scope: CanvasScope, { authorityEpoch }: AssistantOwnedContext): Promise<Central> {
    const known = pages.find(scope)
    const isCentral = known?.mode === 'legacy-central'
    // In the same epoch the known answer and its fingerprint are handed on without reading the
    // central folder.
    if (isCentral && known.authorityEpoch === authorityEpoch)
      return { isCentral, fingerprint: known.centralFingerprint }
    // A failed read does not stop the bind: with null the canvas's data is simply looked for anew.
    // An equal fingerprint spares that look only for a canvas already known as central.
    const fingerprint = await readAssistantCentralMembershipFingerprintV1(legacyRoot).catch(() => null)
    const isUnchanged = isCentral && fingerprint !== null && fingerprint === known.centralFingerprint
    return { isCentral: isUnchanged || (await hasCentralData(scope)), fingerprint }
  }

  /** All that was moved is read anew, so only once for each opening of the canvas: every command of a page binds. */
  async function reopen(
    descriptor: OwnedCanvasDescriptor,
    runtimeRoot: string,
    known: VerifiedBinding | undefined,
    { authorityEpoch }: AssistantOwnedContext,
  ) {
    // The known binding carries the same two migration fields, so it can stand in for a reopening.
    // That is also why a status set by a move lasts until the next epoch or start.
    const isOpen =
      known?.mode === 'owned' && known.authorityEpoch === authorityEpoch && known.runtimeRoot === runtimeRoot
    return isOpen ? known : reopenMigration?.(descriptor, runtimeRoot)
  }

  // Looks for the data in a fixed order: the canvas's descriptor, that of a renamed file, the
  // central folder, and at last a new descriptor. It can write descriptors, so it must run while
  // admitted; it publishes nothing itself.
  async function verify(scope: CanvasScope, context: AssistantOwnedContext): Promise<VerifiedBinding> {
    const { canvasId, storageKind, workflowFileName } = context
    const runtimeRoot = runtimeRootOf(context)
    const descriptors = createAssistantOwnedRuntimeDescriptorStore({ runtimeRoot })
    const identity = { storageKind, canvasId, workflowFileName }
    const known = pages.find(scope)
    const isStillCentral = known?.mode === 'legacy-central'
    // A canvas known as central is not matched with renamed ones: an adopted descriptor would make
    // it owned and hide the data that still lies in the central folder.
    const found = descriptors.read(identity) ?? (isStillCentral ? null : adoptRenamed(descriptors, identity, context))
    const central = found ? null : await verifyCentral(scope, context)
    // A found descriptor alone makes the canvas owned. So none is created while central data
    // exists, or the next bind would no longer look there.
    const isOwned = !central?.isCentral
    const descriptor = found ?? (isOwned ? descriptors.create({ ...identity, storedCanvasScope: scope }) : null)
    const storedCanvasScope = descriptor?.storedCanvasScope ?? scope
    const reopened = descriptor?.migrationTransactionId
      ? await reopen(descriptor, runtimeRoot, known, context)
      : undefined
    return {
      mode: isOwned ? 'owned' : 'legacy-central',
      requestedCanvasScope: scope,
      requestedDigest: scopeDigest(scope),
      storedCanvasScope,
      storedDigest: scopeDigest(storedCanvasScope),
      rootPath: isOwned ? runtimeRoot : resolve(legacyRoot),
      runtimeRoot,
      ownerRootPath: resolve(context.rootPath),
      ...identity,
      authorityEpoch: context.authorityEpoch,
      identityRevision: context.identityRevision,
      rootIdentityKey: context.rootIdentityKey,
      centralFingerprint: central?.fingerprint ?? null,
      migrationReopenStatus: reopened?.migrationReopenStatus,
      migrationTransactionId: reopened?.migrationTransactionId,
    }
  }

  function bindOne(event: SenderEvent, requested: CanvasScope, adds: boolean): Promise<BindResult> {
    const senderId = senderIdOf(event)
    return fence.run(senderId, async (step) => {
      const scope = canvasScope(requested)
      return whileAdmitted(event, scope, async (context) => {
        const verified = await verify(scope, context)
        // Checked after the last await: publishing and attaching follow without a pause, so no
        // revocation can slip in between.
        step.assertCurrent()
        const binding = pages.publish(verified)
        pages.attach(binding, senderId, adds)
        return resultOf(binding)
      })
    })
  }

  async function bindMany(event: SenderEvent, scopes: readonly CanvasScope[]): Promise<readonly BindResult[]> {
    if (!senderIdOf(event)) fail('SENDER_INVALID', 'sender identity is invalid')
    if (!scopes?.length) fail('SCOPE_REQUIRED', 'binding set is empty')
    const results: BindResult[] = []
    // One after another, with `adds` false for the first scope and true for the rest: three scopes
    // give false, true, true. When a later one fails, those before it stay bound.
    for (const scope of scopes) results.push(await bindOne(event, scope, results.length > 0))
    return Object.freeze(results)
  }

  return Object.freeze({
    bindMany,
    // A set of one either throws or gives exactly one result, so the assertion holds.
    bind: async (event: SenderEvent, scope: CanvasScope): Promise<BindResult> => (await bindMany(event, [scope]))[0]!,
    revokeSender(page: PageOrRequest): boolean {
      const senderId = senderIdOf(page)
      if (!senderId) return false
      // The fence comes first, so that a bind of this page still under way is dealt with as well
      // as the attachments already made.
      fence.revoke(senderId)
      return pages.detach(senderId)
    },
  })
}
