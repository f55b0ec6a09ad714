// The facts of a turn come as a text with headings. When they are too long, each section keeps its beginning, and the
// least important ones go first.

const OPENING_TITLE = '上下文'
const TRUNCATED_MARKER = '\n……（中间部分已省略）……\n'
/** A section that would get less room than this says nothing. */
const SMALLEST_ROOM = 160
/** "## ", the line feed after the title, and one to spare. */
const HEADING_COST = 5
const GAP_COST = 2

interface Section {
  readonly title: string
  readonly body: string
}

interface Weight {
  readonly limit: number
  readonly priority: number
}

const CANVAS_INDEX = ['Vedore Z3 画布索引', 'V2 画布索引']
const REFERENCES = ['Vedore Z3 当前对话引用：', 'V2 当前对话引用：']
const WEIGHTS: readonly (readonly [titles: readonly string[], weight: Weight])[] = [
  [CANVAS_INDEX, { limit: 1000, priority: 84 }],
  [['节点诊断口径'], { limit: 700, priority: 92 }],
  [['用户本次输入'], { limit: 420, priority: 90 }],
  [['角色运行边界'], { limit: 1200, priority: 82 }],
  [['最近对话'], { limit: 420, priority: 76 }],
  [['我的助手长期记忆', '已确认记忆', '项目设定集'], { limit: 420, priority: 72 }],
  [['项目记忆', '工作流上下文', '轻量工作记忆'], { limit: 320, priority: 68 }],
]
const REFERRING: Weight = { limit: 2400, priority: 100 }
const USUAL: Weight = { limit: 260, priority: 50 }

const containsAny = (text: string, parts: readonly string[]) => parts.some((part) => text.includes(part))

function weigh({ body, title }: Section): Weight {
  const refers = REFERENCES.some((mark) => body.includes(mark) && !body.includes(`${mark}无。`))
  if (refers && containsAny(title, CANVAS_INDEX)) return REFERRING
  return WEIGHTS.find(([titles]) => containsAny(title, titles))?.[1] ?? USUAL
}

function sectionsOf(text: string): readonly Section[] {
  const sections: { title: string; lines: string[] }[] = [{ title: OPENING_TITLE, lines: [] }]
  for (const line of text.split('\n')) {
    const title = /^##\s+(.*\S)\s*$/.exec(line)?.[1]
    if (title) sections.push({ title, lines: [] })
    else sections.at(-1)!.lines.push(line)
  }
  return sections
    .map(({ lines, title }) => ({ title, body: lines.join('\n').trim() }))
    .filter(({ body }) => body !== '')
}

/** Keeps no half of a character. */
const headOf = (text: string, length: number) =>
  text
    .slice(0, length)
    .replace(/[\ud800-\udbff]$/, '')
    .trimEnd()
const tailOf = (text: string, length: number) =>
  text
    .slice(-length)
    .replace(/^[\udc00-\udfff]/, '')
    .trimStart()

/** For a text without sections: its beginning and its end. */
export function clipMiddle(text: string, limit: number): string {
  const available = Math.max(40, limit - TRUNCATED_MARKER.length)
  const head = Math.ceil(0.58 * available)
  return headOf(text, head) + TRUNCATED_MARKER + tailOf(text, Math.max(20, available - head))
}

/** Lengths are counted in UTF-16 units. */
export function clipCloudContextText(value: string, limit: number): string {
  const text = value.trim()
  if (!(limit > 0 && limit < Infinity) || text.length <= limit) return text
  const sections = sectionsOf(text)
  if (sections.length === 0) return clipMiddle(text, limit)
  const weighed = sections.map((section, index) => ({ ...section, ...weigh(section), index }))
  const kept = new Map<number, string>()
  let used = 0
  for (const { body, index, limit: most, title } of weighed.toSorted((a, b) => b.priority - a.priority)) {
    const headingCost = title.length + HEADING_COST
    const room = limit - used - headingCost - GAP_COST
    if (room < SMALLEST_ROOM) continue
    const clipped = headOf(body, Math.min(most, room))
    kept.set(index, `## ${title}\n${clipped}`)
    used += clipped.length + headingCost + GAP_COST
    if (used >= limit - SMALLEST_ROOM) break
  }
  return sections.flatMap((_, index) => kept.get(index) ?? []).join('\n\n')
}
