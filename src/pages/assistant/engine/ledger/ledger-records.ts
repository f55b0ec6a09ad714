/*
 * Holds the steps that ledger transitions share: choosing the records that survive, merging a work
 * state, finding the goal and stamping the result. recordExecutedTurn, for one, spreads the
 * carried records first, puts its own fields over them and passes the whole to writtenLedger.
 */
import { shortText } from '#shared/canvas/assistant/readers.ts'
import { normalizeCurrentWorkState } from '#shared/canvas/assistant/task-ledger.ts'
import type { AssistantTaskLedger, CurrentWorkState } from '#shared/canvas/assistant/types.ts'
import { firstText, isOneOf, withoutAbsent } from '#shared/kit/values.ts'

// What every transition of the ledger shares. A ledger written here reads back unchanged.

export type MaybeLedger = AssistantTaskLedger | null | undefined

const GOAL_LENGTH = 360
export const goalText = (text: unknown): string | undefined => shortText(text, GOAL_LENGTH)

const CARRIED = [
  'analysisArtifacts',
  'currentWorkState',
  'executionReceipts',
  'harnessRun',
  'protocolFailures',
  'sourceReadReceipts',
  'threadKernel',
] as const satisfies readonly (keyof AssistantTaskLedger)[]

/** The records that outlive a rebuild of the ledger. */
export function carryLedgerRecords(ledger: MaybeLedger): Pick<AssistantTaskLedger, (typeof CARRIED)[number]> {
  // Undefined values and empty lists are left out, so the new ledger has no key for them. A
  // missing ledger gives an empty object.
  const isKept = ([key, value]: [string, unknown]) =>
    isOneOf(key, CARRIED) && value !== undefined && !(Array.isArray(value) && value.length === 0)
  return Object.fromEntries(Object.entries(ledger ?? {}).filter(isKept))
}

/**
 * The version and time are set after the spread, and the parameter type bars callers from passing
 * them.
 */
export const writtenLedger = (
  fields: Omit<AssistantTaskLedger, 'version' | 'updatedAt'>,
  now: number,
): AssistantTaskLedger => withoutAbsent<AssistantTaskLedger>({ ...fields, updatedAt: now, version: 1 })

/**
 * needsUserInput is required because changedWorkState spreads the old state first: a change that
 * left it out would silently keep the old answer.
 */
export type WorkStateChange = Omit<Partial<CurrentWorkState>, 'needsUserInput' | 'updatedAt'> & {
  readonly needsUserInput: boolean
}

/**
 * The result is undefined when the normalizer does not accept the merged state.
 */
export const changedWorkState = (
  current: Partial<CurrentWorkState> | undefined,
  change: WorkStateChange,
  now: number,
): CurrentWorkState | undefined => normalizeCurrentWorkState({ ...current, ...change, updatedAt: now })

export function resolveLedgerGoal(ledger: MaybeLedger, fallback = ''): string {
  const { currentWorkState, goal, pending, workflowPlan } = ledger ?? {}
  // Order matters: canonical goals come first, then the messages that started the work, then the
  // stored goal, and the fallback last. A ledger with the goal "拍短片" and the fallback "继续" gives
  // "拍短片".
  const found = firstText(
    pending?.canonicalGoal,
    workflowPlan?.canonicalGoal,
    pending?.sourceUserMessage,
    workflowPlan?.sourceUserMessage,
    goal,
    currentWorkState?.objective,
    workflowPlan?.title,
    pending?.summary,
    fallback,
  )
  return goalText(found) ?? ''
}
