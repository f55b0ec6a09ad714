/*
 * Prepares work on a granted canvas while holding the gate of its root, and runs the operation
 * once the gate is free. A request passes a first grant check, the wait for the gate, a second
 * check under it, the capture of its references and the caller's `prepare`. The outcome is an
 * execution root or a failure value whose code names the stage that stopped it. The capture owner
 * and the set of contexts in preparation are shared by all requests of one instance.
 */
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { REFERENCE_TOO_LARGE } from '#shared/models/references/reference-limits.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { fileError } from '#main/platform/files/failures.ts'
import { samePath } from '#main/platform/files/paths.ts'
import { acquireCanonicalObjects, LONG_GATE_WAIT_MS } from '#main/platform/files/file-gate.ts'
import type { CanvasStorageAuthority } from '../grants/authority.ts'
import { storageIdentityOf } from '../identity/snapshot.ts'
import type { Ports } from '../ports.ts'
import { createReferenceCaptureOwner } from '../sources/reference-capture.ts'
import { type OwnedRequest, type ReferenceLimits, sanitizeRuntimeRequest } from '../sources/references.ts'
import type { CanvasStorageContext, SenderEvent, StorageGrantContext } from '../types.ts'
import { type GrantedCanvas, ROOT_BUSY } from './granted-canvas.ts'
import { type StorageFailure, type StorageFailureCode, storageGenerationRejection } from './storage-rejection.ts'

/**
 * The presence of `ownedRequest` is what tells this from a `StorageFailure`, so a failure must not
 * gain a field of that name.
 */
export interface ExecutionRoot<Prepared> {
  readonly ownedRequest: OwnedRequest
  readonly prepared: Prepared
  readonly storageContext: CanvasStorageContext
}

type Later<Value> = Value | Promise<Value>
type Step<Value> = (ownedRequest: OwnedRequest, storageContext: CanvasStorageContext) => Later<Value>

const failure = (code: StorageFailureCode, error: string): StorageFailure => ({ ok: false, code, error })

/**
 * Copies the fields out of the live grant, so a later save that changes the grant's digest leaves
 * this record as it was. The freeze is shallow: `rootIdentity` is still the same object as in the
 * grant.
 */
export function freezeStorageContext(context: StorageGrantContext): CanvasStorageContext {
  return Object.freeze({
    canvasId: context.canvasId,
    epoch: context.epoch,
    grantId: context.grantId,
    locatorKey: context.locatorKey,
    ownerId: context.ownerId,
    primaryDigest: context.primaryDigest,
    rootIdentity: context.rootIdentity,
    rootIdentityKey: context.rootIdentityKey,
    storageIdentity: storageIdentityOf(context.rootIdentity),
    rootPath: context.rootPath,
    storageKind: context.storageKind,
    workflowFileName: context.workflowFileName,
  })
}

/** Work that writes files or spends points is prepared under the root's gate, and runs after the gate is released. */
export function createExecutionRoots(authority: CanvasStorageAuthority, granted: GrantedCanvas, ports: Ports) {
  const captures = createReferenceCaptureOwner()
  // Membership goes by object identity: a copy with equal fields is not found, and an entry stays
  // only while its `prepare` is running.
  const preparing = new Set<CanvasStorageContext>()

  function observe<Answer>(context: StorageGrantContext, callback: () => Answer): Promise<Answer> {
    const { storageKind, canvasId, rootPath, workflowFileName } = context
    return ports.observation.observe({ storageKind, canvasId, rootPath, workflowFileName }, callback)
  }

  async function prepareUnderGate<Prepared>(
    event: SenderEvent,
    request: UnknownRecord,
    asked: StorageGrantContext,
    prepare: Step<Prepared>,
    limits?: ReferenceLimits,
  ): Promise<ExecutionRoot<Prepared> | StorageFailure> {
    // Called twice under the gate: once to compare with `asked`, and again when the references are
    // read, so that they are resolved against the grant as it stands then.
    const resolveLocked = () => granted.resolveGrantedCanvasContext(request, event, { holdsGate: true })
    const ownReferences = (context: StorageGrantContext) =>
      captures.read(request, context) ??
      captures.capture(sanitizeRuntimeRequest(authority.sources, context, request, limits), context)

    // Moves forward with the stages so that the one catch below can tell them apart: a throw while
    // references are captured answers STORAGE_REFERENCE_INVALID, one from `prepare`
    // STORAGE_PREPARATION_FAILED.
    let code: StorageFailureCode = 'STORAGE_AUTHORITY_INVALID'
    try {
      const locked = await observe(asked, resolveLocked)
      // The grant may have been replaced during the wait. If `asked` has epoch 4 and `locked` has
      // 5, the request is refused even when the path is the same. A different digest alone does
      // not refuse it.
      if (!samePath(locked.rootPath, asked.rootPath) || locked.epoch !== asked.epoch) {
        throw new Error('画布生成根身份在操作前发生变化。')
      }
      code = 'STORAGE_REFERENCE_INVALID'
      const ownedRequest = await observe(locked, () => ownReferences(resolveLocked()))
      code = 'STORAGE_PREPARATION_FAILED'
      const storageContext = freezeStorageContext(locked)
      preparing.add(storageContext)
      try {
        // The `await` has to stay inside this try. Without it, the record would leave `preparing`
        // while an asynchronous `prepare` is still running, and its rejection would bypass the
        // catch.
        return { ownedRequest, prepared: await prepare(ownedRequest, storageContext), storageContext }
      } finally {
        preparing.delete(storageContext)
      }
    } catch (error) {
      const refusal = failure(code, errorMessage(error, '画布生成请求无法安全验证。'))
      // The size mark is added to the code of the current stage and does not replace it.
      return errorCode(error) === REFERENCE_TOO_LARGE ? { ...refusal, isTooLarge: true } : refusal
    }
  }

  async function prepareGrantedExecutionRoot<Prepared>(
    event: SenderEvent,
    request: UnknownRecord,
    prepare: Step<Prepared>,
    limits?: ReferenceLimits,
  ): Promise<ExecutionRoot<Prepared> | StorageFailure> {
    let asked: StorageGrantContext
    try {
      // Not observed from another thread: a save may be replacing the files, and this request is to wait for it.
      asked = granted.resolveGrantedCanvasContext(request, event)
    } catch (error) {
      // A refused grant is answered before the gate is requested, so such a request never queues
      // for the root.
      return failure('STORAGE_AUTHORITY_INVALID', errorMessage(error, '正式生成缺少画布存储授权。'))
    }
    let lease
    try {
      lease = await acquireCanonicalObjects([asked.rootPath], LONG_GATE_WAIT_MS, 'canvas-generation-prepare')
    } catch {
      // An error while acquiring means that the root could not be locked as the grant names it;
      // getting no lease means only that the root is busy, which has its own code.
      return failure('STORAGE_AUTHORITY_INVALID', '等待期间画布存储身份已经变化。')
    }
    if (!lease) return failure('STORAGE_ROOT_BUSY', ROOT_BUSY)
    // The gate is released when preparation settles, with a root or with a failure. The caller
    // therefore receives the root with the gate already open, and must not count on the files
    // standing still.
    return prepareUnderGate(event, request, asked, prepare, limits).finally(lease.release)
  }

  async function withPreparedExecutionRoot<Prepared, Result>(
    event: SenderEvent,
    request: UnknownRecord,
    prepare: Step<Prepared>,
    operation: (ownedRequest: OwnedRequest, storageContext: CanvasStorageContext, prepared: Prepared) => Later<Result>,
  ) {
    const root = await prepareGrantedExecutionRoot(event, request, prepare)
    // A storage failure becomes a returned rejection, whereas an error thrown by `operation`
    // itself reaches the caller unchanged.
    if (!('ownedRequest' in root)) return storageGenerationRejection(root, request)
    return await operation(root.ownedRequest, root.storageContext, root.prepared)
  }

  return Object.freeze({
    prepareGrantedExecutionRoot,
    withPreparedExecutionRoot,
    // For work that needs no preparation: the checks and the capture of references still happen
    // under the gate, and the operation follows after it.
    withGrantedExecutionRoot: <Result>(event: SenderEvent, request: UnknownRecord, operation: Step<Result>) =>
      withPreparedExecutionRoot(event, request, () => undefined, operation),
    /** Passes only inside the preparation callback that was handed this very record. */
    assertGenerationPreparationContext(storageContext: CanvasStorageContext): void {
      if (!preparing.has(storageContext)) throw fileError('GENERATION_PREPARATION_CONTEXT_INVALID')
    },
  })
}
