import type {
  CanvasProjection,
  OpenThread,
  ProjectedMessage,
  ProjectedSubmission,
  RunDetail,
  RunProjection,
  ThreadProjection,
} from '#shared/bridge/assistant-projection.ts'
import { TERMINAL_STATUSES } from '#shared/assistant/runtime/run-terms.ts'
import { equalValues } from '#shared/canvas/scene/freeze.ts'
import { isOneOf } from '#shared/kit/values.ts'

/** What the page knows of the assistant's memory of one canvas. */
export interface HeldProjection {
  readonly canvasScopeDigest: string
  /** The thread on the screen; a new one is known to nobody else before its first message. */
  readonly threadId: string
  readonly canvas: CanvasProjection | null
  readonly thread: OpenThread | null
  readonly runs: Readonly<Record<string, RunProjection>>
  /** At which revision each of them was read. */
  readonly runRevisions: Readonly<Record<string, number>>
  readonly harnessRuns: ReadonlySet<string>
  readonly revision: number
}

export const emptyProjection = (canvasScopeDigest: string, threadId: string): HeldProjection => ({
  canvasScopeDigest,
  threadId,
  canvas: null,
  thread: null,
  runs: {},
  runRevisions: {},
  harnessRuns: new Set(),
  revision: 0,
})

export const hasEnded = (run: Pick<RunProjection, 'status'> | undefined): boolean =>
  run !== undefined && isOneOf(run.status, TERMINAL_STATUSES)

/** A message that the user has yet to say what it is meant for. */
export const awaitsChoice = ({ classification, state }: ProjectedSubmission): boolean =>
  classification === 'pending' && isOneOf(state, ['received', 'waiting-choice'])

/** Messages that did not change stay the same objects, so their elements are not drawn again. */
function keepKnown(known: readonly ProjectedMessage[], read: readonly ProjectedMessage[]): ProjectedMessage[] {
  const byId = new Map(known.map((message) => [message.messageId, message]))
  return read.map((message) => {
    const before = byId.get(message.messageId)
    return before && equalValues(before, message) ? before : message
  })
}

function mergeThread(held: OpenThread | null, read: OpenThread, before: string | undefined): OpenThread {
  if (!held) return read
  const messages = keepKnown(held.messages, read.messages)
  if (before !== undefined) {
    const known = new Set(messages.map(({ messageId }) => messageId))
    const later = held.messages.filter(({ messageId }) => !known.has(messageId))
    return { ...held, messages: [...messages, ...later], hasEarlier: read.hasEarlier }
  }
  // Pages that were read before stay, unless so much was written since that a gap would open.
  const start = held.messages.findIndex(({ messageId }) => messageId === messages[0]?.messageId)
  return start > 0
    ? { ...read, messages: [...held.messages.slice(0, start), ...messages], hasEarlier: held.hasEarlier }
    : { ...read, messages }
}

const isReadable = (entry: [string, RunDetail]): entry is [string, Extract<RunDetail, { readFailed: false }>] =>
  !entry[1].readFailed

/** `before` marks an answer that brings earlier messages. What could not be read keeps its place. */
export function applyProjection(held: HeldProjection, read: ThreadProjection, before?: string): HeldProjection {
  if (read.canvasScopeDigest !== held.canvasScopeDigest || read.readFailed) return held
  // An answer that was read before the one already shown would take something back.
  const isStale = read.projectionRevision < held.revision
  const isShownThread = read.thread?.scope.threadId === held.threadId
  const readRuns = Object.entries(read.runs ?? {})
    .filter(isReadable)
    .filter(([runId]) => read.projectionRevision >= (held.runRevisions[runId] ?? 0))
  const protocols = readRuns.filter(([, { runtimeProtocol }]) => runtimeProtocol).map(([runId]) => runId)
  const thread =
    read.thread && isShownThread && (!isStale || before !== undefined)
      ? mergeThread(held.thread, read.thread, before)
      : held.thread
  return {
    ...held,
    canvas: (!isStale && read.canvas) || held.canvas,
    thread,
    ...(readRuns.length > 0 && {
      runs: { ...held.runs, ...projectionsOf(readRuns) },
      runRevisions: {
        ...held.runRevisions,
        ...Object.fromEntries(readRuns.map(([runId]) => [runId, read.projectionRevision])),
      },
    }),
    harnessRuns: protocols.every((runId) => held.harnessRuns.has(runId))
      ? held.harnessRuns
      : new Set([...held.harnessRuns, ...protocols]),
    revision: Math.max(held.revision, read.projectionRevision),
  }
}

const projectionsOf = (runs: readonly [string, { readonly projection: RunProjection }][]) =>
  Object.fromEntries(runs.map(([runId, { projection }]) => [runId, projection]))
