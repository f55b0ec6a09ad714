/*
 * Defines the closed vocabulary of a timeline and the shapes built from it. The word lists are
 * arrays that exist at run time, and the types are derived from them, so a check and a type can
 * share one source. A TimelineInput carries plain ids; once recorded it becomes an
 * AssistantDiagnosticsEvent with references, a sequence and a time. Events with a run are gathered
 * in a TimelineRun, the others in canvasEvents, and both belong to one
 * AssistantDiagnosticsTimeline.
 */
import type { SafeDiagnosticsRef } from '../ledger/types.ts'

// The timeline of one canvas tells what the assistant's tasks did there and what became of the canvas: words from the
// lists below, counts, times and keyed references, and nothing that anybody wrote.

export const STAGES = [
  'assistant-send-failed',
  'run-start',
  'run-stop',
  'run-terminal',
  'model-prepared',
  'model-admission',
  'model-dispatched',
  'model-ack',
  'model-first-event',
  'model-first-answer',
  'model-observed',
  'model-terminal',
  'model-result',
  'task-cancel',
  'task-closed',
  'tool-requested',
  'tool-prepared',
  'tool-start',
  'tool-result',
  'local-operation-rejected',
  'canvas-change',
  'canvas-save',
  'canvas-mount',
  'canvas-unmount',
  'client-error',
  'cloud-diagnostics',
] as const
export type TimelineStage = (typeof STAGES)[number]

/**
 * A word added here also needs a text in the summary, whose table must cover every status to
 * compile. "active" reads there as an end not yet recorded.
 */
export const STATUSES = [
  'active',
  'pending',
  'completed',
  'failed',
  'cancelled',
  'rejected',
  'recovery-required',
  'unknown',
  'queued',
  'busy',
] as const
export type TimelineStatus = (typeof STATUSES)[number]

export const SOURCES = ['user', 'assistant', 'system', 'main', 'renderer', 'cloud'] as const

export const TOOLS = [
  'canvas_read_graph',
  'canvas_read_node',
  'canvas_find_nodes',
  'canvas_create_draft',
  'canvas_append_text',
  'canvas_write_prompt',
  'canvas_layout',
  'canvas_replace_text',
  'canvas_edit_table',
  'canvas_group',
  'canvas_connect',
  'canvas_delete',
  'canvas_set_node_settings',
  'canvas_prepare_configuration',
  'canvas_generate',
  'canvas_extract_frames',
  'unknown',
] as const

/**
 * The summary's table covers this list as well, so a new reason needs a text there.
 */
export const FINISH_REASONS = ['stop', 'length', 'tool_calls', 'content_filter', 'unknown'] as const

/** Reasons for which a change of the canvas was refused. */
export const CANVAS_REFUSALS = [
  'stale-base-revision',
  'invalid-transaction',
  'command-rejected',
  'command-failed',
  'active-gesture',
] as const

/**
 * UNKNOWN has to stay in the list, as it replaces codes that are not in it. The refusals are
 * spread in, which makes each of them a valid code too; CANVAS_REFUSALS must therefore be declared
 * above this list.
 */
export const CODES = [
  'NONE',
  'UNKNOWN',
  'MODEL_TURN_INTERRUPTED',
  'MODEL_TURN_INPUT_CAPACITY_REJECTED',
  'MODEL_TURN_CONTEXT_CONFLICT',
  'MODEL_TURN_INCOMPLETE',
  'MODEL_TURN_OUTPUT_LIMIT',
  'MODEL_TURN_TOOL_INVALID',
  'MODEL_TURN_TIMEOUT',
  'MODEL_TURN_CONTENT_POLICY',
  'MODEL_TURN_UNAVAILABLE',
  'TASK_CANCELLED',
  'TASK_EXPIRED',
  'CLIENT_CANCELLED',
  'SERVER_SHUTDOWN',
  'MODEL_TURN_CONTEXT_INCOMPLETE',
  'MODEL_TURN_PROTOCOL_INVALID',
  'MODEL_TASK_FUNDING_REVIEW_REQUIRED',
  'MODEL_WALLET_INSUFFICIENT',
  'MODEL_TURN_HTTP_ABORTED',
  'MODEL_TURN_HTTP_UNCONFIRMED',
  'CLIENT_GENERATION_SAVE_REQUIRED',
  'CANVAS_REVISION_CHANGED',
  'CANVAS_BUSY',
  'MODEL_TURN_HTTP_AUTH',
  'MODEL_TURN_HTTP_LIMIT',
  'HARNESS_MODEL_SELECTION_LOGIN',
  'HARNESS_MODEL_SELECTION_CATALOG',
  'HARNESS_MODEL_SELECTION_CHANGED',
  'HARNESS_MODEL_SELECTION_MODEL',
  'HARNESS_MODEL_SELECTION_PROTOCOL',
  'HARNESS_MODEL_SELECTION_CAPACITY',
  'HARNESS_MODEL_SELECTION_UNAVAILABLE',
  'GENERATION_RUN_V2_CAPABILITY_UNAVAILABLE',
  'GENERATION_RUN_V2_CONTRACT',
  'MAIN_GENERATION_STOPPED',
  'USER_STOP',
  'OWNER_LOST',
  'RENDERER_ERROR',
  'UNHANDLED_REJECTION',
  'SAVE_OPERATION_UNCONFIRMED',
  ...CANVAS_REFUSALS,
] as const

export const SEND_PHASES = ['validation', 'binding', 'reference-authority', 'task-start'] as const
export const RENDERER_PHASES = ['initialize', 'frame', 'global', 'promise-rejection'] as const
export const ERROR_KINDS = ['Error', 'TypeError', 'RangeError', 'ReferenceError', 'SyntaxError', 'Unknown'] as const

/**
 * "sequence" and "at" stand here although an input cannot carry them, because this list also feeds
 * the keys of a written event.
 */
export const NUMBERS = [
  'sequence',
  'at',
  'elapsedMs',
  'turnIndex',
  'messageCount',
  'toolCount',
  'referenceCount',
  'inputBytes',
  'eventCount',
  'sceneRevisionBefore',
  'sceneRevisionAfter',
  'nodeCount',
  'edgeCount',
  'rendererAt',
  'monotonicMs',
  'mainMonotonicMs',
  'droppedEventCount',
] as const

export const BOOLEANS = [
  'contentChanged',
  'geometryChanged',
  'selectionChanged',
  'saved',
  'effectsCommitted',
  'generationSaved',
  'cloudAvailable',
] as const

/**
 * The keys a written event may have. Plain ids such as runId are absent, and an event that still
 * carries one is refused by validation. Numbers and booleans are spread in, so a name added to
 * those lists becomes a key here without another edit.
 */
export const EVENT_KEYS = [
  'stage',
  'status',
  'source',
  'code',
  'finishReason',
  'tool',
  'turnRef',
  'parentTurnRef',
  'taskRef',
  'processRef',
  'nodeRefs',
  'cloud',
  'sendPhase',
  'rendererPhase',
  'errorKind',
  'scriptPositions',
  ...NUMBERS,
  ...BOOLEANS,
] as const

/** What the service keeps of one model turn. */
export interface CloudDiagnostic {
  readonly status: TimelineStatus
  readonly finishReason?: (typeof FINISH_REASONS)[number]
  readonly code?: (typeof CODES)[number]
  readonly inputTokens?: number
  readonly outputTokens?: number
  readonly eventCount?: number
}

/**
 * What an observed and a written event have in common. Sequence and time are left out because the
 * recording gives them, and code is left out because an input may hold any string there while a
 * written event holds a listed one.
 */
interface EventFacts
  extends
    Partial<Readonly<Record<Exclude<(typeof NUMBERS)[number], 'sequence' | 'at'>, number>>>,
    Partial<Readonly<Record<(typeof BOOLEANS)[number], boolean>>> {
  readonly stage: TimelineStage
  readonly status: TimelineStatus
  readonly source: (typeof SOURCES)[number]
  readonly finishReason?: (typeof FINISH_REASONS)[number]
  readonly tool?: (typeof TOOLS)[number]
  readonly cloud?: CloudDiagnostic
  readonly sendPhase?: (typeof SEND_PHASES)[number]
  readonly rendererPhase?: (typeof RENDERER_PHASES)[number]
  readonly errorKind?: (typeof ERROR_KINDS)[number]
  /**
   * Only line and column are kept, with no script name or message. Both are required: a position
   * with a line alone is refused.
   */
  readonly scriptPositions?: readonly { readonly line: number; readonly column: number }[]
}

export interface AssistantDiagnosticsEvent extends EventFacts {
  /**
   * Counted over the whole timeline, not per run: a canvas event recorded between two events of a
   * run takes a number too.
   */
  readonly sequence: number
  readonly at: number
  readonly code?: (typeof CODES)[number]
  readonly turnRef?: SafeDiagnosticsRef
  readonly parentTurnRef?: SafeDiagnosticsRef
  readonly taskRef?: SafeDiagnosticsRef
  readonly processRef?: SafeDiagnosticsRef
  /**
   * One reference for each observed node, in the form "node_" and 32 hexadecimal digits.
   */
  readonly nodeRefs?: readonly SafeDiagnosticsRef[]
}

/** An event as it is observed. Its identities become references before it is written. */
export interface TimelineInput extends EventFacts {
  /** One outside the list is written as "UNKNOWN". */
  readonly code?: string
  /**
   * Decides where the event goes: with a runId it joins that run, without one it is listed among
   * the canvas events.
   */
  readonly runId?: string
  readonly taskId?: string
  readonly turnId?: string
  readonly parentTurnId?: string
  readonly nodeIds?: readonly string[]
}

export interface TimelineRun {
  /**
   * Unique within a timeline; two runs with the same reference make the whole timeline invalid.
   */
  readonly runRef: SafeDiagnosticsRef<'run'>
  readonly firstObservedAt: number
  /**
   * The summary sorts by this, so the run touched last is told first.
   */
  readonly updatedAt: number
  /**
   * True once the end of the run is recorded. When space runs out, ended runs are dropped before
   * those still open.
   */
  readonly terminal: boolean
  /**
   * Holds at least one event; a run without events is refused.
   */
  readonly events: readonly AssistantDiagnosticsEvent[]
}

export interface AssistantDiagnosticsTimeline {
  readonly schemaVersion: 1
  /**
   * "empty" and "unavailable" both come without runs but differ in meaning: a damaged file yields
   * "unavailable", so that it is not mistaken for a canvas on which nothing happened.
   */
  readonly availability: 'recorded' | 'empty' | 'unavailable'
  readonly evidenceTruncated: boolean
  /**
   * Grows when old events make room for new ones; evidenceTruncated is then true as well.
   */
  readonly droppedEventCount: number
  readonly updatedAt: number
  /**
   * The sequence that the next event gets. It is stored with the timeline, so numbers go on after
   * a restart: after four events it is 5.
   */
  readonly nextSequence: number
  readonly runs: readonly TimelineRun[]
  /** What happened to the canvas outside any run. */
  readonly canvasEvents: readonly AssistantDiagnosticsEvent[]
}

/**
 * These counts are not the only limit. The store also keeps the file within MAX_BYTES, so runs
 * with many node references can be dropped before there are 50 of them.
 */
export const MAX_RUNS = 50
export const MAX_RUN_EVENTS = 256
/**
 * 512 events are accepted, and a timeline with 513 is refused as a whole.
 */
export const MAX_CANVAS_EVENTS = 512
export const MAX_NODE_REFS = 32

/** Where a timeline belongs. */
export interface TimelineLocation {
  readonly rootPath: string
  readonly workflowId: string
}
