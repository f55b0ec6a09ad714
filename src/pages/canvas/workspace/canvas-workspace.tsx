/*
 * Creates the workspace for a host and provides it through context to the canvas surface, the
 * layers inside it and the resource panel. The components take no props here, so context is how
 * they get at the shared state. The layers in the surface go from those over single nodes, through
 * those around the selection, to those over the whole canvas; where stacking is equal, later
 * siblings paint over earlier ones. The resource panel stands outside the surface but still inside
 * the provider.
 */
import { useEffect, useState } from 'react'
import { ProductionEditorHost } from '../nodes/editor/production-editor-host.tsx'
import { NodeFeedbackLayer } from '../nodes/feedback/feedback-layer.tsx'
import { CanvasSurface } from './canvas-surface.tsx'
import { NodeEditors } from './editing/node-editors.tsx'
import { AssistantAttentionLayer } from './media/attention/attention-layer.tsx'
import { MediaWorldLayer } from './media/hosts/media-world.tsx'
import { InteractionWorld } from './media/interaction-world.tsx'
import { ConnectionPorts } from './connections/connection-ports.tsx'
import { ConnectionTargetOutline } from './connections/target-feedback.tsx'
import { AddBar } from './dock/add-bar.tsx'
import { EmptyCanvasHint } from './dock/empty-canvas-hint.tsx'
import { FirstLinkHint } from './dock/first-link-hint.tsx'
import { ViewportDock } from './dock/viewport-dock.tsx'
import { PointerMenus } from './menus/pointer-menus.tsx'
import { ImageCandidateLayer } from './overlay/image-candidate-controls.tsx'
import { ResourcePanel } from './resources/resource-panel.tsx'
import { NodeToolbar } from './toolbars/node/node-toolbar.tsx'
import { SelectionToolbars } from './toolbars/selection/selection-toolbars.tsx'
import { TitleEditor } from './toolbars/title-editor.tsx'
import { CanvasFileUpload } from './upload/canvas-file-upload.tsx'
import { WorkspaceContext } from './workspace-context.ts'
import type { WorkspaceHost } from './workspace-host.ts'
import { createWorkspace } from './workspace.ts'
import './workspace.css'

export function CanvasWorkspace({ host }: { readonly host: WorkspaceHost }) {
  // The initializer keeps one workspace for the life of the component, so a different `host` prop
  // in a later render has no effect; another canvas needs a remount, for instance through a `key`.
  const [workspace] = useState(() => createWorkspace(host))
  // The effect does nothing on mount; it returns `dispose` as its cleanup, which releases what the
  // core owns.
  useEffect(() => workspace.owned.dispose, [workspace])
  return (
    <WorkspaceContext value={workspace}>
      <CanvasSurface>
        {/* Over single nodes */}
        <MediaWorldLayer />
        <InteractionWorld />
        <AssistantAttentionLayer />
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
        <FirstLinkHint />
        <AddBar />
        <ViewportDock />
        <PointerMenus />
        <CanvasFileUpload />
      </CanvasSurface>
      <ResourcePanel />
    </WorkspaceContext>
  )
}
