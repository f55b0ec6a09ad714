/*
 * Runs clips by choosing between two executors, one built here on the shared older-runs executor
 * and one passed in as runV2. The choice is made from the plan's source on each call, so running
 * and recovering the same plan reach the same executor. For the first protocol, open cleans the
 * binding and returns a run whose journal operation and transport belong to that plan, while the
 * other hooks check, download and describe the results.
 */
import { asRecord, withoutAbsent } from '#shared/kit/values.ts'
import { fail, utc } from '#shared/models/protocols/run-v1/core.ts'
import { taskHandle } from '#shared/models/protocols/run-v1/replies.ts'
import { stableResult } from '#main/generation/runs/older/media-results.ts'
import { checkGroup } from '#main/media/decoding/downloads/media-download.ts'
import { assetId } from '#main/assistant/records/generation/media/materialized.ts'
import { cancelIdOf, cleanMediaRunBinding } from '#main/assistant/records/generation/media/run-binding.ts'
import { initial } from '#main/assistant/records/generation/media/transport.ts'
import type { MainGenerationPlan } from '#main/assistant/records/generation/plan.ts'
import { usesV2 } from '#main/assistant/records/generation/plan-identity.ts'
import type { GenerationOperation } from '#main/assistant/records/generation/types.ts'
import { createOlderExecution, type OlderExecutionNeeds, type OlderRun } from '../older-runs/run-execution.ts'
import { createRunOperation } from '../older-runs/run-operation.ts'
import { watchPolicy } from '../older-runs/watch-policy.ts'
import type { RunV2Execution } from '../run-v2-execution.ts'
import type { MediaSelection } from './media-selection.ts'

const STOP_LIMIT_MS = 1_000

export interface MediaExecutionNeeds extends OlderExecutionNeeds {
  readonly selection: Pick<MediaSelection, 'transport'>
  readonly runV2: RunV2Execution
}

/** Clips of both protocols; which one is for the task's version to say. */
export function createHarnessMediaRunExecution({ selection, runV2, ...needs }: MediaExecutionNeeds): RunV2Execution {
  const { runtimeStore, clock } = needs
  const { runStore } = runtimeStore

  const first = createOlderExecution(
    {
      codePrefix: 'GENERATION_RUN_',
      stopLimitMs: STOP_LIMIT_MS,
      expiredCodes: ['GENERATION_RESULT_EXPIRED', 'GENERATION_RUN_EXPIRED', 'GENERATION_RUN_NOT_FOUND'],
      claimsDownloads: true,
      fail,
      checkGroup: (result) => checkGroup(result as never),

      open(plan) {
        const binding = cleanMediaRunBinding(plan)
        const { accountDigest, prepared, quote } = binding
        const { limits } = prepared.selection.capability
        // An operation that has no media transport yet, whether null or undefined, starts from the
        // initial state, so the run operation need not handle a missing one.
        const stateOf = ({ mediaTransport }: GenerationOperation) => (mediaTransport ?? initial) as typeof initial
        return {
          plan,
          accountDigest,
          prepared,
          quote,
          // The limits are fixed when the run is opened, but the clock is read at each call.
          watchFrom: (createdAt: string) => watchPolicy(limits, utc(createdAt), clock()),
          clientCancelId: cancelIdOf(plan),
          operation: createRunOperation({ runStore, plan, clock, type: 'media', stateOf, fail }),
          http: selection.transport(binding),
          taskHandle,
          stableResult,
          // Called for its check: building the transport looks up the binding's account connection
          // before it makes a client.
          assertAccount: () => selection.transport(binding),
        } as unknown as OlderRun
      },
      download: (readers, asset, options) => readers.downloadMediaAsset(asset as never, options),

      assetFields(plan, asset, ordinal) {
        const { kind: type, durationMs, width, height } = asRecord(asset)
        // Only a video carries width and height. For other kinds the two keys are left out
        // altogether, even if the service sent them.
        const size = type === 'video' ? { width, height } : {}
        // The ordinal goes into the id along with plan and asset, so an asset's position in the
        // result is part of its identity.
        return withoutAbsent({ id: assetId(plan, asset, ordinal), type, durationMs, ...size }) as never
      },
    },
    needs,
  )
  // Nothing about the choice is remembered between calls; it rests on the source alone, which is
  // stored with the plan and so still holds after a restart.
  const runnerOf = ({ source }: MainGenerationPlan) => (usesV2(source) ? runV2 : first)

  return Object.freeze<RunV2Execution>({
    run: (plan, ...given) => runnerOf(plan).run(plan, ...given),
    recoverIdentity: (plan, ...given) => runnerOf(plan).recoverIdentity(plan, ...given) as never,
    // Plans of the first protocol have no stored failure message to offer here and get undefined.
    readFailureMessage: async (plan) => (usesV2(plan.source) ? runV2.readFailureMessage(plan) : undefined),
  })
}
