/*
 * Chooses the sentences shown for authorizations, executions and tool items. An action intent, or
 * failing that the label of a tool request, is turned into an activity phrase, and the state of
 * the event or item decides which fixed words surround it. Stored text serves only as a key into
 * the tables here or is handed to the shared summary lookup. Where nothing is recognized, a
 * general sentence takes its place.
 */
import {
  ACTION_REFERENCE_SCHEMA,
  activityCopyForSummaryV2,
  CONFIRMATION_V2_SCHEMA,
} from '#shared/assistant/undo/canvas-action-references.ts'
import type { ActionIntent, ProviderCanvasToolReference } from '#shared/assistant/undo/types.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { AssistantRun, RunItem, RuntimeEvent } from '../../records/runs/types.ts'
import type { ProcessSegment } from './process-segments.ts'

// What a run does, told in fixed words. No argument of a tool, no result and no reasoning reaches them.

interface ActionCopy {
  /**
   * A bare phrase that is built into longer sentences, with words put before or after it; the
   * verified text is a full sentence and is shown as it stands.
   */
  readonly activity: string
  readonly verified: string
}

const GENERIC = '使用可用能力'

/** What is said once the result has been read back. */
const VERIFIED: Readonly<Record<string, string>> = Object.freeze({
  读取画布: '已核对画布读取结果',
  读取当前画布内容: '已核对画布读取结果',
  整理对话名称: '已核对对话名称',
  显示提示词: '已核对提示词显示结果',
  移动选中节点: '已核对节点移动结果',
  排列选中节点: '已核对节点排列结果',
  查找画布节点: '已核对画布节点查询结果',
  读取节点详情: '已核对节点详情',
  创建画布草稿: '已核对画布草稿创建结果',
  更新画布节点: '已核对节点更新结果',
  整理画布节点: '已核对节点布局结果',
  调整节点编组: '已核对节点编组结果',
  调整节点连接: '已核对节点连接结果',
  删除画布对象: '已核对画布删除结果',
  生成媒体内容: '已核对媒体生成结果',
  聚焦画布节点: '已发起节点定位',
})

/**
 * Keys must equal the stored summary to the character, punctuation included. Any other summary is
 * told as 基础节点.
 */
const CREATED: Readonly<Record<string, string>> = Object.freeze({
  '创建一个文本基础草稿节点。': '文本节点',
  '创建一个图片基础草稿节点。': '图片节点',
  '创建一个视频基础草稿节点。': '视频节点',
  '创建一个音频基础草稿节点。': '音频节点',
  '创建文本节点（草稿）': '文本节点',
  '创建图片节点（草稿）': '图片节点',
  '创建视频节点（草稿）': '视频节点',
  '创建音频节点（草稿）': '音频节点',
})

/**
 * A plain lookup would also find inherited names such as toString, and the key comes from stored
 * text.
 */
const own = (table: Readonly<Record<string, string>>, key: string): string | undefined =>
  Object.hasOwn(table, key) ? table[key] : undefined

function copyOfTool({ action, targetCount, summary }: ProviderCanvasToolReference): ActionCopy | undefined {
  if (action === 'move') return { activity: '移动选中节点', verified: VERIFIED['移动选中节点']! }
  if (action === 'arrange') {
    // The number is told only for whole counts from 2 to 6: 3 gives 排列 3 个选中节点, while 7 or 2.5
    // gives 排列选中节点.
    const isCounted = Number.isInteger(targetCount) && targetCount >= 2 && targetCount <= 6
    const activity = isCounted ? `排列 ${targetCount} 个选中节点` : '排列选中节点'
    return { activity, verified: VERIFIED['排列选中节点']! }
  }
  if (action !== 'create') return undefined
  const created = own(CREATED, summary) ?? '基础节点'
  return { activity: `创建${created}`, verified: `已核对${created}创建结果` }
}

/** A stored intent was read by its own cleaner. */
function actionCopyOf(intent: ActionIntent | undefined): ActionCopy | undefined {
  if (intent?.schema === 'assistant-provider-canvas-tool-reference-v1') return copyOfTool(intent)
  const isVersioned = intent?.schema === CONFIRMATION_V2_SCHEMA || intent?.schema === ACTION_REFERENCE_SCHEMA
  // A missing intent or one of another schema yields undefined, which sends the callers to their
  // general wording.
  return isVersioned ? activityCopyForSummaryV2(intent.summary) : undefined
}

export function assistantRuntimeAuthorizationCopyV1({
  kind,
  actionIntent,
}: Pick<RuntimeEvent, 'kind' | 'actionIntent'>): string {
  const activity = actionCopyOf(actionIntent)?.activity
  if (kind === 'authorization-recorded') return activity ? `已授权${activity}` : '已按低风险策略授权'
  if (kind === 'confirmation-approved') return activity ? `已确认${activity}` : '已获得执行确认'
  // Every kind other than the two above is worded as still waiting.
  return activity ? `等待确认${activity}` : '等待执行确认'
}

export type ExecutionState = 'running' | 'completed' | 'failed' | 'recovery-required'

export function assistantRuntimeExecutionCopyV1(
  { kind }: Pick<RuntimeEvent, 'kind'>,
  intent: ActionIntent | undefined,
  state: ExecutionState,
): string {
  const copy = actionCopyOf(intent)
  // Settled before the state is looked at: an added reference means verified, whatever state the
  // caller passes.
  if (kind === 'execution-reference-added') return copy?.verified ?? '画布结果已核验'
  const activity = copy?.activity
  if (state === 'recovery-required') return activity ? `${activity}结果需要核对` : '本轮操作结果需要核对'
  if (state === 'failed') return activity ? `${activity}未完成` : '画布执行未能核验'
  if (state === 'completed') return activity ? `${activity}已结束` : '画布执行已结束'
  return activity ? `正在${activity}` : '画布正在执行'
}

/** Where an item stands among the others of its run. */
export interface ItemPlace {
  readonly segment: ProcessSegment | undefined
  readonly items: readonly RunItem[]
  readonly itemSegments: ReadonlyMap<string, ProcessSegment>
  readonly runStatus: AssistantRun['status']
}

const AUTHORIZATIONS = ['authorization-recorded', 'confirmation-approved', 'confirmation-required'] as const

/**
 * Takes the newest authorization event of the segment. If its intent gives no copy, older ones are
 * not searched.
 */
const segmentCopy = (segment: ProcessSegment | undefined): ActionCopy | undefined =>
  actionCopyOf(segment?.events.findLast(({ event }) => isOneOf(event.kind, AUTHORIZATIONS))?.event.actionIntent)

/** Only names that the tools themselves publish. */
function publicLabel(request: RunItem | undefined): string | undefined {
  const label = (request?.content ?? '').trim()
  if (label === '读取画布') return '读取当前画布内容'
  // The table of verified sentences doubles as the list of permitted labels. Content outside it
  // comes back as undefined and so never reaches the page.
  return own(VERIFIED, label) ? label : undefined
}

function requestOf({ startedAt }: RunItem, { segment, items, itemSegments }: ItemPlace): RunItem | undefined {
  if (!segment) return undefined
  // The request belonging to an owner's item is the last one in the same segment that started no
  // later than the item. Segments are compared by identity, so the map and the place must hold the
  // same objects.
  return items.findLast(
    (item) =>
      item.source === 'provider-tool-request' &&
      itemSegments.get(item.itemId) === segment &&
      item.startedAt <= startedAt,
  )
}

const hasFailed = ({ completion }: RunItem): boolean => completion?.finishReason === 'failed'

export const assistantRuntimeToolRequestCopyV1 = (
  item: RunItem | undefined,
  segment: ProcessSegment | undefined,
): string => segmentCopy(segment)?.activity ?? publicLabel(item) ?? GENERIC

export function assistantRuntimeToolOwnerCopyV1(item: RunItem, place: ItemPlace): string {
  const activity = segmentCopy(place.segment)?.activity ?? publicLabel(requestOf(item, place))
  const isStarted = item.state === 'started'
  // The run's need for recovery only changes items that are still started; a finished one keeps
  // its own outcome.
  if (place.runStatus === 'recovery-required' && isStarted) {
    return activity ? `${activity}结果需要核对` : '本轮操作结果需要核对'
  }
  if (!activity) return isStarted ? '正在执行本轮操作' : hasFailed(item) ? '本轮操作未完成' : '本轮操作已完成'
  if (isStarted) return `正在${activity}`
  if (!hasFailed(item)) return `${activity}已完成`
  return activity === '显示提示词' ? '提示词框未保存，可重新发送本次要求' : `${activity}未完成`
}

export function assistantRuntimeCanvasOwnerCopyV1(item: RunItem, place: ItemPlace): string {
  const copy = segmentCopy(place.segment)
  // The segment is left out on purpose, as its copy has just been tried. What remains is the
  // request's public label or the generic phrase.
  const activity = copy?.activity ?? assistantRuntimeToolRequestCopyV1(requestOf(item, place), undefined)
  const isKnown = activity !== GENERIC
  // Unlike for a tool owner, this goes before the item's state, so even a completed check is told
  // as needing another look.
  if (place.runStatus === 'recovery-required') return isKnown ? `${activity}结果需要核对` : '本轮操作结果需要核对'
  if (item.state === 'started') return isKnown ? `正在核对${activity}结果` : '正在核对本轮操作结果'
  if (hasFailed(item)) return isKnown ? `${activity}结果未能核对` : '本轮操作结果未能核对'
  // The intent's own sentence comes first, then the table, then a built one. A request labeled
  // 读取画布 becomes 读取当前画布内容 and ends as 已核对画布读取结果.
  return isKnown ? (copy?.verified ?? own(VERIFIED, activity) ?? `已核对${activity}结果`) : '已核对本轮操作结果'
}
