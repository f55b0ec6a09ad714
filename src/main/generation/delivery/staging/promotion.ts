/*
 * Turns a group of staged files into named artifacts and records the group in the pending journal.
 * Planning proves each staged file and picks a free final path without moving anything. The plan
 * then becomes one journal entry, and only after that is written are the files moved one by one
 * and proven again at their new paths. A failure during the moves is not rolled back: the entry
 * already lists both places for each file, which is what the group proofs read.
 */
import { dirname, join, relative } from 'node:path'
import { sha256 } from '#primitives'
import type { MediaKind, ResultPolicy } from '#shared/canvas/types.ts'
import { trimmedText } from '#shared/kit/values.ts'
import type { StageHook } from '#main/platform/files/failures.ts'
import { fsyncDirectory } from '#main/platform/files/scoped-directories.ts'
import {
  buildGeneratedArtifactFileName,
  generatedArtifactDirectory,
} from '#main/storage/projects/artifacts/artifact-folders.ts'
import type { GenerationPendingAsset, GenerationPendingEntry } from '../../records/results/journal-types.ts'
import { extensionFromMimeType } from '#main/media/types/file-extension.ts'
import { pick } from '../../records/results/plain-data.ts'
import { allowedAssetKinds, isMediaResult, isTextResult } from '../../records/results/result-policy.ts'
import type { MaterializedAssetRecord } from '../../records/results/types.ts'
import { assertExactFileIdentity, fileExists } from './file-proofs.ts'
import { appendPendingEntry } from './pending-entries.ts'
import { moveWithoutOverwriting } from './staged-files.ts'
import { projectRoot, stagingFilePath, type StagingRequest } from '#main/storage/grants/work/staging-paths.ts'

/**
 * Both the identity type and the copy into the entry are built from this list, so a key added here
 * becomes required of callers and is written to the journal.
 */
const IDENTITY_KEYS = [
  'commitLeaseId',
  'generationAttemptId',
  'nodeId',
  'taskId',
  'workflowFileName',
  'workflowId',
] as const

export interface PromotionIdentity extends Pick<GenerationPendingEntry, (typeof IDENTITY_KEYS)[number]> {
  readonly resultPolicy?: ResultPolicy
  readonly nodeType?: MediaKind
}

export interface PromotionOptions {
  readonly resultPolicy?: ResultPolicy
  /** Folder and extension count for pictures only; the files of a media result go by their own types. */
  readonly assetFolder?: string
  readonly extension?: string
  readonly model?: string
  readonly createId?: () => string
  /**
   * Called before each move with that file's asset. A throw stops the promotion with the entry
   * written and the earlier files already moved.
   */
  readonly inject?: StageHook<'before-promotion-rename', { readonly ordinal: number }>
}

interface Move {
  readonly asset: GenerationPendingAsset
  readonly stagedPath: string
  readonly finalPath: string
}

/** The first name from the proposed number on that neither the folder nor this batch has taken. */
function freePath(folder: string, proposedName: string, moves: readonly Move[]): string {
  // The name must be digits, a hyphen and a rest, such as `7-generated.png`; only the number
  // changes below.
  const [, number, rest] = /^(\d+)(-.*)$/s.exec(proposedName) ?? []
  if (!number) throw new Error('生成图片晋级目标命名失败。')
  // If the folder holds number 7 and this batch has planned 8, the answer is 9. BigInt keeps long
  // numbers exact, though leading zeros are lost: `007-a.png` is tried as `7-a.png`.
  for (let index = BigInt(number); ; index += 1n) {
    const path = join(folder, `${index}${rest}`)
    // Files do not move during planning, so the folder alone cannot show the names given to
    // earlier records of this batch.
    if (!fileExists(path) && moves.every(({ finalPath }) => finalPath !== path)) return path
  }
}

function planMoves(
  request: StagingRequest,
  identity: PromotionIdentity,
  records: readonly MaterializedAssetRecord[],
  { resultPolicy, assetFolder = 'images', extension = 'png', model = 'generated' }: PromotionOptions,
): Move[] {
  const moves: Move[] = []
  for (const [ordinal, { asset, mediaType, sizeBytes, contentSha256 }] of records.entries()) {
    // With a policy, each record's media type must be allowed and decides its folder and
    // extension. Without one, the type is not checked and `assetFolder` and `extension` apply to
    // the whole group.
    if (resultPolicy && !allowedAssetKinds(identity).includes(mediaType)) throw new Error('生成媒体组类型不匹配。')
    const folder = generatedArtifactDirectory(request, resultPolicy ? mediaType : assetFolder)
    const ending = resultPolicy ? extensionFromMimeType(asset.mimeType, mediaType) : extension
    const stagingFileName = trimmedText(asset.stagingFileName)
    if (!stagingFileName) throw new Error('生成图片暂存身份缺失，拒绝晋级。')
    const stagedPath = stagingFilePath(request, stagingFileName)
    assertExactFileIdentity(stagedPath, sizeBytes, contentSha256)
    const finalPath = freePath(folder, buildGeneratedArtifactFileName(folder, model, ending), moves)
    // The journal keeps a path relative to the project root with forward slashes, so the text does
    // not depend on the platform's separator.
    const promotedRelativePath = relative(projectRoot(request), finalPath).replaceAll('\\', '/')
    moves.push({
      asset: { contentSha256, ordinal, promotedRelativePath, sizeBytes, stagingFileName },
      stagedPath,
      finalPath,
    })
  }
  return moves
}

function entryFor(identity: PromotionIdentity, moves: readonly Move[], options: PromotionOptions) {
  const assets = moves.map(({ asset }) => asset)
  // Order counts: two files are hashed as `0:<digest>|1:<digest>`. Without a `createId` result,
  // the same lease and contents give the same `journalId`, so a repeated append replaces the entry
  // instead of clashing with it.
  const groupDigest = sha256(assets.map(({ ordinal, contentSha256 }) => `${ordinal}:${contentSha256}`).join('|'))
  return {
    assets,
    ...pick(identity, IDENTITY_KEYS),
    ...(options.resultPolicy && pick(identity, ['resultPolicy', 'nodeType'])),
    createdAt: Date.now(),
    journalId: trimmedText(options.createId?.()) || `${identity.commitLeaseId}-${groupDigest.slice(0, 12)}`,
    phase: 'prepared-promoting',
  } as GenerationPendingEntry
}

/** Moves a group into the artifact folders and answers the final paths. Its entry is on disk before any file moves. */
export function promoteAndJournalImages(
  request: StagingRequest,
  identity: PromotionIdentity,
  records: readonly MaterializedAssetRecord[],
  options: PromotionOptions = {},
): string[] {
  const { resultPolicy, inject } = options
  if (resultPolicy && (resultPolicy !== identity.resultPolicy || !isMediaResult(identity))) {
    throw new Error('生成媒体晋级策略不匹配。')
  }
  projectRoot(request)
  // A text result must come with no records and other results with at least one; both mismatches
  // end here, before anything is written.
  if (!Array.isArray(records) || (records.length === 0) !== isTextResult(identity)) {
    throw new Error('生成结果组与保存策略不匹配。')
  }
  const moves = planMoves(request, identity, records, options)
  appendPendingEntry(request, entryFor(identity, moves, options))
  return moves.map(({ asset, stagedPath, finalPath }) => {
    inject?.('before-promotion-rename', asset)
    moveWithoutOverwriting(stagedPath, finalPath)
    // Proves the file again where it landed, so a path is returned only for content that still
    // matches the journal.
    assertExactFileIdentity(finalPath, asset.sizeBytes, asset.contentSha256)
    fsyncDirectory(dirname(stagedPath))
    fsyncDirectory(dirname(finalPath))
    return finalPath
  })
}
