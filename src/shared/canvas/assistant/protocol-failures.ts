/*
 * Reads assistant protocol failures from stored data and adds new ones to the task ledger. Both
 * paths go through one normalizer, so a recorded failure meets the same rules as one read back.
 * Recording puts the newest first, and the list is cut to 24 entries from the front, so the oldest
 * go. The ledger passed in is not changed; a recorded failure gives a new ledger object.
 */
import { asList, asRecord, choiceOr, isFiniteNumber, withoutAbsent } from '#shared/kit/values.ts'
import { choice, filled, positive } from '../draft/fields.ts'
import { identifier, objectId, shortText, shortTexts } from './readers.ts'
import type { AssistantTaskLedger, ProtocolFailure } from './types.ts'

export const FAILURE_CATEGORIES = [
  'absent',
  'malformed',
  'missing-field',
  'invalid-value',
  'mixed',
  'unknown',
  'retired',
  'type-mismatch',
  'unbound-proposal',
  'protected-contract-overflow',
  'execution-block',
  'permission-block',
] as const
const OUTCOMES = ['repair-requested', 'recovered', 'blocked'] as const
const ROUTES = ['protocol-repair', 'proposal-binding', 'confirm-workflow-plan', 'ordinary'] as const
const MAX_FAILURES = 24
const MAX_ACTION_TYPES = 16

/** The types are kept as they came: an unknown one may be what went wrong. */
const actionTypeTexts = (value: unknown) => shortTexts(value, 80, MAX_ACTION_TYPES)

export function normalizeProtocolFailure(value: unknown): ProtocolFailure | undefined {
  const failure = asRecord(value)
  const id = identifier(failure.id)
  const category = choice(failure.category, FAILURE_CATEGORIES)
  const outcome = choice(failure.outcome, OUTCOMES)
  const createdAt = positive(failure.createdAt)
  if (!id || !category || !outcome || !createdAt) return undefined
  // From here on a bad field costs only itself. The correction count is a flag in number form: 3
  // becomes 1, while 0.5, a text or nothing becomes 0.
  return withoutAbsent<ProtocolFailure>({
    id,
    category,
    outcome,
    routeKind: choiceOr(failure.routeKind, ROUTES, 'ordinary'),
    createdAt,
    correctionCount: isFiniteNumber(failure.correctionCount) && failure.correctionCount >= 1 ? 1 : 0,
    expectedActionTypes: actionTypeTexts(failure.expectedActionTypes),
    observedActionTypes: filled(actionTypeTexts(failure.observedActionTypes)),
    rejectedActionType: shortText(failure.rejectedActionType, 80),
    executionKey: identifier(failure.executionKey),
    proposalId: objectId(failure.proposalId, 180),
    stepId: objectId(failure.stepId, 80),
  })
}

export const readProtocolFailures = (value: unknown): ProtocolFailure[] =>
  asList(value)
    .flatMap((failure) => normalizeProtocolFailure(failure) ?? [])
    .slice(0, MAX_FAILURES)

export type FailureToRecord = Partial<Omit<ProtocolFailure, 'id' | 'correctionCount'>> & {
  readonly correctionCount?: number
}

export function recordProtocolFailure(
  ledger: AssistantTaskLedger | null | undefined,
  failure: FailureToRecord,
): AssistantTaskLedger {
  const createdAt = positive(failure.createdAt) ?? Date.now()
  const current = ledger ?? emptyLedger(createdAt)
  const known = current.protocolFailures ?? []
  // The count of known failures keeps ids apart within one millisecond: with two known, a 'mixed'
  // failure ends in "-2-mixed". At the full 24 the count stands still, so the same time and
  // category give the same id, and the filter below replaces that entry instead of holding it
  // twice.
  const id = `assistant-protocol-failure-${createdAt.toString(36)}-${known.length.toString(36)}-${failure.category}`
  const recorded = normalizeProtocolFailure({ ...failure, id, createdAt })
  // A failure without a usable category or outcome leaves the ledger as it was, its time included.
  if (!recorded) return current
  const protocolFailures = [recorded, ...known.filter((each) => each.id !== id)].slice(0, MAX_FAILURES)
  return { ...current, protocolFailures, updatedAt: createdAt, version: 1 }
}

export const emptyLedger = (now: number): AssistantTaskLedger => ({ status: 'idle', updatedAt: now, version: 1 })
