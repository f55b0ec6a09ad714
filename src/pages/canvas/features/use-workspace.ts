/*
 * Describes the object through which components reach the core and the features of the shown
 * canvas, and gives them a hook for it. The hook reads the same context as useCore and only widens
 * the type, with no check at run time. A provider must therefore supply the complete workspace, or
 * a feature read from it would be undefined. The feature imports are types alone and vanish when
 * compiled, so using this hook does not load the feature modules.
 */
import { useCore } from '../core/workspace-context.ts'
import type { AssistantFocusCueController } from '../core/focus/focus-cue-controller.ts'
import type { WorkspaceCore } from '../core/workspace-core.ts'
import type { EditCommands } from './commands/edit-commands.ts'
import type { NodeCreation } from './commands/node-creation.ts'
import type { ResourcePanelActions } from './commands/resource-actions.ts'
import type { createConnections } from './connections/connections.ts'
import type { createEditing } from './editing/editing.ts'
import type { ProductionEditors } from './generation/editor/production-editors.ts'
import type { GenerationNodes } from './generation/generation-nodes.ts'
import type { ImageEditing } from './image-editor/image-editing.ts'
import type { SmallPictures } from '../engine/painters/pictures/picture-sizes.ts'
import type { WorkspaceMedia } from './media/media.ts'
import type { createPresentationReports } from './media/presentation-reports.ts'
import type { createContextMenuPress } from './menus/context-menu-press.ts'
import type { createResources } from './resources/resources.ts'
import type { createToolbars } from './toolbars/toolbars.ts'
import type { createFrameCapture } from './tools/frames/frame-capture.ts'
import type { CanvasUpload } from './upload/canvas-upload.ts'

/** The core and all features of one shown canvas. */
export interface Workspace extends WorkspaceCore, EditCommands {
  /** The camera as the assistant moves it; null where none stands beside the canvas. */
  readonly attention: AssistantFocusCueController | null
  /**
   * Members typed by ReturnType follow their factory: a change to what it returns shows up as a
   * type error at the places that use it.
   */
  readonly connections: ReturnType<typeof createConnections>
  readonly creation: NodeCreation
  readonly resourceActions: ResourcePanelActions
  /**
   * Shared by the file input component, which fills its inputRef, and by the engine, which hands
   * it dropped files.
   */
  readonly upload: CanvasUpload
  readonly contextPress: ReturnType<typeof createContextMenuPress>
  readonly editing: ReturnType<typeof createEditing>
  readonly media: WorkspaceMedia
  readonly smallPictures: SmallPictures
  readonly frameCapture: ReturnType<typeof createFrameCapture>
  readonly imageEditing: ImageEditing
  readonly presentationReports: ReturnType<typeof createPresentationReports>
  readonly generation: GenerationNodes
  readonly productionEditors: ProductionEditors
  readonly resources: ReturnType<typeof createResources>
  readonly toolbars: ReturnType<typeof createToolbars>
}

/** Whoever provides the core to a feature provides the whole workspace. */
export const useWorkspace = (): Workspace => useCore() as Workspace
