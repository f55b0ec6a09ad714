import type { MediaResource } from '#shared/canvas/types.ts'
import type { MjActionOrigin, MjActionReadback } from '#shared/models/midjourney/action-draft.ts'
import type {
  NodeExecutionResult,
  NodeQuoteAnswer,
  NodeRunProgressEvent,
  RunOutcomeFields,
} from '#shared/generation/requests/answers.ts'
import type { NodeExecutionRequest, NodeQuoteRequest } from '#shared/generation/requests/types.ts'
import { pushedEvent, request } from './channel.ts'

export type CommitStatus =
  | 'disk-committed'
  | 'duplicate'
  | 'stale'
  | 'busy'
  | 'identity-conflict'
  | 'target-missing'
  | 'recovery-required'
  | 'failed'
  | 'live-owner-required'

/** How the saving of a sealed result ended. */
export interface GenerationCommitReceipt extends Required<Pick<RunOutcomeFields, 'retryMode'>> {
  readonly status: CommitStatus
  readonly completedAt: number
  readonly generationAttemptId: string
  readonly nodeId: string
  readonly taskId: string
  readonly workflowScopeKey: string
  readonly outcomeDigest: string
  /** Of the saved canvas file that holds the result. */
  readonly resultingPrimaryDigest?: string
}

export interface RetainedResourcesRequest {
  readonly projectFolderPath: string
  /** A project's canvas is named by its file, a personal one by its id. */
  readonly workflowFileName?: string
  readonly canvasId?: string
}

/** A paid result that is safe on disk but not on the canvas. */
export interface RetainedGenerationResource extends MediaResource {
  readonly asset: MediaResource['asset'] & { readonly contentSha256?: string }
  readonly source: 'generated'
  readonly createdAt: number
}

export type RetainedResourcesAnswer =
  | {
      readonly ok: true
      readonly resources: readonly RetainedGenerationResource[]
      /** Retained files that are missing or changed. */
      readonly unavailableCount: number
      readonly truncated: boolean
    }
  | {
      readonly ok: false
      readonly errorCode: `GENERATION_RESOURCES_${'REQUEST_INVALID' | 'BUSY' | 'CONTEXT_CHANGED' | 'UNAVAILABLE'}`
    }

/** The follow-up actions that are open for one image. For an unavailable discovery the other members are null. */
export type MidjourneyActionsAnswer =
  | {
      readonly ok: true
      readonly discovery: NonNullable<MjActionReadback['discovery']> & { readonly reasonCode: string | null }
      readonly origin: MjActionOrigin | null
      readonly sourceSnapshotDigest: string | null
      readonly modelItemId: string | null
      readonly modelTitle: string | null
    }
  | { readonly ok: false; readonly errorCode: string; readonly error: string }

export type PresentationReceipt = { readonly ok: true } | { readonly ok: false; readonly errorCode: string }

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
  reportGenerationPresentation: request<[presentationToken: string, report: object], PresentationReceipt>(
    'desktop:report-generation-presentation',
  ),
  readMidjourneyActions: request<[{ readonly nodeId: string; readonly assetId: string }], MidjourneyActionsAnswer>(
    'desktop:read-midjourney-actions',
    { grant: 'rootGrantId' },
  ),
  listRetainedResources: request<[RetainedResourcesRequest], RetainedResourcesAnswer>(
    'desktop:list-retained-generation-resources',
    { grant: 'rootGrantId' },
  ),
  onRetainedResourcesChanged: pushedEvent<undefined>('desktop:generation-resources-changed'),
})
