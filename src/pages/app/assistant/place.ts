/*
 * Adapts an open canvas to the narrow `AssistantPlace` interface the assistant works with. The
 * scope is settled first, since without it there is no place at all. After that the object holds
 * no canvas data of its own: its methods read the session's draft, the selection or the workspace
 * at the moment they are called, so answers follow later edits.
 */
import { buildReferenceAttachments } from '#shared/assistant/nodes/reference-attachments.ts'
import { expectedScope } from '#shared/assistant/scopes/canvas-scope.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import { orNull } from '#shared/kit/records.ts'
import type { CanvasScope } from '#shared/kit/runtime-scopes.ts'
import { buildAssistantCanvasContext } from '#pages/assistant/gateway/capture/canvas-binding.ts'
import { createCanvasCapture } from '#pages/assistant/gateway/capture/canvas-capture.ts'
import { buildSafeCanvasSummary } from '#pages/assistant/gateway/capture/safe-summary.ts'
import type { AssistantCanvasHost } from '#pages/assistant/gateway/types.ts'
import type { ChatCanvas } from '#pages/canvas/core/workspace-host.ts'
import type { ShownCanvas } from '../stage/shown-canvas.ts'
import type { AssistantPlace } from './conversation/port.ts'
import { readOldConversations } from './old-conversations.ts'

export interface PlaceNeeds {
  readonly canvas: Pick<ShownCanvas, 'identity' | 'keepGrant' | 'scopeKey' | 'session' | 'storedDraft'>
  readonly host: AssistantCanvasHost
  readonly undo: AssistantPlace['undo']
  readonly settle?: AssistantPlace['settle']
  readonly projectKey: string
  /** The workspace over the canvas, once it stands. */
  readonly getChatCanvas: () => ChatCanvas | null
}

/** The key of a project canvas holds its folder's `identityKey`; without that the canvas has no scope yet. */
export function scopeOfCanvas(
  { canvasId, storageKind }: ShownCanvas['identity'],
  workflowScopeKey: string,
  projectIdentityKey: string,
): CanvasScope | null {
  // Only project canvases are held back here; for other storage kinds an empty folder key goes on
  // to `expectedScope` unchanged.
  if (storageKind === 'project' && projectIdentityKey === '') return null
  return expectedScope({ storageKind, canvasId, workflowScopeKey, projectIdentityKey })
}

export function createAssistantPlace(needs: PlaceNeeds): AssistantPlace | null {
  const { canvas, getChatCanvas, host, projectKey, settle, undo } = needs
  const { identity, scopeKey, session, storedDraft } = canvas
  const scope = scopeOfCanvas(identity, scopeKey, projectKey)
  // Callers must handle null, which here means that the canvas has no scope yet.
  if (!scope) return null
  const capture = createCanvasCapture()

  return Object.freeze<AssistantPlace>({
    scope,
    scopeKey,
    describe: (ids) => buildReferenceAttachments(session.readDraft(), ids),
    // Nodes come before groups, both here and in `selectedIds`, so the two lists share one order
    // by kind.
    listIds() {
      const { groups, nodes } = session.readDraft()
      return [...nodes, ...groups].map(({ id }) => id)
    },
    selectedIds() {
      const { groupIds, nodeIds } = session.sceneStore.getSnapshot().selection
      return [...nodeIds, ...groupIds]
    },
    summarize() {
      // A message is worth sending also when its canvas cannot be described.
      const captured = orNull(() => capture(host, scope.workflowScopeKey))
      // With nothing captured, the context stays empty and the summary below is still built from
      // it, so `summarize` has an answer in that case too.
      const context = captured && orNull(() => buildAssistantCanvasContext(captured))
      return buildSafeCanvasSummary(context) as unknown as JsonObject
    },
    // The workspace may stand only after this place was made, so it is asked for on each call.
    // Until then revealing does nothing and importing gives an empty list.
    revealNode: (nodeId) => getChatCanvas()?.revealNode(nodeId),
    readOldConversations: () =>
      readOldConversations(storedDraft, session.readDraft().assistantTaskLedger?.threadKernel, scope),
    importFiles: async (files) => getChatCanvas()?.importFiles(files) ?? [],
    keepGrant: canvas.keepGrant,
    settle,
    undo,
  })
}
