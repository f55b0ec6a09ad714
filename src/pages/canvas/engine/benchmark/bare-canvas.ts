// The floor to measure against: the same cards and links with a scene graph, an R-tree and nothing else.

import { Container, Graphics, Sprite, Texture, WebGLRenderer } from 'pixi.js'
import RBush from 'rbush'
import { moveFrame } from '#shared/canvas/layout/frames.ts'
import type { RuntimeNode, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { boundsOfFrame } from '#shared/canvas/scene/viewport.ts'
import type { Frame, Point } from '#shared/canvas/types.ts'
import { asText } from '#shared/kit/values.ts'
import { boundsBetween, zoomAround, type Camera, type SpatialBounds } from '../frame/boxes.ts'
import { followView, type ViewWindow } from '../frame/view-window.ts'
import { COLORS, createDrawing } from '../painters/look.ts'
import { BASE_RENDERER_OPTIONS, stopHousekeepingClock } from '../renderer/scene-graph.ts'
import {
  addStage,
  dragAt,
  draggedNodeOf,
  panAt,
  ZOOM_ANCHOR,
  zoomAt,
  type Gesture,
  type GestureKind,
} from './bench-scene.ts'

interface Card extends SpatialBounds {
  readonly node: RuntimeNode
  /**
   * Replaced while dragging; node.frame keeps the starting place.
   */
  frame: Frame
  /**
   * Built when the card first comes into the view window, then reused.
   */
  view?: Container
}

interface Link extends SpatialBounds {
  readonly from: Card
  readonly to: Card
}

async function loadTexture(address: string): Promise<[string, Texture]> {
  const image = Object.assign(new Image(), { src: address })
  // Waits for the decoded picture, so that decoding does not fall into a measured frame.
  await image.decode()
  return [address, Texture.from({ resource: image, autoGenerateMipmaps: true }, true)]
}

function buildCard({ node, frame: { x, y, width, height } }: Card, textures: ReadonlyMap<string, Texture>): Container {
  // Looked up by address, so cards with the same file share one texture.
  const texture = textures.get(asText(node.content.filePath))
  const drawing: Graphics = createDrawing().roundRect(0, 0, width, height, 14).fill(COLORS.card)
  const view = new Container<Container>({ x, y, children: [drawing] })
  if (texture) view.addChild(new Sprite({ texture, width, height }))
  else if (node.content.kind !== 'video') {
    // Four bars stand in for text, at heights 20, 39, 58 and 77. A video without a texture stays a
    // plain card.
    for (let line = 0; line < 4; line += 1) drawing.rect(20, 20 + 19 * line, width - 60, 5)
    drawing.fill({ color: COLORS.text, alpha: 0.2 })
  }
  return view
}

function strokeLinks(context: CanvasRenderingContext2D, links: readonly Link[], { x, y, zoom }: Camera): void {
  // Also discards the current path; otherwise the links of earlier frames would be stroked again.
  context.reset()
  context.setTransform(zoom, 0, 0, zoom, x, y)
  for (const {
    from: { frame: from },
    to: { frame: to },
  } of links) {
    // A link leaves the middle of the right edge and enters the middle of the left edge, with
    // control points 60 units outside the cards.
    const [startX, startY, endY] = [from.x + from.width, from.y + from.height / 2, to.y + to.height / 2]
    context.moveTo(startX, startY)
    context.bezierCurveTo(startX + 60, startY, to.x - 60, endY, to.x, endY)
  }
  // Undoes the scaling, so lines stay one pixel wide: at zoom 0.5 the width is 2 units, drawn as 1
  // pixel.
  context.lineWidth = 1 / zoom
  context.strokeStyle = '#666'
  context.stroke()
}

export async function mountBareCanvas(scene: SceneSnapshot, pictures: readonly string[], start: Camera) {
  const stage = addStage()
  // Measured after the stage has joined the document, since a detached element has no size.
  const size = { width: stage.clientWidth, height: stage.clientHeight }
  const linkContext = Object.assign(document.createElement('canvas'), size).getContext('2d')!
  const renderer = new WebGLRenderer()
  stopHousekeepingClock()
  await renderer.init({ ...BASE_RENDERER_OPTIONS, ...size })
  // The link canvas is added first and therefore lies beneath the cards.
  for (const canvas of [linkContext.canvas, renderer.canvas]) stage.appendChild(canvas).style.position = 'absolute'
  const textures = new Map(await Promise.all(pictures.map(loadTexture)))
  const cards = new Map<string, Card>()
  for (const node of scene.nodesById.values())
    cards.set(node.id, { ...boundsOfFrame(node.frame), node, frame: node.frame })
  const cardTree = new RBush<Card>().load([...cards.values()])
  const linkTree = new RBush<Link>().load(
    [...scene.edgesById.values()].map(({ fromNodeId, toNodeId }) => {
      // Both ends of an edge must be among the scene's nodes.
      const [from, to] = [cards.get(fromNodeId)!, cards.get(toNodeId)!]
      return { ...boundsBetween(from.frame, to.frame), from, to }
    }),
  )
  // As a render group the world moves and scales as a whole, so a camera step need not update
  // every card.
  const world = new Container({ isRenderGroup: true })
  let window: ViewWindow | null = null
  let links: Link[] = []

  function draw(camera: Camera): void {
    const next = followView(window, { ...camera, ...size })
    // followView answers the same object while the old window still serves. Only a new window
    // costs a tree search and a new list of children; other frames just move the world and stroke
    // the links.
    if (next !== window) {
      world.removeChildren()
      for (const card of cardTree.search(next.bounds)) world.addChild((card.view ??= buildCard(card, textures)))
      links = linkTree.search(next.bounds)
    }
    window = next
    world.position.set(camera.x, camera.y)
    world.scale.set(camera.zoom)
    strokeLinks(linkContext, links, camera)
    renderer.render(world)
  }

  function drag(card: Card, by: Point): Camera {
    // RBush finds an item by its bounds, so the card must leave the tree before they change and
    // return afterwards.
    cardTree.remove(card)
    // The offset counts from the original frame, not from the last step: step 3 moves the card by
    // 27 and 12 in total.
    card.frame = moveFrame(card.node.frame, by.x, by.y)
    cardTree.insert(Object.assign(card, boundsOfFrame(card.frame)))
    // A card that has not been in the window has no view yet; buildCard will use the new frame.
    card.view?.position.set(card.frame.x, card.frame.y)
    return start
  }

  // Each camera is worked out from the start, so rounding errors do not add up over the steps.
  const cameraAt: Record<GestureKind, (step: number) => Camera> = {
    pan: (step) => ({ ...start, x: start.x + panAt(step).x, y: start.y + panAt(step).y }),
    zoom: (step) => zoomAround(start, zoomAt(step, start.zoom), ZOOM_ANCHOR),
    drag: (step) => drag(cards.get(draggedNodeOf(scene))!, dragAt(step)),
  }

  draw(start)
  // Reading a pixel waits until the picture is really there.
  renderer.gl.readPixels(0, 0, 1, 1, renderer.gl.RGBA, renderer.gl.UNSIGNED_BYTE, new Uint8Array(4))
  const beginGesture = (kind: GestureKind): Gesture => ({
    step: (step) =>
      new Promise((resolve) =>
        requestAnimationFrame(() => {
          // The clock starts inside the frame callback, so waiting for the browser's next frame is
          // not counted.
          const startedAt = performance.now()
          draw(cameraAt[kind](step))
          resolve(performance.now() - startedAt)
        }),
      ),
    cancel: () => draw(start),
  })

  function dispose(): void {
    renderer.destroy()
    stage.remove()
  }

  return { stage, beginGesture, dispose }
}
