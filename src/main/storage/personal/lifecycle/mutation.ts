/*
 * Saves a personal canvas as a recorded transaction, so that a break at any step can be recognised
 * later. `saveCanvasUnderLease` checks the draft, merges the header and forces the fields no save
 * may choose. `commitPersonalMutation` then writes the records, the canvas file and the marker,
 * and removes the records last. The commit does not look for an earlier open save itself: callers
 * need `assertPriorSaveSettled` for that.
 */
import { randomUUID } from 'node:crypto'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { asRecord, isRecord } from '#shared/kit/values.ts'
import type { WorkflowHeader, WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import {
  type ManagedCanvasMarker,
  managedMarkerPath,
  readManagedCanvasMarkerMetadata,
} from '../../grants/identity/personal-marker.ts'
import {
  assertWorkflowShape,
  isWorkflowDraft,
  readPrimaryWorkflowPayload,
} from '../../projects/canvases/canvas-file.ts'
import { type CanvasText, serializeCanvas } from '../../projects/canvases/canvas-jobs.ts'
import { projectWorkflowSaveSteps } from '../../projects/canvases/canvas-save.ts'
import { runAtOnce } from '../../projects/canvases/steps.ts'
import { movedPayload } from '../../projects/roots/relocated-payload.ts'
import { demand } from '../answers.ts'
import { writeJsonDurable } from '../journal/durable-json.ts'
import {
  getRootAnchorPath,
  ledgersOfCanvas,
  removeTransactionRecords,
  rootPathHash,
  writeCentralLedger,
  writeRootAnchor,
} from '../journal/ledger.ts'
import {
  MUTATION_KINDS,
  type MutationKind,
  persistedCentralLedgerRecord,
  persistedRootAnchorRecord,
} from '../journal/record-shapes.ts'
import { assertCanvasMutationSafe } from '../recovery/copy-links.ts'
import type { PersonalStore } from '../store.ts'
import { managedCanvasTitle } from './canvas-record.ts'
import { compactManagedIndex, recordFromRoot } from './canvas-roots.ts'

// A save or rename replaces two files that must agree: the canvas file, then the marker that names its digest.

export const SAVE_CONTENT_INVALID = '画布保存内容无效。'

/**
 * In the order of writing. Each later phase is recorded after its step, so a record at `prepared`
 * may already stand beside a replaced canvas file; only the digests tell.
 */
export const MUTATION_PHASES = ['prepared', 'primary-replaced', 'marker-committed'] as const

/** Everything that a mutation writes beside the canvas file. It is the same on both save paths. */
export function planMutation(
  store: PersonalStore,
  { rootPath, marker }: { readonly rootPath: string; readonly marker: ManagedCanvasMarker },
  next: Pick<CanvasText, 'digest' | 'header'>,
  kind: MutationKind,
) {
  const transactionId = randomUUID()
  const { canvasId, workflowFileName } = marker
  const { updatedAt } = next.header
  // A title with nothing left after cleaning keeps the one in the marker.
  const title = managedCanvasTitle(next.header.title, marker.title)
  // Both digests are kept for recovery: a file with the previous one was not replaced, a file with
  // the new one was, and any other cannot be settled.
  const targetIdentity = { canvasId, previousDigest: marker.primaryDigest, primaryDigest: next.digest }
  const anchor = { kind, phase: 'prepared', ...targetIdentity, workflowFileName, title, workflowUpdatedAt: updatedAt }
  const anchorPath = getRootAnchorPath(rootPath, transactionId)
  const central = { kind, targetIdentity, targetPathHash: rootPathHash(rootPath), anchorPath, createdAt: store.now() }
  return {
    transactionId,
    anchorPath,
    anchor: persistedRootAnchorRecord(anchor, transactionId, store.now),
    // The ledger record is rewritten at each phase, the anchor only once. `createdAt` was taken
    // above, so the three versions share it.
    centralAt: (phase: (typeof MUTATION_PHASES)[number]) =>
      persistedCentralLedgerRecord({ ...central, phase }, transactionId, store.now),
    marker: { ...marker, primaryDigest: next.digest, title, updatedAt },
  }
}

/** A second change on top of an open one would leave a canvas file that neither record explains. */
export function assertPriorSaveSettled(store: PersonalStore, canvasId: string): void {
  assertCanvasMutationSafe(store, canvasId)
  const open = ledgersOfCanvas(store.userDataPath, canvasId, MUTATION_KINDS)
  demand(open.length === 0, '原画布保存事务尚未完成核对，请重新打开画布后再保存。')
}

/** The caller holds the root's lease. A failure leaves the records for recovery: nothing is undone in place. */
function commitPersonalMutation(
  store: PersonalStore,
  { rootPath, workflowFileName }: ManagedCanvasRecord,
  next: unknown,
): ManagedCanvasRecord {
  // Serialized once, so the digest in the records and the marker belongs to the very text that is
  // written.
  const text = serializeCanvas(next)
  const plan = planMutation(store, readManagedCanvasMarkerMetadata(rootPath), text, 'personal-save')
  // The anchor goes first. A break after it leaves an anchor that recovery can sweep away; the
  // other order could leave a ledger record naming an anchor that does not exist.
  writeRootAnchor(rootPath, plan.anchor)
  writeCentralLedger(store.userDataPath, plan.centralAt('prepared'))
  runAtOnce(projectWorkflowSaveSteps(rootPath, workflowFileName, text, { storageKind: 'personal' }))
  writeCentralLedger(store.userDataPath, plan.centralAt('primary-replaced'))
  // Until this write the marker names the old digest beside the new canvas file, and the open
  // record is what explains the difference.
  writeJsonDurable(managedMarkerPath(rootPath), plan.marker)
  // Read back before the last phase: if this throws, the records are still there for recovery.
  const saved = recordFromRoot(store, rootPath)
  writeCentralLedger(store.userDataPath, plan.centralAt('marker-committed'))
  compactManagedIndex(store)
  removeTransactionRecords(store.userDataPath, rootPath, plan.transactionId)
  return saved
}

/** What no save can choose. A backup with another `projectRoot` would be refused when it is needed. */
export function forcedFields(store: PersonalStore, rootPath: string, id: unknown, fileName: string) {
  return { header: { id, fileName, updatedAt: store.now() }, draft: { projectRoot: rootPath } }
}

export interface SavePayload {
  readonly draft: WorkflowPayload['draft']
  /**
   * Header fields left out here keep their values from the saved file.
   */
  readonly workflow?: Partial<WorkflowHeader>
}

/**
 * Takes no lease and compares no expected digest; both are up to the caller.
 */
export function saveCanvasUnderLease(
  store: PersonalStore,
  canvas: ManagedCanvasRecord,
  payload: unknown,
): ManagedCanvasRecord {
  // Comes before the first write, so a refused payload leaves neither records nor a changed file.
  demand(isRecord(payload) && isWorkflowDraft(payload.draft), SAVE_CONTENT_INVALID)
  const current = asRecord(readPrimaryWorkflowPayload(canvas.rootPath, canvas.workflowFileName).workflow)
  const forced = forcedFields(store, canvas.rootPath, current.id, canvas.workflowFileName)
  // Later spreads win. With a saved title `A` and `{ title: 'B', id: 'x' }` sent, the result has
  // title `B` but the saved id.
  const workflow = { ...current, ...asRecord(payload.workflow), ...forced.header }
  const next = movedPayload(assertWorkflowShape({ version: 1, workflow, draft: payload.draft }), canvas.rootPath)
  // The root is set once more after the move, so the written `projectRoot` is the canvas's own
  // whatever the draft held.
  return commitPersonalMutation(store, canvas, { ...next, draft: { ...next.draft, ...forced.draft } })
}
