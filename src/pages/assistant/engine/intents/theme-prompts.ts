/*
 * Builds Chinese prompts for images, video and audio by setting a short theme into fixed, labelled
 * sentences. THEME_PROMPTS picks the builder by media kind. An image theme is cleaned, compared
 * with the templates in order and given to the first that fits, or else to the generic writer;
 * video and audio have one form each. The image writers use their argument as it comes, so
 * buildImageThemePrompt has to clean it first.
 */
import { cutText } from '#shared/canvas/draft/fields.ts'
import type { MediaKind } from '#shared/media/media-kinds.ts'
import { holdsAny } from '../words/phrases.ts'

// A bare theme such as "雨夜街头" becomes a whole prompt that can be run as it is.

const MAX_THEME = 500

/**
 * Whitespace is collapsed before the cut so that padding does not use up the limit, and edge
 * punctuation goes after it so that a cut ending on a comma leaves none behind. "  雨夜，  街头。"
 * becomes "雨夜， 街头".
 */
const cleanTheme = (theme: string): string =>
  cutText(theme.replace(/\s+/g, ' ').trim(), MAX_THEME).replace(/^[，,、。；;：:\s]+|[，,、。；;：:\s]+$/g, '')

interface ImageDraft {
  readonly subject: string
  readonly scene: string
  readonly composition: string
  readonly light: string
  readonly style: string
  readonly negative: string
}

/**
 * The full stop is added here, so a text should not bring its own: ['光线', '柔和侧光'] gives
 * "光线：柔和侧光。".
 */
const labelled = (lines: readonly (readonly [label: string, text: string])[]): string =>
  lines.map(([label, text]) => `${label}：${text}。`).join('')

/**
 * The order of the sentences is fixed here, whatever order a writer lists the fields in.
 */
const composeImagePrompt = ({ composition, light, negative, scene, style, subject }: ImageDraft): string =>
  labelled([
    ['主体', subject],
    ['场景', scene],
    ['构图', composition],
    ['光线', light],
    ['风格质感', style],
    ['排除', negative],
  ])

export const rainyCityImagePrompt = (theme: string): string =>
  composeImagePrompt({
    subject: `${theme}，画面中心是一片城市街区，湿润路面映出霓虹，整体低饱和冷色`,
    scene: '夜晚街道，两侧是亮着灯的橱窗，远处有车灯和细雨',
    composition: '竖幅电影海报构图，前景是反光路面，上方留出标题空间但不生成文字',
    light: '蓝灰色环境光，少量霓虹轮廓光',
    style: '写实电影摄影，带轻微胶片颗粒',
    negative: '文字水印、杂乱招牌、过曝霓虹、塑料感、卡通风格、廉价合成感',
  })

export const portraitImagePrompt = (theme: string): string =>
  composeImagePrompt({
    subject: `${theme}，神情安静克制，眼神里有故事，蓝色风衣的肩线清晰`,
    scene: '简洁且略微虚化的城市室内或窗边背景',
    composition: '半身肖像，人物略微偏离中心',
    light: '柔和侧光',
    style: '真实摄影的皮肤质感和色彩',
    negative: '过度磨皮、滤镜感、摆拍感、畸形手指、影楼廉价感、塑料皮肤、水印',
  })

export const abandonedStationImagePrompt = (theme: string): string =>
  composeImagePrompt({
    subject: `${theme}，空无一人的站台和伸进雾里的铁轨，孤独而静止`,
    scene: '陈旧站牌、斑驳墙面、废弃长椅、远处信号灯和潮湿地面',
    composition: '广角远景，铁轨引向纵深，没有人物或只有极小的剪影',
    light: '穿过薄雾的灰蓝色漫射光',
    style: '冷调低饱和的电影写实质感',
    negative: '人群、明亮广告、卡通废墟、过度锐化、廉价恐怖感、水印',
  })

export function genericImagePrompt(theme: string): string {
  // Empty pieces are dropped, and if none remain the theme itself is used. "海边, 日落" gives "海边" and
  // ["日落"], so the subject opens with "海边，日落".
  const [first = theme, ...others] = theme.split(/[，,、；;\s]+/).filter(Boolean)
  const subject =
    others.length > 0
      ? `${first}，${others.join('，')}，画面只保留和这些关键词直接相关的核心元素`
      : `${first}，画面只保留和这个画面目标直接相关的核心元素`
  return composeImagePrompt({
    subject,
    scene: '能承载情绪的真实空间，背景简洁而有层次',
    composition: '主体是视觉中心，前景、中景和背景清晰',
    light: '主光和环境光贴合情绪',
    style: '写实摄影质感，色调统一，像一条完成的提示词',
    negative: '文字水印、畸形肢体、过度磨皮、塑料感、杂乱背景、廉价合成感',
  })
}

/** A template fits when the theme holds a word of each of its groups. */
const IMAGE_TEMPLATES = [
  {
    groups: [['雨'], ['霓虹', '倒影', '城市', '都市', '街道', '海报'], ['冷色', '低饱和', '夜']],
    write: rainyCityImagePrompt,
  },
  {
    groups: [
      ['女主', '女性', '女孩', '少女'],
      ['半身', '肖像', '人像', '风衣', '侧光'],
    ],
    write: portraitImagePrompt,
  },
  {
    groups: [
      ['废弃', '荒废', '车站', '站台', '铁轨'],
      ['雾', '孤独', '远景'],
    ],
    write: abandonedStationImagePrompt,
  },
]

export function buildImageThemePrompt(theme: string): string {
  const text = cleanTheme(theme)
  // The first fit wins, so the order of the templates is their priority. "雨夜街道" meets the three
  // rain groups with 雨, 街道 and 夜, while "雨夜街头" has no word of the second group and goes to the
  // generic writer.
  const template = IMAGE_TEMPLATES.find(({ groups }) => groups.every((words) => holdsAny(text, words)))
  return (template?.write ?? genericImagePrompt)(text)
}

export const buildVideoThemePrompt = (theme: string): string =>
  labelled([
    ['主体', cleanTheme(theme)],
    ['动作', '有明确的起始状态、变化过程和结束状态，动作自然连贯'],
    ['运镜', '平稳推进或轻微跟随，方向一致，不突然跳切'],
    ['节奏', '克制，有电影感的停顿和层次变化'],
    ['场景', '环境完整，前景、中景和背景清晰'],
    ['连续性', '首尾画面的风格、光线和主体位置保持一致'],
    ['排除', '卡通感、剧烈抖动、主体变形、无关文字水印、廉价合成感'],
  ])

export const buildAudioThemePrompt = (theme: string): string =>
  labelled([
    ['声源', cleanTheme(theme)],
    ['空间', '远近层次清晰，有真实距离感和轻微的空间回响'],
    ['情绪', '克制统一，服务于故事'],
    ['节奏', '连续，响度变化平滑，没有突兀的中断'],
    ['音色', '干净、有细节但不夸张'],
    ['排除', '刺耳噪声、突兀人声、浑浊混响、廉价音效'],
  ])

/**
 * The Record type makes the compiler ask for a builder as soon as MediaKind gains a member.
 */
export const THEME_PROMPTS: Readonly<Record<MediaKind, (theme: string) => string>> = {
  image: buildImageThemePrompt,
  video: buildVideoThemePrompt,
  audio: buildAudioThemePrompt,
}
