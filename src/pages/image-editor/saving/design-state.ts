// The tree and the settings of a design, as they are saved. Pixels stand in the packed part and are named by their number.

import { BLEND_MODES } from '#shared/extensions/editor/parameters/blend-modes.ts'
import { MAX_PIXELS, MAX_SIDE } from '#shared/extensions/editor/parameters/rules.ts'
import { validateShadow } from '#shared/extensions/editor/parameters/shadow.ts'
import { validateTone } from '#shared/extensions/editor/parameters/tone.ts'
import {
  boolean,
  exactRecord,
  finiteNumber,
  list,
  literal,
  matching,
  nullable,
  oneOf,
  safeInteger,
  text,
  union,
} from '#shared/kit/records.ts'
import { eachLayer, MOST_DEPTH } from '../document/layers.ts'
import type {
  Artboard,
  EditorDocument,
  Layer,
  LayerAdjustment,
  LayerShadow,
  Mask,
  PageSettings,
  PixelLayer,
  Projection,
  Raster,
  TextSettings,
} from '../document/types.ts'
import { damaged as fail } from './damaged.ts'
import type { PackedDesign } from './packed-pixels.ts'

/**
 * Written by `storeDesign` and demanded by `restoreDesign`: a state with any other number is
 * refused.
 */
const VERSION = 2
/**
 * Limits for the places of layers, masks, shadows and artboards, which must be whole numbers, and
 * for the region of a page, which may have fractions.
 */
const PLACE = { min: -10_000_000, max: 10_000_000 }
const BYTE = { min: 0, max: 255 }
const ID = /^[A-Za-z0-9-]{1,80}$/
const COLOR = /^#[0-9a-f]{6}$/i

/**
 * The order of the cases matters: a raster is an object too and would otherwise be mapped field by
 * field. Unions are taken apart, so null and each kind of layer are mapped on their own.
 */
type Stored<Value> = Value extends Raster
  ? number
  : Value extends readonly (infer Item)[]
    ? readonly Stored<Item>[]
    : Value extends object
      ? { readonly [Key in keyof Value]: Stored<Value[Key]> }
      : Value

export interface StoredDesign {
  readonly version: typeof VERSION
  readonly artboards: readonly Artboard[]
  readonly layers: readonly Stored<Layer>[]
}

/** Each raster gives way to its place in the list of the packed part. Files that no layer uses any more are left out. */
export function storeDesign({ artboards, layers, files }: EditorDocument): {
  state: StoredDesign
  pixels: PackedDesign
} {
  // Filled by `store` while it walks the layers; a raster's position here is the number that
  // stands for it in the state. State and pixels therefore belong together and cannot be exchanged
  // singly.
  const rasters: Raster[] = []
  function store<Value>(value: Value): Stored<Value> {
    if (typeof value !== 'object' || value === null) return value as Stored<Value>
    // A raster is known by its `levels` and `root`, so no other object in a layer may have both.
    // `push` gives the new length, so the first raster becomes 0 and the second 1. One that is met
    // twice is listed twice.
    if ('levels' in value && 'root' in value) return (rasters.push(value as unknown as Raster) - 1) as Stored<Value>
    // Has to come before the entries are read, which would turn a list into a record with the keys
    // 0, 1, 2.
    if (Array.isArray(value)) return value.map(store) as Stored<Value>
    return Object.fromEntries(Object.entries(value).map(([key, each]) => [key, store(each)])) as Stored<Value>
  }
  // Only pixel layers drawn from a page name a file; text layers carry their settings in the state
  // itself.
  const used = [...eachLayer(layers)].flatMap((layer) =>
    layer.kind === 'pixels' && layer.drawnFrom?.kind === 'page' ? [layer.drawnFrom.file] : [],
  )
  const kept = Object.fromEntries(Object.entries(files).filter(([name]) => used.includes(name)))
  return { state: { version: VERSION, artboards, layers: store(layers) }, pixels: { rasters, files: kept } }
}

/**
 * Rebuilds a document from a state of unknown shape. Each value passes through a reader that
 * returns it typed or calls `fail`, which throws, so there is either a whole document or none. The
 * inner readers share `rasters` and `files`, to which the state refers by number and by name.
 */
export function restoreDesign(state: unknown, { rasters, files }: PackedDesign): EditorDocument {
  const design = exactRecord(state, ['version', 'artboards', 'layers'], fail)
  literal(design.version, VERSION, fail)

  // Undoes the numbering of `store`. With three rasters 0 to 2 are accepted, with none no number
  // is. The channels are compared as well, so that a mask's raster, which has 1, cannot stand
  // where a layer needs 4.
  function rasterOf(value: unknown, channels: Raster['channels']): Raster {
    const raster = rasters[safeInteger(value, { min: 0, max: rasters.length - 1 }, fail)]!
    return raster.channels === channels ? raster : fail()
  }

  const placeOf = ({ left, top }: Readonly<Record<'left' | 'top', unknown>>) => ({
    left: safeInteger(left, PLACE, fail),
    top: safeInteger(top, PLACE, fail),
  })

  function readMask(value: unknown): Mask {
    const mask = exactRecord(value, ['raster', 'left', 'top', 'outside', 'enabled', 'inverted'], fail)
    return {
      raster: rasterOf(mask.raster, 1),
      ...placeOf(mask),
      outside: safeInteger(mask.outside, BYTE, fail),
      enabled: boolean(mask.enabled, fail),
      inverted: boolean(mask.inverted, fail),
    }
  }

  function readAdjustment(value: unknown): LayerAdjustment {
    const given = exactRecord(value, ['id', 'adjustment', 'enabled', 'mask'], fail)
    return {
      id: matching(given.id, ID, fail),
      adjustment: validateTone(given.adjustment),
      enabled: boolean(given.enabled, fail),
      mask: nullable(given.mask, readMask),
    }
  }

  function readShadow(value: unknown): LayerShadow {
    const shadow = exactRecord(value, ['parameters', 'drawn'], fail)
    const drawn = nullable(shadow.drawn, (given) => {
      const placed = exactRecord(given, ['raster', 'left', 'top'], fail)
      return { raster: rasterOf(placed.raster, 4), ...placeOf(placed) }
    })
    return { parameters: validateShadow(shadow.parameters), drawn }
  }

  function readPage(value: unknown): PageSettings {
    const page = exactRecord(value, ['kind', 'file', 'region'], fail)
    const file = text(page.file, { maxLength: 96 }, fail)
    // `hasOwn` and not `in`: a name such as "constructor" would otherwise be found on the
    // prototype of `files`.
    if (!Object.hasOwn(files, file)) return fail()
    const region = nullable(page.region, (given) => {
      const box = exactRecord(given, ['x', 'y', 'width', 'height'], fail)
      const number = (part: unknown) => finiteNumber(part, PLACE, fail)
      return { x: number(box.x), y: number(box.y), width: number(box.width), height: number(box.height) }
    })
    return { kind: 'page', file, region }
  }

  // `depth` counts the groups around a layer: 0 at the top, one more with each step inwards.
  function readLayer(value: unknown, depth: number): Layer {
    // `blend` is among the common keys but not read in `base`, because groups accept one value
    // more than pixel layers do.
    const flags = ['visible', 'locked', 'clipping'] as const
    const common = ['kind', 'id', 'name', 'opacity', ...flags, 'adjustments', 'mask', 'blend'] as const
    const base = (layer: Readonly<Record<(typeof common)[number], unknown>>) => ({
      id: matching(layer.id, ID, fail),
      name: text(layer.name, { allowEmpty: true }, fail),
      opacity: finiteNumber(layer.opacity, { min: 0, max: 1 }, fail),
      visible: boolean(layer.visible, fail),
      locked: boolean(layer.locked, fail),
      clipping: boolean(layer.clipping, fail),
      adjustments: list(layer.adjustments, {}, readAdjustment, fail),
      mask: nullable(layer.mask, readMask),
    })
    return union(
      value,
      'kind',
      {
        group(given): Layer {
          const group = exactRecord(given, [...common, 'layers'], fail)
          const blend = oneOf(group.blend, [...BLEND_MODES, 'pass-through'], fail)
          // Checked before the inner layers are read, so the recursion ends however deep the state
          // is nested. A group at `MOST_DEPTH` is refused even when empty; a pixel layer there
          // still passes.
          if (depth >= MOST_DEPTH) return fail()
          const layers = list(group.layers, {}, (each) => readLayer(each, depth + 1), fail)
          return Object.freeze({ kind: 'group', ...base(group), blend, layers })
        },
        pixels(given): Layer {
          const own = ['raster', 'left', 'top', 'projection', 'shadow', 'drawnFrom'] as const
          const layer = exactRecord(given, [...common, ...own], fail)
          return Object.freeze<PixelLayer>({
            kind: 'pixels',
            ...base(layer),
            blend: oneOf(layer.blend, BLEND_MODES, fail),
            raster: rasterOf(layer.raster, 4),
            ...placeOf(layer),
            projection: nullable(layer.projection, readProjection),
            shadow: nullable(layer.shadow, readShadow),
            drawnFrom: nullable(layer.drawnFrom, (from) =>
              union(from, 'kind', { text: readText, page: readPage }, fail),
            ),
          })
        },
      },
      fail,
    )
  }

  // The files are handed on as they came; only the names that pages use have been looked up in
  // them.
  return Object.freeze<EditorDocument>({
    artboards: list(design.artboards, { min: 1, max: 16 }, readArtboard, fail),
    layers: list(design.layers, {}, (layer) => readLayer(layer, 0), fail),
    files,
  })
}

/**
 * Stands outside `restoreDesign`, as do the readers below, because it needs neither rasters nor
 * files.
 */
function readArtboard(value: unknown): Artboard {
  const artboard = exactRecord(value, ['id', 'name', 'x', 'y', 'width', 'height'], fail)
  const side = (length: unknown) => safeInteger(length, { min: 1, max: MAX_SIDE }, fail)
  const [width, height] = [side(artboard.width), side(artboard.height)]
  // Two sides can each be within `MAX_SIDE` and still span too many pixels together, so the area
  // has its own limit.
  if (width * height > MAX_PIXELS) return fail()
  return Object.freeze({
    id: matching(artboard.id, ID, fail),
    name: text(artboard.name, { maxLength: 160, noControls: true }, fail),
    x: safeInteger(artboard.x, PLACE, fail),
    y: safeInteger(artboard.y, PLACE, fail),
    width,
    height,
  })
}

/**
 * Nine numbers, row by row, as in 2 0 0, 0 -2 300, 0 0 1 for twice the size and upside down. The
 * cast holds because the list must have exactly nine entries, a length its type does not tell.
 */
const readProjection = (value: unknown): Projection =>
  list(value, { min: 9, max: 9 }, (entry) => finiteNumber(entry, {}, fail), fail) as unknown as Projection

/**
 * The drawn text is saved as the layer's raster, so nothing is drawn anew here and the font is
 * checked only as a text, not looked up.
 */
function readText(value: unknown): TextSettings {
  const keys = ['kind', 'text', 'font', 'size', 'color', 'bold', 'italic', 'align', 'lineSpacing'] as const
  const given = exactRecord(value, keys, fail)
  return {
    kind: 'text',
    text: text(given.text, { allowEmpty: true }, fail),
    font: text(given.font, {}, fail),
    size: finiteNumber(given.size, { min: 1, max: MAX_SIDE }, fail),
    color: matching(given.color, COLOR, fail),
    bold: boolean(given.bold, fail),
    italic: boolean(given.italic, fail),
    align: oneOf(given.align, ['left', 'center', 'right'], fail),
    lineSpacing: finiteNumber(given.lineSpacing, { min: 0.1, max: 10 }, fail),
  }
}
