import {
  ATTACHMENT_KINDS,
  decodeAssistantAttachmentRef,
  encodeAssistantAttachmentRef,
} from '#shared/assistant/formats/attachment-ref.ts'
import type { ReferenceAttachment } from '#shared/assistant/nodes/reference-attachments.ts'
import { MAX_ATTACHMENTS } from '#shared/assistant/runtime/thread-terms.ts'
import { isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import { withOneSource } from '#shared/generation/requests/execution-request.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import { isOneOf, withoutAbsent } from '#shared/kit/values.ts'

export const MAX_ATTACHED_MEDIA = 4

/** Something of the canvas that goes along with the next message. `id` is the text by which the message names it. */
export interface Attachment {
  readonly id: string
  readonly targetId: string
  readonly kind: 'image' | 'video' | 'audio' | 'text' | 'group'
  readonly title: string
  readonly previewPath?: string
}

export type AttachmentOutcome = { readonly attachments: readonly Attachment[]; readonly refusal: string }

/** The assistant reads media, texts and groups; any other node would make it refuse the whole message. */
function refusalOf(found: ReferenceAttachment | undefined, attached: readonly Attachment[]): string {
  if (!found) return '这个节点已经不在画布上。'
  if (found.kind === 'node') return '助手还读不了这种节点，可以添加图片、视频、音频、文本和编组。'
  if (isMediaKind(found.kind) && !found.asset) return `「${found.nodeTitle}」还没有素材，生成或上传后再添加。`
  if (attached.length >= MAX_ATTACHMENTS) return `一条消息最多添加 ${MAX_ATTACHMENTS} 项内容。`
  const media = attached.filter(({ kind }) => isMediaKind(kind)).length
  if (isMediaKind(found.kind) && media >= MAX_ATTACHED_MEDIA) {
    return `一条消息最多添加 ${MAX_ATTACHED_MEDIA} 个图片、视频或音频。`
  }
  return ''
}

export function addAttachment(
  attached: readonly Attachment[],
  found: ReferenceAttachment | undefined,
  createdAt: number,
): AttachmentOutcome {
  if (found && attached.some(({ targetId }) => targetId === found.targetId)) {
    return { attachments: attached, refusal: '' }
  }
  const refusal = refusalOf(found, attached)
  if (refusal || !found || !isOneOf(found.kind, ATTACHMENT_KINDS) || found.kind === 'node') {
    return { attachments: attached, refusal }
  }
  const { kind, label, nodeTitle, previewPath, targetId } = found
  const nodeId = kind === 'group' ? `group:${targetId}` : targetId
  const id = encodeAssistantAttachmentRef({ kind, label, nodeId, nodeTitle, createdAt })
  if (!id) return { attachments: attached, refusal: `「${nodeTitle}」无法添加到对话。` }
  const attachment = { id, targetId, kind, title: nodeTitle, ...(previewPath && { previewPath }) }
  return { attachments: [...attached, attachment], refusal: '' }
}

/** Each medium goes along once, named by its node and its kind. */
export function referenceAssetsOf(
  attached: readonly Attachment[],
  describe: (ids: readonly string[]) => readonly ReferenceAttachment[],
): readonly JsonObject[] {
  const media = attached.filter(({ kind }) => isMediaKind(kind))
  const assets = new Map(describe(media.map(({ targetId }) => targetId)).map(({ id, asset }) => [id, asset]))
  return media.map(
    ({ kind, targetId }) =>
      withoutAbsent({ ...withOneSource(assets.get(targetId) ?? {}), type: kind, sourceNodeId: targetId }) as JsonObject,
  )
}

export interface SentAttachment {
  readonly id: string
  readonly kind: (typeof ATTACHMENT_KINDS)[number]
  readonly title: string
  /** The node or the group on the canvas. */
  readonly targetId: string
}

/** What a stored message points at; a reference that cannot be read is left out. */
export function sentAttachments(refs: readonly string[]): readonly SentAttachment[] {
  return refs.flatMap((ref) => {
    const found = decodeAssistantAttachmentRef(ref)
    if (!found) return []
    const { id, kind, nodeId, nodeTitle } = found
    return [{ id, kind, title: nodeTitle, targetId: nodeId.replace(/^group:/, '') }]
  })
}
