/*
 * Answers assistant commands from one in-memory state, which is replaced rather than mutated. A
 * command is read strictly, recorded, passed to the reaction registered for its type, and then
 * answered with a projection of the state as it stands after that reaction. Changes made through
 * `change` and its two shortcuts also raise the revision and notify listeners. The builders at the
 * top give complete threads and runs, so callers state only what differs.
 */
import type { OpenThread, RunProjection, ThreadProjection } from '#shared/bridge/assistant-projection.ts'
import {
  type FailureStatus,
  PROJECTION_PROTOCOL,
  type RuntimeCommand,
  type RuntimeProjectionEvent,
} from '#shared/bridge/assistant-runtime.ts'
import type { ExecutionModeOffer } from '#shared/assistant/runtime/execution-modes.ts'
import { createRuntimeCommandReader } from '#shared/bridge/runtime-command-reader.ts'
import { type CanvasScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { AssistantPort } from '../conversation/port.ts'

// An assistant runtime in memory: tests, the page of states and measurements run the real panel against it.

export const CANVAS_SCOPE: CanvasScope = Object.freeze({
  workspaceId: 'tessary-local-workspace-v1',
  projectId: 'project-1',
  canvasId: 'canvas-1',
  workflowScopeKey: 'workflow-1',
  workflowId: 'canvas-1',
})

/**
 * `change` is spread last, so its fields win over the defaults, including `scope`. The default
 * scope is that of `CANVAS_SCOPE`, even for a runtime created with another one.
 */
export function openThread(threadId: string, change: Partial<OpenThread> = {}): OpenThread {
  return {
    scope: { ...CANVAS_SCOPE, threadId },
    title: '新任务',
    state: 'active',
    updatedAt: 1,
    activeRunId: null,
    runIds: [],
    messages: [],
    hasEarlier: false,
    submissions: [],
    queueOrder: [],
    terminalCanvasRecoveries: [],
    providerCanvasRecoveries: [],
    ...change,
  }
}

/**
 * Defaults describe a run that waits for the model and has shown nothing yet. Fields given in
 * `change` replace the defaults whole; nested objects are not merged.
 */
export function runProjection(runId: string, change: Partial<RunProjection> = {}): RunProjection {
  return {
    runId,
    kind: 'model-task',
    status: 'waiting-model',
    goalRevision: 1,
    stopRequested: false,
    interrupted: false,
    items: [],
    nextCursor: null,
    timeline: [],
    processGroups: [],
    activities: [],
    failure: null,
    clarification: null,
    confirmation: null,
    pendingAction: null,
    undo: 'none',
    generationRecovery: null,
    executionRecovery: null,
    contextUsage: null,
    ...change,
  }
}

/**
 * Left out, `offer` is answered as null, `migrationRequired` as false and `unreadableThreadCount`
 * as 0.
 */
export interface StandInState {
  readonly threads: Readonly<Record<string, OpenThread>>
  readonly runs: Readonly<Record<string, RunProjection>>
  readonly offer?: ExecutionModeOffer | null
  readonly migrationRequired?: boolean
  readonly unreadableThreadCount?: number
}

export type StandInCommand = UnknownRecord & { readonly type: RuntimeCommand['type'] }
/** Answers how the command fails, or changes the state and answers nothing. */
export type Reaction = (command: StandInCommand) => FailureStatus | 'lost' | 'unreadable' | void

/** As strict as the main process. */
const readCommand = createRuntimeCommandReader('STAND_IN_REQUEST_INVALID')

/** The newest messages that one read brings. */
const PAGE = 50

export function createStandInRuntime(initial: StandInState, scope = CANVAS_SCOPE) {
  let state = initial
  let revision = 0
  const listeners = new Set<(event: RuntimeProjectionEvent) => void>()
  const commands: StandInCommand[] = []
  const reactions = new Map<string, Reaction>()
  // Computed once and put into answers and events alike, so both name the canvas by the same
  // digest.
  const canvasScopeDigest = scopeDigest(scope)

  // `toSorted` copies, and it is stable: threads with equal times keep the order in which the
  // state lists them.
  const newestFirst = () => Object.values(state.threads).toSorted((a, b) => b.updatedAt - a.updatedAt)

  // Cuts the page that ends just before the message `before`, or at the newest message without it.
  // Of 120 messages, the first read gives indexes 70 to 119; asking again before the message at
  // index 70 gives 20 to 69, and then 0 to 19 with `hasEarlier` false.
  function threadPage(thread: OpenThread, before: string | undefined): OpenThread {
    const end =
      before === undefined ? thread.messages.length : thread.messages.findIndex((each) => each.messageId === before)
    const start = Math.max(0, end - PAGE)
    return { ...thread, messages: thread.messages.slice(start, end), hasEarlier: start > 0 }
  }

  // Ids without a run in the state are left out rather than reported as failed reads, so a thread
  // may name runs that were never defined.
  const details = (runIds: readonly string[]) =>
    Object.fromEntries(
      runIds.flatMap((runId) => {
        const projection = state.runs[runId]
        return projection
          ? [[runId, { readFailed: false as const, runtimeProtocol: 'main-harness-v1' as const, projection }]]
          : []
      }),
    )

  // `read-run` gets runs only and must name one in its scope. Other commands get the thread they
  // concern with its last run, and `open-canvas` gets the thread list as well.
  function projectionAfter(command: StandInCommand): ThreadProjection {
    const head = { canvasScopeDigest, projectionRevision: revision }
    const about = command['scope'] as { threadId?: string; runId?: string } | undefined
    if (command.type === 'read-run') return { ...head, runs: details([about!.runId!]) }
    const threads = newestFirst()
    const activeThreadId = threads.find((thread) => thread.state === 'active')?.scope.threadId ?? null
    // The thread named in the scope wins, then the one named on the command itself, then the
    // newest active one. An archived thread is therefore never the default.
    const threadId = about?.threadId ?? (command['threadId'] as string | undefined) ?? activeThreadId
    const thread = threadId === null ? undefined : state.threads[threadId]
    const canvas = {
      threads: threads
        .filter((each) => each.state !== 'deleted')
        .map((each) => ({
          threadId: each.scope.threadId,
          title: each.title,
          state: each.state,
          updatedAt: each.updatedAt,
          activeRunId: each.activeRunId,
        })),
      activeThreadId,
      unreadableThreadCount: state.unreadableThreadCount ?? 0,
      migrationRequired: state.migrationRequired ?? false,
      routesNewTasks: true,
    }
    // Without a matching thread, for instance in an empty state, `thread` and `runs` are absent
    // instead of null.
    return {
      ...head,
      ...(command.type === 'open-canvas' && { canvas }),
      ...(thread && {
        thread: threadPage(thread, command['beforeMessageId'] as string | undefined),
        runs: details(thread.runIds.slice(-1)),
      }),
    }
  }

  async function answer(raw: RuntimeCommand): Promise<unknown> {
    const command = readCommand(raw) as unknown as StandInCommand
    // Recorded before the reaction runs, so tests also find the commands that were then refused or
    // whose answer was lost.
    commands.push(command)
    await Promise.resolve()
    // The reaction comes before the projection is built, so a reaction that changes the state is
    // already visible in the answer to its own command.
    const failure = reactions.get(command.type)?.(command)
    if (failure === 'lost') throw new Error('The answer was lost.')
    if (failure === 'unreadable') {
      // This reaction fits only commands whose scope names a run: the answer itself succeeds, but
      // that run is marked as unreadable.
      const { runId } = command['scope'] as { readonly runId: string }
      const runs = { [runId]: { readFailed: true } }
      return { ok: true, status: 'ready', projection: { canvasScopeDigest, projectionRevision: revision, runs } }
    }
    return failure
      ? { ok: false, status: failure, reasonClass: 'STAND_IN' }
      : { ok: true, status: 'ready', projection: projectionAfter(command) }
  }

  const port: AssistantPort = {
    assistantRuntimeCommand: answer as AssistantPort['assistantRuntimeCommand'],
    onAssistantRuntimeProjection(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    subscribeAssistantRuntime: async () => ({ ok: true }),
    unsubscribeAssistantRuntime: async () => ({ ok: true }),
    canContinueInBackground: async () => ({ allowed: true }),
    readExecutionModes: async () => state.offer ?? null,
    // Clears the flag without raising the revision or telling listeners; a page sees it with its
    // next `open-canvas`.
    async startStorageMove() {
      state = { ...state, migrationRequired: false }
      return { ok: true, status: 'succeeded', copiedBytes: 1, totalBytes: 1 }
    },
    readHistoryMedia: async () => ({ ok: false, reason: 'unavailable' }),
  }

  /** Changes the state and tells the pages, as the main process does. */
  function change(next: (current: StandInState) => StandInState, threadId: string, runId?: string): void {
    state = next(state)
    // State and revision are both set before listeners are called, so a listener that reads back
    // at once gets the new data under the revision it was told.
    revision += 1
    const event = {
      protocol: PROJECTION_PROTOCOL,
      canvasScopeDigest,
      threadId,
      projectionRevision: revision,
      reason: 'run',
    } as const
    // `runId` is left off the event when only the thread changed, instead of being sent as
    // undefined.
    for (const listener of listeners) listener({ ...event, ...(runId && { runId }) })
  }

  return Object.freeze({
    port,
    commands,
    change,
    changeRun: (threadId: string, runId: string, next: Partial<RunProjection>) =>
      change(
        (current) => ({ ...current, runs: { ...current.runs, [runId]: { ...current.runs[runId]!, ...next } } }),
        threadId,
        runId,
      ),
    // A thread that does not exist yet is created from the `openThread` defaults, so this also
    // adds threads.
    changeThread: (threadId: string, next: Partial<OpenThread>) =>
      change(
        (current) => ({
          ...current,
          threads: {
            ...current.threads,
            [threadId]: { ...(current.threads[threadId] ?? openThread(threadId)), ...next },
          },
        }),
        threadId,
      ),
    /** What a command does instead of nothing. */
    on: (type: RuntimeCommand['type'], reaction: Reaction) => void reactions.set(type, reaction),
    // Gives the current state object; later changes replace it, so a kept reference stays as it
    // was.
    getState: () => state,
  })
}

export type StandInRuntime = ReturnType<typeof createStandInRuntime>
