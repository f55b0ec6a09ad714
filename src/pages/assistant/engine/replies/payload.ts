import { parseJson } from '#shared/canvas/draft/fields.ts'

const OPENING_FENCE = /^`{3,}(?:json)?/i
const CLOSING_FENCE = /`{3,}$/

/** The JSON of a block. Models like to put a fence around it. Undefined when it cannot be read. */
export const parsePayload = (content: string): unknown =>
  parseJson(content.trim().replace(OPENING_FENCE, '').replace(CLOSING_FENCE, '').trim())
