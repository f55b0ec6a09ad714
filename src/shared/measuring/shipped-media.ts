// The pictures, clips and sounds of the canvases that a measurement makes itself. The build puts them beside the pages.
import type { MediaKind } from '#shared/media/media-kinds.ts'

export const MEDIA_FOLDER = 'performance-media'

interface ShippedMedium {
  readonly kind: MediaKind
  readonly name: string
  readonly width: number
  readonly height: number
  /** The first picture of a clip. */
  readonly poster?: string
}

const SIZES = [
  { width: 1280, height: 720 },
  { width: 960, height: 1280 },
  { width: 1080, height: 1080 },
] as const

const list = (count: number, make: (number: number) => ShippedMedium) =>
  Array.from({ length: count }, (_, index) => make(index + 1))

export const SHIPPED_MEDIA: readonly ShippedMedium[] = Object.freeze([
  ...list(20, (number) => ({ kind: 'image', name: `picture-${number}.jpg`, ...SIZES[number % SIZES.length]! })),
  ...list(6, (number) => ({
    kind: 'video',
    name: `clip-${number}.webm`,
    width: 320,
    height: 180,
    poster: `picture-${number * 3}.jpg`,
  })),
  ...list(4, (number) => ({ kind: 'audio', name: `sound-${number}.wav`, width: 480, height: 120 })),
])
