import type { ImageEditSelection } from '#shared/canvas/derived/image-edit.ts'
import type { CanvasDraft, CanvasDraftNode } from '#shared/canvas/types.ts'
import type { Size } from '#shared/extensions/editor/jobs.ts'
import type { VerifiedExtensionPackage } from '../packages/package.ts'

/** The canvas that an extension works for. Two are the same when their canonical texts are. */
export interface CanvasTarget {
  /** Device and inode of the root folder, joined by a colon. */
  readonly storageIdentity: string
  readonly storageKind: string
  readonly canvasId: string
  readonly workflowFileName: string
  readonly rootPath: string
}

/** A picture as the saved canvas holds it. */
export interface SourceRecord {
  readonly node: CanvasDraftNode
  readonly selection: ImageEditSelection
  readonly draft: CanvasDraft
}

/** What work on the canvas's files gets while the folder's gate is held. It never waits. */
export interface RootWork {
  readonly rootPath: string
  readonly readSource: (nodeId: string) => SourceRecord
  readonly readDraft: () => CanvasDraft
  /** Throws when the canvas or its grant is no longer the same. Run between writes. */
  readonly guard: () => void
}

export interface InspectedImage extends Size {
  readonly mimeType: string
}

/** The pictures are decoded before the gate is taken; this gives each outcome at the step where it belongs. */
export type InspectImage = (bytes: Uint8Array, pngOnly?: boolean) => InspectedImage

export type SessionPhase = 'ready' | 'submitting' | 'materialized' | 'failed' | 'committed'

/** What the records of a result need of an editing session. */
export interface EditedSession {
  /** Names the session's result, or its batch of artboards. */
  readonly resultId: string
  readonly pkg: VerifiedExtensionPackage
  readonly extensionDigest: string
  readonly target: CanvasTarget
  /** Null of a blank design. */
  readonly nodeId: string | null
  readonly selection: ImageEditSelection | null
  readonly sourceSha256: string
  readonly baseBytes: Buffer
  readonly baseMime: string
  /**
   * Of a session with a staged batch: the id under which its artboards are saved when they are no longer the staged ones,
   * byte for byte. Null otherwise.
   */
  readonly replacementId: string | null
}
