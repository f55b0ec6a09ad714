import type { Slices } from '#shared/kit/slices.ts'
import { resourcesOfNode } from '../resources/media-resources.ts'
import type { CanvasDraft } from '../types.ts'
import { readNode } from './adapter/from-draft.ts'
import { freezeDeep, freezeShallow } from './freeze.ts'

/**
 * Freezes a normalised draft and reads its nodes, slice by slice. A session made of the answer finds both done, which
 * is most of what it costs to open a large canvas.
 */
export async function prepareSceneDraft(draft: CanvasDraft, slices: Slices): Promise<CanvasDraft> {
  async function eachInTurn<Item extends object>(
    items: readonly Item[],
    onFrozen?: (item: Item, index: number) => void,
  ) {
    const frozen: Item[] = []
    for (const [index, item] of items.entries()) {
      const copy = freezeDeep(item)
      onFrozen?.(copy, index)
      frozen.push(copy)
      if (slices.isOver()) await slices.next()
    }
    return freezeShallow(frozen)
  }
  const nodes = await eachInTurn(draft.nodes, (node, index) => {
    readNode(node, index)
    // The first save asks for these of all nodes at once.
    resourcesOfNode(node)
  })
  const edges = await eachInTurn(draft.edges)
  return freezeDeep({ ...draft, nodes, edges })
}
