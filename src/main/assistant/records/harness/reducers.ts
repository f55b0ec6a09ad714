/*
 * Ties each kind of record that the agent loop keeps in a run's journal to the reducer that folds
 * such a record into the run's state. The list of kinds yields a type, and that type limits the
 * keys of the map, so a misspelt kind does not compile. Both are frozen when the module loads, so
 * the set stays the same while the program runs.
 */
import { applyMutationConfirmation } from '../confirmations/apply-confirmation.ts'
import { applyGeneration } from '../generation/apply-generation.ts'
import { applyGoalApplication, applyGoalInput } from '../goals/goal-inputs.ts'
import { applyHarnessEvent } from '../journal/apply-event.ts'
import { applyMediaEvidence } from '../media/media-evidence.ts'
import { applyBatch } from '../media/media-history-batch.ts'
import { applyMediaSource } from '../media/media-sources.ts'
import { applyMediaUpload } from '../media/media-uploads.ts'
import { applyPreparation } from '../media/message-preparation.ts'
import { applyModelSession } from '../model/session.ts'
import { applyModelTurnRecord } from '../model/turn-records.ts'
import type { RunReducer } from '../runs/types.ts'

/**
 * `as const` keeps the exact strings, from which the type below is derived.
 */
export const HARNESS_RECORD_KINDS = Object.freeze([
  'harness-event-recorded',
  'harness-model-session-recorded',
  'harness-model-turn-recorded',
  'harness-goal-input-recorded',
  'harness-goal-input-applied',
  'harness-generation-recorded',
  'harness-mutation-confirmation-recorded',
  'harness-media-evidence-recorded',
  'harness-media-history-recorded',
  'harness-media-source-recorded',
  'harness-media-upload-recorded',
  'harness-message-media-preparation-recorded',
] as const)

/**
 * A new kind starts in the list above. The map's keys are optional, so the compiler does not ask
 * for the matching reducer; add it in the same change.
 */
export type HarnessRecordKind = (typeof HARNESS_RECORD_KINDS)[number]

/** One reducer for each kind. A record of a kind without one can be neither written nor read. */
export const HARNESS_REDUCERS: { readonly [Kind in HarnessRecordKind]?: RunReducer } = Object.freeze({
  'harness-event-recorded': applyHarnessEvent,
  'harness-model-session-recorded': applyModelSession,
  'harness-model-turn-recorded': applyModelTurnRecord,
  'harness-goal-input-recorded': applyGoalInput,
  'harness-goal-input-applied': applyGoalApplication,
  'harness-generation-recorded': applyGeneration,
  'harness-mutation-confirmation-recorded': applyMutationConfirmation,
  'harness-media-evidence-recorded': applyMediaEvidence,
  'harness-media-history-recorded': applyBatch,
  'harness-media-source-recorded': applyMediaSource,
  'harness-media-upload-recorded': applyMediaUpload,
  'harness-message-media-preparation-recorded': applyPreparation,
})
