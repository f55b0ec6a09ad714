/*
 * Turns a document into everything a save sends: one PNG for each given artboard and the packed
 * design for later editing. Shadows are settled first, and that same document is then both stored
 * and drawn. The stored form is tried out and measured before any artboard is drawn, so a design
 * that cannot be kept fails early. Each refusal is thrown as a sentence for the user.
 */
import { stateJson } from '#shared/extensions/contract.ts'
import type { SubmittedArtboard } from '#shared/extensions/messages.ts'
import { orNull } from '#shared/kit/records.ts'
import { utf8Length } from '#primitives'
import type { Artboard, EditorDocument, Raster } from '../document/types.ts'
import type { Rendering } from '../drawing/exact.ts'
import type { SavedDesign } from '../frame/port.ts'
import { restoreDesign, storeDesign } from './design-state.ts'
import { packDesign } from './packed-pixels.ts'
import { encodePng } from './png.ts'

const MEGABYTE = 1024 * 1024
/**
 * The messages below spell out these limits as fixed text, so both must change together.
 */
const MOST = { picture: 32 * MEGABYTE, document: 64 * MEGABYTE, batch: 128 * MEGABYTE }

/** All that is sent, ready to be sent again. */
export interface PreparedDesign {
  readonly outputs: readonly SubmittedArtboard[]
  readonly design: SavedDesign
}

export interface PreparingNeeds {
  readonly rendering: Rendering
  readonly base: Raster
  readonly signal?: AbortSignal
}

/**
 * Rounds up, so a size one byte over 64MB reads as 65MB and not as the limit itself.
 */
const megabytes = (bytes: number): string => `${Math.ceil(bytes / MEGABYTE)}MB`

/** Renders and packs the design. What is too large to be saved is refused here, with what can be done about it. */
export async function prepareDesign(
  given: EditorDocument,
  artboards: readonly Artboard[],
  { rendering, base, signal }: PreparingNeeds,
): Promise<PreparedDesign> {
  const document = await rendering.withShadows(given, signal)
  const { state, pixels } = storeDesign(document)
  // What could not be opened again is never saved as if it could.
  if (!orNull(() => restoreDesign(state, pixels))) throw new Error('有一项设置无法保存，请撤销最近的修改后再试。')
  const stateText = orNull(() => stateJson(state))
  if (stateText === null) throw new Error('图层和设置太多，无法保存。请合并一些图层。')
  const packed = await packDesign(pixels, base, signal)
  if (packed.byteLength > MOST.document) {
    const size = megabytes(packed.byteLength)
    throw new Error(`图层共有${size}，最多可以保存64MB。请合并或删除一些图层，或缩小图片。`)
  }
  const outputs: SubmittedArtboard[] = []
  // The batch limit covers the state's text and the packed design as well as the pictures.
  let total = utf8Length(stateText) + packed.byteLength
  for (const { id, name, x, y, width, height } of artboards) {
    const bytes = await encodePng(await rendering.picture(document, { x, y, width, height }, signal), signal)
    if (bytes.byteLength > MOST.picture) {
      throw new Error(`“${name}”的图片有${megabytes(bytes.byteLength)}，最多可以保存32MB。请缩小这个画板或整张图片。`)
    }
    total += bytes.byteLength
    // Checked after each picture, so the rest are not drawn in vain: with 60MB of design and
    // pictures of 30MB, the third one reaches 150MB and stops the save.
    if (total > MOST.batch) throw new Error('选中的画板合计超过128MB。请减少这次保存的画板。')
    outputs.push({ artboardId: id, name, bytes })
  }
  return { outputs, design: { state, document: packed } }
}
