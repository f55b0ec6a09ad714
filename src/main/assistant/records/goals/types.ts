import type { HarnessMediaSource } from '../media/types.ts'

export const GOAL_INPUT_PROTOCOL = 'main-goal-input-v1'

export interface GoalInputMessage {
  readonly sourceMessageId: string
  readonly body: string
  readonly attachmentRefs: readonly string[]
}

/** A message that the user sent to the running task, accepted before anything acts on it. */
export interface GoalInputRequest {
  readonly runDigest: string
  readonly acceptedGoalRevision: number
  readonly message: GoalInputMessage
  readonly messageDigest: string
  readonly sourceMessageDigest: string
  readonly mediaSources?: readonly HarnessMediaSource[]
  readonly acceptedAt: number
  readonly sequence: number
  readonly eventDigest: string
}

export interface GoalInputApplication {
  readonly requestIndex: number
  readonly nextGoal: { readonly revision: number; readonly summary: string; readonly sourceMessageId: string }
  readonly afterTurnId: string | null
  readonly sourceMessageDigest: string
  readonly kernelVersion: number
  readonly appliedAt: number
  readonly sequence: number
  readonly eventDigest: string
}

/** The run's `mainGoalInputs`. Application i applies request i; the first request without one is pending. */
export interface GoalInputs {
  readonly version: number
  readonly requests: readonly GoalInputRequest[]
  readonly applications: readonly GoalInputApplication[]
}
