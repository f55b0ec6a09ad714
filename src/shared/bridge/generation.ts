import type { NodeExecutionResult, NodeQuoteAnswer, NodeRunProgressEvent, RunOutcomeFields } from '../generation/requests/answers.ts'
import type { NodeExecutionRequest, NodeQuoteRequest } from '../generation/requests/types.ts'
import { pushedEvent, request } from './channel.ts'

/** How the saving of a sealed result ended. */
export interface GenerationCommitReceipt extends Pick<RunOutcomeFields, 'retryMode'> {
  readonly status: string
}

export const GENERATION_CHANNELS = Object.freeze({
  /** The grant travels beside `execution`, not inside it. */
  quoteNodeExecution: request<[NodeQuoteRequest], NodeQuoteAnswer>('desktop:quote-node-execution', {
    grant: 'rootGrantId',
  }),
  runNodeExecution: request<[NodeExecutionRequest], NodeExecutionResult>('desktop:run-node-execution', {
    grant: 'rootGrantId',
  }),
  onNodeExecutionProgress: pushedEvent<NodeRunProgressEvent>('desktop:node-execution-progress'),
  commitGenerationResult: request<[commitToken: string], GenerationCommitReceipt>('desktop:commit-generation-result'),
  releaseGenerationResult: request<[commitToken: string], { readonly revoked: true }>(
    'desktop:release-generation-result',
  ),
})
