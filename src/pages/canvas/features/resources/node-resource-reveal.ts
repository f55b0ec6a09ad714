/*
 * Finds the resource item that belongs to a canvas node and reports its id through `onReveal`.
 * There are two ways in: the selection, through `followSelection` and `onClick`, and a given node
 * id, through `canReveal` and `reveal`. Both end in `findNodeResourceItem`, which works on the
 * items as they are at that moment. The only state kept is the last selection revision handled.
 */
import { pathKey } from '#shared/canvas/draft/media-paths.ts'
import type { CanvasResourceItem } from '#shared/canvas/resources/resource-item.ts'
import type { RuntimeNode, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { asRecord } from '#shared/kit/values.ts'
import { soleSelectedNode } from '../toolbars/node/node-toolbar-model.ts'

type Item = Pick<CanvasResourceItem, 'id' | 'sourceNodeId' | 'sourceNodeMissing' | 'primaryAsset' | 'sourcePath'>
type Click = Pick<MouseEvent, 'button' | 'shiftKey' | 'ctrlKey' | 'metaKey' | 'altKey' | 'target'>

export interface NodeResourceRevealNeeds {
  readonly readSnapshot: () => SceneSnapshot
  readonly getItems: () => readonly Item[]
  readonly onReveal: (itemId: string, options?: { readonly openPanel: boolean }) => void
}

/** Points the resource panel at the item of a node. */
export interface NodeResourceReveal {
  /** Once for each selection of a single node. */
  readonly followSelection: () => void
  /** A plain click on the canvas points at the item again. */
  readonly onClick: (event: Click) => void
  readonly canReveal: (nodeId: string) => boolean
  /** Also opens the panel. */
  readonly reveal: (nodeId: string) => boolean
}

const CONTROLS =
  'button, input, textarea, [contenteditable=true], [data-canvas-v3-ignore-canvas-gesture], [data-canvas-v3-media-control]'

export const nodePathKey = ({ content }: RuntimeNode): string =>
  pathKey(asRecord(content.generatedAsset).path) || pathKey(content.filePath)

export function findNodeResourceItem<Found extends Item>(node: RuntimeNode | undefined, items: readonly Found[]) {
  if (!node) return undefined
  // The generated asset's path goes before the node's file path. An empty key matches no item, so
  // nodes and items without a path are not paired.
  const path = nodePathKey(node)
  const hasPath = ({ primaryAsset, sourcePath }: Item) =>
    path !== '' && pathKey(primaryAsset?.path || sourcePath) === path
  const own = items.filter(({ sourceNodeId }) => sourceNodeId === node.id)
  // From the surest match to the loosest: the node's own item with the same path, then an own item
  // whose source is not missing, then anyone's item with that path.
  return own.find(hasPath) ?? own.find(({ sourceNodeMissing }) => !sourceNodeMissing) ?? items.find(hasPath)
}

export function createNodeResourceReveal({
  readSnapshot,
  getItems,
  onReveal,
}: NodeResourceRevealNeeds): NodeResourceReveal {
  const itemOf = (node: RuntimeNode | undefined) => node && findNodeResourceItem(node, getItems())
  const itemOfId = (nodeId: string) => itemOf(readSnapshot().nodesById.get(nodeId))
  let seenRevision = -1

  function revealSelected(): void {
    const snapshot = readSnapshot()
    // Noted before the lookup and by clicks too. At revision 7 the first `followSelection` looks
    // for the item and later ones do nothing, even if none was found; a click looks again.
    seenRevision = snapshot.selection.selectionRevision
    const item = itemOf(soleSelectedNode(snapshot))
    if (item) onReveal(item.id)
  }

  return Object.freeze<NodeResourceReveal>({
    followSelection() {
      if (readSnapshot().selection.selectionRevision !== seenRevision) revealSelected()
    },
    onClick({ button, shiftKey, ctrlKey, metaKey, altKey, target }) {
      // `closest` also catches a click on something inside a control, such as an icon in a button.
      const isOnControl = target instanceof Element && target.closest(CONTROLS) !== null
      if (button === 0 && !shiftKey && !ctrlKey && !metaKey && !altKey && !isOnControl) revealSelected()
    },
    canReveal: (nodeId) => itemOfId(nodeId) !== undefined,
    reveal(nodeId) {
      const item = itemOfId(nodeId)
      if (item) onReveal(item.id, { openPanel: true })
      return item !== undefined
    },
  })
}
