// What can be done with layers besides painting on them. Panels, menus and keys call the same functions.

import { type PixelLoop, type Pixels, runLoop } from '#shared/extensions/editor/pixels/loop.ts'
import { maskLoop } from '#shared/extensions/editor/pixels/mask.ts'
import { startSlices } from '#shared/kit/slices.ts'
import { type Box, intersection, union } from '../document/geometry.ts'
import {
  addLayers,
  boundsOfLayer,
  copyOfLayer,
  depthOf,
  type DropPlace,
  eachLayer,
  emptyLayer,
  findLayer,
  isLocked,
  layerGroup,
  MOST_DEPTH,
  moveLayer,
  pathTo,
  pixelLayer,
  removeLayer,
  replaceLayer,
  updateLayer,
} from '../document/layers.ts'
import { boundsOfMask, invertedMask, maskOf, maskValues, openMask } from '../document/masks.ts'
import { filledMask, rasterFrom, readRaster, TILE, tilesOf, writeRaster } from '../document/raster.ts'
import { inTurns } from '../document/turns.ts'
import type { EditorDocument, Layer, Mask, PixelLayer, Raster } from '../document/types.ts'
import type { Editor, Scene } from '../editor/types.ts'
import { applyingStroke, type StrokeInk } from '../painting/apply-stroke.ts'
import { fullCoverage } from '../painting/coverage.ts'

const namesOf = (layers: readonly Layer[]): ReadonlySet<string> =>
  new Set([...eachLayer(layers)].map(({ name }) => name))

/**
 * Finds the lowest free number: with 图层 1 and 图层 3 taken it gives 图层 2.
 */
function layerNumber(layers: readonly Layer[], word: string): string {
  const names = namesOf(layers)
  let number = 1
  while (names.has(`${word} ${number}`)) number++
  return `${word} ${number}`
}

function copyName(layers: readonly Layer[], name: string): string {
  // An old copy suffix is taken off first, so a copy of "背景 副本 3" starts again from "背景 副本"; if
  // that is taken, layerNumber tries "背景 副本 1" and so on.
  const first = `${name.replace(/ 副本(?: \d+)?$/, '').slice(0, 150)} 副本`
  return namesOf(layers).has(first) ? layerNumber(layers, first) : first
}

export const chosenLayer = ({ document, layerId }: Scene): Layer | null => findLayer(document.layers, layerId)

/**
 * The box around the artboards together. The final ! relies on there being at least one, as an
 * empty list would give null.
 */
export const paperOfDocument = ({ artboards }: EditorDocument): Box => artboards.reduce<Box | null>(union, null)!

export function addLayer(editor: Editor): void {
  editor.change('新建图层', (scene) => {
    const artboard = scene.document.artboards.find(({ id }) => id === scene.artboardId)!
    const layer = emptyLayer(layerNumber(scene.document.layers, '图层'), artboard)
    return withLayers(scene, [layer])
  })
}

/** Puts new layers above the chosen one and chooses the uppermost of them. */
export function withLayers(scene: Scene, layers: readonly Layer[]): Scene {
  const document = addLayers(scene.document, layers, scene.layerId)
  // The last layer is the uppermost. An empty list leaves the choice as it was; onMask goes off
  // because the new layer itself is worked on next.
  return { ...scene, document, layerId: layers.at(-1)?.id ?? scene.layerId, onMask: false }
}

export function duplicateLayer(editor: Editor, id: string): void {
  editor.change('复制图层', (scene) => {
    const layer = findLayer(scene.document.layers, id)
    if (!layer) return scene
    const copy = copyOfLayer(layer, copyName(scene.document.layers, layer.name))
    // The copy goes in next to its original, which need not be the chosen layer.
    return { ...scene, document: addLayers(scene.document, [copy], id), layerId: copy.id, onMask: false }
  })
}

export function deleteLayer(editor: Editor, id: string): void {
  const { document } = editor.state.getSnapshot()
  if (isLocked(document, id)) return editor.say('图层已锁定，请先解锁。')
  editor.change('删除图层', (scene) => {
    // pathTo ends with the layer itself, so at(-2) is the group around it, or undefined at the top
    // level.
    const siblings = pathTo(scene.document.layers, id).at(-2)
    const list = siblings?.kind === 'group' ? siblings.layers : scene.document.layers
    const at = list.findIndex((layer) => layer.id === id)
    // The layer below is chosen next, then the one above, then the surrounding group. Deleting A
    // from [A, B, C] gives at = 0, so list[-1] is undefined and B is chosen.
    const next = list[at - 1] ?? list[at + 1] ?? siblings ?? null
    return { ...scene, document: removeLayer(scene.document, id), layerId: next?.id ?? null, onMask: false }
  })
}

/** Refuses what would put groups too deep into each other. */
function arrange(editor: Editor, label: string, change: (scene: Scene) => Scene): void {
  // change runs once here on trial and again through editor.change, so it must do nothing but
  // return a new scene.
  if (depthOf(change(editor.state.getSnapshot()).document.layers) > MOST_DEPTH) {
    editor.say(`组最多嵌套${MOST_DEPTH}层。`)
  } else editor.change(label, change)
}

export function dropLayer(editor: Editor, id: string, place: DropPlace): void {
  arrange(editor, '移动图层', (scene) => ({ ...scene, document: moveLayer(scene.document, id, place) }))
}

export function groupLayer(editor: Editor, id: string): void {
  arrange(editor, '编组', (scene) => {
    const name = layerNumber(scene.document.layers, '组')
    // Kept inside the function, as arrange runs it more than once and each run makes a group of
    // its own.
    let group: Layer | null = null
    const document = replaceLayer(scene.document, id, (layer) => {
      // Alone in its group the layer has nothing beneath it to clip to, so the flag is taken off.
      group = layerGroup(name, [layer.clipping ? { ...layer, clipping: false } : layer])
      return [group]
    })
    // group is still null when no layer has this id, and the scene is then returned unchanged.
    return group ? { ...scene, document, layerId: (group as Layer).id, onMask: false } : scene
  })
}

export function ungroupLayer(editor: Editor, id: string): void {
  if (isLocked(editor.state.getSnapshot().document, id)) return editor.say('图层已锁定，请先解锁。')
  editor.change('取消编组', (scene) => {
    const group = findLayer(scene.document.layers, id)
    if (group?.kind !== 'group') return scene
    // The layers take the group's place; the group's own mask and blend mode are dropped with it.
    const document = replaceLayer(scene.document, id, () => group.layers)
    return { ...scene, document, layerId: group.layers.at(-1)?.id ?? null, onMask: false }
  })
}

/** From the selection, or one that shows everything. */
export function addMask(editor: Editor, id: string): void {
  const { selection } = editor.state.getSnapshot()
  editor.changeLayer('添加蒙版', id, (layer) => {
    const mask = selection ? selectionAsMask(layer, selection) : openMaskOf(layer, editor)
    return { ...layer, mask } as Layer
  })
  // A locked layer has none.
  if (findLayer(editor.state.getSnapshot().document.layers, id)?.mask) editor.select({ layerId: id, onMask: true })
}

function openMaskOf(layer: Layer, editor: Editor): Mask {
  if (layer.kind === 'pixels') return openMask(layer.raster)
  // A group has no raster to measure, so its mask covers the artboards together with its contents,
  // even where these reach beyond the paper.
  const paper = union(paperOfDocument(editor.state.getSnapshot().document), boundsOfLayer(layer))!
  return maskOf(filledMask(paper, 255), { left: paper.x, top: paper.y }, 255)
}

/** A projected layer's mask lies under its projection: the selection is looked up where each pixel is seen. */
export function selectionAsMask(layer: Layer, selection: Mask): Mask {
  // The mask of a group lies in document coordinates, as the selection does.
  if (layer.kind === 'group') return selection
  // A pixel layer's mask counts from the layer's corner: with the layer at left 30, a selection at
  // left 100 becomes a mask at left 70.
  if (!layer.projection) return { ...selection, left: selection.left - layer.left, top: selection.top - layer.top }
  const bounds = boundsOfLayer(layer)!
  const seen = maskValues(selection, bounds)
  const [a, b, c, d, e, f, g, h, i] = layer.projection
  const { width, height } = layer.raster
  const data = new Uint8Array(width * height)
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      // The projection is a 3 by 3 matrix in rows, and w its perspective divisor. Adding 0.5 takes
      // the middle of the pixel. With an identity matrix, layer.left and bounds.x both 10 and x =
      // 3, column is floor(3.5 / 1 + 10) - 10 = 3.
      const w = g * (x + 0.5) + h * (y + 0.5) + i
      const column = Math.floor((a * (x + 0.5) + b * (y + 0.5) + c) / w + layer.left) - bounds.x
      const row = Math.floor((d * (x + 0.5) + e * (y + 0.5) + f) / w + layer.top) - bounds.y
      // Pixels seen outside the box keep the 0 of the new array and are hidden.
      if (column < 0 || row < 0 || column >= bounds.width || row >= bounds.height) continue
      data[y * width + x] = seen[row * bounds.width + column]!
    }
  }
  return maskOf(rasterFrom({ width, height, data }, 1), { left: 0, top: 0 })
}

export function invertMask(editor: Editor, id: string): void {
  editor.changeLayer('反转蒙版', id, (layer) => (layer.mask ? { ...layer, mask: invertedMask(layer.mask) } : layer))
}

export function removeMask(editor: Editor, id: string): void {
  editor.changeLayer('删除蒙版', id, (layer) => ({ ...layer, mask: null }))
}

/** Works the mask into the pixels. A group hands it down to its layers. */
export async function applyMask(editor: Editor, id: string): Promise<void> {
  const layer = findLayer(editor.state.getSnapshot().document.layers, id)
  if (!layer?.mask || isLocked(editor.state.getSnapshot().document, id)) return
  const { mask } = layer
  if (layer.kind === 'group') {
    // The mask is worked in by rendering the group into a single pixel layer, so the group is gone
    // afterwards; a hidden group is refused.
    await mergeGroup(editor, id)
    return
  }
  await editor.run('应用蒙版', async (signal) => {
    const values = (box: Box) => maskValues(mask, box)
    const raster = await changedTiles(layer.raster, signal, (pixels, box) =>
      maskLoop(pixels, { ...pixels, data: values(box) }, { inverted: false }),
    )
    replaceIfSame(editor, '应用蒙版', [layer], () => ({ ...layer, raster, mask: null, drawnFrom: null }))
  })
}

/** Works over a raster tile by tile, in turns. */
export async function changedTiles(
  raster: Raster,
  signal: AbortSignal,
  change: (pixels: Pixels, box: Box) => PixelLoop,
): Promise<Raster> {
  const slices = startSlices()
  const whole = { x: 0, y: 0, width: raster.width, height: raster.height }
  let result = raster
  for (const { column, row } of tilesOf(raster)) {
    // Tiles at the right and lower edges are cut to the raster: with tiles of 256 and a width of
    // 600, column 2 runs from 512 to 600, 88 pixels.
    const box = intersection({ x: column * TILE, y: row * TILE, width: TILE, height: TILE }, whole)!
    // Reads from the raster as it came in and writes to result, so change is given the original
    // pixels throughout.
    result = writeRaster(result, { left: box.x, top: box.y }, runLoop(change(readRaster(raster, box), box)))
    if (slices.isOver()) await slices.next()
    // Asked after each tile; a cancelled run ends by throwing, and the tiles done so far are
    // dropped.
    signal.throwIfAborted()
  }
  return result
}

/** Puts a result in the place of the layers that it was made from, unless one of them has changed or gone meanwhile. */
export function replaceIfSame(
  editor: Editor,
  label: string,
  sources: readonly Layer[],
  make: () => Layer | null,
): boolean {
  const { document } = editor.state.getSnapshot()
  // Compared by identity: a change puts a new object in a layer's place, so the same object means
  // the same content. A missing layer fails the test as well.
  if (sources.some((layer) => findLayer(document.layers, layer.id) !== layer)) {
    editor.say('图层在处理期间有变化，结果未应用。')
    return false
  }
  const result = make()
  editor.change(label, (scene) => {
    const [lowest, ...others] = sources
    // sources runs from the bottom up. The others are taken out and the result stands where the
    // lowest stood; a null result takes the lowest away, too.
    const cleared = others.reduce((rest, layer) => removeLayer(rest, layer.id), scene.document)
    const next = replaceLayer(cleared, lowest!.id, () => (result ? [result] : []))
    // A mask that was filled stays the one that is worked on.
    const onMask = scene.onMask && scene.layerId === result?.id && result.mask !== null
    return { ...scene, document: next, layerId: result?.id ?? scene.layerId, onMask }
  })
  return true
}

async function mergeInto(editor: Editor, label: string, sources: readonly Layer[], like: Layer): Promise<void> {
  await editor.run(label, async (signal) => {
    // The lowest keeps its blend mode, so only what is merged onto it is mixed now.
    const [lowest, ...others] = sources
    // Clipping is off as well, since the layer it clips to is not rendered here. Blend mode and
    // clipping return on the merged layer below.
    const bottom = { ...lowest!, blend: 'source-over', clipping: false } as Layer
    const merged = await editor.rendering.merged([bottom, ...others], signal)
    // Passing through makes sense for a group only, and the result is a pixel layer, so it gets
    // the normal mode.
    const blend = like.blend === 'pass-through' ? 'source-over' : like.blend
    replaceIfSame(editor, label, sources, () => {
      const layer = merged && pixelLayer(like.name, merged.raster, merged)
      return layer && Object.freeze<PixelLayer>({ ...layer, blend, clipping: like.clipping })
    })
  })
}

export async function mergeDown(editor: Editor, id: string): Promise<void> {
  const { document } = editor.state.getSnapshot()
  const parent = pathTo(document.layers, id).at(-2)
  const list = parent?.kind === 'group' ? parent.layers : document.layers
  const at = list.findIndex((layer) => layer.id === id)
  // For the lowest layer at is 0 and list[-1] is undefined, which leads to the message below.
  const [below, layer] = [list[at - 1], list[at]]
  if (!below || !layer) return editor.say('下方没有可以合并的图层。')
  if (!below.visible || !layer.visible) return editor.say('隐藏的图层不能合并，请先显示。')
  if (isLocked(document, below.id) || isLocked(document, id)) return editor.say('图层已锁定，请先解锁。')
  // The merged layer clips as the lower one does: most of the upper one could vanish.
  if (below.clipping && !layer.clipping) return editor.say('下方图层剪贴在另一个图层上，请先合并它们或取消剪贴。')
  // below is also the model, so the merged layer takes over its name, blend mode and clipping.
  await mergeInto(editor, '向下合并', [below, layer], below)
}

export async function mergeGroup(editor: Editor, id: string): Promise<void> {
  const { document } = editor.state.getSnapshot()
  const group = findLayer(document.layers, id)
  if (!group || isLocked(document, id)) return editor.say('图层已锁定，请先解锁。')
  if (group.visible) await mergeInto(editor, '合并组', [group], group)
  else editor.say('隐藏的图层不能合并，请先显示。')
}

export async function mergeVisible(editor: Editor): Promise<void> {
  const { document } = editor.state.getSnapshot()
  // Looks at the top level only: a group counts as one layer, and hidden layers stay in the
  // document.
  const shown = document.layers.filter((layer) => layer.visible)
  if (shown.length < 2) return editor.say('至少需要两个可见图层。')
  if (shown.some((layer) => layer.locked)) return editor.say('图层已锁定，请先解锁。')
  await editor.run('合并可见图层', async (signal) => {
    const merged = await editor.rendering.merged(shown, signal)
    // Unlike mergeInto, this carries over just the name of the lowest layer, not its blend mode or
    // clipping.
    replaceIfSame(editor, '合并可见图层', shown, () => merged && pixelLayer(shown[0]!.name, merged.raster, merged))
  })
}

/** Fills the selection, or without one the artboard, with the chosen colour. */
export async function fillSelection(editor: Editor): Promise<void> {
  const scene = editor.state.getSnapshot()
  const layer = chosenLayer(scene)
  // On a mask, filling means revealing, and any kind of layer will do; otherwise there have to be
  // pixels to paint on.
  if (scene.onMask) await inkSelection(editor, '填充', 'show')
  else if (layer?.kind === 'pixels') await inkSelection(editor, '填充', 'paint')
  else editor.say('请先选择一个像素图层。')
}

/** Empties the selected part of the chosen layer or mask. */
export async function clearSelection(editor: Editor): Promise<void> {
  const { selection, onMask } = editor.state.getSnapshot()
  if (selection) await inkSelection(editor, '清除', onMask ? 'hide' : 'erase')
}

async function inkSelection(editor: Editor, label: string, acts: StrokeInk['acts']): Promise<void> {
  const { document, layerId, artboardId, selection } = editor.state.getSnapshot()
  const layer = findLayer(document.layers, layerId)
  if (!layer) return
  if (isLocked(document, layer.id)) return editor.say('图层已锁定，请先解锁。')
  const artboard = document.artboards.find(({ id }) => id === artboardId)!
  // An inverted selection, or one with a value above 0 outside its raster, reaches beyond its own
  // bounds, so these cannot limit the work.
  const isOpen = selection !== null && (selection.inverted || selection.outside > 0)
  // Without such a limit, paint covers the artboard, while erasing and work on masks also take in
  // what the layer has outside it.
  const box =
    selection && !isOpen ? boundsOfMask(selection) : union(artboard, acts === 'paint' ? null : boundsOfLayer(layer))!
  const ink = { acts, color: editor.color.getSnapshot(), opacity: 1 }
  await editor.run(label, async (signal) => {
    // Works like one stroke that covers the whole box; the selection passed along limits where it
    // takes effect.
    const next = await inTurns(applyingStroke(layer, fullCoverage(box), ink, selection, document.artboards), signal)
    replaceIfSame(editor, label, [layer], () => next)
  })
}

/**
 * Lays the given fields over the layer. Changes in a row with the same joins key are meant to
 * become one undo step, as when a slider is dragged.
 */
export const setLayer = (editor: Editor, label: string, id: string, change: Partial<Layer>, joins?: string): void =>
  editor.change(
    label,
    (scene) => ({
      ...scene,
      document: updateLayer(scene.document, id, (layer) => ({ ...layer, ...change }) as Layer),
    }),
    joins === undefined ? {} : { joins },
  )
