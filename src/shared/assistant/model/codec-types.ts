import type { UnknownRecord } from '#shared/kit/values.ts'
import type {
  AcceptedTurn,
  CancelAck,
  CompletedTurn,
  CreateTask,
  ErrorEnvelope,
  MediaReference,
  ModelInputError,
  ModelTurnCapability,
  ResultPending,
  TaskAck,
  TaskCloseAck,
  TaskCreationFenceAck,
  TaskGrant,
  TaskProtocol,
  TaskStatus,
  TerminalFacts,
  ToolDeclaration,
  TurnAck,
  TurnAdmission,
  TurnEvent,
  TurnInput,
  TurnMediaSnapshot,
  TurnProtocol,
  TurnQuote,
  TurnStatus,
} from './wire-records.ts'

/** What a completed turn must be, taken from its status, the sent input and the capability. */
export interface CompletionExpectation {
  readonly taskId: string
  readonly turnId: string
  readonly terminalSequence: number
  readonly expectedDigest: string
  readonly declarations: readonly ToolDeclaration[]
  readonly reasoningMode: ModelTurnCapability['reasoning']
  readonly maxResultBytes: number
  readonly maxToolCalls: number
  readonly maxArgumentsBytes: number
  /** Exactly true accepts. */
  readonly validateArguments: (declaration: ToolDeclaration, args: UnknownRecord) => unknown
}

/**
 * The one closed wire contract that a task speaks, made from its frozen capability. Every `clean…` takes a foreign
 * value and gives the frozen record or throws a code; nothing is repaired.
 */
export interface ModelCodec {
  readonly capability: ModelTurnCapability
  readonly isV2: boolean
  readonly isWalletTask?: true
  readonly isTaskV3?: true
  readonly isTaskV4?: true
  readonly isTaskV5?: true
  readonly protocol: TurnProtocol
  readonly inputProtocol: string
  readonly taskProtocol: TaskProtocol
  readonly tasksPath: '/runtime/model-tasks' | '/runtime/v2/model-tasks'
  readonly turnsPath: '/runtime/model-turns' | '/runtime/v2/model-turns'
  readonly admissionHeader: 'X-Tessary-Turn-Admission' | 'X-Tessary-Turn-Admission-V2'

  readonly canonical: (value: unknown) => string
  readonly freeze: <Value>(value: Value) => Value
  readonly argumentsObject: (text: string, maxBytes: number) => UnknownRecord
  readonly requestDigest: (input: TurnInput) => string
  readonly completionDigest: (result: Pick<CompletedTurn, 'taskId' | 'turnId' | 'completion'>) => string

  readonly cleanModelTurnCapability: (value: unknown) => ModelTurnCapability
  readonly cleanCreateTask: (value: unknown) => CreateTask
  readonly cleanTurnInput: (value: unknown) => TurnInput
  /** Only turn protocol 1. */
  readonly cleanMediaReference?: (value: unknown) => MediaReference
  readonly cleanTurnAdmissionResponse: (value: unknown) => TurnAdmission
  /** `now` in milliseconds. */
  readonly assertAdmissionConsumable: (admission: unknown, input: unknown, now: number) => true

  readonly cleanTaskAck: (value: unknown) => TaskAck
  readonly cleanTaskStatus: (value: unknown, grant: TaskGrant) => TaskStatus
  readonly cleanTaskCloseAck: (value: unknown, expected: { taskId: string; clientCloseId: string }) => TaskCloseAck
  readonly cleanTaskCreationFenceAck: (
    value: unknown,
    expected: { clientTaskId: string; clientCancelId: string },
  ) => TaskCreationFenceAck
  /** The local gate before a turn starts. It reserves nothing. */
  readonly assertTurnBudget: (
    status: unknown,
    grant: TaskGrant,
    quote: TurnQuote,
    now: number,
    watermark?: { readonly continuation: string | null } | null,
  ) => TaskStatus

  readonly cleanTurnAck: (value: unknown) => TurnAck
  readonly assertSameTurnIdentity: (ack: TurnAck, input: TurnInput) => void
  readonly cleanTurnEvent: (value: unknown, taskId?: string) => TurnEvent
  readonly cleanTurnStatus: (value: unknown) => TurnStatus
  /** Null while the turn is under way. */
  readonly terminalFacts: (status: unknown) => TerminalFacts | null
  readonly cleanCancelAck: (value: unknown) => CancelAck
  readonly cleanResultPending: (value: unknown) => ResultPending
  readonly cleanTurnMediaSnapshot: (value: unknown) => TurnMediaSnapshot
  readonly cleanErrorEnvelope: (value: unknown, status?: number) => ErrorEnvelope
  readonly cleanModelInputError: (value: unknown, status: number, mediaNegotiated?: boolean) => ModelInputError

  readonly acceptCompletedTurn: (result: unknown, expectation: CompletionExpectation) => AcceptedTurn
  readonly assertAppendOnlyHistory: (previous: TurnInput, result: CompletedTurn, next: TurnInput) => true

  /** Only wallet tasks. */
  readonly cleanQuote?: (value: unknown) => TurnQuote

  // Only task protocol 5, whose input carries the whole source conversation and a plan that shortens it:
  readonly contextPolicy?: 'source-excerpts-v1'
  readonly cleanSourceTurnInput?: (value: unknown) => TurnInput
  readonly sourceInput?: (projected: TurnInput) => TurnInput
  readonly assertSourceAppendOnlyHistory?: (previous: TurnInput, result: CompletedTurn, nextSource: TurnInput) => true
}
