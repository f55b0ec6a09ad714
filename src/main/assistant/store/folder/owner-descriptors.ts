/*
 * Stores one JSON record per canvas identity, in a file named by a hash of that identity. Creation
 * and reading share one validator, which rebuilds the record from checked parts and compares its
 * digest, so altered content is refused instead of repaired. Creation looks for an existing record
 * first, writes only when there is none, and returns what it reads back. Reading a single identity
 * separates absence, which gives null, from damage, which throws; the search across all names
 * skips what it cannot read.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { isAbsolute, join, resolve } from 'node:path'
import { sha256 } from '#primitives'
import { canonicalJson, deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, matches, orNull } from '#shared/kit/records.ts'
import { type CanvasScope, canvasScope } from '#shared/kit/runtime-scopes.ts'
import { asText, isOneOf, isRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { WORKFLOW_FILE_SUFFIX } from '#shared/bridge/workflow-payload.ts'
import { makeFolder } from '#main/platform/files/folders.ts'
import { replaceFileDurable } from '#main/platform/files/atomic-publish.ts'
import { isSingleLinkFile, isSingleName, linkStatus, linkStatusIfPresent } from '#main/platform/files/paths.ts'
import { prettyJson } from '#main/platform/files/scoped-files.ts'

// Each canvas that keeps assistant data in a folder says so there once, with the scope under which the data is stored.

export const DESCRIPTOR_SCHEMA = 'assistant-owned-canvas-v1'

const SOURCES = ['new', 'legacy-central-migration', 'folder-copy'] as const
const STORAGE_KINDS = ['project', 'personal'] as const
/**
 * A stored record must have exactly these keys, apart from migrationTransactionId, which may be
 * added when it has a value.
 */
const FIELDS = [
  'canvasId',
  'createdAt',
  'descriptorDigest',
  'schema',
  'source',
  'storageKind',
  'storedCanvasScope',
  'version',
  'workflowFileName',
] as const
const MAX_CANVAS_ID_LENGTH = 128
/**
 * Checks only the length and the characters, not where the hyphens stand.
 */
const TRANSACTION_PATTERN = /^[0-9a-f-]{36}$/i

export interface CanvasOwnerIdentity {
  readonly storageKind: (typeof STORAGE_KINDS)[number]
  readonly canvasId: string
  readonly workflowFileName: string
}

export interface OwnedCanvasDescriptor extends CanvasOwnerIdentity {
  readonly schema: typeof DESCRIPTOR_SCHEMA
  readonly version: 1
  readonly storedCanvasScope: CanvasScope
  readonly createdAt: number
  readonly source: (typeof SOURCES)[number]
  readonly migrationTransactionId?: string
  readonly descriptorDigest: string
}

export interface DescriptorCreation extends CanvasOwnerIdentity {
  readonly storedCanvasScope: CanvasScope
  /**
   * Without it the clock decides. Since the time is part of the comparison with an existing
   * record, a caller that repeats a creation must pass the time of the first one, or it meets a
   * conflict.
   */
  readonly createdAt?: number
  readonly source?: OwnedCanvasDescriptor['source']
  readonly migrationTransactionId?: string
}

type Fault =
  | 'ROOT_INVALID'
  | 'IDENTITY_INVALID'
  | 'WORKFLOW_INVALID'
  | 'FILE_INVALID'
  | 'INVALID'
  | 'FIELDS_INVALID'
  | 'SCOPE_INVALID'
  | 'TRANSACTION_INVALID'
  | 'DIGEST_INVALID'

function ensure(condition: unknown, fault: Fault): asserts condition {
  if (!condition) throw codedError(`ASSISTANT_OWNED_DESCRIPTOR_${fault}`)
}

/**
 * Both the file path and the record are made from this trimmed form, so spaces around an id cannot
 * lead to a second file. Text that is empty after trimming is refused.
 */
function safeIdentity(value: UnknownRecord | CanvasOwnerIdentity): CanvasOwnerIdentity {
  const { storageKind } = value
  const canvasId = trimmedText(value.canvasId)
  ensure(isOneOf(storageKind, STORAGE_KINDS) && canvasId && canvasId.length <= MAX_CANVAS_ID_LENGTH, 'IDENTITY_INVALID')
  const workflowFileName = trimmedText(value.workflowFileName)
  ensure(isSingleName(workflowFileName) && workflowFileName.endsWith(WORKFLOW_FILE_SUFFIX), 'WORKFLOW_INVALID')
  return Object.freeze({ storageKind, canvasId, workflowFileName })
}

function storedScope(value: unknown, { canvasId }: CanvasOwnerIdentity): CanvasScope {
  const scope = canvasScope(value)
  // A scope without workflowId is accepted; one that has it must repeat the canvas id there.
  ensure(scope.canvasId === canvasId && (scope.workflowId ?? canvasId) === canvasId, 'SCOPE_INVALID')
  return scope
}

function hasExactFields(record: UnknownRecord): boolean {
  // The test is for a value, not for the key: an empty migrationTransactionId leaves nine expected
  // keys against ten present, and the record is refused.
  const expected: readonly string[] = record.migrationTransactionId ? [...FIELDS, 'migrationTransactionId'] : FIELDS
  const keys = Object.keys(record)
  return keys.length === expected.length && keys.every((key) => expected.includes(key))
}

/**
 * The digest covers all other fields and cannot include itself, so it is added last. Freezing
 * keeps content and digest in step.
 */
const withDigest = (content: Omit<OwnedCanvasDescriptor, 'descriptorDigest'>): OwnedCanvasDescriptor =>
  deepFreeze({ ...content, descriptorDigest: digest('assistant-owned-canvas-descriptor-v1', content) })

/**
 * Throws at the first fault and otherwise returns a rebuilt, frozen copy, not the value passed in.
 * The digest comes last because it is computed over the parts that were checked before it.
 */
export function exactDescriptor(value: unknown): OwnedCanvasDescriptor {
  ensure(isRecord(value), 'INVALID')
  ensure(hasExactFields(value), 'FIELDS_INVALID')
  const identity = safeIdentity(value)
  const storedCanvasScope = storedScope(value.storedCanvasScope, identity)
  const { schema, version, source, createdAt } = value
  const isKnown = schema === DESCRIPTOR_SCHEMA && version === 1 && isOneOf(source, SOURCES)
  ensure(isKnown && Number.isSafeInteger(createdAt) && (createdAt as number) >= 0, 'INVALID')
  const migrationTransactionId = asText(value.migrationTransactionId)
  const isNamed = !value.migrationTransactionId || matches(migrationTransactionId, TRANSACTION_PATTERN)
  ensure(isNamed, 'TRANSACTION_INVALID')
  const descriptor = withDigest({
    schema: DESCRIPTOR_SCHEMA,
    version: 1,
    ...identity,
    storedCanvasScope,
    createdAt: createdAt as number,
    source,
    ...(migrationTransactionId && { migrationTransactionId }),
  })
  ensure(value.descriptorDigest === descriptor.descriptorDigest, 'DIGEST_INVALID')
  return descriptor
}

/**
 * More lenient than the validator about two inputs: a createdAt that is no safe integer gives way
 * to the clock, and an unknown source becomes 'new'.
 */
function describe(input: DescriptorCreation, now: () => number): OwnedCanvasDescriptor {
  const identity = safeIdentity(input)
  const { source, createdAt, migrationTransactionId } = input
  const descriptor = withDigest({
    schema: DESCRIPTOR_SCHEMA,
    version: 1,
    ...identity,
    storedCanvasScope: storedScope(input.storedCanvasScope, identity),
    createdAt: Number.isSafeInteger(createdAt) ? createdAt! : now(),
    source: isOneOf(source, SOURCES) ? source : 'new',
    ...(migrationTransactionId && { migrationTransactionId: String(migrationTransactionId) }),
  })
  // The new record passes the same checks as a stored one, so a transaction id such as 'x' or a
  // createdAt of -1 fails here, before anything is written.
  return exactDescriptor(descriptor)
}

/**
 * Temporary files of a creation end in '.create' and so are not taken for records.
 */
export const isDescriptorFileName = (name: string): boolean =>
  name.endsWith('.json') && HEX64_PATTERN.test(name.slice(0, -'.json'.length))

/** The descriptors of one runtime folder. It holds no lock: two creators of one identity take turns outside. */
export function createAssistantOwnedRuntimeDescriptorStore(options: {
  readonly runtimeRoot: string
  readonly now?: () => number
}) {
  const { now = Date.now } = options
  ensure(isAbsolute(options.runtimeRoot), 'ROOT_INVALID')
  const runtimeRoot = resolve(options.runtimeRoot)
  const ownersRoot = join(runtimeRoot, 'owners')

  function pathFor(value: CanvasOwnerIdentity): string {
    const { storageKind, canvasId, workflowFileName } = safeIdentity(value)
    // The JSON array keeps the borders between the parts: 'ab' with 'c' and 'a' with 'bc' give
    // different hashes. The workflow file name is one of the parts, so a renamed workflow has a
    // different path.
    return join(ownersRoot, `${sha256(JSON.stringify([storageKind, canvasId, workflowFileName]))}.json`)
  }

  function readFile(path: string): OwnedCanvasDescriptor {
    ensure(isSingleLinkFile(linkStatus(path)), 'FILE_INVALID')
    return exactDescriptor(JSON.parse(readFileSync(path, 'utf8')))
  }

  function read(identity: CanvasOwnerIdentity): OwnedCanvasDescriptor | null {
    const path = pathFor(identity)
    try {
      return readFile(path)
    } catch (error) {
      // Only a missing file means that there is no record. A damaged one must throw, or create
      // would take the place for free and overwrite it.
      if (errorCode(error) === 'ENOENT') return null
      throw error
    }
  }

  /** Those of the canvas under every name that its file has had, the newest first. */
  function readAllOf({ storageKind, canvasId }: CanvasOwnerIdentity): readonly OwnedCanvasDescriptor[] {
    const names = linkStatusIfPresent(ownersRoot) ? readdirSync(ownersRoot).filter(isDescriptorFileName) : []
    // One unreadable record is left out and does not spoil the search for the others.
    return names
      .map((name) => orNull(() => readFile(join(ownersRoot, name))))
      .filter((found) => found !== null)
      .filter((found) => found.storageKind === storageKind && found.canvasId === canvasId)
      .sort((a, b) => b.createdAt - a.createdAt)
  }

  function create(input: DescriptorCreation): OwnedCanvasDescriptor {
    const path = pathFor(input)
    const descriptor = describe(input, now)
    // This must come before the write, which replaces whatever stands at the path. An equal record
    // makes the creation repeatable, and a different one is never overwritten here.
    const existing = read(input)
    if (existing) {
      if (canonicalJson(existing) === canonicalJson(descriptor)) return existing
      throw codedError('ASSISTANT_OWNED_DESCRIPTOR_CONFLICT', '归属说明冲突。')
    }
    makeFolder(ownersRoot)
    ensure(linkStatusIfPresent(ownersRoot)?.isDirectory(), 'ROOT_INVALID')
    // The process id and the time keep the temporary names of different processes apart.
    replaceFileDurable(path, prettyJson(descriptor), { tempPath: `${path}.${process.pid}.${Date.now()}.create` })
    return read(input)!
  }

  return Object.freeze({ create, read, readAllOf, ownersRoot, runtimeRoot })
}

export type OwnedDescriptorStore = ReturnType<typeof createAssistantOwnedRuntimeDescriptorStore>
