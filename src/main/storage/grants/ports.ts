import type { CanvasTransactionReceipt, CompletionAnswer } from '#shared/bridge/canvas-storage.ts'
import type { Result } from '#shared/bridge/channel.ts'
import type { FoundCanvas } from '../projects/storage-needs.ts'
import type { CanvasStorageLocator, CanvasStorageSnapshot, Sender, VerifiedStorageRecord } from './types.ts'

// Capabilities that build on this folder and that it has to call back: each binds itself to the runtime once.

type Later<Value> = Value | Promise<Value>

export type Acknowledgement = Result<object, { readonly status: string }>

/** Bound with `bindPersonalCanvases`. */
export interface PersonalCanvasPort {
  /** The folder whose children are the personal canvases; empty while there is none. */
  readonly personalParentPath: () => string
  readonly prepareTransactionAcknowledgement: (receipt: CanvasTransactionReceipt) => Later<Acknowledgement>
  readonly completeTransactionAcknowledgement: (receipt: CanvasTransactionReceipt) => Later<CompletionAnswer>
  /** Every save voids what the page last reported about running work. */
  readonly forgetRunEvidence: (canvasId: string) => void
}

/** Bound with `bindFileObservation`: facts that another thread gathered, lent to one synchronous callback. */
export interface FileObservationPort {
  readonly observe: <Answer>(locator: Required<ObservedPlace>, callback: () => Answer) => Promise<Answer>
  /** Both answer only inside that callback, and only for the observed place. */
  readonly verified: (locator: CanvasStorageLocator) => VerifiedStorageRecord | undefined
  readonly snapshot: (record: VerifiedStorageRecord) => CanvasStorageSnapshot | undefined
}

type ObservedPlace = Pick<CanvasStorageLocator, 'storageKind' | 'canvasId' | 'rootPath' | 'workflowFileName'>

/** Bound with `bindCanvasNavigationOwner`: hears how a page's change of canvas proceeds. */
export interface CanvasNavigationOwner {
  readonly activated: (sender: Sender, activationId: string, switchId: string) => void
  readonly settled: (sender: Sender, switchId: string) => void
  /** The page keeps the canvas that it had. */
  readonly restored: (sender: Sender, switchId: string) => void
}

/** Bound with `bindCanvasFinder`: a strict read of a canvas file by another thread. */
export type CanvasFinder = (filePath: string) => Promise<FoundCanvas>

export interface Ports {
  findCanvas?: CanvasFinder
  personal: PersonalCanvasPort
  observation: FileObservationPort
  navigation?: CanvasNavigationOwner
}

function noPersonalStorage(): never {
  throw new Error('个人画布存储身份尚未完成主进程登记。')
}

/** No personal storage, and every check looks at the disk itself. */
export function unboundPorts(): Ports {
  return {
    personal: {
      personalParentPath: () => '',
      prepareTransactionAcknowledgement: noPersonalStorage,
      completeTransactionAcknowledgement: noPersonalStorage,
      forgetRunEvidence: () => undefined,
    },
    observation: {
      observe: async (_place, callback) => callback(),
      verified: () => undefined,
      snapshot: () => undefined,
    },
  }
}
