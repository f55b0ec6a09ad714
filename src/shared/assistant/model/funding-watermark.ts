/*
 * Folds task statuses, turn statuses and terminal snapshots into one frozen record per task.
 * observeFunding picks the dialect of the task protocol, has clean bring the input into a common
 * Observation, and compares that with the held state before it builds the next one. Nothing is
 * stored here: the caller passes the returned state back in as previous. A contradiction fails
 * before a new state exists, so the held one stays usable.
 */
import { canonical, freeze } from '#shared/kit/plain-json.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { FundingWatermark, WatermarkTurn } from './funding-records.ts'
import { MAX_TASK_TURNS } from './v1/turn-input.ts'
import * as fundingV2 from './v2/funding.ts'
import { v2Shape } from './v2/shape.ts'
import { taskV3 } from './wallet/task-v3.ts'
import { taskV4 } from './wallet/task-v4.ts'
import * as taskV5 from './wallet/task-v5.ts'
import {
  type FundingObservation,
  type FundingState,
  type TaskGrant,
  type TaskProtocol,
  type TaskStatus,
  type TurnStatus,
  WALLET_FUNDING,
} from './wire-records.ts'

// Answers overtake one another. The watermark keeps the newest decision about a task's money, ignores what is older,
// and refuses what contradicts it.

const { assert, fail, id, integer, is, object, orNull, points, record, utc } = v2Shape

type FundedProtocol = Exclude<TaskProtocol, 'model-task-v1'>
type TurnStatusCleaner = (value: unknown) => TurnStatus & FundingState

/**
 * What differs between task protocols: the name stamped on the state, the form of the grant and
 * the cleaners for the two statuses.
 */
interface Dialect {
  readonly schema: FundingWatermark['schema']
  readonly isWallet: boolean
  readonly cleanTaskStatus: (value: unknown, grant: unknown) => TaskStatus & FundingState
  readonly cleanTurnStatus: TurnStatusCleaner
}

const cleanTurnStatus: TurnStatusCleaner = fundingV2.cleanTurnStatus

/**
 * model-task-v4 and model-task-v5 share a schema name, so a state held under one passes the
 * identity check under the other. A state of v2 or v3 fits its own protocol only.
 */
const DIALECTS: Readonly<Record<FundedProtocol, Dialect>> = {
  'model-task-v2': {
    schema: 'main-funding-watermark-v1',
    isWallet: false,
    cleanTaskStatus: fundingV2.cleanTaskStatus,
    cleanTurnStatus,
  },
  'model-task-v3': {
    schema: 'main-funding-watermark-v2',
    isWallet: true,
    cleanTaskStatus: taskV3.cleanTaskStatus,
    cleanTurnStatus,
  },
  'model-task-v4': {
    schema: 'main-funding-watermark-v3',
    isWallet: true,
    cleanTaskStatus: taskV4.cleanTaskStatus,
    cleanTurnStatus,
  },
  'model-task-v5': {
    schema: 'main-funding-watermark-v3',
    isWallet: true,
    cleanTaskStatus: taskV5.cleanTaskStatus,
    cleanTurnStatus: taskV5.cleanTurnStatus,
  },
}

export type FundingObservationKind = 'task-status' | 'turn-status' | 'terminal-snapshot'

export interface ObserveOptions {
  readonly authorization: TaskGrant
  /**
   * Must equal the expiry that a task status or terminal snapshot reports, and that of the held
   * state.
   */
  readonly expiresAt: string
  readonly taskProtocol?: FundedProtocol
}

export interface Observed {
  /** False: what is held is newer. */
  readonly accepted: boolean
  /**
   * The new state when accepted, otherwise the one held before.
   */
  readonly state: FundingWatermark
}

/**
 * Both grant forms share these fields; a wallet grant adds its funding kind, the other a ceiling
 * in points.
 */
const GRANT_FIELDS = { taskId: id, clientTaskId: id, modelId: id, maxTurns: integer(1, MAX_TASK_TURNS) }
const walletGrant = record<TaskGrant & { funding: string }>({ ...GRANT_FIELDS, funding: is(WALLET_FUNDING) })
const ceilingGrant = record<TaskGrant & { maxChargePoints: string }>({ ...GRANT_FIELDS, maxChargePoints: points })

const stateFields = record<FundingWatermark>({
  // Left open here, because observeFunding compares it with the schema of the dialect.
  schema: () => undefined,
  taskId: id,
  authorization: object,
  expiresAt: utc,
  fundingRevision: integer(),
  fundingUpdatedAt: orNull(utc),
  continuation: orNull(is('allowed', 'review_required', 'task_closed')),
  sealed: is(true, false),
  task: orNull(object),
  turns: object,
})

/** What stays the same when the service only looks again. */
function stablePart(value: object): UnknownRecord {
  // The funding fields are compared on their own in observeFunding, and observedAt may change with
  // each look. Whatever remains, such as the budget, has to be equal at an equal revision.
  const {
    observedAt: _,
    fundingRevision: __,
    fundingUpdatedAt: ___,
    continuation: ____,
    protocol: _____,
    ...stable
  } = value as UnknownRecord
  return stable
}

const same = (a: unknown, b: unknown): boolean => canonical(a) === canonical(b)

/** Both views are of the same moment, so they may add to each other and never differ. */
function mergedFacts(held: UnknownRecord, seen: UnknownRecord): UnknownRecord {
  // Only keys present on both sides are compared. A held terminalSequence of 4 accepts a view that
  // repeats 4 and adds completedAt, but not one that says 5.
  for (const [key, value] of Object.entries(seen)) assert(!Object.hasOwn(held, key) || same(held[key], value))
  return { ...held, ...seen }
}

/**
 * The common form of turn statuses and terminal snapshots, which lets nextTurn treat them alike.
 */
interface TurnView {
  readonly turnId: string
  readonly revision: number
  /** Null while the turn is under way. */
  readonly terminal: UnknownRecord | null
  readonly view: UnknownRecord
}

function viewOfStatus(status: TurnStatus): TurnView {
  const { turnId, revision, phase } = status
  const { state, terminalSequence, completionDigest } = status
  const { completedAt, resultExpiresAt, eventsExpiresAt, statusExpiresAt } = status
  const times = { completedAt, resultExpiresAt, eventsExpiresAt, statusExpiresAt }
  // A snapshot knows just the first two of these facts, so a status that arrives after it can add
  // the state and the times.
  const terminal = phase === 'terminal' ? { terminalSequence, completionDigest, state, ...times } : null
  return { turnId, revision, terminal, view: stablePart(status) }
}

function viewOfObservation(observation: FundingObservation): TurnView {
  const { turnId, turnRevision, terminalSequence, completionDigest, settlement } = observation
  const terminal = { terminalSequence, completionDigest }
  // The terminal facts are repeated in the view, so a status of the same revision is compared with
  // them there as well.
  return { turnId, revision: turnRevision, terminal, view: { ...terminal, settlement } }
}

function nextTurn(held: WatermarkTurn | undefined, { revision, terminal, view }: TurnView): WatermarkTurn {
  if (!held) return { revision, terminal, view }
  // Holds across revisions: once a turn was seen ended, even a newer view may not show it under
  // way.
  assert(held.terminal === null || terminal !== null)
  // Terminal facts are merged whatever the revision, so they can grow but never change. The view
  // is merged only at an equal revision and replaced at a newer one: a settlement may go from
  // settled at revision 2 to released at 3, but not within 2.
  return {
    revision,
    terminal: terminal && mergedFacts(held.terminal ?? {}, terminal),
    view: held.revision === revision ? mergedFacts(held.view, view) : view,
  }
}

interface Observation {
  readonly funding: FundingState & { readonly taskId: string }
  /** Turn statuses do not say when their task ends. */
  readonly expiresAt?: string
  readonly task?: TaskStatus & FundingState
  readonly turn?: TurnView
}

/**
 * The turn cleaners and the snapshot cleaner are not given the grant, so observeFunding itself
 * compares the task id.
 */
function clean(kind: unknown, value: unknown, dialect: Dialect, grant: TaskGrant): Observation {
  if (kind === 'task-status') {
    const task = dialect.cleanTaskStatus(value, grant)
    return { funding: task, expiresAt: task.expiresAt, task }
  }
  if (kind === 'turn-status') {
    const status = dialect.cleanTurnStatus(value)
    return { funding: status, turn: viewOfStatus(status) }
  }
  if (kind !== 'terminal-snapshot') return fail()
  const observation = fundingV2.cleanFundingObservation(value)
  return { funding: observation, expiresAt: observation.taskExpiresAt, turn: viewOfObservation(observation) }
}

export function observeFunding(
  previous: FundingWatermark | null,
  observed: { readonly kind: FundingObservationKind; readonly value: unknown },
  { authorization, expiresAt, taskProtocol = 'model-task-v2' }: ObserveOptions,
): Observed {
  // An own-property check, so an inherited name such as toString does not pass for a protocol.
  if (!Object.hasOwn(DIALECTS, taskProtocol)) fail()
  const dialect = DIALECTS[taskProtocol]
  const grant: TaskGrant = (dialect.isWallet ? walletGrant : ceilingGrant)(freeze(authorization))
  utc(expiresAt)
  const { kind, value } = record<typeof observed>({ kind: () => undefined, value: () => undefined })(observed)
  // A turn status brings no expiry and takes the caller's, which makes the expiry check below hold
  // for it.
  const { funding, task, turn, expiresAt: ownExpiry = expiresAt } = clean(kind, value, dialect, grant)
  assert(funding.taskId === grant.taskId && ownExpiry === expiresAt)

  const identity = { schema: dialect.schema, taskId: grant.taskId, authorization: grant, expiresAt }
  // An empty state stands at revision 0 with null time and continuation. A first observation with
  // a higher revision skips the equal-revision check further down.
  const state: FundingWatermark = previous
    ? stateFields(freeze(previous))
    : {
        ...identity,
        fundingRevision: 0,
        fundingUpdatedAt: null,
        continuation: null,
        sealed: false,
        task: null,
        turns: {},
      }
  const { schema, taskId, authorization: heldGrant, expiresAt: heldExpiry } = state
  // A state of another task, grant, expiry or schema is refused before any revisions are compared,
  // since they would mean nothing across tasks.
  assert(same(identity, { schema, taskId, authorization: heldGrant, expiresAt: heldExpiry }))

  const { fundingRevision, fundingUpdatedAt, continuation } = funding
  // Turn ids are free keys of a plain object, so an id like constructor must not find an inherited
  // member.
  const heldTurn = turn && Object.hasOwn(state.turns, turn.turnId) ? state.turns[turn.turnId] : undefined
  // Either revision being older makes the whole observation stale. With funding 3 and turn 3 held,
  // a snapshot with funding 4 and turn 2 is left out, its newer funding included.
  const isStale = fundingRevision < state.fundingRevision || (heldTurn && turn!.revision < heldTurn.revision)
  // Comes before the contradiction checks, because an overtaken answer may rightly differ from
  // what is held now.
  if (isStale) return Object.freeze({ accepted: false, state })

  if (fundingRevision === state.fundingRevision) {
    assert(fundingUpdatedAt === state.fundingUpdatedAt && continuation === state.continuation)
  }
  assert(!state.sealed || continuation === 'task_closed')
  // Compares with the held task's own revision, not that of the state: a turn can move the state
  // to 4 while the task on hand is still from 3.
  if (task && state.task?.fundingRevision === fundingRevision) assert(same(stablePart(state.task), stablePart(task)))
  // An observation without a task keeps the held one, and one without a turn keeps all turns.
  // Sealed is carried over, so it cannot fall back to false.
  const next: FundingWatermark = {
    ...identity,
    fundingRevision,
    fundingUpdatedAt,
    continuation,
    sealed: state.sealed || continuation === 'task_closed',
    task: task ?? state.task,
    turns: turn ? { ...state.turns, [turn.turnId]: nextTurn(heldTurn, turn) } : state.turns,
  }
  // A repeat at equal revisions is accepted too, and its task replaces the held one with the later
  // observedAt.
  return Object.freeze({ accepted: true, state: freeze(next) })
}
