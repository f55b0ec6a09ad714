import type { MediaKind, ResultPolicy } from '#shared/canvas/types.ts'
import type { GeneratedAsset } from '#shared/generation/requests/answers.ts'
import type { GenerationLeaseContext } from '#main/storage/grants/types.ts'

/** A generated file as nodes and the journal keep it. */
export type GeneratedAssetRecord = Omit<GeneratedAsset, 'stagingFileName' | 'parentAssetId'>

export const GENERATED_ASSET_KEYS = [
  'id',
  'type',
  'title',
  'path',
  'url',
  'cloudUrl',
  'mimeType',
  'sizeBytes',
  'contentSha256',
  'width',
  'height',
  'durationMs',
  'thumbnailPath',
  'parentTaskId',
  'asyncTaskId',
  'candidateIndex',
  'semanticGroupId',
  'semanticRole',
  'aspectRatioCorrected',
  'generationAttemptId',
  'cloudMediaOriginJson',
] as const satisfies readonly (keyof GeneratedAssetRecord)[]

/** Ties one run to one node and one state of its input. */
export interface GenerationResultBinding {
  readonly generationAttemptId: string
  readonly inputSignature: string
  readonly nodeId: string
  readonly nodeType: MediaKind
  readonly resultPolicy?: ResultPolicy
  readonly taskId?: string
  readonly workflowId: string
  readonly workflowScopeKey: string
}

/** One verified generated file. */
export interface MaterializedAssetRecord {
  readonly asset: GeneratedAsset
  readonly contentSha256: string
  readonly generationAttemptId: string
  readonly inputSignature: string
  readonly materializedAssetReceiptId: string
  readonly mediaType: MediaKind
  readonly nodeId: string
  readonly nodeType: MediaKind
  readonly sizeBytes: number
  readonly taskId: string
  readonly workflowScopeKey: string
}

export interface SucceededOutcome {
  readonly assets: readonly MaterializedAssetRecord[]
  readonly completedAt: number
  readonly modelTitle: string
  readonly output: string
  readonly status: 'succeeded'
  readonly taskId: string
}

export interface FailedOutcome {
  readonly completedAt: number
  readonly errorCode: string
  readonly status: 'failed'
  readonly taskId: string
}

export type NormalizedGenerationOutcome = SucceededOutcome | FailedOutcome

export interface RecoveryLease extends GenerationLeaseContext {
  readonly commitLeaseId: string
}

/** What the journal keeps of a result, so that another process can finish it. */
export interface SealedGenerationOutcome {
  readonly lease: RecoveryLease
  readonly normalizedOutcome: SucceededOutcome
  readonly outcomeDigest: string
}

/** A saved canvas file; whoever looks into it takes nothing for granted. */
export interface SavedCanvasRead {
  readonly payload: unknown
  readonly digest: string
}
