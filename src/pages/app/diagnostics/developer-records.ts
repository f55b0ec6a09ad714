/*
 * Writes diagnostic records of node runs, assistant tasks, page errors and canvas scenes through
 * the bridge, as long as the settings allow it and a canvas of a project is shown. Changes of the
 * stage or the settings choose which canvas has its runs followed, and changes of the conversation
 * are compared with the state before them to find tasks that ended. Errors and snapshots come in
 * through the two returned methods. Each path asks recordedCanvas for permission first and ends in
 * keep, which builds the record, retries a busy save and swallows failures.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { RunFields } from '#shared/canvas/types.ts'
import { cloudHasDeveloperPermission } from '#shared/models/cloud/cloud-settings.ts'
import { withRetries } from '#shared/kit/waiting.ts'
import type { SettingsAccess } from '#pages/canvas/core/workspace-host.ts'
import { type Conversation, settledThreads } from '../assistant/conversation/conversation.ts'
import type { ShownCanvas } from '../stage/shown-canvas.ts'
import type { Stage } from '../stage/stage.ts'
import { chatRecord, type EndedNodeRun, errorRecord, type PageError, runRecord, snapshotRecord } from './records.ts'

export interface DeveloperRecordsNeeds {
  readonly bridge: Pick<
    DesktopBridge,
    'saveRunDiagnostic' | 'saveChatDiagnostic' | 'saveRendererDiagnostic' | 'saveCanvasSnapshotDiagnostic'
  >
  readonly settings: Pick<SettingsAccess, 'getSnapshot' | 'subscribe'>
  readonly stage: Pick<Stage, 'getSnapshot' | 'subscribe'>
  readonly conversation: Pick<Conversation, 'getSnapshot' | 'subscribe' | 'readRun'>
}

/** Nothing here ever throws, and nothing waits for it but an export. */
export interface DeveloperRecords {
  readonly noteError: (error: PageError) => void
  readonly takeSnapshot: () => Promise<void>
}

/**
 * The shape that the four save methods of the bridge share, so that keep can serve them all. An
 * answer that is not ok and has no status is the one worth trying again.
 */
type Save = (
  folderPath: string,
  record: object,
  retainCount: number,
) => Promise<{ readonly ok: boolean; readonly status?: string }>

/**
 * One gap for all errors together, whatever their source or message.
 */
const BETWEEN_ERRORS_MS = 1000
/** The save that follows a run holds the project's files, and the requests do not wait for them. */
const MAX_TRIES = 8
/**
 * Multiplied by the number of the try, so the waits grow: 250 ms at a count of 1, 750 ms at a
 * count of 3.
 */
const PAUSE_MS = 250

/** Calls back for each run that a user started and that ended while the canvas was shown. */
function followRuns({ session: { sceneStore } }: ShownCanvas, onEnded: (run: EndedNodeRun) => void): () => void {
  // Starts from the nodes as they are now, so runs that ended before the canvas was followed are
  // not reported.
  let seen = sceneStore.getSnapshot().nodesById
  return sceneStore.subscribe(() => {
    const nodes = sceneStore.getSnapshot().nodesById
    // During a gesture `seen` stays where it was. The next call after the gesture then compares
    // across the whole of it, and no ended run is lost.
    if (nodes === seen || sceneStore.hasActiveGesture()) return
    const before = seen
    seen = nodes
    for (const id of nodes.changedKeys(before)) {
      // The key is read from the earlier version of the node, because the end of a run shows in
      // the key being gone or replaced. A node that is new has no earlier version and drops out at
      // the check for a key.
      const { runExecutionKey, runOwner, runStartedAt } = (before.get(id)?.content ?? {}) as RunFields
      const node = nodes.get(id)
      // A deleted node leaves nothing to describe. Runs of the assistant are left out, while a run
      // without an owner counts as the user's.
      if (!node || !runExecutionKey || runOwner === 'assistant') continue
      // The same key on both sides means that something else about the node changed and the run
      // goes on.
      if ((node.content as RunFields).runExecutionKey === runExecutionKey) continue
      onEnded({ executionKey: runExecutionKey, startedAt: runStartedAt, node })
    }
  })
}

/** While a developer wants them, the page records what happens on the canvas of a project. */
export function createDeveloperRecords(needs: DeveloperRecordsNeeds): DeveloperRecords {
  const { bridge, settings, stage, conversation } = needs

  // Answers null unless the switch is on, the cloud settings grant the permission and the canvas
  // belongs to a project. It is asked afresh for each record, so a changed setting counts from the
  // next one.
  function recordedCanvas(): ShownCanvas | null {
    const { developerDiagnosticsEnabled, cloud } = settings.getSnapshot()
    const { shown } = stage.getSnapshot()
    const isRecorded = developerDiagnosticsEnabled && cloudHasDeveloperPermission(cloud)
    return isRecorded && shown?.identity.storageKind === 'project' ? shown : null
  }

  // Never rejects, since building the record happens inside the try as well. That is why callers
  // may drop the promise with `void`.
  async function keep(save: Save, { identity }: ShownCanvas, createRecord: () => object): Promise<void> {
    try {
      // Built once, before the first try: repeated tries send the same id and times.
      const record = createRecord()
      const { developerDiagnosticsRetainCount } = settings.getSnapshot()
      await withRetries({
        attempt: () => save(identity.rootPath, record, developerDiagnosticsRetainCount),
        pauseAfter(outcome, count) {
          // Only a refusal without a status is tried again. A rejected call or an answer with a
          // status gets no further pause, nor does a count that has reached 8.
          const isBusy = outcome.status === 'fulfilled' && !outcome.value.ok && outcome.value.status === undefined
          return isBusy && count < MAX_TRIES ? PAUSE_MS * count : undefined
        },
      })
    } catch {
      // A record that cannot be kept is no concern of the work that it tells of.
    }
  }

  let followed: ShownCanvas | null = null
  let stopFollowing = () => {}
  function followCanvas(): void {
    const canvas = recordedCanvas()
    // Stage and settings also report changes that leave the canvas the same. Following it anew
    // would reset the nodes to compare with and could miss a run that ended.
    if (canvas === followed) return
    stopFollowing()
    followed = canvas
    // The callback holds on to this canvas, so the record names the one that the run belonged to.
    stopFollowing = canvas
      ? followRuns(canvas, (run) => void keep(bridge.saveRunDiagnostic, canvas, () => runRecord(canvas, run)))
      : () => {}
  }

  let lastState = conversation.getSnapshot()
  function followTasks(): void {
    // The last state moves on before any early return. Otherwise a later call would compare with
    // an outdated state.
    const [before, state] = [lastState, conversation.getSnapshot()]
    lastState = state
    const { thread } = before
    const canvas = recordedCanvas()
    // The run id comes from the earlier state, where the run was still active. A changed place
    // means that the user went elsewhere, not that the task ended.
    if (!canvas || !thread?.activeRunId || state.place !== before.place) return
    if (state.threadId === before.threadId && settledThreads(before, state).includes(before.threadId))
      void keepTask(canvas, thread.activeRunId)
  }

  async function keepTask(canvas: ShownCanvas, runId: string): Promise<void> {
    const { place } = conversation.getSnapshot()
    // How it ended may not have been read yet.
    await conversation.readRun(runId).catch(() => false)
    // Read again after the wait, to include what readRun brought in. If the conversation has
    // changed its place meanwhile, nothing is written.
    const state = conversation.getSnapshot()
    if (state.place === place) await keep(bridge.saveChatDiagnostic, canvas, () => chatRecord(canvas, state, runId))
  }

  async function takeSnapshot(): Promise<void> {
    const canvas = recordedCanvas()
    if (canvas) await keep(bridge.saveCanvasSnapshotDiagnostic, canvas, () => snapshotRecord(canvas))
  }

  // Lets the first error through, however early it comes.
  let lastErrorAt = -Infinity
  function noteError(error: PageError): void {
    const canvas = recordedCanvas()
    // Dropped errors do not extend the gap: of errors at 5000, 5400 and 6100 ms, the first and the
    // third are recorded.
    if (!canvas || performance.now() - lastErrorAt < BETWEEN_ERRORS_MS) return
    lastErrorAt = performance.now()
    // As keep never rejects, the snapshot follows even when the error itself could not be saved.
    // It asks for the shown canvas again.
    void keep(bridge.saveRendererDiagnostic, canvas, () => errorRecord(canvas, error)).then(takeSnapshot)
  }

  stage.subscribe(followCanvas)
  settings.subscribe(followCanvas)
  conversation.subscribe(followTasks)
  // The subscriptions report changes only, so a canvas that is already shown has to be picked up
  // here.
  followCanvas()
  return Object.freeze({ noteError, takeSnapshot })
}

/** Errors that nothing in the page caught, and those that took a part of it off the screen. */
export function watchPageErrors({ noteError }: DeveloperRecords): void {
  // The browser may give no error object, for instance for a script from another origin, and then
  // the message stands in for it.
  addEventListener('error', ({ error, message, filename, lineno, colno }) =>
    noteError({
      source: 'window-error',
      error: (error as unknown) ?? message,
      fileName: filename,
      lineNumber: lineno,
      columnNumber: colno,
    }),
  )
  addEventListener('unhandledrejection', ({ reason }) => noteError({ source: 'unhandled-rejection', error: reason }))
}
