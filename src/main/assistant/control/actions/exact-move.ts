import { isPlainObject, orNull } from '#shared/kit/records.ts'
import { isCount } from '#shared/assistant/undo/contract-rules.ts'
import { actionId } from './action-context.ts'

// The one request that needs no model: "move the selected node 40 px to the right".

const EXACT_MOVE = /[向往]右.{0,12}(?:移动|挪动)|(?:移动|挪动).{0,12}[向往]右/
const FORTY_PIXELS = /(?<!\d)40\s*(?:像素|px)(?!\d)/i
const MULTI_STEP = /先|然后|再|接着|随后|最后|并且|同时|以及|删除|生成|运行|连接|复制|新建/
/** A refusal or a question speaks of the move without asking for it. */
const NOT_ASKED = /不要|别|不用|勿|[?？]/

export interface MoveTarget {
  readonly nodeId: string
  readonly sceneRevision: number
}

function selectedTarget(summary: unknown): MoveTarget | null {
  if (!isPlainObject(summary)) return null
  const { schema, selectedNodeCount, selectedNodeRefs: refs, sceneRevision } = summary
  const isOne = schema === 'assistant-safe-canvas-summary-v1' && selectedNodeCount === 1 && isCount(sceneRevision)
  if (!isOne || !Array.isArray(refs) || Reflect.ownKeys(refs).length !== 2 || !('0' in refs)) return null
  return orNull(() => ({ nodeId: actionId(refs[0], 'selected node'), sceneRevision }))
}

/** Null when the request asks for anything else. */
export function isExactMove(
  body: string,
  attachmentRefs: readonly string[],
  safeCanvasSummary: unknown,
): MoveTarget | null {
  const asksForMove = EXACT_MOVE.test(body) && FORTY_PIXELS.test(body)
  if (attachmentRefs.length > 0 || !asksForMove || MULTI_STEP.test(body) || NOT_ASKED.test(body)) return null
  return selectedTarget(safeCanvasSummary)
}
