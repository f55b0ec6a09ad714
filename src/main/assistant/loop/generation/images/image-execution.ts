/*
 * Runs picture tasks by handing the shared executor from older-runs a set of picture-specific
 * settings and hooks. For each plan, open cleans the binding, builds the contract for the protocol
 * named in the prepared body, and returns a run whose operation, transport and handles all belong
 * to that one plan. Only the selection is held back from the needs passed on, since its transport
 * is used here.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import { asRecord } from '#shared/kit/values.ts'
import { createImageContract } from '#shared/models/protocols/image-run/contract.ts'
import { fail } from '#shared/models/protocols/image-run/core.ts'
import { createImageResultContract } from '#main/generation/runs/older/image-results.ts'
import { cancelIdOf, cleanImageBinding } from '#main/assistant/records/generation/images/run-binding.ts'
import { NO_TRANSPORT } from '#main/assistant/records/generation/images/transport.ts'
import { createOlderExecution, type OlderExecutionNeeds, type OlderRun } from '../older-runs/run-execution.ts'
import { createRunOperation } from '../older-runs/run-operation.ts'
import type { ImageSelection } from './image-selection.ts'
import { imageWatchPolicy } from './watch-policy.ts'

const STOP_LIMIT_MS = 750

export interface ImageExecutionNeeds extends OlderExecutionNeeds {
  readonly selection: Pick<ImageSelection, 'transport'>
}

export type ImageExecution = ReturnType<typeof createHarnessImageExecution>

/** The pictures of tasks whose protocol has runs for pictures alone. */
export function createHarnessImageExecution({ selection, ...needs }: ImageExecutionNeeds) {
  const { runtimeStore, clock } = needs
  const { runStore } = runtimeStore

  return createOlderExecution(
    {
      codePrefix: 'IMAGE_RUN_',
      stopLimitMs: STOP_LIMIT_MS,
      expiredCodes: ['IMAGE_RESULT_EXPIRED', 'IMAGE_RUN_EXPIRED', 'IMAGE_RUN_NOT_FOUND'],
      unconfirmedCode: 'CLIENT_IMAGE_RESULT_UNCONFIRMED',
      findsUnsent: true,
      fail,

      open(plan) {
        const binding = cleanImageBinding(plan)
        const { accountDigest, prepared, quote } = binding
        const contract = createImageContract(prepared.body.protocol)
        // An operation without an imageTransport field reads as NO_TRANSPORT instead of undefined;
        // the default does not cover null.
        const stateOf = ({ imageTransport = NO_TRANSPORT }) => imageTransport
        return {
          plan,
          accountDigest,
          prepared,
          quote,
          // The clock is read at each call, so the policy is judged at the moment of watching, not
          // when the run was opened.
          watchFrom: (createdAt: string) => imageWatchPolicy(prepared.selection.capability, createdAt, clock()),
          clientCancelId: cancelIdOf(plan),
          operation: createRunOperation({ runStore, plan, clock, type: 'image', stateOf, fail }),
          http: selection.transport(binding),
          taskHandle: contract.taskHandle,
          stableResult: createImageResultContract(contract).stableResult,
          // Building a transport checks the owner first, so this throws once the binding's account
          // or application is no longer the connected one.
          assertAccount: () => selection.transport(binding),
        } as unknown as OlderRun
      },
      download: (readers, asset, options) => readers.downloadImageAsset(asset as never, options),

      assetFields({ executionIdentity }, asset) {
        const { generationAttemptId } = executionIdentity
        const { width, height } = asRecord(asset)
        // The id depends only on the attempt and the asset's own id: the same asset saved again
        // keeps its media id, while another attempt gets a different one.
        const id = `media-${digest('main-image-run-asset-v1', { generationAttemptId, assetId: asset.id })}`
        return { id, type: 'image', width: Number(width), height: Number(height) }
      },
    },
    needs,
  )
}
