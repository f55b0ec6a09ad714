/*
 * Answers one read of what a single node kind or relation can do, working from a canvas summary.
 * The query is checked first, then the descriptor is rebuilt from the summary and the summary is
 * held against it, and only then is the capability looked up. Media kinds also get the view of the
 * V1 reader nested as configuration, and a spec-level view of an image or video gets its frozen
 * defaults added. The answer is deeply frozen, and refusals are thrown as coded errors.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { plainRecord } from '#shared/kit/records.ts'
import { asRecord, isOneOf, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { MEDIA_KINDS } from '#shared/media/media-kinds.ts'
import { SAFE_CANVAS_SUMMARY_SCHEMA } from '../formats/safe-canvas-summary.ts'
import {
  NODE_CAPABILITY_READ_PROTOCOL,
  readAssistantNodeCapabilityViewV1,
  type NodeCapabilityView,
} from './capability-view.ts'
import { readAssistantNodeCapabilityDescriptorV2, type PublicDescriptor } from './descriptor.ts'
import { isChoiceId } from './media-snapshot.ts'
import { assertAssistantNodeCapabilitySummaryConsistencyV2 } from './transport.ts'

/**
 * Callers write "return fail(...)" where the compiler must narrow a value afterwards, since a call
 * to an unannotated const does not end the control flow for it.
 */
const fail = (text: string): never => {
  throw codedError('ASSISTANT_NODE_CAPABILITY_READ_V2_INVALID', text)
}

interface ReadQuery {
  readonly kind: string
  readonly modelChoiceId?: string
  readonly specChoiceId?: string
}

function readQuery(value: unknown): ReadQuery {
  const query = plainRecord(value, (reason) =>
    fail(reason === 'not a plain object' ? 'query must be a plain object' : 'query fields are invalid'),
  )
  const isKnown = Object.keys(query).every((key) => isOneOf(key, ['kind', 'modelChoiceId', 'specChoiceId']))
  if (!isKnown || !Object.hasOwn(query, 'kind')) fail('query fields are invalid')
  const { kind, modelChoiceId, specChoiceId } = query
  if (typeof kind !== 'string') return fail('kind is invalid')
  if (modelChoiceId !== undefined && !isChoiceId(modelChoiceId, 'model')) return fail('choice is invalid')
  if (specChoiceId !== undefined && !isChoiceId(specChoiceId, 'spec')) return fail('choice is invalid')
  // A spec is looked up inside its model, so a query of image plus a specChoiceId alone has
  // nothing to search in.
  if (specChoiceId !== undefined && modelChoiceId === undefined) fail('spec requires its model choice')
  // Counts keys, not values, so a kind outside MEDIA_KINDS must come with kind as its only field.
  if (!isOneOf(kind, MEDIA_KINDS) && Object.keys(query).length > 1) fail('this kind has no model settings')
  return withoutAbsent({ kind, modelChoiceId, specChoiceId })
}

/** With the settings that were frozen for the spec, so that the model need not guess what a node starts with. */
function withSpecDefaults(
  view: NodeCapabilityView,
  query: ReadQuery,
  { mediaSpecDefaultsV1: defaults }: PublicDescriptor,
) {
  // A kind-level or model-level view passes unchanged, and so does an audio spec, as defaults are
  // looked up for image and video only.
  if (!defaults || view.level !== 'spec' || !isOneOf(query.kind, ['image', 'video'])) return view
  const entries: readonly (UnknownRecord & { modelChoiceId: string; specChoiceId: string })[] = defaults[
    query.kind
  ].map((entry) => ({ ...entry }))
  const entry = entries.find(
    ({ modelChoiceId, specChoiceId }) => modelChoiceId === query.modelChoiceId && specChoiceId === query.specChoiceId,
  )
  // Once the descriptor carries defaults, a spec without an entry is refused and not shown with
  // the defaults missing.
  if (!entry) return fail('requested spec has no same-snapshot defaults')
  const { modelChoiceId: _model, specChoiceId: _spec, ...values } = entry
  return { ...view, spec: { ...asRecord(view.spec), defaults: values } }
}

/** What one kind of node or relation can do, from the catalogue that the run was started with. */
export function readAssistantNodeCapabilityViewV2(summary: unknown, value: unknown): UnknownRecord {
  const query = readQuery(value)
  const descriptor = readAssistantNodeCapabilityDescriptorV2(summary)
  assertAssistantNodeCapabilitySummaryConsistencyV2(summary, descriptor)
  const { catalogRevision, descriptorDigest, kinds, mediaConfiguration, relations } = descriptor
  // Nodes and relations share one search by kind, with the nodes first.
  const capability = [...kinds, ...relations].find(({ kind }) => kind === query.kind)
  if (!capability) return fail('kind is not supported by this snapshot')
  // The V1 reader accepts only a summary that bears the schema and the read protocol. This small
  // one is built around the media of the checked descriptor, so the view comes from the same
  // snapshot as the capability.
  const frozen = {
    schema: SAFE_CANVAS_SUMMARY_SCHEMA,
    nodeCapabilityReadProtocol: NODE_CAPABILITY_READ_PROTOCOL,
    nodeConfigurationCapabilities: mediaConfiguration,
  }
  const configuration = isOneOf(query.kind, MEDIA_KINDS)
    ? withSpecDefaults(readAssistantNodeCapabilityViewV1(frozen, query), query, descriptor)
    : undefined
  return deepFreeze(
    withoutAbsent({
      protocol: 'assistant-node-capability-read-v2',
      kind: query.kind,
      descriptorDigest,
      catalogRevision,
      capability,
      configuration,
    }),
  )
}
