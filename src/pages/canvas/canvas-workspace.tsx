/*
 * Builds one workspace from the host and hands it by context to all that is drawn for the canvas.
 * The layers over the drawing are children of CanvasSurface, which renders them inside the root
 * element that it gives to the engine. ResourcePanel and ImageEditor stand beside that element but
 * read the same context. The workspace lives as long as the mounted component and is disposed with
 * it.
 */
import { useEffect, useState } from 'react'
import type { ReadableStore } from '#shared/kit/store.ts'
import { ProductionEditorHost } from './features/generation/editor/production-editor-host.tsx'
import { NodeFeedbackLayer } from './features/generation/feedback/feedback-layer.tsx'
import { CanvasSurface } from './canvas-surface.tsx'
import { NodeEditors } from './features/editing/node-editors.tsx'
import type { AssistantAttentionState } from './features/media/attention/attention.ts'
import { AssistantAttentionLayer } from './features/media/attention/attention-layer.tsx'
import { MediaWorldLayer } from './features/media/hosts/media-world.tsx'
import { InteractionWorld } from './features/media/interaction-world.tsx'
import { ConnectionPorts } from './features/connections/connection-ports.tsx'
import { ConnectionTargetOutline } from './features/connections/target-feedback.tsx'
import { AddBar } from './features/dock/add-bar.tsx'
import { EmptyCanvasHint } from './features/dock/empty-canvas-hint.tsx'
import { ViewportDock } from './features/dock/viewport-dock.tsx'
import { ImageEditor } from './features/image-editor/image-editor.tsx'
import { PointerMenus } from './features/menus/pointer-menus.tsx'
import { ImageCandidateLayer } from './core/overlay/image-candidate-controls.tsx'
import { ResourcePanel } from './features/resources/resource-panel.tsx'
import { NodeToolbar } from './features/toolbars/node/node-toolbar.tsx'
import { SelectionToolbars } from './features/toolbars/selection/selection-toolbars.tsx'
import { TitleEditor } from './features/toolbars/title-editor.tsx'
import { CanvasFileUpload } from './features/upload/canvas-file-upload.tsx'
import { WorkspaceContext } from './core/workspace-context.ts'
import type { WorkspaceHost } from './core/workspace-host.ts'
import { createWorkspace } from './workspace.ts'
import './workspace.css'

interface CanvasWorkspaceProps {
  /**
   * Read only when the workspace is made: another host passed in a later render changes nothing
   * until the component is mounted anew, for example under another key.
   */
  readonly host: WorkspaceHost
  /** What the assistant is doing on the canvas. */
  readonly attention?: ReadableStore<AssistantAttentionState>
}

export function CanvasWorkspace({ host, attention }: CanvasWorkspaceProps) {
  // The initializer form keeps createWorkspace from running on every render, and the context value
  // stays the same object, so a render here does not by itself make the context's readers render.
  const [workspace] = useState(() => createWorkspace(host))
  // Hands dispose over as the effect's cleanup and does not call it here. It is passed without its
  // object, so it must work without a `this`.
  useEffect(() => workspace.owned.dispose, [workspace])
  return (
    <WorkspaceContext value={workspace}>
      <CanvasSurface>
        {/* Over single nodes */}
        <MediaWorldLayer />
        <InteractionWorld />
        <AssistantAttentionLayer state={attention} />
        <NodeFeedbackLayer />
        <NodeEditors />
        <ImageCandidateLayer />
        <ConnectionTargetOutline />
        <ConnectionPorts />
        <TitleEditor />
        {/* Around the selection */}
        <NodeToolbar />
        <SelectionToolbars />
        <ProductionEditorHost />
        {/* Over the whole canvas */}
        <EmptyCanvasHint />
        <AddBar />
        <ViewportDock />
        <PointerMenus />
        <CanvasFileUpload />
      </CanvasSurface>
      <ResourcePanel />
      <ImageEditor />
    </WorkspaceContext>
  )
}
