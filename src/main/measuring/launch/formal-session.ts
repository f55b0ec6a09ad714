/*
 * Reads the plan of a measuring session from a JSON file and ties it to the canvas that was really
 * loaded. Loading goes from path to resolved file to bytes to checked fields, and adds a hash of
 * the bytes. Binding checks those fields again, compares the canvas digest, and recomputes one
 * hash over the cohort, scenario and source digests. Each step refuses by throwing an error with
 * the same opening, so a caller gets either a frozen, fully checked object or an exception.
 */
import { readFileSync, realpathSync, statSync } from 'node:fs'
import nodePath, { type PlatformPath } from 'node:path'
import { sha256 } from '#primitives'
import { isOneOf, isRecord, pickMembers, type UnknownRecord } from '#shared/kit/values.ts'
import {
  CANVAS_PERFORMANCE_LAYOUT_PROFILE_IDS,
  CANVAS_PERFORMANCE_WINDOW_PROFILE_IDS,
  type LayoutProfileId,
  type WindowProfileId,
} from '#shared/measuring/ids.ts'
import type { LocalWorkflowSource } from '../source/local-source.ts'

export const CANVAS_FORMAL_SESSION_SCHEMA_VERSION = 'spec036-formal-session-v1'
export const CANVAS_FORMAL_SESSION_SOURCE_BINDING = 'verified-local-workflow'

const COPY_MODES = ['disposable-edit', 'readonly-performance'] as const
const PLAYBACK_PROFILES = ['no-playback', 'real-video-playback', 'real-video-and-audio-playback'] as const
const LARGEST_FILE_BYTES = 65_536

/**
 * In small letters because the root is lowered before the comparison. Under POSIX path rules the
 * root is `/`, so no file passes there.
 */
const PRIVATE_VOLUME = 'd:\\'
/**
 * Matches the hex pattern like a real digest, so it needs a check of its own.
 */
const ZERO_DIGEST = '0'.repeat(64)

/** What one session was planned to measure, as a file written outside the application says it. */
interface FormalSessionFields {
  readonly schemaVersion: typeof CANVAS_FORMAL_SESSION_SCHEMA_VERSION
  readonly sessionId: string
  readonly cohortId: string
  readonly scenarioVersion: string
  readonly copyMode: (typeof COPY_MODES)[number]
  readonly windowProfile: WindowProfileId
  readonly layoutProfile: LayoutProfileId
  readonly inputProfile: string
  readonly playbackProfile: (typeof PLAYBACK_PROFILES)[number]
  readonly sourceTupleHash: string
  readonly workingCopyHash: string
  /**
   * Null for `readonly-performance`, a digest for `disposable-edit`; the key itself must be
   * present in both cases.
   */
  readonly expectedSemanticDeltaHash: string | null
}

export interface CanvasFormalSessionManifest extends FormalSessionFields {
  /** Of the file's bytes. */
  readonly manifestHash: string
}

/**
 * The added member records in the type that binding has succeeded, so code that needs a verified
 * session can ask for this type.
 */
export interface BoundFormalSession extends CanvasFormalSessionManifest {
  readonly sourceBinding: typeof CANVAS_FORMAL_SESSION_SOURCE_BINDING
}

/**
 * `satisfies` catches a misspelt name but not a missing one. A field added to the interface and
 * forgotten here would make every manifest that carries it fail the strict check.
 */
const FIELDS = [
  'schemaVersion',
  'sessionId',
  'cohortId',
  'scenarioVersion',
  'copyMode',
  'windowProfile',
  'layoutProfile',
  'inputProfile',
  'playbackProfile',
  'sourceTupleHash',
  'workingCopyHash',
  'expectedSemanticDeltaHash',
] as const satisfies readonly (keyof FormalSessionFields)[]

/** Small letters, digits and inner hyphens, after the prefix. */
const identifier = (length: number, prefix = '') =>
  new RegExp(`^${prefix}(?=.{1,${length}}$)[a-z0-9](?:[a-z0-9-]*[a-z0-9])?$`)
const ANONYMOUS = identifier(80)
/**
 * The length counts only what follows the prefix: 8 characters plus at most 72 gives 80 in all. A
 * single character is enough, while `spec036-a-` fails because the last one must be a letter or
 * digit.
 */
const SESSION = identifier(72, 'spec036-')
const COHORT = identifier(68, 'spec0(?:29|33|35|36)-')

/**
 * The `never` return type lets the compiler treat the value as checked after each `if (...)
 * refuse(...)`.
 */
function refuse(reason: string): never {
  throw new Error(`Invalid Spec 036 formal session manifest: ${reason}`)
}

function assertIdentifier(value: unknown, name: string, form: RegExp): void {
  if (typeof value !== 'string' || !form.test(value)) refuse(`${name} must be an anonymous identifier`)
}

function assertChoice(value: unknown, name: string, choices: readonly string[]): void {
  if (!isOneOf(value, choices)) refuse(`${name} is unsupported`)
}

function assertDigest(value: unknown, name: string): asserts value is string {
  if (typeof value !== 'string' || !/^[0-9a-f]{64}$/.test(value)) {
    refuse(`${name} must be a lowercase sha256 digest`)
  }
  if (value === ZERO_DIGEST) refuse(`${name} must not be the zero digest`)
}

export function validateCanvasFormalSessionManifest(value: unknown): FormalSessionFields {
  if (!isRecord(value)) refuse('root must be an object')
  const keys = Object.keys(value)
  // Object keys are distinct, so twelve keys that are all known must be exactly the twelve fields.
  // A missing field changes the count, and an unknown one fails the name check.
  if (keys.length !== FIELDS.length || !keys.every((key) => isOneOf(key, FIELDS))) {
    refuse('fields do not match the strict contract')
  }
  const { copyMode, expectedSemanticDeltaHash } = value
  if (value['schemaVersion'] !== CANVAS_FORMAL_SESSION_SCHEMA_VERSION) refuse('schemaVersion is unsupported')
  assertIdentifier(value['sessionId'], 'sessionId', SESSION)
  assertIdentifier(value['cohortId'], 'cohortId', COHORT)
  assertIdentifier(value['scenarioVersion'], 'scenarioVersion', ANONYMOUS)
  assertChoice(copyMode, 'copyMode', COPY_MODES)
  assertChoice(value['windowProfile'], 'windowProfile', CANVAS_PERFORMANCE_WINDOW_PROFILE_IDS)
  assertChoice(value['layoutProfile'], 'layoutProfile', CANVAS_PERFORMANCE_LAYOUT_PROFILE_IDS)
  assertIdentifier(value['inputProfile'], 'inputProfile', ANONYMOUS)
  assertChoice(value['playbackProfile'], 'playbackProfile', PLAYBACK_PROFILES)
  assertDigest(value['sourceTupleHash'], 'sourceTupleHash')
  assertDigest(value['workingCopyHash'], 'workingCopyHash')
  if (copyMode === 'disposable-edit') assertDigest(expectedSemanticDeltaHash, 'expectedSemanticDeltaHash')
  else if (expectedSemanticDeltaHash !== null) {
    refuse('readonly-performance must not declare expectedSemanticDeltaHash')
  }
  // The cast holds only because every field was checked above. All values are strings or null, so
  // a shallow freeze is enough to fix the whole object.
  return Object.freeze(pickMembers(value as unknown as FormalSessionFields, FIELDS))
}

/** Where the manifest is looked for. */
export interface ManifestFiles {
  /**
   * Path rules can be replaced along with file access, so Windows paths can be judged on another
   * system.
   */
  readonly paths: Pick<PlatformPath, 'isAbsolute' | 'extname' | 'parse'>
  readonly realPath: (path: string) => string
  readonly status: (path: string) => { readonly size: number; readonly isFile: () => boolean }
  readonly read: (path: string) => Uint8Array
}

const SYSTEM_FILES: ManifestFiles = {
  paths: nodePath,
  realPath: realpathSync.native,
  status: statSync,
  read: readFileSync,
}

/**
 * Replaces whatever the step throws with one fixed reason. A step must therefore not call `refuse`
 * itself, or its own reason would be lost.
 */
function orRefuse<Value>(step: () => Value, reason: string): Value {
  try {
    return step()
  } catch {
    return refuse(reason)
  }
}

export function loadCanvasFormalSessionManifest(path: unknown, files = SYSTEM_FILES): CanvasFormalSessionManifest {
  const { paths } = files
  if (typeof path !== 'string' || path.trim() === '') refuse('path is required')
  // Judges the name as it was given, so `C:\link.JSON` passes here; the volume is judged on the
  // resolved path.
  if (!paths.isAbsolute(path) || paths.extname(path).toLowerCase() !== '.json') {
    refuse('path must name an absolute JSON file')
  }
  const resolved = orRefuse(() => files.realPath(path), 'file cannot be resolved')
  // Comes after links are resolved: a link on C that leads to D is accepted, and a name on D that
  // leads to E is refused.
  if (paths.parse(resolved).root.toLowerCase() !== PRIVATE_VOLUME) {
    refuse('file must live on the D: private session volume')
  }
  const status = orRefuse(() => files.status(resolved), 'file cannot be inspected')
  // The size is checked before reading, so a file reported as too large is not loaded. 65,536
  // bytes pass and 65,537 do not.
  if (!status.isFile() || status.size < 1 || status.size > LARGEST_FILE_BYTES) {
    refuse('file must be a non-empty JSON file no larger than 64 KiB')
  }
  const bytes = orRefuse(() => files.read(resolved), 'file cannot be read')
  const parsed = orRefuse((): unknown => JSON.parse(Buffer.from(bytes).toString('utf8')), 'file is not valid JSON')
  // Validation stays outside `orRefuse` so that its precise reason reaches the caller. The hash
  // covers the raw bytes, so a change of spacing alone gives another `manifestHash`.
  return Object.freeze({ ...validateCanvasFormalSessionManifest(parsed), manifestHash: sha256(bytes) })
}

/**
 * This order goes into the tuple hash; rearranging the names would make existing manifests fail to
 * bind.
 */
const TUPLE_DIGESTS = ['workflowSha256', 'draftSha256', 'referenceManifestSha256'] as const

export interface SourceTuple extends Readonly<Record<(typeof TUPLE_DIGESTS)[number], string>> {
  readonly cohortId: string
  readonly scenarioVersion: string
}

export function buildCanvasFormalSessionSourceTupleHash(tuple: SourceTuple): string {
  if (!isRecord(tuple)) refuse('source tuple input must be an object')
  const { cohortId, scenarioVersion } = tuple
  assertIdentifier(cohortId, 'cohortId', COHORT)
  assertIdentifier(scenarioVersion, 'scenarioVersion', ANONYMOUS)
  for (const name of TUPLE_DIGESTS) assertDigest(tuple[name], name)
  const pieces = [cohortId, ...TUPLE_DIGESTS.map((name) => tuple[name]), scenarioVersion]
  // Each piece is written with its byte length and a closing NUL, so `spec035-a` becomes
  // `9:spec035-a\0`. This keeps the borders between pieces fixed: moving a character from one to
  // the next changes the hashed text.
  return sha256(pieces.map((piece) => `${Buffer.byteLength(piece)}:${piece}\0`).join(''))
}

/** Proves that the loaded canvas and its media are the ones that the session was planned for. */
export function bindCanvasFormalSessionToLocalWorkflow(
  manifest: CanvasFormalSessionManifest,
  source: Pick<LocalWorkflowSource, 'integrity'>,
): BoundFormalSession {
  if (!isRecord(manifest)) refuse('loaded manifest is unavailable')
  // The hash is taken off first because strict validation would refuse it as a thirteenth field.
  // Any other addition stays in `rest` and is refused, including the `sourceBinding` of a session
  // bound before.
  const { manifestHash, ...rest } = manifest
  const fields = validateCanvasFormalSessionManifest(rest)
  assertDigest(manifestHash, 'manifestHash')
  const integrity: UnknownRecord | undefined = isRecord(source?.integrity) ? { ...source.integrity } : undefined
  if (!integrity) refuse('loaded working copy identity is unavailable')
  const { workflowSha256, draftSha256, mediaManifestSha256 } = integrity
  // The `loaded.` prefix tells a bad digest of the canvas from a bad one in the manifest.
  assertDigest(workflowSha256, 'loaded.workflowSha256')
  assertDigest(draftSha256, 'loaded.draftSha256')
  assertDigest(mediaManifestSha256, 'loaded.mediaManifestSha256')
  // Checked before the tuple hash to give the more exact reason. The manifest has no separate
  // field for the draft or media digest, so a difference there shows up only in the tuple hash.
  if (fields.workingCopyHash !== workflowSha256) refuse('workingCopyHash does not match the loaded working copy')
  // The loaded media digest takes the place of `referenceManifestSha256`. The remaining fields
  // spread in here do not affect the hash, which picks its five pieces by name.
  const tuple = { ...fields, workflowSha256, draftSha256, referenceManifestSha256: mediaManifestSha256 }
  if (buildCanvasFormalSessionSourceTupleHash(tuple) !== fields.sourceTupleHash) {
    refuse('sourceTupleHash does not match the loaded working copy tuple')
  }
  return Object.freeze({ ...fields, manifestHash, sourceBinding: CANVAS_FORMAL_SESSION_SOURCE_BINDING })
}
