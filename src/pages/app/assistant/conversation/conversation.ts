import type { ThreadProjection } from '#shared/bridge/assistant-projection.ts'
import {
  CANVAS_GRANT_LOST,
  type RuntimeAnswer,
  type RuntimeCommand,
  type RuntimeCommands,
  type RuntimeProjectionEvent,
} from '#shared/bridge/assistant-runtime.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import { type RunScope, scopeDigest, type ThreadScope } from '#shared/kit/runtime-scopes.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { AssistantPlace, AssistantPort } from './port.ts'
import { createProjectionReader, type ProjectionReader } from './projection-reader.ts'
import { applyProjection, emptyProjection, hasEnded, type HeldProjection } from './projection-state.ts'

const READS = ['open-canvas', 'read-thread', 'read-run'] as const

/** A message on its way to the main process. */
export interface SentMessage {
  readonly messageId: string
  readonly body: string
  readonly attachmentRefs: readonly string[]
  readonly createdAt: number
}

export interface ConversationState extends HeldProjection {
  /** "absent" as long as the main process answers no assistant request. */
  readonly phase: 'absent' | 'loading' | 'ready' | 'failed'
  readonly place: AssistantPlace | null
  readonly outbox: SentMessage | null
  /** The last failure, in a sentence for the user. */
  readonly problem: string
  readonly loadsEarlier: boolean
  /** Threads that were written to while another one, or none, was on the screen. */
  readonly unread: ReadonlySet<string>
}

export type Answer<Type extends keyof RuntimeCommands> = RuntimeAnswer<Type>

/** The shown canvas's threads, kept up to date. Commands answer with the state after them. */
export interface Conversation extends ReadableStore<ConversationState> {
  readonly patch: (change: Partial<ConversationState>) => void
  readonly show: (place: AssistantPlace | null) => void
  /** After the page has taken a new grant, which ends its subscription. */
  readonly reconnect: () => void
  readonly command: <Type extends keyof RuntimeCommands>(
    type: Type,
    fields: RuntimeCommands[Type]['fields'],
    before?: string,
  ) => Promise<Answer<Type>>
  /** What the model is told of the canvas. Before a run of the cloud service the canvas comes to rest. */
  readonly summarizeCanvas: (place?: AssistantPlace) => Promise<JsonObject>
  readonly threadScope: (threadId?: string) => ThreadScope
  readonly runScope: (runId: string) => RunScope
  readonly refresh: () => void
  readonly openThread: (threadId: string) => void
  readonly newThread: () => void
  /** Once, when it comes into view. */
  readonly loadRun: (runId: string) => void
  readonly readRun: (runId: string) => Promise<boolean>
  readonly loadEarlier: () => Promise<void>
}

export interface ConversationNeeds {
  readonly port: AssistantPort
  readonly newId?: () => string
  readonly wait?: (milliseconds: number) => Promise<void>
}

/** Enough for the steps of one run; its answer comes with the thread. */
const ITEMS_READ = 100

const NOTHING_SHOWN: ConversationState = Object.freeze({
  ...emptyProjection('', ''),
  phase: 'absent',
  place: null,
  outbox: null,
  problem: '',
  loadsEarlier: false,
  unread: new Set<string>(),
})

/** The list may be older than the shown thread, or newer. */
function workingThreads({ canvas, thread }: HeldProjection): ReadonlySet<string> {
  const listed = canvas?.threads.filter(({ activeRunId }) => activeRunId).map(({ threadId }) => threadId) ?? []
  return new Set(thread?.activeRunId ? [...listed, thread.scope.threadId] : listed)
}

/** Threads that had a working run before and have none now. */
export function settledThreads(before: HeldProjection, after: HeldProjection): readonly string[] {
  const working = workingThreads(after)
  return [...workingThreads(before)].filter((threadId) => !working.has(threadId))
}

export function createConversation({ port, newId = () => crypto.randomUUID(), wait }: ConversationNeeds): Conversation {
  const { getSnapshot, subscribe, set } = createStore(NOTHING_SHOWN)
  const patch = (change: Partial<ConversationState>) => set({ ...getSnapshot(), ...change })
  const readingRuns = new Set<string>()
  let reader: ProjectionReader | null = null
  let stopListening = () => {}
  let isSubscribed = false
  /** The goal of the working run when its thread was read last: another goal came with another message. */
  let goalRead = 0

  function threadScope(threadId = getSnapshot().threadId): ThreadScope {
    const { place } = getSnapshot()
    if (!place) throw new Error('No canvas is shown.')
    return { ...place.scope, threadId }
  }
  const runScope = (runId: string): RunScope => ({ ...threadScope(), runId })

  function take(projection: ThreadProjection, before?: string): void {
    const state = getSnapshot()
    const next = applyProjection(state, projection, before)
    if (next === state) return
    const unread = new Set([...state.unread, ...settledThreads(state, next)])
    unread.delete(next.threadId)
    const arrived = next.thread && [...next.thread.messages, ...next.thread.submissions.map(toMessage)]
    const hasArrived = arrived?.some(({ messageId }) => messageId === state.outbox?.messageId)
    set({ ...state, ...next, unread, outbox: hasArrived ? null : state.outbox })
  }

  const command: Conversation['command'] = async (type, fields, before) => {
    const { place } = getSnapshot()
    const ask = () => port.assistantRuntimeCommand({ type, ...fields } as unknown as RuntimeCommand<typeof type>)
    let answer = await ask()
    // Another program was at the canvas's file or renamed its folder, or nobody was at the canvas for hours. Only what the
    // user does or waits for is worth a look at the file: it may show that the canvas has to go on in a copy.
    const isAwaited = !isOneOf(type, READS) || Boolean(getSnapshot().thread?.activeRunId)
    if (!answer.ok && answer.reasonClass === CANVAS_GRANT_LOST && isAwaited && place?.keepGrant) {
      await place.keepGrant()
      answer = await ask()
    }
    // Another canvas may be shown by now.
    if (answer.ok && getSnapshot().place === place)
      take((answer as { projection: ThreadProjection }).projection, before)
    return answer as Answer<typeof type>
  }

  async function readCanvas(): Promise<boolean> {
    const { place, threadId, canvas, thread } = getSnapshot()
    if (!place) return true
    const isKnown = thread !== null || canvas?.threads.some((each) => each.threadId === threadId)
    let answer: Answer<'open-canvas'>
    try {
      answer = await command('open-canvas', { canvasScope: place.scope, ...(isKnown && { threadId }) })
    } catch (error) {
      // Nobody answers these requests: there is no assistant, and no reason to ask again.
      if (getSnapshot().phase === 'absent') return true
      throw error
    }
    const state = getSnapshot()
    if (state.place !== place) return true
    if (!answer.ok) {
      patch({ phase: state.canvas ? 'ready' : 'failed' })
      return false
    }
    if (answer.projection.readFailed) return false
    if (state.phase !== 'ready') adoptActiveThread(answer.projection)
    return isSubscribed || follow(place)
  }

  /** The canvas opens with the thread that was used last. */
  function adoptActiveThread(projection: ThreadProjection): void {
    const { canvas, threadId } = getSnapshot()
    patch({ phase: 'ready', threadId: (!getSnapshot().thread && canvas?.activeThreadId) || threadId })
    take(projection)
  }

  /** What happened between the first read and the subscription comes with one more read. */
  async function follow(place: AssistantPlace): Promise<boolean> {
    isSubscribed = true
    const answer = await port.subscribeAssistantRuntime({ canvasScope: place.scope }).catch(() => null)
    if (getSnapshot().place !== place) return true
    isSubscribed = answer?.ok === true
    if (isSubscribed) reader?.wantCanvas()
    return isSubscribed
  }

  async function readRun(runId: string): Promise<boolean> {
    const answer = await command('read-run', { scope: runScope(runId), limit: ITEMS_READ })
    // While the disk is full, for one, a run cannot be read.
    return answer.ok && !answer.projection.readFailed && answer.projection.runs?.[runId]?.readFailed !== true
  }

  function isAtWork(runId: string): boolean {
    const { runs, thread } = getSnapshot()
    const run = runs[runId]
    return thread?.activeRunId === runId && !!run && !hasEnded(run) && run.goalRevision === goalRead
  }

  function onNotice({ canvasScopeDigest, threadId, runId }: RuntimeProjectionEvent): void {
    const state = getSnapshot()
    if (canvasScopeDigest !== state.canvasScopeDigest) return
    reader?.onNotice(threadId === state.threadId ? runId : undefined)
  }

  function startReading(): void {
    reader?.dispose()
    reader = createProjectionReader({
      async readCanvas() {
        const wasRead = await readCanvas()
        const { runs, thread } = getSnapshot()
        goalRead = runs[thread?.activeRunId ?? '']?.goalRevision ?? 0
        return wasRead
      },
      readRun,
      isAtWork,
      ...(wait && { wait }),
    })
    reader.wantCanvas()
  }

  return Object.freeze<Conversation>({
    getSnapshot,
    subscribe,
    patch,
    command,
    threadScope,
    runScope,
    refresh: () => reader?.wantCanvas(),
    readRun,
    async summarizeCanvas(place = getSnapshot().place!) {
      const { canvas, harnessRuns, runs, thread } = getSnapshot()
      const active = thread?.activeRunId ?? ''
      const isOfCloud = canvas?.routesNewTasks === false || (runs[active] !== undefined && !harnessRuns.has(active))
      // A message is worth sending also when the canvas cannot be saved.
      if (isOfCloud) await place.settle?.().catch(() => {})
      return place.summarize()
    },
    show(place) {
      reader?.dispose()
      reader = null
      stopListening()
      stopListening = () => {}
      if (isSubscribed) void port.unsubscribeAssistantRuntime().catch(() => {})
      isSubscribed = false
      const { phase } = getSnapshot()
      if (!place) return set({ ...NOTHING_SHOWN, phase: phase === 'absent' ? 'absent' : 'loading' })
      set({
        ...NOTHING_SHOWN,
        ...emptyProjection(scopeDigest(place.scope), newId()),
        phase: phase === 'absent' ? 'absent' : 'loading',
        place,
      })
      stopListening = port.onAssistantRuntimeProjection(onNotice)
      startReading()
    },
    reconnect() {
      isSubscribed = false
      reader?.wantCanvas()
    },
    openThread(threadId) {
      const state = getSnapshot()
      if (threadId === state.threadId) return
      const unread = new Set(state.unread)
      unread.delete(threadId)
      patch({ threadId, thread: null, runs: {}, outbox: null, problem: '', unread })
      reader?.wantCanvas()
    },
    newThread() {
      const { thread } = getSnapshot()
      // One that is still empty serves.
      if (thread) patch({ threadId: newId(), thread: null, runs: {}, outbox: null, problem: '' })
    },
    loadRun(runId) {
      if (getSnapshot().runs[runId] || readingRuns.has(runId)) return
      readingRuns.add(runId)
      void readRun(runId)
        .catch(() => {})
        .finally(() => readingRuns.delete(runId))
    },
    async loadEarlier() {
      const { thread, loadsEarlier, place } = getSnapshot()
      const before = thread?.messages[0]?.messageId
      if (!thread?.hasEarlier || loadsEarlier || before === undefined) return
      patch({ loadsEarlier: true })
      await command('read-thread', { scope: thread.scope, beforeMessageId: before }, before).catch(() => {})
      if (getSnapshot().place === place) patch({ loadsEarlier: false })
    },
  })
}

const toMessage = ({ submissionId }: { readonly submissionId: string }) => ({ messageId: submissionId })
