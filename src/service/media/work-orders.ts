import { drawStill, type Motif, type PictureFormat, writeGrid, writePicture } from './picture.ts'
import { writeMp3, writeWav } from './sound.ts'
import type { WriteVideo } from './video.ts'

// What a job has to make, in terms that no protocol owns. The same order always gives the same bytes.

export interface PictureOrder extends Motif {
  readonly kind: 'image'
  readonly format: PictureFormat
  readonly count: number
  /** The place of the first picture in the seed's series, for drawing one of an earlier order again. */
  readonly firstIndex?: number
  /** Four pictures are preceded by a fifth that shows them together. */
  readonly withGrid?: boolean
}

export interface VideoOrder extends Motif {
  readonly kind: 'video'
  readonly seconds: number
  readonly withSound: boolean
}

export interface SoundOrder {
  readonly kind: 'audio'
  readonly seed: string
  readonly format: 'mp3' | 'wav'
  readonly seconds: number
}

export interface TextOrder {
  readonly kind: 'text'
  readonly text: string
}

export type WorkOrder = PictureOrder | VideoOrder | SoundOrder | TextOrder

export interface MediaFacts {
  readonly kind: 'image' | 'video' | 'audio' | 'document'
  readonly mimeType: string
  readonly width?: number
  readonly height?: number
  readonly durationMs?: number
  readonly hasSound?: boolean
}

export interface MediaFile extends MediaFacts {
  readonly bytes: Uint8Array
}

async function makePictures(order: PictureOrder): Promise<MediaFile[]> {
  const { width, height, format, firstIndex = 0 } = order
  const motifs = Array.from({ length: order.count }, (_, index) => ({
    ...order,
    seed: `${order.seed}:${firstIndex + index}`,
  }))
  const pictures = await Promise.all(motifs.map((motif) => writePicture(motif, format)))
  const facts = { kind: 'image', mimeType: `image/${format}` } as const
  const files = pictures.map((bytes) => ({ ...facts, width, height, bytes }))
  if (!order.withGrid) return files
  return [{ ...facts, width: width * 2, height: height * 2, bytes: await writeGrid(pictures, order, format) }, ...files]
}

async function makeVideo(order: VideoOrder, writeVideo: WriteVideo): Promise<MediaFile> {
  const { width, height, seconds, withSound, seed } = order
  const bytes = await writeVideo({ still: await drawStill(order), seconds, withSound, seed })
  return { kind: 'video', mimeType: 'video/mp4', width, height, durationMs: seconds * 1000, hasSound: withSound, bytes }
}

function makeSound({ format, seed, seconds }: SoundOrder): MediaFile {
  return format === 'mp3'
    ? { kind: 'audio', mimeType: 'audio/mpeg', ...writeMp3(seed, seconds) }
    : { kind: 'audio', mimeType: 'audio/wav', ...writeWav(seed, seconds) }
}

/** A text order has no files: its text is its result. */
export async function makeFiles(order: WorkOrder, writeVideo: WriteVideo): Promise<MediaFile[]> {
  if (order.kind === 'image') return makePictures(order)
  if (order.kind === 'video') return [await makeVideo(order, writeVideo)]
  return order.kind === 'audio' ? [makeSound(order)] : []
}
