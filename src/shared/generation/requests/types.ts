import type {
  ArtifactVersion,
  ContentKind,
  ImageControlValues,
  MediaAsset,
  MediaKind,
  ResultPolicy,
} from '#shared/canvas/types.ts'
import type { ManualGenerationInput } from '../manual/manual-input.ts'
import type { ManualQuoteOffer } from '../manual/manual-quote.ts'
import type { NodeRunProgress } from './answers.ts'

// How a node and its neighbours are described when it is quoted or run.

/** The cloud choices of the node being run. */
export interface GenerationSettings extends ImageControlValues {
  readonly mjActionJson?: string
  readonly aspectRatio?: string
  /** Stands in for an `aspectRatio` of "source". */
  readonly sourceAspectRatio?: string
  readonly durationSeconds?: number
  readonly videoAudioMode?: 'audio' | 'silent'
  readonly videoInputMode?: string
  readonly audioFormat?: string
  readonly audioVoice?: string
  readonly audioPitch?: number
  readonly audioSpeed?: number
  readonly audioVolume?: number
  readonly authorizedVoiceClone?: boolean
  readonly audioLanguage?: string
  readonly voiceDescription?: string
  readonly lineId?: string
  readonly model?: string
  readonly modelTitle?: string
  /** The id of the pool item. */
  readonly modelItemId?: string
  readonly recoverTaskId?: string
  readonly runAsyncTaskId?: string
  /** The id of the spec. */
  readonly sizePreset?: string
  readonly taskType?: string
  /** Source node ids. */
  readonly referenceOrder?: readonly string[]
}

export interface ExecutionNode {
  readonly id: string
  readonly kind: ContentKind
  readonly agentId: string
  readonly skillId: string | null
  readonly modelMode: 'preset' | 'custom'
  readonly modelId: string
  readonly customModelProvider: string
  readonly customModelName: string
  readonly customModelEndpoint: string
  readonly nodeView: 'content'
  readonly contentRole: 'source' | 'generator'
  readonly title: string
  readonly status: 'done' | 'idle' | 'running'
  readonly x: number
  readonly y: number
  readonly prompt: string
  readonly input: string
  readonly output: string
  readonly note: string
  readonly assets?: readonly MediaAsset[]
  readonly referenceAnnotationAssetId?: string
  readonly referenceName?: string
  readonly referenceNote?: string
  readonly artifactVersions?: readonly ArtifactVersion[]
  readonly sourcePath?: string
  readonly generationSettings?: GenerationSettings
}

export interface ExecutionEdge {
  readonly id: string
  readonly from: string
  readonly to: string
}

export interface ExecutionGraph {
  readonly allNodes: readonly ExecutionNode[]
  readonly allEdges: readonly ExecutionEdge[]
}

export interface IncomingReference {
  readonly id: string
  readonly kind: MediaKind | 'text'
  readonly source: 'incoming'
  readonly sourceNodeId: string
  readonly title: string
  readonly text?: string
  readonly asset?: MediaAsset
  readonly issue?: 'missing-asset'
  readonly referenceName?: string
  readonly referenceNote?: string
}

export interface LabelledReference extends IncomingReference {
  /** Such as 图1 or 视频2; unique within one request. */
  readonly referenceLabel: string
  readonly sourceTitle: string
}

export interface ReferenceAsset extends MediaAsset {
  readonly referenceLabel?: string
  readonly referenceName?: string
  readonly referenceNote?: string
  readonly sourceNodeId?: string
}

export interface ExecutionIdentity {
  /** Fresh for every request. */
  readonly executionRequestId: string
  readonly generationAttemptId?: string
  /** The cloud task that a recovery expects. */
  readonly expectedTaskId?: string
}

export interface ExecutionIdentityInput {
  readonly generationAttemptId?: string
  readonly expectedTaskId?: string
  readonly inputSignature?: string
  readonly workflowScopeKey?: string
  readonly resultPolicy?: ResultPolicy
}

/** Ties a result to one node and one state of its input. */
export interface GenerationCommitBinding {
  readonly inputSignature: string
  readonly nodeId: string
  readonly nodeType: ContentKind
  readonly workflowScopeKey: string
  readonly resultPolicy?: ResultPolicy
}

export interface ManualGenerationPreview {
  readonly schema: 'manual-generation-preview-input-v1'
  readonly nodeData: ManualGenerationInput
  readonly inputSignature: string
  readonly workflowScopeKey: string
}

/** What the caller gives and the request passes on unchanged. */
export interface RunPassThrough {
  readonly projectFolderPath?: string
  readonly manualGenerationOffer?: ManualQuoteOffer
  readonly manualGenerationPreview?: ManualGenerationPreview
}

/** By a mention's label, the ids of the nodes that the user picked for it. */
export type MentionedSources = ReadonlyMap<string, readonly string[]>

export interface NodeRunInput extends ExecutionGraph, RunPassThrough {
  readonly node: ExecutionNode
  /** The prompt of the run. */
  readonly source: string
  readonly mentionedSources?: MentionedSources
  readonly runIndex: number
  readonly recoverOnly: boolean
  readonly executionIdentity: ExecutionIdentityInput
  /** Stays in the page: it never enters a request. */
  readonly onRuntimeTask?: (progress: NodeRunProgress) => void
}

export type RequestNode = Pick<
  ExecutionNode,
  | 'agentId'
  | 'customModelName'
  | 'id'
  | 'input'
  | 'kind'
  | 'assets'
  | 'generationSettings'
  | 'modelId'
  | 'modelMode'
  | 'note'
  | 'nodeView'
  | 'output'
  | 'prompt'
  | 'skillId'
  | 'title'
>

export interface NodeExecutionRequest extends RunPassThrough {
  readonly agentTitle: string
  readonly skillTitle: string
  readonly modelTitle: string
  readonly incomingNodeTitles: readonly string[]
  readonly node: RequestNode
  readonly referenceAssets: readonly ReferenceAsset[]
  readonly source: string
  readonly runIndex: number
  readonly recoverOnly?: true
  readonly executionIdentity: ExecutionIdentity
  readonly generationCommitBinding?: GenerationCommitBinding
}

export interface NodeQuoteRequest {
  readonly execution: NodeExecutionRequest
  readonly requestId: string
  /** Asks for the price to show, not for a binding quote. */
  readonly previewOnly?: true
}
