/*
 * Declares the data of a canvas, from the draft at the root down to the fields of each kind of
 * node. Nodes, edges and groups refer to one another by id, and a node's type decides which data
 * shape it carries. Generation nodes are assembled from smaller groups of fields, so that results,
 * captions and run state can be reused or subtracted as a whole. The status, policy and category
 * unions come from lists in the constants, so a new value is added there. The imports are types
 * only, which lets this module and the table types refer to each other without a cycle at run
 * time.
 */
import type {
  GROUP_CATEGORIES,
  NODE_TYPES,
  RESULT_POLICIES,
  RUN_OUTCOME_CODES,
  RUN_STAGES,
  RUN_STATUSES,
  VIDEO_REFERENCE_MODES,
} from './constants.ts'
import type { MediaKind } from '#shared/media/media-kinds.ts'
import type { ActionLogEntry, AssistantTaskLedger } from './assistant/types.ts'
import type { TableContentRecord, TableNodeData } from './table/types.ts'

// The stored form of a canvas. Every name here is part of the file format.

export type { TableCellRef, TableCellRefs, TableColumn, TableNodeData, TableRow } from './table/types.ts'

export interface Point {
  readonly x: number
  readonly y: number
}

export interface Size {
  readonly width: number
  readonly height: number
}

/**
 * Flat, so that a point and a size can be spread into one object, as is done for a new text or
 * table node.
 */
export interface Frame extends Point, Size {}

/**
 * The keys of NODE_TYPES are the names used in code, and the values are what a node stores as its
 * type. Go through NODE_TYPES to get from one to the other, as the two need not be equal.
 */
export type NodeKind = keyof typeof NODE_TYPES
export type DraftNodeType = (typeof NODE_TYPES)[NodeKind]
export type { MediaKind }
/** What a node shows: a material counts as its medium. */
export type ContentKind = MediaKind | 'text' | 'document' | 'table'
export type RunStatus = (typeof RUN_STATUSES)[number]
export type RunStage = (typeof RUN_STAGES)[number]
export type RunOutcomeCode = (typeof RUN_OUTCOME_CODES)[number]
export type ResultPolicy = (typeof RESULT_POLICIES)[number]
export type VideoReferenceMode = (typeof VIDEO_REFERENCE_MODES)[number]
export type GroupCategory = (typeof GROUP_CATEGORIES)[number]
export type AspectRatioAuthority = 'automatic' | 'explicit'
/**
 * Wider than MediaKind, so an asset has to be checked before it is used where a picture, video or
 * sound is required.
 */
export type AssetType = MediaKind | 'text' | 'document' | 'file'
export type ArtifactContentType = MediaKind | 'text' | 'mixed'
export type RunMode = 'manual' | 'human-review' | 'auto-relay'

/**
 * Only id, type, title and path are certain. Code that needs a size, a duration or a digest has to
 * cope with its absence.
 */
export interface MediaAsset {
  readonly id: string
  readonly type: AssetType
  readonly title: string
  readonly path: string
  readonly cloudUrl?: string
  readonly cloudMediaOriginJson?: string
  readonly contentSha256?: string
  readonly asyncTaskId?: string
  readonly candidateIndex?: number
  readonly mimeType?: string
  readonly parentTaskId?: string
  readonly generationAttemptId?: string
  readonly thumbnailPath?: string
  readonly url?: string
  readonly width?: number
  readonly height?: number
  /**
   * Milliseconds, whereas a derived frame counts in seconds: a clip of 2.5 seconds has 2500 here
   * and 2.5 in durationSeconds.
   */
  readonly durationMs?: number
  readonly semanticGroupId?: string
  readonly semanticRole?: string
  readonly sizeBytes?: number
}

export interface ArtifactVersion {
  readonly id: string
  readonly createdAt: number
  readonly roundIndex?: number
  readonly title: string
  readonly output: string
  readonly prompt?: string
  readonly assets?: readonly MediaAsset[]
  readonly modelTitle?: string
}

export interface Artifact {
  readonly id: string
  readonly kind: 'primary-output' | 'primary-node'
  readonly contentType: ArtifactContentType
  readonly output: string
  readonly prompt?: string
  readonly assets?: readonly MediaAsset[]
  readonly artifactNodeId?: string
  readonly sourcePrimaryNodeId?: string
  readonly sourceTitle: string
  readonly summary: string
  readonly title: string
}

/**
 * Describes a run that has ended: completedAt is required and the status is either completed or
 * partial. A run still in progress has no form here; its state is in the RunFields of the node.
 */
export interface ArtifactRun {
  readonly id: string
  readonly index: number
  readonly title: string
  readonly trigger: 'primary-node' | 'primary-workflow'
  readonly runMode: RunMode
  readonly startedAt: number
  readonly completedAt: number
  readonly status: 'completed' | 'partial'
  readonly artifacts: readonly Artifact[]
}

/**
 * Narrower than MediaAsset: text, document and file types are excluded, and so are the cloud and
 * task fields. Turning an asset into a resource therefore means checking its type and choosing the
 * fields to carry over.
 */
export interface MediaResourceAsset {
  readonly id: string
  readonly type: MediaKind
  readonly path: string
  readonly title: string
  readonly mimeType?: string
  readonly thumbnailPath?: string
  readonly width?: number
  readonly height?: number
  readonly durationMs?: number
  readonly sizeBytes?: number
}

export interface MediaResource {
  readonly id: string
  /**
   * A plain id. The type does not promise that the node is still on the canvas, so a lookup can
   * come back empty.
   */
  readonly sourceNodeId: string
  readonly asset: MediaResourceAsset
  readonly source: 'generated' | 'imported'
  readonly createdAt?: number
  readonly prompt?: string
  readonly modelTitle?: string
}

/**
 * The same shape is held at both ends: by the text node as transcriptionSource and by the audio
 * node as transcriptionResult. That allows the two to be matched field by field.
 */
export interface DerivedTranscriptIdentity {
  /**
   * A literal tag that goes with exactly this shape. Changing the fields calls for a new tag, or
   * stored values of the two shapes could not be told apart.
   */
  readonly schema: 'canvas-derived-transcript-v1'
  readonly sourceNodeId: string
  readonly nodeId: string
  readonly edgeId: string
  readonly generationAttemptId: string
  readonly taskId: string
}

export type FrameKind = 'first' | 'last'

/**
 * Kept on a material node as frameSource.
 */
export interface DerivedFrameIdentity {
  readonly schema: 'canvas-derived-video-frame-v1'
  readonly operationId: string
  readonly sourceNodeId: string
  /**
   * Identifies the video by content as well as by node, since the node with that id may come to
   * hold another file.
   */
  readonly sourceSha256: string
  readonly nodeId: string
  readonly edgeId: string
  /**
   * First or last frame, not a media or node kind as in the data types below.
   */
  readonly kind: FrameKind
  readonly capturedAtSeconds: number
  readonly durationSeconds: number
}

/**
 * Kept on a material node as extensionSource. Image and document are each given as a path with a
 * digest, so a file can be compared with the one that was recorded.
 */
export interface ImageEditSource {
  readonly resultId: string
  readonly extensionId: string
  readonly extensionVersion: string
  readonly documentVersion: number
  /** Null only for a blank design. */
  readonly sourceNodeId: string | null
  readonly baseImagePath: string
  readonly baseImageSha256: string
  readonly documentPath: string
  readonly documentSha256: string
  /**
   * This path and its digest are optional separately, so the type allows one without the other;
   * check both before using them.
   */
  readonly documentBinaryPath?: string
  readonly documentBinarySha256?: string
}

/**
 * Each field is required, so a result that lacks one of them has no identity at all instead of a
 * partial one. The identity as a whole is optional in GenerationResultFields.
 */
export interface GenerationResultIdentity {
  readonly schema: 'canvas-generation-result-identity-v2'
  readonly planDigest: string
  readonly outcomeDigest: string
  readonly executionRequestId: string
  readonly generationAttemptId: string
  readonly taskId: string
  readonly inputSignature: string
}

/**
 * One flat shape for the three states. The type does not tie error to 'failed' or summary to
 * 'ready', so read the status first and still allow for a missing text.
 */
export interface VisualSummary {
  readonly color?: string
  readonly composition?: string
  readonly error?: string
  readonly lighting?: string
  readonly model?: string
  readonly motion?: string
  readonly scene?: string
  readonly sourceAssetIds: readonly string[]
  readonly status: 'pending' | 'failed' | 'ready'
  readonly style?: string
  /**
   * Required even while the status is pending, as is sourceAssetIds; use an empty list when there
   * is nothing yet.
   */
  readonly subjects: readonly string[]
  readonly summary?: string
  readonly updatedAt?: number
}

export interface ReferenceAnnotation {
  readonly name?: string
  readonly note?: string
}

export interface AppliedGenerationPreset {
  readonly appliedAt: number
  readonly filledVariables: Readonly<Record<string, string>>
  readonly label: string
  readonly layoutSummary: string
  /**
   * Can be non-empty: a preset may be recorded as applied while some of its variables are still
   * without a value.
   */
  readonly missingVariables: readonly string[]
  readonly presetId: string
  readonly promptSummary: string
}

/**
 * Shared by text nodes and tables. The table module keeps its own run-time list of these names,
 * which has to change together with this type.
 */
export type TextAlign = 'left' | 'center' | 'right'
/**
 * Has the same names as the table text sizes but is a separate type, so a size added to one does
 * not appear in the other.
 */
export type TextFontSize = 'small' | 'medium' | 'large' | 'extra-large'
export type TextLineSpacing = 'compact' | 'normal' | 'relaxed'

/**
 * A layout is complete or absent: there is no partial form, so a reader either has all the
 * settings or falls back on its defaults.
 */
export interface TextLayout {
  readonly fontSize: TextFontSize
  readonly lineSpacing: TextLineSpacing
  readonly textAlign: TextAlign
  readonly version: 1
}

/** A stored value that could not be read, kept as JSON text so that saving does not destroy it. */
export interface RecoveryRecord {
  /**
   * The text holds the value itself without a wrapper. A recovered text and table mode, for
   * example, parses to an object with inactive at the top, and normalising can then turn it back
   * into the proper field.
   */
  readonly rawJson: string
}

/**
 * Both fields are optional on their own, so the type does not rule out a readable layout next to a
 * recovery record.
 */
export interface TextLayoutFields {
  readonly textLayout?: TextLayout
  readonly textLayoutRecovery?: RecoveryRecord
}

/**
 * The text side as kept while the table is shown. It has no title, because that stays with the
 * node, and it has its own frame, so each side keeps its position and size.
 */
export interface TextContentRecord extends TextLayoutFields {
  readonly frame: Frame
  readonly kind: 'text'
  readonly placeholder: string
  readonly text: string
}

export interface TextTableMode {
  /**
   * Only the hidden side is kept here; the visible one is the node's own data. The type does not
   * stop both from being of the same kind, so a switch has to compare the kind before it shows the
   * record.
   */
  readonly inactive: TextContentRecord | TableContentRecord
}

export interface TextTableModeFields {
  readonly textTableMode?: TextTableMode
  readonly textTableModeRecovery?: RecoveryRecord
}

/**
 * Optional here but required for tables, so code that handles all kinds has to allow for a missing
 * value.
 */
export interface Lockable {
  /** A locked node is never moved by the layout nor changed by the assistant. */
  readonly locked?: boolean
}

/**
 * The kind is that of the medium, not 'material'. An imported picture and an image generation node
 * both have the kind 'image', so use the type of the node, not data.kind, to tell them apart.
 */
export interface MaterialNodeData extends Lockable {
  readonly imageWidth?: number
  readonly imageHeight?: number
  readonly extensionSource?: ImageEditSource
  readonly frameSource?: DerivedFrameIdentity
  readonly displayName?: string
  readonly contentSha256?: string
  readonly durationMs?: number
  readonly fileName: string
  readonly filePath: string
  /**
   * Text, unlike sizeBytes of an asset, so it cannot be added up or compared as a number.
   */
  readonly fileSize: string
  readonly kind: MediaKind
  readonly mimeType: string
  /** Stored only for a material without a file; see `materialDisplayUrl`. */
  readonly objectUrl?: string
  readonly previewHeight: number
  readonly previewWidth: number
  readonly referenceAnnotation?: ReferenceAnnotation
  readonly sourceMissing?: boolean
  readonly thumbnailPath?: string
  readonly visualSummary?: VisualSummary
}

/**
 * Unlike a table, a text node may have no title, which matters when the title is passed on in a
 * switch to the other side.
 */
export interface TextNodeData extends Lockable, TextLayoutFields, TextTableModeFields {
  readonly transcriptionSource?: DerivedTranscriptIdentity
  readonly artifactVersions?: readonly ArtifactVersion[]
  readonly autoFocus?: boolean
  readonly kind: 'text'
  readonly placeholder: string
  readonly text: string
  readonly title?: string
}

export interface DocumentNodeData extends Lockable {
  readonly characterCount: number
  readonly extension: string
  readonly fileName: string
  readonly filePath: string
  readonly fileSize: string
  readonly importedAt: number
  readonly kind: 'document'
  readonly mimeType: string
  readonly preview: string
  readonly readable: boolean
  readonly text: string
  /**
   * Either true or absent, so a complete text is recognised by the missing field and false is not
   * a valid value.
   */
  readonly textTruncated?: true
}

/**
 * Grouped so that a pending video can hold a whole result of its own beside the one that the node
 * already shows.
 */
export interface GenerationResultFields {
  readonly generationResultIdentity?: GenerationResultIdentity
  readonly artifactOutput?: string
  readonly artifactOutputKind?: 'transcript'
  readonly artifactVersions?: readonly ArtifactVersion[]
  readonly generatedAsset?: MediaAsset
  /**
   * A list beside the single generatedAsset. The type does not keep the two in step, so code that
   * replaces one has to consider the other.
   */
  readonly generatedAssets?: readonly MediaAsset[]
}

/** What is shown with a result. */
export interface ResultCaption {
  readonly generatedAt?: number
  readonly runMessage?: string
  readonly runModelTitle?: string
  readonly routeLineId?: string
  readonly routeLineName?: string
}

/** A video that was received but has still to prove that it plays. */
export interface PendingGeneratedArtifact extends GenerationResultFields, ResultCaption {
  /**
   * Optional in the base but required here, as is generatedAt: without a received asset there is
   * nothing pending.
   */
  readonly generatedAsset: MediaAsset
  readonly generationResultPolicy?: ResultPolicy
  readonly generatedAt: number
  readonly token: string
}

/**
 * Run state lies flat on the node and each field is optional, so a node that has not run simply
 * lacks them. Starting or clearing a run means dealing with the fields one by one, since there is
 * no enclosing object to drop.
 */
export interface RunFields {
  /**
   * Present only for a run of the assistant; there is no value for a run by the user, which is
   * shown by absence.
   */
  readonly runOwner?: 'assistant'
  readonly runPlanDigest?: string
  readonly runExecutionRequestId?: string
  readonly runRequestedAt?: number
  readonly runResultPolicy?: ResultPolicy
  readonly runAsyncTaskId?: string
  readonly runExecutionKey?: string
  readonly runInputSignature?: string
  readonly runStatus?: RunStatus
  /** These three are stored for video and audio; an image has them only while its canvas is open. */
  readonly runProgress?: number
  readonly runStage?: RunStage
  readonly runStartedAt?: number
}

/**
 * Where a new field goes matters. Added to one of the four bases it is left out of ChoiceField by
 * itself; added here it counts as a user's choice unless AttendantField names it.
 */
export interface GenerationNodeFields extends Lockable, GenerationResultFields, ResultCaption, RunFields {
  readonly autoFocus?: boolean
  readonly displayName?: string
  readonly generationResultPolicy?: ResultPolicy
  readonly lineId?: string
  readonly modelId: string
  readonly prompt: string
  readonly referenceAnnotation?: ReferenceAnnotation
  /** Mention label to reference item id. */
  readonly referenceMentionHints?: Readonly<Record<string, string>>
  /** Reference item id to the text seeded into the prompt for it. */
  readonly referencePromptSeededText?: Readonly<Record<string, string>>
}

export interface PictureFields {
  readonly aspectRatio: string
  readonly aspectRatioAuthority?: AspectRatioAuthority
  /** The ratio that the references give while `aspectRatio` names none. */
  readonly adaptiveVisualAspectRatio?: string
  readonly visualSummary?: VisualSummary
}

/**
 * Plain optional numbers without ranges, so limits have to be enforced elsewhere. They are all
 * choices in the sense of ChoiceField.
 */
export interface ImageControlValues {
  readonly imageWeight?: number
  readonly stylize?: number
  readonly chaos?: number
  readonly raw?: boolean
  readonly seed?: number
  readonly weird?: number
}

export interface ImageNodeData extends GenerationNodeFields, PictureFields, ImageControlValues {
  readonly kind: 'image'
  readonly mjPromptOriginal?: string
  /**
   * Counts as a choice, whereas mjPromptOriginal above is listed in AttendantField and does not.
   */
  readonly mjActionJson?: string
  readonly imageCandidateSourceNodeId?: string
  readonly generationPreset?: AppliedGenerationPreset
  readonly resolution: string
  readonly specId: string
  /**
   * Declared for images alone and not in RunFields, which is why AttendantField has to name it
   * separately.
   */
  readonly runOutcomeCode?: RunOutcomeCode
}

export interface VideoNodeData extends GenerationNodeFields, PictureFields {
  readonly kind: 'video'
  readonly durationId: string
  readonly audioEnabled?: boolean
  readonly generateAudio: boolean
  /**
   * Stands beside the node's own result fields, so an earlier video can remain in place while the
   * new one is being proved.
   */
  readonly pendingGeneratedArtifact?: PendingGeneratedArtifact
  readonly qualityId: string
  readonly specId: string
  readonly videoInputMode?: string
  readonly videoReferenceMode?: VideoReferenceMode
}

export interface AudioNodeData extends GenerationNodeFields {
  readonly kind: 'audio'
  readonly transcriptionResult?: DerivedTranscriptIdentity
  readonly audioFormat?: string
  readonly audioLanguage?: string
  readonly audioVoice?: string
  readonly voiceDescription?: string
  /**
   * Optional here, while image and video nodes require it; shared code cannot count on a value.
   */
  readonly specId?: string
  readonly audioPitch?: number
  readonly audioSpeed?: number
  readonly audioVolume?: number
  readonly authorizedVoiceClone?: boolean
  readonly instrumental?: boolean
}

/**
 * The source of the unions and of the node types below. A kind added to NODE_TYPES needs an entry
 * here, or indexing by NodeKind no longer compiles.
 */
export interface NodeDataByKind {
  readonly material: MaterialNodeData
  readonly document: DocumentNodeData
  readonly text: TextNodeData
  readonly table: TableNodeData
  readonly image: ImageNodeData
  readonly video: VideoNodeData
  readonly audio: AudioNodeData
}

export type NodeData = NodeDataByKind[NodeKind]
/**
 * Selects by node kind, so materials are not included although their data has the same kind
 * values.
 */
export type GenerationNodeData = NodeDataByKind[MediaKind]

/** What a generation node holds besides the user's choices for its next run: what is past, shown or derived. */
type AttendantField =
  | keyof (Lockable & GenerationResultFields & ResultCaption & RunFields)
  | 'adaptiveVisualAspectRatio'
  | 'aspectRatioAuthority'
  | 'autoFocus'
  | 'displayName'
  | 'generationResultPolicy'
  | 'imageCandidateSourceNodeId'
  | 'mjPromptOriginal'
  | 'pendingGeneratedArtifact'
  | 'referenceAnnotation'
  | 'referenceMentionHints'
  | 'referencePromptSeededText'
  | 'runOutcomeCode'
  | 'transcriptionResult'
  | 'visualSummary'

/** A new field of a node's data counts as a choice: every list of choices then has to place it. */
export type ChoiceField<Kind extends MediaKind = MediaKind> = {
  /**
   * The exclusion is done for each kind and the results are then joined. Taking keyof of the
   * joined data instead would leave only the fields that all kinds share. For 'audio' it drops
   * runStatus and transcriptionResult but keeps audioVoice, prompt and kind.
   */
  [Each in Kind]: Exclude<keyof NodeDataByKind[Each], AttendantField>
}[Kind]

/** The draft node of one kind, or the union for several: `DraftNodeOf<'image' | 'video'>`. */
export type DraftNodeOf<Kind extends NodeKind> = {
  /**
   * Building one object per kind and then joining them keeps type and data paired. A single object
   * with two unions would accept an image type with the data of a text node.
   */
  [Each in Kind]: {
    readonly id: string
    readonly type: (typeof NODE_TYPES)[Each]
    readonly data: NodeDataByKind[Each]
    readonly position: Point
    readonly selected?: boolean
    /**
     * Only a size, as the position is held separately. It can be absent, so code that needs a
     * frame must have a fallback.
     */
    readonly style?: Size
  }
}[Kind]

export type CanvasDraftNode = DraftNodeOf<NodeKind>
export type GenerationDraftNode = DraftNodeOf<MediaKind>

export interface CanvasDraftEdge {
  readonly id: string
  readonly selected?: boolean
  /** A node, or a group that stands for its members. */
  readonly source: string
  /**
   * Required along with targetHandle, so an edge made from two node ids alone still has to be
   * given its handles.
   */
  readonly sourceHandle: string
  readonly target: string
  readonly targetHandle: string
  readonly type: 'tessary-v2-link'
}

export interface CanvasDraftGroup {
  readonly activeMemberId?: string
  /**
   * Stored as numbers that the type does not tie to the members. A new group gets them from
   * computeDraftGroupBounds, and a change of members does not alter them by itself.
   */
  readonly bounds: Frame
  readonly category?: GroupCategory
  readonly collapsed: boolean
  readonly createdAt?: number
  readonly id: string
  readonly locked: boolean
  /**
   * Ids and not nodes: the members stay in the node list of the draft and have to be looked up
   * there.
   */
  readonly nodeIds: readonly string[]
  readonly surfaceColorId?: string
  readonly title: string
  readonly updatedAt?: number
}

export interface DraftViewport extends Point {
  readonly scale: number
}

export interface ActiveEditor {
  /**
   * A free string and not a NodeKind, so the compiler will not notice a misspelt or outdated
   * value.
   */
  readonly kind: string
  readonly nodeId: string
}

/**
 * The root of a stored canvas. An empty editor or task ledger is written as null, while
 * mediaResources and updatedAt may be missing altogether, so the two cases need different checks.
 */
export interface CanvasDraft {
  readonly activeEditor: ActiveEditor | null
  readonly artifactRuns: readonly ArtifactRun[]
  readonly mediaResources?: readonly MediaResource[]
  readonly assistantActionLog: readonly ActionLogEntry[]
  readonly assistantTaskLedger: AssistantTaskLedger | null
  readonly edges: readonly CanvasDraftEdge[]
  readonly groups: readonly CanvasDraftGroup[]
  readonly nodes: readonly CanvasDraftNode[]
  readonly updatedAt?: number
  /**
   * The literal admits one version only; a draft with another number has to be converted before it
   * can have this type.
   */
  readonly version: 1
  readonly viewport: DraftViewport
}
