/*
 * Looks up a node in the saved canvas file and refuses as soon as the grant, the file or the
 * canvas differs from what the work began with. The factory makes one view for each page and
 * storage context, and that view can open a second one for a submitted run, which resolves through
 * a captured token instead of the grant. Both are built by viewThrough and differ only in their
 * resolver. A read resolves the grant, opens the file, finds the node and then resolves again
 * before it returns facts.
 */
import { sha256 } from '#primitives'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { asList, asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { sameStorageOwner } from '#main/storage/grants/identity/snapshot.ts'
import { generationWorkflowFileMatches } from '#main/storage/grants/identity/workflow-identity.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { CanvasStorageContext, SenderEvent, StorageGrantContext } from '#main/storage/grants/types.ts'
import { sameIdentity } from '#main/platform/files/owned-paths.ts'
import { openStrictWorkflowFile } from '#main/storage/projects/canvases/canvas-file.ts'
import { LONG_GATE_WAIT_MS, runLockedProjectFileOperation } from '#main/platform/files/file-gate.ts'
import { findCanvas, recordsOf } from '../delivery/results/saved-canvas.ts'
import { MAX_GENERATING_CANVAS_BYTES } from '../delivery/runs/saved-reservation.ts'
import type { GenerationFileJobs } from '../delivery/worker/file-jobs.ts'
import { fail } from './failure.ts'

// The only way in which a manual run looks at its node: in the saved file, through the page's grant.

export interface NodeQuery {
  readonly nodeId: string
  readonly nodeType: MediaKind
  readonly allowMissing?: boolean
  /** A node that is only read from may be locked. */
  readonly readOnlySource?: boolean
}

export interface SavedNodeFacts {
  /** As stored. */
  readonly draft: UnknownRecord
  /** The node's data; nothing for a node that is not saved yet. */
  readonly data: UnknownRecord | undefined
  /**
   * Digest of the very file that the draft and the data were read from.
   */
  readonly fileDigest: string
}

export interface CanvasView {
  readonly storageContext: CanvasStorageContext
  /** Fails once the grant, the root or the canvas is no longer the one that the work began with. */
  readonly current: () => StorageGrantContext
  readonly read: (query: NodeQuery) => SavedNodeFacts
  /** The file worker reads the file. Only inside `lease`: a save in progress would fail it. */
  readonly readAsync: (query: NodeQuery) => Promise<SavedNodeFacts>
  /** Under the root's exclusive gate. */
  readonly lease: <Value>(operation: () => Value | Promise<Value>) => Promise<Value>
}

export interface GrantedCanvasView extends CanvasView {
  /** Names this page under this grant in this process: a quote serves nobody else. */
  readonly actorDigest: string
  /** The view that a submitted run keeps until it is disposed. */
  readonly execution: () => CanvasView & { readonly dispose: () => void }
}

export interface TargetNeeds {
  readonly storage: Pick<
    CanvasStorageRuntime,
    'authority' | `${'capture' | 'resolve' | 'release'}GenerationExecutionContext`
  >
  readonly jobs: Pick<GenerationFileJobs, 'observe' | 'scope'>
  readonly bootId: string
}

/**
 * One failure for every mismatch, so callers cannot tell a changed grant from a changed file or
 * node.
 */
const targetChanged = () => fail('TARGET_CHANGED')

function findNodeData(draft: UnknownRecord, query: NodeQuery): UnknownRecord | undefined {
  // A second node with the same id lands in namesake and is refused, since it would be unclear
  // which of the two is meant.
  const [node, namesake] = recordsOf(draft.nodes).filter(({ id }) => id === query.nodeId)
  // A nodes field that is not a list fails even with allowMissing; otherwise a damaged canvas
  // would pass for one whose node is not saved yet.
  if (!Array.isArray(draft.nodes) || namesake || (!node && !query.allowMissing)) fail('NODE_MISSING')
  if (!node) return undefined
  const data = asRecord(node.data)
  const groups = recordsOf(draft.groups).filter(({ nodeIds }) => asList(nodeIds).includes(query.nodeId))
  // A lock on any group that lists the node counts like a lock on the node or its data.
  const isLocked = !query.readOnlySource && [node, data, ...groups].some(({ locked }) => locked === true)
  // The kind is stored twice, as the node's type and in its data, and both must agree with the
  // query.
  return node.type === NODE_TYPES[query.nodeType] && data.kind === query.nodeType && !isLocked ? data : targetChanged()
}

/**
 * A node that is not saved yet has no data and therefore counts as idle. Otherwise one leftover
 * key, task id or pending artifact is enough to make it busy, even when runStatus is no longer
 * "running".
 */
export function assertIdle(data: UnknownRecord = {}): void {
  const { runExecutionKey, runAsyncTaskId, pendingGeneratedArtifact, runStatus } = data
  if (runExecutionKey || runAsyncTaskId || pendingGeneratedArtifact || runStatus === 'running') fail('NODE_BUSY')
}

function viewThrough(
  { jobs }: TargetNeeds,
  storageContext: CanvasStorageContext,
  resolve: (holdsGate?: boolean) => StorageGrantContext,
): CanvasView {
  function read(query: NodeQuery): SavedNodeFacts {
    const { primaryPath, primaryDigest, primaryIdentity } = resolve()
    // Checked on the resolved identity, so a canvas over the limit is refused before it is opened.
    if (Number(primaryIdentity.size) > MAX_GENERATING_CANVAS_BYTES) fail('FILE_LIMIT')
    // A file offered by the job scope is used first; otherwise the file is opened directly. Both
    // ways ask for the same path and digest.
    const file =
      jobs.scope.openWorkflow(primaryPath, primaryDigest) ?? openStrictWorkflowFile(primaryPath, primaryDigest)
    try {
      const isItsCanvas = generationWorkflowFileMatches(file.payload.workflow, storageContext)
      // The right digest is not enough: the workflow must belong to this storage context, and the
      // open file must be the one that the grant resolved to.
      if (!isItsCanvas || !sameIdentity(file.identity, primaryIdentity)) targetChanged()
      const draft = findCanvas(file.payload)
      const data = findNodeData(draft, query)
      file.verify()
      // Parsing takes time, so the grant is resolved a second time and must still name the open
      // file by digest and identity. The file is verified before and after this, so a change on
      // either side during the read fails instead of yielding stale facts.
      const again = resolve()
      if (again.primaryDigest !== file.digest || !sameIdentity(again.primaryIdentity, file.identity)) targetChanged()
      file.verify()
      return { draft, data, fileDigest: file.digest }
    } finally {
      // Runs after refusals too, so a failed read does not leave the file open.
      file.close()
    }
  }

  function lease<Value>(operation: () => Value | Promise<Value>): Promise<Value> {
    function whileCurrent() {
      // The wait for the gate can be long, so the grant is resolved again once the gate is held
      // and before the operation starts. The argument tells the resolver that the gate is already
      // taken.
      resolve(true)
      return operation()
    }
    const patience = { wait: true, waitTimeoutMs: LONG_GATE_WAIT_MS }
    return runLockedProjectFileOperation(storageContext.rootPath, whileCurrent, () => fail('STORAGE_BUSY'), patience)
  }

  const readAsync = (query: NodeQuery) => jobs.observe(storageContext, () => read(query))
  return { storageContext, current: () => resolve(), read, readAsync, lease }
}

export function createManualGenerationTarget(needs: TargetNeeds) {
  const { storage, bootId } = needs
  return ({ sender }: SenderEvent, context: CanvasStorageContext): GrantedCanvasView => {
    function resolveGrant(holdsGate = false): StorageGrantContext {
      const grant = storage.authority.resolve(sender, context.grantId, { touch: false, holdsGate })
      // The same grant id may resolve to a later epoch or another root, and neither is what this
      // context was captured from.
      const isSameGrant = grant.epoch === context.epoch && grant.rootPath === context.rootPath
      return isSameGrant && sameStorageOwner(grant, context) ? grant : targetChanged()
    }

    function execution() {
      // The token is captured when execution() is called, and whoever calls it must call dispose
      // to release it. Reads through this view resolve by the token and skip the checks of
      // resolveGrant.
      const token = storage.captureGenerationExecutionContext(context)
      const view = viewThrough(needs, context, () => storage.resolveGenerationExecutionContext(sender, token))
      return { ...view, dispose: () => storage.releaseGenerationExecutionContext(token) }
    }

    // The JSON list keeps the parts separate, so the values 1 and 23 cannot give the same text as
    // 12 and 3. A new boot id or epoch gives a new digest, and quotes bound to the old one stop
    // matching.
    const actorDigest = sha256(JSON.stringify([bootId, sender.id, context.epoch, context.locatorKey]))
    return Object.freeze({ ...viewThrough(needs, context, resolveGrant), actorDigest, execution })
  }
}
