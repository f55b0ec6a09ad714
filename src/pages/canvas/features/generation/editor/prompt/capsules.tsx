/*
 * Draws the capsules that stand for references and presets inside the prompt. A reference capsule
 * works out its label from the mention's attributes and, while hovered, shows a preview card
 * placed above it.
 */
import { WandSparkles } from 'lucide-react'
import type { Size } from '#shared/canvas/types.ts'
import { cleanMentionLabel } from '#shared/generation/requests/mention-tokens.ts'
import { mentionDisplayText } from '../../references/mention-items.ts'
import { PreviewCard, referencePreviewSize, useHoverPosition } from '../../references/views/hover-preview.tsx'
import { ReferenceThumbnail } from '../../references/views/reference-media.tsx'
import { clampFrom, clientArea, type AnchorBox, type PreviewPlacement } from '../frame/placements.ts'
import type { MentionAttributes, PromptPreset } from './prompt-document.ts'

const PREVIEW_SIDE_ROOM = 138
const PREVIEW_MARGIN = 12

/**
 * The left value starts from the middle of the capsule, and the top leaves 8 pixels between card
 * and capsule. With a capsule at left 20, width 60 and top 100, and a card 200 high, the middle of
 * 50 moves to 138 and the top of -108 moves to 12.
 */
export function placeInlineReferencePreview(capsule: AnchorBox, { height }: Size, viewport: Size): PreviewPlacement {
  return {
    placement: 'above',
    left: clampFrom(capsule.left + capsule.width / 2, PREVIEW_SIDE_ROOM, viewport.width - PREVIEW_SIDE_ROOM),
    top: clampFrom(capsule.top - height - 8, PREVIEW_MARGIN, viewport.height - height - PREVIEW_MARGIN),
  }
}

function InlineReferencePreview({
  mention,
  position,
}: {
  readonly mention: MentionAttributes
  readonly position: PreviewPlacement
}) {
  const title = mention.previewTitle || mention.label || '参考'
  // The player depends on the media source alone, not on the kind of the mention. It loads
  // metadata only, so hovering does not ask for the whole sound.
  const audio = mention.mediaSource && <audio src={mention.mediaSource} controls preload="metadata" />
  return <PreviewCard item={mention} title={title} text={mention.textPreview} position={position} audio={audio} />
}

export function InlineReferenceToken({ mention }: { readonly mention: MentionAttributes }) {
  const { id, isAnnotated, isCollection, collectionCount, textPreview } = mention
  const { position, anchor } = useHoverPosition<HTMLSpanElement>((capsule) =>
    placeInlineReferencePreview(capsule.getBoundingClientRect(), referencePreviewSize(mention), clientArea()),
  )
  const label = cleanMentionLabel(mention.label) || '参考'
  // A mention of the node's own references made from the menu has an empty previewTitle, so the
  // capsule falls back to the label. A collection shows its label with a group prefix.
  const text = isCollection
    ? `编组 · ${label}`
    : mentionDisplayText(cleanMentionLabel(mention.previewTitle) || label, isAnnotated)
  // The "|| undefined" on the data attributes removes them, since React would write false out as
  // the text "false". A collection of exactly one shows no count on its thumbnail.
  return (
    <span
      {...anchor}
      className="prompt-capsule"
      title={textPreview ? `${text}\n${textPreview}` : text}
      data-annotated={isAnnotated || undefined}
      data-v2-prompt-mention-id={id}
      data-v2-prompt-mention-collection={isCollection ? 'true' : undefined}
      data-v2-prompt-mention-collection-count={collectionCount || undefined}
    >
      <ReferenceThumbnail
        item={isCollection ? { ...mention, kind: 'group' } : mention}
        count={isCollection && collectionCount !== 1 ? collectionCount : undefined}
      />
      <span className="ui-ellipsis">{text}</span>
      {position && <InlineReferencePreview mention={mention} position={position} />}
    </span>
  )
}

export function ImagePresetToken({ preset }: { readonly preset: PromptPreset }) {
  // The same fallback serves as the tooltip when the preset has no summary.
  const label = preset.label || '预设'
  return (
    <span className="prompt-capsule" title={preset.promptSummary || label} data-v2-generation-preset-id={preset.id}>
      <WandSparkles aria-hidden />
      {label}
    </span>
  )
}
