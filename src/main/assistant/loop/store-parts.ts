import { assertFailureSettlement } from '../records/media/message-preparation.ts'
import { clean as cleanMedia } from '../records/media/submission-media.ts'
import type { HarnessStoreParts } from '../store/runtime-store.ts'
import { acceptedGoalSubmissions, createHarnessThreadMethods } from './goals/thread-methods.ts'
import { createRunHarnessMethods } from './run-methods/run-harness-methods.ts'

/** What the stores of every folder need of this loop. */
export const HARNESS_STORE_PARTS: HarnessStoreParts = Object.freeze({
  createRunMethods: createRunHarnessMethods,
  createThreadMethods: createHarnessThreadMethods,
  acceptedGoalSubmissions,
  assertFailureSettlement,
  cleanMedia,
})
