import { utf8Length } from '#primitives'
import { canonicalJson, deepFreeze, failingAs, frozenJsonClone } from './canonical-json.ts'
import { codedError } from './errors.ts'
import { isRecord, type UnknownRecord } from './values.ts'

// The JSON on which the wires to the cloud service rest: bodies are sent, measured and digested as canonical text.

const INVALID = 'MODEL_TURN_JSON_INVALID'

export const canonical = canonicalJson

/** A deeply frozen copy; refuses whatever is not plain JSON data. */
export const freeze = <Value>(value: Value): Value => frozenJsonClone(value, INVALID)

/** Parses a bounded JSON text whose top level is an object. */
export function argumentsObject(text: string, maxBytes: number): UnknownRecord {
  if (text.length > maxBytes || utf8Length(text) > maxBytes) throw codedError(INVALID, 'text too long')
  const value = failingAs(INVALID, 'not JSON', (): unknown => JSON.parse(text))
  if (!isRecord(value)) throw codedError(INVALID, 'not an object')
  return deepFreeze(value)
}
