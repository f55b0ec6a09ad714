/*
 * Ties generation work to the canvas storage it was started from, and later tells whether that
 * storage still stands. A lease is frozen from the page's live grant and the request; inspection
 * takes a new snapshot of the place and compares it with the lease, and a refresh after a save
 * goes ahead only if the lease is still active. Execution tokens are a separate path: each stands
 * for a captured storage context, which is checked against the grant whenever the token is
 * resolved.
 */
import { orNull } from '#shared/kit/records.ts'
import { asRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { fileError } from '#main/platform/files/failures.ts'
import { samePath } from '#main/platform/files/paths.ts'
import type { CanvasStorageAuthority } from '../grants/authority.ts'
import { sameStorageOwner, storageIdentityOf, type StoragePlace } from '../identity/snapshot.ts'
import type { StorageIdentityResolver } from '../identity/storage-identity.ts'
import { generationWorkflowScopeKey } from '../identity/workflow-identity.ts'
import type {
  CanvasStorageContext,
  GenerationLeaseContext,
  LeaseInspection,
  LeaseStorageFacts,
  Owner,
  Sender,
  StorageGrantContext,
} from '../types.ts'

export interface LeaseRequest {
  readonly binding: unknown
  readonly executionIdentity: unknown
  readonly sender: Sender
  readonly storageContext: CanvasStorageContext
}

/** Empty: only the very object that was handed out names its context. */
export type ExecutionToken = object

/**
 * The part of a lease that inspection reads; target, digest and result form play no role in
 * whether the storage still stands.
 */
type LeasePlace = LeaseStorageFacts & Pick<GenerationLeaseContext, 'authorityEpochAtIssue' | 'ownerId' | 'rootPath'>
type ResultForm = Pick<GenerationLeaseContext, 'nodeType' | 'resultPolicy'>

const STORAGE_CHANGED: LeaseInspection = Object.freeze({ current: false, state: 'storage-changed' })

const RESULT_FORMS: readonly ResultForm[] = [
  { nodeType: 'image' },
  { nodeType: 'audio', resultPolicy: 'media-result-v1' },
  { nodeType: 'video', resultPolicy: 'media-result-v1' },
  { nodeType: 'audio', resultPolicy: 'text-result-v1' },
]

/**
 * Only the listed pairs pass. An image must come without a policy, since `undefined` has to equal
 * `undefined`; audio without a policy is refused, and so is an image with 'media-result-v1'. The
 * table's own entry is returned, so an image lease has no `resultPolicy` key at all.
 */
function resultFormOf(binding: UnknownRecord): ResultForm {
  const form = RESULT_FORMS.find(
    ({ nodeType, resultPolicy }) => nodeType === binding.nodeType && resultPolicy === binding.resultPolicy,
  )
  if (!form) throw fileError('GENERATION_RESULT_POLICY_INVALID')
  return form
}

/**
 * Takes the captured context at issue and the snapshot or live grant at inspection, so both sides
 * are derived alike. For a root identity of 7:42, a personal canvas "c1" gives `canvasIdentity`
 * "c1" and an empty `rootIdentity`; a project canvas gives an empty `canvasIdentity` and
 * `rootIdentity` "7:42".
 */
function storageFactsOf(place: StoragePlace): LeaseStorageFacts {
  const storageIdentity = storageIdentityOf(place.rootIdentity)
  const isPersonal = place.storageKind === 'personal'
  return {
    canvasIdentity: isPersonal ? place.canvasId : '',
    kind: place.storageKind,
    locatorKey: place.locatorKey,
    rootIdentity: isPersonal ? '' : storageIdentity,
    storageIdentity,
    workflowIdentity: Object.freeze({ fileName: place.workflowFileName, workflowId: place.canvasId }),
  }
}

/**
 * The digest is left out on purpose of this comparison: a save changes it, and a lease has to
 * survive saves. A new folder at the same path fails by its device and inode.
 */
function isPlaceOf(lease: LeasePlace, place: StoragePlace): boolean {
  return (
    place.storageKind === lease.kind &&
    place.locatorKey === lease.locatorKey &&
    storageIdentityOf(place.rootIdentity) === lease.storageIdentity &&
    place.canvasId === lease.workflowIdentity.workflowId &&
    place.workflowFileName === lease.workflowIdentity.fileName
  )
}

/** A lease outlives saves and the page's leaving the canvas; it ends when another canvas or folder takes the place. */
export function createGenerationLeases(
  authority: CanvasStorageAuthority,
  identity: Pick<StorageIdentityResolver, 'snapshotOf'>,
  refreshAfterSave: (event: { readonly sender: Owner }, rootPath: string) => boolean,
) {
  // Keyed by the token object, so an equal-looking empty object finds nothing, and a token that
  // nobody holds any more does not keep its context in memory.
  const captured = new WeakMap<ExecutionToken, CanvasStorageContext>()

  function resolveGenerationLeaseContext(request: LeaseRequest): GenerationLeaseContext {
    const { storageContext: storage } = request
    const current = authority.currentContextForSender(request.sender)
    // A missing `storageContext` gives an undefined epoch, which differs from the grant's and ends
    // here; only after that may `storage` be read without a check.
    if (!current || current.epoch !== storage?.epoch || current.locatorKey !== storage.locatorKey) {
      throw new Error('生成租约签发时的画布存储授权已经变化。')
    }
    const binding = asRecord(request.binding)
    const executionIdentity = asRecord(request.executionIdentity)
    const target = {
      generationAttemptId: trimmedText(executionIdentity.generationAttemptId),
      inputSignature: trimmedText(binding.inputSignature),
      nodeId: trimmedText(binding.nodeId),
    }
    // A `nodeId` of blanks is trimmed to nothing and refused. The task id is not part of `target`,
    // so it may still be empty when the lease is issued.
    if (Object.values(target).includes('')) throw new Error('生成租约目标身份不完整。')
    const resultForm = resultFormOf(binding)
    const workflowScopeKey = generationWorkflowScopeKey(storage)
    // The page's key is only compared; the one stored in the lease is computed from the storage
    // context.
    if (trimmedText(binding.workflowScopeKey) !== workflowScopeKey) throw new Error('生成租约工作流身份不匹配。')
    return Object.freeze({
      ...storageFactsOf(storage),
      ...target,
      ...resultForm,
      authorityEpochAtIssue: storage.epoch,
      basePrimaryDigest: storage.primaryDigest,
      ownerId: String(current.ownerId),
      rootPath: storage.rootPath,
      taskId: trimmedText(executionIdentity.expectedTaskId),
      workflowScopeKey,
    })
  }

  /** The context that the lease was issued under, while its page still holds it. */
  function issuingContextOf(lease: LeasePlace): StorageGrantContext | null {
    // The lease keeps its owner as text, so "12" becomes 12 again for the lookup. A lookup that
    // throws counts as no context, and its undefined epoch then fails the comparison.
    const context = orNull(() => authority.currentContextForSender({ id: Number(lease.ownerId) }))
    const isIssuing = context?.epoch === lease.authorityEpochAtIssue && isPlaceOf(lease, context)
    return isIssuing && samePath(context.rootPath, lease.rootPath) ? context : null
  }

  function inspectGenerationLeaseAuthority(lease: LeasePlace): LeaseInspection {
    const { kind: storageKind, rootPath, workflowIdentity } = lease
    const locator = { storageKind, rootPath, canvasId: workflowIdentity.workflowId }
    const issuing = issuingContextOf(lease)
    // In the middle of a personal save, canvas file and marker disagree: the live grant vouches for the place.
    const found =
      orNull(() => identity.snapshotOf({ ...locator, workflowFileName: workflowIdentity.fileName })) ??
      (authority.isBeingWritten(rootPath) ? issuing : null)
    // A failed snapshot counts as changed storage, unless the root is being written and the
    // issuing grant still holds. If the page has moved to another canvas while the files still
    // match, `found` passes but `issuing` is null, and the state is "detached".
    if (!found || !isPlaceOf(lease, found)) return STORAGE_CHANGED
    return Object.freeze({ ...storageFactsOf(found), current: true, state: issuing ? 'active' : 'detached' })
  }

  /** After the main process itself has saved a result into the canvas that the page still shows. */
  function refreshGenerationRootAfterSave(lease: LeasePlace): boolean {
    // A detached lease is not refreshed, because its page no longer holds the grant that the save
    // belongs to.
    if (inspectGenerationLeaseAuthority(lease).state !== 'active') return false
    return refreshAfterSave({ sender: { id: Number(lease.ownerId) } }, lease.rootPath)
  }

  // The map holds the very record that was passed in, not a copy; the token itself reveals nothing
  // about it.
  function captureGenerationExecutionContext(storageContext: CanvasStorageContext): ExecutionToken {
    const token = Object.freeze({})
    captured.set(token, storageContext)
    return token
  }

  function resolveGenerationExecutionContext(sender: Sender, token: ExecutionToken): StorageGrantContext {
    // Checked first, so that a closed page gets its own error code and not the one for changed
    // storage.
    if (sender.isDestroyed()) throw fileError('GENERATION_EXECUTION_SENDER_DESTROYED')
    const storage = captured.get(token)
    const context = storage && orNull(() => authority.resolve(sender, storage.grantId, { touch: false }))
    // A released or unknown token, a grant that no longer resolves and a grant of another storage
    // owner all end in the same error. On success the live grant is returned, not the captured
    // record, so its digest may be newer.
    if (!storage || !context || !sameStorageOwner(context, storage)) {
      throw fileError('GENERATION_EXECUTION_STORAGE_CHANGED')
    }
    return context
  }

  return Object.freeze({
    resolveGenerationLeaseContext,
    inspectGenerationLeaseAuthority,
    refreshGenerationRootAfterSave,
    captureGenerationExecutionContext,
    resolveGenerationExecutionContext,
    // Afterwards the token resolves to the storage-changed error; releasing it a second time does
    // nothing.
    releaseGenerationExecutionContext: (token: ExecutionToken) => void captured.delete(token),
  })
}
