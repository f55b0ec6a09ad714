/*
 * Checks the rules of extension packages from the outside: manifests, version order, resource
 * paths, canonical text and the bounds of an editing state. The refusal tables start from a valid
 * value, break one rule in each row and compare the sentence that is thrown.
 */
import { describe, expect, it } from 'vitest'
import { canonical, compareVersions, manifest, resourceMime, stateJson } from './contract.ts'

const MANIFEST = {
  id: 'acme-tools.crop2',
  version: '1.10.0',
  title: '裁剪',
  description: '',
  hostApi: 1,
  documentVersion: 1,
  contribution: 'image.toolbar',
  permissions: ['image.submit', 'image.read'],
  entry: 'index.html',
}
/**
 * Wraps 1 in `depth` arrays: `nested(2)` is `[[1]]`, with the number at depth 2.
 */
const nested = (depth: number): unknown => (depth === 0 ? 1 : [nested(depth - 1)])

describe('a manifest', () => {
  it('is taken as a frozen copy', () => {
    const read = manifest(MANIFEST)
    expect(read).toEqual(MANIFEST)
    expect(Object.isFrozen(read.permissions)).toBe(true)
  })

  // Keeps `documentVersion` 1 from `MANIFEST`, which is why it is refused below; with 2 the same
  // manifest passes.
  const editor = { ...MANIFEST, id: 'tessary.image-editor', hostApi: 3 }
  it.each([
    ['扩展包字段不完整或包含未支持字段。', { ...MANIFEST, extra: 1 }],
    ['扩展标识无效。', { ...MANIFEST, id: 'a..b' }],
    ['扩展标识无效。', { ...MANIFEST, id: 'constructor' }],
    ['扩展版本格式无效。', { ...MANIFEST, version: '1.02.3' }],
    ['扩展信息无效。', { ...MANIFEST, title: ' ' }],
    ['扩展与当前Corvelune不兼容，或请求了尚未开放的能力。', { ...MANIFEST, permissions: ['image.read', 'image.read'] }],
    ['扩展与当前Corvelune不兼容，或请求了尚未开放的能力。', { ...MANIFEST, hostApi: 3, documentVersion: 2 }],
    ['扩展与当前Corvelune不兼容，或请求了尚未开放的能力。', editor],
    ['扩展与当前Corvelune不兼容，或请求了尚未开放的能力。', { ...MANIFEST, entry: 'a.js' }],
  ])('is refused: %s', (sentence, value) => expect(() => manifest(value)).toThrow(sentence))

  it('of the image editor may use the whole interface', () => {
    expect(manifest({ ...editor, documentVersion: 2 }).hostApi).toBe(3)
  })
})

it('compares versions by their numbers', () => {
  expect(compareVersions('1.10.0', '1.9.9')).toBeGreaterThan(0)
  expect(compareVersions('2.0.0', '10.0.0')).toBeLessThan(0)
  expect(compareVersions('1.0.0', '1.0.0')).toBe(0)
})

it('serves only plain paths of known types', () => {
  const refused = ['a/./b.png', 'a//b.png', '../b.png', 'lpt3.png', 'x.gif', 'a/b.', 'a b.png', '/a.png', 'AUX']
  expect(refused.filter(resourceMime)).toEqual([])
  // A path without a dot counts as its own type, so `html` is served. `console` merely begins like
  // the device name `con`.
  expect(['html', 'img/console.PNG', 'a.mjs'].map(resourceMime)).toEqual([
    'text/html; charset=utf-8',
    'image/png',
    'text/javascript',
  ])
})

it('writes one text for equal values', () => {
  expect(canonical({ b: [1, null, '\n'], a: { d: true, c: 1e5 } })).toBe(
    '{"a":{"c":100000,"d":true},"b":[1,null,"\\n"]}',
  )
})

describe('an editing state', () => {
  it('is taken up to its bounds', () => {
    // 40 opening and 40 closing brackets around one digit.
    expect(stateJson(nested(40))).toHaveLength(81)
    // With the array itself this is exactly 100,000 values; the text has 99,999 zeros, 99,998
    // commas and 2 brackets.
    expect(stateJson(Array.from({ length: 99_999 }, () => 0))).toHaveLength(199_999)
  })

  // The array of 100,000 passes the check of its length and fails at its last element, because the
  // array was counted first. The long string has 4,200,000 bytes in UTF-8, above the 4,194,304
  // allowed.
  it.each([
    ['编辑数据结构过大。', nested(41)],
    ['编辑数据结构过大。', Array.from({ length: 100_000 }, () => 0)],
    ['编辑数据数组无效或过大。', Object.assign([], { length: 3 })],
    ['编辑数据字段无效。', { a: { constructor: 1 } }],
    ['编辑数据格式无效。', { a: Number.NaN }],
    ['编辑数据格式无效。', new Date()],
    ['编辑数据超过4MB。', '字'.repeat(1_400_000)],
  ])('is refused: %s', (sentence, value) => expect(() => stateJson(value)).toThrow(sentence))
})
