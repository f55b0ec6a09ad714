/*
 * Writes, reads back and lists the proofs that name the files of an old assistant copy which may
 * be released. A proof is split in two: a bounded summary with the state, and a manifest with the
 * file lists, tied together by path, size and digests. Writing cleans the lists, publishes the
 * manifest and then the summary that names it. Reading goes the other way, from the summary to the
 * manifest, and refuses the proof at the first value that differs. Later state changes rewrite the
 * summary alone.
 */
import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { isAbsolute, join, normalize, resolve, sep } from 'node:path'
import { sha256 } from '#primitives'
import type { CleanupListing } from '#shared/bridge/storage-locations.ts'
import { canonicalJson, deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { HEX64_PATTERN, matches, orNull } from '#shared/kit/records.ts'
import { asRecord, compareTexts, isOneOf, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { isSingleLinkFile, linkStatus, linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { bytesIn, failMigration, type RuntimeFileEntry } from './migrated-files.ts'
import type { ProviderFileEntry } from './provider-journals.ts'
import { isTransactionId, readJsonFileStrict, writeReceipt } from './receipts.ts'

// What may be released of the old copy: a small summary beside the ledger, and a manifest of every file that it vouches
// for.

const SUMMARY_SCHEMA = 'assistant-central-cleanup-proof-v1'
const MANIFEST_SCHEMA = 'assistant-central-cleanup-manifest-v1'
const MANIFEST_FOLDER = '.tessary-storage-proofs'
const MAX_SUMMARY_BYTES = 16_384
const STATES = ['prepared', 'awaiting-restart', 'eligible', 'cleanup-pending', 'cleaned', 'recovery-required'] as const
const PROVIDER_FILE = /^[0-9a-f]{64}\.jsonl$/

/**
 * What a caller states about a migration. The optional fields stay absent until the step that they
 * tell of has happened.
 */
export interface CleanupFacts {
  readonly transactionId: string
  readonly canvasScopeDigest: string
  readonly targetPathHash: string
  readonly state: (typeof STATES)[number]
  /**
   * Must equal the sum of the byte lengths of all runtime and provider entries, or neither writing
   * nor reading accepts the proof.
   */
  readonly totalBytes: number
  readonly updatedAt: number
  readonly reopenProcessId?: number
  readonly reopenVerifiedAt?: number
  readonly releasedBytes?: number
  readonly preservedCount?: number
  readonly cleanedAt?: number
}

/**
 * Ties the summary to one exact manifest: the digest covers its text, the inventory digest covers
 * the two lists in it.
 */
interface ManifestFacts {
  readonly manifestHostRoot: string
  readonly manifestHostRootHash: string
  readonly manifestRelativePath: string
  readonly manifestDigest: string
  readonly manifestBytes: number
  readonly inventoryDigest: string
}

export interface CleanupFiles {
  readonly runtimeFiles: readonly RuntimeFileEntry[]
  readonly providerFiles: readonly ProviderFileEntry[]
}

export type CleanupSummary = CleanupFacts & ManifestFacts & { readonly schema: typeof SUMMARY_SCHEMA }
/**
 * The summary joined with the lists from its manifest; only this form says which files are vouched
 * for.
 */
export type CleanupProof = CleanupSummary & CleanupFiles

const invalid = (text: string) => failMigration('CLEANUP_INVALID', text)
/**
 * Safe integers only, so negative, fractional and NaN values fail, as do sizes too large to be
 * added exactly.
 */
const isCount = (value: unknown, min = 0): value is number => Number.isSafeInteger(value) && (value as number) >= min
const manifestPathOf = (transactionId: string) => join(MANIFEST_FOLDER, `${transactionId}.json`)
const inventoryDigestOf = ({ runtimeFiles, providerFiles }: CleanupFiles) =>
  digest('assistant-central-cleanup-inventory-v1', { runtimeFiles, providerFiles })

function cleanRuntimeEntry(value: unknown): RuntimeFileEntry {
  const { relativePath: given, byteLength, digest: hash } = asRecord(value)
  // Normalizing comes before the test for leaving the folder, so that detours cannot hide it:
  // 'runs/../../x' becomes '../x' and is refused, while 'runs/./x' becomes 'runs/x' and is kept. A
  // name such as '..x' stays allowed, since only '..' itself or '..' with a separator leads out.
  const relativePath = typeof given === 'string' && given !== '' ? normalize(given) : ''
  const leaves = relativePath === '..' || relativePath.startsWith(`..${sep}`)
  const isInside = relativePath !== '' && relativePath !== '.' && !isAbsolute(relativePath) && !leaves
  if (!isInside || !isCount(byteLength) || !matches(hash, HEX64_PATTERN)) return invalid('cleanup entry is invalid')
  return { relativePath, byteLength, digest: hash }
}

function cleanProviderEntry(value: unknown): ProviderFileEntry {
  const { fileName, byteLength, digest: hash } = asRecord(value)
  const isEntry = matches(fileName, PROVIDER_FILE) && isCount(byteLength) && matches(hash, HEX64_PATTERN)
  return isEntry ? { fileName, byteLength, digest: hash } : invalid('cleanup entry is invalid')
}

function cleanFiles({ runtimeFiles, providerFiles }: UnknownRecord): CleanupFiles {
  if (!Array.isArray(runtimeFiles) || !Array.isArray(providerFiles)) {
    return invalid('cleanup manifest fields are invalid')
  }
  const files = {
    runtimeFiles: runtimeFiles.map(cleanRuntimeEntry),
    providerFiles: providerFiles.map(cleanProviderEntry),
  }
  // Compared in lower case because 'Runs/a' and 'runs/a' can be one file on some file systems and
  // would then be counted twice. Provider names need no such step, as their pattern admits lower
  // case only.
  const paths = new Set(files.runtimeFiles.map(({ relativePath }) => relativePath.toLowerCase()))
  const names = new Set(files.providerFiles.map(({ fileName }) => fileName))
  const isDistinct = paths.size === files.runtimeFiles.length && names.size === files.providerFiles.length
  return isDistinct ? files : invalid('cleanup proof contains duplicate entries')
}

const bytesOf = ({ runtimeFiles, providerFiles }: CleanupFiles) => bytesIn(runtimeFiles) + bytesIn(providerFiles)

/**
 * Checks a summary both before it is written and after it is read, so the two sides keep the same
 * rules. The id must be the one that the caller asked for; a proof stored under another id's file
 * name is refused.
 */
function cleanSummary(value: UnknownRecord, expectedTransactionId: string): CleanupSummary {
  const { transactionId, manifestHostRoot: hostRoot } = value
  const isSummary =
    value.schema === SUMMARY_SCHEMA &&
    isTransactionId(transactionId) &&
    transactionId === expectedTransactionId &&
    matches(value.canvasScopeDigest, HEX64_PATTERN) &&
    matches(value.targetPathHash, HEX64_PATTERN) &&
    isOneOf(value.state, STATES) &&
    !('runtimeFiles' in value || 'providerFiles' in value)
  if (!isSummary) return invalid('cleanup proof fields are invalid')
  const manifestRelativePath = manifestPathOf(transactionId)
  const isManifest =
    typeof hostRoot === 'string' &&
    isAbsolute(hostRoot) &&
    value.manifestHostRootHash === sha256(resolve(hostRoot)) &&
    typeof value.manifestRelativePath === 'string' &&
    normalize(value.manifestRelativePath) === manifestRelativePath &&
    matches(value.manifestDigest, HEX64_PATTERN) &&
    matches(value.inventoryDigest, HEX64_PATTERN) &&
    isCount(value.manifestBytes, 1) &&
    isCount(value.totalBytes)
  if (!isManifest) return invalid('cleanup manifest identity is invalid')
  // Replaces the two paths with their normalized forms; the other fields are carried over as they
  // are.
  return { ...(value as unknown as CleanupSummary), manifestHostRoot: resolve(hostRoot), manifestRelativePath }
}

function readManifest(summary: CleanupSummary): CleanupFiles {
  const path = join(summary.manifestHostRoot, summary.manifestRelativePath)
  const stat = linkStatus(path)
  // The size is compared before the file is read, so a file of the wrong length is never loaded.
  // The stat gives a bigint, hence the conversion.
  if (!isSingleLinkFile(stat) || stat.size !== BigInt(summary.manifestBytes)) {
    return invalid('assistant cleanup manifest is not an ordinary proved file')
  }
  const text = readFileSync(path, 'utf8')
  // The text is parsed only once its digest fits the summary.
  if (sha256(text) !== summary.manifestDigest) return invalid('assistant cleanup manifest digest differs from receipt')
  const manifest: unknown = JSON.parse(text)
  const isOfSummary =
    isRecord(manifest) && manifest.schema === MANIFEST_SCHEMA && manifest.transactionId === summary.transactionId
  if (!isOfSummary) return invalid('cleanup manifest fields are invalid')
  const files = cleanFiles(manifest)
  // The digest proves the text, this proves the content: the cleaned lists must still add up to
  // the total and give the inventory digest in the summary.
  const isProven = bytesOf(files) === summary.totalBytes && inventoryDigestOf(files) === summary.inventoryDigest
  return isProven ? files : invalid('cleanup manifest inventory differs from receipt')
}

export function createCleanupProofs(ledgerRoot: string, legacyRoot: string) {
  const folder = join(ledgerRoot, 'cleanup-proofs')

  function readSummary(transactionId: string): CleanupSummary {
    if (!isTransactionId(transactionId)) return invalid('cleanup transaction identity is invalid')
    const value = readJsonFileStrict(join(folder, `${transactionId}.json`), 'assistant cleanup proof')
    return cleanSummary(value, transactionId)
  }

  function write<Value extends CleanupSummary & Partial<CleanupFiles>>(value: Value): Value {
    // Callers may pass a whole proof, as when only its state changes. The lists are taken off
    // before the summary is checked and written, and are still there in the returned value.
    const { runtimeFiles: _runtime, providerFiles: _provider, ...facts } = value
    const summary = cleanSummary({ ...facts }, value.transactionId)
    const text = `${canonicalJson(summary)}\n`
    // The limit itself is excluded: 16,383 bytes pass, 16,384 do not.
    if (Buffer.byteLength(text) >= MAX_SUMMARY_BYTES) invalid('global assistant cleanup receipt is not bounded')
    writeReceipt(folder, summary.transactionId, text)
    return { ...value, ...summary }
  }

  const read = (transactionId: string): CleanupProof => {
    const summary = readSummary(transactionId)
    return deepFreeze({ ...summary, ...readManifest(summary) })
  }

  /** One that can no longer be proven is shown as such, and never released. */
  function listed(transactionId: string): CleanupListing | null {
    // Tries the full proof first, then the summary alone. With a damaged manifest the entry still
    // appears, with its byte total but in the state recovery-required; with an unreadable summary
    // it is left out of the list.
    const proof = orNull(() => read(transactionId))
    const summary = proof ?? orNull(() => readSummary(transactionId))
    if (!summary) return null
    const state = proof?.state ?? 'recovery-required'
    const { totalBytes } = summary
    return { transactionId, kind: 'assistant', state, sourcePath: legacyRoot, targetPath: '', totalBytes }
  }

  return Object.freeze({
    folder,
    read,
    write,
    /** The manifest first: a crash between the two leaves one that no proof names. */
    writeDetailed(facts: CleanupFacts, given: CleanupFiles): CleanupProof {
      const { transactionId } = facts
      // Everything below uses the cleaned lists, so the digests written are the ones that a reader
      // will compute after its own cleaning.
      const files = cleanFiles({ ...given })
      if (bytesOf(files) !== facts.totalBytes) invalid('cleanup proof byte count is invalid')
      // The id becomes a file name in the next step, so it has to be checked before it is used in
      // a path.
      if (!isTransactionId(transactionId)) invalid('cleanup transaction identity is invalid')
      const text = `${canonicalJson({ schema: MANIFEST_SCHEMA, transactionId, ...files })}\n`
      writeReceipt(join(ledgerRoot, MANIFEST_FOLDER), transactionId, text)
      const manifestHostRoot = resolve(ledgerRoot)
      return write({
        ...facts,
        schema: SUMMARY_SCHEMA,
        manifestHostRoot,
        manifestHostRootHash: sha256(manifestHostRoot),
        manifestRelativePath: manifestPathOf(transactionId),
        manifestDigest: sha256(text),
        manifestBytes: Buffer.byteLength(text),
        inventoryDigest: inventoryDigestOf(files),
        ...files,
      })
    },
    /** Of an attempt that published nothing. */
    discard(transactionId: string): void {
      // The summary goes first, the reverse of writing, so an interruption between the two cannot
      // leave a summary whose manifest is gone. Files already absent are no error.
      for (const path of [join(folder, `${transactionId}.json`), join(ledgerRoot, manifestPathOf(transactionId))]) {
        rmSync(path, { force: true })
      }
    },
    list(): readonly CleanupListing[] {
      // Before the first proof is written there is no folder, which means an empty list.
      if (!linkStatusIfPresent(folder)) return []
      const entries = readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isFile())
      const ids = entries.flatMap(({ name }) => (name.endsWith('.json') ? [name.slice(0, -'.json'.length)] : []))
      // Names that are no transaction ids are passed over; sorting by id makes the order
      // independent of the file system.
      const proofs = ids.filter(isTransactionId).map(listed)
      return proofs.filter((proof) => proof !== null).sort((a, b) => compareTexts(a.transactionId, b.transactionId))
    },
  })
}

export type CleanupProofs = ReturnType<typeof createCleanupProofs>
