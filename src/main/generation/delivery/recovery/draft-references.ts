/*
 * Measures how far a saved canvas refers to the files of one pending group. It first settles
 * whether the canvas belongs to the entry, then gathers asset lists from nodes, versions and runs.
 * These lists are judged in two ways: a strict one that needs every file in order with its
 * attempt, task and path, and a loose one that counts files by hash and size alone. A caller can
 * thus tell a finished group from one that is partly referenced or not referenced at all.
 */
import { basename, isAbsolute } from 'node:path'
import { asList, asRecord, isRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { samePath } from '#main/platform/files/paths.ts'
import type { GenerationPendingAsset, GenerationPendingEntry } from '../../records/results/journal-types.ts'
import { isMediaResult } from '../../records/results/result-policy.ts'
import { recordsOf } from '../results/saved-canvas.ts'
import { artifactRelativePath, projectRoot, type StagingRequest } from '#main/storage/grants/work/staging-paths.ts'

// How much of a pending group a saved canvas refers to.

export interface DraftReferenceState {
  /** The file is the entry's canvas. */
  readonly known: boolean
  /** The node, one of its versions and one of its runs each hold the whole group in order. */
  readonly complete: boolean
  /** The most files of the group that any one place refers to. */
  readonly seen: number
}

type Entry = GenerationPendingEntry

/**
 * The pending asset may be undefined when an ordinal lies outside the group; that counts as no
 * match.
 */
function assetSharesIdentity(asset: unknown, pending: GenerationPendingAsset | undefined): boolean {
  const { contentSha256, sizeBytes } = asRecord(asset)
  return !!pending && trimmedText(contentSha256) === pending.contentSha256 && sizeBytes === pending.sizeBytes
}

function pathReferencesIdentity(request: StagingRequest, path: unknown, pending: GenerationPendingAsset): boolean {
  // Backslashes are turned round first, so `a\b.png` equals a promoted path of `a/b.png`. An
  // absolute path is compared with the full artifact path instead.
  const text = trimmedText(path).replaceAll('\\', '/')
  const { promotedRelativePath } = pending
  return isAbsolute(text)
    ? samePath(text, artifactRelativePath(request, promotedRelativePath))
    : text === promotedRelativePath
}

function assetReferencesIdentity(request: StagingRequest, asset: unknown, entry: Entry, ordinal: number): boolean {
  const { generationAttemptId, parentTaskId, asyncTaskId, path } = asRecord(asset)
  // The identity test has to come first: it rules out an undefined pending asset, which the path
  // test relies on. A parent task id, when present, is the one compared, and the async id counts
  // only without it.
  return (
    assetSharesIdentity(asset, entry.assets[ordinal]) &&
    trimmedText(generationAttemptId) === entry.generationAttemptId &&
    (trimmedText(parentTaskId) || trimmedText(asyncTaskId)) === entry.taskId &&
    pathReferencesIdentity(request, path, entry.assets[ordinal]!)
  )
}

/**
 * Each asset is looked up at its own ordinal, so the right files in another order fail. Extra
 * items after the group are not looked at.
 */
function orderedAssetsReferenceGroup(request: StagingRequest, list: unknown, entry: Entry): boolean {
  return (
    Array.isArray(list) &&
    entry.assets.every(({ ordinal }) => assetReferencesIdentity(request, list[ordinal], entry, ordinal))
  )
}

/**
 * Counts files of the group, not items of the list: for three different files, a list holding the
 * first twice and the third once gives 2.
 */
function assetsShareAnyGroupIdentity(list: unknown, entry: Entry): number {
  return entry.assets.filter((pending) => asList(list).some((asset) => assetSharesIdentity(asset, pending))).length
}

/**
 * A node without a `data` record holds its fields itself.
 */
const dataOf = (node: UnknownRecord) => (isRecord(node.data) ? node.data : node)
const versionLists = (data: UnknownRecord) => recordsOf(data.artifactVersions).map(({ assets }) => assets)

/**
 * A media result can also wait under `pendingGeneratedArtifact`, so that place counts too. A
 * missing single asset stays in the list as undefined and matches nothing.
 */
function resultAssets(data: UnknownRecord, entry: Entry): unknown[] {
  const holders = isMediaResult(entry) ? [data, asRecord(data.pendingGeneratedArtifact)] : [data]
  return holders.flatMap(({ generatedAsset, generatedAssets }) => [generatedAsset, ...asList(generatedAssets)])
}

export function draftReferenceState(request: StagingRequest, payload: unknown, entry: Entry): DraftReferenceState {
  const { workflow, draft } = asRecord(payload)
  const { id, fileName } = asRecord(workflow)
  // A personal canvas is who its root says, whatever id its file holds.
  const isItsId = trimmedText(id) === entry.workflowId || basename(projectRoot(request)) === entry.workflowId
  // `seen` is 0 here because nothing was searched, so `known` has to be read before a zero is
  // taken to mean unreferenced.
  if (!isItsId || trimmedText(fileName) !== entry.workflowFileName) return { known: false, complete: false, seen: 0 }

  // Nodes and runs may sit in the draft itself or in its `v2Canvas`; both are searched as one.
  const canvases = [asRecord(draft), asRecord(asRecord(draft).v2Canvas)]
  const nodes = canvases.flatMap((canvas) => recordsOf(canvas.nodes))
  const runs = canvases.flatMap((canvas) => recordsOf(canvas.artifactRuns))
  const runGroups = runs.flatMap((run) => [run, ...recordsOf(run.artifacts)])
  // If the node is gone, the empty record makes `complete` false, while other nodes and runs still
  // count towards `seen`.
  const own = dataOf(nodes.find((node) => trimmedText(node.id) === entry.nodeId) ?? {})
  // Kept apart for `complete`, where one list must hold the whole group, but joined for `seen`.
  // Two runs with one file each of a group of two give a `seen` of 2 without being complete.
  const ownRunLists = runGroups
    .filter((group) => trimmedText(group.sourcePrimaryNodeId) === entry.nodeId)
    .map(({ assets }) => assets)
  const isGroup = (list: unknown) => orderedAssetsReferenceGroup(request, list, entry)

  // A reference always shares the file's identity, so counting by identity alone covers every kind of reference.
  const lists = [
    ...nodes.map(dataOf).flatMap((data) => [resultAssets(data, entry), ...versionLists(data)]),
    ...runGroups.map(({ assets }) => assets),
    ownRunLists.flatMap(asList),
  ]
  // All four places must agree for `complete`, the single asset being the group's first file.
  // `seen` is the maximum over the lists, not their sum, so one file named in five places still
  // gives 1.
  return {
    known: true,
    complete:
      assetReferencesIdentity(request, own.generatedAsset, entry, 0) &&
      isGroup(own.generatedAssets) &&
      versionLists(own).some(isGroup) &&
      ownRunLists.some(isGroup),
    seen: lists.reduce<number>((most, list) => Math.max(most, assetsShareAnyGroupIdentity(list, entry)), 0),
  }
}
