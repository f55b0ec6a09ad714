/*
 * Creates text nodes and changes their text and layout through the session, and passes a node's id
 * to `onSceneChange` only when the session reports a change. Both edits look the node up in the
 * current snapshot first, so an id that is gone or belongs to another type of node is refused.
 * `applyTextLayoutCommand` is the guarded way in for a toolbar: it compares scene revisions,
 * flushes drafts, compares again, and only then calls `patchTextLayout`.
 */
import { normalizeTextLayout, readTextLayout } from '#shared/canvas/draft/text-layout.ts'
import { createDefaultTextNode } from '#shared/canvas/nodes/default-nodes.ts'
import { isTextNode } from '#shared/canvas/nodes/node-types.ts'
import { SIZE_POLICIES } from '#shared/canvas/nodes/size-policies.ts'
import { equalValues } from '#shared/canvas/scene/freeze.ts'
import { isNodeSelected } from '#shared/canvas/scene/selection.ts'
import type { RuntimeNode, SceneCommand } from '#shared/canvas/scene/types.ts'
import type { Point, TextLayout } from '#shared/canvas/types.ts'
import { asRecord, clamp, finiteOr, withoutAbsent } from '#shared/kit/values.ts'
import { CANCELED } from '../../core/action-result.ts'
import type { WorkspaceCore } from '../../core/workspace-core.ts'
import type { EditResult } from '../editing/edit-result.ts'
import type { NodeControllerNeeds } from '../table/model/table-node-controller.ts'

/**
 * The `!` marks below rely on the text policy having both bounds. Without a maximum, reading
 * `TEXT_NODE_MAX_HEIGHT` would throw while this module loads.
 */
const { default: standard, minimum, maximum } = SIZE_POLICIES.text
export const TEXT_NODE_WIDTH = standard.width
export const TEXT_NODE_MAX_HEIGHT = maximum!.height

/**
 * Rounds up before clamping, so a height of 80.2 counts as 81 and is then held between the bounds.
 * A height that is not finite is replaced by the standard one.
 */
export const clampTextHeight = (height: number): number =>
  clamp(Math.ceil(finiteOr(height, standard.height)), minimum!.height, TEXT_NODE_MAX_HEIGHT)

export type TextLayoutPatch = Partial<Omit<TextLayout, 'version'>>

export interface TextNodeController {
  readonly getTextNode: (nodeId: string) => RuntimeNode | null
  readonly isTextNode: (nodeId: string) => boolean
  readonly buildCreateCommand: (point: Point) => { readonly command: SceneCommand; readonly nodeId: string } | null
  readonly createTextAt: (point: Point) => string | null
  /** Also gives the node the standard width. Edits that name the same `step` are undone as one. */
  readonly commitTextEdit: (nodeId: string, text: string, height: number, step?: string) => boolean
  /** True also when the node has this layout already. Any layout replaces a stored one that could not be read. */
  readonly patchTextLayout: (nodeId: string, patch: TextLayoutPatch) => boolean
}

export function createTextNodeController({ session, onSceneChange }: NodeControllerNeeds): TextNodeController {
  function getTextNode(nodeId: string): RuntimeNode | null {
    const node = session.sceneStore.getSnapshot().nodesById.get(nodeId)
    return node && isTextNode(node) ? node : null
  }

  // Hands `changed` back, so that callers can report and return in one expression.
  function announce(nodeId: string, changed: boolean): boolean {
    if (changed) onSceneChange?.([nodeId])
    return changed
  }

  // Builds the command without dispatching it. Each call makes a new random id, so two commands
  // built for the same point insert two different nodes.
  function buildCreateCommand(point: Point) {
    const node = createDefaultTextNode(`text-${crypto.randomUUID()}`, point)
    return session.buildInsertDraftNodeCommand(node, node.id)
  }

  return Object.freeze<TextNodeController>({
    getTextNode,
    isTextNode: (nodeId) => getTextNode(nodeId) !== null,
    buildCreateCommand,
    createTextAt(point) {
      const insertion = buildCreateCommand(point)
      if (!insertion) return null
      const { command, nodeId } = insertion
      return announce(nodeId, session.dispatchSingleCommand(command, 'insert')) ? nodeId : null
    },
    commitTextEdit(nodeId, text, height, step) {
      if (!getTextNode(nodeId)) return false
      const frame = { height: clampTextHeight(height), width: TEXT_NODE_WIDTH }
      return announce(nodeId, session.commitNodeEdit(nodeId, { autoFocus: false, text }, frame, { step }))
    },
    patchTextLayout(nodeId, patch) {
      const content = getTextNode(nodeId)?.content
      const current = readTextLayout(content)
      // `undefined` fields are taken out of the patch first, since a spread would let them
      // overwrite stored values. `version` comes last, so no patch can change it.
      const textLayout = normalizeTextLayout({ ...current, ...withoutAbsent(asRecord(patch)), version: 1 })
      if (!content || !textLayout) return false
      // An equal layout counts as applied without a commit. While `textLayoutRecovery` is set, the
      // commit goes ahead even for an equal layout, because it also clears that field.
      if (equalValues(textLayout, current) && content.textLayoutRecovery === undefined) return true
      return announce(nodeId, session.commitNodeEdit(nodeId, { textLayout, textLayoutRecovery: undefined }))
    },
  })
}

export interface TextLayoutContext extends Pick<WorkspaceCore, 'canEditNode' | 'sceneStore' | 'draftFlush'> {
  readonly controller: TextNodeController
}

/** `revision` is the scene revision that the toolbar read. */
export function applyTextLayoutCommand(
  { canEditNode, sceneStore, draftFlush, controller }: TextLayoutContext,
  nodeId: string,
  revision: number,
  patch: TextLayoutPatch,
): EditResult {
  // Kept as a function, so every `scene()` reads the snapshot of that moment and not the one from
  // the start of the call.
  const scene = sceneStore.getSnapshot
  const mayGoOn = () => canEditNode(nodeId) && scene().sceneRevision === revision
  if (!mayGoOn() || draftFlush.tryFlush().status === 'blocked') return CANCELED
  // The flush may itself commit edits and move the scene to a new revision. The same test
  // therefore runs again, and a patch made from an outdated reading is canceled.
  if (!mayGoOn() || !isNodeSelected(scene().selection, nodeId) || !controller.isTextNode(nodeId)) return CANCELED
  return controller.patchTextLayout(nodeId, patch)
    ? { status: 'success', revision: scene().sceneRevision }
    : { status: 'error', message: '排版没有应用，请重新选中这个文字节点后再试。' }
}
