/*
 * Answers a node from the request alone, without any call to a service. The main function first
 * settles what text the node carries on from and builds a header; the director skill then turns
 * both into an outline, while other skills get fixed lines looked up by skill id. Nothing is kept
 * between calls, so the same request gives the same text.
 */
import { firstText, asList, asText, finiteOr, trimmedText } from '#shared/kit/values.ts'
import { nodeOf, type RuntimeRequest } from './runtime-request.ts'

// The fixed text with which a node answers that no cloud model runs.

const MAX_OUTLINE_SOURCE_LENGTH = 180

const VISUAL_ASSET_LINES = [
  '视觉资产：锁定人物、服装、场景、关键道具和可复用风格锚点。',
  '画面提示：主体清楚、背景不过度抢戏，角色脸、服装和道具需要跨镜头稳定。',
  '交给下游：输出关键帧提示词、参考图需求和需要优先返修的风险点。',
]

/**
 * A Map instead of a bare object, so that a skill id such as 'constructor' finds nothing rather
 * than an inherited member.
 */
const LINES_OF_SKILL = new Map(
  Object.entries({
    'writer-short-drama': [
      '文本结构：先确定主题、段落/场次和信息顺序，再按用途输出小说、剧本、脚本、文案或分镜表。',
      '内容重点：保留最关键的人物、事件、情绪变化和交付要求。',
      '交给下游：整理成图像或视频能直接理解的画面描述、动作、对白和提示词。',
    ],
    'writer-shot-list': [
      '镜头 1：建立场景和人物状态，先让观众知道任务和压力。',
      '镜头 2：给出关键动作或道具，推动冲突继续发展。',
      '镜头 3：保留反应镜头，让后续图像和视频节点有明确画面依据。',
      '交给下游：每个镜头需要主体、动作、景别、情绪和提示词基础。',
    ],
    'art-character-assets': VISUAL_ASSET_LINES,
    'art-keyframe': VISUAL_ASSET_LINES,
    'camera-image-to-video': [
      '视频方案：优先做短片段，每段只承载一个动作或一个情绪转折。',
      '运镜建议：轻微推进、稳定跟随，避免大幅旋转导致人物和道具漂移。',
      '交给下游：记录可用片段、缺口镜头、首尾帧稳定度和返修建议。',
    ],
    'video-assembly': [
      '剪辑结构：按剧情顺序组织片段，先保证信息清楚，再调整节奏和字幕。',
      '交付清单：成片结构、缺口镜头、待补字幕、音效点和导出规格。',
    ],
    'audio-voice-assets': [
      '声音资产：先锁定音色、语速、情绪范围和参考声音。',
      '配音规则：对白重音、停顿和情绪转折要能被下游视频或剪辑节点复用。',
      '交付清单：角色声音锚点、配音提示词、音效点和 BGM 氛围。',
    ],
    'review-continuity': [
      '审查结论：本轮可以继续推进，但需要重点检查人物一致性、道具连续性和交付规格。',
      '返修建议：把严重问题先退回对应上游节点，轻微问题进入下一轮优化清单。',
    ],
  }),
)

function buildDirectorScriptOutlineOutput(source: string, header: string): string {
  const compact = source.replace(/\s+/g, ' ').trim()
  // Length is judged after runs of whitespace shrink to one space. A compact text of 200
  // characters keeps its first 180, loses any trailing space and gains three dots.
  const subject =
    compact.length > MAX_OUTLINE_SOURCE_LENGTH ? `${compact.slice(0, MAX_OUTLINE_SOURCE_LENGTH).trimEnd()}...` : compact
  return [
    header,
    `创作主题：${subject}`,
    '开场：交代人物、处境和目标。',
    '发展：让阻力逐步升级，每场只推进一件事。',
    '收束：给出转折和结果，留下可以延续的线索。',
    '交给下游：文字节点写剧本和分镜，美术节点定角色与场景，视频和音频节点按镜头生产。',
  ].join('\n')
}

export function buildLocalNodeExecutionOutput(request: RuntimeRequest): string {
  const node = nodeOf(request)
  const incomingTitles = asList(request.incomingNodeTitles)
    .map((title) => asText(title))
    .join('、')
  // The first text that isn't empty wins, so titles of incoming nodes count just when the request
  // brings no source of its own.
  const source = trimmedText(request.source) || incomingTitles || asText(node.input) || '项目资料'
  const agentTitle = firstText(request.agentTitle, '节点')
  // The run index counts from 0 and the shown number from 1: index 2 reads #3, and an index that
  // isn't a finite number reads #1.
  const header = [
    `本地执行层 #${finiteOr(request.runIndex, 0) + 1}`,
    `${agentTitle} / ${firstText(request.skillTitle, '默认能力')}`,
    firstText(request.modelTitle, '本地执行层'),
  ].join(' · ')
  // This skill has no entry in the map. Without the early return it would get the generic two
  // lines below.
  if (node.skillId === 'director-production-plan') return buildDirectorScriptOutlineOutput(source, header)
  const lines = LINES_OF_SKILL.get(asText(node.skillId)) ?? [
    `${agentTitle}已通过本地执行层完成占位处理。`,
    '说明：这里已经隔离成执行入口，后续真实模型、授权、计费和云端服务都应该接在这一层，不写回客户端 UI。',
  ]
  return [header, `承接：${source}`, ...lines].join('\n')
}
