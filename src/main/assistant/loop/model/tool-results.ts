/*
 * Turns the tool outcomes recorded in a run's journal into the tool messages that answer a
 * completed model turn. The journal is replayed and its response compared with the turn that was
 * saved, so that results are not attached to a different answer. Then each call is looked up by
 * its local id, cleaned, given its media and tied by a receipt to the journal record that holds
 * it. A mismatch or a gap throws, so the caller gets every answer of the turn or none.
 */
import type { ToolMessage } from '#shared/assistant/model/wire-records.ts'
import { sha256 } from '#primitives'
import { canonicalJson, digest, frozenJsonClone } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { replayHarnessJournal } from '../../records/journal/replay.ts'
import type { HarnessJournalSnapshot } from '../../records/journal/types.ts'
import { harnessModelCallId, projectHarnessModelCalls } from '../../records/model/call-identity.ts'
import type { ModelTurnRecord } from '../../records/model/types.ts'
import { cleanHarnessToolOutcome } from '../../records/tools/clean.ts'
import type { HarnessToolOutcome } from '../../records/tools/types.ts'

/** One tool's answer as the next turn tells it to the model. */
export interface MaterializedResult {
  /** The local call id. */
  readonly localId: string
  readonly outcome: HarnessToolOutcome
  readonly message: ToolMessage
}

export interface ToolResultsInput {
  readonly taskId: string
  /** The turn whose calls were carried out. */
  readonly previous: ModelTurnRecord
  readonly journal: HarnessJournalSnapshot
  /**
   * Unless this is true, an outcome that names assets or sources fails the continuation.
   */
  readonly allowMedia?: boolean
  /** Gives the uploaded assets of the media that an outcome names. */
  readonly resolveSourceMedia?: (localId: string, outcome: HarnessToolOutcome) => readonly string[]
  /** The caller resolves them later. */
  readonly deferSourceMedia?: boolean
}

/**
 * Returns `never`, so it can stand to the right of `??` and end a branch for the type checker.
 */
export function failContinuation(reason: string): never {
  throw codedError(`HARNESS_CONTINUATION_${reason}`)
}

type MediaTerms = Pick<ToolResultsInput, 'allowMedia' | 'resolveSourceMedia' | 'deferSourceMedia'>

/**
 * Without sources the outcome's own assets are the answer. With sources the resolver decides, and
 * failing that a deferral; if the caller gave neither, the media cannot be shown and the call
 * fails.
 */
function mediaOf(localId: string, outcome: HarnessToolOutcome, terms: MediaTerms): readonly string[] {
  // Sources are typed as unknown because the array check below doesn't rely on the declared type.
  const [assets, sources] = [outcome.mediaAssetIds ?? [], outcome.mediaSourceIds] as [readonly string[], unknown]
  if (assets.length === 0 && sources === undefined) return assets
  if (!terms.allowMedia) failContinuation('MEDIA_NOT_CONNECTED')
  if (sources === undefined) return assets
  // An empty list is refused, not read as "no media": a result without sources leaves the field
  // out.
  if (!Array.isArray(sources) || sources.length === 0) failContinuation('MEDIA_NOT_CONNECTED')
  // The resolver's list replaces the outcome's own assets and is not added to them, so it must
  // name everything the model is to see.
  if (terms.resolveSourceMedia) return terms.resolveSourceMedia(localId, outcome)
  return terms.deferSourceMedia ? assets : failContinuation('MEDIA_NOT_CONNECTED')
}

/** Only a result that the journal durably holds can be told to the model; its receipt names that record. */
export function materializeHarnessToolResults(input: ToolResultsInput): readonly MaterializedResult[] {
  const { previous, journal } = input
  const { localTurnId, runDigest } = previous.request
  const state = replayHarnessJournal(journal, input.taskId)
  const response = state.turns.find(({ id }) => id === localTurnId)?.response
  const { completed } = previous
  if (!completed || !response) return failContinuation('SOURCE_CHANGED')
  const { result, calls } = completed
  // Both the calls, in their order, and the text must agree with what the journal recorded for
  // this turn.
  const isSameSource =
    canonicalJson(response.toolCalls) === canonicalJson(projectHarnessModelCalls(localTurnId, calls)) &&
    response.text === result.completion.message.content
  if (!isSameSource) failContinuation('SOURCE_CHANGED')

  function materialize(modelCallId: string): MaterializedResult {
    const localId = harnessModelCallId(localTurnId, modelCallId)
    const recorded = state.toolCalls[localId]?.result ?? failContinuation('RESULT_MISSING')
    const outcome = cleanHarnessToolOutcome(recorded)
    // An uncertain outcome fits neither of the two answers below, and telling the model either one
    // could be false.
    if (outcome.status === 'uncertain') failContinuation('RESULT_UNKNOWN')
    const mediaAssetIds = mediaOf(localId, outcome, input)
    // Finds the event itself, since the replayed state gives the result but not its place in the
    // journal.
    const position = journal.events.findIndex(
      ({ type, payload }) => type === 'tool-result' && payload.callId === localId,
    )
    // Record versions are one ahead of event indexes: the event at index 5 has version 6. A
    // missing event gives position -1, which the next line refuses.
    const eventDigest = journal.records?.find(({ version }) => version === position + 1)?.eventDigest
    if (position < 0 || !matches(eventDigest, HEX64_PATTERN)) return failContinuation('RESULT_NOT_DURABLE')
    // Built from run, call and event digest, so the same record gives the same receipt each time.
    // The id shows its first 48 characters; the `sha256` beside it covers the event's content
    // instead.
    const receipt = digest('assistant-main-tool-result-receipt-v1', { runDigest, localId, eventDigest })
    return {
      localId,
      outcome,
      message: {
        role: 'tool',
        sourceTurnId: result.turnId,
        toolCallId: modelCallId,
        outcome: outcome.status === 'completed' ? 'succeeded' : 'rejected_no_effect',
        resultText: outcome.content,
        mediaAssetIds: [...mediaAssetIds],
        receipt: { id: `hreceipt-${receipt.slice(0, 48)}`, sha256: sha256(canonicalJson(journal.events[position])) },
      },
    }
  }

  // Follows the order of the model's calls, not the order in which the tools finished.
  return frozenJsonClone(calls.map(({ id }) => materialize(id)))
}
