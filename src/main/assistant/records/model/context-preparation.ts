/*
 * Checks one step of a turn's context preparation and returns the session with that step held
 * under the turn's id. A turn has one preparation: it starts as preparing, before the turn's
 * request is saved, and ends once as completed, failed or cancelled. The id, source digest and
 * message count given at the start must come back unchanged at the end. A mismatch throws before a
 * new session is built, so the given one is left as it was.
 */
import { projectionDigest } from '#shared/assistant/model/context/contract.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, type Fail, hex64, safeInteger } from '#shared/kit/records.ts'
import type { DerivedRunState } from '../runs/types.ts'
import { harnessIdentifier } from '../tools/clean.ts'
import type { ContextPreparation, HarnessModelSession, ModelSessionEvent, ModelSessionEventType } from './types.ts'

// Before a long conversation is shortened for a turn, the session says so, and how it ended.

const PHASES = {
  'context-preparation-started': 'preparing',
  'context-preparation-completed': 'completed',
  'context-preparation-failed': 'failed',
  'context-preparation-limit': 'failed',
  'context-preparation-cancelled': 'cancelled',
} as const satisfies Partial<Record<ModelSessionEventType, ContextPreparation['phase']>>

export type ContextPreparationEvent = ModelSessionEvent<keyof typeof PHASES>

export const isContextPreparationEvent = (event: ModelSessionEvent): event is ContextPreparationEvent =>
  Object.hasOwn(PHASES, event.type)

const fail: Fail = () => {
  throw codedError('HARNESS_CONTEXT_ACTIVITY_INVALID', 'Context preparation is unconfirmed')
}
const assert = (holds: boolean | undefined): void => {
  if (!holds) fail()
}

const FACTS = ['id', 'sourceDigest', 'sourceMessageCount'] as const

/** The session with one more step of the preparation; `assertActive` refuses work that may no longer begin. */
export function applyContextPreparation(
  session: HarnessModelSession,
  event: ContextPreparationEvent,
  { modelTurns, harness }: Pick<DerivedRunState, 'modelTurns' | 'harness'>,
  assertActive: () => void,
  now: number,
): HarnessModelSession {
  const { localTurnId, id, sourceDigest, sourceMessageCount } = exactRecord(
    event,
    ['type', 'localTurnId', ...FACTS],
    fail,
  )
  const capability = session.authorization?.capability
  // Without projection terms the upper bound below falls to 0, under the lower bound of 1, so no
  // message count passes.
  const terms = capability?.taskProtocol === 'model-task-v5' ? capability.contextProjection : undefined
  const turnId = harnessIdentifier(localTurnId)
  const facts = {
    id: harnessIdentifier(id),
    sourceDigest: hex64(sourceDigest, fail),
    sourceMessageCount: safeInteger(sourceMessageCount, { min: 1, max: terms?.limits.sourceMessages ?? 0 }, fail),
  }
  const phase = PHASES[event.type]
  const held = session.contextPreparations?.[turnId]
  const saved = modelTurns?.turns.find(({ request }) => request.localTurnId === turnId)?.request.input
  const projection = saved?.contextProjection
  if (phase === 'preparing') {
    // The start alone asks whether work may begin; an ending can still be recorded after the run
    // was stopped.
    assertActive()
    const lastTurn = harness?.events.findLast(({ type }) => type === 'turn-started')
    // The preparation must belong to the turn begun last, and come before its request is saved.
    assert(!held && !saved && lastTurn?.type === 'turn-started' && lastTurn.payload.id === turnId)
  } else {
    assert(held?.phase === 'preparing' && FACTS.every((key) => held[key] === facts[key]))
    const isShortened = projection?.segments.some(({ kind }) => kind === 'excerpt')
    const isOwn = projection && FACTS.every((key) => projection[key] === facts[key])
    // Completion needs the saved request to hold an excerpt and these same facts; for the other
    // endings no request may be saved yet.
    assert(phase === 'completed' ? isShortened && isOwn : !saved)
  }
  // An ending keeps the start time of the held step; a limit ends as failed too, and only its
  // reason tells the two apart.
  const preparation: ContextPreparation = {
    ...facts,
    phase,
    startedAt: held?.startedAt ?? now,
    updatedAt: now,
    ...(event.type === 'context-preparation-limit' && { reason: 'protected-limit' }),
    ...(saved && { projectionDigest: projectionDigest(saved) }),
  }
  return { ...session, contextPreparations: { ...session.contextPreparations, [turnId]: preparation } }
}
