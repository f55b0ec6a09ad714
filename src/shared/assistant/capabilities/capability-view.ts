/*
 * Lets a model explore media node options step by step and decides how much of a canvas summary it
 * sees at first. A read checks the snapshot header, then the query, then walks from kind to model
 * to spec, returning only the detail of the level asked for. The projections strip the full
 * catalogue fields from a summary and put short overviews in their place, which name the tool for
 * reading further when the summary supports it. Faults of the snapshot and of the query carry
 * different error codes, so a caller can tell a wrong id from a run without a catalogue.
 */
import type { MediaKind } from '#shared/canvas/types.ts'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, isPlainObject, matches, orNull } from '#shared/kit/records.ts'
import { asRecord, isOneOf, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { MEDIA_SNAPSHOT_SCHEMA } from '../catalogue/types.ts'
import { SAFE_CANVAS_SUMMARY_SCHEMA } from '../formats/safe-canvas-summary.ts'
import {
  hasAssistantNodeCapabilityDescriptorV2,
  projectAssistantNodeCapabilityDescriptorOverviewV2,
} from './descriptor.ts'
import { createLabelledReaders } from './labelled-values.ts'
import {
  isChoiceId,
  projectKind,
  SNAPSHOT_INVALID,
  UNAVAILABLE_REASONS,
  type PublicKindProjection,
} from './media-snapshot.ts'

// How the model reads what media nodes can do: a kind, then one of its models, then one of that model's specs. An id
// either names an entry of the run's frozen snapshot or the read is refused.

export const NODE_CAPABILITY_READ_PROTOCOL = 'assistant-node-capability-read-v1'
export const READ_NODE_CAPABILITIES_TOOL_NAME = 'tessary_canvas_read_node_capabilities'
export const QUERY_INVALID = 'ASSISTANT_NODE_CAPABILITY_VIEW_QUERY_INVALID'
/**
 * Kinds that this reader answers for; another node kind, such as table, is refused as an invalid
 * query. The initial overview lists the same four.
 */
const ALL_KINDS = ['text', 'image', 'video', 'audio'] as const

export interface NodeCapabilityQuery {
  readonly kind: (typeof ALL_KINDS)[number]
  readonly modelChoiceId?: string
  readonly specChoiceId?: string
}

/**
 * Only the fields common to all levels are declared. The rest, such as models, specs, spec or
 * reason, depend on level and availability and come through as unknown members.
 */
export interface NodeCapabilityView extends UnknownRecord {
  readonly protocol: typeof NODE_CAPABILITY_READ_PROTOCOL
  readonly snapshotDigest: string
  readonly kind: NodeCapabilityQuery['kind']
  readonly applicable: boolean
  readonly available: boolean
  readonly level: 'kind' | 'model' | 'spec'
}

const failSnapshot = (text: string): never => {
  throw codedError(SNAPSHOT_INVALID, text)
}
const failQuery = (text: string): never => {
  throw codedError(QUERY_INVALID, text)
}
const readQueryRecord = createLabelledReaders(failQuery).record
const readSnapshotRecord = createLabelledReaders(failSnapshot).record

/**
 * The kinds member stays unknown because the header check does not look into it; it is read only
 * when a media kind is asked for.
 */
interface SnapshotHeader {
  readonly snapshotDigest: string
  readonly available: boolean
  readonly reason?: string
  readonly kinds: unknown
}

/** Null for a summary without a usable list of models. */
function readHeader(summary: unknown): SnapshotHeader | null {
  const { nodeConfigurationCapabilities: snapshot, schema } = asRecord(summary)
  const { available, kinds, reason, schema: snapshotSchema, snapshotDigest } = asRecord(snapshot)
  // An unavailable snapshot still counts as a header, but only with one of the known reasons,
  // which is what makes the cast of reason below hold.
  const isHeader =
    schema === SAFE_CANVAS_SUMMARY_SCHEMA &&
    snapshotSchema === MEDIA_SNAPSHOT_SCHEMA &&
    typeof available === 'boolean' &&
    matches(snapshotDigest, HEX64_PATTERN) &&
    (available || isOneOf(reason, UNAVAILABLE_REASONS))
  if (!isHeader) return null
  return available
    ? { snapshotDigest, available, kinds }
    : { snapshotDigest, available, kinds, reason: reason as string }
}

/**
 * Both parts are needed: a summary can have a valid header without the protocol mark, and then it
 * gets an overview but no read tool.
 */
export const hasAssistantNodeCapabilityReadV1 = (summary: unknown): boolean =>
  asRecord(summary).nodeCapabilityReadProtocol === NODE_CAPABILITY_READ_PROTOCOL && readHeader(summary) !== null

/** Whether a snapshot offers what is asked for is another question. */
export function cleanNodeCapabilityQuery(value: unknown): NodeCapabilityQuery {
  // Only the form is checked here. A well-formed id that names nothing passes and is refused
  // later, in readLevel.
  const query = readQueryRecord(value, 'node capability query')
  const isKnown = Object.keys(query).every((key) => isOneOf(key, ['kind', 'modelChoiceId', 'specChoiceId']))
  if (!isKnown || !Object.hasOwn(query, 'kind')) failQuery('node capability query has unknown or missing fields')
  const { kind, modelChoiceId, specChoiceId } = query
  if (!isOneOf(kind, ALL_KINDS)) return failQuery('node capability kind is invalid')
  if (modelChoiceId !== undefined && !isChoiceId(modelChoiceId, 'model')) return failQuery('model choice is invalid')
  if (specChoiceId !== undefined && !isChoiceId(specChoiceId, 'spec')) return failQuery('spec choice is invalid')
  if (specChoiceId !== undefined && modelChoiceId === undefined) {
    failQuery('spec choice requires its parent model choice')
  }
  // Testing the model id is enough, since a spec id without a model has already been refused
  // above.
  if (kind === 'text' && modelChoiceId !== undefined) failQuery('text nodes do not have model or spec choices')
  return withoutAbsent({ kind, modelChoiceId, specChoiceId })
}

/**
 * Leaves out the specs, so a list of models stays short and the specs are fetched by a further
 * read.
 */
const shortModel = ({
  choiceId,
  defaultSpecChoiceId,
  defaultSpecPolicy,
  label,
}: PublicKindProjection['models'][number]) => withoutAbsent({ choiceId, defaultSpecChoiceId, defaultSpecPolicy, label })

/**
 * The depth follows from which ids are given: none lists the models, a model id lists its specs,
 * and both ids return the one spec in full. Each id is searched only within its parent, so a real
 * spec id under the wrong model is refused.
 */
function readLevel({ defaultSelection, models }: PublicKindProjection, query: NodeCapabilityQuery) {
  const { modelChoiceId, specChoiceId } = query
  const usual = { defaultSelection }
  if (modelChoiceId === undefined) return { level: 'kind', ...usual, models: models.map(shortModel) } as const
  const model = models.find(({ choiceId }) => choiceId === modelChoiceId)
  if (!model) return failQuery('model choice does not belong to the requested node kind')
  if (specChoiceId === undefined) {
    const specs = model.specs.map(({ choiceId, label }) => ({ choiceId, label }))
    return { level: 'model', ...usual, model: shortModel(model), specs } as const
  }
  const spec = model.specs.find(({ choiceId }) => choiceId === specChoiceId)
  return spec
    ? ({ level: 'spec', ...usual, model: shortModel(model), spec } as const)
    : failQuery('spec choice does not belong to the requested model choice')
}

export function readAssistantNodeCapabilityViewV1(summary: unknown, value: unknown): NodeCapabilityView {
  // The snapshot is judged before the query, so a run without a catalogue reports that even when
  // the query is malformed too.
  const header = hasAssistantNodeCapabilityReadV1(summary) ? readHeader(summary) : null
  if (!header) return failSnapshot('this run has no versioned node capability snapshot')
  const query = cleanNodeCapabilityQuery(value)
  const { kind, modelChoiceId } = query
  const head = { protocol: NODE_CAPABILITY_READ_PROTOCOL, snapshotDigest: header.snapshotDigest, kind } as const
  // Answered before availability is looked at, because text needs no catalogue. It therefore reads
  // as available even when the media snapshot is not.
  if (kind === 'text') {
    const reason = 'text-node-has-no-model-or-spec-configuration'
    return deepFreeze({ ...head, applicable: false, available: true, level: 'kind', reason })
  }
  // A bare kind query gets a normal answer with the reason, while a query that names a model is
  // refused, as no such choice can exist. A spec id implies a model id, so one test covers both.
  const unavailable = (reason: string | undefined, refusal: string): NodeCapabilityView =>
    modelChoiceId === undefined
      ? deepFreeze(withoutAbsent({ ...head, applicable: true, available: false, level: 'kind' as const, reason }))
      : failQuery(refusal)
  if (!header.available) return unavailable(header.reason, 'the unavailable snapshot has no model or spec choices')
  const kinds = readSnapshotRecord(header.kinds, 'node capability kinds')
  const projection = projectKind(kinds[kind], kind as MediaKind, `${kind} node capabilities`)
  // The snapshot as a whole can be available while one kind has no models; that kind is then
  // reported as unavailable.
  if (projection.models.length === 0) {
    return unavailable('catalog-unavailable', 'this media kind has no model or spec choices')
  }
  return deepFreeze(withoutAbsent({ ...head, applicable: true, available: true, ...readLevel(projection, query) }))
}

/**
 * The overview names are listed as well, so a value already stored under them is dropped and only
 * a freshly built overview can appear.
 */
const INTERNAL_FIELDS = [
  'nodeCapabilityDescriptorProtocol',
  'nodeCapabilityDescriptorBindingV2',
  'nodeCapabilityDescriptorV1',
  'nodeCapabilityDescriptorV2',
  'nodeCapabilityDescriptorOverview',
  'nodeConfigurationCapabilities',
  'nodeConfigurationCapabilityOverview',
]

/** What the model sees of a summary at first: whether there is a catalogue, and how to read it. */
export function projectAssistantInitialCanvasSummaryV1(summary: unknown): UnknownRecord {
  const fields = Object.entries(asRecord(summary)).filter(([key]) => !INTERNAL_FIELDS.includes(key))
  const header = readHeader(summary)
  // Without a valid header this is null and no overview is added, though the internal fields are
  // still removed.
  const overview = header && {
    protocol: NODE_CAPABILITY_READ_PROTOCOL,
    available: header.available,
    snapshotDigest: header.snapshotDigest,
    kinds: ALL_KINDS,
    ...(!header.available && { reason: header.reason }),
    ...(hasAssistantNodeCapabilityReadV1(summary) && { readTool: READ_NODE_CAPABILITIES_TOOL_NAME }),
  }
  return deepFreeze({
    ...Object.fromEntries(fields),
    ...(overview && { nodeConfigurationCapabilityOverview: overview }),
  })
}

/**
 * Stricter than the V1 projection: a summary without a valid descriptor is an error here, where V1
 * merely omits its overview.
 */
export function projectAssistantInitialCanvasSummaryV2(summary: unknown): UnknownRecord {
  const isSummary = isPlainObject(summary) && summary.schema === SAFE_CANVAS_SUMMARY_SCHEMA
  // The schema is tested first because the overview function also accepts bare descriptors. Its
  // own errors become null, so the caller sees one snapshot error code.
  const nodeCapabilityDescriptorOverview =
    isSummary && orNull(() => projectAssistantNodeCapabilityDescriptorOverviewV2(summary))
  if (!nodeCapabilityDescriptorOverview) return failSnapshot('this run has no valid v2 descriptor')
  return deepFreeze({ ...projectAssistantInitialCanvasSummaryV1(summary), nodeCapabilityDescriptorOverview })
}

/** Summaries from before the catalogue pass unchanged. */
export function projectAssistantCanvasReadContextV1(summary: unknown): unknown {
  const { nodeCapabilityDescriptorV1, nodeCapabilityDescriptorV2 } = asRecord(summary)
  // The mere presence of a descriptor field is enough, even if its content is invalid, so that
  // such a summary is stripped and not handed on whole.
  const hasCatalogue =
    hasAssistantNodeCapabilityReadV1(summary) || !!nodeCapabilityDescriptorV1 || !!nodeCapabilityDescriptorV2
  return hasCatalogue ? projectAssistantInitialCanvasSummaryV1(summary) : summary
}

export { hasAssistantNodeCapabilityDescriptorV2 }
