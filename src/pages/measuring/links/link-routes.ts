/*
 * Finds ports to drag from and nodes to drag to, and brings them into view. planRoutes looks for a
 * table and a text whose three ports each have two willing targets, asking the canvas's own
 * connection search. prepareRoutes then shows all those nodes, makes the port elements appear and
 * waits for them. Only after that can pressPort find an element to press, and pointOnNode give
 * points that fit the view.
 */
import { resolveNodeKind } from '#shared/canvas/nodes/node-types.ts'
import { TABLE_ROW_OUTPUT_PREFIX, V2_INPUT_HANDLE_ID, V2_OUTPUT_HANDLE_ID } from '#shared/canvas/constants.ts'
import type { PortRole } from '#shared/canvas/scene/definitions/registry.ts'
import { unionFrames } from '#shared/canvas/layout/frames.ts'
import { boundsOfFrame, fitViewportToBounds, worldToScreen } from '#shared/canvas/scene/viewport.ts'
import type { RuntimeNode } from '#shared/canvas/scene/types.ts'
import { getTablePorts } from '#shared/canvas/connections/table-ports.ts'
import type { Point } from '#shared/canvas/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { CONNECTION_PREVIEW_ROUTE_COUNTS } from '#shared/measuring/connection-preview-checks.ts'
import { CANVAS_ATTRIBUTES } from '#pages/canvas/engine/constants.ts'
import { PRIMARY_BUTTON } from '#pages/canvas/engine/interaction/pointer.ts'
import type { MeasuredCanvas } from '../measured-canvas.ts'
import { nextFrame } from '../script/frames.ts'
import type { Hand } from '../script/hand.ts'
import { centreOf, pagePoint, rest, showView } from '../script/stage.ts'

export type RouteKind = keyof typeof CONNECTION_PREVIEW_ROUTE_COUNTS

interface Port {
  readonly nodeId: string
  readonly portId: string
  readonly role: PortRole
}

/** A port from which links are dragged, and two nodes that would take them. */
export interface LinkRoute {
  readonly kind: RouteKind
  readonly port: Port
  readonly targets: readonly [RuntimeNode, RuntimeNode]
}

const LONGEST_WAIT_FRAMES = 120

/** The canvas's own rules say who takes a link from there. */
function takesLink({ workspace }: MeasuredCanvas, port: Port, node: RuntimeNode): boolean {
  const found = workspace.connections.findConnectionTarget({
    snapshot: workspace.sceneStore.getSnapshot(),
    spatialIndex: workspace.engine.getSnapshot()!.spatialIndex,
    pointerWorld: centreOf(node.frame),
    // Planning comes before the nodes are brought into view, so whether a node is presented now
    // must not rule it out.
    isCandidatePresented: () => true,
    resolveFrameOverride: () => null,
    activeNodeId: port.nodeId,
    activePortId: port.portId,
    activeRole: port.role,
    previousCandidate: null,
  })
  // The search may find another node at that point, for instance where two overlap; then this node
  // does not count as a target.
  return found?.nodeId === node.id && found.status === 'allowed'
}

/**
 * Takes the first two willing nodes in the order given, never the port's own node, and gives null
 * when there are fewer than two.
 */
function findTargets(canvas: MeasuredCanvas, port: Port, nodes: readonly RuntimeNode[]) {
  const found: RuntimeNode[] = []
  for (const node of nodes) {
    if (node.id !== port.nodeId && takesLink(canvas, port, node)) found.push(node)
    if (found.length === 2) return found as unknown as LinkRoute['targets']
  }
  return null
}

/** One text gives its output and its input, and a table beside it one of its rows. */
function planRoutes(canvas: MeasuredCanvas): readonly LinkRoute[] | null {
  const nodes = [...canvas.session.sceneStore.getSnapshot().nodesById.values()]
  for (const table of nodes) {
    const row = getTablePorts(table).find(({ portId }) => portId.startsWith(TABLE_ROW_OUTPUT_PREFIX))
    if (!row) continue
    const middle = centreOf(table.frame)
    // Between centres: one that lies 30 to the side and 40 below is 50 away. The nearest texts
    // come first, which keeps the area to be shown small.
    const distance = ({ frame }: RuntimeNode) => Math.hypot(centreOf(frame).x - middle.x, centreOf(frame).y - middle.y)
    const texts = nodes.filter((node) => resolveNodeKind(node) === 'text').toSorted((a, b) => distance(a) - distance(b))
    for (const { id: nodeId } of texts) {
      const ports: readonly (readonly [RouteKind, Port])[] = [
        ['normal-output', { nodeId, portId: V2_OUTPUT_HANDLE_ID, role: 'source' }],
        ['reverse-input', { nodeId, portId: V2_INPUT_HANDLE_ID, role: 'target' }],
        ['table-row-output', { nodeId: table.id, portId: row.portId, role: 'source' }],
      ]
      // A port without two targets drops out here, and the shorter list then rejects this text. As
      // a text cannot be its own target, at least three texts are needed. The order of the ports
      // is kept, and callers pick routes by position.
      const routes = ports.flatMap(([kind, port]) => {
        const targets = findTargets(canvas, port, texts)
        return targets ? { kind, port, targets } : []
      })
      if (routes.length === ports.length) return routes
    }
  }
  return null
}

/** The element of a port lives only as long as somebody attends to its node. */
function findPort({ root }: MeasuredCanvas, { port: { nodeId, portId } }: LinkRoute): Element | undefined {
  const { connectionNodeId, connectionPortId } = CANVAS_ATTRIBUTES
  // Both ids are compared as plain strings, so they need no escaping as they would inside a
  // selector.
  return [...root.querySelectorAll(`[${connectionNodeId}]`)].find(
    (element) => element.getAttribute(connectionNodeId) === nodeId && element.getAttribute(connectionPortId) === portId,
  )
}

/** Shows all ends of the routes. The text is selected and the table has the keyboard, so the ports of both are there. */
export async function prepareRoutes(canvas: MeasuredCanvas): Promise<readonly LinkRoute[]> {
  const { session, workspace } = canvas
  const controller = workspace.getController()
  const planned = planRoutes(canvas)
  if (!planned || !controller) throw codedError('SCRIPT_INCOMPLETE')
  const { nodesById, viewport } = session.sceneStore.getSnapshot()
  // The first two routes start at the same text, hence the gap; the third starts at the table.
  const [{ nodeId: textId }, , { nodeId: tableId }] = planned.map(({ port }) => port) as [Port, Port, Port]
  // Six targets and two starting nodes. The same node may be in here several times, which does not
  // change the union of the frames.
  const ends = [...planned.flatMap(({ targets }) => targets), nodesById.get(textId)!, nodesById.get(tableId)!]
  const { insets } = workspace.camera.measureFreeRegion()
  const area = boundsOfFrame(unionFrames(ends.map(({ frame }) => frame))!)
  // The view is settled before anything is selected. With a maximum zoom of 1, a small area is not
  // enlarged to fill the window.
  showView(canvas, fitViewportToBounds(area, viewport, { insets, maxZoom: 1 }))
  await rest(canvas)

  workspace.focusCanvas()
  const transactionId = session.nextTransactionId('select-route')
  controller.dispatchIntent({ type: 'selection.single', target: { kind: 'node', id: textId }, transactionId })
  controller.hover.setKeyboardNode(tableId)
  // The elements appear some frames after selection and keyboard node are set. All three must be
  // there in the same frame; after 120 frames without that the script gives up.
  for (let frame = 0; frame < LONGEST_WAIT_FRAMES; frame += 1) {
    await nextFrame()
    if (planned.every((route) => findPort(canvas, route))) return planned
  }
  throw codedError('SCRIPT_INCOMPLETE')
}

/**
 * Holds only for the view at the time of the call, so it is to be asked again after the view has
 * changed.
 */
export const pointOnNode = (canvas: MeasuredCanvas, { frame }: RuntimeNode): Point =>
  pagePoint(canvas, worldToScreen(centreOf(frame), canvas.session.sceneStore.getSnapshot().viewport))

/** Presses the pointer on the route's port, and answers where. */
export function pressPort(canvas: MeasuredCanvas, route: LinkRoute, { press }: Pick<Hand, 'press'>) {
  // Searched anew for each press, since the element seen earlier may have been replaced. A missing
  // one ends the script instead of pressing on nothing.
  const element = findPort(canvas, route)
  if (!element) throw codedError('SCRIPT_INCOMPLETE')
  const at = centreOf(element.getBoundingClientRect())
  press(at, PRIMARY_BUTTON, element)
  return { element, at }
}
