/*
 * Reads a saved canvas against one lease and settles two questions: whether the result may still
 * be written into its node, and whether it is there already. The first check returns a commit
 * target or the status that rules a write out. The second compares the saved assets, versions and
 * runs with the sealed outcome, or the transcript when the result is text. Both find canvas and
 * node through the same helpers, so they look at the same place in either draft layout, and
 * neither changes the payload.
 */
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { holds } from '#shared/canvas/derived/proofs.ts'
import { createTranscriptRecord, verifyTranscriptInstalled } from '#shared/canvas/derived/transcript-identity.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { asList, asRecord, finiteOr, isRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { generationWorkflowFileMatches } from '#main/storage/grants/identity/workflow-identity.ts'
import type { GenerationLeaseContext } from '#main/storage/grants/types.ts'
import { isMediaResult, isTextResult } from '../../records/results/result-policy.ts'
import type { GeneratedAssetRecord, SavedCanvasRead, SucceededOutcome } from '../../records/results/types.ts'

// What a saved canvas file says about one lease: whether its node still waits, and whether the result is there.

const ASSET_TEXTS = [
  'contentSha256',
  'generationAttemptId',
  'id',
  'mimeType',
  'parentTaskId',
  'path',
  'semanticGroupId',
  'semanticRole',
  'type',
] as const
const ASSET_NUMBERS = ['candidateIndex', 'sizeBytes'] as const
/** The page adds what its player measured, so these count only where the sealed record states them. */
const ASSET_MEASURES = ['durationMs', 'height', 'width'] as const

export interface CommitTarget {
  /**
   * Declared as undefined so that testing the status tells a target from a refusal.
   */
  readonly status?: undefined
  readonly canvas: UnknownRecord
  readonly data: UnknownRecord
  /**
   * Position in the full nodes list, entries that are not records included, so the node can be
   * replaced in place.
   */
  readonly index: number
  readonly latestDigest: string
  readonly node: UnknownRecord
  readonly payload: UnknownRecord
}

export type LatestVerdict = CommitTarget | { readonly status: 'identity-conflict' | 'target-missing' | 'stale' }

/**
 * Returns the object inside the payload and not a copy. Commit patching relies on that to see
 * whether the draft is itself the canvas.
 */
export function findCanvas(payload: unknown): UnknownRecord {
  const draft = asRecord(asRecord(payload).draft)
  return isRecord(draft.v2Canvas) ? draft.v2Canvas : draft
}

/**
 * Entries that are not records drop out, so positions in this list may differ from those in the
 * original.
 */
export const recordsOf = (list: unknown): UnknownRecord[] => asList(list).filter(isRecord)

export function findNode(canvas: UnknownRecord, nodeId: string): UnknownRecord | undefined {
  return recordsOf(canvas.nodes).find(({ id }) => trimmedText(id) === nodeId)
}

export function isFileOfLease(payload: unknown, { kind, workflowIdentity }: GenerationLeaseContext): boolean {
  return generationWorkflowFileMatches(asRecord(payload).workflow, {
    storageKind: kind,
    canvasId: workflowIdentity.workflowId,
    workflowFileName: workflowIdentity.fileName,
  })
}

export function validateLatest({ payload, digest }: SavedCanvasRead, lease: GenerationLeaseContext): LatestVerdict {
  const canvas = findCanvas(payload)
  const isSound = matches(digest, HEX64_PATTERN) && isFileOfLease(payload, lease)
  // The file is judged before the node: a bad digest, a file of another canvas or a missing nodes
  // list is a conflict, and only in a matching file can the node be called missing.
  if (!isRecord(payload) || !isSound || !Array.isArray(canvas.nodes)) return { status: 'identity-conflict' }
  const node = findNode(canvas, lease.nodeId)
  if (!node) return { status: 'target-missing' }
  const data = asRecord(node.data)
  if (node.type !== NODE_TYPES[lease.nodeType] || data.kind !== lease.nodeType) return { status: 'identity-conflict' }
  // The task id may still be blank, as in a canvas saved before the task was known. For a lease on
  // "t1", both "" and "t1" wait, while "t2" makes the node stale.
  const waitsForLease =
    trimmedText(data.runExecutionKey) === lease.generationAttemptId &&
    trimmedText(data.runInputSignature) === lease.inputSignature &&
    ['', lease.taskId].includes(trimmedText(data.runAsyncTaskId))
  if (!waitsForLease) return { status: 'stale' }
  // indexOf finds the node by identity, which works because the filtering in recordsOf keeps the
  // original objects.
  return { canvas, data, index: canvas.nodes.indexOf(node), latestDigest: digest, node, payload }
}

function isSameAsset(saved: unknown, sealed: GeneratedAssetRecord | undefined): boolean {
  if (!isRecord(saved) || !sealed) return false
  // Absent and non-finite numbers both become null, so a number missing on both sides counts as
  // equal, while one missing on a single side does not.
  const sameNumber = (key: keyof GeneratedAssetRecord) => finiteOr(saved[key], null) === finiteOr(sealed[key], null)
  return (
    saved.cloudMediaOriginJson === sealed.cloudMediaOriginJson &&
    ASSET_TEXTS.every((key) => trimmedText(saved[key]) === trimmedText(sealed[key])) &&
    ASSET_NUMBERS.every(sameNumber) &&
    ASSET_MEASURES.every((key) => sealed[key] === undefined || sameNumber(key))
  )
}

function holdsTranscript(canvas: UnknownRecord, lease: GenerationLeaseContext, outcome: SucceededOutcome): boolean {
  // The transcript record is built inside the callback given to holds, so an error while making it
  // falls under the same check as the comparison.
  const transcript = () => createTranscriptRecord(lease.nodeId, lease.generationAttemptId, lease.taskId)
  return outcome.assets.length === 0 && holds(() => verifyTranscriptInstalled(canvas, transcript(), outcome.output))
}

/** Whoever wrote it: the ids of versions and runs are not compared. */
export function outcomeApplied(
  latest: SavedCanvasRead,
  lease: GenerationLeaseContext,
  outcome: SucceededOutcome,
): boolean {
  const canvas = findCanvas(latest.payload)
  const node = findNode(canvas, lease.nodeId)
  if (!node) return false
  const data = asRecord(node.data)
  const hasPolicy = data.kind === lease.nodeType && data.generationResultPolicy === lease.resultPolicy
  // Only media results must have their policy on the node. Images go on without it.
  if (isMediaResult(lease) && !hasPolicy) return false
  // A text result has no assets to compare, so its transcript alone decides.
  if (isTextResult(lease)) return holdsTranscript(canvas, lease, outcome)

  const { assets, completedAt } = outcome
  // When no asset has the node's own type, this stays undefined, and the comparison with
  // generatedAsset then fails.
  const primary = assets.find(({ mediaType }) => mediaType === lease.nodeType)
  // Length and order both count: a saved list [b, a] is not the outcome [a, b].
  const isOutcome = (list: unknown) =>
    asList(list).length === assets.length && assets.every(({ asset }, at) => isSameAsset(asList(list)[at], asset))
  // The result must stand in the node's single asset, its asset list, a version and a run
  // artifact. A canvas holding only some of these does not count as applied.
  return (
    node.type === NODE_TYPES[lease.nodeType] &&
    isSameAsset(data.generatedAsset, primary?.asset) &&
    isOutcome(data.generatedAssets) &&
    recordsOf(data.artifactVersions).some(
      (version) => version.createdAt === completedAt && isOutcome(version.assets),
    ) &&
    recordsOf(canvas.artifactRuns)
      .filter((run) => run.completedAt === completedAt)
      .flatMap((run) => recordsOf(run.artifacts))
      .some((artifact) => artifact.sourcePrimaryNodeId === lease.nodeId && isOutcome(artifact.assets))
  )
}
