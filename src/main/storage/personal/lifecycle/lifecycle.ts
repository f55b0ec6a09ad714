/*
 * Binds the operations on personal canvases to one store and hands them out as a frozen object, so
 * callers pass neither store nor worker. The store carries what the operations share: paths,
 * clock, read memory and the `running` set. A new canvas is created, registered by the page that
 * shows it, and then acknowledged, which closes its record. Work that broke off is settled by the
 * recovery functions.
 */
import { resolve } from 'node:path'
import { errorMessage } from '#shared/kit/errors.ts'
import { asText, isRecord } from '#shared/kit/values.ts'
import { createReadMemory } from '../../grants/identity/read-memory.ts'
import type { CanvasWorker } from '../../projects/canvases/canvas-worker.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import { tryAcquireCanonicalObjects } from '#main/platform/files/file-gate.ts'
import type { PersonalRootMode } from '../startup-paths.ts'
import { refusal } from '../answers.ts'
import { acknowledgeDelete, recoverDeleteTransactions } from '../deletion/delete-recovery.ts'
import { deleteCanvas, type DeleteNeeds, resolveDeleteTransaction } from '../deletion/delete.ts'
import { isPresent } from '../journal/durable-json.ts'
import { readUniqueCanonicalLedger } from '../journal/ledger.ts'
import { pointDeletesHere, settleMovedCanvas } from '../recovery/moved-canvas.ts'
import { resolvePrimaryRecovery } from '../recovery/primary-recovery.ts'
import { recoverTransactions } from '../recovery/transaction-recovery.ts'
import type { PersonalStore } from '../store.ts'
import {
  acknowledge,
  completeTransactionAcknowledgement,
  type CompletionAnswer,
  prepareTransactionAcknowledgement,
} from './acknowledgement.ts'
import { activateCanvasWhenAvailable } from './activation-guard.ts'
import { getCanvas, readChangedCanvases, scanVisibleManagedCanvasRoots } from './canvas-roots.ts'
import { createCanvas, createCanvasWaiting } from './create.ts'
import { CARRY_AT_ONCE, copyDraft, type FileCarrier } from './draft-copy.ts'
import { readCanvasInformation } from './information.ts'
import { registerTransaction } from './registration.ts'
import { renameCanvas, saveCanvasIfDigest, saveCanvasQueued } from './save-admission.ts'

export interface LifecycleNeeds extends DeleteNeeds {
  /**
   * May be relative: it is resolved once, so a later change of the working directory does not move
   * the store.
   */
  readonly personalParentPath: string
  readonly personalRootMode: PersonalRootMode
  /** Its real path: the ledger is never reached through a link. */
  readonly userDataPath: string
  readonly worker: CanvasWorker
  /**
   * When absent, `copyDraft` collects and copies on the calling thread, which large files can hold
   * up.
   */
  readonly carrier?: FileCarrier | undefined
  /**
   * Gives records and `updatedAt` their times; `Date.now` when left out.
   */
  readonly now?: () => number
}

/**
 * Derived from the factory, so an operation added there joins the type by itself.
 */
export type ManagedCanvasLifecycle = ReturnType<typeof createManagedCanvasLifecycle>

/** `input` is a receipt, or a bare transaction id. */
function acknowledgeTransaction(store: PersonalStore, input: unknown): CompletionAnswer {
  const transactionId = asText(isRecord(input) ? input.transactionId : input)
  try {
    const record = readUniqueCanonicalLedger(store.userDataPath, transactionId)
    // An id without a ledger record may still belong to a delete, so the delete side decides what
    // to answer.
    return record ? acknowledge(store, input, record) : acknowledgeDelete(store, input, transactionId)
  } catch (error) {
    // Evidence that cannot be read becomes an answer, not an exception, and keeps the id so that
    // the caller can go on to recovery.
    return refusal('recovery-required', errorMessage(error, '画布事务证据无效。'), transactionId)
  }
}

/** Every create, save, rename and delete under one personal parent passes through here. */
export function createManagedCanvasLifecycle(needs: LifecycleNeeds) {
  const personalParentPath = resolve(needs.personalParentPath)
  // The bound functions hold this same object. A second lifecycle for the same parent would have
  // its own read memory and its own `running` set, and would not see the entries of this one.
  const store: PersonalStore = {
    personalParentPath,
    userDataPath: needs.userDataPath,
    now: needs.now ?? Date.now,
    strictReads: createReadMemory(),
    running: new Set(),
  }
  // Asked anew at each call, because the folder may appear after the lifecycle is made. Both
  // conditions are needed: a missing folder counts as normal only while the root is unconfirmed.
  const hasNoPlaceYet = () => needs.personalRootMode === 'unconfirmed' && !isPresent(personalParentPath)

  // `bind` fixes the leading arguments by position. A function below that gains a parameter before
  // its public ones needs the extra value here too.
  return Object.freeze({
    personalParentPath,
    readChangedCanvases() {
      // Comes before the canvases are read, and its failure is passed over so that the list can
      // still be read.
      ignoringFailure(() => pointDeletesHere(store))
      return readChangedCanvases(store, needs.worker, (rootPath) => settleMovedCanvas(store, needs.worker, rootPath))
    },
    listCanvases: scanVisibleManagedCanvasRoots.bind(null, store),
    getCanvas: getCanvas.bind(null, store),
    readCanvasInformation: readCanvasInformation.bind(null, store),
    activateCanvasWhenAvailable: activateCanvasWhenAvailable.bind(null, store),

    createCanvas: createCanvas.bind(null, store),
    createCanvasWaiting: createCanvasWaiting.bind(null, store),
    copyDraft: copyDraft.bind(null, store, needs.carrier ?? CARRY_AT_ONCE),
    registerTransaction: registerTransaction.bind(null, store),
    prepareTransactionAcknowledgement: prepareTransactionAcknowledgement.bind(null, store),
    completeTransactionAcknowledgement: completeTransactionAcknowledgement.bind(null, store),
    acknowledgeTransaction: acknowledgeTransaction.bind(null, store),

    renameCanvas: renameCanvas.bind(null, store, needs.worker),
    saveCanvasIfDigest: saveCanvasIfDigest.bind(null, store),
    saveCanvasQueued: saveCanvasQueued.bind(null, store, needs.worker),
    deleteCanvas: deleteCanvas.bind(null, store, needs),

    recoverTransactions: recoverTransactions.bind(null, store),
    // Without a folder there are no deletes to recover, so the answer is an empty list and the
    // disk is not searched.
    recoverDeleteTransactions: () => (hasNoPlaceYet() ? [] : recoverDeleteTransactions(store)),
    resolveDeleteTransaction: resolveDeleteTransaction.bind(null, store, needs),
    resolvePrimaryRecovery: resolvePrimaryRecovery.bind(null, store),

    /** A lease on the personal parent excludes every operation above. */
    acquireMany: (paths: readonly string[]) => tryAcquireCanonicalObjects(paths),
  })
}
