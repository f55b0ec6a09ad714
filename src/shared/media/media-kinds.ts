/**
 * The tuple yields the kind type, which in turn demands a label for each kind.
 */
export const MEDIA_KINDS = ['image', 'video', 'audio'] as const

export type MediaKind = (typeof MEDIA_KINDS)[number]

export const MEDIA_KIND_LABELS: Readonly<Record<MediaKind, string>> = Object.freeze({
  image: '图片',
  video: '视频',
  audio: '音频',
})
