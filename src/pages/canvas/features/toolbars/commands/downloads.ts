/*
 * Turns nodes into download descriptors, hands these to the desktop's save functions and puts the
 * answers into words for the user. A node whose file is missing or has no absolute path gets no
 * descriptor and counts as skipped. A missing save function, nothing to save and a canceled dialog
 * all end as `CANCELED`, not as errors.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { SAVE_ARTIFACT_BATCH_MAX_ITEMS, type ArtifactSource } from '#shared/bridge/user-files.ts'
import { extensionOfPath, fileNameOfPath, isAbsolutePath } from '#shared/canvas/draft/media-paths.ts'
import { resolveNodeDisplayName } from '#shared/canvas/nodes/display-names.ts'
import { productionNodeKind } from '#shared/canvas/nodes/node-types.ts'
import { currentAsset } from '#shared/canvas/presentation/generation-presentations.ts'
import type { RuntimeNode } from '#shared/canvas/scene/types.ts'
import { trimmedText } from '#shared/kit/values.ts'
import { userSentence } from '#pages/ui/user-sentence.ts'
import { actionError, CANCELED, type ActionResult } from '#pages/canvas/core/action-result.ts'

export type BatchResult = ActionResult | { readonly status: 'partial'; readonly message: string }

export interface BatchDownloads {
  readonly downloadDescriptors: readonly ArtifactSource[]
  readonly skippedDownloadCount: number
}

/** The file that a node shows: its result, else what was imported. Empty without one. */
export function shownFilePath(node: RuntimeNode): string {
  // The kind decides where to look: a production node is asked for its current asset only, and its
  // `filePath` is not used even if there is no asset.
  const kind = productionNodeKind(node)
  return trimmedText(kind ? currentAsset(node.content, kind)?.path : node.content.filePath)
}

/** The copy is offered under the node's name, with the file's own extension. */
export function artifactDownloadDescriptor(node: RuntimeNode | undefined): ArtifactSource | null {
  const sourceFilePath = node && node.content.sourceMissing !== true ? shownFilePath(node) : ''
  if (!node || !isAbsolutePath(sourceFilePath)) return null
  const name =
    resolveNodeDisplayName(node)?.displayName || trimmedText(node.content.fileName) || fileNameOfPath(sourceFilePath)
  const extension = extensionOfPath(sourceFilePath)
  // For a PNG file, the name "cover" becomes "cover.png", "cover.png" stays, and "cover.jpg"
  // becomes "cover.jpg.png", so the last extension matches the content.
  const isComplete = !extension || extensionOfPath(name) === extension
  return { sourceFilePath, suggestedFileName: isComplete ? name : `${name}.${extension}` }
}

export function batchDownloadsOf(nodes: readonly RuntimeNode[]): BatchDownloads {
  const downloadDescriptors = nodes.flatMap((node) => artifactDownloadDescriptor(node) ?? [])
  return { downloadDescriptors, skippedDownloadCount: nodes.length - downloadDescriptors.length }
}

export async function saveArtifact(
  descriptor: ArtifactSource | null,
  save: DesktopBridge['saveArtifactAs'] | undefined,
): Promise<ActionResult> {
  if (!descriptor || !save) return CANCELED
  const answer = await save(descriptor)
  if (answer.ok) return { status: 'success', message: '已下载' }
  return answer.canceled ? CANCELED : actionError(answer, '下载未完成，请重试')
}

/**
 * Makes a count fit to print: NaN, fractions and negative numbers become 0.
 */
const countOf = (value: number) => (Number.isSafeInteger(value) ? Math.max(0, value) : 0)

export async function downloadArtifactBatch(
  items: readonly ArtifactSource[],
  save: DesktopBridge['saveArtifactsAs'] | undefined,
  skippedCount: number,
): Promise<BatchResult> {
  if (!save || items.length === 0) return CANCELED
  // A selection that is too large is refused as a whole, before any file is saved.
  if (items.length > SAVE_ARTIFACT_BATCH_MAX_ITEMS) return actionError('一次最多下载 100 个素材，请缩小选择范围后重试')
  try {
    const answer = await save({ items })
    if (answer.canceled) return CANCELED
    const [saved, failed, skipped] = [countOf(answer.savedCount), countOf(answer.failedCount), countOf(skippedCount)]
    // An answer that is not ok but has counts goes on to the summary, since some files may have
    // been saved.
    if (!answer.ok && saved + failed === 0) return actionError(answer, '批量下载未完成，请重试')
    // Zero counts for skipped and failed files are filtered out, while the saved count is always
    // named. Three saved and one failed give 已下载 3 个，失败 1 个 with the status `partial`.
    const summary = [`已下载 ${saved} 个`, skipped && `跳过 ${skipped} 个`, failed && `失败 ${failed} 个`]
      .filter(Boolean)
      .join('，')
    if (failed === 0 || saved > 0) return { status: failed > 0 ? 'partial' : 'success', message: summary }
    // Reached only when files failed and none was saved. The first failed item supplies the reason
    // for the whole batch.
    const reason = userSentence(
      answer.items.find(({ status }) => status === 'failed'),
      '',
    )
    return { status: 'error', message: reason ? `${summary}：${reason}` : summary }
  } catch (failure) {
    return actionError(failure, '批量下载失败，请重试')
  }
}
