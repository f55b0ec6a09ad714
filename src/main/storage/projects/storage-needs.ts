import type { HostPage } from '#desktop/host.ts'
import type { WorkflowHeader, WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import type { FileIdentity } from '#main/platform/files/owned-paths.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'

// What projects need of the pages' storage contexts and of personal canvases. Both build on this folder, so they
// are handed in, never imported.

export interface SavedCanvas {
  readonly rootPath: string
  readonly workflowFileName: string
  readonly canvasId: string
  readonly primaryDigest: string
}

export interface ProjectCanvasLocator {
  readonly storageKind: 'project'
  readonly rootPath: string
  readonly workflowFileName: string
}

export interface SnapshotTarget extends SavedCanvas, ProjectCanvasLocator {
  readonly locatorKey: string
  readonly markerPath: string
  readonly primaryPath: string
}

/** Declared as methods, so that an implementation may work with its own, richer snapshot. */
export interface SnapshotLender {
  locatorKey(locator: ProjectCanvasLocator): string
  storageSnapshot(target: SnapshotTarget): { readonly primaryIdentity: FileIdentity }
  /** Lends the snapshot to exactly one synchronous run of `publish`, and answers what that answers. */
  withSavedCanvasPublication(
    saved: SavedCanvas,
    snapshot: { readonly primaryIdentity: FileIdentity },
    publish: (saved: SavedCanvas) => unknown,
  ): unknown
}

export interface PageCanvasContext {
  readonly storageKind: 'project' | 'personal'
  readonly rootPath: string
  readonly workflowFileName: string
  readonly canvasId: string
}

/** What another thread found in a strict read of a canvas file. */
export interface FoundCanvas {
  readonly digest: string
  readonly identity: FileIdentity
  readonly header: WorkflowHeader
  readonly payload: WorkflowPayload
}

export interface PreparedActivation {
  readonly payload: WorkflowPayload
  readonly storageActivationId: string
  /** The page has shown this very version, so what it holds may be written over it. */
  readonly isOwnVersion: boolean
}

/** Names a canvas without a look at its files. */
export type CanvasPlace = Pick<PageCanvasContext, 'storageKind' | 'canvasId' | 'rootPath'>

/**
 * Writes a canvas file beside the pages, once the hidden page that may hold the canvas is closed. Answers what
 * `whenBusy` says when the work on that canvas does not pause in time. The caller holds no gate.
 */
export type WithoutHiddenPage = <Result>(
  canvas: CanvasPlace,
  write: () => Result | Promise<Result>,
  whenBusy: () => Result,
) => Promise<Result>

/** Where no hidden page can hold a canvas. */
export const writeAtOnce: WithoutHiddenPage = async (_canvas, write) => write()

export interface CanvasStorageNeeds extends SnapshotLender {
  /** Throws for a root whose personal canvas marker is invalid. */
  readonly storageKindForRoot: (
    root: string,
    options: { readonly verifiedProjectRoot: true },
  ) => 'project' | 'personal' | 'unknown'
  /** The id in the strictly read marker of a personal canvas root. */
  readonly readPersonalCanvasId: (root: string) => string
  /** The folder that holds the personal canvases; empty while there is none. */
  readonly personalParentPath: () => string
  readonly prepareProjectActivation: (event: PageEvent, root: string, fileName: string) => PreparedActivation
  /** The same without another read, as long as the file has not changed since it was found. */
  readonly prepareFoundActivation: (
    event: PageEvent,
    root: string,
    fileName: string,
    found: FoundCanvas,
  ) => PreparedActivation
  /**
   * The page's context, when it is this project canvas under this grant; throws otherwise. Inside `observeSave` the
   * files are compared with the grant only when `holdsGate` is set.
   */
  readonly assertProjectSaveContext: (
    sender: HostPage,
    root: string,
    fileName: string,
    grantId: string,
    options?: { readonly holdsGate: boolean },
  ) => PageCanvasContext
  /** Around whatever rewrites the project record: the grants of the canvases that it leaves alone stay valid. */
  readonly duringOwnWrite: <Result>(root: string, write: () => Result | Promise<Result>) => Promise<Result>
  readonly observeSave: (sender: HostPage, root: string, save: () => Promise<boolean>) => Promise<boolean>
  /** Before a save replaces the file: from then on the page knows both versions. */
  readonly noteSentVersion: (sender: HostPage, digest: string) => void
  readonly onProjectCanvasSaved: (sender: HostPage, saved: SavedCanvas, grantId: string) => unknown
  readonly currentContextForSender: (
    sender: HostPage,
    options: { readonly touch: false },
  ) => PageCanvasContext | null | undefined
  /** With a `saved` canvas that is being published, its file is not read again. */
  readonly refreshAfterSave: (event: PageEvent, root: string, saved?: SavedCanvas) => unknown
}
