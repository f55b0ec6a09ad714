import { createHash, type Hash } from 'node:crypto'
import { cursorOf, type JournalCursor, type JournalRecord, type VerifiedPrefix } from './journal-records.ts'

// Evidence about bytes, never about a file: callers read the whole file on every access and hand its bytes in.

const MAX_ENTRIES = 64
const MAX_BYTES = 33_554_432
const MAX_CERTIFICATES = 256
const WEIGHT_PER_BYTE = 4
const ROOM_TO_GROW = 1.25

type Records = readonly JournalRecord[]

/** Accepts the same bytes with or without a prefix, whose record objects start its result. */
export type JournalVerifier = (bytes: Buffer, prefix?: VerifiedPrefix) => Records

/** What is kept of a journal's bytes, so that the next look compares them and reads only what is new. */
interface Known {
  readonly key: string
  readonly bytes: Buffer
  /** Where `bytes` lie, with room for what the journal will grow by. */
  readonly room: Buffer
  /** The content key's hash after these bytes, to be copied and continued for a journal that has grown. */
  readonly hash: Hash
}

interface Entry extends Known {
  readonly records: Records
  readonly weight: number
  readonly contract: string
}

/** Of a journal whose records are too many to be kept: enough to learn where it ends. */
interface Tail extends Known {
  readonly last: Records
}

/** The bytes, what names them, and what was known of the journal before it grew to them. */
interface Content {
  readonly key: string
  readonly hash: Hash
  readonly extended: Entry | Tail | undefined
}

/** In order of last use. */
const entries = new Map<string, Entry>()
const prefixes = new Map<string, Entry>()
/** In order of last use. */
const tails = new Map<string, Tail>()
const certificates = new Map<string, JournalCursor>()
const verifiedLists = new WeakSet<object>()

/** Comparing with the retained bytes costs a fraction of hashing them anew. */
function contentOf(bytes: Buffer, contract: string): Content {
  const last = prefixes.get(contract) ?? tails.get(contract)
  const continues = last !== undefined && last.bytes.equals(bytes.subarray(0, last.bytes.length))
  if (continues && last.bytes.length === bytes.length) return { ...last, extended: undefined }
  const hash = continues
    ? last.hash.copy().update(bytes.subarray(last.bytes.length))
    : createHash('sha256').update(`assistant-journal-verified-bytes-v1\0${contract}\0`).update(bytes)
  const endsInLine = continues && last.bytes.at(-1) === 0x0a
  return { key: hash.copy().digest('hex'), hash, extended: endsInLine ? last : undefined }
}

function makeNewest<Value>(map: Map<string, Value>, key: string, value: Value): void {
  map.delete(key)
  map.set(key, value)
}

const prefixOf = ({ bytes, records }: Entry): VerifiedPrefix => ({ byteLength: bytes.length, records })

function certify(key: string, records: Records): JournalCursor {
  const cursor = cursorOf(records)
  makeNewest(certificates, key, cursor)
  if (certificates.size > MAX_CERTIFICATES) certificates.delete(certificates.keys().next().value!)
  return cursor
}

function forget(entry: Entry): void {
  entries.delete(entry.key)
  certificates.delete(entry.key)
}

/** A copy of our own. Of a journal that has grown, only what is new is copied. */
function copyOf({ key, hash, extended }: Content, bytes: Buffer): Known {
  const hasRoom = extended !== undefined && extended.room.length >= bytes.length
  const room = hasRoom ? extended.room : Buffer.allocUnsafeSlow(Math.ceil(bytes.length * ROOM_TO_GROW))
  const copied = hasRoom ? extended.bytes.length : 0
  bytes.copy(room, copied, copied)
  return { key, hash, room, bytes: room.subarray(0, bytes.length) }
}

function retainTail(content: Content, bytes: Buffer, contract: string, records: Records): void {
  prefixes.delete(contract)
  tails.delete(contract)
  let retained = bytes.length
  if (retained > MAX_BYTES) return
  tails.set(contract, { ...copyOf(content, bytes), last: Object.freeze(records.slice(-1)) })
  for (const [older, tail] of [...tails].reverse().slice(1)) {
    retained += tail.bytes.length
    if (retained > MAX_BYTES) tails.delete(older)
  }
}

function retain(content: Content, bytes: Buffer, contract: string, records: Records): void {
  const weight = Math.max(1, bytes.length * WEIGHT_PER_BYTE)
  if (weight > MAX_BYTES) return retainTail(content, bytes, contract, records)
  tails.delete(contract)
  let retained = [...entries.values()].reduce((sum, entry) => sum + entry.weight, 0)
  for (const [oldestKey, oldest] of entries) {
    if (entries.size < MAX_ENTRIES && retained + weight <= MAX_BYTES) break
    entries.delete(oldestKey)
    retained -= oldest.weight
    if (prefixes.get(oldest.contract) === oldest) prefixes.delete(oldest.contract)
  }
  const entry = { ...copyOf(content, bytes), records, weight, contract }
  entries.set(entry.key, entry)
  prefixes.set(contract, entry)
}

function lookUp(content: Content, bytes: Buffer, contract: string, verify: JournalVerifier): Records {
  const { key } = content
  const extended = content.extended && 'records' in content.extended ? content.extended : undefined
  const known = entries.get(key)
  if (known) {
    makeNewest(entries, key, known)
    return known.records
  }
  const records = verify(bytes, extended && prefixOf(extended))
  if (!isFrozenList(records)) throw new TypeError('journal verifier must return immutable records')
  // The versions of one growing journal would push out all others.
  if (extended) forget(extended)
  certify(key, records)
  retain(content, bytes, contract, records)
  return records
}

const isFrozenList = (value: unknown): boolean => Array.isArray(value) && Object.isFrozen(value)

/** `contract` names the verifier and all it checks against: records are never served under another one. */
export function readVerifiedJournalBytes(bytes: Buffer, contract: string, verify: JournalVerifier): Records {
  return lookUp(contentOf(bytes, contract), bytes, contract, verify)
}

/** What is known of a journal's bytes. Of one that is too long to be kept, only its end is, for whoever needs no more. */
export function verifiedPrefixOf(bytes: Buffer, contract: string, isEndEnough: boolean): VerifiedPrefix {
  const last = prefixes.get(contract) ?? (isEndEnough ? tails.get(contract) : undefined)
  const isStart = last?.bytes.at(-1) === 0x0a && last.bytes.equals(bytes.subarray(0, last.bytes.length))
  return {
    byteLength: isStart ? last.bytes.length : 0,
    records: !isStart ? [] : 'records' in last ? last.records : last.last,
  }
}

/** A certificate outlives its record list, so the cursor of a large unchanged file costs one hash. */
export function readVerifiedJournalCursor(bytes: Buffer, contract: string, verify: JournalVerifier): JournalCursor {
  const content = contentOf(bytes, contract)
  const known = certificates.get(content.key)
  if (known) return known
  const { key, extended } = content
  if (!extended || 'records' in extended) return certify(key, lookUp(content, bytes, contract, verify))
  const end = verify(bytes, { byteLength: extended.bytes.length, records: extended.last })
  certificates.delete(extended.key)
  retainTail(content, bytes, contract, end)
  return certify(key, end)
}

export function markVerifiedJournalRecords(records: Records): Records {
  if (!isFrozenList(records)) throw new TypeError('verified journal records must be a frozen array')
  verifiedLists.add(records)
  return records
}

export function copyVerifiedJournalRecords(records: Records): Records {
  if (!verifiedLists.has(records)) throw new TypeError('journal records were not produced by the byte verifier')
  return markVerifiedJournalRecords(Object.freeze([...records]))
}

export const isVerifiedJournalRecords = (value: unknown): value is Records => verifiedLists.has(value as object)
