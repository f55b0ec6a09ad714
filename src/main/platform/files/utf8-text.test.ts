/*
 * Checks that both readers agree on valid UTF-8 and part ways on invalid bytes.
 */
import { expect, it } from 'vitest'
import { strictUtf8Text, utf8Text } from './utf8-text.ts'

it.each(['', 'rain\n', '雨夜 é 😀\0', '\ufeff{}'])('reads %j as a decoder does', (text) => {
  // Only a part of its memory.
  const bytes = Buffer.from(`x${text}x`).subarray(1, -1)
  expect([strictUtf8Text(bytes), utf8Text(bytes)]).toEqual([text, text])
})

// An impossible byte, a sequence cut short and an encoded surrogate: strict answers null, lenient
// matches `toString`.
it.each([[[0x61, 0xff]], [[0xe9, 0x9b]], [[0xed, 0xa0, 0x80]]])('takes %j for no UTF-8', (given) => {
  const bytes = Buffer.from(given)
  expect([strictUtf8Text(bytes), utf8Text(bytes)]).toEqual([null, bytes.toString()])
})
