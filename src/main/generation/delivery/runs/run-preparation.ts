/*
 * Decides what must be in place before a run may start, and answers in one of four ways: no lease
 * needed, a refusal, a result restored from disk, or a fresh lease. The request is judged first,
 * without touching storage; then a binding is built from it, and recovery is tried before a lease
 * is opened. Errors on that second stretch become failure answers instead of throws. Each answer
 * says that nothing was sent only where the request itself shows no sign of an earlier submission.
 */
import { codedError } from '#shared/kit/errors.ts'
import type { NodeExecutionFailure, NodeExecutionSuccess } from '#shared/generation/requests/answers.ts'
import type { ExecutionIdentity } from '#shared/generation/requests/types.ts'
import { ID_PATTERN, matches } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { CanvasStorageContext, Sender, StorageKind } from '#main/storage/grants/types.ts'
import type { GenerationResultCommitBroker } from '../broker/commit-broker.ts'
import type { SealTokens } from '../broker/types.ts'
import { readTexts } from '../../records/results/lease-checks.ts'
import {
  assertResultPolicy,
  isInlineResultId,
  isMediaResult,
  resultPolicyFields,
} from '../../records/results/result-policy.ts'
import { runtimeFailure } from '../results/runtime-failure.ts'
import { succeededResult } from '../../records/results/sealed-outcome.ts'
import type { GenerationResultBinding, SealedGenerationOutcome } from '../../records/results/types.ts'
import { NODE_BUSY, PREPARE_FAILED, publicFailure, refusal, rejected } from './public-failures.ts'
import { commitBindingOf, contentKindOf, identityTextsOf, usableIdentityOf } from './run-request.ts'

// Binds a run to its node and to a lease. The storage holds the root's gate meanwhile.

export interface PreparationNeeds {
  readonly broker: Pick<GenerationResultCommitBroker, 'beginLease' | 'restoreSealedOutcome' | 'isDelivering'>
  readonly bindSender: (sender: Sender) => void
  readonly readPendingJournal: (context: CanvasStorageContext) => Promise<unknown>
  /**
   * Optional for ordinary runs, but a recovery without it throws, since it could not tell whether
   * the result is already on disk.
   */
  readonly readSealedMediaOutcome?: (
    context: CanvasStorageContext,
    request: UnknownRecord,
  ) => SealedGenerationOutcome | null
}

/** Only code of the main process gives these; no field of a page's request can. */
export interface GenerationRunTerms {
  /**
   * Stands in for the task id of the request, which may be silent about it but may not contradict
   * it.
   */
  readonly confirmedTaskId?: string
}

interface BoundRun {
  readonly binding: GenerationResultBinding
  readonly executionIdentity: ExecutionIdentity | undefined
  readonly storageContext: CanvasStorageContext
}

/**
 * What `completeRun` works from: the binding says which task may answer, and the lease id opens
 * each broker step.
 */
export interface LeasedRun extends BoundRun {
  readonly lease: { readonly commitLeaseId: string; readonly kind: StorageKind }
}

/** Null for a run that needs no lease. */
export type PreparedGenerationRun =
  | null
  | { readonly error: NodeExecutionFailure; readonly executionIdentity: ExecutionIdentity | undefined }
  | (BoundRun & { readonly restoredResult: NodeExecutionSuccess })
  | LeasedRun

/**
 * `commitToken` is renamed for the page, and the other members are added under their own names,
 * replacing any equal ones in the result.
 */
export function withTokens(
  result: NodeExecutionSuccess,
  { commitToken, ...presentation }: SealTokens,
): NodeExecutionSuccess {
  return { ...result, generationCommitToken: commitToken, ...presentation }
}

function resultBindingOf(context: CanvasStorageContext, request: UnknownRecord, confirmedTaskId?: string) {
  const given = commitBindingOf(request)
  const { generationAttemptId, expectedTaskId } = identityTextsOf(request)
  // With a confirmed task t1, a request that expects t1 or nothing passes, and one that expects t2
  // throws. Without a confirmed task this value means nothing, hence the test for undefined below.
  const contradicts = !matches(confirmedTaskId, ID_PATTERN) || !['', confirmedTaskId].includes(expectedTaskId)
  if (confirmedTaskId !== undefined && contradicts) throw codedError('MEDIA_RESULT_RECOVERY_IDENTITY_CHANGED')
  const taskId = confirmedTaskId ?? expectedTaskId
  // An empty task id is left out, not stored. `completeRun` falls back with `??`, which would keep
  // an empty text and then refuse every task.
  return Object.freeze<GenerationResultBinding>({
    generationAttemptId,
    ...readTexts(given, ['inputSignature', 'nodeId', 'workflowScopeKey']),
    nodeType: assertResultPolicy(given),
    ...resultPolicyFields(given),
    ...(taskId && { taskId }),
    workflowId: context.canvasId,
  })
}

async function bindRun(
  needs: PreparationNeeds,
  sender: Sender,
  storageContext: CanvasStorageContext,
  request: UnknownRecord,
  generationRun?: GenerationRunTerms,
): Promise<PreparedGenerationRun> {
  const binding = resultBindingOf(storageContext, request, generationRun?.confirmedTaskId)
  const run = { binding, executionIdentity: usableIdentityOf(request), storageContext }
  const leaseRequest = { ...run, sender }
  // Only a literal true counts, here as in `prepareRun` and `assertReservation`.
  const isRecovery = request.recoverOnly === true
  // The node's live key is free while its result is being promoted and sealed; a resume would fetch it a second time.
  if (isRecovery && needs.broker.isDelivering(binding)) return { ...run, error: rejected(refusal(NODE_BUSY), request) }

  // A result that is on disk already is handed over again, never fetched a second time.
  if (isRecovery) {
    if (!needs.readSealedMediaOutcome) throw codedError('MEDIA_RESULT_RECOVERY_PORT_MISSING')
    const sealed = needs.readSealedMediaOutcome(storageContext, request)
    if (sealed) {
      // No lease is begun on this road: the sealed outcome supplies the result, and the broker
      // only issues tokens for it.
      const tokens = await needs.broker.restoreSealedOutcome(leaseRequest, sealed)
      const result = succeededResult(binding, sealed.normalizedOutcome, run.executionIdentity)
      return { ...run, restoredResult: withTokens(result, tokens) }
    }
    // With nothing sealed, the result has to be fetched by its task id. An inline id is accepted
    // only when the main process passed its own terms along.
    if (!binding.taskId || (!generationRun && isInlineResultId(binding.taskId))) {
      throw codedError('MEDIA_RESULT_RECOVERY_IDENTITY_UNKNOWN')
    }
  }
  // A journal that cannot be read would lose the result after it has been paid for.
  await needs.readPendingJournal(storageContext).catch(() => {
    throw runtimeFailure('pending journal is unreadable.', PREPARE_FAILED, { reasonCode: 'ASSET_STAGING_FAILED' })
  })
  // Comes last, so that no failed check above leaves a lease open.
  return { ...run, lease: await needs.broker.beginLease(leaseRequest) }
}

export async function prepareRun(
  needs: PreparationNeeds,
  sender: Sender,
  storageContext: CanvasStorageContext,
  request: UnknownRecord,
  generationRun?: GenerationRunTerms,
): Promise<PreparedGenerationRun> {
  const given = commitBindingOf(request)
  const kind = contentKindOf(request)
  const executionIdentity = usableIdentityOf(request)
  const refused = (error: NodeExecutionFailure) => Object.freeze({ error, executionIdentity })
  // A request that declares a policy must name a media result whose node type is the kind shown on
  // the node. It is refused here, because falling through could run it without a lease.
  if (given.resultPolicy !== undefined && (!isMediaResult(given) || kind !== given.nodeType)) {
    const error = '当前生成结果策略不可用，本次没有提交生成。'
    return refused({ ok: false, errorCode: PREPARE_FAILED, error, executionIdentity })
  }
  // An image binding is enough when the node shows an image, or when the generation kind is the
  // one named here even if the node shows none.
  const isPersistentImage =
    given.nodeType === 'image' && (kind === 'image' || request.generationKind === 'midjourney-image')
  if (!isPersistentImage && !isMediaResult(given)) return null

  // Stands outside the `try`, so an error from it reaches the caller as a throw.
  needs.bindSender(sender)
  try {
    return Object.freeze(await bindRun(needs, sender, storageContext, request, generationRun))
  } catch (error) {
    // A recovery, or a request that already expects a task, may have been sent earlier. For these
    // `upstreamCalled` stays absent, because a false there would invite a second paid submission.
    const mayHaveBeenSent = request.recoverOnly === true || identityTextsOf(request).expectedTaskId !== ''
    const failure = publicFailure(executionIdentity, error, PREPARE_FAILED)
    return refused(mayHaveBeenSent ? failure : { ...failure, upstreamCalled: false })
  }
}
