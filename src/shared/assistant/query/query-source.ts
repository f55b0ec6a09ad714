/*
 * Checks that a source agrees with itself and with whoever minted its references. The binding's
 * form comes first, then a frozen copy is made, its digests are recomputed, and its entries and
 * links are walked. Entries precede links because links are looked up among the references that
 * the entries yield. The work is a generator that pauses between these passes, and
 * `validateQuerySource` runs the same passes in one go.
 */
import { sha256 } from '#primitives'
import { atOnce, type Steps } from '#shared/kit/steps.ts'
import { asText, isOneOf } from '#shared/kit/values.ts'
import type { QueryObjectKind } from '../formats/main-canvas.ts'
import {
  freezeQueryJson,
  limitFailure,
  ownQueryRecord,
  queryAssertDigest,
  queryDigest,
  queryFailure,
  queryRef,
  queryScope,
} from './query-data.ts'
import type { QueryReferenceOwner, QuerySource, QuerySourceBinding } from './types.ts'

export const SOURCE_SCHEMA = 'canvas-v3-assistant-query-source-v1'

/**
 * The session's binding check walks this list too, so a key added here is also compared on every
 * read.
 */
export const BINDING_KEYS = [
  'scope',
  'canvasRevision',
  'catalogRevision',
  'descriptorDigest',
  'sourceDigest',
  'checkedAt',
] as const satisfies readonly (keyof QuerySourceBinding)[]
const REVISIONS = ['sceneRevision', 'contentRevision', 'geometryRevision', 'selectionRevision']
const SOURCE_KEYS = ['schema', 'binding', 'readAt', 'expiresAt', 'snapshotDigest', 'nodes', 'groups', 'edges']

export const ENTRY_KEYS = {
  node: ['privateId', 'descriptor'],
  group: ['privateId', 'descriptor', 'memberRefs'],
  edge: ['privateId', 'descriptor', 'sourcePortId', 'targetPortId'],
} as const
/**
 * Every key has to be present in a descriptor, though its value may be null: a link from a group
 * still states `sourceNodeRef`. An undefined member is gone after freezing and so counts as
 * missing.
 */
export const DESCRIPTOR_KEYS = {
  node: [
    'nodeRef',
    'kind',
    'title',
    'status',
    'nodeDigest',
    'contentSignal',
    'groupRefs',
    'editableSummary',
    'relationSummary',
    'presentation',
    'availability',
  ],
  group: ['groupRef', 'title', 'category', 'locked', 'collapsed', 'memberCount', 'groupDigest'],
  edge: [
    'edgeRef',
    'sourceNodeRef',
    'sourceGroupRef',
    'targetNodeRef',
    'sourcePort',
    'targetPort',
    'relationshipState',
    'edgeDigest',
  ],
} as const

type Facts = Pick<QuerySource, 'nodes' | 'groups' | 'edges'>

/**
 * Takes lists that `freezeQueryJson` has made. Their keys are in order and none is a number, so that their JSON text is
 * the canonical one, for a tenth of the work on a large canvas.
 */
export const sourceFactsDigest = ({ edges, groups, nodes }: Facts): string =>
  sha256(`canvas-query-source-facts-v1\0${JSON.stringify({ edges, groups, nodes })}`)

/** The name by which requests and cursors mean one snapshot. When it was checked makes no other one of it. */
export const querySnapshotDigest = ({ checkedAt: _at, ...binding }: QuerySourceBinding): string =>
  queryDigest('canvas-query-snapshot-v1', binding)

/**
 * `ownQueryRecord` refuses extra keys but lets keys be absent, hence the test for undefined. Only
 * form and counts are checked here; the scope and the digests are left to `validateSourceInSteps`.
 */
export function assertBinding(value: unknown): void {
  const binding = ownQueryRecord(value, BINDING_KEYS)
  const revision = ownQueryRecord(binding.canvasRevision, REVISIONS)
  const isCount = (number: unknown) => Number.isSafeInteger(number) && (number as number) >= 0
  const isSound =
    BINDING_KEYS.every((key) => binding[key] !== undefined) &&
    isCount(binding.checkedAt) &&
    REVISIONS.every((key) => isCount(revision[key]))
  if (!isSound) limitFailure()
}

/** Whether a reference is that of an object, by whoever minted it. */
export type NamesObject = (ref: unknown, kind: QueryObjectKind, privateId: string) => boolean

/**
 * Answers false for a reference to something else, but throws when the owner itself is not
 * repeatable or answers the id, because `queryRef` does.
 */
export const namedBy =
  (owner: Pick<QueryReferenceOwner, 'ref'>): NamesObject =>
  (ref, kind, privateId) =>
    queryRef(owner, kind, privateId) === ref

/** Checks the lists' entries and answers their references. */
function assertEntries(source: QuerySource, names: NamesObject): ReadonlySet<string> {
  // One set serves all three kinds, so a reference may not occur twice, not even once as a node
  // and once as a group.
  const refs = new Set<string>()
  for (const kind of ['node', 'group', 'edge'] as const) {
    for (const item of source[`${kind}s`]) {
      const entry = ownQueryRecord(item, ENTRY_KEYS[kind])
      const descriptor = ownQueryRecord(entry.descriptor, DESCRIPTOR_KEYS[kind])
      const { privateId } = entry
      const ref = asText(descriptor[`${kind}Ref`])
      const isWhole = DESCRIPTOR_KEYS[kind].every((key) => Object.hasOwn(descriptor, key))
      if (typeof privateId !== 'string' || privateId === '' || !isWhole) return limitFailure()
      if (!names(ref, kind, privateId) || refs.has(ref)) limitFailure()
      refs.add(ref)
    }
  }
  return refs
}

function assertLinks({ edges }: QuerySource, refs: ReadonlySet<string>, names: NamesObject): void {
  // Many links may share a port, but one port reference must always mean the same port id.
  const ports = new Map<string, string>()
  // The set mixes kinds, so the prefix is tested as well; without it a group's reference would
  // pass as a target node.
  const isOf = (kind: string, ref: string) => ref.startsWith(`${kind}-`) && refs.has(ref)
  for (const { descriptor, sourcePortId, targetPortId } of edges) {
    const { sourceGroupRef, sourceNodeRef, targetNodeRef } = descriptor
    // Exactly one source must be set: both or neither fails.
    const hasOneSource = Boolean(sourceNodeRef) !== Boolean(sourceGroupRef)
    const isLinked =
      hasOneSource &&
      (sourceNodeRef ? isOf('node', sourceNodeRef) : isOf('group', sourceGroupRef!)) &&
      isOf('node', targetNodeRef)
    if (!isLinked) queryFailure('CANVAS_NODE_UNSUPPORTED')
    for (const [port, portId] of [
      [descriptor.sourcePort, sourcePortId],
      [descriptor.targetPort, targetPortId],
    ] as const) {
      // A port not met before is compared with itself and passes; from then on its recorded id
      // decides.
      if (!names(port, 'port', portId) || (ports.get(port) ?? portId) !== portId) limitFailure()
      ports.set(port, portId)
    }
  }
}

/** Comes first wherever a source is received: a malformed one is told from a stale one. */
export const assertSourceForm = (value: unknown): void => assertBinding(ownQueryRecord(value, SOURCE_KEYS).binding)

/** An immutable copy of a source whose references all name the right object. */
export const validateQuerySource = (value: unknown, names: NamesObject): QuerySource =>
  atOnce(validateSourceInSteps(value, names))

export function* validateSourceInSteps(value: unknown, names: NamesObject): Steps<QuerySource> {
  assertSourceForm(value)
  const source = freezeQueryJson(value) as QuerySource
  yield
  const { binding, expiresAt, readAt, snapshotDigest } = source
  // Must precede the digest and the walks, which rely on the three lists being arrays.
  const hasLists = [source.nodes, source.groups, source.edges].every(Array.isArray)
  if (!isOneOf(source.schema, [SOURCE_SCHEMA]) || !hasLists) limitFailure()
  // Called for its check alone; the copy it answers is not needed.
  queryScope(binding.scope)
  for (const each of [snapshotDigest, binding.catalogRevision, binding.descriptorDigest, binding.sourceDigest]) {
    queryAssertDigest(each)
  }
  // The two digests form a chain: the lists are hashed into `sourceDigest`, and the binding that
  // holds it into `snapshotDigest`. A changed node title thus breaks the first comparison. The
  // lists come from the frozen copy, as `sourceFactsDigest` requires.
  const isBound =
    Number.isSafeInteger(readAt) &&
    Number.isSafeInteger(expiresAt) &&
    expiresAt > readAt &&
    binding.sourceDigest === sourceFactsDigest(source) &&
    snapshotDigest === querySnapshotDigest(binding)
  if (!isBound) queryFailure('CANVAS_SNAPSHOT_STALE')
  yield
  const refs = assertEntries(source, names)
  yield
  assertLinks(source, refs, names)
  return source
}
