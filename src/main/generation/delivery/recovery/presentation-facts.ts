/*
 * Checks a page's report about one media result against the saved canvas, the journal and the file
 * on disk, and returns facts only when they bear the report out. The asset is looked for by kind
 * and content hash, first in the node's data and then among the sealed results. Its attempt and
 * task are put to the caller's `canObserve` before its file is examined. Whatever does not fit
 * ends in `undefined`.
 */
import { join } from 'node:path'
import type { PresentationObservation } from '#shared/bridge/diagnostics.ts'
import { isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, isOneOf, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { assertOrdinaryOwnedFile } from '#main/platform/files/owned-paths.ts'
import { isInside } from '#main/platform/files/paths.ts'
import { stableFileIdentity } from '#main/platform/files/stable-reads.ts'
import type { CanvasStorageSnapshot } from '#main/storage/grants/types.ts'
import { isPaidEntry } from '../../records/results/journal-types.ts'
import type { SavedCanvasRead } from '../../records/results/types.ts'
import { findCanvas, findNode, recordsOf } from '../results/saved-canvas.ts'
import { readPendingEntries } from '../staging/pending-entries.ts'

/** Whose result a page says it shows, as the files tell it. */
export interface PresentationFacts {
  readonly kind: MediaKind
  readonly taskId: string
  readonly generationAttemptId: string
  /** Of the canvas file that was read. */
  readonly primaryDigest: string
  /** Why a result could not be shown. */
  readonly failureCategory: 'preview' | 'integrity' | 'storage'
}

type Place = Pick<CanvasStorageSnapshot, 'rootPath' | 'workflowFileName'>

const assetsIn = (holder: UnknownRecord): UnknownRecord[] => [
  ...recordsOf([holder.generatedAsset]),
  ...recordsOf(holder.generatedAssets),
]

/** Sealed results that the canvas does not hold yet, where the folder has them now. */
function sealedAssets({ rootPath, workflowFileName }: Place, nodeId: string, attemptId: string): UnknownRecord[] {
  // Without an attempt ID nothing could be matched, so the journal is not read at all.
  if (!attemptId) return []
  const entry = readPendingEntries({ projectFolderPath: rootPath }, { readOnly: true })
    .filter(isPaidEntry)
    .filter((each) => each.nodeId === nodeId && each.generationAttemptId === attemptId)
    .find((each) => each.workflowFileName === workflowFileName)
  if (!entry) return []
  // Sealed assets and promoted files are paired by position, so both lists must keep the same
  // order and length. `path` comes after the spread so that it replaces the sealed one.
  return entry.recoveryEnvelope.normalizedOutcome.assets.map(({ asset }, ordinal) => ({
    ...asset,
    path: join(rootPath, entry.assets[ordinal]!.promotedRelativePath),
  }))
}

/** "intact", or why the file is not the one that was delivered. */
function stateOfFile(rootPath: string, { path, contentSha256, sizeBytes }: UnknownRecord) {
  const identity = orNull(() => stableFileIdentity(assertOrdinaryOwnedFile(rootPath, trimmedText(path)).canonicalPath))
  if (!identity) return 'storage'
  // The size is turned into a number first, because a strict comparison of a bigint with a number
  // is false even for equal values.
  return identity.sha256 === contentSha256 && Number(identity.size) === sizeBytes ? 'intact' : 'integrity'
}

/** Reads only, and blocks: for the file worker. Nothing for a claim that the files do not bear out. */
export function inspectPresentationFile(
  place: Place,
  { payload, digest }: SavedCanvasRead,
  { nodeId, contentSha256, stage }: PresentationObservation,
  canObserve: (generationAttemptId: string, taskId: string, kind: MediaKind) => boolean,
): PresentationFacts | undefined {
  const data = asRecord(findNode(findCanvas(payload), nodeId)?.data)
  const { kind } = data
  if (!isMediaKind(kind)) return undefined
  // An image may report only its rendered frame or a failure. The other kinds may report every
  // stage but the rendered frame.
  const isOfKind = kind === 'image' ? isOneOf(stage, ['image-render-frame', 'failed']) : stage !== 'image-render-frame'
  if (!isOfKind) return undefined

  const isShown = (asset: UnknownRecord) => asset.type === kind && asset.contentSha256 === contentSha256
  // `??` keeps the journal unread when the node or its pending artifact already holds the asset.
  // The node's run key serves as the attempt ID there.
  const asset =
    [...assetsIn(data), ...assetsIn(asRecord(data.pendingGeneratedArtifact))].find(isShown) ??
    sealedAssets(place, nodeId, trimmedText(data.runExecutionKey)).find(isShown)
  if (!asset) return undefined
  const generationAttemptId = trimmedText(asset.generationAttemptId)
  const taskId = trimmedText(asset.parentTaskId) || trimmedText(asset.asyncTaskId)
  if (!generationAttemptId || !taskId || !canObserve(generationAttemptId, taskId, kind)) return undefined

  const state = stateOfFile(place.rootPath, asset)
  const isElsewhere = state === 'storage' && !isInside(place.rootPath, trimmedText(asset.path))
  // A damaged or unreadable file fits only a report of failure, and an unreadable one only if its
  // path lies inside the root. With stage 'failed', a changed hash gives 'integrity', while an
  // unreadable path outside the root gives nothing.
  if (state !== 'intact' && (stage !== 'failed' || isElsewhere)) return undefined
  // An intact file gives 'preview' at every accepted stage, so the category alone does not say
  // that showing it failed.
  const failureCategory = state === 'intact' ? 'preview' : state
  return { kind, taskId, generationAttemptId, primaryDigest: digest, failureCategory }
}
