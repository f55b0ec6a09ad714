/*
 * Declares the ports through which selection and execution reach the stored rows of generations,
 * reference uploads and voice consents. Rows are read by tool source, while the state port for
 * references and the offer of a consent take the whole plan. There are only types here.
 */
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { StatePort } from '#main/generation/runs/v2/run/run-context.ts'
import type { PreparationPort } from '#main/generation/runs/v2/input/reference-uploads.ts'
import type { ReferenceManifest } from '#main/generation/records/references/reference-manifest.ts'
import type { ErrorReply } from '#shared/models/protocols/run-v2/error-replies.ts'
import type { ModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import type { UserDecision } from '../../records/confirmations/types.ts'
import type { MainGenerationPlan } from '../../records/generation/plan.ts'
import type { CatalogModel, GenerationRunIntentV2, SubmissionRow } from '../../records/generation/run-v2.ts'
import type { ReferencePreparationRow, VoiceConsentRow } from '../../records/generation/types.ts'

/** The durable rows of one run's generations under the second protocol. No port retries a lost race. */
export interface GenerationJournalPort {
  /**
   * Null means that no request was captured for this source. Execution fails on it, whereas
   * selection takes it as the start of a new request.
   */
  readonly read: (source: ToolSource) => Promise<SubmissionRow | null>
  readonly capture: (intent: GenerationRunIntentV2) => Promise<SubmissionRow>
  /**
   * Marks the row before its request is stopped, so that after a restart the mark shows that the
   * fencing has yet to be finished.
   */
  readonly beginReprepare: (source: ToolSource, error: ErrorReply) => Promise<SubmissionRow>
  readonly statePort: (source: ToolSource) => StatePort
}

export interface ReferenceJournalPort {
  readonly read: (source: ToolSource) => Promise<ReferencePreparationRow | undefined>
  readonly statePort: (plan: MainGenerationPlan) => PreparationPort
}

export interface VoiceConsentPort {
  readonly read: (source: ToolSource) => Promise<VoiceConsentRow | null>
  /**
   * Returns the row with its decision if there is one, so callers look at the result instead of
   * assuming that the question is still open.
   */
  readonly offer: (
    plan: MainGenerationPlan,
    modelBinding: ModelBinding,
    catalogModel: CatalogModel,
    manifest: ReferenceManifest,
  ) => Promise<VoiceConsentRow>
  readonly decide: (
    source: ToolSource,
    consentId: string,
    decision: UserDecision,
    accountDigest: string,
  ) => Promise<VoiceConsentRow>
}
