/*
 * Applies one recorded generation event to a run's draft. The payload brings the event as JSON
 * text, together with the version that the state is to reach; the text is read, its drafts are
 * restored, and the event goes to the one reducer for its type. Reducers work on a shallow copy of
 * the previous state and share a context with the replayed harness journal. Version, event log and
 * frozen state are written back only after the reducer has returned, so a throw leaves the draft
 * with its former generations.
 */
import { frozenJsonClone, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { isHarnessRun } from '../harness/owned-run.ts'
import { replayHarnessJournal } from '../journal/replay.ts'
import type { RunReducer } from '../runs/types.ts'
import { applyEdit } from './edits.ts'
import { applyImageEvent } from './images/transport.ts'
import { applyMediaIntent } from './media/intent.ts'
import { assertMaterializedMedia } from './media/materialized.ts'
import type { MediaTransportState } from './media/run.ts'
import { applyMediaRunEvent, initial } from './media/transport.ts'
import { applyDecision, applyOffer } from './offers.ts'
import type { MainGenerationPlan } from './plan.ts'
import { applyAmendment, applyPause } from './spending/pauses.ts'
import { BEGINNING, withStage } from './stages.ts'
import { readStoredEvent, restoreDrafts } from './stored-drafts.ts'
import { applyReferences } from './submission/reference-events.ts'
import { applyMainGenerationV2 } from './submission/submission-events.ts'
import { applyVoiceConsent } from './submission/voice-events.ts'
import type { GenerationDraftState, GenerationEvent, GenerationReduction, MainGenerationState } from './types.ts'

export const GENERATION_KIND = 'harness-generation-recorded'
/**
 * Counted in UTF-8 bytes and not in characters: 16 MiB, at which a Chinese character takes three.
 * A text of exactly this size still passes.
 */
export const MAX_EVENT_BYTES = 16_777_216
/**
 * Object.freeze does not reach the inner list and record, and this one object stands in for every
 * draft without generations. Reducers must therefore replace `events` and `operations`, not write
 * into them.
 */
export const NO_GENERATIONS: MainGenerationState = Object.freeze({ version: 0, events: [], operations: {} })

export function failState(): never {
  throw codedError('HARNESS_GENERATION_STATE_UNCONFIRMED')
}

/** New containers over the old facts: a reducer replaces rows, and never changes one. */
export const copyGenerationState = (previous: MainGenerationState): GenerationDraftState =>
  ({ ...previous }) as GenerationDraftState

type Context<Type extends GenerationEvent['type']> = GenerationReduction<
  Extract<GenerationEvent, { readonly type: Type }>
>

const isFirstRun = ({ generationRun }: MainGenerationPlan) => generationRun?.schema === 'main-generation-run-binding-v1'

/**
 * A stage counts only for an operation that was approved and whose tool call the journal shows as
 * started.
 */
function applyStage({ state, event, kernel, live }: Context<'stage'>): void {
  const { callId, stage } = snapshotExact(event, ['type', 'callId', 'stage']) as unknown as typeof event
  const operation = state.operations[callId]
  const isRunning = operation?.decision?.decision === 'approve' && kernel.toolCalls[callId]?.started
  if (!operation || !isRunning) return failState()
  // Only the phases in BEGINNING need a run that still goes on. Other phases are not held to it
  // here, so an outcome can be recorded after a stop.
  if (BEGINNING.includes(stage.phase)) live()
  const { plan, mediaTransport } = operation
  if (stage.phase === 'materialized' && stage.result.ok && isFirstRun(plan)) {
    assertMaterializedMedia(plan, stage.result, (mediaTransport ?? initial) as MediaTransportState)
  }
  state.operations = { ...state.operations, [callId]: withStage(operation, stage) ?? failState() }
}

/** Both protocols report under one name. */
function applyMedia(context: Context<'media'>): void {
  // An unknown call also goes to the second protocol's reducer, as only a known plan of the first
  // one is taken here.
  const operation = context.state.operations[context.event.callId]
  if (operation && isFirstRun(operation.plan)) applyMediaRunEvent(context)
  else applyMainGenerationV2(context)
}

/**
 * The type allows gaps; an event whose type has no entry is refused by applyGeneration.
 */
const REDUCERS: { readonly [Type in GenerationEvent['type']]?: (context: Context<Type>) => void } = {
  offered: (context) => applyOffer(context, failState),
  decided: (context) => applyDecision(context, failState),
  stage: applyStage,
  image: applyImageEvent,
  media: applyMedia,
  'media-intent': applyMediaIntent,
  'generation-v2': applyMainGenerationV2,
  'generation-reference': applyReferences,
  'voice-consent': applyVoiceConsent,
  'spending-paused': applyPause,
  'spending-amended': applyAmendment,
  'user-amended': applyEdit,
}

/** The reducer of `harness-generation-recorded`. */
export const applyGeneration: RunReducer = (draft, payload) => {
  const { version, eventJson, now } = snapshotExact(payload, ['version', 'eventJson', 'now'])
  const { record, harness, originalDrafts } = draft
  const previous = draft.mainGenerations ?? NO_GENERATIONS
  // The version must be exactly one higher: after version 4 only 5 is taken, so a repeated or
  // skipped event is refused. The first event of a run has version 1.
  const isNext = isHarnessRun(draft) && version === previous.version + 1 && Number.isSafeInteger(now)
  const isText = typeof eventJson === 'string' && Buffer.byteLength(eventJson) <= MAX_EVENT_BYTES
  if (!isNext || !isText) return failState()
  const event = restoreDrafts(readStoredEvent(eventJson) ?? failState(), originalDrafts) as GenerationEvent
  const kernel = replayHarnessJournal(harness ?? { version: 0, events: [] }, record.scope.runId)
  const state = copyGenerationState(previous)
  // Without the own-key test, a type such as 'toString' would find an inherited function and run
  // it as a reducer.
  const reduce = Object.hasOwn(REDUCERS, event.type) ? REDUCERS[event.type] : undefined
  const context = {
    state,
    event,
    derived: draft,
    kernel,
    now: now as number,
    // Asked by the reducer and not beforehand, since some events may still arrive after a stop.
    live: () => (record.stopIntent || record.terminal || kernel.stopped || kernel.terminal ? failState() : undefined),
  }
  if (!reduce) return failState()
  ;(reduce as (context: GenerationReduction) => void)(context)
  state.version = version as number
  // The log keeps the text as it came, not the event with its drafts restored.
  state.events = [...previous.events, eventJson]
  draft.mainGenerations = frozenJsonClone(state) as unknown as MainGenerationState
}
