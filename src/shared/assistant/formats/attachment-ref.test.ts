/*
 * Checks the text form of attachment references: what decodes, what is refused and how encoding
 * cuts titles to fit. The helpers build references by hand, so most decoding is tested apart from
 * the encoder.
 */
import { expect, it } from 'vitest'
import { decodeAssistantAttachmentRef, encodeAssistantAttachmentRef } from './attachment-ref.ts'

const FIELDS = { c: 1, k: 'image', l: '海边', n: 'node-1', s: 'v2', t: ' 图片\n1 ' }
/**
 * btoa takes only characters up to 255, so the JSON is turned into UTF-8 bytes first.
 */
const withFill = (fields: object) =>
  `tsatt1.${btoa(String.fromCharCode(...new TextEncoder().encode(JSON.stringify(fields))))}`
const refOf = (fields: object) => withFill(fields).replace(/=+$/, '')

it('reads an attachment with and without its fill, which are two references', () => {
  const locator = { source: 'v2', kind: 'image', nodeId: 'node-1', label: '海边', nodeTitle: '图片 1', createdAt: 1 }
  for (const fields of [FIELDS, { ...FIELDS, t: '图片 1' }]) {
    expect(decodeAssistantAttachmentRef(refOf(fields))).toEqual({ ...locator, id: refOf(fields) })
    expect(decodeAssistantAttachmentRef(withFill(fields))).toEqual({ ...locator, id: withFill(fields) })
  }
  // The emoji fills UTF-16 units 48 and 49; it is dropped whole rather than halved.
  expect(decodeAssistantAttachmentRef(refOf({ ...FIELDS, l: 'a'.repeat(47) + '😀' }))?.label).toBe('a'.repeat(47))
})

it.each([
  { c: 1.5 },
  { s: 'v3' },
  { x: 1 },
  { n: 'node-1 ' },
  { n: 'a/b' },
  { n: '海'.repeat(65) },
  { l: '  ' },
  { l: 'a'.repeat(400) },
])('refuses %o', (fields) => expect(decodeAssistantAttachmentRef(refOf({ ...FIELDS, ...fields }))).toBeNull())

it('refuses characters that a lenient decoder would skip', () => {
  // The space lands right after the prefix, where atob would skip it.
  expect(decodeAssistantAttachmentRef(refOf(FIELDS).replace('1.', '1. '))).toBeNull()
  expect(decodeAssistantAttachmentRef(null)).toBeNull()
})

it('fits every node into a reference by cutting its titles', () => {
  const target = {
    kind: 'video',
    nodeId: 'n'.repeat(128),
    label: '影'.repeat(60),
    nodeTitle: '片'.repeat(200),
    createdAt: 1,
  } as const
  const id = encodeAssistantAttachmentRef(target)
  expect(decodeAssistantAttachmentRef(id)).toMatchObject({ id, kind: 'video', nodeId: target.nodeId, source: 'v2' })
  // 65 characters of three bytes make 195 bytes, more than the 128 that fit above, and an id is
  // not cut.
  expect(encodeAssistantAttachmentRef({ ...target, nodeId: '海'.repeat(65) })).toBeNull()
})
