/*
 * Turns a scene snapshot and the conditions around it into the frozen description of the toolbar
 * for the one selected node. buildNodeToolbarModel finds the node, resolves its kind and hands it
 * to writtenPart for text and tables or to mediaPart for media. Each of these returns just the
 * fields that matter to its kind, and they are laid over neutral defaults, so a finished model has
 * every field set. A null model means that there is nothing to show: no sole node, a kind that
 * neither part handles, or no actions.
 */
import type { ArtifactSource } from '#shared/bridge/user-files.ts'
import { readTextLayout } from '#shared/canvas/draft/text-layout.ts'
import { isMediaKind, resolveNodeKind } from '#shared/canvas/nodes/node-types.ts'
import {
  projectImagePresentation,
  shownWebAddress,
  type ImageCandidate,
} from '#shared/canvas/presentation/generation-presentations.ts'
import { selectionSize } from '#shared/canvas/scene/selection.ts'
import type { RuntimeNode, SceneSnapshot } from '#shared/canvas/scene/types.ts'
import type { TextTableModeName } from '#shared/canvas/table/mode-switch-plan.ts'
import type { MediaKind, TextLayout } from '#shared/canvas/types.ts'
import { trimmedText } from '#shared/kit/values.ts'
import type { KindChoice } from '../../commands/manual-node-creation.ts'
import type { TableCommandSnapshot } from '../../table/model/table-command-store.ts'
import { artifactDownloadDescriptor } from '../commands/downloads.ts'
import { resolveFullscreenTarget, type FullscreenContext, type FullscreenTarget } from '../commands/node-media.ts'
import { nodeAction, type NodeToolbarAction, type NodeToolbarActionId } from './toolbar-actions.ts'

export interface NodeToolbarModel {
  readonly nodeId: string
  /**
   * Revision of the snapshot that the model was built from. Requests send the revision read at the
   * moment of the click instead, because this one may be behind by then.
   */
  readonly sceneRevision: number
  readonly actions: readonly NodeToolbarAction[]
  /** For a narrow canvas. */
  readonly compactActions: readonly NodeToolbarAction[]
  /**
   * Counts the full list, even where the compact one is shown.
   */
  readonly actionCount: number
  /**
   * True when the buttons serve to pick the node's type; the toolbar then shows their labels.
   */
  readonly nodeTypeSwitch: boolean
  readonly textTableMode: TextTableModeName | null
  readonly textTableModeSwitchDisabledReason: string
  readonly textLayout: TextLayout | null
  readonly tableEditorSession: TableCommandSnapshot | null
  readonly mediaKind: MediaKind | null
  readonly downloadDescriptor: ArtifactSource | null
  readonly fullscreenTarget: FullscreenTarget | null
  readonly webAddress: string
  readonly mjCandidates: readonly ImageCandidate[]
  readonly selectedMjCandidateId: string
  readonly isMidjourney: boolean
  /** Of a node that was split off from another's candidates. */
  readonly imageCandidateSourceNodeId: string
  readonly imageCandidateSourceAvailable: boolean
}

export interface NodeToolbarContext extends FullscreenContext {
  readonly snapshot: SceneSnapshot
  readonly nodeTypeChoices: readonly KindChoice[]
  readonly canCaptureFrames: boolean
  readonly canUseImageExtensions: boolean
  readonly canSaveArtifact: boolean
  readonly tableEditorSession: TableCommandSnapshot | null
  /** Why the node cannot change to that mode, or "". */
  readonly getModeRefusal: (nodeId: string, mode: TextTableModeName) => string
}

/**
 * A part must give its actions. Any other field that it leaves out comes from the defaults in
 * buildNodeToolbarModel.
 */
type ModelPart = Pick<NodeToolbarModel, 'actions'> & Partial<NodeToolbarModel>

const NOTHING_SPECIAL = {
  nodeTypeSwitch: false,
  textTableMode: null,
  textTableModeSwitchDisabledReason: '',
  textLayout: null,
  tableEditorSession: null,
  mediaKind: null,
  downloadDescriptor: null,
  fullscreenTarget: null,
  webAddress: '',
  mjCandidates: [],
  selectedMjCandidateId: '',
  isMidjourney: false,
  imageCandidateSourceNodeId: '',
  imageCandidateSourceAvailable: false,
} satisfies Partial<NodeToolbarModel>

/**
 * A selected group counts towards the selection size too, so a size of one does not yet mean that
 * a node is selected: nodeIds may still be empty, and nodeId then falls back to ''.
 */
export function soleSelectedNode({ selection, nodesById }: SceneSnapshot): RuntimeNode | undefined {
  const [nodeId = ''] = selectionSize(selection) === 1 ? selection.nodeIds : []
  return nodesById.get(nodeId)
}

/**
 * An empty reason yields no fields at all, so that spreading the result leaves the action as it
 * was.
 */
const disabledBy = (disabledReason: string) => (disabledReason ? { disabled: true, disabledReason } : {})

export function buildTableToolbarActions(
  mode: NodeToolbarAction,
  nodeId: string,
  session: TableCommandSnapshot | null,
) {
  // A session that belongs to another node counts as none, so its state cannot leak into this
  // node's toolbar.
  const tableEditorSession = session?.nodeId === nodeId ? session : null
  // The mode button keeps its own disabled state. The others need the session and stay disabled,
  // with a reason, until it is there.
  const afterMode = (...ids: NodeToolbarActionId[]) => [
    mode,
    ...ids.map((id) => nodeAction(id, disabledBy(tableEditorSession ? '' : '正在准备表格操作'))),
  ]
  return {
    actions: afterMode('table-template', 'table-structure', 'table-display', 'table-fullscreen', 'table-more'),
    compactActions: afterMode('table-settings', 'table-more'),
    tableEditorSession,
  }
}

function writtenPart(
  node: RuntimeNode,
  textTableMode: TextTableModeName,
  choices: readonly NodeToolbarAction[],
  context: NodeToolbarContext,
): ModelPart {
  // Asks about the mode that the node would change to: a text node asks for 'table', a table for
  // 'text'.
  const refusal = context.getModeRefusal(node.id, textTableMode === 'text' ? 'table' : 'text')
  const mode = nodeAction('text-table-mode', disabledBy(refusal))
  const common = { textTableMode, textTableModeSwitchDisabledReason: refusal }
  // Tables leave before the type choices are looked at, so a table's toolbar never shows them and
  // its textLayout stays null.
  if (textTableMode === 'table')
    return { ...common, ...buildTableToolbarActions(mode, node.id, context.tableEditorSession) }
  const text = { ...common, textLayout: readTextLayout(node.content) }
  if (choices.length > 0) {
    // The mode button takes the place of the text choice and borrows its label and icon, shown as
    // pressed. It keeps the id 'text-table-mode', so a click still opens the mode popup instead of
    // choosing a type.
    const asChoice = { ...mode, label: '文本', icon: 'node-kind-text', pressed: true } as const
    const actions = choices.map((choice) => (choice.id === 'node-kind-text' ? asChoice : choice))
    return { ...text, actions, nodeTypeSwitch: true }
  }
  // On a narrow canvas the three layout buttons fold into the one 'text-layout' popup: four
  // buttons become two.
  return {
    ...text,
    actions: [mode, nodeAction('text-size'), nodeAction('text-line-spacing'), nodeAction('text-align')],
    compactActions: [mode, nodeAction('text-layout')],
  }
}

function candidateFields(node: RuntimeNode, { snapshot, workflowScopeKey }: NodeToolbarContext) {
  const image = projectImagePresentation(node, workflowScopeKey)
  // The id can outlive the node that it names, which is why availability is looked up in the
  // snapshot separately.
  const imageCandidateSourceNodeId = trimmedText(node.content.imageCandidateSourceNodeId)
  return {
    mjCandidates: image?.imageCandidates ?? [],
    selectedMjCandidateId: image?.selectedMjCandidateId ?? '',
    isMidjourney: image?.midjourney ?? false,
    imageCandidateSourceNodeId,
    imageCandidateSourceAvailable: snapshot.nodesById.has(imageCandidateSourceNodeId),
  }
}

function mediaPart(
  node: RuntimeNode,
  mediaKind: MediaKind,
  choices: readonly NodeToolbarAction[],
  context: NodeToolbarContext,
): ModelPart {
  const media = context.mediaPresentation
  const downloadDescriptor = artifactDownloadDescriptor(node)
  const fullscreenTarget = resolveFullscreenTarget(node, context)
  const webAddress = shownWebAddress(node)
  const candidates = candidateFields(node, context)
  // A video whose source is absent or missing has no frames to offer, whatever its kind says.
  const hasVideo = mediaKind === 'video' && !!media?.sourceUrl && !media.missing
  // A single candidate leaves nothing to choose, so one gives false and two give true, unless the
  // image is from Midjourney or was split off from another node.
  const hasCandidates =
    candidates.isMidjourney || candidates.mjCandidates.length > 1 || !!candidates.imageCandidateSourceNodeId
  const candidateLook = candidates.isMidjourney
    ? ({ label: 'MJ 创作', icon: 'midjourney' } as const)
    : { label: '图片操作' }
  // Each entry is either an action or a falsy value that the filter drops, and the order here is
  // the order on the toolbar. The candidates button gets its popup here because its catalog entry
  // has none, and the click handler goes by that field.
  const offered = [
    context.canCaptureFrames && hasVideo && nodeAction('frame-capture'),
    context.canSaveArtifact && downloadDescriptor && nodeAction('download'),
    fullscreenTarget && nodeAction('fullscreen-preview'),
    webAddress && nodeAction('open-address'),
    context.canUseImageExtensions && fullscreenTarget?.kind === 'image' && nodeAction('image-extensions'),
    hasCandidates && nodeAction('mj-candidates', { hasPopup: 'menu', visibleLabel: true, ...candidateLook }),
  ].filter((action) => !!action)
  // With four choices and nothing offered this is true. Once a download is offered, for example,
  // both sets are shown but the toolbar no longer counts as a type switch.
  const nodeTypeSwitch = choices.length > 0 && offered.length === 0
  const actions = [...choices, ...offered]
  return { ...candidates, actions, nodeTypeSwitch, mediaKind, downloadDescriptor, fullscreenTarget, webAddress }
}

export function buildNodeToolbarModel(context: NodeToolbarContext): NodeToolbarModel | null {
  const node = soleSelectedNode(context.snapshot)
  if (!node) return null
  const kind = resolveNodeKind(node)
  const choices = context.nodeTypeChoices.map(({ kind: choice, label, selected, disabled, reason }) =>
    nodeAction(`node-kind-${choice}`, { label, pressed: selected, disabled, disabledReason: reason }),
  )
  // A kind that is neither written nor media gives false here, which ends as null below.
  const part =
    kind === 'text' || kind === 'table'
      ? writtenPart(node, kind, choices, context)
      : isMediaKind(kind) && mediaPart(node, kind, choices, context)
  if (!part || part.actions.length === 0) return null
  // The order of the spreads matters. The defaults come first and the part last, so a part's own
  // compactActions replaces the full list that stands in for it here.
  return Object.freeze({
    ...NOTHING_SPECIAL,
    nodeId: node.id,
    sceneRevision: context.snapshot.sceneRevision,
    compactActions: part.actions,
    actionCount: part.actions.length,
    ...part,
  })
}
