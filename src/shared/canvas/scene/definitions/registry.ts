/*
 * Defines the contract of a node definition and keeps the registered definitions by id. One id may
 * have several entries as long as no version is found that two of them accept. `register` checks
 * the shape and then the overlap before it stores anything; `resolve` later picks the entry that
 * accepts the asked version, or answers with an unknown result instead of throwing. That result
 * carries the reference it was asked with, and `canPersist` decides from it whether the node may
 * be written.
 */
import { asRecord, compareTexts, isRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import type { SizePolicy } from '../../nodes/size-policies.ts'
import type { Frame, Point } from '../../types.ts'
import type { RuntimeNode } from '../types.ts'

export type PortRole = 'source' | 'target'

export interface NodePort extends Point {
  readonly direction: 'output' | 'input'
  readonly id: string
  readonly role: PortRole
  readonly side: 'right' | 'left'
}

/** What a definition is shown of a node. */
export type DefinedNode = Pick<RuntimeNode, 'id' | 'content' | 'frame'>

export interface OverviewProjection extends UnknownRecord {
  readonly definitionId: string
  readonly displayName: string
  readonly frame: Frame
  readonly kind: 'content' | 'production' | 'structure' | 'unknown'
}

export interface NodeDefinition {
  readonly definitionId: string
  readonly version?: number
  readonly minVersion?: number
  readonly maxVersion?: number
  /**
   * When present, this decides alone: `version` and the range are then not consulted for
   * acceptance, though the overlap check still probes the numbers they name.
   */
  readonly supportsVersion?: (version: number) => boolean
  /** The draft node types that it serves. */
  readonly legacyKinds: readonly string[]
  readonly draftAdapter: {
    readonly fromDraft: (data: unknown) => UnknownRecord
    readonly toDraft: (content: UnknownRecord) => UnknownRecord
  }
  readonly geometry: {
    readonly getFrame: (node: DefinedNode) => Frame
    readonly getPorts: (node: DefinedNode) => readonly NodePort[]
  }
  readonly overviewProjection: (node: DefinedNode) => OverviewProjection
  readonly assistantSummary: (node: DefinedNode) => UnknownRecord
  /** The page resources that one node may hold. */
  readonly resourceBudget: UnknownRecord
  readonly fallback: UnknownRecord & { readonly preserveOpaquePayload: true }
  readonly sizePolicy?: SizePolicy
}

/**
 * The scope does not affect `resolve`, but test definitions are left out of `list` unless asked
 * for.
 */
export type DefinitionScope = 'builtin' | 'test'

export interface DefinitionReference {
  readonly definitionId: string
  readonly definitionVersion: number
  readonly opaquePayload?: unknown
}

export interface ResolvedDefinition extends DefinitionReference {
  readonly definition: NodeDefinition
  readonly scope: DefinitionScope
  readonly status: 'resolved'
}

export interface UnknownDefinition extends DefinitionReference {
  readonly status: 'unknown'
}

/**
 * Zero is a valid version; -1, 1.5 and the string "1" are not.
 */
const isVersion = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0
const isFunction = (value: unknown) => typeof value === 'function'
const hasFunctions = (record: unknown, ...keys: string[]) => keys.every((key) => isFunction(asRecord(record)[key]))

/**
 * Checked in this order, and the first rule that fails gives the error message. Functions are
 * tested for presence and not called, so a definition whose functions throw can still pass.
 */
const DEFINITION_RULES: readonly (readonly [string, (definition: UnknownRecord) => boolean])[] = [
  ['definitionId must be a non-empty string', ({ definitionId }) => trimmedText(definitionId) !== ''],
  [
    'definition must declare version compatibility',
    ({ supportsVersion, version, minVersion, maxVersion }) =>
      isFunction(supportsVersion) ||
      isVersion(version) ||
      (isVersion(minVersion) && isVersion(maxVersion) && minVersion <= maxVersion),
  ],
  [
    'definition must declare legacyKinds',
    ({ legacyKinds }) => Array.isArray(legacyKinds) && legacyKinds.every((kind) => typeof kind === 'string'),
  ],
  [
    'definition must declare a two-way draftAdapter',
    ({ draftAdapter }) => hasFunctions(draftAdapter, 'fromDraft', 'toDraft'),
  ],
  [
    'definition must declare renderer-neutral frame and port geometry',
    ({ geometry }) => hasFunctions(geometry, 'getFrame', 'getPorts'),
  ],
  ['definition must declare overviewProjection', ({ overviewProjection }) => isFunction(overviewProjection)],
  ['definition must declare a bounded assistantSummary', ({ assistantSummary }) => isFunction(assistantSummary)],
  ['definition must declare resourceBudget', ({ resourceBudget }) => isRecord(resourceBudget)],
  [
    'definition fallback must preserve opaque payload',
    ({ fallback }) => asRecord(fallback).preserveOpaquePayload === true,
  ],
]

export function assertNodeDefinition(definition: unknown): asserts definition is NodeDefinition {
  // Must come before the rules, which destructure the definition and would fail with an unclear
  // error on null.
  if (!isRecord(definition)) throw new Error('definition must be an object')
  for (const [message, holds] of DEFINITION_RULES) if (!holds(definition)) throw new Error(message)
}

function acceptsVersion({ supportsVersion, version, minVersion, maxVersion }: NodeDefinition, asked: number): boolean {
  if (!isVersion(asked)) return false
  // An exact version outranks a range: with version 2 and a range of 1 to 5, only 2 is accepted.
  // The non-null assertions on the next line rest on registration, which demands a valid range
  // when there is neither a version nor a `supportsVersion`.
  if (isVersion(version) && !supportsVersion) return asked === version
  if (!supportsVersion) return asked >= minVersion! && asked <= maxVersion!
  try {
    return supportsVersion(asked)
  } catch {
    // A predicate that throws counts as a refusal, so one bad entry does not stop `resolve` from
    // trying the others.
    return false
  }
}

/** A `supportsVersion` can only be asked, so overlap is probed at these and at the versions that either side names. */
const PROBED_VERSIONS = Array.from({ length: 256 }, (_, version) => version)

function versionsOverlap(a: NodeDefinition, b: NodeDefinition): boolean {
  // The named versions make the check exact for plain versions and ranges, however high: two
  // ranges that meet share the larger of their minimums. For 1000 to 2000 and 1500 to 1600, the
  // probe at 1500 is accepted by both, though it lies far beyond the fixed probes.
  const named = [a, b].flatMap(({ version, minVersion, maxVersion }) => [version, minVersion, maxVersion])
  return [...named.filter(isVersion), ...PROBED_VERSIONS].some(
    (asked) => acceptsVersion(a, asked) && acceptsVersion(b, asked),
  )
}

interface RegistryEntry {
  readonly definition: NodeDefinition
  readonly scope: DefinitionScope
}

export class NodeDefinitionRegistry {
  readonly #entriesById = new Map<string, readonly RegistryEntry[]>()

  register(definition: NodeDefinition, { scope = 'builtin' }: { readonly scope?: DefinitionScope } = {}) {
    assertNodeDefinition(definition)
    if (scope !== 'builtin' && scope !== 'test') throw new Error(`unsupported definition scope: ${String(scope)}`)
    const { definitionId } = definition
    const entries = this.#entriesById.get(definitionId) ?? []
    // Scope is ignored here, so a test definition can't take over a version that a builtin one
    // already accepts. A throw leaves the registry as it was.
    if (entries.some((entry) => versionsOverlap(entry.definition, definition))) {
      throw new Error(`duplicate or overlapping definition version: ${definitionId}`)
    }
    // The list is replaced, not pushed to. The freeze covers the pair of definition and scope; the
    // definition itself is stored as the caller passed it.
    this.#entriesById.set(definitionId, [...entries, Object.freeze({ definition, scope })])
    return Object.freeze({ definitionId, ok: true, scope })
  }

  resolve({
    definitionId,
    definitionVersion,
    opaquePayload,
  }: DefinitionReference): ResolvedDefinition | UnknownDefinition {
    const reference = { definitionId, definitionVersion, opaquePayload }
    const entry = this.#entriesById
      .get(definitionId)
      ?.find(({ definition }) => acceptsVersion(definition, definitionVersion))
    // `definitionVersion` is the version asked for, which may differ from the `version` a
    // definition declares when a predicate accepted it. The payload is handed back in both
    // outcomes, so an unknown node loses nothing.
    return Object.freeze(entry ? { ...entry, ...reference, status: 'resolved' } : { ...reference, status: 'unknown' })
  }

  list({ includeTest }: { readonly includeTest?: boolean } = {}): NodeDefinition[] {
    // A range of 3 to 5 sorts as 3, and a definition with nothing but a predicate sorts as 0,
    // ahead of later versions of its id.
    const firstVersion = ({ version, minVersion }: NodeDefinition) => version ?? minVersion ?? 0
    return [...this.#entriesById.values()]
      .flat()
      .filter(({ scope }) => scope === 'builtin' || includeTest === true)
      .map(({ definition }) => definition)
      .toSorted((a, b) => compareTexts(a.definitionId, b.definitionId) || firstVersion(a) - firstVersion(b))
  }

  /** An unknown node is written back as it came; a node of a test definition never is. */
  canPersist(resolution: ResolvedDefinition | UnknownDefinition): boolean {
    return resolution.status === 'unknown' || resolution.scope === 'builtin'
  }
}
