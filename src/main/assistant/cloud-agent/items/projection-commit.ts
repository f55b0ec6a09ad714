import type { ProviderStreamV1Event } from '#shared/assistant/provider/stream-types.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { ProviderProcessRunState } from '../types.ts'
import type { DurableEntry } from './runtime-checks.ts'
import type { ContinuationBoundary } from './stream-consumer.ts'

// What the service sent becomes what the user reads. The run remembers an event as shown only after its text is stored;
// after a crash between the two it is shown again, which writes nothing twice.

/** Empty after anything that is no text. */
export type ContentType = 'reasoning_delta' | 'answer_delta' | ''

type EventFromEntry = (entry: DurableEntry) => ProviderStreamV1Event
type Project = (entry: DurableEntry, event: ProviderStreamV1Event) => Promise<void>

const contentTypeOf = ({ type }: ProviderStreamV1Event): ContentType =>
  type === 'reasoning_delta' || type === 'answer_delta' ? type : ''

export interface ProjectionBatch {
  /** In the order of their sequences. */
  readonly entries: readonly DurableEntry[]
  readonly eventFromEntry: EventFromEntry
  readonly project: Project
  /** Answers once everything that was projected is stored. */
  readonly drain: () => Promise<void>
  readonly record: (entries: readonly DurableEntry[]) => Promise<unknown>
  /** What the last batch ended with. */
  readonly lastContentType?: ContentType
}

export async function commitAssistantProviderProjectionBatchV1(batch: ProjectionBatch): Promise<ContentType> {
  const { drain, entries, eventFromEntry, project, record } = batch
  let channel = batch.lastContentType ?? ''
  let pending: DurableEntry[] = []

  async function commitPending(): Promise<void> {
    if (pending.length === 0) return
    await drain()
    const projected = pending
    pending = []
    await record(projected)
  }

  for (const entry of entries) {
    const event = eventFromEntry(entry)
    const type = contentTypeOf(event)
    if (type === '') await commitPending()
    else if (channel !== '' && type !== channel) await drain()
    await project(entry, event)
    if (type === '') await record([entry])
    else pending.push(entry)
    channel = type
  }
  await commitPending()
  return channel
}

interface ProjectedEvent {
  readonly sequence: number
  readonly eventDigest: string
}

export interface ProjectionRecording {
  readonly processRunStore: {
    readonly recordProjectedBatch?: (
      input: RecordedIdentity & { readonly entries: readonly ProjectedEvent[]; readonly now: number },
    ) => Promise<ProviderProcessRunState>
    readonly recordProjected: (
      input: RecordedIdentity & ProjectedEvent & { readonly now: number },
    ) => Promise<ProviderProcessRunState>
  }
  readonly scope: RunScope
  readonly requestId: string
  readonly providerRunId: string
  readonly entries: readonly DurableEntry[]
  readonly eventFromEntry: EventFromEntry
  readonly now: () => number
}

type RecordedIdentity = Pick<ProjectionRecording, 'scope' | 'requestId' | 'providerRunId'>

/** Answers the run's state after the last of them. */
export async function recordAssistantProviderProjectionEntriesV1(
  recording: ProjectionRecording,
): Promise<ProviderProcessRunState | undefined> {
  const { eventFromEntry, now, processRunStore, providerRunId, requestId, scope } = recording
  const identity = { scope, requestId, providerRunId }
  const entries = recording.entries.map((entry) => {
    const { sequence } = eventFromEntry(entry)
    return { sequence, eventDigest: entry.eventDigest }
  })
  if (processRunStore.recordProjectedBatch) {
    return processRunStore.recordProjectedBatch({ ...identity, entries, now: now() })
  }
  let state: ProviderProcessRunState | undefined
  for (const entry of entries) state = await processRunStore.recordProjected({ ...identity, ...entry, now: now() })
  return state
}

export type AdvanceContinuation = (boundary: ContinuationBoundary) => Promise<void>

/** The call of a tool, which ends one train of thought; null for any other event. */
export function continuationBoundaryOf(
  { eventDigest }: DurableEntry,
  { payload, sequence, type }: ProviderStreamV1Event,
): ContinuationBoundary | null {
  const isCall = type === 'tool' && payload.phase === 'call_start'
  return isCall ? Object.freeze({ type, sequence, eventDigest }) : null
}

/** Brings a new consumer to where the last one was. */
export async function replayAssistantProviderProjectedContentV1(
  entries: readonly DurableEntry[],
  projectedSequence: number,
  eventFromEntry: EventFromEntry,
  project: Project,
  drain: () => Promise<void>,
  advanceProviderContinuation?: AdvanceContinuation,
): Promise<void> {
  for (const entry of entries.slice(0, projectedSequence)) {
    const event = eventFromEntry(entry)
    const boundary = continuationBoundaryOf(entry, event)
    if (boundary) await advanceProviderContinuation?.(boundary)
    if (contentTypeOf(event) !== '') await project(entry, event)
  }
  await drain()
}
