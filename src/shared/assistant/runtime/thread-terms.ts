// The words in which both sides speak of a thread, its messages and its submissions.

export const THREAD_STATES = Object.freeze(['active', 'archived', 'delete-pending', 'deleted'] as const)
export const MESSAGE_ROLES = Object.freeze(['user', 'assistant'] as const)

export const MESSAGE_SOURCES = Object.freeze([
  'user-input',
  'run-final-answer',
  'run-clarification-prompt',
  'clarification-answer',
  'legacy-import',
  'thread-copy',
  'model-presentation',
  'run-unexecuted-actions-note',
] as const)

export const SUBMISSION_CLASSIFICATIONS = Object.freeze(['pending', 'steer', 'queued-task', 'new-thread'] as const)
export const OPEN_SUBMISSION_STATES = Object.freeze(['received', 'waiting-choice', 'queued', 'starting'] as const)
export const SUBMISSION_STATES = Object.freeze([...OPEN_SUBMISSION_STATES, 'consumed', 'canceled'] as const)

export const MAX_MESSAGE_CODE_POINTS = 100_000
/** A longer message cannot steer a working run; the summary of a longer goal is cut. */
export const MAX_GOAL_SUMMARY_CODE_POINTS = 2_000
export const MAX_ATTACHMENTS = 32
export const MAX_ATTACHMENT_CODE_POINTS = 512
/** Open submissions of one thread. */
export const MAX_QUEUE = 8

export type ThreadState = (typeof THREAD_STATES)[number]
export type MessageRole = (typeof MESSAGE_ROLES)[number]
export type MessageSource = (typeof MESSAGE_SOURCES)[number]
export type SubmissionClassification = (typeof SUBMISSION_CLASSIFICATIONS)[number]
export type SubmissionState = (typeof SUBMISSION_STATES)[number]

/** A prompt that the assistant shows beside its message, ready to be copied. */
export interface PresentationArtifact {
  readonly schema: 'assistant-presentation-artifact-v1'
  readonly artifactId: string
  readonly kind: 'prompt'
  readonly content: string
  readonly label?: string
  readonly contentDigest: string
}
