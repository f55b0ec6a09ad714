import type { Frame } from '../types.ts'

/** The lanes of a stage, left to right. */
export const LAYOUT_LANES = ['group', 'text', 'table', 'image', 'video', 'audio', 'other'] as const
export type LayoutType = (typeof LAYOUT_LANES)[number]

/** One top-level object: a node, or a group with its nodes. */
export interface LayoutMember {
  readonly id: string
  readonly type: LayoutType
  /** The frame that the layout moves. */
  readonly frame: Frame
  /** For a group: the frame whose corner lands on the group column. */
  readonly alignmentFrame?: Frame
  readonly order: number
  readonly fixed: boolean
}

export interface LayoutRelation {
  readonly from: string
  readonly to: string
}

/** Members that reach each other through relations, in member order. */
export interface LayoutComponent {
  readonly members: LayoutMember[]
  readonly incoming: Set<LayoutComponent>
  readonly outgoing: Set<LayoutComponent>
}

export const compareMembers = (a: LayoutMember, b: LayoutMember): number => a.order - b.order || (a.id < b.id ? -1 : 1)

/** The positions reached from `start` that were not seen yet, each after all that it leads to. No recursion: chains are long. */
function finishingOrder(start: number, neighbours: readonly (readonly number[])[], seen: Set<number>): number[] {
  if (seen.has(start)) return []
  seen.add(start)
  const finished: number[] = []
  const path = [{ position: start, visited: 0 }]
  for (let top = path.at(-1); top; top = path.at(-1)) {
    const next = neighbours[top.position]![top.visited++]
    if (next === undefined) finished.push(path.pop()!.position)
    else if (!seen.has(next)) {
      seen.add(next)
      path.push({ position: next, visited: 0 })
    }
  }
  return finished
}

/** The strongly connected components, sources first. */
export function findLayoutComponents(
  members: readonly LayoutMember[],
  relations: readonly LayoutRelation[],
): LayoutComponent[] {
  const ordered = members.toSorted(compareMembers)
  const positionOf = new Map(ordered.map(({ id }, position) => [id, position]))
  const successors = ordered.map((): number[] => [])
  const predecessors = ordered.map((): number[] => [])
  for (const relation of relations) {
    const [from, to] = [positionOf.get(relation.from), positionOf.get(relation.to)]
    if (from === undefined || to === undefined) continue
    successors[from]!.push(to)
    predecessors[to]!.push(from)
  }
  for (const positions of successors) positions.sort((a, b) => a - b)

  const [visited, assigned] = [new Set<number>(), new Set<number>()]
  const components: LayoutComponent[] = []
  const componentAt: LayoutComponent[] = []
  for (const start of ordered.flatMap((_, position) => finishingOrder(position, successors, visited)).toReversed()) {
    const positions = finishingOrder(start, predecessors, assigned).toSorted((a, b) => a - b)
    if (positions.length === 0) continue
    const component: LayoutComponent = {
      members: positions.map((position) => ordered[position]!),
      incoming: new Set(),
      outgoing: new Set(),
    }
    for (const position of positions) componentAt[position] = component
    components.push(component)
  }

  for (const [position, targets] of successors.entries()) {
    const from = componentAt[position]!
    for (const to of targets.map((target) => componentAt[target]!).filter((target) => target !== from)) {
      from.outgoing.add(to)
      to.incoming.add(from)
    }
  }
  return components
}
