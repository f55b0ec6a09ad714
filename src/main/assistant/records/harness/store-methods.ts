import type { RunScope, ThreadScope } from '#shared/kit/runtime-scopes.ts'
import type { GoalMethods, JournalMethods, ModelSessionMethods, TurnRecordMethods } from './run-methods.ts'
import type { SubmissionMedia, ThreadMessage } from '../threads/types.ts'

// The operations that the agent loop adds to the two stores.

export interface SubmissionMediaMethods {
  readonly verifyHarnessSubmissionMedia: (input: {
    readonly scope: RunScope
    readonly capsule: SubmissionMedia
    readonly message: ThreadMessage
  }) => Promise<true>
}

export type HarnessRunMethods = JournalMethods &
  GoalMethods &
  ModelSessionMethods &
  TurnRecordMethods &
  SubmissionMediaMethods

export interface HarnessThreadMethods {
  readonly reconcileHarnessGoalSubmission: (input: {
    readonly scope: ThreadScope
    readonly submissionId: string
    readonly now: number
  }) => Promise<{ readonly accepted: false } | { readonly accepted: true; readonly runId: string }>
  readonly readHarnessGoalMessageProof: (input: {
    readonly scope: ThreadScope
    readonly messageId: string
  }) => Promise<{ readonly message: ThreadMessage; readonly messageDigest: string }>
}
