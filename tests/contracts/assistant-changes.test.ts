/*
 * Plays an assistant's task on random canvases and checks that both sides agree about it. A
 * planner proposes a change, the main process plans it over the saved draft, the page plans it
 * again from its scene, and the page commits it only under the intent made from the first plan.
 * The saved result is then read back as proof, which yields the recovery data for undoing. Undo is
 * tried on pages opened anew from the saved draft, once beside unrelated work and once after the
 * touched objects were edited. A further test covers the frame of a group.
 */
import fc from 'fast-check'
import { expect, test } from 'vitest'
import { planSelectionDelete } from '#pages/canvas/engine/interaction/selection-commands.ts'
import { commitAuthorizedPlanDraft, type RebuiltPlan } from '#pages/assistant/gateway/changes/commit-plan.ts'
import { testCanvasHost } from '#pages/assistant/gateway/testing.ts'
import { buildMediaConfigurationBundle } from '#shared/assistant/catalogue/bundle.ts'
import { mutationFacade } from '#shared/assistant/facades/mutation.ts'
import type { SavedGraphPlan, SavedNodeUpdatePlan } from '#shared/assistant/facades/types.ts'
import { buildPrivateGraphPlan } from '#shared/assistant/planners/graph-change-plan.ts'
import { planPrivateNodeUpdate, RUNTIME_FRAMES } from '#shared/assistant/planners/node-update-plan.ts'
import { createAssistantCanvasMutationProofV2 } from '#shared/assistant/plans/mutation-proof.ts'
import { createAssistantCanvasMutationUndoV1 } from '#shared/assistant/plans/mutation-undo.ts'
import { draftAsCommitted } from '#shared/assistant/plans/object-changes.ts'
import { HEX, PORTS } from '#shared/assistant/plans/testing.ts'
import { type MutationChange, type MutationIntent, PROJECT_UNDO_POLICY } from '#shared/assistant/plans/types.ts'
import { PRESERVE_UNSELECTED } from '#shared/canvas/connections/operations/operation.ts'
import { NODE_TYPES, V2_INPUT_HANDLE_ID, V2_OUTPUT_HANDLE_ID } from '#shared/canvas/constants.ts'
import { refitGroupsForNodeFrames } from '#shared/canvas/layout/groups.ts'
import { nodeKindOfType } from '#shared/canvas/nodes/node-types.ts'
import { createDeltaCommand, deltaIds } from '#shared/canvas/scene/commands.ts'
import type { SceneDelta, SceneItemKind } from '#shared/canvas/scene/types.ts'
import { testAsset, testGroup, testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraft, CanvasDraftNode, NodeKind, TableNodeData } from '#shared/canvas/types.ts'
import { catalogModel } from '#shared/generation/requests/testing.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { ACTION_DRAFT } from '#shared/models/protocols/testing.ts'
import { captureCanvas, overWire } from './canvas-capture.ts'

const undo = createAssistantCanvasMutationUndoV1(PORTS)
const proof = createAssistantCanvasMutationProofV2(PORTS)
/**
 * Operations of these types go to the graph planner; the others change the content of one node and
 * need its id.
 */
const GRAPH_TYPES = ['layout', 'group', 'connect', 'disconnect', 'delete'] as const

const MODELS = [
  catalogModel(
    [
      { id: 'hd', label: '高清' },
      { id: 'uhd', label: '超清' },
    ],
    { id: 'painter' },
  ),
]
const FACTS = { imageModelOptions: MODELS, videoModelOptions: [], audioModelOptions: [] }
/**
 * One bundle serves the whole file: the planners choose from it and the page plans with it, so
 * that their snapshot digests agree.
 */
const BUNDLE = buildMediaConfigurationBundle(FACTS)

/** Everything random comes from one seed, so that a failure can be run again. */
interface Chance {
  readonly one: <Item>(items: readonly Item[]) => Item
  /**
   * Draws at least `minLength` items and at most three, unless the minimum is higher; the list
   * must hold that many. From ten nodes with a minimum of 2 come two or three, from an empty list
   * with a minimum of 0 comes nothing.
   */
  readonly some: <Item>(items: readonly Item[], minLength: number) => readonly Item[]
  readonly words: () => string
}
const chanceOf = (gen: fc.GeneratorValue): Chance => ({
  one: (items) => gen(fc.constantFrom, ...items),
  some: (items, minLength) =>
    gen(fc.subarray, [...items], { minLength, maxLength: Math.min(items.length, Math.max(minLength, 3)) }),
  // Never empty, so a change that writes words always has something to write.
  words: () => gen(fc.string, { minLength: 1, maxLength: 12 }),
})

const KINDS: readonly NodeKind[] = ['text', 'table', 'image', 'video', 'audio', 'material', 'document']
const SETTINGS = { modelId: 'painter', specId: 'hd', resolution: 'hd', aspectRatio: '1:1' }

/**
 * Takes its fields from the origin in ACTION_DRAFT, so that the generated picture and the
 * follow-up planned on it speak of the same asset and task.
 */
function mediaOrigin(): string {
  const { accountDigest, appId, assetId, sha256, taskId } = ACTION_DRAFT.origin
  const schema = 'runtime-generation-media-origin-v1'
  return JSON.stringify({ schema, kind: 'image', accountDigest, appId, assetId, sha256, taskId })
}

function startingCanvas({ one, some }: Chance): Partial<CanvasDraft> {
  // One node of each kind comes first, so that every planner can find its kind at the start. With
  // 1, 5 or 9 more and the generated picture, the canvas has 9, 13 or 17 nodes.
  const kinds = [...KINDS, ...Array.from({ length: one([1, 5, 9]) }, () => one(KINDS))]
  const nodes = kinds.map((kind, index): CanvasDraftNode => {
    // Four to a row: node 5 is at x 900 and y 700.
    const place = { x: (index % 4) * 900, y: Math.floor(index / 4) * 700 }
    return testNode(kind, `${kind}-${index}`, { ...place, ...(kind === 'image' && { data: SETTINGS as never }) })
  })
  const generatedAsset = { ...testAsset('made'), cloudMediaOriginJson: mediaOrigin() }
  const made = testNode('image', 'made', { x: 5000, data: { generatedAsset } })
  // Two or three nodes, the first of them active. The generated picture is added later and so is
  // never a member.
  const members = some(nodes, 2)
  return { nodes: [...nodes, made], groups: [testGroup('group', members, { activeMemberId: members[0]!.id })] }
}

type Page = ReturnType<typeof testCanvasHost>
const openPage = (draft: Partial<CanvasDraft>) => testCanvasHost(draft, MODELS)
/**
 * The draft as it would come back from the file. Comparisons use this form on both sides, so that
 * nothing differs merely by having been stored.
 */
const saved = (page: Page) => overWire(page.session.readDraft())

/**
 * Sends a change the way the user's own work arrives. Geometry and content are both marked as
 * changed whatever the delta holds, and the session must accept the command.
 */
function dispatch({ session }: Page, delta: SceneDelta): void {
  const command = createDeltaCommand({
    id: session.nextTransactionId('user'),
    family: 'scene',
    persistence: 'persistent-user',
    changedIds: deltaIds(delta),
    geometryChanged: true,
    contentChanged: true,
    delta,
  })
  expect(session.dispatchSingleCommand(command, 'user')).toBe(true)
}

function remove(page: Page, kind: SceneItemKind, id: string): void {
  const scene = page.scene()
  const nothing = { nodeIds: new Set<string>(), groupIds: new Set<string>(), edgeIds: new Set<string>() }
  // The order matters: `nothing` clears the three sets of the present selection, and the computed
  // key then fills one again. For a link, `edgeIds` holds its id and the other two stay empty.
  const selection = { ...scene.selection, ...nothing, [`${kind}Ids`]: new Set([id]) }
  dispatch(page, planSelectionDelete({ ...scene, selection })!.delta)
}

function move(page: Page, id: string): void {
  const scene = page.scene()
  const node = scene.nodesById.get(id)!
  // Ten units down are enough to make the node differ from what the assistant left.
  const nodeUpserts = new Map([[id, { ...node, frame: { ...node.frame, y: node.frame.y + 10 } }]])
  // The frames of the groups are refitted to the moved node and sent in the same delta, so that no
  // group keeps a frame for the old place.
  dispatch(page, { nodeUpserts, groupUpserts: refitGroupsForNodeFrames(scene, nodeUpserts)! })
}

/** The user works on the canvas between the tasks of the assistant. */
function workAsUser(page: Page, { one, words }: Chance, count: number): void {
  const { session } = page
  const { groups, nodes } = session.readDraft()
  const node = one(nodes)
  const work: Readonly<Record<string, () => unknown>> = {
    // Only a text receives new words; on other kinds the patch is empty.
    write: () => session.patchNodeContent(node.id, (node.data.kind === 'text' ? { text: words() } : {}) as never),
    link: () => {
      const idOf = (wanted: string) => nodes.find(({ data }) => data.kind === wanted)?.id ?? ''
      return session.connectReference(idOf('text'), idOf('image'))
    },
    // Needs more than six nodes, so a removal by the user leaves at least six for the planners.
    remove: () => nodes.length > 6 && remove(page, 'node', node.id),
    // `count` keeps the ids apart within a run, and y 9000 is well below the starting rows, which
    // end with the one at 2,100.
    add: () => session.insertDraftNode(testNode(one(KINDS), `new-${count}`, { x: count * 900, y: 9000 })),
    fold: () => groups[0] && session.setBasicGroupCollapsed(groups[0].id, !groups[0].collapsed),
    move: () => move(page, node.id),
  }
  work[one(Object.keys(work))]!()
}

interface Target {
  readonly nodeId?: string
  readonly operation: UnknownRecord
}
/**
 * Undefined means that the canvas has nothing to which this change could apply.
 */
type Planner = (draft: CanvasDraft, chance: Chance) => Target | undefined

const onKind =
  <Kind extends NodeKind>(
    kinds: readonly Kind[],
    operationOn: (node: CanvasDraftNode, chance: Chance, draft: CanvasDraft) => UnknownRecord,
  ): Planner =>
  (draft, chance) => {
    // Goes by the node's type, so a text that was turned into a table counts as a table from then
    // on.
    const nodes = draft.nodes.filter(({ type }) => isOneOf(nodeKindOfType(type), kinds))
    if (nodes.length === 0) return undefined
    const node = chance.one(nodes)
    // Naming the node here lets both sides find it; targets made by `onCanvas` name their objects
    // inside the operation instead.
    return { nodeId: node.id, operation: operationOn(node, chance, draft) }
  }
const onTable = (operationOn: (table: TableNodeData, chance: Chance) => UnknownRecord) =>
  onKind(['table'], ({ data }, chance) => operationOn(data as TableNodeData, chance))
const onCanvas =
  (operationOn: (draft: CanvasDraft, chance: Chance) => UnknownRecord | undefined): Planner =>
  (draft, chance) => {
    const operation = operationOn(draft, chance)
    // Passes an undefined operation on as no target at all.
    return operation && { operation }
  }

const idsOf = (items: readonly { readonly id: string }[]) => items.map(({ id }) => id)
const arrange = (layout: string, more: UnknownRecord = {}) =>
  onCanvas(({ nodes }, { some }) => ({ type: 'layout', nodeIds: some(idsOf(nodes), 2), layout, ...more }))
const ofGroup = (operation: string, more: (draft: CanvasDraft, chance: Chance) => UnknownRecord) =>
  onCanvas((draft, chance) => {
    // The first group is used, and without one there is no target.
    const [group] = draft.groups
    return group && { type: 'group', operation, groupId: group.id, ...more(draft, chance) }
  })

/** Every change that a tool of the loop can plan. */
const PLANNERS: Readonly<Record<string, Planner>> = {
  'append a text': onKind(['text'], (_, { words }) => ({ type: 'text-append', text: words() })),
  'replace a text': onKind(['text'], (_, { words }) => ({ type: 'text-replace', text: words() })),
  'write a prompt': onKind(['image', 'video', 'audio'], (_, { words }) => ({ type: 'media-update', prompt: words() })),
  'choose a spec': onKind(['image'], (_, { one }) => {
    // The digest ties the choice to the bundle from which the spec is drawn.
    const { snapshotDigest } = BUNDLE.snapshot
    const specChoiceId = one(BUNDLE.imageModels[0]!.specs).publicSpec.choiceId
    return { type: 'media-update', configuration: { snapshotDigest, specChoiceId } }
  }),
  'follow a picture up'({ edges, nodes }) {
    // The follow-up goes into another image, one that no link leads into yet; the source itself is
    // left out.
    const isFree = (node: CanvasDraftNode) =>
      node.type === NODE_TYPES.image && node.id !== 'made' && !edges.some(({ target }) => target === node.id)
    const operation = {
      type: 'mj-action-configure',
      sourceNodeId: 'made',
      modelItemId: 'mj',
      intentJson: JSON.stringify(ACTION_DRAFT),
      prompt: '山',
    }
    const node = nodes.find(isFree)
    return node && { nodeId: node.id, operation }
  },
  'show as text': onKind(['table'], () => ({ type: 'switch-mode', mode: 'text' })),
  'show as a table': onKind(['text'], () => ({ type: 'switch-mode', mode: 'table' })),
  'add rows': onTable(({ columns }, { one, words }) => ({
    type: 'table-append-rows',
    rows: [{ [one(columns).id]: words() }],
  })),
  'add columns': onTable((_, { words }) => ({ type: 'table-append-columns', columns: [{ title: `列${words()}` }] })),
  'write cells': onTable(({ columns, rows }, { one, words }) => ({
    type: 'table-patch-cells',
    cells: [{ rowId: one(rows).id, columnId: one(columns).id, text: words() }],
  })),
  'name columns': onTable(({ columns }, { one, words }) => ({
    type: 'table-patch-columns',
    columns: [{ columnId: one(columns).id, title: `列${words()}` }],
  })),
  'remove rows': onTable(({ rows }, { one }) => ({ type: 'table-remove-rows', rowIds: [one(rows).id] })),
  'remove columns': onTable(({ columns }, { one }) => ({ type: 'table-remove-columns', columnIds: [one(columns).id] })),
  'replace a table': onTable((_, { words }) => ({
    type: 'table-replace',
    template: 'shot-list',
    columns: [{ title: '画面' }],
    rows: [[words()]],
  })),
  'lay out freely': arrange('auto'),
  'lay out in a grid': arrange('grid', { gap: 40 }),
  'lay out in a row': arrange('horizontal', { gap: 40 }),
  'lay out in a column': arrange('vertical', { gap: 40 }),
  move: arrange('move', { direction: 'left', distance: 120 }),
  group: onCanvas(({ groups, nodes }, { some }) => {
    const taken = groups.flatMap(({ nodeIds }) => nodeIds)
    // Only nodes outside all groups can form a new one, and it takes two of them.
    const free = idsOf(nodes).filter((id) => !taken.includes(id))
    // With one group on the canvas, the new one becomes `made-1`.
    const allocatedGroupId = `made-${groups.length}`
    return free.length < 2
      ? undefined
      : { type: 'group', operation: 'create', nodeIds: some(free, 2), allocatedGroupId, title: '一组' }
  }),
  'add to a group': ofGroup('add', ({ nodes }, { one }) => ({ nodeIds: [one(nodes).id] })),
  'take out of a group': ofGroup('remove', ({ groups }, { one }) => ({ nodeIds: [one(groups[0]!.nodeIds)] })),
  'fold a group': ofGroup('set-collapsed', ({ groups }) => ({ collapsed: !groups[0]!.collapsed })),
  link: onCanvas(({ nodes }, { one }) => ({
    type: 'connect',
    sourceNodeId: one(nodes).id,
    targetNodeId: one(nodes).id,
    sourcePort: V2_OUTPUT_HANDLE_ID,
    targetPort: V2_INPUT_HANDLE_ID,
  })),
  'link anew': onCanvas(({ edges, nodes }, { one }) => {
    if (edges.length === 0) return undefined
    // The link keeps its target and gets a new source. `replaceEdgeId` says which link gives way,
    // so the change is one operation and not a cut followed by a link.
    const { id: replaceEdgeId, target: targetNodeId } = one(edges)
    const ports = { sourcePort: V2_OUTPUT_HANDLE_ID, targetPort: V2_INPUT_HANDLE_ID }
    return { type: 'connect', sourceNodeId: one(nodes).id, targetNodeId, ...ports, replaceEdgeId }
  }),
  'cut a link': onCanvas(({ edges }, { one }) =>
    edges.length === 0 ? undefined : { type: 'disconnect', edgeId: one(edges).id },
  ),
  'delete nodes': onCanvas(({ nodes }, { some }) => ({
    type: 'delete',
    nodeIds: some(idsOf(nodes), 1),
    groupIds: [],
    edgeIds: [],
  })),
  'delete a group and links': onCanvas(({ edges, groups }, { some }) => ({
    type: 'delete',
    nodeIds: [],
    groupIds: idsOf(groups.slice(0, 1)),
    edgeIds: some(idsOf(edges), 0),
  })),
}

/**
 * Both sides take the policy from here. If only one had it, a layout could place nodes differently
 * in the page and in the main process.
 */
const policyOf = ({ type }: UnknownRecord) =>
  type === 'layout' ? ({ layoutPlacementPolicy: PRESERVE_UNSELECTED } as const) : {}

/** The main process plans over the saved file what it read of the page. */
function planFromFile(page: Page, { nodeId, operation }: Target) {
  // The descriptor and the references are captured from the page as it is now, together with the
  // draft below, because a step changes both.
  const { descriptor, references, source } = captureCanvas(page)
  const input = {
    draft: saved(page),
    querySource: source,
    descriptor: descriptor as never,
    referenceOwner: references,
    runtimeKey: 'runtime',
    workflowScopeKey: page.scope.workflowScopeKey,
    mediaCatalogFacts: FACTS,
  }
  if (isOneOf(operation.type, GRAPH_TYPES)) {
    const { edgeId, edgeIds, groupId, groupIds, nodeIds, replaceEdgeId, sourceNodeId, targetNodeId } = operation
    // Takes single ids and lists alike and skips absent ones. Linking a to b in place of e gives
    // `node:a`, `node:b` and `edge:e`.
    const keysOf = (kind: SceneItemKind, ...ids: unknown[]) =>
      ids.flat().flatMap((id) => (typeof id === 'string' ? [`${kind}:${id}`] : []))
    const targetKeys = [
      ...new Set([
        ...keysOf('node', nodeIds, sourceNodeId, targetNodeId),
        ...keysOf('group', groupId, groupIds),
        ...keysOf('edge', edgeId, edgeIds, replaceEdgeId),
      ]),
    ]
    // The planner is told the targets beside the operation; the set above has dropped repeats,
    // such as a node linked to itself.
    const request = { ...input, targetKeys, operation, ...policyOf(operation) }
    return mutationFacade.planCanvasV3AssistantSavedGraphMutationV2(request)
  }
  // The planner gets the node's reference and digest from the capture, not its private id. The
  // node must be in the capture, since its target was drawn from the same canvas.
  const { nodeDigest, nodeRef } = source.nodes.find(({ privateId }) => privateId === nodeId)!.descriptor
  return mutationFacade.planCanvasV3AssistantSavedNodeUpdateV2({ ...input, nodeRef, nodeDigest, operation })
}

/** The page plans the same from what it shows. */
function planFromScene(
  page: Page,
  plan: SavedGraphPlan | SavedNodeUpdatePlan,
  { nodeId = '', operation }: Target,
): RebuiltPlan {
  // Reads draft, projection and runtime in one go, so that the three describe the same moment.
  const { draft, projection, runtime } = page.take()!
  const source = { draft, projection, snapshot: runtime, runtimeKey: 'runtime', workflowScopeKey: 'k' }
  const common = { source, configurationBundle: BUNDLE }
  const update = { nodeId, queryNodeRef: 'ref', queryNodeDigest: HEX, operation }
  // Only graph plans carry `bindings`, which tells the two sorts apart. The page reuses those
  // bindings but works out the result itself. A node update is instead held against the node as
  // the page has it.
  const rebuilt =
    'bindings' in plan
      ? buildPrivateGraphPlan({
          ...common,
          bindings: plan.bindings,
          operation: operation as never,
          ...policyOf(operation),
        })
      : planPrivateNodeUpdate({
          ...common,
          updates: [{ ...update, expectedNode: undo.fact(draft, 'node', nodeId) as CanvasDraftNode }],
          textTableFramePolicy: RUNTIME_FRAMES,
        })
  // `expect.fail` throws, so the result is always a plan that is ready.
  return rebuilt.status === 'ready' ? rebuilt : expect.fail(`the page refuses: ${rebuilt.reason}`)
}

/** Nodes, links and groups; without `ids`, all of them. */
const objectsOf = ({ edges, groups, nodes }: CanvasDraft, ids?: readonly string[]) =>
  [...nodes, ...edges, ...groups].filter(({ id }) => !ids || ids.includes(id))

function commit(page: Page, target: Target, plan: SavedGraphPlan | SavedNodeUpdatePlan, name: string) {
  // The intent is made only from the main process's plan. The page's plan comes later and has to
  // match it.
  const { actionTypes, afterDraft, beforeDraft, changes, requiresConfirmation } = plan
  // The ids are derived from `name`, so steps on the same page need different names; the callers
  // pass their index.
  const intent: MutationIntent = {
    actionId: `action-${name}`,
    executionKey: `key-${name}`,
    canvasTransactionId: `transaction-${name}`,
    undoTransactionId: `undo-${name}`,
    intentDigest: HEX,
    binding: { sceneRevision: page.scene().sceneRevision },
    actionTypes,
    changes,
    requiresConfirmation,
    undoPolicy: PROJECT_UNDO_POLICY,
    undoSnapshotDigest: undo.snapshotDigest(beforeDraft, draftAsCommitted(beforeDraft, afterDraft), changes),
    safeProjection: { summary: '改好了' },
  }
  // Planned before the commit and at the revision that the intent has just recorded.
  const rebuilt = planFromScene(page, plan, target)
  expect(commitAuthorizedPlanDraft(page.host, rebuilt, intent)).toMatchObject({ status: 'committed' })
  // The proof reads the saved draft after the commit, not the plan, and the recovery data come
  // from what it verified.
  const { undoRecovery: recovery } = proof.verifyReadback(proof.readDraft(saved(page), intent), intent)
  const { actionId, canvasTransactionId, executionKey, undoTransactionId } = intent
  return { actionId, canvasTransactionId, executionKey, undoTransactionId, recovery }
}
type UndoStep = ReturnType<typeof commit>

function takeBack({ gateway }: Page, step: UndoStep, recovery: unknown): string {
  const { canvasTransactionId, executionKey, undoTransactionId } = step
  const ids = { canvasTransactionId, executionKey, undoTransactionId }
  // Returns the status unchecked, because one caller expects a refusal. The scope comes from the
  // page on which the undo runs, which need not be the one that committed.
  return gateway.undoAuthorizedTransition({ ...ids, workflowScopeKey: gateway.workflowScopeKey, recovery }).status
}

/** False when nothing is left of what the assistant has touched. */
function changeTouched(page: Page, changes: readonly MutationChange[]): boolean {
  // A change without a digest afterwards is a deletion and leaves nothing to edit. Of the
  // remaining ones, the first is taken.
  const left = changes.find(({ afterDigest }) => afterDigest !== null)
  // Each kind is disturbed in its own way: a node is moved, a group renamed, a link removed.
  if (left?.kind === 'node') move(page, left.id)
  else if (left?.kind === 'group') expect(page.session.renameBasicGroup(left.id, '我的')).toMatchObject({})
  else if (left) remove(page, left.kind, left.id)
  return left !== undefined
}

test('page and main process plan the same change; it is proven from the file and taken back after a restart', () => {
  const names = Object.keys(PLANNERS)
  const carriedOut = new Set<string>()
  // Counts on through all runs, so the planners take turns instead of being drawn. 40 runs of
  // three tasks give 120 turns for 28 planners, which is at least four for each.
  let turn = 0

  function runTask(gen: fc.GeneratorValue): void {
    const chance = chanceOf(gen)
    const page = openPage(startingCanvas(chance))
    // The user's work comes first, so the planners also meet folded groups, missing nodes and
    // added links.
    for (let count = 0; count < 3; count += 1) workAsUser(page, chance, count)
    const before = saved(page)
    const steps: UndoStep[] = []
    for (let count = 0; count < 3; count += 1) {
      turn += 1
      const name = names[turn % names.length]!
      // Planned from the page's present state, which contains the steps already committed.
      const target = PLANNERS[name]!(saved(page), chance)
      const plan = target && planFromFile(page, target)
      // A change that does not apply or is rejected uses up its turn. The check after all runs
      // makes sure that no planner ends this way every time.
      if (!plan || plan.status === 'rejected') continue
      const { beforeDraft, changes } = plan
      const step = commit(page, target, plan, `${count}`)
      // Newest first, the order in which the whole task is taken back below.
      steps.unshift(step)
      carriedOut.add(name)

      // A page opened anew shares no memory with the one that committed, so the undo has to work
      // from the recovery data alone.
      const reopened = openPage(saved(page))
      // A node of the user's, added after the change and far away from it, must outlive the undo.
      reopened.session.insertDraftNode(testNode('text', 'mine', { x: 20_000 }))
      expect(takeBack(reopened, step, step.recovery)).toBe('undone')
      const after = saved(reopened)
      // Compares only the objects named in the changes, as this page also has the node just added.
      expect(objectsOf(after, idsOf(changes))).toEqual(objectsOf(beforeDraft, idsOf(changes)))
      expect(after.nodes.some(({ id }) => id === 'mine')).toBe(true)

      // A second copy, on which the user edits something the assistant has touched. Undoing must
      // now be refused, or it would overwrite that edit.
      const edited = openPage(saved(page))
      if (!changeTouched(edited, changes)) continue
      const kept = saved(edited)
      expect(takeBack(edited, step, step.recovery)).not.toBe('undone')
      // A refusal must leave the canvas as it was, with nothing half undone.
      expect(objectsOf(saved(edited))).toEqual(objectsOf(kept))
    }
    // A task of one step was already taken back above. The page itself still has all its steps, as
    // the undoing was done on copies.
    if (steps.length < 2) return
    const reopened = openPage(saved(page))
    // The ids are those of the newest step, while the recovery covers all of them, so a single
    // undo returns the canvas to its state before the first.
    expect(takeBack(reopened, steps[0]!, { schema: 'assistant-task-canvas-recovery-v1', steps })).toBe('undone')
    expect(objectsOf(saved(reopened))).toEqual(objectsOf(before))
  }
  // A whole canvas has too many ways to become smaller.
  fc.assert(fc.property(fc.gen(), runTask), {
    seed: 14,
    numRuns: 40,
    endOnFailure: true,
  })
  // Lists the planners that never got as far as a commit. Without this the test could pass while
  // skipping a whole sort of change.
  expect(names.filter((name) => !carriedOut.has(name))).toEqual([])
})

test('a group that followed the size of a member is framed as before once the task is taken back', () => {
  const nodes = [testNode('table', 'table', { x: 900, y: 900 }), testNode('text', 'text')]
  // The table is the active member of the group, and it is the node that both steps change.
  const page = openPage({ nodes, groups: [testGroup('group', nodes, { activeMemberId: 'table' })] })
  const before = saved(page)
  const move = { type: 'layout', nodeIds: ['table'], layout: 'move', direction: 'left', distance: 40 }
  // The first step changes the kind of the node and with it the size, the second its place, so the
  // group's frame has to follow twice.
  const task = [{ nodeId: 'table', operation: { type: 'switch-mode', mode: 'text' } }, { operation: move }]
  const steps = task.map((target, index) => {
    const plan = planFromFile(page, target)
    return plan.status === 'ready' ? commit(page, target, plan, `${index}`) : expect.fail(plan.reason)
  })
  // The steps were carried out oldest first, so they are reversed here: the move is taken back
  // before the change of mode.
  const recovery = { schema: 'assistant-task-canvas-recovery-v1', steps: steps.toReversed() }
  expect(takeBack(page, steps[1]!, recovery)).toBe('undone')
  // Compares whole objects, so the group's frame has to return along with its members.
  expect(objectsOf(saved(page))).toEqual(objectsOf(before))
})
