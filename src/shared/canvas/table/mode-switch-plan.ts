/*
 * Works out what a node would become when it switches between text and table, and returns that as
 * a plan instead of applying it. The checks run in a fixed order, from node type and current mode
 * through outgoing links and frame to the kept content, and the first that fails decides the
 * reason. When all pass, the side now showing is captured as the inactive record, and the other
 * side is restored from its record or created blank.
 */
import { NODE_TYPES } from '../constants.ts'
import { readFrame } from '../draft/fields.ts'
import type { CanvasDraftEdge, CanvasDraftNode, DraftNodeOf, Frame } from '../types.ts'
import { readTextTableMode } from './content-record.ts'
import {
  captureTextTableSurface,
  createBlankTextTableNode,
  switchTextTableNodeContent,
  type Surface,
} from './text-table-surface.ts'
import { normalizeTableTemplate, TABLE_TEMPLATES } from './templates.ts'

export type TextTableModeName = 'text' | 'table'

const REFUSALS = {
  'not-text-table-node': '当前节点不能切换文字或表格。',
  'outgoing-edges': '这个节点已连接到其他节点，请先断开输出连线再切换模式。',
  'invalid-active-frame': '当前节点尺寸无法安全读取，暂时不能切换模式。',
  'invalid-mode-state': '这个节点保存的内容无法安全读取，暂时不能切换模式。',
} as const

export interface ModeSwitchRequest {
  readonly node: CanvasDraftNode
  readonly edges: readonly CanvasDraftEdge[]
  readonly mode: TextTableModeName
  /** The frame as the runtime shows it, where that differs from the stored one. */
  readonly activeFrame?: Frame
}

export interface ModeSwitchReceipt {
  readonly nodeId: string
  readonly previousMode: TextTableModeName
  readonly nextMode: TextTableModeName
}

/**
 * The status tells the variants apart. The blockingEdgeIds hold ids for the reason
 * 'outgoing-edges' and are an empty list for the other reasons.
 */
export type ModeSwitchPlan =
  | {
      readonly status: 'unavailable'
      readonly nodeId: string
      readonly reason: keyof typeof REFUSALS
      readonly message: string
      readonly blockingEdgeIds: readonly string[]
    }
  | { readonly status: 'unchanged'; readonly nodeId: string; readonly mode: TextTableModeName }
  | {
      readonly status: 'ready'
      readonly nextNode: CanvasDraftNode
      readonly sourceFrame: Frame
      readonly targetFrame: Frame
      readonly receipt: ModeSwitchReceipt
    }

type SwitchableNode = DraftNodeOf<'text'> | DraftNodeOf<'table'>

const isSwitchable = (node: CanvasDraftNode): node is SwitchableNode =>
  node.type === NODE_TYPES.text || node.type === NODE_TYPES.table

/** The name that a table has from its template is no name that the user gave, and says nothing of a text. */
function givenTitle({ data }: SwitchableNode): string | undefined {
  // The comparison uses the table's own current template, so a title typed by hand that equals it
  // also counts as a default. The title of a text node is passed on as it is.
  const isDefault = data.kind === 'table' && data.title === TABLE_TEMPLATES[normalizeTableTemplate(data.template)].title
  return isDefault ? undefined : data.title
}

/** Nothing when switching would lose what the node keeps of its other side. */
function otherSide(node: SwitchableNode, mode: TextTableModeName): Surface | undefined {
  const { data, position } = node
  // A recovery entry blocks the switch even if a textTableMode is present beside it. Without
  // either, the node has never kept another side, and a blank one loses nothing.
  if (data.textTableModeRecovery !== undefined) return undefined
  if (data.textTableMode === undefined) return createBlankTextTableNode(mode, position, givenTitle(node))
  // A stored mode that cannot be read gives undefined, which the plan turns into a refusal. It
  // must not fall through to a blank side, since that would overwrite the stored content.
  const stored = readTextTableMode(data.textTableMode)
  return stored && switchTextTableNodeContent(stored.inactive, mode, givenTitle(node))
}

/** The node as it would be in the other mode, keeping the side it leaves. Its top left corner stays where it is. */
export function planTextTableModeSwitch({ node, edges, mode, activeFrame }: ModeSwitchRequest): ModeSwitchPlan {
  const nodeId = node.id
  const refuse = (reason: keyof typeof REFUSALS, blockingEdgeIds: readonly string[] = []): ModeSwitchPlan =>
    Object.freeze({ status: 'unavailable', nodeId, reason, message: REFUSALS[reason], blockingEdgeIds })

  if (!isSwitchable(node)) return refuse('not-text-table-node')
  const previousMode = node.data.kind
  // Comes before the link check, so asking for the mode that the node already has answers
  // 'unchanged' even when links leave it.
  if (previousMode === mode) return Object.freeze({ status: 'unchanged', nodeId, mode })
  // Links that lead into the node do not block the switch; those that start at it do.
  const leaving = edges.filter(({ source }) => source === nodeId).map(({ id }) => id)
  if (leaving.length > 0) return refuse('outgoing-edges', leaving)
  const storedFrame = { ...node.position, width: node.style?.width, height: node.style?.height }
  // An activeFrame that is missing or unreadable is no refusal by itself: the stored position and
  // size are tried next.
  const sourceFrame = readFrame(activeFrame) ?? readFrame(storedFrame)
  if (!sourceFrame) return refuse('invalid-active-frame')
  // Captured with the source frame, so the side being left keeps the size it was shown at and not
  // an outdated stored one.
  const inactive = captureTextTableSurface({ data: node.data, frame: sourceFrame })
  const target = otherSide(node, mode)
  if (!inactive || !target) return refuse('invalid-mode-state')

  const { width, height } = target.frame
  // The two sides trade places: the target's data becomes live, and the record just captured
  // replaces the one it came from. Id and position come from the node, width and height from the
  // target side, and other style fields survive.
  const nextNode = {
    ...node,
    type: NODE_TYPES[mode],
    data: { ...target.data, autoFocus: false, textTableMode: { inactive } },
    style: { ...node.style, width, height },
  } as SwitchableNode
  // A source frame at 100, 50 of 320 by 200 and a target side of 640 by 400 give a targetFrame at
  // 100, 50 of 640 by 400.
  return Object.freeze({
    status: 'ready',
    nextNode,
    sourceFrame,
    targetFrame: { ...sourceFrame, width, height },
    receipt: Object.freeze({ nodeId, previousMode, nextMode: mode }),
  })
}
