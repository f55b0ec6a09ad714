/*
 * Builds the extension services once and connects them to the desktop host. The session runtime
 * comes first, with its worker processes, dialogs, clipboard and libraries; the package stores
 * follow, and last the custom scheme and two request channels are registered. The runtime and the
 * store need each other: the runtime reaches the store through callbacks, while the installed
 * store is given the runtime's activity check. Requests on one channel go to the package manager,
 * those on the other to the sessions.
 */
import { join } from 'node:path'
import type { DesktopHost, HostWindow } from '#desktop/host.ts'
import { EXTENSION_CHANNELS } from '#shared/bridge/extensions.ts'
import { asText } from '#shared/kit/values.ts'
import type { Installation } from '#main/platform/installation.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { ShownCanvasNeeds } from '#main/storage/grants/shown-canvas.ts'
import { createExtensionCanvasOwner } from './canvas/canvas-owner.ts'
import { inspectImage } from './canvas/image-bytes.ts'
import { CODEC_FOLDER } from './formats/codec/codec-files.ts'
import { createEditorClipboard } from './formats/editor-clipboard.ts'
import { createEditorExports } from './formats/editor-exports.ts'
import { createEditorFiles } from './formats/editor-files.ts'
import { createEditorFormats, createFormatProcess } from './formats/editor-formats.ts'
import { createFontCatalog } from './formats/font-catalog.ts'
import { createEditorJobs } from './jobs/editor-jobs.ts'
import { createWorkerProcess } from './jobs/process-in-worker.ts'
import { RUNTIME_FOLDER } from './jobs/runtime-files.ts'
import { answerManagerRequest } from './manager-requests.ts'
import { type BuiltInExtensionStore, createBuiltInExtensionStore } from './packages/built-in-store.ts'
import type { ExtensionResources } from './packages/resources.ts'
import { createExtensionStore } from './packages/store.ts'
import { trust as builtInTrust } from './packages/trust.ts'
import type { TrustTable } from './packages/package.ts'
import { createBrushLibrary } from './results/brush-library.ts'
import { createExtensionResults } from './results/create-results.ts'
import { answerSessionRequest } from './sessions/requests.ts'
import { createExtensionSessions, type ExtensionSessions } from './sessions/sessions.ts'

export interface ExtensionNeeds extends ShownCanvasNeeds {
  readonly registrar: Registrar
  readonly host: DesktopHost
  readonly installation: Installation
  /** Made before the windows: their frames may only show what it knows. */
  readonly extensionResources: ExtensionResources
  /**
   * May answer null; the package picker is then asked for with a null parent.
   */
  readonly activeWindowForEvent: (event: PageEvent) => HostWindow | null
  /** Whose packages are taken; by default those that the build names. */
  readonly trust?: TrustTable
}

export interface Extensions {
  readonly store: BuiltInExtensionStore
  readonly runtime: ExtensionSessions
}

export function registerExtensionIpc(needs: ExtensionNeeds): Extensions {
  const { registrar, host, installation, extensionResources } = needs
  const userDataPath = host.application.folder('userData')
  // The store is a constant declared further down, so `readPackage` and `getStore` close over its
  // name instead of taking its value. Neither may be called before that declaration has run, or it
  // throws a ReferenceError.
  const runtime = createExtensionSessions({
    results: createExtensionResults({ readPackage: (digest) => store.readPackage(digest) }),
    images: host.images,
    editorJobs: createEditorJobs({
      process: createWorkerProcess({ runtimeRoot: join(installation.resourcesFolder, RUNTIME_FOLDER) }),
    }),
    editorBrushes: createBrushLibrary({ parent: userDataPath }),
    editorFormats: createEditorFormats({
      process: createFormatProcess({ directory: join(installation.resourcesFolder, CODEC_FOLDER) }),
    }),
    editorFiles: createEditorFiles({
      // The parent window is looked up from the sending page at the moment of asking, and stands
      // after the spread so that `options` cannot replace it.
      pick: ({ sender }, options) => host.dialogs.openFiles({ ...options, parent: host.windows.ofPage(sender) }),
    }),
    editorExports: createEditorExports({
      pick: ({ sender }, options) => host.dialogs.saveFile({ ...options, parent: host.windows.ofPage(sender) }),
    }),
    editorClipboard: createEditorClipboard({
      clipboard: host.clipboard,
      inspectImage: (bytes, pngOnly) => inspectImage(host.images, bytes, pngOnly),
    }),
    editorFonts: createFontCatalog(),
    resources: extensionResources,
    getStore: () => store,
    // The grant id comes from the request and goes through `asText` before the canvas owner sees
    // it.
    createOwner: (event, { rootGrantId }) => createExtensionCanvasOwner(needs, event, asText(rootGrantId)),
  })
  const directory = join(installation.root, 'dist', 'built-in-extensions')
  const { trust = builtInTrust } = needs
  // The default table applies when `trust` is left out or undefined. Both stores must get the same
  // table, or they would judge packages differently.
  const installed = createExtensionStore({
    root: join(userDataPath, 'extensions-v1'),
    trust,
    isActive: runtime.isActive,
  })
  // From here on the runtime's callbacks have a store to reach, so the handlers are registered
  // only after this line.
  const store = createBuiltInExtensionStore({ directory, trust, installed })

  host.schemes.handle('tessary-extension', extensionResources.handle)
  registrar.handle(EXTENSION_CHANNELS.extensions, (event, request) => {
    // Looked up anew for each request, so the picker belongs to the window that asked.
    const parent = needs.activeWindowForEvent(event)
    const pickFiles = (options: object) => host.dialogs.openFiles({ ...options, parent })
    return answerManagerRequest({ store, pickFiles }, request)
  })
  registrar.handle(EXTENSION_CHANNELS.extensionSession, (event, request) =>
    answerSessionRequest(runtime, event, request),
  )
  // Only this outer object is frozen, not the store or the runtime.
  return Object.freeze({ store, runtime })
}
