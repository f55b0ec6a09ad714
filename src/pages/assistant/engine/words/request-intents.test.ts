/*
 * Runs every request detector on each sample message and compares the names of those that answer
 * yes with the expected list. A row therefore fails on an extra yes as well as on a missing one,
 * which guards against a new wording in one detector catching messages meant for another.
 */
import { expect, test } from 'vitest'
import {
  isCanvasChangeRequest,
  isDisconnectRequest,
  isDoNotGenerateRequest,
  isExplicitGenerationRequest,
  isGroupCategoryRequest,
  isPlanningRequest,
  isResourceFavoriteRequest,
  isResourceImportRequest,
  isResourceMetadataRequest,
  isTableWriteRequest,
  isTextTransferRequest,
} from './request-intents.ts'

/**
 * The keys are the words of the expected column. Their order matters: the names found are joined
 * in this order, so "hold change" would not match if change stood first.
 */
const DETECTORS = {
  generate: isExplicitGenerationRequest,
  hold: isDoNotGenerateRequest,
  plan: isPlanningRequest,
  import: isResourceImportRequest,
  table: isTableWriteRequest,
  cut: isDisconnectRequest,
  transfer: isTextTransferRequest,
  star: isResourceFavoriteRequest,
  details: isResourceMetadataRequest,
  group: isGroupCategoryRequest,
  change: isCanvasChangeRequest,
}

// An empty second value means that all detectors must say no. A refusal need not count as hold:
// "请不要生成图片1" expects nothing, whereas "先别生成，只建节点" refuses the run and still orders a node, hence
// "hold change".
test.each([
  // Orders to generate, plain and polite.
  ['生成', 'generate change'],
  ['生成图片1', 'generate change'],
  ['把图片1重新生成一下', 'generate change'],
  ['能不能帮我生成图片1？', 'generate change'],
  ['麻烦 开始 生成 视频2！', 'generate change'],
  ['分别生成三张图', ''],
  ['请分别生成三张特别安静的夜景', 'generate change'],
  ['生成失败了，请重新生成', 'generate change'],
  ['请生成中文海报，不要水印', 'generate change'],
  ['别忘了生成图片1，现在就开始', 'generate change'],
  // Refusals: none of them may cost points.
  ['请不要重新生成图片1', ''],
  ['请不要生成图片1', ''],
  ['请先别帮我生成视频', ''],
  ['现在不想生成图片', ''],
  ['请勿运行图片1', ''],
  ['无需重新生成，直接看看', ''],
  ['请停止生成图片1', ''],
  ['请取消视频2的生成', ''],
  ['先别生成，只建节点', 'hold change'],
  ['不要出图', 'hold'],
  ['先不要生成\n只建两个文字节点', 'hold change'],
  ['只新建图片节点草稿，先不要运行', 'hold change'],
  ['不生成图片', ''],
  // Questions and reports about a generation.
  ['图片1生成了吗？', ''],
  ['请问现在生成到哪一步了？', ''],
  ['请告诉我怎么生成视频', ''],
  ['图片1没有生成', ''],
  ['请把生成的图片放到画布', 'import change'],
  // Tables and confirmations.
  ['确认', 'table change'],
  ['好的确认吧', 'table change'],
  ['按上面', 'table change'],
  ['确认一下表格里的内容？', ''],
  ['做一张人物资产表', 'table change'],
  ['从表格1第三行创建资产组', 'table change'],
  // Everything else that changes the canvas.
  ['请阅读当前画布，先判断缺哪些素材，再规划工作流', 'plan'],
  ['把资源3导入画布', 'import change'],
  ['断开图片1和视频1的连线', 'cut change'],
  ['把文本1的内容复制到文本2', 'transfer change'],
  ['收藏资源2', 'star change'],
  ['给资源2加上标签夜景', 'details change'],
  ['把编组1分类为角色', 'group change'],
  ['把图片1往右移动40像素', 'change'],
  ['可以把图片1移到视频1旁边吗？', 'change'],
  ['请不要修改图片1', ''],
  ['别断开连线，也不要移动节点', ''],
  ['这张图是什么风格？', ''],
  ['你好', ''],
  [' \n ', ''],
])('%s', (message, expected) => {
  // The empty array vanishes in flatMap, so a detector that says no leaves no gap in the joined
  // names.
  const found = Object.entries(DETECTORS).flatMap(([name, detect]) => (detect(message) ? name : []))
  expect(found.join(' ')).toBe(expected)
})
