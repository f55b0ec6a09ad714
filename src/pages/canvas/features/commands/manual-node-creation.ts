/*
 * Creates canvas nodes by hand, alone or tied to a dragged link, and changes the kind of nodes
 * that are still blank. Both paths ask the guards, let open interactions finish, ask again, then
 * flush the draft and plan against the scene as it is after the flush. A creation is committed as
 * one transaction on that scene's revision, while a switch goes through the session's reference
 * graph. They share a map of automatic names, which lets a switch replace a generated name and
 * leave one from the user alone.
 */
import { CONTENT_KIND_LABELS } from '#shared/canvas/nodes/display-names.ts'
import { nodeKindOfType, resolveNodeKind } from '#shared/canvas/nodes/node-types.ts'
import { equalValues } from '#shared/canvas/scene/freeze.ts'
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { SceneCommand, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { CanvasDraft, Point } from '#shared/canvas/types.ts'
import { KINDS as SWITCHABLE_KINDS, type ManualNodeKind } from '#shared/settings/manual-node-preferences.ts'
import { isOneOf, unique } from '#shared/kit/values.ts'
import type { LinkCatalog } from '../connections/link-rules.ts'
import { actionError, CANCELED, canceledWith, SUCCESS, type ActionResult } from '../../core/action-result.ts'
import type { NodePreferences } from '../../core/node-preferences.ts'
import type { PendingConnection } from '../../core/pointer-menu-store.ts'
import { isBlankNode } from './blank-node.ts'
import { givenNameOf, type CreatableKind } from './manual-node-record.ts'
import { planCreateAndConnect, planNodeKindSwitch, type NodePlan } from './node-plans.ts'

/**
 * canCreate and canEditNode are asked before and after prepareInteraction within one action, so
 * they have to answer from the current state each time.
 */
export interface ManualNodeCreationNeeds {
  readonly session: CanvasSceneSession
  readonly getCatalog: () => LinkCatalog
  readonly preferences: NodePreferences
  readonly canCreate: () => boolean
  readonly canEditNode: (nodeId: string) => boolean
  /** The node's open editor holds something that is not written to the node yet. */
  readonly hasDraftContent: (nodeId: string) => boolean
  /** Ends what is in progress on the canvas; false when something cannot end now. */
  readonly prepareInteraction: () => boolean
  /**
   * Called after the scene holds the new or changed node, never for a refused or failed action.
   */
  readonly activate: (nodeId: string, kind: CreatableKind, reason: 'create' | 'switch') => void
  readonly onNotice: (text: string) => void
}

/**
 * `reason` is empty unless the choice is disabled, and the node's present kind is never disabled.
 */
export interface KindChoice {
  readonly kind: ManualNodeKind
  readonly label: string
  readonly selected: boolean
  readonly disabled: boolean
  readonly reason: string
}

export interface ManualNodeCreation {
  readonly create: (kind: CreatableKind, point: Point, connection?: PendingConnection | null) => boolean
  readonly createRemembered: (point: Point) => boolean
  /** Makes the first kind of node that accepts the link. */
  readonly createFromConnection: (release: PendingConnection & { readonly releaseWorld: Point }) => boolean
  /** Empty unless the node is blank. */
  readonly typeChoices: (nodeId: string) => readonly KindChoice[]
  /** `sceneRevision` is the one that the user saw when choosing. */
  readonly switchType: (nodeId: string, kind: ManualNodeKind, sceneRevision: number) => ActionResult
}

const TEXTS = {
  kindRefused: '当前素材无法接入这个类型，请选择兼容的节点。',
  noKindAccepts: '没有能接收这份素材的节点类型。',
  videoIntoImage: '图片节点不接收视频参考，可使用上游视频的抽帧功能。',
  linksLost: '这个类型无法保留当前连线，请先调整连接。',
  selectionChanged: '当前选择已变化，本次切换已取消。',
  notSwitchable: '节点已有内容，或当前连线不支持这个类型。',
  sceneMoved: '画布刚刚发生变化，请重试。',
}

/** The node's insertion, then whatever else turns the scene into the plan's: together one step of the history. */
function commandsOf(
  session: CanvasSceneSession,
  { node, draft: planned }: NodePlan,
  base: SceneSnapshot,
): SceneCommand[] | null {
  const insert = session.buildInsertDraftNodeCommand(node, node.id)?.command
  if (!insert) return null
  // The insertion is applied to a snapshot only, to learn what draft it yields by itself. The link
  // command is then built against that state, in which the new node already exists.
  const snapshot = insert.apply(base)
  const draft = session.projectDraftSnapshot(snapshot)
  const link = session.buildReferenceGraphCommand(planned.nodes, planned.edges, { draft, snapshot })
  if (link) return [insert, link]
  // Without a link command the insertion must already produce the planned nodes and edges. If it
  // does not, null refuses the whole creation, so that no node appears without its planned link.
  return equalValues([draft.nodes, draft.edges], [planned.nodes, planned.edges]) ? [insert] : null
}

export function createManualNodeCreation(needs: ManualNodeCreationNeeds): ManualNodeCreation {
  const { session, preferences, canCreate, canEditNode, prepareInteraction } = needs
  const scene = session.sceneStore.getSnapshot
  /** The names that nodes got from here: any other name is the user's. */
  const automaticNames = new Map<string, string>()

  // The draft is an argument, so a flush in the call runs before scene() is read here. Draft and
  // snapshot then describe the same state.
  function contextOver(draft: CanvasDraft) {
    const snapshot = scene()
    return {
      draft,
      snapshot,
      viewport: snapshot.viewport,
      catalog: needs.getCatalog(),
      preferences: preferences.getSnapshot(),
    }
  }

  function remember(kind: CreatableKind): void {
    // Tables stay out of the preferences, so making one leaves the last kind for createRemembered
    // as it was.
    if (kind !== 'table') preferences.remember({ source: 'user', kind, rememberKind: true })
  }

  /** Preparing writes open editors and may change the answers, so they are asked again. */
  function prepare(connection?: PendingConnection | null): boolean {
    // A link also changes the node it comes from, so that node must be editable too.
    const allowed = () => canCreate() && (!connection || canEditNode(connection.sourceNodeId))
    return allowed() && prepareInteraction() && allowed()
  }

  // Returns false without a notice when the commands cannot be built or the store does not commit.
  // The name is recorded and the node activated only after the commit.
  function commit(plan: NodePlan, kind: CreatableKind, base: SceneSnapshot): boolean {
    const commands = commandsOf(session, plan, base)
    if (!commands) return false
    const transactionId = session.nextTransactionId('manual-create')
    const { status } = session.sceneStore.dispatchTransaction({
      transactionId,
      baseRevision: base.sceneRevision,
      source: 'user',
      commands,
    })
    if (status !== 'committed') return false
    session.syncDraft()
    automaticNames.set(plan.node.id, givenNameOf(plan.node))
    needs.activate(plan.node.id, kind, 'create')
    return true
  }

  function createFirstOf(
    kinds: readonly CreatableKind[],
    point: Point,
    connection: PendingConnection | null,
    refusal: string,
  ): boolean {
    // One flush serves all candidates, so each kind is judged against the same draft and snapshot.
    const context = contextOver(session.flushDraft())
    for (const kind of kinds) {
      const plan = planCreateAndConnect({
        ...context,
        id: `v3-${kind}-${crypto.randomUUID()}`,
        kind,
        point,
        connection,
      })
      // The first kind with a plan decides. If its commit fails, later kinds are not tried, and
      // the refusal text is not shown because the link itself was acceptable.
      if (plan) return commit(plan, kind, context.snapshot)
    }
    needs.onNotice(refusal)
    return false
  }

  const create: ManualNodeCreation['create'] = (kind, point, connection = null) => {
    const created = prepare(connection) && createFirstOf([kind], point, connection, TEXTS.kindRefused)
    if (created) remember(kind)
    return created
  }

  // Orders the candidates by likeness to the linked node, then by habit. A link from a text node
  // after a last kind of 'video' gives text, video, image, audio. Kinds outside the switchable
  // ones, such as table, are filtered out.
  function kindsFor({ sourceNodeId, sourceRole }: PendingConnection): ManualNodeKind[] {
    const { lastKind } = preferences.getSnapshot()
    const ownKind = resolveNodeKind(scene().nodesById.get(sourceNodeId))
    // A row of a table describes a shot, whatever the user has been writing before.
    if (ownKind === 'table' && sourceRole === 'source')
      return unique([lastKind === 'video' ? lastKind : 'image', 'image', 'video'])
    const wanted = unique([ownKind, lastKind, 'image', 'video', 'audio', 'text'])
    return wanted.filter((kind) => isOneOf(kind, SWITCHABLE_KINDS))
  }

  // Does not call remember: the link picked the kind, and the user's last choice stays in force.
  const createFromConnection: ManualNodeCreation['createFromConnection'] = (release) =>
    prepare(release) && createFirstOf(kindsFor(release), release.releaseWorld, release, TEXTS.noKindAccepts)

  function typeChoices(nodeId: string): KindChoice[] {
    const node = scene().nodesById.get(nodeId)
    const record = node && { type: node.definitionId, data: node.content }
    if (!record || !canCreate() || needs.hasDraftContent(nodeId) || !canEditNode(nodeId) || !isBlankNode(record))
      return []
    const context = contextOver(session.readDraft())
    const links = context.draft.edges.filter(({ source, target }) => source === nodeId || target === nodeId)
    // Only incoming links count here; a video that this node feeds does not explain why an image
    // is refused.
    const fedByVideo = links.some(
      ({ source }) => source !== nodeId && resolveNodeKind(scene().nodesById.get(source)) === 'video',
    )
    return SWITCHABLE_KINDS.map((kind) => {
      const selected = kind === nodeKindOfType(record.type)
      // A node without links may take any kind, so planning is skipped. With links, a plan is
      // computed for each other kind and thrown away; only its existence matters.
      const disabled = !selected && links.length > 0 && !planNodeKindSwitch({ ...context, nodeId, kind })
      // The video text is specific to the image kind; other lost links get the general one.
      const reason = !disabled ? '' : kind === 'image' && fedByVideo ? TEXTS.videoIntoImage : TEXTS.linksLost
      return Object.freeze({ kind, label: CONTENT_KIND_LABELS[kind], selected, disabled, reason })
    })
  }

  function applySwitch(nodeId: string, kind: ManualNodeKind): ActionResult {
    const context = contextOver(session.flushDraft())
    const automaticName = automaticNames.get(nodeId)
    const plan = planNodeKindSwitch({ ...context, nodeId, kind, automaticName })
    if (!plan) return actionError(TEXTS.notSwitchable)
    // A plan that hands back the same draft object has nothing to write. Otherwise the graph is
    // applied with the context it was planned on, and a refusal is reported as a scene that has
    // moved.
    if (plan.draft !== context.draft && !session.applyReferenceGraph(plan.draft.nodes, plan.draft.edges, context))
      return canceledWith(TEXTS.sceneMoved)
    // Read from the draft as it was before the switch, since the plan may already carry a new
    // name.
    const oldName = givenNameOf(context.draft.nodes.find(({ id }) => id === nodeId)!)
    // A missing or automatic name makes the new one automatic too, so a further switch can replace
    // it. A name from the user drops the entry, which keeps later switches from treating it as
    // generated.
    if (!oldName || oldName === automaticName) automaticNames.set(nodeId, givenNameOf(plan.node))
    else automaticNames.delete(nodeId)
    needs.activate(nodeId, kind, 'switch')
    remember(kind)
    return SUCCESS
  }

  const switchType: ManualNodeCreation['switchType'] = (nodeId, kind, sceneRevision) => {
    const allowed = () => canCreate() && scene().selection.nodeIds.has(nodeId) && canEditNode(nodeId)
    // The revision is compared only here, before preparing. Preparing may write editors and move
    // the revision itself, so afterwards only the guards and the selection are checked.
    if (!allowed() || scene().sceneRevision !== sceneRevision) return canceledWith(TEXTS.selectionChanged)
    // Choosing the present kind adds no step to the history but still counts as the user's latest
    // choice.
    if (nodeKindOfType(scene().nodesById.get(nodeId)?.definitionId) === kind) {
      remember(kind)
      return SUCCESS
    }
    return prepareInteraction() && allowed() ? applySwitch(nodeId, kind) : CANCELED
  }

  // Reads the last kind at the moment of the call and goes through create, so it is bound by the
  // same guards.
  const createRemembered = (point: Point) => create(preferences.getSnapshot().lastKind, point)
  return Object.freeze({ create, createRemembered, createFromConnection, typeChoices, switchType })
}
