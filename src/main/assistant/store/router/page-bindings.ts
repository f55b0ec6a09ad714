/*
 * Keeps bindings in one map by scope digest and, for each page id, the digests that it is attached
 * to. `publish` stores a verified binding, and `attach` then records the page on both sides, with
 * the authority epoch of that moment. The two sides must agree, for `hasSenderBinding` asks the
 * binding while `detach` starts from the page.
 */
import { orNull } from '#shared/kit/records.ts'
import { type CanvasScope, canvasScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import type { BindingInspection, BindResult, PageOrRequest } from '../router-types.ts'
import { canvasScopeOf } from '../thread-of-run.ts'
import type { OwnedRuntimeBinding, VerifiedBinding } from './bindings.ts'

/** Zero for what is no page. */
export function senderIdOf(page: PageOrRequest): number {
  const { id } = 'sender' in page ? page.sender : page
  return Number.isSafeInteger(id) && id > 0 ? id : 0
}

/**
 * An absent or empty status or transaction id leaves its key out of the result.
 */
export function resultOf(binding: OwnedRuntimeBinding): BindResult {
  const { mode, requestedCanvasScope, storedCanvasScope, migrationReopenStatus, migrationTransactionId } = binding
  return Object.freeze({
    mode,
    requestedCanvasScope,
    storedCanvasScope,
    bindingRevision: binding.authorityEpoch,
    migrationRequired: mode === 'legacy-central',
    ...(migrationReopenStatus && { migrationReopenStatus }),
    ...(migrationTransactionId && { migrationTransactionId }),
  })
}

/**
 * Which canvas each page shows, in memory only. A binding without pages stays: running tasks still route through it.
 */
export function createPageBindings() {
  /** By the digest of the scope that pages name. */
  const bindings = new Map<string, OwnedRuntimeBinding>()
  const digestsByPage = new Map<number, Set<string>>()

  // Answers whether the page was attached to anything; a second call for the same page gives
  // false.
  function detach(senderId: number): boolean {
    const digests = digestsByPage.get(senderId)
    digestsByPage.delete(senderId)
    for (const digest of digests ?? []) bindings.get(digest)?.senderEpochs.delete(senderId)
    return (digests?.size ?? 0) > 0
  }

  return Object.freeze({
    find: (scope: CanvasScope): OwnedRuntimeBinding | undefined => bindings.get(scopeDigest(canvasScopeOf(scope))),
    publish(verified: VerifiedBinding): OwnedRuntimeBinding {
      const { requestedDigest } = verified
      const known = bindings.get(requestedDigest) ?? { ...verified, senderEpochs: new Map() }
      bindings.set(requestedDigest, known)
      // The known object is changed in place, so earlier holders see the new fields and its pages
      // stay attached.
      return Object.assign(known, verified)
    },
    all: (): readonly OwnedRuntimeBinding[] => [...bindings.values()],
    detach,
    /** A page shows one canvas; a request that names several adds the others. */
    attach({ requestedDigest, senderEpochs, authorityEpoch }: OwnedRuntimeBinding, senderId: number, adds: boolean) {
      // Must come before the additions below, or it would remove them. Page 7 on canvas A that
      // attaches B without `adds` ends with B alone.
      if (!adds) detach(senderId)
      digestsByPage.set(senderId, (digestsByPage.get(senderId) ?? new Set()).add(requestedDigest))
      // A later `publish` may change the binding's epoch; the page keeps this one until it
      // attaches again.
      senderEpochs.set(senderId, authorityEpoch)
    },
    hasSenderBinding(page: PageOrRequest, scope: CanvasScope, bindingRevision?: number): boolean {
      const canvas = orNull(() => canvasScope(scope))
      const epoch = canvas && bindings.get(scopeDigest(canvas))?.senderEpochs.get(senderIdOf(page))
      // The type test lets an epoch of 0 count as bound. For a page attached at 3, revision 3 or
      // none passes and 4 does not.
      return typeof epoch === 'number' && (bindingRevision === undefined || Number(bindingRevision) === epoch)
    },
    inspectBinding(scope: CanvasScope): BindingInspection | null {
      const binding = bindings.get(scopeDigest(canvasScope(scope)))
      if (!binding) return null
      const { bindingRevision, migrationRequired: _required, ...result } = resultOf(binding)
      const { identityRevision, storageKind, workflowFileName } = binding
      return Object.freeze({
        ...result,
        authorityEpoch: bindingRevision,
        identityRevision,
        storageKind,
        workflowFileName,
      })
    },
  })
}

export type PageBindings = ReturnType<typeof createPageBindings>
