/*
 * Makes frozen selections of nodes, edges and groups, each with an optional primary target and a
 * revision number. A command's targets become ids per kind, are combined with the current sets by
 * mode, and end in `retargetSelection`, which settles the primary target and either raises the
 * revision by one or answers the current object. Callers can therefore tell a change by identity
 * or by revision. A primary target that is not null is a member of the sets.
 */
import { finiteOr } from '#shared/kit/values.ts'
import { FrozenSet } from './freeze.ts'
import type { SceneItemKind, SceneSelection, SceneSnapshot, SelectionTarget } from './types.ts'

export type SelectionMode = 'replace' | 'add' | 'remove' | 'toggle'

export interface SelectionIds {
  readonly nodeIds?: Iterable<string>
  readonly edgeIds?: Iterable<string>
  readonly groupIds?: Iterable<string>
}

export interface SelectionInput extends SelectionIds {
  readonly primaryTarget?: SelectionTarget | null
  readonly selectionRevision?: number
}

interface Retargeting {
  readonly mode?: SelectionMode
  readonly primaryTarget?: SelectionTarget | null
}

export type SelectionCommand =
  | { readonly type: 'selection.clear' }
  | { readonly type: 'selection.single'; readonly target: SelectionTarget; readonly mode?: SelectionMode }
  | ({ readonly type: 'selection.multi' | 'selection.box'; readonly targets: readonly SelectionTarget[] } & Retargeting)
  | ({ readonly type: 'selection.relationship' } & SelectionIds & Retargeting)
  | { readonly type: 'selection.primary'; readonly target?: SelectionTarget | null }

type SelectionSets = Pick<SceneSelection, keyof SelectionIds>

const SET_OF_KIND = { node: 'nodeIds', edge: 'edgeIds', group: 'groupIds' } as const
/** In the order in which a primary target is looked for. */
const KINDS: readonly SceneItemKind[] = ['node', 'edge', 'group']

function toSets({ nodeIds, edgeIds, groupIds }: SelectionIds): SelectionSets {
  // Empty and non-string ids are dropped here, so the callers need not filter. The order of the
  // ids matters, since the first one can become the primary target.
  const toSet = (ids: Iterable<string> = []) => new FrozenSet([...ids].filter((id) => typeof id === 'string' && id))
  return { nodeIds: toSet(nodeIds), edgeIds: toSet(edgeIds), groupIds: toSet(groupIds) }
}

export function isSelected(sets: SelectionSets, target: SelectionTarget | null | undefined): target is SelectionTarget {
  // The kind is checked first, because an unknown one has no set and the lookup would throw.
  return !!target && KINDS.includes(target.kind) && sets[SET_OF_KIND[target.kind]].has(target.id)
}

export const isNodeSelected = (selection: SceneSelection, nodeId: string): boolean => selection.nodeIds.has(nodeId)

/** The node that the user chose last, else the first selected one; "" without any. */
export function primaryNodeId({ primaryTarget, nodeIds }: SceneSelection): string {
  const [first = ''] = nodeIds
  // A primary edge or group does not count: with nodes a and b and a primary group, the answer is
  // a.
  return primaryTarget?.kind === 'node' ? primaryTarget.id : first
}

export const selectionSize = (sets: SelectionSets): number => sets.nodeIds.size + sets.edgeIds.size + sets.groupIds.size

function choosePrimary(sets: SelectionSets, ...wishes: (SelectionTarget | null | undefined)[]): SelectionTarget | null {
  // Wishes are tried in order and one that is not selected is passed over. Toggling b off in a, b,
  // g fails both the wish for b and the old primary b, so the loop below picks node a.
  const wish = wishes.find((target) => isSelected(sets, target))
  // A fresh object, so that the caller's target is neither frozen nor kept.
  if (wish) return Object.freeze({ kind: wish.kind, id: wish.id })
  for (const kind of KINDS) {
    for (const id of sets[SET_OF_KIND[kind]]) return Object.freeze({ kind, id })
  }
  return null
}

/**
 * Marks what `makeSelection` built, so that `createSelection` can answer it as it is; being weak,
 * it keeps no old selection alive.
 */
const madeSelections = new WeakSet<object>()

function makeSelection(sets: SelectionSets, primaryTarget: SelectionTarget | null, selectionRevision: number) {
  const selection: SceneSelection = Object.freeze({ ...sets, primaryTarget, selectionRevision })
  madeSelections.add(selection)
  return selection
}

export function createSelection(input: SelectionInput = {}): SceneSelection {
  if (madeSelections.has(input)) return input as SceneSelection
  const sets = toSets(input)
  // Whole and never negative: 2.7 becomes 2, and -1 becomes 0.
  const revision = Math.max(0, Math.trunc(finiteOr(input.selectionRevision, 0)))
  return makeSelection(sets, choosePrimary(sets, input.primaryTarget), revision)
}

/** The selection that follows `current` and holds exactly these ids, the first of them as its primary target. */
export function selectOnly(current: SceneSelection, ids: SelectionIds): SceneSelection {
  // The revision rises even when the ids stay the same, unlike in `retargetSelection`.
  return createSelection({ ...ids, selectionRevision: current.selectionRevision + 1 })
}

const equalSets = (a: ReadonlySet<string>, b: ReadonlySet<string>) =>
  a.size === b.size && [...a].every((id) => b.has(id))

/** Answers `current` itself when nothing changes. An absent request keeps the primary target while it is selected. */
export function retargetSelection(
  current: SceneSelection,
  ids: SelectionIds,
  requestedPrimary?: SelectionTarget | null,
): SceneSelection {
  const sets = toSets(ids)
  // Null and undefined differ: null asks for no primary target at all, while undefined falls back
  // to the current one and then to the first selected item.
  const primary = requestedPrimary === null ? null : choosePrimary(sets, requestedPrimary, current.primaryTarget)
  // Sets are compared by membership alone, so the same ids in another order keep `current` and its
  // order.
  const unchanged =
    primary?.kind === current.primaryTarget?.kind &&
    primary?.id === current.primaryTarget?.id &&
    Object.values(SET_OF_KIND).every((set) => equalSets(sets[set], current[set]))
  return unchanged ? current : makeSelection(sets, primary, current.selectionRevision + 1)
}

/** The ids of a selection that the scene still holds. */
export function existingSelectionIds(selection: SceneSelection, scene: SceneSnapshot): SelectionIds {
  return {
    nodeIds: [...selection.nodeIds].filter((id) => scene.nodesById.has(id)),
    edgeIds: [...selection.edgeIds].filter((id) => scene.edgesById.has(id)),
    groupIds: [...selection.groupIds].filter((id) => scene.groupsById.has(id)),
  }
}

function combine(current: ReadonlySet<string>, targets: Iterable<string> = [], mode: SelectionMode): Iterable<string> {
  if (mode === 'replace') return targets
  const members = new Set(current)
  // Repeated targets count once; otherwise toggling [c, c] would add c and take it out again.
  for (const id of new Set(targets)) {
    if (mode === 'remove' || (mode === 'toggle' && members.has(id))) members.delete(id)
    else members.add(id)
  }
  return members
}

function idsOfTargets(targets: readonly SelectionTarget[] = []): SelectionIds {
  // Missing targets are skipped, and so are those of an unknown kind.
  const idsOf = (kind: SceneItemKind) => targets.filter((target) => target?.kind === kind).map(({ id }) => id)
  return { nodeIds: idsOf('node'), edgeIds: idsOf('edge'), groupIds: idsOf('group') }
}

function applyTargets(selection: SceneSelection, ids: SelectionIds, { mode = 'replace', primaryTarget }: Retargeting) {
  // All three kinds are combined even when the targets name only one. In replace mode this empties
  // the others: a single click on node c leaves nothing of a, b, g.
  const combined = {
    nodeIds: combine(selection.nodeIds, ids.nodeIds, mode),
    edgeIds: combine(selection.edgeIds, ids.edgeIds, mode),
    groupIds: combine(selection.groupIds, ids.groupIds, mode),
  }
  return retargetSelection(selection, combined, primaryTarget)
}

export function applySelectionCommand(selection: SceneSelection, command: SelectionCommand): SceneSelection {
  switch (command.type) {
    case 'selection.clear':
      return retargetSelection(selection, {}, null)
    case 'selection.single':
      // The target is the wished primary in each mode; when the command has just removed it,
      // `choosePrimary` moves on to the next candidate.
      return applyTargets(selection, idsOfTargets([command.target]), { ...command, primaryTarget: command.target })
    case 'selection.multi':
    case 'selection.box':
      return applyTargets(selection, idsOfTargets(command.targets), command)
    case 'selection.relationship':
      // The command carries its own id lists, so it serves both as the ids and as the options.
      return applyTargets(selection, command, command)
    case 'selection.primary':
      // A target that is not selected changes nothing, but null passes through and clears the
      // primary target while the items stay selected.
      if (command.target && !isSelected(selection, command.target)) return selection
      return retargetSelection(selection, selection, command.target)
  }
}
