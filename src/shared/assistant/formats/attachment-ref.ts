import { exactRecord, type Fail, oneOf, orNull, refuse, safeInteger, text } from '#shared/kit/records.ts'
import { codePointLength } from '#shared/kit/values.ts'

// A message points at what the user attached with a text that says where it stands and what it is called. The text is
// its own identity: it is stored, compared and passed on exactly as it was made.

export const ATTACHMENT_KINDS = Object.freeze(['audio', 'group', 'image', 'node', 'text', 'video'] as const)

const PREFIX = 'tsatt1.'
const MAX_CODE_POINTS = 512
const MAX_LABEL_LENGTH = 48
const MAX_TITLE_LENGTH = 72

export type AttachmentKind = (typeof ATTACHMENT_KINDS)[number]

export interface AttachmentTarget {
  readonly kind: AttachmentKind
  readonly label: string
  /** "group:" and the group's id for a group. */
  readonly nodeId: string
  readonly nodeTitle: string
  readonly createdAt: number
}

export interface AttachmentLocator extends AttachmentTarget {
  readonly id: string
  readonly source: 'v1' | 'v2'
}

const fail: Fail = refuse('ASSISTANT_ATTACHMENT_REF_INVALID')

/** One line without white space around it. */
const compacted = (value: string) => value.replace(/\s+/g, ' ').trim()

/** The first units of a text, without half a character at the end. */
const cut = (value: string, maxLength: number) => value.slice(0, maxLength).replace(/[\ud800-\udbff]$/, '')

function decodeBytes(encoded: string): Uint8Array {
  const base64 = encoded.replaceAll('-', '+').replaceAll('_', '/')
  const padded = base64.padEnd(Math.ceil(base64.length / 4) * 4, '=')
  // The platform's decoder skips white space, which would give one reference several texts.
  if (!/^[A-Za-z0-9+/]*={0,2}$/.test(padded)) return fail()
  return Uint8Array.from(atob(padded), (character) => character.charCodeAt(0))
}

function readNodeId(value: unknown): string {
  const bounds = { maxCodePoints: 128, maxBytes: 192, trimmed: true, noControls: true }
  const nodeId = text(value, bounds, fail)
  return /[/\\]/.test(nodeId) ? fail() : nodeId
}

function readTitle(value: unknown, maxLength: number): string {
  const title = cut(compacted(text(value, {}, fail)), maxLength)
  return title === '' ? fail() : title
}

function decode(id: unknown): AttachmentLocator {
  const encoded = text(id, { maxCodePoints: MAX_CODE_POINTS }, fail)
  if (!encoded.startsWith(PREFIX)) return fail()
  const json = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(
    decodeBytes(encoded.slice(PREFIX.length)),
  )
  const fields = exactRecord(JSON.parse(json), ['c', 'k', 'l', 'n', 's', 't'], fail)
  return Object.freeze({
    id: encoded,
    source: oneOf(fields.s, ['v1', 'v2'], fail),
    kind: oneOf(fields.k, ATTACHMENT_KINDS, fail),
    nodeId: readNodeId(fields.n),
    label: readTitle(fields.l, MAX_LABEL_LENGTH),
    nodeTitle: readTitle(fields.t, MAX_TITLE_LENGTH),
    createdAt: safeInteger(fields.c, { min: 0 }, fail),
  })
}

/** Null for anything that is no attachment reference. */
export const decodeAssistantAttachmentRef = (value: unknown): AttachmentLocator | null => orNull(() => decode(value))

function encodeFields(fields: object): string {
  const bytes = new TextEncoder().encode(JSON.stringify(fields))
  const base64 = btoa(String.fromCharCode(...bytes))
  return PREFIX + base64.replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '')
}

/** Null when the node cannot be attached: its id does not fit. Long titles are cut until the reference does. */
export function encodeAssistantAttachmentRef(target: AttachmentTarget): string | null {
  const { kind, nodeId, createdAt } = target
  const titles = { l: compacted(target.label), t: compacted(target.nodeTitle) }
  for (let length = MAX_TITLE_LENGTH; length > 0; length -= 8) {
    const l = cut(titles.l, Math.min(length, MAX_LABEL_LENGTH))
    const t = cut(titles.t, length)
    const id = encodeFields({ c: createdAt, k: kind, l, n: nodeId, s: 'v2', t })
    if (codePointLength(id) <= MAX_CODE_POINTS) return decodeAssistantAttachmentRef(id) && id
  }
  return null
}
