import type { HostPage } from '#desktop/host.ts'
import type { ArtboardBatch, EditedResult } from '#shared/bridge/extensions.ts'
import { IMAGE_EDITOR_ID } from '#shared/extensions/contract.ts'
import type { Release } from '#shared/kit/disposal.ts'
import type { HostImages } from '#desktop/images.ts'
import type { PageEvent } from '#main/platform/requests/trusted-ipc.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { ExtensionCanvasOwner } from '../canvas/canvas-owner.ts'
import type { EditorServices } from '../canvas/editor-services.ts'
import type { ExtensionResults } from '../canvas/results.ts'
import type { EditedSession, SessionPhase } from '../canvas/types.ts'
import type { BuiltInExtensionStore } from '../packages/built-in-store.ts'
import type { ExtensionResources } from '../packages/resources.ts'

/** One extension at work on one canvas of one page. */
export interface SessionRow extends EditedSession {
  readonly id: string
  readonly sender: HostPage
  readonly expiresAt: number
  /** Removes its resources and the listener on its page. */
  readonly release: Release
  /** Goes on with a batch of artboards whose saving was broken off. */
  readonly resumeBatch: boolean
  resultId: string
  replacementId: string | null
  phase: SessionPhase
  requestId: string | null
  submissionDigest: string | null
  /** True once artboards are submitted. */
  batch: boolean
  work: Promise<EditedResult | ArtboardBatch> | null
}

export interface SessionNeeds extends Partial<EditorServices> {
  /** The canvas that the page shows under the grant in its request. */
  readonly createOwner: (event: PageEvent, request: UnknownRecord) => ExtensionCanvasOwner
  readonly getStore: () => Pick<BuiltInExtensionStore, 'current' | 'readPackage'>
  readonly resources: Pick<ExtensionResources, 'registerSession'>
  readonly results: ExtensionResults
  readonly images: Pick<HostImages, 'decodeCompletely'>
  readonly now: () => number
}

/** The built-in image editor: it alone has jobs, files and artboards. */
export const isImageEditor = ({ pkg: { manifest } }: Pick<EditedSession, 'pkg'>): boolean =>
  manifest.id === IMAGE_EDITOR_ID && manifest.hostApi === 3

export function refuse(sentence: string): never {
  throw new Error(sentence)
}
