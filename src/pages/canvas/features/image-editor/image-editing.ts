/*
 * Assembles picture editing for one workspace out of its core, the extension bridge and the
 * extension list. The list is kept per bridge and shared, while each call of `createImageEditing`
 * makes its own host and registers that host's disposal with the core. What the canvas gets is a
 * narrow set of functions that lead straight into the host.
 */
import type { ReadableStore } from '#shared/kit/store.ts'
import type { Point } from '#shared/canvas/types.ts'
import type { WorkspaceCore } from '../../core/workspace-core.ts'
import { createExtensionListStore, type ExtensionListStore } from './extension-list.ts'
import { createImageEditorHost, type ImageEditorHost } from './image-editor-host.ts'
import type { ExtensionBridge } from './ports.ts'

export interface ImageEditing {
  readonly editorHost: ImageEditorHost
  /** Changes with what is installed and switched on. */
  readonly canOpenImageExtensions: ReadableStore<boolean>
  readonly openImageExtensions: (nodeId: string) => Promise<void>
  readonly canCreateBlankDesign: () => boolean
  readonly createBlankDesign: (anchor: Point) => Promise<void>
}

/**
 * Weak keys let a list be collected along with its bridge. The same bridge object finds the same
 * list again; another object gets its own.
 */
const listOfBridge = new WeakMap<ExtensionBridge, ExtensionListStore>()

/** One for the page: what the manager installs is at once among the tools of the canvas. */
export function extensionListOf(bridge: ExtensionBridge): ExtensionListStore {
  const list = listOfBridge.get(bridge) ?? createExtensionListStore(bridge)
  listOfBridge.set(bridge, list)
  return list
}

/** The extensions that edit pictures of the shown canvas. */
export function createImageEditing(core: WorkspaceCore, bridge: ExtensionBridge): ImageEditing {
  const extensionList = extensionListOf(bridge)
  const needs = {
    ...core,
    bridge,
    runtime: core.host.runtime,
    focusAfterEdit: (nodeId: string) => void core.camera.focusNode(nodeId, 'reveal'),
    onUnsavedChange: core.host.unsavedPicture?.set,
  }
  const editorHost = createImageEditorHost(needs, extensionList)
  core.owned.add(editorHost.dispose)
  // `canOpenImageExtensions` works out its value at each read and takes its notifications from the
  // list.
  return Object.freeze({
    editorHost,
    canOpenImageExtensions: { getSnapshot: editorHost.isAvailable, subscribe: extensionList.subscribe },
    openImageExtensions: editorHost.open,
    canCreateBlankDesign: editorHost.canCreateBlank,
    createBlankDesign: editorHost.createBlank,
  })
}
