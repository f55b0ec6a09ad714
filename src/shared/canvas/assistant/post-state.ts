/*
 * Reduces the state of a canvas after an action to a short fingerprint, limited to the facts that
 * the given action types can have changed. Target ids come from the executor or from a comparison
 * of two drafts; their nodes, groups and edges become a payload, which is digested recursively and
 * hashed. Two format versions live side by side: v1 hashes broad records, while v2 leaves out
 * details that may change without undoing the action. Both sides of a comparison must use the same
 * version, action types and target ids.
 */
import { asRecord, compareTexts, isRecord, trimmedText, unique, type UnknownRecord } from '#shared/kit/values.ts'
import { NODE_TYPES } from '../constants.ts'
import type { CanvasDraft, CanvasDraftEdge, CanvasDraftGroup, CanvasDraftNode } from '../types.ts'
import type { PostStateEvidence } from './types.ts'

// The fingerprint of what an action left on the canvas. The page writes it into the receipt and the main process
// computes it again from the saved file, so every byte that is hashed here is part of the format.

export const LEGACY_POST_STATE_PROOF_VERSION = 'v1'
/**
 * New evidence is written in this version. A change to what v2 hashes makes stored v2 fingerprints
 * stop matching, so a different payload needs a version of its own.
 */
export const POST_STATE_PROOF_VERSION = 'v2'
export const POST_STATE_VERSION_KEY = 'postStateProofVersion'
export const POST_STATE_FINGERPRINT_KEY = 'postStateFingerprint'
export const POST_STATE_TARGET_COUNT_KEY = 'postStateTargetCount'
/**
 * Also the upper limit of the target count in the evidence, since ids past the twelfth are cut
 * before anything is hashed.
 */
export const MAX_STABLE_TARGETS = 12

type DraftFacts = Pick<CanvasDraft, 'nodes' | 'edges'> & { readonly groups?: readonly CanvasDraftGroup[] | null }

export interface PostStateInput {
  readonly draft: DraftFacts
  readonly actionTypes: readonly string[]
  readonly stableTargetIds: readonly (string | null | undefined)[]
}

/**
 * One of these types in the action list makes a node's data part of its proof. Without one, a node
 * target shows little more than its id and type.
 */
const CONTENT_ACTION_TYPES: readonly string[] = [
  'v2_create_asset_group_from_table_row',
  'v2_create_node',
  'v2_create_table_node',
  'v2_duplicate_node',
  'v2_import_resource',
  'v2_move_node',
  'v2_run_node',
  'v2_transfer_node_text',
  'v2_update_node',
  'v2_update_table_rows',
]
/**
 * A text transfer stands in both lists, so it proves the node data as well as the edges between
 * the targets.
 */
const RELATION_ACTION_TYPES: readonly string[] = ['v2_connect_nodes', 'v2_disconnect_nodes', 'v2_transfer_node_text']
/** How a table looks is no result of an action. */
const TABLE_PRESENTATION_DATA_KEYS = [
  'displayMode',
  'locked',
  'rowDensity',
  'rowOutputHandlesEnabled',
  'textAlign',
  'textMode',
  'textSize',
]
/**
 * Containers nested this deep become a fixed marker. That ends the recursion on cyclic values, and
 * it also means that differences further down do not show.
 */
const MAX_DIGEST_DEPTH = 20

/**
 * Math.imul yields signed 32-bit numbers; the unsigned shift turns -1 into ffffffff. Padding keeps
 * each half eight digits wide, so 5381 becomes 00001505.
 */
const hex32 = (value: number) => (value >>> 0).toString(16).padStart(8, '0')

/**
 * Runs two independent 32-bit hashes over the UTF-16 code units and joins them into 16 hex digits.
 * The result is stable across processes but not cryptographic, so it detects differences and
 * proves no authorship.
 */
export function hashText(text: string): string {
  let first = 2_166_136_261
  let second = 5381
  for (let index = 0; index < text.length; index += 1) {
    const unit = text.charCodeAt(index)
    first = Math.imul(first ^ unit, 16_777_619)
    second = Math.imul(second, 33) ^ unit
  }
  return hex32(first) + hex32(second)
}

/**
 * Tags each value with its type before hashing, so the number 1 and the string "1" never look
 * alike. Containers are digested from the digests of their children, which keeps the result short
 * whatever the size of the input.
 */
export function digestValue(value: unknown, depth = 0): string {
  if (value === null) return 'null'
  if (value === undefined) return 'undefined'
  if (typeof value === 'string') return `string:${value.length}:${hashText(value)}`
  if (typeof value === 'boolean') return `boolean:${Number(value)}`
  if (typeof value === 'number') return Number.isFinite(value) ? `number:${value}` : 'number:invalid'
  if (typeof value !== 'object') return `${typeof value}:${hashText(String(value as bigint))}`
  if (depth >= MAX_DIGEST_DEPTH) return 'depth-limit'
  if (Array.isArray(value)) {
    // Array.from also visits holes, and undefined items count as null. JSON does the same to
    // arrays, so [1, undefined] keeps its digest after being saved and read back.
    const items = Array.from(value, (item: unknown) => digestValue(item ?? null, depth + 1))
    return `array:${items.length}:${hashText(items.join('|'))}`
  }
  const record = value as UnknownRecord
  // Keys with an undefined value are left out, as JSON leaves them out. The proofs below rely on
  // this: setting a field to undefined removes it from the fingerprint.
  const keys = Object.keys(record).filter((key) => record[key] !== undefined)
  // Sorting makes the digest independent of the order in which keys were inserted. Hashing the key
  // keeps separators inside a key name from blurring the borders between the parts.
  const parts = keys.sort().map((key) => `${hashText(key)}=${digestValue(record[key], depth + 1)}`)
  return `object:${parts.length}:${hashText(parts.join('|'))}`
}

export const uniqueStrings = (texts: readonly unknown[]): string[] => unique(texts.map(trimmedText)).filter(Boolean)
/**
 * Blank ids and duplicates go before the cut, so they do not use up any of the twelve places.
 */
export const boundedTargetIds = (ids: readonly unknown[]): string[] => uniqueStrings(ids).slice(0, MAX_STABLE_TARGETS)

const byId = (a: { readonly id: string }, b: { readonly id: string }) => compareTexts(a.id, b.id)

/**
 * A missing, null or empty handle yields the same proof, so an edge does not seem changed when
 * only the spelling of "no handle" differs.
 */
export const targetEdgeProof = ({ id, source, sourceHandle, target, targetHandle, type }: CanvasDraftEdge) => ({
  id,
  source,
  sourceHandle: sourceHandle || '',
  target,
  targetHandle: targetHandle || '',
  type,
})

/**
 * The full group record, used for v1 proofs and for finding changed groups. Defaults make an
 * absent flag equal to false, and member ids are sorted because their order carries no meaning
 * here.
 */
export const targetGroupProof = (group: CanvasDraftGroup) => ({
  activeMemberId: group.activeMemberId || '',
  bounds: group.bounds ?? null,
  category: group.category || '',
  collapsed: group.collapsed === true,
  id: group.id,
  locked: group.locked === true,
  nodeIds: uniqueStrings(group.nodeIds).sort(),
  title: digestValue(group.title),
})

/** What one set of actions can have changed. */
interface ProofScope {
  readonly version: string
  /**
   * True when at least one of the given types is among the actions; it does not ask for all of
   * them.
   */
  readonly has: (...actionTypes: string[]) => boolean
  readonly touchesContent: boolean
  /**
   * Targets that exist as groups in the draft being proven. Table cells are matched against these.
   */
  readonly stableGroupIds: readonly string[]
}

/**
 * For v2 a group proves its id and what the actions set on it. Collapsing, locking or moving the
 * group later therefore leaves the fingerprint intact, and so does renaming it unless the action
 * created it from a table row.
 */
function stableTargetGroupProof(group: CanvasDraftGroup, { has }: ProofScope) {
  const { category, id, nodeIds, title } = targetGroupProof(group)
  if (has('v2_create_asset_group_from_table_row')) return { category, id, nodeIds, title }
  return has('v2_update_group_category') ? { category, id } : { id }
}

/**
 * Keeps the cells that point to a target group and strips them to group id and kind. With target
 * g1, a row holding one cell for g1 and one of another kind keeps just the first, and rows left
 * empty disappear. Undefined instead of an empty object lets the digest skip the field.
 */
function stableTableCellRefs(cellRefs: unknown, stableGroupIds: readonly string[]): UnknownRecord | undefined {
  const rows = Object.entries(asRecord(cellRefs)).flatMap(([rowId, cells]) => {
    const kept = Object.entries(asRecord(cells)).flatMap(([columnId, cell]) => {
      const { kind, groupId } = asRecord(cell)
      const id = trimmedText(groupId)
      return kind === 'group' && stableGroupIds.includes(id) ? [[columnId, { groupId: id, kind }] as const] : []
    })
    return kept.length > 0 ? [[rowId, Object.fromEntries(kept)] as const] : []
  })
  return rows.length > 0 ? Object.fromEntries(rows) : undefined
}

function stableNodeData(node: CanvasDraftNode, { has, stableGroupIds }: ProofScope): UnknownRecord {
  // Focus and update time change without any action on the content, so they must stay out of the
  // v2 hash.
  const { autoFocus: _focus, updatedAt: _time, ...data } = asRecord(node.data)
  if (node.type !== NODE_TYPES.table) return data
  const bindsGroups = has('v2_create_asset_group_from_table_row')
  const cellRefs = bindsGroups ? stableTableCellRefs(data.cellRefs, stableGroupIds) : undefined
  // When the table was merely the source of a new group, its bindings are the whole proof. Later
  // edits to other cells then do not invalidate it.
  if (bindsGroups && !has('v2_create_table_node', 'v2_update_table_rows')) return { cellRefs }
  const content = Object.entries(data).filter(([key]) => !TABLE_PRESENTATION_DATA_KEYS.includes(key))
  const columns = Array.isArray(data.columns)
    ? data.columns.map((column) => {
        const { id, role, title } = asRecord(column)
        return { id, role, title }
      })
    : data.columns
  // The order of the spread matters: cellRefs and columns must come last to replace the raw values
  // in content. An undefined cellRefs removes the raw one from the digest.
  return { ...Object.fromEntries(content), cellRefs, columns }
}

function nodeProof(node: CanvasDraftNode, scope: ProofScope): UnknownRecord {
  const { id, type, position } = node
  const isLegacy = scope.version === LEGACY_POST_STATE_PROOF_VERSION
  const { has, touchesContent } = scope
  // In v1 any content action fixes the position. In v2 a node that was only updated may be dragged
  // afterwards and still match.
  const showsPosition = isLegacy ? touchesContent : has('v2_create_node', 'v2_move_node', 'v2_arrange_canvas')
  const showsStyle = isLegacy ? touchesContent : has('v2_create_node')
  return {
    id,
    type,
    data: touchesContent ? digestValue(isLegacy ? node.data : stableNodeData(node, scope)) : undefined,
    position: showsPosition ? position : undefined,
    style: showsStyle ? (node.style ?? null) : undefined,
    selected: has('v2_select_node') ? node.selected === true : undefined,
  }
}

/**
 * Gathers what is hashed. Action types are sorted, whereas targets stay in the order of targetIds,
 * so both sides must pass the ids in the same order.
 */
function postStatePayload({ draft, actionTypes }: PostStateInput, targetIds: readonly string[], version: string) {
  const types = uniqueStrings(actionTypes).sort()
  const has = (...wanted: readonly string[]) => wanted.some((type) => types.includes(type))
  const groups = draft.groups ?? []
  const scope: ProofScope = {
    version,
    has,
    touchesContent: has(...CONTENT_ACTION_TYPES),
    stableGroupIds: groups.map(({ id }) => id).filter((id) => targetIds.includes(id)),
  }
  const isLegacy = version === LEGACY_POST_STATE_PROOF_VERSION

  const targets = targetIds.map((id) => {
    const hasId = (item: { readonly id: string }) => item.id === id
    // An id is looked up among nodes, then groups, then edges, and the first hit decides. An id
    // found nowhere is recorded as missing, which is how a deletion is proven: if the item comes
    // back, the fingerprint changes.
    const node = draft.nodes.find(hasId)
    if (node) return { kind: 'node', value: nodeProof(node, scope) }
    const group = groups.find(hasId)
    if (group) {
      return { kind: 'group', value: isLegacy ? targetGroupProof(group) : stableTargetGroupProof(group, scope) }
    }
    const edge = draft.edges.find(hasId)
    return edge ? { kind: 'edge', value: targetEdgeProof(edge) } : { id, kind: 'missing' }
  })

  // An edge counts when it is a target itself or runs between two targets. An edge from a target
  // to some other node is ignored.
  const isRelated = ({ id, source, target }: CanvasDraftEdge) =>
    targetIds.includes(id) || (targetIds.includes(source) && targetIds.includes(target))
  // Covers the whole canvas and not just the targets, so after an arrange action any moved, added
  // or removed node changes the fingerprint. It is a function so that this work is done only when
  // the layout is needed.
  const layout = () => ({
    groups: groups
      .map(({ bounds, id, nodeIds }) => ({ bounds: bounds ?? null, id, nodeIds: uniqueStrings(nodeIds).sort() }))
      .sort(byId),
    nodes: draft.nodes.map(({ id, position, style }) => ({ id, position, style: style ?? null })).sort(byId),
  })
  return {
    actionTypes: types,
    targets,
    relations: has(...RELATION_ACTION_TYPES)
      ? draft.edges.filter(isRelated).map(targetEdgeProof).sort(byId)
      : undefined,
    layout: has('v2_arrange_canvas') || (isLegacy && has('v2_move_node')) ? layout() : undefined,
    version,
  }
}

/**
 * Builds evidence in a chosen version, which lets an older receipt be checked by its own rules.
 * Any version other than v1 follows the v2 path and gets the ps2 prefix. The count includes
 * targets that were not found.
 */
export function buildAssistantExecutionPostStateEvidenceForVersion(
  input: PostStateInput,
  version: string,
): PostStateEvidence {
  const targetIds = boundedTargetIds(input.stableTargetIds)
  const prefix = version === LEGACY_POST_STATE_PROOF_VERSION ? 'ps1' : 'ps2'
  return {
    postStateProofVersion: version as PostStateEvidence['postStateProofVersion'],
    postStateFingerprint: `${prefix}-${hashText(digestValue(postStatePayload(input, targetIds, version)))}`,
    postStateTargetCount: targetIds.length,
  }
}

export const buildAssistantExecutionPostStateEvidence = (input: PostStateInput): PostStateEvidence =>
  buildAssistantExecutionPostStateEvidenceForVersion(input, POST_STATE_PROOF_VERSION)

export interface ChangeEvidence {
  readonly stableTargetIds: readonly string[]
  /** Absent without any target. */
  readonly evidence?: PostStateEvidence
}

/** The evidence for what an executor changed, or for the difference of the drafts when it names no targets. */
export function buildPostStateEvidence({
  actionTypes,
  before,
  after,
  targetIds,
}: {
  readonly actionTypes: readonly string[]
  readonly before: DraftFacts
  readonly after: DraftFacts
  readonly targetIds?: readonly string[]
}): ChangeEvidence {
  const named = boundedTargetIds(targetIds ?? [])
  // Targets named by the executor win outright; the drafts are compared only when no usable id was
  // named.
  const stableTargetIds = named.length > 0 ? named : boundedTargetIds(changedIds(actionTypes, before, after))
  if (stableTargetIds.length === 0) return { stableTargetIds }
  const evidence = buildAssistantExecutionPostStateEvidence({ draft: after, actionTypes, stableTargetIds })
  return { stableTargetIds, evidence }
}

/**
 * Returns the items that were added, removed or altered according to proofOf. Fields that proofOf
 * leaves out cannot make an item count as changed.
 */
function changedItems<Item extends { readonly id: string }>(
  before: readonly Item[],
  after: readonly Item[],
  proofOf: (item: Item) => unknown,
): Item[] {
  const [old, current] = [before, after].map((items) => new Map(items.map((item) => [item.id, item])))
  // Later entries win, so an altered item is returned in its new form, while a removed one
  // survives in its old form.
  const items = new Map([...old!, ...current!])
  // A missing item digests to "undefined", which no object digest equals, so additions and
  // removals show up as differences.
  const proof = (item: Item | undefined) => digestValue(item && proofOf(item))
  return [...items.values()].filter(({ id }) => proof(old!.get(id)) !== proof(current!.get(id)))
}

/**
 * The order of the returned list is a ranking, because the caller keeps the first twelve ids. With
 * three changed groups and ten changed nodes, the tenth node falls away.
 */
function changedIds(actionTypes: readonly string[], before: DraftFacts, after: DraftFacts): string[] {
  const edges = changedItems(before.edges, after.edges, targetEdgeProof)
  // The ends of removed edges are listed ahead of those of other changed edges. The removed edge
  // itself will be recorded as missing, and its ends show where it was.
  const remaining = new Set(after.edges.map(({ id }) => id))
  const endsOf = ({ source, target }: CanvasDraftEdge) => [source, target]
  const idsOf = (items: readonly { readonly id: string }[]) => items.map(({ id }) => id)
  const movesThings = actionTypes.some((type) => type === 'v2_arrange_canvas' || type === 'v2_move_node')
  return [
    ...idsOf(changedItems(before.groups ?? [], after.groups ?? [], targetGroupProof)),
    ...idsOf(edges),
    ...idsOf(
      changedItems(before.nodes, after.nodes, ({ data, position, style, type }) => ({ data, position, style, type })),
    ),
    ...before.edges.filter(({ id }) => !remaining.has(id)).flatMap(endsOf),
    ...edges.flatMap(endsOf),
    ...(movesThings ? [...idsOf(after.nodes), ...idsOf(after.groups ?? [])] : []),
  ]
}

/**
 * Checks the shape alone and accepts both versions. Whether the fingerprint matches a draft has to
 * be found out by building the evidence again.
 */
export const isPostStateEvidence = (value: unknown): value is PostStateEvidence =>
  isRecord(value) &&
  (value.postStateProofVersion === 'v1' || value.postStateProofVersion === 'v2') &&
  typeof value.postStateFingerprint === 'string' &&
  typeof value.postStateTargetCount === 'number'
