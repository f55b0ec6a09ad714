import { changedFrame, keyFrame, pictureParameters, type Rectangle, type RgbFrame, sequenceParameters } from './h264.ts'
import { audioTrack, videoTrack, writeMp4 } from './mp4.ts'
import { aacFrames } from './sound.ts'

const FRAMES_PER_SECOND = 25

export interface Clip {
  readonly still: RgbFrame
  readonly seconds: number
  readonly withSound: boolean
  readonly seed: string
}

export type WriteVideo = (clip: Clip) => Uint8Array | Promise<Uint8Array>

function paintWhite({ width, pixels }: RgbFrame, { left, top, right, bottom }: Rectangle): void {
  for (let y = top; y < bottom; y += 1) pixels.fill(255, (y * width + left) * 3, (y * width + right) * 3)
}

/** An MP4 file of the still picture, with a bar growing along its lower edge. */
export function writeVideo({ still, seconds, withSound, seed }: Clip): Uint8Array {
  const { width, height } = still
  const frame = { width, height, pixels: Uint8Array.from(still.pixels) }
  const frameCount = Math.round(seconds * FRAMES_PER_SECOND)
  const barTop = height - 2 * Math.ceil(Math.min(width, height) / 200)
  const barEnd = (index: number) => 2 * Math.round((width / 2) * (index / (frameCount - 1)))

  const frames = [keyFrame(frame)]
  for (let index = 1; index < frameCount; index += 1) {
    const grown = { left: barEnd(index - 1), top: barTop, right: barEnd(index), bottom: height }
    paintWhite(frame, grown)
    frames.push(changedFrame(frame, index, grown))
  }

  const video = videoTrack({
    width,
    height,
    framesPerSecond: FRAMES_PER_SECOND,
    sequenceParameters: sequenceParameters(frame),
    pictureParameters: pictureParameters(),
    frames,
  })
  return writeMp4(withSound ? [video, audioTrack(aacFrames(seed, seconds))] : [video])
}
