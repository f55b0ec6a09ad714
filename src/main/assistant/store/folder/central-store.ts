/*
 * Offers two separate readings of one root folder. The state reader joins an inventory taken from
 * disk with a business snapshot from the store and lets the shared classifier choose the state.
 * The fingerprint walks three fixed folders, their members and the members' children, turns what
 * it finds into nested arrays and hashes them at the end. A null from a lower level makes the
 * whole fingerprint null, while the record counter shared by the walk ends it by throwing, so a
 * caller meets two different outcomes for an unusable folder and an oversized one.
 */
import type { BigIntStats } from 'node:fs'
import { lstat, readdir, readFile } from 'node:fs/promises'
import { isAbsolute, join, resolve } from 'node:path'
import { digest } from '#shared/kit/canonical-json.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { type CanvasScope, canvasScope, type ThreadScope } from '#shared/kit/runtime-scopes.ts'
import { compareTexts } from '#shared/kit/values.ts'
import { mapBounded } from '#shared/kit/waiting.ts'
import type { RuntimeStore } from '../types.ts'
import { businessSnapshot } from './business-snapshot.ts'
import {
  type BusinessState,
  classifyExactAssistantRuntimeBusinessState,
  discoverExactRuntimeThreadScopes,
  FIRST_JOURNAL_FILE,
  inspectExactAssistantRuntimeData,
} from './runtime-inventory.ts'

// Earlier versions kept the conversations of all canvases in one central folder. What is still there of a canvas, and
// whether anything there has changed since somebody looked.

export const CENTRAL_MEMBERSHIP_FINGERPRINT_LIMIT_CODE = 'ASSISTANT_CENTRAL_MEMBERSHIP_FINGERPRINT_LIMIT_EXCEEDED'

/**
 * The order goes into the digest, so changing it changes the fingerprint of an untouched folder.
 */
const CENTRAL_MEMBER_DIRECTORIES = ['migrations', 'runs', 'threads'] as const
const MAX_CENTRAL_DIRECTORY_MEMBERS = 16_384
const MAX_CENTRAL_MEMBER_CHILDREN = 256
const MAX_CENTRAL_MANIFEST_BYTES = 1_048_576
const CENTRAL_METADATA_CONCURRENCY = 32
const MAX_CENTRAL_FINGERPRINT_RECORDS = 8_192

export const discoverExactCentralThreadScopes = (legacyRoot: string, canvas: CanvasScope): readonly ThreadScope[] =>
  discoverExactRuntimeThreadScopes(legacyRoot, canvas)

export function createAssistantCentralBusinessStateReaderV1({
  legacyBundle,
  legacyRoot,
}: {
  readonly legacyBundle: Pick<RuntimeStore, 'threadStore' | 'runStore'>
  readonly legacyRoot: string
}) {
  // A failed snapshot becomes null, which the classifier cannot match with any thread count and
  // therefore reports as ambiguous.
  async function snapshotOf(canvas: CanvasScope) {
    try {
      const threadScopes = discoverExactCentralThreadScopes(legacyRoot, canvas)
      return await businessSnapshot(legacyBundle, canvas, { threadScopes })
    } catch {
      return null
    }
  }

  return async function centralBusinessStateFor(
    scope: CanvasScope,
  ): Promise<Exclude<BusinessState, 'migration-proven'>> {
    const canvas = canvasScope(scope)
    const found = inspectExactAssistantRuntimeData(legacyRoot, canvas)
    // The ambiguity is masked here so that the classifier still looks at the threads. Otherwise
    // one stray entry of unknown origin would hide that this canvas has live data. With
    // migrationProven false the classifier cannot answer 'migration-proven', which is what the
    // cast relies on.
    const state = classifyExactAssistantRuntimeBusinessState({
      inventory: { ...found, hasAmbiguousData: false },
      businessSnapshot: await snapshotOf(canvas),
      migrationProven: false,
    }) as Exclude<BusinessState, 'migration-proven'>
    // The masked ambiguity returns here: 'empty' or 'deleted-only' cannot be relied on beside
    // unattributed data, but live data stays live whatever lies next to it.
    return found.hasAmbiguousData && state !== 'active-business-data' ? 'ambiguous' : state
  }
}

/**
 * The values become strings because a bigint has no JSON form. Access time is left out, so merely
 * reading the files does not move the digest.
 */
const metadataTuple = (stat: BigIntStats): readonly string[] => [
  stat.isDirectory() ? 'directory' : stat.isFile() ? 'file' : 'other',
  ...[stat.dev, stat.ino, stat.size, stat.nlink, stat.mtimeNs, stat.ctimeNs].map(String),
]

type Charge = (records: number) => void
/** Null for whatever cannot be summarised. */
type Summary = readonly unknown[] | null

async function namesIn(path: string, limit: number, charge: Charge, own: number): Promise<readonly string[] | null> {
  const names = await readdir(path).catch(() => null)
  if (!names) return null
  // A listing over its own limit is charged more than the whole budget, so the walk stops before
  // any entry is inspected: 300 children against 256 are charged as 8193 records.
  charge(names.length > limit ? MAX_CENTRAL_FINGERPRINT_RECORDS + 1 : names.length + own)
  // The order of readdir is not guaranteed; sorting gives an unchanged folder the same digest each
  // time.
  return names.sort(compareTexts)
}

async function readManifestDigest(path: string, { size }: BigIntStats): Promise<string | null> {
  if (size < 1n || size > MAX_CENTRAL_MANIFEST_BYTES) return null
  const bytes = await readFile(path).catch(() => null)
  // A failed read counts as length -1, which no size equals. A file that grew or shrank since the
  // lstat is refused as well.
  if (BigInt(bytes?.length ?? -1) !== size) return null
  return digest('assistant-central-manifest-content-v1', bytes!.toString('base64'))
}

async function summariseChild(member: string, name: string, isJournal: boolean): Promise<Summary> {
  const path = join(member, name)
  const stat = await lstat(path, { bigint: true }).catch(() => null)
  // lstat does not follow symbolic links, so a link is neither file nor directory here, and a file
  // with a second hard link is refused too.
  if (!stat || !(stat.isDirectory() || (stat.isFile() && stat.nlink === 1n))) return null
  const isManifest = isJournal && stat.isFile() && name === 'manifest.json'
  // The empty string means that only metadata counts for this child; null is kept for a manifest
  // that could not be read.
  const content = isManifest ? await readManifestDigest(path, stat) : ''
  return content === null ? null : [name, ...metadataTuple(stat), content]
}

async function summariseMember(folder: string, name: string, isJournal: boolean, charge: Charge): Promise<Summary> {
  const path = join(folder, name)
  const stat = await lstat(path, { bigint: true }).catch(() => null)
  if (!stat?.isDirectory()) return null
  const names = await namesIn(path, MAX_CENTRAL_MEMBER_CHILDREN, charge, 0)
  if (!names) return null
  const children = await mapBounded(names, CENTRAL_METADATA_CONCURRENCY, (child) =>
    summariseChild(path, child, isJournal),
  )
  const isFile = (wanted: string) => children.some((child) => child?.[0] === wanted && child[1] === 'file')
  // A thread or run folder must hold both its first journal file and its manifest. Members of
  // 'migrations' only need children that can be summarised.
  if (children.includes(null) || (isJournal && !(isFile(FIRST_JOURNAL_FILE) && isFile('manifest.json')))) return null
  return [name, ...metadataTuple(stat), children]
}

async function summariseFolder(root: string, name: string, charge: Charge): Promise<Summary> {
  const path = join(root, name)
  let stat: BigIntStats
  try {
    stat = await lstat(path, { bigint: true })
  } catch (error) {
    // Absence is a state of its own and is recorded, so the later creation of the folder changes
    // the digest. Other failures say nothing certain and give null.
    return errorCode(error) === 'ENOENT' ? [name, 'missing'] : null
  }
  if (!stat.isDirectory()) return null
  const names = await namesIn(path, MAX_CENTRAL_DIRECTORY_MEMBERS, charge, 1)
  if (!names) return null
  const members = await mapBounded(names, CENTRAL_METADATA_CONCURRENCY, (member) =>
    summariseMember(path, member, name !== 'migrations', charge),
  )
  return members.includes(null) ? null : [name, ...metadataTuple(stat), ...members]
}

/** One digest over the metadata of the central folder. Null when it cannot be summarised. */
export async function readAssistantCentralMembershipFingerprintV1(legacyRoot: string): Promise<string | null> {
  if (typeof legacyRoot !== 'string' || !isAbsolute(legacyRoot)) return null
  // One counter serves all three folders, so the limit holds for the whole walk. The catches below
  // surround only file calls, which lets the thrown limit code reach the caller instead of turning
  // into null.
  let records = 0
  function charge(count: number): void {
    records += count
    if (records > MAX_CENTRAL_FINGERPRINT_RECORDS) {
      throw codedError(CENTRAL_MEMBERSHIP_FINGERPRINT_LIMIT_CODE, 'central membership is too large')
    }
  }
  const folders: Summary[] = []
  for (const name of CENTRAL_MEMBER_DIRECTORIES) {
    const folder = await summariseFolder(resolve(legacyRoot), name, charge)
    if (!folder) return null
    folders.push(folder)
  }
  return digest('assistant-central-membership-fingerprint-v1', folders)
}
