/*
 * Builds the records of a journal and checks stored bytes against the chain they form. A record
 * names the digest of the one before it, and its own digest covers its other fields, so a changed,
 * dropped or swapped line is noticed when the chain is walked. One generator does that walk, from
 * the start or from behind a verified prefix, and is run either in one go or in turns. A cursor,
 * which is a sequence with its digest, links the steps: it is what an append builds on, what the
 * next line must follow and what the manifest names.
 */
import {
  digest,
  failingAs,
  frozenJsonClone,
  type JsonValue,
  RECORD_INVALID,
  snapshotExact,
} from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { atOnce, givingWay, type Steps } from '#shared/kit/steps.ts'
import { codePointLength } from '#shared/kit/values.ts'

// The stored forms of a journal: its hash-chained lines and its manifest.

export const RECORD_SCHEMA = 'assistant-runtime-event-v1'
export const MANIFEST_SCHEMA = 'assistant-runtime-journal-manifest-v1'
export const GENESIS_DIGEST = '0'.repeat(64)
export const CURSOR_CONFLICT = 'ASSISTANT_RUNTIME_FILE_CURSOR_CONFLICT'
export const TAIL_INVALID = 'ASSISTANT_RUNTIME_FILE_TAIL_INVALID'

const RECORD_DOMAIN = 'assistant-runtime-journal-record-v1'
const MAX_KIND_CODE_POINTS = 80
const LINE_FEED = 0x0a
/** What is verified in a few milliseconds. */
export const BYTES_PER_TURN = 262_144
/** The engine gives a text above 128 KB memory pages of its own, which costs many times more than reading it. */
const BYTES_AT_ONCE = 49_152
const MANIFEST_KEYS = ['schema', 'store', 'journal', 'scopeDigest', 'cursor'] as const
const RECORD_KEYS = [
  'schema',
  'store',
  'scopeDigest',
  'sequence',
  'previousDigest',
  'kind',
  'payload',
  'occurredAt',
  'eventDigest',
] as const

export interface JournalIdentity {
  readonly journal: string
  readonly store: string
  readonly scopeDigest: string
}

export interface JournalCursor {
  readonly sequence: number
  readonly lastDigest: string
}

export interface JournalRecord {
  readonly schema: typeof RECORD_SCHEMA
  readonly store: string
  readonly scopeDigest: string
  readonly sequence: number
  readonly previousDigest: string
  readonly kind: string
  readonly payload: JsonValue
  readonly occurredAt: number
  readonly eventDigest: string
}

export interface VerifiedPrefix {
  readonly byteLength: number
  readonly records: readonly JournalRecord[]
}

/**
 * With no records `cursorOf` answers the genesis cursor, so a walk from this prefix demands that
 * the first line have sequence 1.
 */
const NOTHING: VerifiedPrefix = { byteLength: 0, records: [] }

export const GENESIS_CURSOR: JournalCursor = Object.freeze({ sequence: 0, lastDigest: GENESIS_DIGEST })

export const tailInvalid = (text: string) => codedError(TAIL_INVALID, text)

/**
 * Zero passes, while -1, 1.5 and 2 ** 53 do not.
 */
const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0
const isKind = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && codePointLength(value) <= MAX_KIND_CODE_POINTS

/**
 * A missing record stands for the place before the first one, which lets callers pass
 * `records.at(-1)` of an empty list.
 */
export function cursorAt(record: JournalRecord | undefined): JournalCursor {
  return record ? Object.freeze({ sequence: record.sequence, lastDigest: record.eventDigest }) : GENESIS_CURSOR
}

export const cursorOf = (records: readonly JournalRecord[]): JournalCursor => cursorAt(records.at(-1))

export function sameCursor(left: JournalCursor, right: JournalCursor): boolean {
  return left.sequence === right.sequence && left.lastDigest === right.lastDigest
}

/**
 * The code is a parameter because the same shape comes from two sides: a caller's bad cursor is a
 * conflict, a bad one in a manifest is an invalid tail.
 */
export function readCursor(value: unknown, code: string = CURSOR_CONFLICT): JournalCursor {
  const { sequence, lastDigest } = snapshotExact(value, ['sequence', 'lastDigest'], { code, label: 'cursor' })
  if (!isCount(sequence)) throw codedError(code, 'cursor sequence must be a non-negative safe integer')
  if (!matches(lastDigest, HEX64_PATTERN)) throw codedError(code, 'cursor digest is invalid')
  return Object.freeze({ sequence, lastDigest })
}

/** The record that an append input makes on top of its own `expected` cursor. */
export function buildRecord(input: unknown, { store, scopeDigest }: JournalIdentity): JournalRecord {
  const { expected, kind, occurredAt, payload } = snapshotExact(input, ['expected', 'kind', 'occurredAt', 'payload'], {
    code: RECORD_INVALID,
    label: 'append input',
  })
  const previous = readCursor(expected)
  if (!isKind(kind)) throw codedError(RECORD_INVALID, 'event kind is invalid')
  if (!isCount(occurredAt)) throw codedError(RECORD_INVALID, 'occurredAt is invalid')
  // The digest covers exactly these fields, and `verifyLine` takes it again over all stored fields
  // but `eventDigest`. A field added here must also enter `RECORD_KEYS`, and journals already
  // written would then no longer verify.
  const fields = {
    schema: RECORD_SCHEMA,
    store,
    scopeDigest,
    sequence: previous.sequence + 1,
    previousDigest: previous.lastDigest,
    kind,
    payload: frozenJsonClone(payload as JsonValue),
    occurredAt,
  } as const
  return Object.freeze({ ...fields, eventDigest: digest(RECORD_DOMAIN, fields) })
}

function decodeStrictly(bytes: Uint8Array, label: string, atFileStart = true): string {
  // Only the very start of a file may drop a byte order mark. In a later part the mark stays in
  // the text, where JSON parsing refuses it, so the verdict does not depend on where the parts
  // were cut.
  const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: !atFileStart })
  return failingAs(TAIL_INVALID, `${label} is not valid UTF-8`, () => decoder.decode(bytes))
}

function verifyLine(line: string, previous: JournalCursor, identity: JournalIdentity): JournalRecord {
  if (line === '') throw tailInvalid('journal contains an empty record')
  const parsed = failingAs(TAIL_INVALID, 'journal contains invalid JSON', (): unknown => JSON.parse(line))
  const record = snapshotExact(parsed, RECORD_KEYS, { code: TAIL_INVALID, label: 'journal record' })
  const { eventDigest, ...fields } = record
  const belongs =
    record.schema === RECORD_SCHEMA && record.store === identity.store && record.scopeDigest === identity.scopeDigest
  // A line's own digest still holds after lines were removed or reordered, so the link to the
  // previous record is checked apart from it.
  const follows = record.sequence === previous.sequence + 1 && record.previousDigest === previous.lastDigest
  if (!belongs || !follows || !isKind(record.kind) || !isCount(record.occurredAt)) {
    throw tailInvalid('journal record identity or sequence is invalid')
  }
  if (eventDigest !== digest(RECORD_DOMAIN, fields)) throw tailInvalid('journal record digest is invalid')
  return record as JournalRecord
}

function* verifyLines(
  bytes: Buffer,
  identity: JournalIdentity,
  prefix: VerifiedPrefix = NOTHING,
): Steps<readonly JournalRecord[]> {
  // An append that broke off leaves no line feed at the end, and is refused here before any line
  // is read. An empty file is valid and has no records.
  if (bytes.length > 0 && bytes.at(-1) !== LINE_FEED) throw tailInvalid('journal has a partial tail')
  const records = [...prefix.records]
  for (let start = prefix.byteLength; start < bytes.length;) {
    // A part runs to the first line feed at or after 49,152 bytes from its start, so no line and
    // no multi-byte character is cut. If that line feed is at 49,300, the part ends at 49,301.
    // Where none is found, -1 + 1 gives 0 and the rest of the file is taken.
    const end = bytes.indexOf(LINE_FEED, start + BYTES_AT_ONCE) + 1 || bytes.length
    const text = decodeStrictly(bytes.subarray(start, end), 'journal', start === 0)
    // The text ends in a line feed, so the last piece of the split is empty and dropped; any other
    // empty piece is an empty record. The cursor is taken anew for each line, after the one before
    // it was pushed.
    for (const line of text.split('\n').slice(0, -1)) records.push(verifyLine(line, cursorOf(records), identity))
    start = end
    yield
  }
  return Object.freeze(records)
}

export const verifyJournalBytes = (...given: Parameters<typeof verifyLines>): readonly JournalRecord[] =>
  atOnce(verifyLines(...given))

/** The same, with a turn for everybody else between its parts. */
export const verifyJournalInTurns = (...given: Parameters<typeof verifyLines>): Promise<readonly JournalRecord[]> =>
  givingWay(verifyLines(...given))

export function manifestFor({ store, journal, scopeDigest }: JournalIdentity, cursor: JournalCursor): object {
  return { schema: MANIFEST_SCHEMA, store, journal, scopeDigest, cursor }
}

/** The cursor that a manifest file names. */
export function verifyManifestBytes(bytes: Buffer, identity: JournalIdentity): JournalCursor {
  return failingAs(TAIL_INVALID, 'manifest is invalid', () => {
    const parsed: unknown = JSON.parse(decodeStrictly(bytes, 'manifest').trim())
    const manifest = snapshotExact(parsed, MANIFEST_KEYS, { code: TAIL_INVALID, label: 'manifest' })
    // Records do not hold the journal's name, so only this check tells apart two journals of the
    // same store and scope.
    const belongs = (['store', 'journal', 'scopeDigest'] as const).every((key) => manifest[key] === identity[key])
    if (manifest.schema !== MANIFEST_SCHEMA || !belongs) throw tailInvalid('manifest identity is invalid')
    return readCursor(manifest.cursor, TAIL_INVALID)
  })
}
