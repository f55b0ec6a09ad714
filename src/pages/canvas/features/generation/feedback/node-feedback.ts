/*
 * Turns the run fields of a node into one title, message and tone, or null when there is nothing
 * to report. The stored outcome is first squared with the run status and then leads to a template.
 * Title and message are picked separately from ordered lists in which the first entry that applies
 * wins, and a failed preview goes before the outcome of the run. The result carries a hash of the
 * facts behind it, by which equal feedback is recognised later. Nothing is kept between calls.
 */
import { normalizeRunOutcomeCode } from '#shared/canvas/draft/generation-data.ts'
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import { productionNodeKind } from '#shared/canvas/nodes/node-types.ts'
import { ONLY_ON_THE_WEB, shownWebAddress } from '#shared/canvas/presentation/generation-presentations.ts'
import type { RuntimeNode } from '#shared/canvas/scene/types.ts'
import type { GenerationNodeData, MediaKind, RunOutcomeCode } from '#shared/canvas/types.ts'
import type { DisplayDiagnostic } from '#shared/models/execution-diagnostic.ts'
import { knownGenerationFailureCopy } from '#shared/models/failure-copy.ts'
import { asList, asText } from '#shared/kit/values.ts'
import { userSentence } from '#pages/ui/user-sentence.ts'
import { isUnansweredSubmission } from '../runs/run-patches.ts'

export interface NodeFeedback {
  /** Equal for equal feedback, also after the canvas was opened again. */
  readonly sourceKey: string
  readonly nodeId: string
  readonly title: string
  readonly message: string
  readonly diagnostic?: DisplayDiagnostic
  readonly tone: 'notice' | 'error'
}

interface OutcomeTemplate {
  readonly tone: 'success' | 'notice' | 'error'
  readonly message: string
  /** The message is the run's own sentence, which names its kind itself. */
  readonly isOwnSentence?: true
}

const FAILED_WITH_PREVIOUS = '图片生成没有完成，已保留上一张图片。'
const FAILED_WITHOUT_PREVIOUS = '图片生成没有完成，请稍后重试。'
const MAY_HAVE_PAID = '提交没有收到答复，结果无法取回，点数可能已经扣除。请先到“账号与账单”核对。'
const PREVIEW_FAILED: OutcomeTemplate = {
  tone: 'error',
  message: '图片文件暂时无法显示，请确认它仍在原来的位置，再点击节点重试。',
}

const TEMPLATES: Record<RunOutcomeCode, OutcomeTemplate> = {
  'content-updated': { tone: 'success', message: '图片已更新。' },
  'same-content': { tone: 'success', message: '本次结果与上一张图片相同。' },
  'completed-unverified': { tone: 'success', message: '图片已生成。' },
  'cloud-failed': { tone: 'error', message: FAILED_WITH_PREVIOUS },
  'identity-rejected': { tone: 'error', message: '结果与当前内容不一致，没有写入。请重新生成。' },
  'recoverable-sync': { tone: 'notice', message: '结果尚未同步，可以接回原任务。' },
  'submission-uncertain': { tone: 'notice', message: '提交结果尚未确认。' },
  'input-changed': { tone: 'notice', message: '内容或生成设置已改变，本次结果没有写入。' },
}

export function resolveRunOutcomeTemplate(
  previewFailed: boolean,
  outcome: RunOutcomeCode | undefined,
  runMessage: string,
  hasPreviousResult: boolean,
): OutcomeTemplate | undefined {
  // The preview is judged before the outcome, so a picture that cannot be shown is reported even
  // after a successful run.
  if (previewFailed) return PREVIEW_FAILED
  if (outcome !== 'cloud-failed') return outcome && TEMPLATES[outcome]
  // The two general sentences say nothing about the cause and count as no message. Which of them
  // is shown then depends on whether an earlier result exists, not on the text that was stored.
  const isGeneric = [FAILED_WITH_PREVIOUS, FAILED_WITHOUT_PREVIOUS].includes(runMessage)
  const sentence = isGeneric ? '' : (knownGenerationFailureCopy(runMessage)?.message ?? userSentence(runMessage, ''))
  if (sentence) return { tone: 'error', message: sentence, isOwnSentence: true }
  return hasPreviousResult ? TEMPLATES[outcome] : { tone: 'error', message: FAILED_WITHOUT_PREVIOUS }
}

/**
 * Templates are worded for images. For a video, `已保留上一张图片` becomes `已保留上一份视频`; the longer phrase
 * has to be replaced first, because afterwards its noun would be gone and the wrong measure word
 * would remain.
 */
function forKind({ message, isOwnSentence }: OutcomeTemplate, kind: MediaKind): string {
  const word = CONTENT_KIND_LABELS[kind]
  return isOwnSentence || kind === 'image'
    ? message
    : message.replace('上一张图片', `上一份${word}`).replaceAll('图片', word)
}

/**
 * Counts code points, so a surrogate pair is not cut in half. The ellipsis is part of the limit:
 * 65 characters with a limit of 64 become 63 and the ellipsis.
 */
function shortened(text: string, most: number): string {
  const characters = [...text]
  return characters.length > most ? `${characters.slice(0, most - 1).join('')}…` : text
}

/** FNV-1a. */
function hashOf(facts: readonly unknown[]): string {
  // Whole code points are mixed in, not bytes. `Math.imul` keeps the product within 32 bits, and
  // the final unsigned shift prevents a minus sign in the hexadecimal text. An undefined fact is
  // written as null by `JSON.stringify`, so it still holds its place in the list.
  let hash = 0x811c9dc5
  for (const character of JSON.stringify(facts)) hash = Math.imul(hash ^ character.codePointAt(0)!, 0x01000193)
  return (hash >>> 0).toString(16)
}

export function deriveNodeRunFeedback(node: RuntimeNode, previewFailed: boolean): NodeFeedback | null {
  const kind = productionNodeKind(node)
  const { runStatus, runOutcomeCode, runExecutionKey, runAsyncTaskId, generatedAsset, generatedAssets } = node.content
  // A node that is waiting or running has no feedback, not even for a failed preview.
  if (!kind || runStatus === 'running' || runStatus === 'queued') return null
  const failed = runStatus === 'error'
  const stored = normalizeRunOutcomeCode(runOutcomeCode)
  // The status outweighs the stored code: an error with no code, or with one that reports success
  // such as `same-content`, is handled as `cloud-failed`. A code like `input-changed` is kept,
  // whatever the status.
  const outcome = failed && (!stored || TEMPLATES[stored].tone === 'success') ? 'cloud-failed' : stored
  const runMessage = asText(node.content.runMessage)
  const template = resolveRunOutcomeTemplate(
    previewFailed,
    outcome,
    runMessage,
    Boolean(generatedAsset) || asList(generatedAssets).length > 0,
  )
  if (!template || template.tone === 'success') return null

  // A task id or execution key still on the node is enough to count as unsynced, even when the
  // outcome is `cloud-failed`.
  const unsynced =
    outcome === 'recoverable-sync' || outcome === 'submission-uncertain' || Boolean(runAsyncTaskId || runExecutionKey)
  const mayHavePaid = !previewFailed && isUnansweredSubmission(node.content as unknown as GenerationNodeData)
  const copy = previewFailed ? null : knownGenerationFailureCopy(runMessage)
  // That points may be gone says more than that nothing is known.
  const known = mayHavePaid && copy?.code === 'GENERATION_OUTCOME_UNKNOWN' ? null : copy
  const isOnTheWeb = previewFailed && shownWebAddress(node) !== ''
  const isGeneric = [FAILED_WITH_PREVIOUS, FAILED_WITHOUT_PREVIOUS].includes(template.message)
  // The order runs from the most specific statement to the most general. A failed run with a task
  // id and no known message gets `结果尚未确认`; without the id or an execution key it falls through to
  // the kind's own title, provided no other entry applies.
  const title =
    [
      isOnTheWeb && '素材在网上',
      previewFailed && '预览加载失败',
      known?.title,
      outcome === 'identity-rejected' && '结果不匹配',
      mayHavePaid && '点数可能已扣除',
      unsynced && '结果尚未确认',
      template.tone === 'notice' && '素材提示',
    ].find(Boolean) || `${CONTENT_KIND_LABELS[kind]}生成未完成`
  // The general failure sentence is exchanged for the advice to export a diagnosis. A specific
  // sentence from the run reaches the fallback only when none of the entries before it applies.
  const message =
    [
      known?.detail,
      isOnTheWeb && ONLY_ON_THE_WEB,
      previewFailed && forKind(template, kind),
      mayHavePaid && MAY_HAVE_PAID,
      unsynced && '结果尚未同步，原请求已保留。',
      isGeneric && '未获得具体失败原因，可导出生成诊断包排查。',
    ].find(Boolean) || forKind(template, kind)

  // The hash takes the template's full message, not the shortened text, so changing the limits
  // does not bring closed feedback back. A retained result is shown as a notice although its
  // template may say error.
  return {
    sourceKey: hashOf([node.id, failed, outcome, template.message, runExecutionKey, runAsyncTaskId, previewFailed]),
    nodeId: node.id,
    title: shortened(title, 18),
    message: shortened(message, 64),
    diagnostic: known?.diagnostic,
    tone: known?.code === 'GENERATION_RESULT_RETAINED' ? 'notice' : template.tone,
  }
}
