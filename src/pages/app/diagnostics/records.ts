/*
 * Turns the state of a shown canvas into plain objects, one function for each kind of record: an
 * ended node run, an assistant task, a page error and a scene. The functions keep no state; they
 * read the stores and the clock when they are called, so a caller that wants the state of a moment
 * must call them at that moment. Saving and retrying are left to the caller.
 */
import type { GenerationNodeFields } from '#shared/canvas/types.ts'
import type { RuntimeNode, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { resolveNodeDisplayName } from '#shared/canvas/nodes/display-names.ts'
import { asRecord, withoutAbsent } from '#shared/kit/values.ts'
import type { ConversationState } from '../assistant/conversation/conversation.ts'
import { folderName } from '../library/library.ts'
import type { ShownCanvas } from '../stage/shown-canvas.ts'

// The records that a page keeps for developers. The main process takes credentials out of them.

const titlesOf = (canvas: ShownCanvas) => ({
  projectTitle: folderName(canvas.identity.rootPath),
  workflowTitle: canvas.title(),
})

/**
 * The key and the start are those of the run that ended, while the node is its version after the
 * end, from which the outcome is read.
 */
export interface EndedNodeRun {
  readonly executionKey: string
  readonly startedAt: number | undefined
  readonly node: RuntimeNode
}

/**
 * The finish is the time of this call, not one kept in the node. Without a known start the run
 * counts as started at its finish, which gives a duration of 0.
 */
export function runRecord(canvas: ShownCanvas, { executionKey, startedAt, node }: EndedNodeRun) {
  const content = node.content as Partial<GenerationNodeFields>
  const finishedAt = Date.now()
  // A list of assets wins whenever there is one, even an empty one. The single asset is used only
  // without a list.
  const results = content.generatedAssets ?? (content.generatedAsset ? [content.generatedAsset] : [])
  // A finished run reports its text output or, when that is empty, the titles of its assets, one
  // on each line: two assets titled A and B give A and B on two lines. Any other run reports its
  // message instead, and the status `error` is written as `blocked`.
  const isDone = content.runStatus === 'done'
  return {
    runId: executionKey,
    workflow: { id: canvas.identity.workflowId, title: canvas.title() },
    trigger: 'manual',
    startedAt: startedAt ?? finishedAt,
    finishedAt,
    durationMs: finishedAt - (startedAt ?? finishedAt),
    primaryNodes: [
      {
        id: node.id,
        title: resolveNodeDisplayName(node)?.displayName,
        kind: resolveNodeDisplayName(node)?.kind,
        status: content.runStatus === 'error' ? 'blocked' : content.runStatus,
        input: content.prompt,
        output: isDone ? content.artifactOutput || results.map(({ title }) => title).join('\n') : content.runMessage,
      },
    ],
    roleWorkspaces: [],
  }
}

/** What the panel knows of a task. */
export function chatRecord(canvas: ShownCanvas, { thread, runs }: ConversationState, runId: string) {
  // Without a thread or a matching message the texts are empty and the duration is 0.
  const messages = thread?.messages.filter((message) => message.runId === runId) ?? []
  // Joins all messages of one role in the order of the thread, with a blank line between them.
  const textBy = (wanted: string) =>
    messages
      .filter(({ role }) => role === wanted)
      .map(({ body }) => body)
      .join('\n\n')
  // May be absent when the run was never read. The result then counts as not ok and carries no
  // error message.
  const run = runs[runId]
  const finishedAt = Date.now()
  // The first message of the run marks its start: created at 1000 and recorded at 4500, it gives a
  // duration of 3500 ms.
  const startedAt = messages[0]?.createdAt ?? finishedAt
  return {
    chatId: runId,
    assistant: { id: 'canvas-assistant', title: '助手' },
    ...titlesOf(canvas),
    startedAt,
    finishedAt,
    durationMs: finishedAt - startedAt,
    userMessage: textBy('user'),
    contextPackage: { workflowId: canvas.identity.workflowId },
    contextUsage: run?.contextUsage,
    activities: run?.activities,
    result: { ok: run?.status === 'succeeded', error: run?.failure?.message, output: textBy('assistant') },
  }
}

/**
 * The place in the source is known for window errors only; a rejected promise brings just its
 * reason.
 */
export interface PageError {
  readonly source: string
  readonly error: unknown
  readonly fileName?: string
  readonly lineNumber?: number
  readonly columnNumber?: number
}

/**
 * The rest of the error's fields go into the record as they are, so a field added to PageError
 * appears there too.
 */
export function errorRecord(canvas: ShownCanvas, { error, ...place }: PageError) {
  const { nodesById, edgesById, viewport } = canvas.session.sceneStore.getSnapshot()
  // Anything can be thrown. A value that is not an Error is written as a string and has no stack.
  const isError = error instanceof Error
  return withoutAbsent({
    eventId: crypto.randomUUID(),
    level: 'error',
    createdAt: Date.now(),
    message: isError ? `${error.name}: ${error.message}` : String(error),
    stack: isError ? error.stack : undefined,
    ...place,
    context: {
      activeView: 'canvas',
      ...titlesOf(canvas),
      workflowId: canvas.identity.workflowId,
      v2NodeCount: nodesById.size,
      v2EdgeCount: edgesById.size,
      viewportScale: viewport.zoom,
    },
  })
}

/**
 * Keeps where a node is and which asset it shows, but not the rest of its content, such as the
 * prompt.
 */
function snapshotNode({ id, definitionId, frame, content }: RuntimeNode, { selection }: SceneSnapshot) {
  // A generated asset goes before the node's own one. Without an id, no asset is recorded.
  const { id: assetId, title, path } = asRecord(content.generatedAsset ?? content.asset)
  return withoutAbsent({
    id,
    type: definitionId,
    position: { x: frame.x, y: frame.y },
    selected: selection.nodeIds.has(id),
    asset: assetId ? withoutAbsent({ id: assetId, title, path }) : undefined,
  })
}

export function snapshotRecord(canvas: ShownCanvas) {
  // Nodes, selection, edges and viewport come from this one snapshot and so agree with each other.
  // The save status is read from a store of its own.
  const scene = canvas.session.sceneStore.getSnapshot()
  const { x, y, zoom } = scene.viewport
  const nodes = [...scene.nodesById.values()].map((node) => snapshotNode(node, scene))
  const save = canvas.autosave.getSnapshot()
  return {
    snapshotId: crypto.randomUUID(),
    createdAt: Date.now(),
    ...titlesOf(canvas),
    workflowId: canvas.identity.workflowId,
    workflowFileName: canvas.identity.workflowFileName,
    nodes,
    edges: [...scene.edgesById.values()].map(({ id, fromNodeId, toNodeId }) => ({ id, fromNodeId, toNodeId })),
    activeEditor: scene.activeEditor,
    viewport: { x, y, scale: zoom },
    summaryLines: [`保存状态：${save.status}`, `画布修订：${scene.sceneRevision}`, `分组：${scene.groupsById.size}`],
  }
}
