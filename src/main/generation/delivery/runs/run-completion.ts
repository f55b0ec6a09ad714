/*
 * Takes an executor's success through its last stretch: the result is checked against the run, its
 * files are promoted under the lease, and the outcome is sealed. The answer to the page is then
 * built from that same outcome, not from what the executor returned, so that both tell the same.
 * The order is binding: the task is bound before files are promoted, records are bound after it,
 * and sealing comes last. A failure of the file or sealing steps is classed by the phase it
 * happened in.
 */
import { errorMessage } from '#shared/kit/errors.ts'
import type { NodeExecutionSuccess } from '#shared/generation/requests/answers.ts'
import { asRecord, asText, trimmedText } from '#shared/kit/values.ts'
import type { Sender } from '#main/storage/grants/types.ts'
import type { GenerationResultCommitBroker } from '../broker/commit-broker.ts'
import type { GenerationCommitLease } from '../broker/types.ts'
import { extensionFromMimeType } from '#main/media/types/file-extension.ts'
import { pick } from '../../records/results/plain-data.ts'
import { bindInlineResult, isMediaResult } from '../../records/results/result-policy.ts'
import { identityFailure, operationalFailure } from '../results/runtime-failure.ts'
import { outcomeRecordOf, succeededResult } from '../../records/results/sealed-outcome.ts'
import {
  GENERATED_ASSET_KEYS,
  type MaterializedAssetRecord,
  type SucceededOutcome,
} from '../../records/results/types.ts'
import type { Materialization, MaterializeInput } from '../worker/job-table.ts'
import { locator } from '../worker/observation-scope.ts'
import { hasFailureFacts } from './public-failures.ts'
import { type LeasedRun, withTokens } from './run-preparation.ts'

// From staged files to a sealed outcome with its commit token.

export interface CompletionNeeds {
  readonly broker: Pick<
    GenerationResultCommitBroker,
    'bindTask' | 'bindMaterializedAssets' | 'sealOutcome' | 'withFileLease'
  >
  /** Verifies and promotes. The gate is held; `guard` fails once the lease has ended. */
  readonly materializeAssets: (
    lease: GenerationCommitLease,
    input: MaterializeInput,
    guard: () => void,
  ) => Promise<Materialization>
  /**
   * Gives the `completedAt` of the sealed outcome; `Date.now` unless replaced.
   */
  readonly now?: () => number
}

function assertOwnResult({ executionIdentity, binding }: LeasedRun, result: NodeExecutionSuccess): string {
  const taskId = trimmedText(result.taskId)
  const answered = result.executionIdentity?.executionRequestId
  // A result without an identity is let through, but one that names a request must name this one.
  // If the run has no usable identity itself, any named request fails.
  if (answered && answered !== executionIdentity?.executionRequestId) {
    throw identityFailure('result answers another request.', 'request')
  }
  // A binding without a task accepts whichever task the result names, as the text is then compared
  // with itself. A binding for task t1 refuses t2, and a result without a task id is refused in
  // both cases.
  if (!taskId || taskId !== (binding.taskId ?? taskId)) throw identityFailure('result names another task.', 'task')
  return taskId
}

function materializeInput(
  lease: GenerationCommitLease,
  { binding }: LeasedRun,
  result: NodeExecutionSuccess,
): MaterializeInput {
  const { assets = [] } = result
  const { fileName: workflowFileName, workflowId } = lease.workflowIdentity
  // Identity, policy and paths come from the lease; the result supplies just the assets, the model
  // and the type of the first asset. An executor's answer thus cannot redirect where files are
  // saved.
  const run = pick(lease, ['commitLeaseId', 'generationAttemptId', 'nodeId', 'nodeType', 'resultPolicy', 'taskId'])
  return {
    assets,
    binding,
    expectedStorageIdentity: lease.storageIdentity,
    identity: { ...run, workflowFileName, workflowId },
    mediaResult: isMediaResult(lease),
    observationContext: locator(lease),
    promotionOptions: {
      resultPolicy: lease.resultPolicy,
      model: trimmedText(result.model) || undefined,
      extension: extensionFromMimeType(assets[0]?.mimeType, 'image'),
    },
    rootPath: lease.rootPath,
    taskId: lease.taskId,
  }
}

/** A sealed asset names its promoted file, and has no member that the journal would refuse. */
function promotedRecords({ verified, finalPaths }: Materialization): MaterializedAssetRecord[] {
  // Files and records are paired by position alone, so `finalPaths` must have the order and length
  // of `verified`. `asset` stands after the spread in order to replace the staged one.
  return verified.map((record, ordinal) => ({
    ...record,
    asset: { ...pick(record.asset, GENERATED_ASSET_KEYS), path: finalPaths[ordinal]! },
  }))
}

/**
 * Errors that carry facts keep them. Others are split by the phase noted on the error: `verify`
 * gives ASSET_MATERIALIZATION_FAILED, and anything else, a failed `bindTask` too, gives
 * ASSET_STAGING_FAILED. `publicFailure` picks its sentence by these reasons.
 */
function asFileFailure(error: unknown): never {
  if (hasFailureFacts(error)) throw error
  const wasVerifying = asRecord(error).generationFilePhase === 'verify'
  throw operationalFailure(errorMessage(error), wasVerifying ? 'ASSET_MATERIALIZATION_FAILED' : 'ASSET_STAGING_FAILED')
}

export async function completeRun(
  { broker, materializeAssets, now = Date.now }: CompletionNeeds,
  sender: Sender,
  run: LeasedRun,
  answered: NodeExecutionSuccess,
): Promise<NodeExecutionSuccess> {
  const { commitLeaseId } = run.lease
  // Comes before the check, so that the task id which is checked is also the one that gets bound
  // and sealed.
  const result = bindInlineResult(answered, run.binding)
  const taskId = assertOwnResult(run, result)
  // Under one hold of the gate, so that no check of the lease's authority meets a half-written save.
  const assets = await broker
    .withFileLease(sender, commitLeaseId, async (lease, guard) => {
      await broker.bindTask(sender, commitLeaseId, taskId)
      // Records are bound only once promotion has succeeded, so a failure here leaves none that
      // names a final path.
      const records = promotedRecords(await materializeAssets(lease, materializeInput(lease, run, result), guard))
      await broker.bindMaterializedAssets(sender, commitLeaseId, records)
      return records
    })
    .catch(asFileFailure)

  const texts = { modelTitle: trimmedText(result.model), output: asText(result.output) }
  const outcome: SucceededOutcome = { assets, completedAt: now(), ...texts, status: 'succeeded', taskId }
  // Runs after the file lease has been given back, and needs the records bound above. A failure
  // here still fails the run, although the files are already in place.
  const tokens = await broker
    .sealOutcome(sender, commitLeaseId, outcomeRecordOf(run.binding, outcome))
    .catch(asFileFailure)
  // The sealed outcome has no route members, so they are taken from the result. They are spread
  // first, and the sealed values win any clash.
  const route = pick(result, ['routeLineId', 'routeLineName'])
  return withTokens({ ...route, ...succeededResult(run.binding, outcome, run.executionIdentity) }, tokens)
}
