import { type Benchmark, type Figure, median } from '#shared/kit/benchmark.ts'
import { cleanReplyText } from '../words/reply-text.ts'
import { extractReusablePrompt } from '../words/reusable-prompt.ts'
import { finalizeTurnResult } from '../words/turn-outcome.ts'
import { parsePlanBlock } from './plan-block.ts'
import { decideProtocolOutcome } from './protocol-outcome.ts'
import { parseReplyActions } from './reply-actions.ts'

const ROUNDS = 41
/** In each sample: a page's clock is too coarse for a single one. */
const REPEATS = 10
const [SHORT, LONG] = [10_000, 100_000]

const move = JSON.stringify({ type: 'v2_move_node', node: '图片1', deltaX: 40, deltaY: 0 })

/** Replies of any length: of use, and full of what is opened and never closed. */
const REPLIES: Readonly<Record<string, (length: number) => string>> = {
  'prose with its actions': (length) =>
    `${'第一场：雨夜的港口，主体是一位女子，光线偏冷。\n'.repeat(length / 50)}<tessary-actions>[${`${move},`.repeat(length / 150)}${move}]</tessary-actions>`,
  'open tags': (length) => '<tessary-actions><tessary-plan>[<think><tool_call>{'.repeat(length / 50),
  'open fences': (length) => '```json {"type": \n**雨 *夜 '.repeat(length / 25),
  'open tool calls': (length) =>
    `<tool_call>${'<arg_key>edges<arg_value><function=<parameter=['.repeat(length / 50)}</tool_call>`,
  'halves of a claim': (length) => '已经没有画布，我会帮你确认提示词 '.repeat(length / 17),
  blanks: (length) => `好${' '.repeat(length)}的`,
}

/** Everything that a turn does with a reply before it changes anything. */
function judge(reply: string): void {
  const { plan, visibleBody } = parsePlanBlock(reply)
  const shown = cleanReplyText(parseReplyActions(visibleBody).visibleBody)
  decideProtocolOutcome({ responseBody: reply, userMessage: '继续' }, plan !== null, visibleBody, shown)
  extractReusablePrompt(reply)
  finalizeTurnResult({ visibleBody: shown })
}

function timeOf(reply: string): number {
  const start = performance.now()
  for (let round = 0; round < REPEATS; round += 1) judge(reply)
  return performance.now() - start
}

/** Short and long take turns, so that whatever else the machine does slows both. */
function compare(name: string, write: (length: number) => string): Figure {
  const [short, long] = [write(SHORT), write(LONG)]
  const samples = Array.from({ length: ROUNDS }, () => ({ baseline: timeOf(short), value: timeOf(long) }))
  return {
    name: `ten replies of 100,000 characters beside ten of 10,000: ${name}`,
    value: median(samples.map(({ value }) => value)),
    baseline: median(samples.map(({ baseline }) => baseline)),
    limit: 15,
  }
}

const benchmark: Benchmark = () => Object.entries(REPLIES).map(([name, write]) => compare(name, write))

export default benchmark
