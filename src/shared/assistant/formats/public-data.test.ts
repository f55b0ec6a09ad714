/*
 * Pins down what publicText masks and which values publicData copies or refuses, with the exact
 * refusal texts.
 */
import { expect, it } from 'vitest'
import { publicData, publicText } from './public-data.ts'

it.each([
  ['use sk-abcdefghijkl now', 'use [已隐藏密钥] now'],
  ['Authorization: bearer abc.def/ghi+jkl', 'Authorization: Bearer [已隐藏令牌]'],
  ['my api_key = "hunter2" ok', 'my [已隐藏敏感字段]" ok'],
  [String.raw`in C:\work\film.mp4 and /home/me/film.mp4`, 'in [本地路径已隐藏] and [本地路径已隐藏]'],
  ['a task-based plan', 'a task-based plan'],
])('masks what is private in "%s"', (text, masked) => {
  // In the api_key row the mask takes the opening quote and stops before the closing one, which is
  // why a lone quote stays in the result.
  expect(publicText(text, 100)).toBe(masked)
})

/**
 * nested(12) makes 13 objects inside each other, the deepest that passes; nested(13) is one too
 * many.
 */
const nested = (depth: number): object => (depth === 0 ? {} : { inner: nested(depth - 1) })
/**
 * Used twice in one list to show that a repeated part is no cycle.
 */
const shared = { title: 'A' }

it('copies public data with its keys in order, and the same part twice', () => {
  const copy = publicData({ b: [shared, shared], a: '/home/me', baselineId: null }, 'summary')
  expect(JSON.stringify(copy)).toBe('{"a":"[本地路径已隐藏]","b":[{"title":"A"},{"title":"A"}],"baselineId":null}')
  expect(publicData(nested(12), 'summary')).toEqual(nested(12))
})

it.each([
  ['contains private or excessive fields', { nodes: [{ unitPrice: 1 }] }],
  ['contains private or excessive fields', { old_line_id: 1, base_line: 1 }],
  ['contains an unsupported value', nested(13)],
  ['contains an unsupported value', { at: undefined }],
  ['array is invalid', { nodes: Array.from({ length: 513 }, () => 0) }],
  ['array contains metadata', { nodes: Object.assign([1], { more: 1 }) }],
  ['contains a sparse or accessor array', { nodes: Array(1) }],
  ['must be a plain data object', { at: new Date(0) }],
  ['is invalid or too large', { texts: Array.from({ length: 110 }, () => 'a'.repeat(1_200)) }],
  ['is invalid or too large', []],
])('refuses a summary that %s', (text, value) => {
  // The 110 texts of 1,200 letters make 132,000 bytes, over the total limit of 131,072, while each
  // text and the list keep within their own limits.
  expect(() => publicData(value, 'summary')).toThrow(`ASSISTANT_MODEL_TASK_RUNTIME_INVALID: summary ${text}`)
})
it('refuses a text that is too long', () => {
  expect(() => publicData({ title: 'a'.repeat(1_201) }, 'summary')).toThrow('public text is invalid or too long')
})
