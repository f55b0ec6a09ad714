/*
 * Joins the separate groups of run operations into one frozen object. Each group is built from the
 * same ports, so they work on the same store and share state through it, not through each other.
 * Two groups are given one thing more: the goal methods get a reader for the media of steering
 * messages, and the presentation methods get the reader for media sources.
 */
import type { HarnessRunMethods } from '../../records/harness/store-methods.ts'
import type { RunStorePorts } from '../../store/types.ts'
import { createMutationConfirmationMethods } from './confirmation-methods.ts'
import { createGenerationMethods } from './generation-methods.ts'
import { createGoalMethods } from './goal-methods.ts'
import { createJournalMethods } from './journal-methods.ts'
import { createHarnessMediaHistoryMethods } from './media-history-methods.ts'
import { createHarnessMediaSourceMethods, mediaPresentationSources } from './media-source-methods.ts'
import { createHarnessMediaUploadMethods, createMediaEvidenceMethods } from './media-upload-methods.ts'
import { createMessageMediaPreparationMethods } from './preparation-methods.ts'
import { createPresentationReadMethods } from './presentation-methods.ts'
import { createModelSessionMethods } from './session-methods.ts'
import { createGoalMediaReader, createSubmissionMediaMethods } from './submission-media-methods.ts'
import { createModelTurnRecordMethods } from './turn-record-methods.ts'

/** Everything that the agent loop adds to the run store. */
export function createRunHarnessMethods(ports: RunStorePorts): HarnessRunMethods {
  // The spreads put the methods side by side under their own names. Names must stay distinct
  // across the groups, because a later spread silently replaces an earlier method of the same
  // name.
  return Object.freeze<HarnessRunMethods>({
    ...createGoalMethods(ports, createGoalMediaReader(ports)),
    ...createMessageMediaPreparationMethods(ports),
    ...createGenerationMethods(ports),
    ...createMutationConfirmationMethods(ports),
    ...createHarnessMediaSourceMethods(ports),
    ...createHarnessMediaUploadMethods(ports),
    ...createMediaEvidenceMethods(ports),
    ...createHarnessMediaHistoryMethods(ports),
    ...createPresentationReadMethods(ports, mediaPresentationSources),
    ...createModelSessionMethods(ports),
    ...createModelTurnRecordMethods(ports),
    ...createJournalMethods(ports),
    ...createSubmissionMediaMethods(ports),
  })
}
