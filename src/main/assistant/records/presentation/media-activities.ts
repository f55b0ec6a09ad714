/*
 * Tracks media from preparation to being read by the model, and words the result as activity rows.
 * The layout assigns a source to the turn that first shows it; the phase is then judged from the
 * upload entry, the evidence of what a request included, and the journal's replies. Media of the
 * opening message are summed up separately as one preparation with at most one row. Labels are cut
 * and masked before they leave.
 */
import { publicText } from '#shared/assistant/formats/public-data.ts'
import { cleanMediaPreparations, type MainActivity } from '#shared/assistant/presentation/main-activities.ts'
import type { ActivityPhase } from '#shared/assistant/presentation/activity-phases.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { HarnessJournalSnapshot } from '../journal/types.ts'
import type { HarnessMediaUploadEntry, MediaEvidence, MediaUploads } from '../media/types.ts'
import type { HarnessModelSession } from '../model/types.ts'
import type { AssistantRun, DerivedRunState } from '../runs/types.ts'
import { mediaActivityId, preparationActivityId } from './activity-ids.ts'
import { isOver } from './streamed-text.ts'
import type { MediaPresentationSource, MessageMediaPresentation } from './types.ts'

// How far each medium is on its way to the model.

const MAX_LABEL = 60
const HISTORY = '历史 · '

export interface MediaActivityInput {
  readonly run: AssistantRun
  readonly journal: HarnessJournalSnapshot
  readonly session: HarnessModelSession
  readonly sources: readonly MediaPresentationSource[]
  readonly uploads: MediaUploads
  readonly evidence: MediaEvidence
}

interface MediaPlace {
  readonly source: MediaPresentationSource
  /** The turn that first shows the medium to the model. */
  readonly turnId: string
  readonly turnOrdinal: number
  /** Among the media of that turn. */
  readonly index: number
}

export interface MediaLayout {
  readonly stride: number
  readonly rows: readonly MediaPlace[]
  readonly modelOrdinals: ReadonlySet<number>
}

export function mediaActivityLayout(
  { events }: Pick<HarnessJournalSnapshot, 'events'>,
  sources: readonly MediaPresentationSource[],
): MediaLayout {
  // The ordinal is the position among all journal events, counted from 1, not among turns: a turn
  // started by the fifth event has ordinal 5.
  const turns = events.flatMap(({ type, payload }, position) =>
    type === 'turn-started' ? [{ ...payload, ordinal: position + 1 }] : [],
  )
  // One source that arrives after a turn switches the whole layout to the larger cap and stride.
  const arriveLater = sources.some(({ afterLocalTurnId }) => afterLocalTurnId !== undefined)
  const taken = new Map<string, number>()
  const rows = sources.slice(0, arriveLater ? 64 : 4).flatMap((source): readonly MediaPlace[] => {
    const { afterLocalTurnId } = source
    // A source that arrives after a turn belongs to the turn with the next index. If that turn has
    // not started yet, the source gets no row for now.
    const before = turns.find(({ id }) => id === afterLocalTurnId)
    const next = before && turns.find(({ index }) => index === before.index + 1)
    const turn = afterLocalTurnId === undefined ? turns[0] : next
    if (!turn) return []
    const index = taken.get(turn.id) ?? 0
    taken.set(turn.id, index + 1)
    return [{ source, turnId: turn.id, turnOrdinal: turn.ordinal, index }]
  })
  const modelOrdinals = new Set(rows.map(({ turnOrdinal }) => turnOrdinal))
  // The stride exceeds the cap, so the media of two turns cannot overlap in number. With stride 8,
  // the third medium of a turn at event 5 gets 5 * 8 + 2 + 1 = 43, and event 6 starts at 49.
  return { stride: arriveLater ? 128 : 8, rows, modelOrdinals }
}

export function publicLabel(label: string): string {
  // Cut by code points so that no surrogate pair is split. The drive path mask runs last, on the
  // text that will be shown.
  const cut = [...label].slice(0, MAX_LABEL).join('')
  return publicText(cut.replace(/[\u0000-\u001f\u007f]/g, ' '), 2 * MAX_LABEL).replace(
    /\b[A-Za-z]:\/[^\s"'<>]*/g,
    '[本地路径已隐藏]',
  )
}

function phaseOf(
  { run, journal, session, evidence }: MediaActivityInput,
  turnId: string,
  upload: HarnessMediaUploadEntry | undefined,
): ActivityPhase {
  // The evidence names turns by the id in the acknowledgement, not by the local id, so the session
  // turn has to translate between them.
  const turn = session.turns[turnId]
  const isIncluded = evidence.snapshot?.items.some(
    (item) => item.id === upload?.assetId && item.turnId === turn?.ack?.turnId && item.requestState === 'included',
  )
  const hasReply = journal.events.some(({ type, payload }) => type === 'turn-result' && payload.id === turnId)
  // Being included in a request is not enough: the turn must also have a result. This comes before
  // the tests for an end, so a medium that was read stays read after the run stops.
  if (isIncluded && hasReply) return 'media-read'
  // A run can succeed without evidence that the medium was included, and this must be tested ahead
  // of the general stop to be told apart from it.
  if (run.terminal?.status === 'succeeded' && !isIncluded) return 'media-unconfirmed'
  if (isOver(run) || journal.stopRequested) return 'media-stopped'
  if (isIncluded && (turn?.sequence ?? 0) > 0) return 'media-reading'
  // From here on the upload's state decides; a source without an upload entry counts as still
  // being prepared.
  if (isOneOf(upload?.state, ['metadata-verified', 'reused'])) return 'media-submitting'
  return isOneOf(upload?.state, ['requested', 'acknowledged']) ? 'media-uploading' : 'media-preparing'
}

/** `turnOrdinal` is where the row's turn began in the journal. */
export function projectMediaActivities(input: MediaActivityInput): readonly (MainActivity & { turnOrdinal: number })[] {
  const { run, journal, sources, uploads } = input
  const { stride, rows } = mediaActivityLayout(journal, sources)
  return rows.map(({ source, turnId, turnOrdinal, index }) => ({
    id: mediaActivityId(run.scope, source.sourceId),
    ordinal: turnOrdinal * stride + index + 1,
    phase: phaseOf(input, turnId, uploads.entries[source.sourceId]),
    label: publicLabel(source.label),
    turnOrdinal,
  }))
}

/** Without the media of the thread's history that are shown already under the same name. */
export const visibleMediaSources = (
  sources: readonly MediaPresentationSource[],
  { entries }: Pick<MediaUploads, 'entries'>,
): readonly MediaPresentationSource[] =>
  sources.filter(({ sourceId, label, type, afterLocalTurnId }) => {
    const { state, originalSourceId } = entries[sourceId] ?? {}
    // Only reused media with the history prefix can be hidden. A source without an upload entry
    // has no state and so stays.
    if (state !== 'reused' || !label.startsWith(HISTORY)) return true
    const original = sources.find((source) => source.sourceId === originalSourceId)
    // Label, type and arrival must all agree with the original. If the original is not in the
    // list, the source stays, so the medium does not vanish altogether.
    const isSame = original?.label === label && original.type === type && original.afterLocalTurnId === afterLocalTurnId
    return !isSame
  })

export const empty: MessageMediaPresentation = Object.freeze({ preparations: Object.freeze([]), activity: null })

function shownPhase({ record, modelSession, mainMessageMediaPreparation }: DerivedRunState) {
  const { terminal, stopIntent } = record
  // The run can fail over its media without the preparation itself saying so; the reason code
  // shows this, provided that nothing was dispatched to the model.
  const failedBefore =
    terminal?.status === 'failed' && !modelSession?.dispatched && terminal.reasonCode.startsWith('main-message-media-')
  // The caller must have ruled out a missing preparation, as `projectMessageMediaPreparation` does
  // by returning `empty` first.
  const { phase } = mainMessageMediaPreparation!
  if (phase === 'failed' || failedBefore) return 'failed'
  if (phase === 'ready') return 'ready'
  return stopIntent ? 'stopped' : 'preparing'
}

/** The media of the message that began the run. */
export function projectMessageMediaPreparation(derived: DerivedRunState): MessageMediaPresentation {
  const { record, mainMessageMediaPreparation: preparation, mainMediaSources } = derived
  const { messageId, sources = [] } = preparation?.intent ?? {}
  if (messageId === undefined || sources.length === 0) return empty
  // Counts the sources that already have an entry in the run's media sources. Two out of five read
  // '2/5 份' while preparing, and '5份素材' in the other phases.
  const prepared = sources.filter(({ sourceId }) => mainMediaSources?.sources[sourceId]).length
  const total = sources.length
  const phase = shownPhase(derived)
  const activity: MainActivity = {
    id: preparationActivityId(record.scope, messageId),
    ordinal: 1,
    phase: phase === 'failed' ? `input-media-${preparation!.failure ?? 'source-unavailable'}` : `input-media-${phase}`,
    label: phase === 'preparing' ? `${prepared}/${total} 份` : `${total}份素材`,
  }
  // The preparation is reported for local media too, but the activity row appears only if at least
  // one source is remote.
  return Object.freeze({
    preparations: cleanMediaPreparations([{ messageId, phase, prepared, total }]),
    activity: sources.some(({ remote }) => remote) ? Object.freeze(activity) : null,
  })
}
