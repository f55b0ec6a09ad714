/*
 * Checks the helpers that tell which prompt a message or a reply contains, in which language it is
 * wanted, and how it ends up in a canvas action. The early tests feed single sentences to one
 * helper at a time; the last one runs applyReusablePrompt with all its sources at once.
 */
import { expect, test } from 'vitest'
import type { AssistantCanvasAction } from '#shared/canvas/assistant/types.ts'
import { buildDefaultPrompt, checkPromptQuality } from './default-prompt.ts'
import { looksLikeEnglishPrompt, wantsEnglishPrompt } from './prompt-language.ts'
import { cleanPromptSubject, extractPromptSubject, stripContentLeadIn } from './prompt-subject.ts'
import {
  applyReusablePrompt,
  asksToReplaceReference,
  extractReusablePrompt,
  refersToEarlierPrompt,
} from './reusable-prompt.ts'

const ENGLISH = 'a woman standing under neon light in the rain, cinematic wide shot with soft background'
const PROMPT = '主体：雨夜街头的年轻女子，撑一把透明伞。场景：霓虹灯下的老街。光线：冷色逆光。排除：文字水印。'

test('English prompts', () => {
  expect(looksLikeEnglishPrompt(ENGLISH)).toBe(true)
  // Sixty letters in a link, with a file path behind them, do not make an English prompt.
  expect(looksLikeEnglishPrompt(`https://example.org/${'a'.repeat(60)} C:\\films\\one`)).toBe(false)
  const foreign = 'lorem ipsum dolor amet consectetur elit sed eiusmod tempor incididunt'
  expect(looksLikeEnglishPrompt(`${foreign}${'雨'.repeat(20)}`)).toBe(false)
  // English is wanted when the message asks for it or itself holds an English prompt, quoted or
  // bare. The word 英文 alone is no request.
  const wanted = ['用英文写一版', '给我一条英文', 'English prompt please', `把“${ENGLISH}”写进去`, ENGLISH]
  const refused = ['不要再写英文提示词', '别用英文', '写一段中文', `don't`, '英文']
  expect([...wanted, ...refused].map(wantsEnglishPrompt)).toEqual([
    ...wanted.map(() => true),
    ...refused.map(() => false),
  ])
})

test.each([
  ['提示词：雨夜', '雨夜'],
  ['里面写 雨夜', '雨夜'],
  ['内容里填上：号：雨夜', '雨夜'],
])('%s leads to %s', (text, content) => expect(stripContentLeadIn(text)).toBe(content))

test.each([
  ['帮我生成一张雨夜街道的图片，不要行人', '雨夜街道'],
  ['请来一张 海边日落 图，你来定', '海边日落'],
  ['先整理画布，然后，做一个穿红裙的舞者海报并直接生成', '穿红裙的舞者'],
  ['你好', '一只猫'],
])('%s is about %s', (message, subject) => {
  // "你好" holds no request verb, so the last row gets its subject from the fallback: 新建, 一个, the
  // media word and 的 are stripped, and "一只猫" remains.
  expect(extractPromptSubject('image', message, '新建一个一只猫的图片节点')).toBe(subject)
})

test('a prompt is measured, and a whole one written', () => {
  expect(checkPromptQuality('image', '主体是一位女子，场景在老街，冷色光线，写实风格')).toEqual([
    '内容太短',
    '缺少排除项',
  ])
  // Default prompts must pass the quality check themselves, also with an empty subject or with
  // exclusions of the caller's own.
  expect(checkPromptQuality('image', buildDefaultPrompt('image', '雨夜街道'))).toEqual([])
  expect(checkPromptQuality('video', buildDefaultPrompt('video', ''))).toEqual([])
  expect(checkPromptQuality('audio', buildDefaultPrompt('audio', '雨声', ['人声', '警报']))).toEqual([])
  expect(cleanPromptSubject(' 请帮我加一张 ')).toBe('')
})

// A prompt is found behind its label, in a fence or below a table heading. The same text after a
// mere "好的，" yields "".
test.each([
  [`好的。\n\n图片提示词：${PROMPT}\n\n需要我创建节点吗？`, PROMPT],
  [`提示词如下：\n\`\`\`\n${PROMPT}\n\`\`\``, PROMPT],
  [`提示词：| # | 结果 |\n\n${PROMPT}`, PROMPT],
  [`好的，${PROMPT}`, ''],
  ['已新建图片节点。内容是：雨夜', '雨夜'],
  ['这张图不错。', ''],
])('%j holds the prompt %j', (reply, prompt) => expect(extractReusablePrompt(reply)).toBe(prompt))

test('what a message refers to', () => {
  const earlier = ['用刚才的提示词', '把那段放进去', '画面用上次的', '把刚刚写的带到图片1']
  expect([...earlier, '写一段提示词'].map(refersToEarlierPrompt)).toEqual([true, true, true, true, false])
  // A reference is replaced by another numbered item. A colour as the new value is an edit of the
  // picture, so the last two are refused.
  const references = ['上游图片换成图片2', '参考图替换成视频三', '用图片3替换掉输入', '参考图换成蓝色', '图片1改成蓝色']
  expect(references.map(asksToReplaceReference)).toEqual([true, true, true, false, false])
})

test('actions carry the whole prompt that was worked out', () => {
  const create = (prompt?: string): AssistantCanvasAction => ({ type: 'v2_create_node', kind: 'image', prompt })
  // The reply holds PROMPT and the remembered prompt has "上次的" in front of it, so the result shows
  // which of the two was used.
  const promptAfter = (action: AssistantCanvasAction, userMessage: string, modelReply = `提示词：${PROMPT}`) => {
    const [applied] = applyReusablePrompt([action], { userMessage, modelReply, lastReusablePrompt: `上次的${PROMPT}` })
    return applied && 'prompt' in applied ? applied.prompt : undefined
  }
  expect(promptAfter(create(), '新建图片节点')).toBe(PROMPT)
  // A prompt cut short with "…" is filled up from the reply, while the complete but different one
  // in the next case stays.
  expect(promptAfter(create('主体：雨夜街头的年轻女子…'), '新建图片节点')).toBe(PROMPT)
  expect(promptAfter(create('一只猫'), '新建图片节点')).toBe('一只猫')
  // Pointing to the earlier prompt outranks both the action's own prompt and the one in the reply.
  expect(promptAfter(create('一只猫'), '用刚才的提示词新建图片节点')).toBe(`上次的${PROMPT}`)
  expect(promptAfter(create('一只猫'), '新建图片节点，提示词：一只猫')).toBe('一只猫')
  // An update that carries no prompt must not be given one, even when the message refers to an
  // earlier prompt.
  expect(promptAfter({ type: 'v2_update_node', node: 'a', title: '雨' }, '用刚才的提示词')).toBeUndefined()
  // With the choice left to the assistant and no prompt in the reply "好", the default is built
  // around the subject of the message.
  expect(promptAfter(create('你来定'), '做一张海边日落的图片，你来定', '好')).toBe(
    buildDefaultPrompt('image', '海边日落'),
  )
})
