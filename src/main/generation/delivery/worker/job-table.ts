/*
 * Maps each job name to the blocking file operation behind it and runs it on behalf of the main
 * thread. `performJob` checks the message, picks the entry and turns its outcome, value or
 * failure, into a result that can be posted. Whatever needs a decision, a clock or a new id goes
 * through `ask`, which returns with the answer in hand, so a job reads as plain sequential code.
 * Input types and result types are derived from the table, so a new entry is at once known to the
 * callers' `run`.
 */
import type { PresentationObservation } from '#shared/bridge/diagnostics.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { GeneratedAsset } from '#shared/generation/requests/answers.ts'
import { isOneOf, isRecord, trimmedText } from '#shared/kit/values.ts'
import {
  createManualSubmissionStore,
  findManualSubmission,
  listManualSubmissions,
  type ManualSubmissionStore,
  retireResolvedManualSubmissions,
  retireUnsubmittedManualPreviews,
} from '../journal/manual-submissions.ts'
import type { ManualGenerationTarget } from '../../records/results/section-types.ts'
import { readExecutionObservation, RECORD_RULES } from '../../records/record-rules.ts'
import { inspectPresentationFile } from '../recovery/presentation-facts.ts'
import { retainedEntries, verifyAsset } from '../recovery/retained-files.ts'
import { exactGeneratedImageRecord, exactGeneratedMediaRecord } from '../results/asset-verifiers.ts'
import type { GenerationResultBinding, MaterializedAssetRecord } from '../../records/results/types.ts'
import {
  discardPendingForLease,
  finalizePendingForLease,
  readPendingEntries,
  releasePendingForLease,
  sealPendingForLease,
} from '../staging/pending-entries.ts'
import { promoteAndJournalImages, type PromotionIdentity, type PromotionOptions } from '../staging/promotion.ts'
import { discardStagedImage, stageGeneratedImage } from '../staging/staged-files.ts'
import { strictReadWorkflowFile } from '#main/storage/projects/canvases/canvas-file.ts'
import { stagingDirectory, type StagingRequest } from '#main/storage/grants/work/staging-paths.ts'
import { type CallbackName, type CarriedFailure, carryFailure, type GuardQuestion } from './guard-calls.ts'
import { type ObservationLocator, observeRoot } from './observation-read.ts'

// Everything that the file worker can do. A job decides nothing that the main thread owns: it asks at each boundary.

const STAGING_METHODS = {
  stagingDirectory,
  stageGeneratedImage,
  discardStagedImage,
  promoteAndJournalImages,
  sealPendingForLease,
  finalizePendingForLease,
  releasePendingForLease,
  discardPendingForLease,
  readPendingEntries,
}
/**
 * The names a journal job may use; anything else is refused before the store is built.
 */
const JOURNAL_METHODS = ['read', 'capture', 'approve', 'append', 'settleUnsubmitted'] as const

export type StagingMethods = typeof STAGING_METHODS
export type AskMain = (question: GuardQuestion) => unknown

interface Observed {
  /** With it, every guard call carries fresh evidence about this canvas. */
  readonly observationContext?: ObservationLocator
}

interface OfRoot extends Observed {
  readonly request: StagingRequest
}

/**
 * `args` holds the full argument list of the method, in its order.
 */
interface MethodCall<Method> {
  readonly method: Method
  readonly args: readonly unknown[]
}

/**
 * `expectedStorageIdentity` must not be blank, and `promotionOptions` leaves out the functions,
 * which cannot be posted.
 */
export interface MaterializeInput extends Observed {
  readonly expectedStorageIdentity: string
  readonly rootPath: string
  readonly assets: readonly GeneratedAsset[]
  readonly binding: GenerationResultBinding
  readonly taskId: string
  readonly identity: PromotionIdentity
  readonly promotionOptions: Omit<PromotionOptions, 'createId' | 'inject'>
  readonly mediaResult: boolean
}

export interface Materialization {
  readonly verified: readonly MaterializedAssetRecord[]
  readonly finalPaths: readonly string[]
}

function mainThread({ observationContext }: Observed, ask: AskMain) {
  const plainly = (name: CallbackName, ...args: unknown[]) => ask({ name, args })
  function guard(...args: unknown[]): unknown {
    if (!observationContext) return plainly('guard', ...args)
    // The parsed canvas is sent along just for the 'dispatch' question; other guards get the
    // verified record and the snapshot. The root is read again after the answer, so a guard can
    // also fail here because the canvas changed while it was being asked.
    return observeRoot(observationContext, args[0] === 'dispatch', (observation) =>
      ask({ name: 'guard', args, observation }),
    )
  }
  return {
    guard,
    createId: () => trimmedText(plainly('createId')),
    // A missing answer becomes NaN, not zero.
    now: () => Number(plainly('now')),
    shouldRetire: (row: unknown) => plainly('shouldRetire', row),
  }
}

/**
 * The admitted list holds own names, so an inherited one such as 'toString' is refused before it
 * is looked up.
 */
function assertMethod({ method, args }: MethodCall<unknown>, admitted: readonly string[]): void {
  if (!isOneOf(method, admitted) || !Array.isArray(args)) throw codedError('GENERATION_FILE_METHOD_INVALID')
}

function assertRootIdentity(expectedStorageIdentity: unknown): void {
  if (!trimmedText(expectedStorageIdentity)) throw codedError('GENERATION_FILE_ROOT_IDENTITY_REQUIRED')
}

/**
 * Runs one staging method between two guard questions. The guards' return values are not looked
 * at: a guard stops the job by throwing.
 */
function staging(
  input: Observed & MethodCall<keyof StagingMethods> & { readonly expectedStorageIdentity: string },
  ask: AskMain,
): unknown {
  const { method, expectedStorageIdentity } = input
  const { guard, createId } = mainThread(input, ask)
  assertMethod(input, Object.keys(STAGING_METHODS))
  assertRootIdentity(expectedStorageIdentity)
  // `with` copies the list, so the input keeps its own arguments, and it throws a RangeError when
  // the list is empty. The checked identity replaces any that the request carried.
  const args = input.args.with(0, { ...(input.args[0] as StagingRequest), expectedStorageIdentity })
  // The fourth argument holds the promotion options. Their id maker is a function and cannot be
  // posted, so it is put in on this side.
  if (method === 'promoteAndJournalImages') args[3] = { ...(args[3] as PromotionOptions), createId }
  guard('before')
  const value: unknown = Reflect.apply(STAGING_METHODS[method], undefined, args)
  // A failure here rejects the job although the method has already run; its changes are not undone
  // at this point.
  guard('after')
  return value
}

/**
 * Verifies all assets first and promotes them afterwards, so one bad asset fails the job before
 * any file is promoted. The guard is asked at the start, between the two phases and at the end.
 */
function materialize(input: MaterializeInput, ask: AskMain): Materialization {
  const { expectedStorageIdentity, rootPath, binding, taskId } = input
  const { guard, createId } = mainThread(input, ask)
  const verify = input.mediaResult ? exactGeneratedMediaRecord : exactGeneratedImageRecord
  assertRootIdentity(expectedStorageIdentity)
  guard('before')
  const verified = input.assets.map((asset) => {
    try {
      return verify({ asset, binding, rootPath, taskId, createId })
    } catch (error) {
      // Marks the phase on the error itself. `carryFailure` copies this field, so the main thread
      // can tell a failed verification from a failed promotion.
      throw Object.assign(error as Error, { generationFilePhase: 'verify' })
    }
  })
  guard('promote')
  const request = { projectFolderPath: rootPath, expectedStorageIdentity }
  const finalPaths = promoteAndJournalImages(request, input.identity, verified, { ...input.promotionOptions, createId })
  guard('after')
  return { verified, finalPaths }
}

function journal(
  input: OfRoot & MethodCall<keyof ManualSubmissionStore> & { readonly target: ManualGenerationTarget },
  ask: AskMain,
): unknown {
  assertMethod(input, JOURNAL_METHODS)
  // The callbacks are spread last, so they win over input fields of the same name.
  const store = createManualSubmissionStore(RECORD_RULES.manualRecords, { ...input, ...mainThread(input, ask) })
  return Reflect.apply(store[input.method], undefined, input.args)
}

/**
 * The keys are the operation names as they are posted, and each entry takes the input and the way
 * to ask.
 */
const FILE_JOBS = {
  staging,
  materialize,
  journal,

  observe(
    { observationContext, snapshotOnly }: Required<Observed> & { readonly snapshotOnly?: boolean },
    ask: AskMain,
  ) {
    // Nothing is returned, since the reader's answer stays on the main thread. The canvas itself
    // is included unless the caller wants the snapshot alone.
    observeRoot(observationContext, !snapshotOnly, (observation) => ask({ name: 'observe', args: [], observation }))
  },

  'retained-entries': ({ observationContext }: Required<Observed>, ask: AskMain) =>
    observeRoot(observationContext, false, (observation) => {
      // The guard comes before the entries are gathered, and the closing read of `observeRoot`
      // comes after.
      ask({ name: 'guard', args: [], observation })
      return retainedEntries(observation.snapshot)
    }),

  'presentation-facts': (
    { observationContext, request }: Required<Observed> & { readonly request: PresentationObservation },
    ask: AskMain,
  ) =>
    observeRoot(observationContext, false, (observation) => {
      const { snapshot } = observation
      const guard = () => ask({ name: 'guard', args: [], observation })
      guard()
      // Passing the digest from the snapshot ties this read to the file that the guard has just
      // seen.
      const file = strictReadWorkflowFile(snapshot.primaryPath, snapshot.primaryDigest)
      // Anything but a plain true counts as a no, including a missing answer.
      const canObserve = (...attempt: readonly string[]) => ask({ name: 'canObserve', args: attempt }) === true
      const facts = inspectPresentationFile(snapshot, file, request, canObserve)
      // Asked again because reading and inspecting took time, in which the permission may have
      // been withdrawn.
      guard()
      return facts
    }),

  'verify-retained': (
    input: Observed & { readonly rootPath: string; readonly record: MaterializedAssetRecord },
    ask: AskMain,
  ) => verifyAsset(input.rootPath, input.record, () => mainThread(input, ask).guard('read')),

  find: (input: OfRoot & { readonly generationAttemptId: string }, ask: AskMain) =>
    findManualSubmission(RECORD_RULES.manualRecords, { ...input, ...mainThread(input, ask) }),

  list: (input: OfRoot, ask: AskMain) =>
    listManualSubmissions(RECORD_RULES.manualRecords, { ...input, ...mainThread(input, ask) }),

  'retire-preview': (input: OfRoot, ask: AskMain) =>
    retireUnsubmittedManualPreviews(RECORD_RULES.manualRecords, { ...input, ...mainThread(input, ask) }),

  'retire-resolved': (input: OfRoot, ask: AskMain) =>
    retireResolvedManualSubmissions(RECORD_RULES.manualRecords, { ...input, ...mainThread(input, ask) }),

  'execution-observation': (input: Observed & { readonly rootPath: string; readonly row: unknown }, ask: AskMain) =>
    readExecutionObservation(input.rootPath, input.row, mainThread(input, ask).guard),
}

export type JobName = keyof typeof FILE_JOBS
/**
 * The first parameter of an entry is what a caller has to post.
 */
export type JobInput<Name extends JobName> = Parameters<(typeof FILE_JOBS)[Name]>[0]
export type JobValue<Name extends JobName> = ReturnType<(typeof FILE_JOBS)[Name]>

/**
 * The input is typed loosely here, because its real shape depends on the operation.
 */
export interface JobMessage {
  readonly id: number
  readonly operation: JobName
  readonly input: Observed
}

export type JobResult = { readonly type: 'result'; readonly id: number } & (
  | { readonly ok: true; readonly value: unknown }
  | { readonly ok: false; readonly error: CarriedFailure }
)

/**
 * Failures of the job come back as a result with `ok: false` instead of being thrown, so the
 * worker thread survives a failed job and can take the next one.
 */
export function performJob({ id, operation, input }: JobMessage, ask: AskMain): JobResult {
  try {
    if (!Number.isSafeInteger(id) || !isRecord(input)) throw codedError('GENERATION_FILE_JOB_INVALID')
    // `hasOwn` keeps inherited names such as 'constructor' from being taken for an operation.
    if (!Object.hasOwn(FILE_JOBS, operation)) throw codedError('GENERATION_FILE_OPERATION_INVALID')
    return { type: 'result', id, ok: true, value: FILE_JOBS[operation](input as never, ask) }
  } catch (error) {
    return { type: 'result', id, ok: false, error: carryFailure(error) }
  }
}
