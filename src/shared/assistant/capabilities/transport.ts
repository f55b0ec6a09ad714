/*
 * Admits a summary with its capability descriptor and carries that descriptor forward after a
 * change. A page's V1 descriptor is joined with the media snapshot beside it and projected to V2;
 * one already in V2 is read directly. Either way the binding, the summary's own facts and the
 * creation context must agree before anything is returned. The advance step repeats this proof on
 * the old summary and again on the new one, so a mixed state is refused at both ends.
 */
import { utf8Length } from '#primitives'
import { canonicalJson, deepFreeze, sameJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, matches, plainRecord } from '#shared/kit/records.ts'
import { withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import {
  cleanAssistantProviderCanvasCreationContextRecordV1,
  REVISIONS,
  type CanvasRevision,
} from '../formats/creation-context.ts'
import { SAFE_CANVAS_SUMMARY_SCHEMA } from '../formats/safe-canvas-summary.ts'
import {
  compactPublicDescriptor,
  projectAssistantNodeCapabilityDescriptorV2,
  readAssistantNodeCapabilityDescriptorV2,
  type PublicDescriptor,
} from './descriptor.ts'
import type { CapabilityKind } from './policy.ts'

// How the descriptor travels inside a summary, and the proof that both come from one and the same moment of the canvas.

export const NODE_CAPABILITY_TRANSPORT_V2 = 'assistant-node-capability-descriptor-transport-v2'
const PREFIX = 'nodeCapabilityDescriptor'
/**
 * Any other key that starts with the prefix is refused, so a new transport field has to be added
 * here first.
 */
const TRANSPORT_FIELDS = [`${PREFIX}Protocol`, `${PREFIX}BindingV2`, `${PREFIX}V1`, `${PREFIX}V2`]
/**
 * The binding must have exactly these keys, and each is compared with both the summary and the
 * creation context.
 */
const BINDING_KEYS = ['scopeDigest', ...REVISIONS, 'nodeConfigurationSnapshotDigest'] as const
/**
 * The media snapshot is not among them: a page descriptor names it by digest only.
 */
const CAPABILITY_KEYS = [
  'catalogRevision',
  'kinds',
  'mediaSnapshotDigest',
  'nodeKindsPresent',
  'relationCounts',
  'relations',
  'schema',
] as const
const MAX_SUMMARY_BYTES = 131_072

export interface DescriptorBinding extends CanvasRevision {
  readonly scopeDigest: string
  readonly nodeConfigurationSnapshotDigest: string
}

const fail = (text: string): never => {
  throw codedError('ASSISTANT_NODE_CAPABILITY_TRANSPORT_V2_INVALID', text)
}

const readRecord = (value: unknown): UnknownRecord =>
  plainRecord(value, (reason) =>
    fail(reason === 'not a plain object' ? 'summary must be a plain data object' : 'summary has an unsafe property'),
  )

/**
 * Checks both directions: every required key is an own property, and no key lies outside the
 * required and optional ones.
 */
function exact<const Key extends string>(value: unknown, keys: readonly Key[], optional: readonly string[] = []) {
  const record = readRecord(value)
  const isExact =
    keys.every((key) => Object.hasOwn(record, key)) &&
    Object.keys(record).every((key) => keys.includes(key as Key) || optional.includes(key))
  return isExact
    ? (record as Readonly<Record<Key, unknown>> & UnknownRecord)
    : fail('transport record has unknown or missing fields')
}

/** Descriptor, canvas facts and creation context of a summary belong to one capture. */
export function assertAssistantNodeCapabilitySummaryConsistencyV2(
  value: unknown,
  { mediaConfiguration }: PublicDescriptor,
): DescriptorBinding {
  const summary = readRecord(value)
  const { creationContext, nodeConfigurationCapabilities: media, schema } = summary
  if (
    schema !== SAFE_CANVAS_SUMMARY_SCHEMA ||
    summary.nodeCapabilityDescriptorProtocol !== NODE_CAPABILITY_TRANSPORT_V2
  ) {
    fail('transport protocol is missing or unsupported')
  }
  const binding = exact(summary.nodeCapabilityDescriptorBindingV2, BINDING_KEYS)
  if (![binding.scopeDigest, binding.nodeConfigurationSnapshotDigest].every((each) => matches(each, HEX64_PATTERN))) {
    fail('binding digests are invalid')
  }
  // Zero is a valid revision; negative, fractional and unsafe integers are not.
  if (!REVISIONS.every((key) => Number.isSafeInteger(binding[key]) && (binding[key] as number) >= 0)) {
    fail('binding revision is invalid')
  }
  const { snapshotDigest } = mediaConfiguration
  // Compares the whole snapshot as well as its digest, so media facts that differ under the same
  // digest are still refused.
  if (!media || !sameJson(media, mediaConfiguration) || binding.nodeConfigurationSnapshotDigest !== snapshotDigest) {
    fail('media sources do not match')
  }
  const context = cleanAssistantProviderCanvasCreationContextRecordV1(creationContext)
  // Adds the snapshot digest under the binding's name for it, so that the loop below can treat all
  // keys alike.
  const facts: UnknownRecord = { ...summary, nodeConfigurationSnapshotDigest: snapshotDigest }
  // All three sources must agree on each key. A contentRevision of 3 in the binding and the
  // summary but 4 in the context is refused.
  if (!BINDING_KEYS.every((key) => binding[key] === facts[key] && binding[key] === context[key])) {
    fail('descriptor and Canvas facts belong to different captures')
  }
  return Object.freeze({ ...binding }) as unknown as DescriptorBinding
}

function readPageDescriptor(summary: UnknownRecord): PublicDescriptor {
  const carried = exact(summary.nodeCapabilityDescriptorV1, CAPABILITY_KEYS, ['mediaSpecDefaultsV1'])
  const { mediaSnapshotDigest, ...descriptor } = carried
  const mediaConfiguration = summary.nodeConfigurationCapabilities
  // Checked before the two are joined, since the projection receives the snapshot in place of the
  // digest.
  if ((mediaConfiguration as { snapshotDigest?: unknown } | undefined)?.snapshotDigest !== mediaSnapshotDigest) {
    fail('renderer media binding does not match')
  }
  return projectAssistantNodeCapabilityDescriptorV2({ ...descriptor, mediaConfiguration })
}

/** Admits the descriptor of a page. A summary without one is given back as it is. */
export function cleanAssistantNodeCapabilityTransportV2(value: unknown): unknown {
  const summary = readRecord(value)
  const fields = Object.keys(summary).filter((key) => key.startsWith(PREFIX))
  if (fields.some((key) => !TRANSPORT_FIELDS.includes(key))) {
    fail('unknown descriptor transport fields are not allowed')
  }
  // Comes after the check for unknown fields, so only a summary without any prefixed key passes
  // through unchanged.
  if (fields.length === 0) return value
  if (summary.nodeCapabilityDescriptorProtocol !== NODE_CAPABILITY_TRANSPORT_V2) {
    fail('descriptor requires its explicit transport protocol')
  }
  const isOfPage = fields.includes(`${PREFIX}V1`)
  // Equal answers mean that both descriptors are there or neither is, and both cases fail.
  if (isOfPage === fields.includes(`${PREFIX}V2`)) fail('exactly one descriptor owner is required')
  const descriptor = isOfPage ? readPageDescriptor(summary) : readAssistantNodeCapabilityDescriptorV2(summary)
  const binding = assertAssistantNodeCapabilitySummaryConsistencyV2(summary, descriptor)
  // Drops the page's form, so the admitted summary holds a V2 descriptor only, whichever form came
  // in.
  const { nodeCapabilityDescriptorV1: _page, ...facts } = summary
  const admitted = {
    ...facts,
    nodeCapabilityDescriptorBindingV2: binding,
    nodeCapabilityDescriptorV2: deepFreeze(compactPublicDescriptor(descriptor)),
  }
  // Measures the entire summary after the descriptor was compacted; exactly 131,072 bytes still
  // pass.
  return utf8Length(canonicalJson(admitted)) <= MAX_SUMMARY_BYTES
    ? admitted
    : fail('summary exceeds its public byte budget')
}

/** The next summary after a verified change, which may have created one node of `createdKind`. */
export function advanceAssistantNodeCapabilityTransportAfterVerifiedMutationV2(
  before: unknown,
  candidate: UnknownRecord,
  createdKind?: CapabilityKind,
): unknown {
  // A summary that never carried a descriptor has nothing to advance, so the candidate is returned
  // as it is.
  if (!readRecord(before).nodeCapabilityDescriptorProtocol) return candidate
  const descriptor = readAssistantNodeCapabilityDescriptorV2(before)
  const binding = assertAssistantNodeCapabilitySummaryConsistencyV2(before, descriptor)
  // A copy, because the count is raised below and the descriptor must keep its old value.
  const counts: Record<string, number> = { ...descriptor.nodeKindsPresent }
  if (createdKind !== undefined) {
    const count = counts[createdKind]
    const canCreate = descriptor.kinds.some(({ create, kind }) => create && kind === createdKind)
    // A relation such as 'edge' or a kind that cannot be created ends here. The upper bound keeps
    // the sum an exact integer.
    if (!canCreate || !Number.isSafeInteger(count) || count === Number.MAX_SAFE_INTEGER) {
      fail('verified creation has an unsupported kind or invalid count')
    }
    counts[createdKind] = count! + 1
  }
  // Only the revisions come from the candidate. Scope and snapshot digest stay those of the old
  // binding, so a candidate from another scope fails the check below.
  const revisions = Object.fromEntries(REVISIONS.map((key) => [key, candidate[key]]))
  const advanced = {
    ...candidate,
    nodeCapabilityDescriptorBindingV2: { ...binding, ...revisions },
    nodeCapabilityDescriptorV2: deepFreeze(
      withoutAbsent({ ...compactPublicDescriptor(descriptor), nodeKindsPresent: counts }),
    ),
  }
  // The old descriptor will do here, because the check reads only its media configuration, which a
  // canvas change must leave alone.
  assertAssistantNodeCapabilitySummaryConsistencyV2(advanced, descriptor)
  return advanced
}
