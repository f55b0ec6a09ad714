/*
 * Picks a recipe for the user's last message by regular expressions and holds nearly all of the
 * recipes. `requestOf` splits the message into text, titles and body, `recipeFor` takes the first
 * pattern that fits, and the chosen generator yields rounds of canvas calls and returns the
 * closing words. As a recipe is replayed from its start at each turn, it must depend on nothing
 * but the messages and the tool answers: a round that changed between replays would receive the
 * answers to another question. `Stuck` ends a recipe from any depth, with its message as the
 * answer.
 */
import { asList, asRecord, asText, type UnknownRecord } from '#shared/kit/values.ts'
import type { TurnMessage, UserMessage } from '#shared/assistant/model/wire-records.ts'
import type { JsonObject } from '#shared/kit/canonical-json.ts'
import { ask, type Call, type Recipe, type Step, Stuck, type ToolAnswer } from './recipe.ts'
import { makeStoryboard } from './storyboard.ts'

// What the rehearsal model understands, by plain rules.

export interface Request {
  readonly text: string
  /** Titles in quotation marks, then those of what is attached. */
  readonly titles: readonly string[]
  /** What stands behind the first colon. */
  readonly body: string
  /** All that went before. */
  readonly earlier: readonly TurnMessage[]
}

interface Understood {
  readonly pattern: RegExp
  readonly example: string
  readonly recipe: (request: Request) => Recipe
}

type Asking<Found> = Generator<Step, Found, readonly ToolAnswer[]>

interface FoundNode extends UnknownRecord {
  readonly nodeRef: string
  readonly title: string
}

const MAX_GENERATIONS = 8
const MAX_FOUND = 32
/**
 * Any opening mark pairs with any closing one. At least one character must stand between them, so
 * an empty quotation yields no title.
 */
const QUOTED = /[「“"『《]([^」”"』》]+)[」”"』》]/g
/**
 * Each form captures its title in a group of its own, and `requestOf` drops the group that stayed
 * empty. Without a `g` flag, `test` and `exec` carry no position from one part to the next.
 */
const ATTACHED = /^(?:用户提供的(?:图片|视频|音频)：(.+)|用户指定的文字节点定位：\{.*?"title":"(.*?)"\})/

/** As the canvas shows it: an imported file without a name of its own by its file name. */
const nameOf = ({ kind, summary, title }: UnknownRecord): string =>
  (kind === 'material' && asText(summary)) || asText(title)

const isCalled = (name: string | undefined) => (node: UnknownRecord) => node.title === name || nameOf(node) === name

/** The node with that name; without one the selected node, or the only one. Imported files count as media. */
function* find(title: string | undefined, kind: string, word: string): Asking<FoundNode> {
  // Only a text search is narrowed by kind. An imported picture or video has the kind `material`,
  // so for those the search stays open and `kinds` sorts the results afterwards.
  const [kinds, filter] = kind === 'text' ? [[kind], { kind }] : [[kind, 'material'], { limit: MAX_FOUND }]
  const search = { ...filter, ...(title && { query: title }) }
  const [found] = yield* ask(`先查看画布上的${word}。`, ['canvas_find_nodes', search])
  const nodes = (asList(found!.nodes) as readonly FoundNode[]).filter((node) => kinds.includes(asText(node.kind)))
  // Several nodes may bear the name, and the first one found wins. A title that no node bears
  // exactly still falls through to the selected node, then to a sole candidate.
  const named = nodes.filter(isCalled(title))
  const node =
    named[0] ?? nodes.find(({ selected }) => selected === true) ?? (nodes.length === 1 ? nodes[0] : undefined)
  if (!node)
    throw new Stuck(title ? `画布上没有找到「${title}」这个${word}。` : `请用引号写出${word}的名称，例如「${word}1」。`)
  return node
}

function bodyOr({ body }: Request, example: string): string {
  if (!body) throw new Stuck(`请在冒号后面写出内容，例如：${example}`)
  return body
}

const refOf = (created: UnknownRecord | undefined): string => asText(created?.nodeRef)

function* describe(): Recipe {
  const [overview, found] = yield* ask(
    '先查看画布上有什么。',
    ['canvas_read_graph', { kind: 'overview' }],
    ['canvas_find_nodes', { limit: MAX_FOUND }],
  )
  const { nodeCount, edgeCount } = overview as Readonly<Record<string, number>>
  if (!nodeCount) return '画布上还没有节点。'
  const names = asList(found!.nodes).map((node) => `「${nameOf(asRecord(node))}」`)
  // With 40 nodes on the canvas and 32 found, the list of names ends in 等.
  const more = names.length < nodeCount ? '等' : ''
  return `画布上有 ${nodeCount} 个节点和 ${edgeCount} 条连接：${names.join('、')}${more}。`
}

function* writeText(request: Request): Recipe {
  const content = bodyOr(request, '写一段文字：雪山下有一片湖。').slice(0, 4_096)
  yield* ask('先准备一个文字节点。', ['canvas_create_draft', { kind: 'text', content }])
  return '文字已经写在画布上。'
}

/** Tells how many were made: the user may decline some, and others may fail. */
function* generate(thought: string, calls: readonly Call[]): Asking<string> {
  // Yields directly and not through `ask`, which would throw at the first refusal and lose the
  // count. Preparing calls must stand before the generations, because only the tail is judged: of
  // settings, prompt and two generations, the last two answers count. At least one generation is
  // needed, as `slice(-0)` would keep all answers.
  const answers = (yield { thought, calls }).slice(-calls.filter(([tool]) => tool === 'canvas_generate').length)
  const made = answers.filter(({ value }) => value.state === 'generated').length
  if (made === answers.length) return `已生成 ${made} 个素材，并保存在画布上。`
  // Exists because fewer were made than asked for. The first failure speaks for all the others.
  const reason = answers.find(({ value }) => value.state !== 'generated')!
  // The last sentence of a refusal by the user is meant for the model.
  const told = reason.text.startsWith('用户没有同意') ? '你没有同意生成。' : reason.text
  // A stated reason comes first. An answer with a state but no reason gets the general sentence,
  // and one in words, whose value is empty, is quoted through `told`.
  const why = asText(reason.value.reason) || (reason.value.state ? '生成没有成功。' : told)
  return made === 0 ? `没有生成素材：${why}` : `生成了 ${made} 个素材，其余没有完成：${why}`
}

function* generateDrafts(): Recipe {
  const [found] = yield* ask('先查看还没有生成的图片。', ['canvas_find_nodes', { kind: 'image', limit: 32 }])
  const drafts = asList(found!.nodes)
    .map(asRecord)
    .filter(({ status }) => status === '未运行')
  if (drafts.length === 0) return '画布上没有等待生成的图片草稿。'
  const calls = drafts
    .slice(0, MAX_GENERATIONS)
    .map(({ nodeRef }): Call => ['canvas_generate', { nodeRef: asText(nodeRef) }])
  const told = yield* generate('接着生成这些图片。', calls)
  // With 11 drafts found, 8 are asked for and 3 are reported as left, whether or not the user
  // agreed to the 8.
  const left = drafts.length - calls.length
  return left > 0 ? `${told}一次最多生成 ${MAX_GENERATIONS} 个，还有 ${left} 个草稿。` : told
}

function* makeVideo({ titles, body }: Request): Recipe {
  const source = yield* find(titles[0], 'image', '图片')
  const { nodeRef: sourceRef } = source
  const content = body || `让「${nameOf(source)}」动起来，镜头缓慢推进。`
  const [video] = yield* ask('先准备一个视频节点。', ['canvas_create_draft', { kind: 'video', content }])
  // The draft's reference is known only from the answer, so connecting needs a round of its own.
  // Generating waits for both, or the video would be made without its picture.
  const targetRef = refOf(video)
  yield* ask('把图片安排为视频的参考。', ['canvas_connect', { operation: 'connect', sourceRef, targetRef }])
  return yield* generate('接着生成视频。', [['canvas_generate', { nodeRef: targetRef }]])
}

function* takeLastFrame({ titles }: Request): Recipe {
  const { nodeRef } = yield* find(titles[0], 'video', '视频')
  yield* ask('接着准备视频的最后一帧。', ['canvas_extract_frames', { nodeRef, mode: 'last' }])
  return '最后一帧已经作为图片放在视频旁边。'
}

function* speak({ titles, body }: Request): Recipe {
  let words = body
  // 朗读：湖面很静。 brings its own words and needs no node. 朗读「文本1」 has no colon, so its body is empty
  // and the text of that node is read.
  if (!words) {
    const node = yield* find(titles[0], 'text', '文字')
    words = asText(asRecord(asRecord(node.detail).content).text)
  }
  const draft = { kind: 'audio', purpose: 'speech', content: words.slice(0, 2_000) }
  const [audio] = yield* ask('先准备一个朗读用的音频节点。', ['canvas_create_draft', draft])
  return yield* generate('接着生成朗读。', [['canvas_generate', { nodeRef: refOf(audio) }]])
}

function* append(request: Request): Recipe {
  // Checked before the search, so that a request without content ends before any tool is called.
  const text = bodyOr(request, '在「文本1」后面追加：湖面很静。')
  const { nodeRef } = yield* find(request.titles[0], 'text', '文字')
  yield* ask('接着修改文字。', ['canvas_append_text', { nodeRef, text }])
  return '文字已经追加。'
}

function* replace({ titles }: Request): Recipe {
  // Titles keep the order of the sentence: 把「文本1」里的“海”换成“湖” gives the node, the old words and the
  // new ones.
  const [title, findText, replacementText] = titles
  if (!findText || replacementText === undefined)
    throw new Stuck('请写明原文和新的文字，例如：把「文本1」里的“海”换成“湖”')
  const { nodeRef } = yield* find(title, 'text', '文字')
  const [changed] = yield* ask('接着修改文字。', ['canvas_replace_text', { nodeRef, findText, replacementText }])
  // Words that are not found come back as a state of a successful call, which `ask` lets through.
  return changed!.state === 'not-found' ? `「${title}」里没有“${findText}”。` : '文字已经替换。'
}

function* findAll(titles: readonly string[]): Asking<readonly string[]> {
  if (titles.length === 0) throw new Stuck('请用引号写出节点的名称，例如「文本1」。')
  // One search for each title in a single round, so that answers and titles share an index.
  const calls = titles.map((query): Call => ['canvas_find_nodes', { query }])
  const answers = yield* ask('先查看要处理的节点。', ...calls)
  return answers.map(({ nodes }, index) => {
    // Only an exact name counts, without the fallbacks of `find`: `remove` must not delete a node
    // that the user did not name.
    const node = asList(nodes).map(asRecord).find(isCalled(titles[index]))
    if (!node) throw new Stuck(`画布上没有找到「${titles[index]}」。`)
    return refOf(node)
  })
}

function* group({ titles }: Request): Recipe {
  const nodeRefs = yield* findAll(titles)
  if (nodeRefs.length < 2) return '编组至少需要两个节点。'
  yield* ask('接着把它们安排在一组。', ['canvas_group', { operation: 'create', nodeRefs }])
  return '已经编为一组。'
}

/** Only what the message names. */
function* remove({ titles }: Request): Recipe {
  const nodeRefs = yield* findAll(titles)
  yield* ask('先确认目标，再处理。', ['canvas_delete', { nodeRefs }])
  return `已删除${titles.map((title) => `「${title}」`).join('、')}，可以撤销。`
}

/**
 * Of the parameters on the card only these are passed on to the node's settings.
 */
const PARAMETERS = ['aspectRatio', 'generateAudio'] as const

/** The generations that were asked for and have no end, but for the edited one. */
function openGenerations(messages: readonly TurnMessage[], edited: string): readonly Call[] {
  // A call counts as ended only when its answer reports one of these two states. One that was
  // declined in words stays open and is asked for again. The pattern expects JSON without spaces
  // after the colon.
  const answered = new Set(
    messages.flatMap((message) =>
      message.role === 'tool' && /"state":"(?:generated|failed)"/.test(message.resultText) ? [message.toolCallId] : [],
    ),
  )
  const refs = messages
    .flatMap((message) => (message.role === 'assistant' ? message.toolCalls : []))
    .filter(({ id, name }) => name === 'canvas_generate' && !answered.has(id))
    .map(({ argumentsText }) => refOf(asRecord(JSON.parse(argumentsText))))
  // A node that was asked for twice is listed once. The edited one is left out because the callers
  // put it first themselves.
  return [...new Set(refs)].filter((ref) => ref !== edited).map((nodeRef) => ['canvas_generate', { nodeRef }])
}

/** The user changed a generation on its card: his words count as they stand. */
function* applyChoice({ text, earlier }: Request): Recipe {
  // The pattern in `EDITS` has already found such a reference, so the match cannot be null.
  const nodeRef = /目标引用：(node-[0-9a-f]{64})/.exec(text)![1]!
  // The choice is the JSON that begins at the last line opening with a brace and runs to the end
  // of the text.
  const { prompt, parameters } = JSON.parse(text.slice(text.lastIndexOf('\n{') + 1)) as UnknownRecord
  const given = asRecord(parameters)
  const names = /^所选各项在设置中的名称：(.+)$/m.exec(text)?.[1]
  // The parameters are spread last, so they win over a named setting with the same key.
  const configuration = {
    ...asRecord(names && JSON.parse(names)),
    ...Object.fromEntries(PARAMETERS.filter((key) => given[key] !== undefined).map((key) => [key, given[key]])),
  } as JsonObject
  // Without any setting the call is left out altogether.
  const settings: readonly Call[] =
    Object.keys(configuration).length > 0 ? [['canvas_set_node_settings', { nodeRef, configuration }]] : []
  const write: Call = ['canvas_write_prompt', { nodeRef, prompt: asText(prompt) }]
  const again = [['canvas_generate', { nodeRef }] as const, ...openGenerations(earlier, nodeRef)]
  return yield* generate('先按新的内容修改，再重新准备生成。', [...settings, write, ...again])
}

function* applySupplement({ text, earlier }: Request): Recipe {
  // The greedy group runs to the last line break, so the closing line of the message does not
  // count as part of the supplement.
  const [, nodeRef, added] = /（(node-[0-9a-f]{64})），用户补充：\n([\s\S]*)\n/.exec(text)!
  const [node] = yield* ask('先读取现在的内容。', ['canvas_read_node', { nodeRef: nodeRef! }])
  // A node without a prompt of its own lends its text instead.
  const { text: written, prompt = written } = asRecord(node!.content)
  // 雪山 with the supplement 加一片湖 becomes 雪山，加一片湖. An empty part is dropped first, so no stray comma
  // remains.
  const write: Call = [
    'canvas_write_prompt',
    { nodeRef: nodeRef!, prompt: [asText(prompt), added].filter(Boolean).join('，') },
  ]
  const again = [['canvas_generate', { nodeRef: nodeRef! }] as const, ...openGenerations(earlier, nodeRef!)]
  return yield* generate('按补充修改，再重新准备生成。', [write, ...again])
}

const EDITS: readonly Omit<Understood, 'example'>[] = [
  { pattern: /目标引用：node-[0-9a-f]{64}[\s\S]*\n\{/, recipe: applyChoice },
  { pattern: /（node-[0-9a-f]{64}），用户补充：\n/, recipe: applySupplement },
]

/**
 * The order is the precedence, with special requests above general ones. 截取「视频1」的最后一帧 also
 * contains 视频 and would become a new video if `makeVideo` stood higher; likewise 接着写 must be tried
 * before 写.
 */
const UNDERSTOOD: readonly Understood[] = [
  { pattern: /分镜/, example: '把剧本做成分镜：清晨的湖边。一只白鹭飞起。', recipe: makeStoryboard },
  { pattern: /(?:最后一帧|尾帧)/, example: '截取「视频1」的最后一帧', recipe: takeLastFrame },
  { pattern: /(?:追加|接着写)/, example: '在「文本1」后面追加：湖面很静。', recipe: append },
  { pattern: /(?:换成|替换|改成)/, example: '把「文本1」里的“海”换成“湖”', recipe: replace },
  { pattern: /(?:编组|编成一组|编为一组)/, example: '把「文本1」和「图片1」编组', recipe: group },
  { pattern: /(?:删除|删掉)/, example: '删除「文本1」', recipe: remove },
  { pattern: /(?:朗读|读出来|配音)/, example: '朗读：湖面很静。', recipe: speak },
  { pattern: /视频/, example: '用「图片1」做视频：镜头缓慢推进', recipe: makeVideo },
  { pattern: /生成/, example: '生成这些草稿', recipe: generateDrafts },
  { pattern: /写/, example: '写一段文字：雪山下有一片湖。', recipe: writeText },
  { pattern: /画布/, example: '画布上有什么', recipe: describe },
]

export const ABILITIES = ['我能听懂这些请求：', ...UNDERSTOOD.map(({ example }) => `- ${example}`).toReversed()].join(
  '\n',
)

export function requestOf(messages: readonly TurnMessage[]): Request {
  // Without any user message the text stays empty, no pattern fits, and the driver answers with
  // `ABILITIES`.
  const index = messages.findLastIndex(({ role }) => role === 'user')
  const parts = ((messages[index] as UserMessage | undefined)?.content ?? []).flatMap((part) =>
    part.type === 'text' ? [part.text] : [],
  )
  const attached = parts.flatMap((part) => ATTACHED.exec(part)?.slice(1).filter(Boolean) ?? [])
  const text = parts.filter((part) => !ATTACHED.test(part)).join('\n')
  const [head = '', ...rest] = text.split(/[：:]/)
  // Behind a colon stands content, whose quotations are no node names: 在「文本1」后面追加：他说“好”。 yields
  // 文本1 alone.
  const quoted = [...(rest.length > 0 ? head : text).matchAll(QUOTED)].map(([, title]) => title!)
  // The body is cut from the text and not taken from `rest`, so later colons survive: 写：时间：清晨
  // gives 时间：清晨.
  return {
    text,
    titles: [...quoted, ...attached],
    body: text.slice(head.length + 1).trim(),
    earlier: messages.slice(0, index),
  }
}

/** Undefined for anything else. */
export function recipeFor(request: Request): Recipe | undefined {
  // Only the words before the first colon choose a recipe, so dictated content that mentions 删除
  // deletes nothing.
  const command = request.text.split(/[：:]/)[0]!
  // Edits are tried first and on the whole text, because their marks stand around and behind a
  // colon.
  const edit = EDITS.find(({ pattern }) => pattern.test(request.text))
  const found = edit ?? UNDERSTOOD.find(({ pattern }) => pattern.test(command))
  return found?.recipe(request)
}
