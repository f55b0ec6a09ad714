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
  readonly mainMediaSources?: MediaSources
  readonly mainMediaUploads?: MediaUploads
  readonly mainMediaEvidence?: MediaEvidence
  readonly mainMessageMediaPreparation?: MessageMediaPreparation
}
