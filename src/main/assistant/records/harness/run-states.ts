import type { MutationConfirmationState } from '../confirmations/types.ts'
import type { DraftsByDigest } from '../generation/stored-drafts.ts'
import type { MainGenerationState } from '../generation/types.ts'
import type { GoalInputs } from '../goals/types.ts'
import type { HarnessJournalSnapshot } from '../journal/types.ts'
import type { MediaEvidence, MediaSources, MediaUploads, MessageMediaPreparation } from '../media/types.ts'
import type { HarnessModelSession, ModelTurnRecords } from '../model/types.ts'

/** What the agent loop keeps in a run's journal beside the run itself. Each is absent until its first record. */
export interface HarnessRunStates {
  readonly harness?: HarnessJournalSnapshot
  readonly modelSession?: HarnessModelSession
  readonly modelTurns?: ModelTurnRecords
  readonly mainGoalInputs?: GoalInputs
  readonly mainGenerations?: MainGenerationState
  /** The canvases of the generations' plans. They lie in files of their own and are read before the journal. */
  readonly originalDrafts?: DraftsByDigest
  readonly mainMutationConfirmations?: MutationConfirmationState
  readonly mainMediaSources?: MediaSources
  readonly mainMediaUploads?: MediaUploads
  readonly mainMediaEvidence?: MediaEvidence
  readonly mainMessageMediaPreparation?: MessageMediaPreparation
}
