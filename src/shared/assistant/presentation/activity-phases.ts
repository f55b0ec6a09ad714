/**
 * Keeps the wording of a run's activities in one frozen table, keyed by phase name. Four calls to
 * inState turn pairs of title and summary into PhaseCopy records and stamp one state on each
 * group, and the groups are then spread into a single object. The names of that object become the
 * ActivityPhase type. The activity list checks incoming phases against the same names and looks up
 * their copy here, so the table is both dictionary and whitelist.
 */
export type ActivityState = 'running' | 'completed' | 'failed' | 'stopped'

export interface PhaseCopy {
  /**
   * Stays the same while a step moves on: 'writing' and 'written' both carry 写入文字, and only
   * summary and state differ.
   */
  readonly title: string
  /**
   * The sentence for this phase. A label can be appended to it, or for 'found' take its place,
   * when an activity is described.
   */
  readonly summary: string
  readonly state: ActivityState
}

type Rows = Readonly<Record<string, readonly [title: string, summary: string]>>

/**
 * The state is given once for a whole group, so a row cannot disagree with its neighbours:
 * writing: ['写入文字', '正在写入文字'] under 'running' becomes { title: '写入文字', summary: '正在写入文字', state:
 * 'running' }. Phase names must differ across groups as well, because a later spread replaces an
 * earlier entry of the same name together with its state.
 */
function inState<const Table extends Rows>(state: ActivityState, rows: Table) {
  const entries = Object.entries(rows).map(([phase, [title, summary]]) => [phase, { title, summary, state }] as const)
  // Object.fromEntries knows its keys only as strings. The cast brings the literal names back, and
  // without it ActivityPhase would widen beyond the names in the table.
  return Object.fromEntries(entries) as unknown as { readonly [Phase in keyof Table]: PhaseCopy }
}

/** What a run does, in the words of its activity list. */
export const ACTIVITY_PHASES = Object.freeze({
  ...inState('running', {
    model: ['思考', '正在分析任务'],
    'context-preparing': ['整理上下文', '正在整理较长的对话'],
    working: ['执行操作', '正在执行操作'],
    finding: ['查找画布', '正在查找画布内容'],
    'checking-configuration': ['核对配置', '正在核对生成配置'],
    'waiting-confirmation': ['等待确认', '等待你的确认'],
    'reading-node': ['读取节点', '正在读取节点内容'],
    'reading-prompt': ['读取提示词', '正在读取提示词'],
    'reading-media-source': ['读取素材', '正在读取素材来源'],
    'media-preparing': ['准备素材', '正在准备素材'],
    'media-uploading': ['上传素材', '正在上传素材'],
    'media-submitting': ['提交素材', '正在把素材交给模型'],
    'media-reading': ['查看素材', '模型正在查看素材'],
    'extracting-frames': ['截取画面', '正在截取视频画面'],
    writing: ['写入文字', '正在写入文字'],
    replacing: ['替换文字', '正在替换文字'],
    'writing-prompt': ['写入提示词', '正在写入提示词'],
    arranging: ['整理布局', '正在整理节点位置'],
    creating: ['创建节点', '正在创建节点'],
    'changing-settings': ['调整参数', '正在调整节点参数'],
    'switching-text': ['切换为文本', '正在把表格切换为文本'],
    'switching-table': ['切换为表格', '正在把文本切换为表格'],
    'editing-table': ['编辑表格', '正在编辑表格'],
    'adding-rows': ['添加行', '正在添加表格行'],
    'adding-columns': ['添加列', '正在添加表格列'],
    'editing-cells': ['修改单元格', '正在修改单元格'],
    'renaming-columns': ['重命名列', '正在重命名表格列'],
    'removing-rows': ['删除行', '正在删除表格行'],
    'removing-columns': ['删除列', '正在删除表格列'],
    'replacing-table': ['替换表格', '正在替换表格内容'],
    grouping: ['调整编组', '正在调整节点编组'],
    connecting: ['连接节点', '正在连接节点'],
    disconnecting: ['断开连接', '正在断开节点连接'],
    'deleting-graph': ['删除画布对象', '正在删除画布对象'],
    submitting: ['提交生成', '正在提交生成'],
    generating: ['生成素材', '正在生成素材'],
    transcribing: ['转写音频', '正在转写音频'],
    saving: ['保存结果', '正在保存生成结果'],
    'input-media-preparing': ['准备附件', '正在准备消息里的素材'],
  }),
  ...inState('completed', {
    'model-completed': ['思考', '本段分析已结束'],
    'context-prepared': ['整理上下文', '已整理较长的对话'],
    found: ['查找画布', '已找到画布内容'],
    'checked-configuration': ['核对配置', '已核对生成配置'],
    'read-node': ['读取节点', '已读取节点内容'],
    'extracted-frames': ['截取画面', '已截取视频画面'],
    written: ['写入文字', '已写入文字'],
    replaced: ['替换文字', '已替换文字'],
    'written-prompt': ['写入提示词', '已写入提示词'],
    arranged: ['整理布局', '已整理节点位置'],
    created: ['创建节点', '已创建节点'],
    'changed-settings': ['调整参数', '已调整节点参数'],
    'edited-table': ['编辑表格', '已编辑表格'],
    grouped: ['调整编组', '已调整节点编组'],
    connected: ['连接节点', '已连接节点'],
    disconnected: ['断开连接', '已断开节点连接'],
    'deleted-graph': ['删除画布对象', '已删除画布对象'],
    generated: ['生成素材', '已生成素材'],
    transcribed: ['转写音频', '已转写音频'],
    'tool-completed': ['执行操作', '已完成操作'],
    'media-read': ['查看素材', '模型已查看素材'],
    'added-rows': ['添加行', '已添加表格行'],
    'added-columns': ['添加列', '已添加表格列'],
    'edited-cells': ['修改单元格', '已修改单元格'],
    'renamed-columns': ['重命名列', '已重命名表格列'],
    'removed-rows': ['删除行', '已删除表格行'],
    'removed-columns': ['删除列', '已删除表格列'],
    'replaced-table': ['替换表格', '已替换表格内容'],
    'input-media-ready': ['准备附件', '消息里的素材已准备好'],
  }),
  ...inState('failed', {
    'context-failed': ['整理上下文', '没能整理较长的对话'],
    'tool-rejected': ['操作未执行', '没有执行'],
    'tool-unconfirmed': ['结果待核对', '操作的结果待核对'],
    'media-unconfirmed': ['查看素材', '素材的处理结果待核对'],
    'input-media-source-limit': ['准备附件', '消息里的素材超过了模型的上限'],
    'input-media-source-timeout': ['准备附件', '读取消息里的素材超时'],
    'input-media-source-changed': ['准备附件', '消息里的素材已经变化'],
    'input-media-source-unavailable': ['准备附件', '消息里的素材已无法读取'],
  }),
  ...inState('stopped', {
    'context-stopped': ['整理上下文', '已停止整理对话'],
    'model-stopped': ['思考', '本段分析已停止'],
    'tool-stopped': ['操作已停止', '已停止'],
    'media-stopped': ['查看素材', '已停止处理素材'],
    'input-media-stopped': ['准备附件', '已停止准备素材'],
  }),
} satisfies Readonly<Record<string, PhaseCopy>>)

/**
 * Derived from the table, so a new row is accepted in activity lists at once, and a list that
 * still uses a removed phase is refused.
 */
export type ActivityPhase = keyof typeof ACTIVITY_PHASES
