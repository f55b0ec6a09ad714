import { createHash } from 'node:crypto'
import { cursorOf, type JournalCursor, type JournalRecord, type VerifiedPrefix } from './journal-records.ts'

// Evidence about bytes, never about a file: callers read the whole file on every access and hand its bytes in.

const MAX_ENTRIES = 64
const MAX_BYTES = 33_554_432
const MAX_CERTIFICATES = 256
const WEIGHT_PER_BYTE = 4

type Records = readonly JournalRecord[]

/** Accepts the same bytes with or without a prefix, whose record objects start its result. */
export type JournalVerifier = (bytes: Buffer, prefix?: VerifiedPrefix) => Records

interface Entry {
  readonly key: string
  readonly records: Records
  readonly weight: number
  readonly contract: string
  readonly bytes: Buffer
}

/** In order of last use. */
const entries = new Map<string, Entry>()
const prefixes = new Map<string, Entry>()
const certificates = new Map<string, JournalCursor>()
const verifiedLists = new WeakSet<object>()

function contentKey(bytes: Buffer, contract: string): string {
  return createHash('sha256').update(`assistant-journal-verified-bytes-v1\0${contract}\0`).update(bytes).digest('hex')
}

function makeNewest<Value>(map: Map<string, Value>, key: string, value: Value): void {
  map.delete(key)
  map.set(key, value)
}

/** What was known of this journal before it grew. */
function extendedEntry(bytes: Buffer, contract: string): Entry | undefined {
  const entry = prefixes.get(contract)
  if (!entry || entry.bytes.length >= bytes.length || entry.bytes.at(-1) !== 0x0a) return undefined
  return entry.bytes.equals(bytes.subarray(0, entry.bytes.length)) ? entry : undefined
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

function retain(key: string, bytes: Buffer, contract: string, records: Records): void {
  const weight = Math.max(1, bytes.length * WEIGHT_PER_BYTE)
  if (weight > MAX_BYTES) return
  let retained = [...entries.values()].reduce((sum, entry) => sum + entry.weight, 0)
  for (const [oldestKey, oldest] of entries) {
    if (entries.size < MAX_ENTRIES && retained + weight <= MAX_BYTES) break
    entries.delete(oldestKey)
    retained -= oldest.weight
    if (prefixes.get(oldest.contract) === oldest) prefixes.delete(oldest.contract)
  }
  const entry = { key, records, weight, contract, bytes: Buffer.from(bytes) }
  entries.set(key, entry)
  prefixes.set(contract, entry)
}

function lookUp(key: string, bytes: Buffer, contract: string, verify: JournalVerifier): Records {
  const known = entries.get(key)
  if (known) {
    makeNewest(entries, key, known)
    return known.records
  }
  const extended = extendedEntry(bytes, contract)
  const records = verify(bytes, extended && prefixOf(extended))
  if (!isFrozenList(records)) throw new TypeError('journal verifier must return immutable records')
  // The versions of one growing journal would push out all others.
  if (extended) forget(extended)
  certify(key, records)
  retain(key, bytes, contract, records)
  return records
}

const isFrozenList = (value: unknown): boolean => Array.isArray(value) && Object.isFrozen(value)

/** `contract` names the verifier and all it checks against: records are never served under another one. */
export function readVerifiedJournalBytes(bytes: Buffer, contract: string, verify: JournalVerifier): Records {
  return lookUp(contentKey(bytes, contract), bytes, contract, verify)
}

/** A certificate outlives its record list, so the cursor of a large unchanged file costs one hash. */
export function readVerifiedJournalCursor(bytes: Buffer, contract: string, verify: JournalVerifier): JournalCursor {
  const key = contentKey(bytes, contract)
  return certificates.get(key) ?? certify(key, lookUp(key, bytes, contract, verify))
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
