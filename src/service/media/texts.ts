import { clamp, codePointLength } from '#shared/kit/values.ts'

const SUBJECT_CHARACTERS = 40
const SPOKEN_CHARACTERS_PER_SECOND = 4.5
const BYTES_PER_TOKEN = 3

export const MAX_SPOKEN_SECONDS = 120

export const tokensIn = (text: string): number => Math.ceil(Buffer.byteLength(text) / BYTES_PER_TOKEN)

export function secondsToSpeak(text: string, speed = 1): number {
  return clamp(Math.round(codePointLength(text) / SPOKEN_CHARACTERS_PER_SECOND / speed), 2, MAX_SPOKEN_SECONDS)
}

export const SAMPLE_TRANSCRIPT =
  '【示例转写】清晨的第一班船离开码头时，雾还没有散。她站在栏杆旁，把那封没有寄出的信又读了一遍。'

export function sampleAnswer(prompt: string): string {
  const lastLine = prompt.trim().split('\n').at(-1) ?? ''
  const subject = Array.from(lastLine).slice(0, SUBJECT_CHARACTERS).join('')
  return [
    `【示例回答】关于“${subject}”，可以分三步来做：`,
    '',
    '1. 用一句话写下主题，确定观众最后应当记住什么。',
    '2. 把它拆成开场、转折和收尾三个镜头，各写一条画面提示词。',
    '3. 先生成静帧确认风格，再生成视频并配上声音。',
    '',
    '这段文字由本地服务按固定格式写成，没有调用任何模型。',
  ].join('\n')
}
