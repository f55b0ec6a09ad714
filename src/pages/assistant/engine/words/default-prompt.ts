/*
 * Judges a generation prompt by the words it contains, and writes a standard prompt around a
 * subject. Both work from tables keyed by media kind. The standard texts name the aspects that the
 * check looks for and end with a 排除 sentence, so a change to one table should be held against the
 * other.
 */
import type { MediaKind } from '#shared/media/media-kinds.ts'
import { holdsAny } from './phrases.ts'

// What makes a generation prompt whole, and one to begin with.

/** What a prompt should speak of. */
const ASPECTS: Readonly<Record<MediaKind, readonly RegExp[]>> = {
  image: [
    /主体|人物|角色|主角|男|女|孩|动物|产品|建筑/,
    /外貌|穿着|服装|发型|表情|姿态|神情|动作/,
    /场景|背景|环境|室内|室外|街|山|海|森林|房间/,
    /构图|视角|景别|特写|近景|中景|远景|全景|俯|仰/,
    /光线|光影|灯光|逆光|自然光|阳光|月光|霓虹|阴影/,
    /风格|质感|色调|色彩|画风|写实|摄影|插画|水墨/,
  ],
  video: [
    /主体|人物|角色|主角|男|女|孩|动物|产品|车/,
    /动作|走|跑|转身|抬|挥|跳|飞|移动|变化/,
    /运镜|镜头|推进|拉远|跟随|摇|环绕|固定机位/,
    /场景|背景|环境|室内|室外|街|山|海|森林|房间/,
    /节奏|速度|时长|缓慢|快速|平稳/,
    /连续|一致|稳定|衔接|转场|光线|风格|色调/,
  ],
  audio: [
    /声源|声音|人声|乐器|钢琴|鼓|弦|雨声|风声|脚步|旁白/,
    /空间|混响|回响|远处|近处|环境|立体/,
    /情绪|氛围|紧张|温暖|忧伤|欢快|安静|宁静/,
    /节奏|速度|节拍|循环|渐强|渐弱|缓慢|快速/,
    /音色|质感|低频|高频|清晰|干净|失真/,
  ],
}
/**
 * Needs the g flag: match then returns every character, and the length of that list is the count.
 */
const CHINESE = /[\u3400-\u9fff]/g
const EXCLUDES = ['排除', '避免', '不要', '不出现', '去掉', '禁止', '不是', '无']

export type PromptProblem = '内容太短' | '结构不完整' | '缺少排除项'

/**
 * An empty list means that the prompt passes; several problems can be reported together.
 */
export function checkPromptQuality(kind: MediaKind, text: string): PromptProblem[] {
  const prompt = text.trim()
  const isAudio = kind === 'audio'
  // An aspect counts once, however many of its words occur. For video, "人物跑" covers subject and
  // movement, which makes 2 of the 4 required.
  const covered = ASPECTS[kind].filter((aspect) => aspect.test(prompt)).length
  const problems: PromptProblem[] = []
  // Latin letters add nothing, so a purely English prompt is too short at whatever length.
  if ((prompt.match(CHINESE)?.length ?? 0) < (isAudio ? 32 : 52)) problems.push('内容太短')
  if (covered < (isAudio ? 3 : 4)) problems.push('结构不完整')
  // Audio prompts may leave out exclusions.
  if (!isAudio && !holdsAny(prompt, EXCLUDES)) problems.push('缺少排除项')
  return problems
}

/**
 * The template adds the punctuation, so subject and exclusions come without a final full stop.
 */
interface DefaultPrompt {
  readonly subject: string
  readonly exclusions: string
  readonly write: (subject: string, exclusions: string) => string
}

const DEFAULTS: Readonly<Record<MediaKind, DefaultPrompt>> = {
  audio: {
    subject: '自然环境声',
    exclusions: '突兀人声、刺耳警报、爆音、杂乱噪声和明显失真',
    write: (subject, exclusions) =>
      `声源：${subject}，声音主体清晰可辨。空间：近处和远处层次分明，带自然环境回响，不拥挤。` +
      `情绪：整体氛围贴合${subject}，克制、稳定、有画面感。节奏：持续推进但不突兀，适合循环或接入视频片段。` +
      `音色：干净、有真实质感，低频和高频不过度刺激。排除：${exclusions}。`,
  },
  video: {
    subject: '一位自然放松的人物',
    exclusions: '画面跳变、畸形肢体、模糊拖影、文字水印、低清晰度和卡通质感',
    write: (subject, exclusions) =>
      `主体：${subject}。动作：围绕主体做清晰连续的动作变化，起始和结束状态明确。` +
      `运镜：镜头平稳推进或轻微跟随，主体始终可读，不突然跳切。场景：环境与${subject}一致，背景有层次但不抢主体。` +
      '节奏：画面节奏自然，动作速度适中，适合短片段生成。连续性：保持主体外观、场景方向和光线稳定。' +
      `排除：${exclusions}。`,
  },
  image: {
    subject: '一位自然放松的人物',
    exclusions: '油腻皮肤、过度磨皮、夸张表情、畸形手指、文字水印、低清晰度和过度性感化',
    write: (subject, exclusions) =>
      `主体：${subject}。外貌与气质：主体干净自然，表情和姿态克制，有真实人物或真实物体质感。` +
      '场景：使用自然光室内、城市窗边或简洁生活背景，环境服务主体。' +
      '构图：半身或近景构图，视角平稳，主体清晰居中，画面留有呼吸感。' +
      '光线：柔和自然光，面部或主体受光均匀，阴影不过重。风格质感：真实摄影质感，色调清爽，细节清晰。' +
      `排除：${exclusions}。`,
  },
}

/**
 * A blank subject takes the standard one. Exclusions replace the standard list as a whole and are
 * not added to it: [" 文字 ", ""] leaves just "文字".
 */
export function buildDefaultPrompt(kind: MediaKind, subject: string, exclusions: readonly string[] = []): string {
  const standard = DEFAULTS[kind]
  const excluded = exclusions.map((each) => each.trim()).filter(Boolean)
  return standard.write(subject.trim() || standard.subject, excluded.join('、') || standard.exclusions)
}
