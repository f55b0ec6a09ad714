import type { MediaKind } from '#shared/canvas/types.ts'
import type { GenerationEditorProjection } from '#shared/assistant/formats/generation-editor.ts'
import type { CanvasAttentionTarget } from '#shared/assistant/formats/canvas-attention.ts'
import type { ActivityReference } from '#shared/assistant/presentation/activity-references.ts'
import type { MainActivity, MediaPreparation } from '#shared/assistant/presentation/main-activities.ts'
import type { PublicNote } from '#shared/assistant/presentation/public-progress.ts'
import type { UserThought } from '#shared/assistant/presentation/user-thoughts.ts'
import type { AnswerPresentation } from './answer-presentation.ts'

/** One medium that a run may show to its model, as the user knows it. */
export interface MediaPresentationSource {
  readonly sourceId: string
  readonly type: MediaKind
  readonly label: string
  /** Empty when the medium belongs to no node. */
  readonly nodeId: string
  /** The turn after which it arrived; absent for the message that began the run. */
  readonly afterLocalTurnId?: string
  readonly userInteractionRevision?: number
}

/** How far the media of the message are that began a run. */
export interface MessageMediaPresentation {
  readonly preparations: readonly MediaPreparation[]
  readonly activity: MainActivity | null
}

/** What the page shows of a run beside its items. */
export interface MainPresentation {
  readonly activities: readonly MainActivity[]
  readonly answer: AnswerPresentation
  readonly userThoughts: readonly UserThought[]
  readonly references: readonly ActivityReference[]
  readonly mediaPreparations: readonly MediaPreparation[]
  readonly publicProgress?: readonly PublicNote[]
  readonly attention: readonly CanvasAttentionTarget[]
  readonly generationEditor?: GenerationEditorProjection
}
