// What a diagnostics export may say about the image generations of the shown canvas: no prompt, path or medium.

import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { normalizeRunOutcomeCode } from '#shared/canvas/draft/generation-data.ts'
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { CanvasDraft, DraftNodeOf, RunOutcomeCode } from '#shared/canvas/types.ts'
import type { CapturedImageNode, SafeDiagnosticsCaptureCandidate } from '#shared/diagnostics/capture.ts'
import { codedError } from '#shared/kit/errors.ts'
import { buildRunInputSignature } from '#shared/generation/requests/input-signature.ts'
import { asRecord, asText, trimmedText, withoutAbsent } from '#shared/kit/values.ts'

type Graph = Pick<CanvasDraft, 'nodes' | 'edges' | 'groups'>
type PresentationSource = (nodeId: string) => unknown

export interface SafeCaptureNeeds {
  readonly mountKey: string
  readonly scopeKey: string
  readonly flushDraft: () => Graph
  readonly getMountKey: () => string
  readonly getScopeKey: () => string
  readonly getSnapshot: () => Pick<SceneSnapshot, 'contentRevision' | 'nodesById' | 'edgesById'>
  /** Whether the picture on screen is exactly the node's result: true, false or nothing. */
  readonly getPresentationExact?: PresentationSource
}

/**
 * 8 to 128 characters, the first a letter: 'boundary_1' passes, '1-boundary' does not.
 */
const TOKEN = /^[A-Za-z][\w-]{7,127}$/
/**
 * 1 to 256 characters without spaces or slashes, so a file path with folders cannot pass as an
 * identifier.
 */
const IDENTITY = /^[A-Za-z0-9][\w.:@-]{0,255}$/
/**
 * Queued and running are told as one; a status that is not listed here becomes 'idle' in `rowOf`.
 */
const RUN_STATUSES: Readonly<Record<string, CapturedImageNode['runStatus']>> = {
  done: 'success',
  running: 'running',
  queued: 'running',
  error: 'error',
}
/**
 * Other outcomes have no entry, so their rows say nothing about the content instead of a false
 * "unchanged".
 */
const CONTENT_CHANGED: Partial<Record<RunOutcomeCode, boolean>> = { 'content-updated': true, 'same-content': false }

function fail(code: string): never {
  throw codedError(code)
}

/**
 * A malformed identifier fails the whole capture; it is neither shortened nor left out.
 */
const identity = (value: unknown) =>
  IDENTITY.test(trimmedText(value)) ? trimmedText(value) : fail('SAFE_DIAGNOSTICS_CAPTURE_IDENTITY_INVALID')
/**
 * Blank means that there is none, and the key is left out. Text that is present must still pass
 * `identity`.
 */
const optionalIdentity = (value: unknown) => (trimmedText(value) ? identity(value) : undefined)

function rowOf(node: DraftNodeOf<'image'>, { nodes, edges, groups }: Graph, getExact?: PresentationSource) {
  const { data } = node
  const runStatus = RUN_STATUSES[asText(data.runStatus)] ?? 'idle'
  const runOutcomeCode = normalizeRunOutcomeCode(data.runOutcomeCode)
  // Only a successful run owns the assets on its node. After a failure they may stem from an
  // earlier run, so the task and attempt come from the run's own fields instead.
  const assets = runStatus === 'success' ? [data.generatedAsset, ...(data.generatedAssets ?? [])] : []
  const result = asRecord(assets.find((asset) => asset?.type === 'image'))
  // A node without a stored signature has nothing to compare with and counts as unchanged.
  // Otherwise the signature is built anew from the node and the graph around it, and any
  // difference means that the input was changed since the run.
  const signature = trimmedText(data.runInputSignature)
  // Null is taken as no answer, like undefined; any other value that is not a boolean fails below.
  const exact = getExact?.(node.id) ?? undefined
  return Object.freeze(
    withoutAbsent<CapturedImageNode>({
      nodeId: identity(node.id),
      assetId: optionalIdentity(result.id),
      generationAttemptId: optionalIdentity(result.generationAttemptId ?? data.runExecutionKey),
      taskId: optionalIdentity([result.parentTaskId, result.asyncTaskId, data.runAsyncTaskId].find(trimmedText)),
      runStatus,
      runOutcomeCode,
      inputChanged: signature !== '' && signature !== buildRunInputSignature(node, nodes, edges, groups),
      contentChanged: runOutcomeCode && CONTENT_CHANGED[runOutcomeCode],
      presentationExact:
        exact === undefined || typeof exact === 'boolean'
          ? exact
          : fail('SAFE_DIAGNOSTICS_CAPTURE_PRESENTATION_INVALID'),
    }),
  )
}

export function captureImageNodeDiagnostics(draft: Graph, getPresentationExact?: PresentationSource) {
  // Checked before any row is built, because `rowOf` also needs the edges and groups for the
  // signature.
  if (![draft.nodes, draft.edges, draft.groups].every(Array.isArray)) fail('SAFE_DIAGNOSTICS_CAPTURE_DRAFT_INVALID')
  return Object.freeze(
    draft.nodes.flatMap((node) => (node.type === NODE_TYPES.image ? rowOf(node, draft, getPresentationExact) : [])),
  )
}

/** The capture fails, and changes nothing, unless the canvas holds still and is still the one it was made for. */
export function createSafeDiagnosticsCapture(
  needs: SafeCaptureNeeds,
): (captureBoundary: string) => SafeDiagnosticsCaptureCandidate {
  const { flushDraft, getMountKey, getScopeKey, getSnapshot, getPresentationExact } = needs
  // `getPresentationExact` is not checked, as it may be absent.
  if ([flushDraft, getMountKey, getScopeKey, getSnapshot].some((need) => typeof need !== 'function'))
    fail('SAFE_DIAGNOSTICS_CAPTURE_DEPENDENCY_MISSING')
  // Read once, when the capture is created: these are the keys that every later call is held to.
  const [mountKey, scopeKey] = [trimmedText(needs.mountKey), trimmedText(needs.scopeKey)]

  function assertCurrent(): void {
    // `identity` runs first, so an empty own key fails as invalid and can never match an empty
    // current one.
    if (identity(mountKey) !== trimmedText(getMountKey())) fail('SAFE_DIAGNOSTICS_CAPTURE_MOUNT_CHANGED')
    if (identity(scopeKey) !== trimmedText(getScopeKey())) fail('SAFE_DIAGNOSTICS_CAPTURE_SCOPE_CHANGED')
  }

  return (captureBoundary) => {
    if (!TOKEN.test(asText(captureBoundary))) fail('SAFE_DIAGNOSTICS_CAPTURE_BOUNDARY_INVALID')
    assertCurrent()
    // The revision is read on both sides of the flush, since flushing may itself commit something.
    // If it rises from 4 to 5 in between, the draft belongs to neither reading for certain, and
    // the capture fails.
    const before = getSnapshot().contentRevision
    const draft = flushDraft()
    const { contentRevision: after, nodesById, edgesById } = getSnapshot()
    // Asked again because the flush may run code that changes the canvas.
    assertCurrent()
    if (before !== after) fail('SAFE_DIAGNOSTICS_CAPTURE_REVISION_CHANGED')
    // Compares sizes only: a draft of 3 nodes against a scene of 4 shows that the two do not
    // describe the same canvas.
    const holds = (list: unknown, count: number) => Array.isArray(list) && list.length === count
    if (!holds(draft.nodes, nodesById.size) || !holds(draft.edges, edgesById.size))
      fail('SAFE_DIAGNOSTICS_CAPTURE_DRAFT_INCONSISTENT')
    // The three revisions are equal by now. The counts cover all nodes and edges, while the rows
    // cover image nodes only.
    return Object.freeze({
      schemaVersion: 1,
      captureBoundary,
      semanticRevisionBefore: before,
      semanticRevision: after,
      semanticRevisionAfter: after,
      mountKey,
      scopeKey,
      nodeCount: nodesById.size,
      edgeCount: edgesById.size,
      imageNodes: captureImageNodeDiagnostics(draft, getPresentationExact),
    })
  }
}
