import { unionFrames } from '#shared/canvas/layout/frames.ts'
import { visibleNodeFrame } from '#shared/canvas/layout/node-frames.ts'
import {
  boundsOfFrame,
  clampZoom,
  fitViewportToBounds,
  frameToScreen,
  screenToWorld,
} from '#shared/canvas/scene/viewport.ts'
import type { Frame, Point } from '#shared/canvas/types.ts'
import { TITLE_CLEARANCE_WORLD } from '../../engine/constants.ts'
import { encloses, zoomAround, type Camera } from '../../engine/frame/boxes.ts'
import { measureFocusOverlayInsets } from './attachments.ts'
import type { FocusPlacement } from './focus-plans.ts'
import {
  focusNodeAfterLayout,
  focusSelectedNodesAfterFrames,
  navigationDuration,
  scheduleNodeFocusAfterLayout,
  type FocusController,
  type FocusStage,
} from './node-focus.ts'
import { measureCanvasFreeRegion, type VisibleRegion } from './visible-region.ts'

export interface CameraMovesNeeds {
  readonly sceneStore: FocusStage['sceneStore']
  readonly getRoot: () => HTMLElement | null
  readonly getController: () => FocusController | null
  readonly getPresentedFrame: (nodeId: string) => Frame | null
}

const RECOGNISABLE_ZOOM = 0.25

/** The user's camera moves on one canvas. All aim at the part that the shell's panels leave free. */
export interface CameraMoves {
  /** What the functions of node-focus.ts take, as it is now. */
  readonly getStage: () => FocusStage
  readonly measureFreeRegion: () => VisibleRegion
  /** The world point in the middle of the free region. */
  readonly getFreeCentre: () => Point
  readonly focusNode: (nodeId: string, placement?: FocusPlacement) => boolean
  /** For a node that was looked for: into view, and from afar so near that it can be recognised. */
  readonly locateNode: (nodeId: string) => boolean
  /** Two frames from now, and only if the node is still selected and does not fit with its toolbar and editor. */
  readonly revealSelectedNode: (nodeId: string) => void
  /** The same for several nodes, which are fitted into view together. */
  readonly revealSelectedNodes: (nodeIds: readonly string[]) => void
  readonly focusSelectedNodes: (nodeIds: readonly string[]) => void
  /** Everything on the canvas, in the world; null when it is empty. */
  readonly measureContent: () => Frame | null
  /** Shows every node and group, at no more than their natural size. */
  readonly fitScene: () => boolean
  readonly zoomTo: (zoom: number) => boolean
  /** At once, by a distance in the world. */
  readonly panBy: (distance: Point) => void
}

export function createCameraMoves({
  sceneStore,
  getRoot,
  getController,
  getPresentedFrame,
}: CameraMovesNeeds): CameraMoves {
  const scene = sceneStore.getSnapshot
  const getStage = (): FocusStage => ({ sceneStore, root: getRoot(), controller: getController() })
  const measureFreeRegion = () => measureCanvasFreeRegion({ canvasRoot: getRoot(), viewport: scene().viewport })
  const moveTo = (camera: Camera) =>
    getController()?.navigateViewportTo(camera, navigationDuration(), { owner: 'user' }) ?? false

  function freeCentreOnScreen(): Point {
    const { x, y, width, height } = measureFreeRegion().visibleRect
    return { x: x + width / 2, y: y + height / 2 }
  }

  function fitsInView(nodeId: string): boolean {
    const { viewport, nodesById } = scene()
    const node = nodesById.get(nodeId)
    if (!node) return true
    const { top, bottom } = measureFocusOverlayInsets(getRoot(), nodeId)
    const shown = boundsOfFrame(frameToScreen(getPresentedFrame(nodeId) ?? visibleNodeFrame(node), viewport))
    const needed = {
      ...shown,
      minY: shown.minY - TITLE_CLEARANCE_WORLD * viewport.zoom - top,
      maxY: shown.maxY + bottom,
    }
    return encloses(boundsOfFrame(measureFreeRegion().visibleRect), needed)
  }

  function revealSelectedNode(nodeId: string): void {
    scheduleNodeFocusAfterLayout({
      ...getStage(),
      nodeId,
      placement: 'reveal',
      isCurrent: () => scene().selection.nodeIds.has(nodeId),
      readPresentedFrame: () => getPresentedFrame(nodeId),
      shouldFocusAfterLayout: () => !fitsInView(nodeId),
    })
  }

  function measureContent(): Frame | null {
    const { nodesById, groupsById } = scene()
    return unionFrames([
      ...[...nodesById.values()].map((node) => getPresentedFrame(node.id) ?? visibleNodeFrame(node)),
      ...[...groupsById.values()].flatMap(({ collapsed, frame }) => (collapsed ? [] : frame)),
    ])
  }

  function fitScene(): boolean {
    const { viewport } = scene()
    const content = measureContent()
    const options = { insets: measureFreeRegion().insets, maxZoom: 1 }
    return content !== null && moveTo(fitViewportToBounds(boundsOfFrame(content), viewport, options))
  }

  const focusNode: CameraMoves['focusNode'] = (nodeId, placement) =>
    focusNodeAfterLayout({ ...getStage(), nodeId, placement, presentedFrame: getPresentedFrame(nodeId) })

  return Object.freeze<CameraMoves>({
    getStage,
    measureFreeRegion,
    getFreeCentre: () => screenToWorld(freeCentreOnScreen(), scene().viewport),
    focusNode,
    locateNode: (nodeId) => focusNode(nodeId, scene().viewport.zoom < RECOGNISABLE_ZOOM ? 'center' : 'reveal'),
    revealSelectedNode,
    revealSelectedNodes(nodeIds) {
      if (nodeIds.length === 1) revealSelectedNode(nodeIds[0]!)
      else if (!nodeIds.every(fitsInView)) focusSelectedNodesAfterFrames({ ...getStage(), nodeIds })
    },
    focusSelectedNodes: (nodeIds) => focusSelectedNodesAfterFrames({ ...getStage(), nodeIds }),
    measureContent,
    fitScene,
    zoomTo: (zoom) => moveTo(zoomAround(scene().viewport, clampZoom(zoom), freeCentreOnScreen())),
    panBy({ x, y }) {
      const { viewport } = scene()
      const camera = { ...viewport, x: viewport.x - x * viewport.zoom, y: viewport.y - y * viewport.zoom }
      if (x !== 0 || y !== 0) getController()?.navigateViewportTo(camera, 0, { owner: 'user' })
    },
  })
}
