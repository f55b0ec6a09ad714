import { READ_SCOPES } from '#shared/canvas/assistant/quick-actions.ts'
import { PERSISTED_NODE_KINDS } from '#shared/canvas/constants.ts'

// Which keys of a canvas file are private or belong to a run, and which may name something outside the canvas.

export { PERSISTED_NODE_KINDS, READ_SCOPES }

export const AGENT_IDS = Object.freeze(['director', 'writer', 'art', 'camera', 'audio', 'code', 'reviewer'] as const)
/** The first is the default. */
export const ASSISTANT_IDS = Object.freeze(['olvenna', 'pirrasel', 'tamberlyn'] as const)
export const ROLE_IDS = Object.freeze(['general', 'director'] as const)
export const ASSISTANT_MODE_IDS = Object.freeze(['ask-each-step', 'low-risk-auto', 'plan', 'review'] as const)

/** Private to the user's set-up. */
export const SENSITIVE_KEYS: ReadonlySet<string> = new Set([
  'customModelProvider',
  'customModelName',
  'customModelEndpoint',
  'model',
  'cloudUrl',
  'url',
  'routeLineId',
  'routeLineName',
  'authorizedVoiceClone',
  'memoryWriteRoleId',
])

/** The state of a run, of a turn of the assistant or of the open editor. */
export const EXECUTION_KEYS: ReadonlySet<string> = new Set([
  'recoveredFromLocalDraft',
  'asyncTaskId',
  'parentTaskId',
  'runAsyncTaskId',
  'runExecutionKey',
  'runInputSignature',
  'runProgress',
  'runStage',
  'runStartedAt',
  'runRequestedAt',
  'runStatus',
  'streaming',
  'quickActions',
  'handoffPackets',
  'activeEditor',
  'assistantActionLog',
  'assistantTaskLedger',
  'canvasTransaction',
  'harnessRun',
  'pendingGeneratedArtifact',
  'runId',
  'streamFinalDigest',
  'threadCommand',
  'threadKernel',
  'threadRunId',
  'timelineKind',
  'generationResultIdentity',
  'runOwner',
  'runPlanDigest',
  'runExecutionRequestId',
])

/** A key that may carry ownership of a file, a cloud task, a credential or a price has to be declared. */
export const OWNERSHIP_KEY_PATTERN =
  /path|file|url|uri|asset|reference|source|task|execution|token|key|provider|route|binding|endpoint|cost|price|billing|points|authorization|header|runtime|protocol|account/i
