/*
 * Renders a prompt as a captioned landscape by building an SVG and handing it to sharp. `draw` is
 * the common path: `writePicture` encodes its result as a file, while `drawStill` takes the bare
 * pixels for video. Chance comes only from the motif's seed, so equal motifs give equal drawings.
 */
import sharp, { type Sharp } from 'sharp'
import type { RgbFrame } from './h264.ts'
import { seededRandom } from './random.ts'
import { drawScenery, type StageSize } from './scenery.ts'

const STAGE_SHORT_SIDE = 1000
const CAPTION_CHARACTERS = 20
const FONTS = "'Noto Sans CJK SC','Microsoft YaHei','PingFang SC',sans-serif"

export type PictureFormat = 'png' | 'jpeg' | 'webp'

export interface PixelSize {
  readonly width: number
  readonly height: number
}

export interface Motif extends PixelSize {
  readonly prompt: string
  readonly seed: string
}

/** Of the first paragraph: the notes on references that follow it are not for the eye. */
function captionOf(prompt: string): string {
  const [ownWords = ''] = prompt.split('\n\n')
  // Splits by code point, so that the cut below cannot halve a surrogate pair. Control characters
  // go because XML does not allow most of them.
  const characters = Array.from(ownWords.replace(/[\s\p{C}]+/gu, ' ').trim())
  const words = characters.slice(0, CAPTION_CHARACTERS).join('') + (characters.length > CAPTION_CHARACTERS ? '…' : '')
  // Escaping comes after the cut, which could otherwise split an entity such as `&#38;`.
  return words.replace(/[<>&]/g, (mark) => `&#${mark.charCodeAt(0)};`)
}

function lettering({ width, height }: StageSize, prompt: string): string {
  return `<g font-family="${FONTS}" fill="#fff">
    <text x="48" y="${height - 52}" font-size="34" letter-spacing="2" opacity=".92">${captionOf(prompt)}</text>
    <rect x="${width - 136}" y="40" width="96" height="44" rx="22" fill="#000" opacity=".26"/>
    <text x="${width - 88}" y="70" font-size="23" text-anchor="middle" opacity=".92">示例</text></g>`
}

function draw({ width, height, prompt, seed }: Motif): Sharp {
  // For 1920 by 1080 the stage is about 1778 by 1000 units, and the `viewBox` scales it back to
  // pixels.
  const scale = STAGE_SHORT_SIDE / Math.min(width, height)
  const stage = { width: width * scale, height: height * scale }
  const content = drawScenery(stage, prompt, seededRandom(seed)) + lettering(stage, prompt)
  const frame = `width="${width}" height="${height}" viewBox="0 0 ${stage.width} ${stage.height}"`
  // Without alpha each pixel has three bytes, as `RgbFrame` requires.
  return sharp(Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" ${frame}>${content}</svg>`)).removeAlpha()
}

export function writePicture(motif: Motif, format: PictureFormat): Promise<Buffer> {
  return draw(motif)
    .toFormat(format, format === 'png' ? {} : { quality: 90 })
    .toBuffer()
}

export async function drawStill(motif: Motif): Promise<RgbFrame> {
  return { width: motif.width, height: motif.height, pixels: await draw(motif).raw().toBuffer() }
}

/** Four pictures of one size, two by two. */
export function writeGrid(pictures: readonly Buffer[], { width, height }: PixelSize, format: PictureFormat) {
  // Picture 3 lands at left `width`, top `height`.
  return sharp({ create: { width: width * 2, height: height * 2, channels: 3, background: '#000' } })
    .composite(pictures.map((input, index) => ({ input, left: (index % 2) * width, top: (index >> 1) * height })))
    .toFormat(format)
    .toBuffer()
}
