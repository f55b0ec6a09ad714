/*
 * Plans how a turn's conversation fits the context, then saves the request that carries the plan.
 * A short conversation goes straight to planning and saving; a long one is wrapped in a
 * preparation that opens before the plan and is closed as completed, cancelled, limited or failed.
 * The session holds the phase of that preparation, and each change of it is followed by a notice.
 * Callers with a request already saved use finishSavedContext instead, which closes what was left
 * open.
 */
import { hash } from '#shared/assistant/model/context/contract.ts'
import {
  needsContextPreparation,
  prepareContextProjection,
  PROTECTED_LIMIT,
} from '#shared/assistant/model/context/plan.ts'
import type { ModelTurnCapability, TurnInput } from '#shared/assistant/model/wire-records.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { ContextPreparationEvent } from '../../records/model/context-preparation.ts'
import type {
  HarnessModelSession,
  HarnessModelTurnRequest,
  ModelSessionEvent,
  ModelTurnRecord,
} from '../../records/model/types.ts'
import type { AssistantRun } from '../../records/runs/types.ts'

// Under task protocol 5 every turn is sealed with a plan for its conversation. When the plan shortens anything, the
// session shows it to the user while it is made. A saved request always wins: nothing is planned for it again.

export interface ContextState {
  readonly scope: RunScope
  readonly session: () => Promise<HarnessModelSession>
  /** Refuses unless the run may still begin work. */
  readonly active: (signal?: AbortSignal) => Promise<AssistantRun>
  readonly run: () => Promise<AssistantRun | null>
  readonly write: (event: ModelSessionEvent) => Promise<unknown>
  readonly turn: (localTurnId: string) => Promise<ModelTurnRecord | null>
  readonly saveRequest: (request: HarnessModelTurnRequest) => Promise<ModelTurnRecord>
}

type Notify = (notice: { readonly type: 'context-preparation' }) => void

export interface SealedRequest {
  readonly state: ContextState
  readonly source: TurnInput
  readonly capability: ModelTurnCapability
  /** The body of the turn before, or null. */
  readonly previous: TurnInput | null
  readonly localTurnId: string
  readonly signal?: AbortSignal
  readonly notify: Notify
  readonly makeRequest: (body: TurnInput) => HarnessModelTurnRequest
}

const NOTICE = Object.freeze({ type: 'context-preparation' } as const)

/** Ends a preparation that was left open although its request is saved. */
export async function finishSavedContext(
  state: Pick<ContextState, 'session' | 'write'>,
  { localTurnId, input }: HarnessModelTurnRequest,
  notify: Notify,
): Promise<void> {
  const session = await state.session()
  // Makes the call harmless to repeat: a turn without a preparation, or with one already ended,
  // writes nothing and sends no notice.
  if (session.contextPreparations?.[localTurnId]?.phase !== 'preparing') return
  // The facts come from the saved request itself, so they match the plan that was really stored.
  const { id, sourceDigest, sourceMessageCount } = input.contextProjection!
  await state.write({ type: 'context-preparation-completed', localTurnId, id, sourceDigest, sourceMessageCount })
  notify(NOTICE)
}

export async function sealContextRequest(request: SealedRequest): Promise<ModelTurnRecord> {
  const { state, source, capability, previous, localTurnId, signal, notify, makeRequest } = request
  const session = await state.session()
  const sourceDigest = hash(source.input.messages)
  // Depends on the scope, the turn and the messages alone, so a retry of the same turn gets the
  // same id, while a changed conversation gets another.
  const identity = digest('main-context-preparation-v1', { scope: state.scope, localTurnId, sourceDigest })
  const id = `context-${identity.slice(0, 48)}`
  const facts = { localTurnId, id, sourceDigest, sourceMessageCount: source.input.messages.length }
  const isOrganized = needsContextPreparation(source, capability.contextProjection!)

  async function begin(): Promise<void> {
    // An open preparation with the same id is taken up again without a second start event. One
    // that has ended, or belongs to other messages, is a conflict.
    const held = session.contextPreparations?.[localTurnId]
    if (!held) await state.write({ type: 'context-preparation-started', ...facts })
    else if (held.phase !== 'preparing' || held.id !== id) throw codedError('HARNESS_CONTEXT_PREPARATION_CONFLICT')
    notify(NOTICE)
  }

  // Checks the run twice: before the plan, to spare the work, and after it, because a stop may
  // arrive meanwhile and must keep the request from being saved.
  async function seal(): Promise<ModelTurnRecord> {
    await state.active(signal)
    const fundingRevision = session.taskStatus?.fundingRevision ?? 0
    const { body } = prepareContextProjection({ source, capability, previous, fundingRevision, id })
    await state.active(signal)
    return state.saveRequest(makeRequest(body))
  }

  async function endingOf(failure: unknown): Promise<ContextPreparationEvent['type']> {
    // The stop is looked at first, since it may itself be what caused the failure.
    if (signal?.aborted || (await state.run())?.stopIntent) return 'context-preparation-cancelled'
    return errorCode(failure) === PROTECTED_LIMIT ? 'context-preparation-limit' : 'context-preparation-failed'
  }

  if (!isOrganized) return seal()
  // Stays outside the try: after a conflict here, no ending may be written over a preparation that
  // this call did not open.
  await begin()
  try {
    const saved = await seal()
    await finishSavedContext(state, saved.request, notify)
    return saved
  } catch (failure) {
    // A failed save may still have stored the request, so the store is asked before an ending is
    // chosen. Marking it failed would contradict the saved turn.
    const saved = await state.turn(localTurnId)
    if (saved) await finishSavedContext(state, saved.request, notify)
    else {
      await state.write({ type: await endingOf(failure), ...facts })
      notify(NOTICE)
    }
    // Rethrown even when a saved request was found; the caller must read that request for itself.
    throw failure
  }
}
