/*
 * Removes private material from report values in two ways: members under blocked keys are dropped
 * whole, and remaining texts have paths and known texts of the canvas replaced by placeholders.
 * `sanitizeLocalWorkflowReportValue` and `sanitizeRecord` call each other down through the value
 * and hand each text to `redactText`. Given a source, that also uses tokens collected once from
 * its paths and draft; without one, only the path pattern applies.
 */
import { basename, sep } from 'node:path'
import { asList, isOneOf, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import type { LocalWorkflowSource } from './local-source.ts'

// What a report about a user's canvas must not hold: its paths, and in a reason also the texts of the canvas.

const BLOCKED_KEYS = [
  'content',
  'draft',
  'edges',
  'fileName',
  'filePath',
  'groups',
  'nodes',
  'objectUrl',
  'path',
  'prompt',
  'sourcePath',
  'text',
  'title',
  'workflowPath',
]
/**
 * Applied to the canvas, not to the report: texts found under these keys become tokens to search
 * for.
 */
const SENSITIVE_KEYS = [
  'content',
  'fileName',
  'filePath',
  'name',
  'objectUrl',
  'path',
  'prompt',
  'sourcePath',
  'text',
  'thumbnailPath',
  'title',
  'url',
  'value',
  'workflowPath',
]
/**
 * A match runs on across blanks up to a line end, a quote or an angle bracket, since file names
 * may contain blanks. In `see C:\me\a b.png "ok"` everything from `C:` to the quote goes.
 */
const LOCAL_PATH = /(?:file:\/\/\/?|[A-Za-z]:[\\/]|\\\\)[^\r\n"'<>]*/g

/** Every text of a table cell, and elsewhere what stands under a sensitive key; in the order of the document. */
function* sensitiveTexts(value: unknown, key: string, inCell: boolean): Iterable<string> {
  if (typeof value === 'string') {
    if (inCell || isOneOf(key, SENSITIVE_KEYS)) yield value
  } else if (Array.isArray(value)) {
    // Items keep the key of their list, so a list of strings under `text` is collected too.
    for (const item of value) yield* sensitiveTexts(item, key, inCell)
  } else if (isRecord(value)) {
    // Once inside a record below `cells`, the mark is passed down, and texts count there whatever
    // their key.
    const isCell = inCell || key === 'cells'
    for (const [name, member] of Object.entries(value)) yield* sensitiveTexts(member, name, isCell)
  }
}

function collectTokens({ resolvedPath, references, draft }: LocalWorkflowSource): readonly string[] {
  const tokens = new Set<string>()
  for (const candidate of [resolvedPath, ...asList(references), ...sensitiveTexts(draft, '', false)]) {
    const text = typeof candidate === 'string' ? candidate.trim() : ''
    if (text === '') continue
    tokens.add(text)
    // The bare file name becomes a token of its own, because a message may quote it without its
    // folder.
    const name = basename(text.replace(/^file:\/\/\/?/i, ''))
    if (name !== '' && name !== '.' && name !== sep) tokens.add(name)
  }
  // Longest first: were a file name replaced before the path that contains it, the path would no
  // longer match and its folders would remain.
  return [...tokens].toSorted((a, b) => b.length - a.length)
}

/**
 * Keyed by the object itself, so a source must not be altered after its first use here; the entry
 * does not keep the source in memory.
 */
const tokensOfSources = new WeakMap<LocalWorkflowSource, readonly string[]>()

function tokensOf(source: LocalWorkflowSource): readonly string[] {
  const known = tokensOfSources.get(source) ?? collectTokens(source)
  tokensOfSources.set(source, known)
  return known
}

export function redactText(text: string, source?: LocalWorkflowSource | null): string {
  const withoutPaths = text.replace(LOCAL_PATH, '[redacted-local-path]')
  const tokens = source ? tokensOf(source) : []
  return tokens.reduce((redacted, token) => redacted.replaceAll(token, () => '[redacted-local-value]'), withoutPaths)
}

/** A copy without private material; undefined when the whole value is dropped. */
export function sanitizeLocalWorkflowReportValue(
  value: unknown,
  key = '',
  source?: LocalWorkflowSource | null,
): unknown {
  if (isOneOf(key, BLOCKED_KEYS)) return undefined
  if (typeof value === 'string') return redactText(value, source)
  if (Array.isArray(value)) {
    return value.map((item) => sanitizeLocalWorkflowReportValue(item, key, source)).filter((item) => item !== undefined)
  }
  return isRecord(value) ? sanitizeRecord(value, source) : value
}

function sanitizeRecord(record: UnknownRecord, source?: LocalWorkflowSource | null): UnknownRecord {
  // The member is judged by its original name; only then is the name redacted. Names that become
  // equal collapse and the last one wins: `C:/a` with 1 and `D:/b` with 2 leave a single member
  // with 2.
  const members = Object.entries(record).map(
    ([name, member]) => [redactText(name, source), sanitizeLocalWorkflowReportValue(member, name, source)] as const,
  )
  return Object.fromEntries(members.filter(([, member]) => member !== undefined))
}
