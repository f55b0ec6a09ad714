import { type AttachmentLocator, decodeAssistantAttachmentRef } from '#shared/assistant/formats/attachment-ref.ts'
import { publicText } from '#shared/assistant/formats/public-data.ts'
import { graphObjectRef } from '#shared/assistant/plans/graph-reference.ts'
import { MAX_ATTACHMENTS } from '#shared/assistant/runtime/thread-terms.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { hex64, list } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'

// A message may name objects of the canvas. Media are shown to the model; of a text node or a group it only learns
// that the user means it, under a name that its tools can resolve again.

const GROUP_PREFIX = 'group:'
const MEDIA_KINDS = ['image', 'video', 'audio'] as const
const MEDIA_NAMES = { image: '图片', video: '视频', audio: '音频' } as const
const MAX_LABEL_CHARACTERS = 120

export function failReference(): never {
  throw new Error('HARNESS_USER_REFERENCE_UNAVAILABLE')
}

export interface TextPart {
  readonly type: 'text'
  readonly text: string
}

export interface UserReferences {
  readonly locators: readonly AttachmentLocator[]
  /** Those of images, videos and audio, as the message holds them. */
  readonly mediaRefs: readonly string[]
}

export const isMedia = ({ kind }: AttachmentLocator): boolean => isOneOf(kind, MEDIA_KINDS)

export const groupIdOf = ({ nodeId }: AttachmentLocator): string =>
  nodeId.startsWith(GROUP_PREFIX) && nodeId !== GROUP_PREFIX ? nodeId.slice(GROUP_PREFIX.length) : failReference()

export function classifyUserReferences(
  references: unknown,
  { groupReferences = false }: { readonly groupReferences?: boolean } = {},
): UserReferences {
  function read(reference: unknown): AttachmentLocator {
    const locator = decodeAssistantAttachmentRef(reference) ?? failReference()
    const isNamed =
      locator.source === 'v2' && (locator.kind === 'text' || (locator.kind === 'group' && groupReferences))
    if (locator.kind === 'group' && isNamed) groupIdOf(locator)
    return isMedia(locator) || isNamed ? locator : failReference()
  }
  const locators = list(references, { max: MAX_ATTACHMENTS }, read, failReference)
  if (new Set(locators.map(({ id }) => id)).size !== locators.length) failReference()
  return Object.freeze({ locators, mediaRefs: locators.filter(isMedia).map(({ id }) => id) })
}

/** What the names of a run's objects are made with. */
export const referenceIdentity = (scope: RunScope, runDigest?: string): RunScope | { readonly runDigest: string } =>
  runDigest === undefined ? scope : { runDigest: hex64(runDigest, failReference) }

export const referenceOf = (identity: unknown, locator: AttachmentLocator): string =>
  locator.kind === 'group'
    ? graphObjectRef(digest, identity, 'group', groupIdOf(locator))
    : graphObjectRef(digest, identity, 'node', locator.nodeId)

/** The title is cut first: the mask refuses a longer one. */
export function label({ nodeTitle }: AttachmentLocator): string {
  const title = Array.from(nodeTitle).slice(0, MAX_LABEL_CHARACTERS).join('')
  return publicText(title, MAX_LABEL_CHARACTERS).replace(/\b[A-Za-z]:\/[^\s"'<>]+/g, '[本地路径已隐藏]')
}

export function referenceTextPart(identity: unknown, locator: AttachmentLocator): TextPart {
  const [reference, title] = [referenceOf(identity, locator), label(locator)]
  const text =
    locator.kind === 'group'
      ? `用户指定的编组定位：${JSON.stringify({ groupRef: reference, title })}。尚未读取编组成员或素材；先用canvas_read_graph的kind=nodes和groupRef读取成员及分页，再按返回的节点引用读取所需内容。标签或预览不能代替正文。`
      : `用户指定的文字节点定位：${JSON.stringify({ nodeRef: reference, title })}。这里只提供用户选择的目标，尚未读取正文；需要内容时调用canvas_read_node。标签或预览不能代替正文。`
  return Object.freeze({ type: 'text', text })
}

/** Stands before the media of a message; `isCurrent` false for a message of an earlier task. */
export function mediaCaption(locator: AttachmentLocator, isCurrent: boolean): TextPart {
  const origin = isCurrent ? '用户提供的' : '此前消息的原始'
  const name = MEDIA_NAMES[locator.kind as keyof typeof MEDIA_NAMES]
  return Object.freeze({ type: 'text', text: `${origin}${name}：${label(locator)}` })
}
