// A V3 report says how the canvas moves, and nothing about what is on it. Nothing here throws.
import { isOneOf, isRecord } from '#shared/kit/values.ts'

const PATH_SHAPED_VALUE = /[a-z]:\\|\\\\[^\\]+\\/i
const FILE_ADDRESS = 'file://'
const FORBIDDEN_KEYS = /path|prompt|account|secret|token|apikey|content|draft|mediabytes|message|transcript|nodeid/i
const FORBIDDEN_VALUE_KEYS = /(?:url|uri|address|(?:user|assistant|response|model|node)(?:text|body))$/i
const SAFE_COUNTER_KEYS = ['draftCommits', 'idleDraftProjections', 'synchronousDraftProjections']

const isRefusedKey = (key: string) =>
  !isOneOf(key, SAFE_COUNTER_KEYS) && (FORBIDDEN_KEYS.test(key) || FORBIDDEN_VALUE_KEYS.test(key))

interface Visit {
  readonly value: unknown
  readonly location: string
  readonly isRefused?: boolean
}

function partsOf({ value, location }: Visit): readonly Visit[] {
  if (Array.isArray(value)) {
    return value.map((entry: unknown, index) => ({ value: entry, location: `${location}[${index}]` }))
  }
  if (!isRecord(value)) return []
  return Object.keys(value).map((key) => ({
    value: value[key],
    location: `${location}.${key}`,
    isRefused: isRefusedKey(key),
  }))
}

/** Every finding of the whole report, depth first. However deep that is, it needs no stack of calls. */
export function inspectPrivacy(report: unknown): readonly string[] {
  const errors: string[] = []
  const ahead: Visit[] = [{ value: report, location: 'report' }]
  for (let visit = ahead.pop(); visit; visit = ahead.pop()) {
    const { value, location, isRefused } = visit
    if (isRefused) errors.push(`${location} is not permitted`)
    if (typeof value === 'string' && (PATH_SHAPED_VALUE.test(value) || value.includes(FILE_ADDRESS))) {
      errors.push(`${location} contains a path-shaped value`)
    }
    for (const part of partsOf(visit).toReversed()) ahead.push(part)
  }
  return errors
}
