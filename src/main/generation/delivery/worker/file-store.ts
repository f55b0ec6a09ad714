/*
 * Turns calls on the staging and journal operations into jobs, so that callers await what the
 * worker does by blocking. Each wrapper splits what it is given into two parts: plain data that
 * can be posted, and callbacks that stay on the main thread and are asked for by name. An observed
 * place is first reduced to its locator, and the worker then attaches fresh evidence to the guard
 * questions of that job. Results and failures come back through the promise of `jobs.run`.
 */
import { joinInPieces } from '#main/platform/files/large-bytes.ts'
import type {
  ManualSubmissionStore,
  Retirement,
  SubmissionAccess,
  SubmissionStoreNeeds,
} from '../journal/manual-submissions.ts'
import type { ResultStaging } from '../staging/staged-files.ts'
import { projectRoot, readStorageIdentity, type StagingRequest } from '#main/storage/grants/work/staging-paths.ts'
import type { GenerationFileJobs } from './file-jobs.ts'
import type { StagingMethods } from './job-table.ts'
import { locator, type ObservedPlace } from './observation-scope.ts'

// The blocking operations of staging and of the journal, under their own names, as jobs of the file worker.

type Jobs = Pick<GenerationFileJobs, 'run'>
/**
 * Drops the leading request, which `stagingCalls` supplies itself. A method whose first parameter
 * is something else gets `never` and cannot be called this way.
 */
type AfterRequest<Method extends keyof StagingMethods> =
  Parameters<StagingMethods[Method]> extends [StagingRequest, ...infer Rest] ? Rest : never

export type StagingCall = <Method extends keyof StagingMethods>(
  method: Method,
  ...args: AfterRequest<Method>
) => Promise<ReturnType<StagingMethods[Method]>>

/**
 * `transfer` lists buffers that the caller gives up: with a worker thread they are unusable here
 * once the job is posted.
 */
export interface StagingTerms {
  readonly observationContext?: ObservedPlace
  readonly guard?: () => unknown
  readonly transfer?: readonly ArrayBuffer[]
}

type Observing<Needs> = Needs & Pick<StagingTerms, 'observationContext'>

export type WorkerSubmissionStore = {
  readonly [Method in keyof ManualSubmissionStore]: (
    ...args: Parameters<ManualSubmissionStore[Method]>
  ) => Promise<ReturnType<ManualSubmissionStore[Method]>>
}

/**
 * Without a place the locator stays undefined, and the worker then asks its guards without
 * evidence.
 */
const observed = ({ observationContext }: Observing<object>) => ({
  observationContext: observationContext && locator(observationContext),
})

export function stagingCalls(jobs: Jobs, request: StagingRequest, terms: StagingTerms = {}): StagingCall {
  const { guard = () => true, transfer } = terms
  return async (method, ...rest) => {
    // An identity given by the request wins. Otherwise it is read here, before the job is queued,
    // so the job is tied to the root as it was at the time of the call.
    const expectedStorageIdentity = request.expectedStorageIdentity ?? readStorageIdentity(projectRoot(request))
    // The identity travels beside the arguments, and the worker merges it back into the first one.
    const args = [{ projectFolderPath: request.projectFolderPath }, ...rest]
    const input = { method, args, expectedStorageIdentity, ...observed(terms) }
    return (await jobs.run('staging', input, { guard, createId: () => crypto.randomUUID() }, transfer)) as never
  }
}

/** Needs no gate: a staged file has a name of its own, and nothing else knows of it yet. */
export function createResultStaging(jobs: Jobs): ResultStaging {
  return Object.freeze<ResultStaging>({
    async stageGeneratedImage(request, bytes, extension) {
      // Posting the bytes would copy them in one go; a copy of our own can be given away.
      const copy = await joinInPieces([bytes])
      // The view shares the buffer that is given away, so `copy` must not be used after this call.
      return stagingCalls(jobs, request, { transfer: [copy.buffer] })('stageGeneratedImage', copy, extension)
    },
    discardStagedImage: (request, name, size) => stagingCalls(jobs, request)('discardStagedImage', name, size),
  })
}

/** The caller holds the root's gate around each call. */
export function createGenerationFileStore(jobs: Jobs) {
  // Picks the postable fields. The access also holds a guard, and a function cannot be cloned into
  // another thread.
  const rootOf = (access: Observing<SubmissionAccess>) => ({ request: access.request, ...observed(access) })

  function createManualSubmissionStore(needs: Observing<SubmissionStoreNeeds>): WorkerSubmissionStore {
    const { target, guard, now = Date.now } = needs
    // No store lives on between calls: each one sends the method name with its arguments, and the
    // worker builds a store for that job. The `never` lets one helper fit the different result
    // types.
    const job =
      (method: keyof ManualSubmissionStore) =>
      (...args: unknown[]) =>
        jobs.run('journal', { ...rootOf(needs), target, method, args }, { guard, now }) as Promise<never>
    return Object.freeze({
      read: job('read'),
      capture: job('capture'),
      approve: job('approve'),
      append: job('append'),
      settleUnsubmitted: job('settleUnsubmitted'),
    })
  }

  return Object.freeze({
    createManualSubmissionStore,
    findManualSubmission: (access: Observing<SubmissionAccess> & { readonly generationAttemptId: string }) =>
      jobs.run('find', { ...rootOf(access), generationAttemptId: access.generationAttemptId }, { guard: access.guard }),
    listManualSubmissions: (access: Observing<SubmissionAccess>) =>
      jobs.run('list', rootOf(access), { guard: access.guard }),
    // The retirement itself serves as the callback table. Callbacks are looked up in it by name,
    // and its other fields are not posted from there.
    retireUnsubmittedManualPreviews: (retirement: Observing<Retirement>) =>
      jobs.run('retire-preview', rootOf(retirement), retirement),
    retireResolvedManualSubmissions: (retirement: Observing<Retirement>) =>
      jobs.run('retire-resolved', rootOf(retirement), retirement),
    readExecutionObservation: (
      rootPath: string,
      row: unknown,
      guard: (kind: string) => unknown,
      place?: ObservedPlace,
    ) => jobs.run('execution-observation', { rootPath, row, ...observed({ observationContext: place }) }, { guard }),
  })
}
