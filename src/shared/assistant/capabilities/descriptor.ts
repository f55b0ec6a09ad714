/*
 * Rebuilds a node capability descriptor from plain data, field by field, against fixed policy
 * tables, and derives its digests from the rebuilt copy. The input is first screened for size,
 * depth and private text, then its kinds, relations, media and counts are read, and the stated
 * catalog revision must equal the recomputed one. A public descriptor is checked by turning it
 * back into the renderer form and running the same path again, so both forms obey one set of
 * rules. A summary may carry a compact form that names its media by digest; it is joined with the
 * media beside it before that check. The readers depend on the screening having run first.
 */
import { utf8Length } from '#primitives'
import type { NodeKind } from '#shared/canvas/types.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, isPlainObject, matches, orNull } from '#shared/kit/records.ts'
import {
  codePointLength,
  compareTexts,
  isOneOf,
  unique,
  withoutAbsent,
  type UnknownRecord,
} from '#shared/kit/values.ts'
import { cleanAssistantMediaSpecDefaultsV1 } from '../catalogue/media-spec-defaults.ts'
import { MEDIA_SNAPSHOT_SCHEMA, type SafeMediaCatalogSnapshot } from '../catalogue/types.ts'
import { isPrivateKey, publicText } from '../formats/public-data.ts'
import { SAFE_CANVAS_SUMMARY_SCHEMA } from '../formats/safe-canvas-summary.ts'
import { createLabelledReaders } from './labelled-values.ts'
import { cleanAssistantNodeConfigurationSnapshotV1 } from './media-snapshot.ts'
import {
  MAX_PUBLIC_BYTES,
  NODE_KINDS,
  NODE_POLICY,
  RELATION_KINDS,
  RELATION_POLICY,
  RISK_VALUES,
  type Risk,
} from './policy.ts'
import {
  catalogRevisionOf,
  RENDERER_DESCRIPTOR_SCHEMA,
  type CapabilityFacts,
  type NodeCapability,
  type RelationCapability,
  type RendererDescriptor,
} from './renderer-descriptor.ts'

// The main process takes nothing of the page's descriptor on trust: every field is held against its own table, and both
// digests are worked out again at every read.

export const DESCRIPTOR_SCHEMA = 'assistant-node-capability-descriptor-v2'
/**
 * Completed by the failure kind, for example INVALID for wrong content, LIMIT for excess size and
 * UNSAFE for text or keys that must not be public.
 */
const CODE = 'ASSISTANT_NODE_CAPABILITY_DESCRIPTOR_V2_'
const MAX_VALUES = 16_384
const MAX_DEPTH = 12
const MAX_ITEMS = 256
const MAX_TEXT = 8192
const MAX_COUNT = 1_000_000

export interface PublicDescriptor extends CapabilityFacts {
  readonly schema: typeof DESCRIPTOR_SCHEMA
  readonly descriptorDigest: string
  readonly nodeKindsPresent: RendererDescriptor['nodeKindsPresent']
  readonly relationCounts: RendererDescriptor['relationCounts']
}

/**
 * Takes the kind first, so each constant below is a thrower that needs only a message.
 */
const failure =
  (kind: string) =>
  (text: string): never => {
    throw codedError(CODE + kind, text)
  }
const fail = failure('INVALID')
const exceed = failure('LIMIT')
const unsafe = failure('UNSAFE')
const read = createLabelledReaders(fail)

/**
 * The first character is counted apart from the repeat, so a choice has 1 to 48 characters, a
 * field name 1 to 49 and a role 1 to 64.
 */
const CHOICE = /^[a-z][a-z0-9-]{0,47}$/
const FIELD_NAME = /^[A-Za-z][A-Za-z0-9]{0,48}$/
const CELL_ID = /^[A-Za-z0-9_-]{1,100}$/
const ROLE = /^[a-z][a-z0-9-]{0,63}$/

/**
 * Demands every listed key and refuses a key that is neither listed nor optional. With keys kind
 * and risk, a record holding only kind fails, and so does one with an extra label. Optional keys
 * may be missing, and the values still have to be checked by the caller.
 */
function exact<const Key extends string>(
  value: unknown,
  keys: readonly Key[],
  label: string,
  optional: readonly string[] = [],
) {
  const record = read.record(value, label)
  const isExact =
    keys.every((key) => Object.hasOwn(record, key)) &&
    Object.keys(record).every((key) => keys.includes(key as Key) || optional.includes(key))
  return isExact
    ? (record as Readonly<Record<Key, unknown>> & UnknownRecord)
    : fail(`${label} has unknown or missing fields`)
}

/**
 * An empty text passes here, as a title or a table cell may be blank; isLabel is the stricter form
 * that needs a visible character.
 */
const isText = (value: unknown, maxLength: number): value is string =>
  typeof value === 'string' && value.length <= maxLength
const isLabel = (value: unknown, maxLength: number): value is string => isText(value, maxLength) && value.trim() !== ''
const isWithin = (value: unknown, min: number, max: number): value is number =>
  Number.isInteger(value) && (value as number) >= min && (value as number) <= max

/** A text that a later masking would change breaks both digests, so it is refused at the door. */
const isPublicText = (text: string) =>
  codePointLength(text) <= MAX_TEXT && !/[\u0000-\u001f\u007f]/.test(text) && publicText(text, MAX_TEXT) === text

/** Bounds the work of all checks that follow. */
function screenPublicTree(root: unknown): void {
  // Both counters are shared by the whole walk, so they limit the sum over the tree and not each
  // branch.
  let values = 0
  let bytes = 0
  function walk(value: unknown, label: string, depth: number): void {
    // Containers count as well as their contents: a list of two numbers uses three values.
    values += 1
    if (values > MAX_VALUES) exceed('public descriptor contains too many values')
    // The root is at depth 0, so a value twelve levels below it still passes and the thirteenth is
    // refused.
    if (depth > MAX_DEPTH) fail(`${label} is nested too deeply`)
    if (value === null || typeof value === 'boolean') return
    if (typeof value === 'number') {
      if (!Number.isFinite(value)) fail(`${label} contains a non-finite number`)
    } else if (typeof value === 'string') {
      // Only string values add to this sum. Keys, numbers and punctuation are counted later, when
      // the clean descriptor is measured as JSON.
      bytes += utf8Length(value)
      if (bytes > MAX_PUBLIC_BYTES) exceed('public descriptor text exceeds the projection limit')
      if (!isPublicText(value)) unsafe(`${label} contains unsafe text`)
    } else if (Array.isArray(value)) {
      if (value.length > MAX_ITEMS) fail(`${label} is too large`)
      // A dense array owns one key per item plus length, so two items give three keys. A hole
      // lowers that number and an added property raises it.
      if (Reflect.ownKeys(value).length !== value.length + 1) fail(`${label} has array metadata or holes`)
      read.list(value, label, MAX_ITEMS, (item, index) => walk(item, `${label}[${index}]`, depth + 1))
    } else {
      for (const [key, member] of Object.entries(read.record(value, label))) {
        // The key is judged before its value is walked, so a private name is refused whatever it
        // holds.
        if (isPrivateKey(key)) unsafe(`${label}.${key} is not public`)
        walk(member, `${label}.${key}`, depth + 1)
      }
    }
  }
  walk(root, 'renderer descriptor', 0)
}

/**
 * Returns the expected list itself and not the input, once content and order are equal.
 */
function readFixedTexts(value: unknown, expected: readonly string[], label: string): readonly string[] {
  const texts = read.list(value, label, expected.length, (item) => item)
  // The length must be compared separately, because a shorter list would pass the item test below:
  // one correct text out of two expected would match as a prefix.
  if (texts.length !== expected.length || texts.some((each) => typeof each !== 'string')) fail(`${label} is invalid`)
  return texts.every((each, index) => each === expected[index]) ? expected : fail(`${label} is incomplete or unordered`)
}

/**
 * The input may repeat the risk policy but not change it: the actions must be exactly those of the
 * policy and each level must be equal. The result is rebuilt with its actions sorted, so the order
 * of keys in the input does not show.
 */
function readRisk(value: unknown, policy: Risk, label: string): Risk {
  const risk = exact(value, Object.keys(policy), label)
  const actions = Object.entries(risk).sort(([a], [b]) => compareTexts(a, b))
  if (actions.length < 1 || actions.length > 32) fail(`${label} is invalid`)
  if (!actions.every(([action, level]) => FIELD_NAME.test(action) && isOneOf(level, RISK_VALUES))) {
    fail(`${label} contains an invalid action`)
  }
  if (actions.some(([action, level]) => policy[action] !== level)) fail(`${label} cannot override the Main risk policy`)
  return Object.fromEntries(actions) as Risk
}

interface Setting {
  readonly defaultValue: string
  readonly options: readonly { readonly label: string; readonly value: string }[]
}
type Settings = Readonly<Record<string, Setting>>

/**
 * A kind without an entry here takes no settings at all, while for text and table every listed
 * setting is required.
 */
const SETTING_KEYS: Readonly<Partial<Record<NodeKind, readonly string[]>>> = {
  text: ['fontSize', 'lineSpacing', 'textAlign'],
  table: ['rowDensity', 'textAlign', 'textMode', 'textSize'],
}

/**
 * Rebuilds the settings in the order of the given keys, each with its options and a default that
 * must be among their values.
 */
function readSettings(value: unknown, kind: NodeKind, keys: readonly string[]): Settings {
  const settings = exact(value, keys, `${kind} settings`)
  return Object.fromEntries(
    keys.map((key) => {
      const label = `${kind}.${key}`
      const setting = exact(settings[key], ['defaultValue', 'options'], label)
      const options = read.list(setting.options, label, 16, (item) => {
        const option = exact(item, ['label', 'value'], label)
        return isLabel(option.label, 80) && matches(option.value, CHOICE)
          ? { label: option.label, value: option.value }
          : fail(`${label} has an invalid choice`)
      })
      if (options.length === 0) fail(`${label} is invalid`)
      const values = options.map((option) => option.value)
      // Removing duplicates must not shorten the list: values of left, left and right would shrink
      // from three to two and are refused.
      if (unique(values).length < values.length) fail(`${label} duplicates a choice`)
      const { defaultValue } = setting
      if (!isOneOf(defaultValue, values)) fail(`${label} default is not offered`)
      return [key, { defaultValue: defaultValue as string, options }]
    }),
  )
}

interface ColumnWidth {
  readonly min: number
  readonly max: number
  readonly default: number
}

/**
 * Checks one starting table of the UI against its template name, the settings on offer and the
 * permitted column width. The checked record itself is returned, not a rebuilt copy.
 */
function readTemplateStructure(
  value: unknown,
  template: string,
  settings: Settings,
  width: ColumnWidth,
): UnknownRecord {
  const keys = [
    'template',
    'title',
    'displayMode',
    'rowOutputHandlesEnabled',
    'rowDensity',
    'textAlign',
    'textMode',
    'textSize',
    'columns',
    'rows',
  ] as const
  const table = exact(value, keys, 'table template structure')
  const isHeader =
    table.template === template &&
    isText(table.title, 200) &&
    isOneOf(table.displayMode, ['compact', 'expanded']) &&
    typeof table.rowOutputHandlesEnabled === 'boolean'
  if (!isHeader) fail('table template header is invalid')
  // A template starts with one concrete value for each setting, and that value has to be one the
  // user could also choose.
  for (const [key, { options }] of Object.entries(settings)) {
    if (!options.some((option) => option.value === table[key])) fail('template setting is not offered')
  }
  const [columns, rows] = [table.columns, table.rows]
  // At least one column and one row are required, so an empty table is refused here as well as an
  // oversized one.
  const hasDimensions =
    Array.isArray(columns) && Array.isArray(rows) && isWithin(columns.length, 1, 80) && isWithin(rows.length, 1, 100)
  if (!hasDimensions) fail('table template dimensions are invalid')

  const columnIds = read.list(columns, 'table template dimensions', 80, (item) => {
    // The role is the only optional part of a column; when present it must match the pattern.
    const { id, role, title, width: columnWidth } = exact(item, ['id', 'title', 'width'], 'template column', ['role'])
    const isColumn =
      matches(id, CELL_ID) &&
      isText(title, 200) &&
      isWithin(columnWidth, width.min, width.max) &&
      (role === undefined || matches(role, ROLE))
    return isColumn ? id : fail('table template column is invalid')
  })
  // Has to come before the rows are read, since the column ids serve as the required cell keys
  // there.
  if (unique(columnIds).length < columnIds.length) fail('table template column is invalid')
  const rowIds = read.list(rows, 'table template dimensions', 100, (item) => {
    const row = exact(item, ['id', 'cells'], 'template row')
    // Each row needs one cell for each column and no others. With columns a and b, a row with only
    // a fails, and so does one that adds c.
    const cells = exact(row.cells, columnIds, 'template cells')
    if (!Object.values(cells).every((cell) => isText(cell, 1000))) fail('table template cell is invalid')
    return matches(row.id, CELL_ID) ? row.id : fail('table template row identity is invalid')
  })
  if (unique(rowIds).length < rowIds.length) fail('table template row identity is invalid')
  return table
}

/**
 * Reads the parts of the table that depend on each other: the width limits are settled first, then
 * the options and structures are matched to the template names by position.
 */
function readTableStructure(value: unknown, templates: readonly string[], settings: Settings): UnknownRecord {
  const keys = ['cellValueType', 'columnFields', 'columnWidth', 'templateOptions', 'templateStructures'] as const
  const structure = exact(value, keys, 'table structure')
  if (structure.cellValueType !== 'string') fail('table cells must use the UI string contract')
  readFixedTexts(structure.columnFields, ['title', 'role', 'width'], 'table column fields')
  const width = exact(structure.columnWidth, ['min', 'max', 'default'], 'table column width')
  const { default: usual, max, min } = width
  // The order matters, as each bound rests on the one before. With min 80 and max 400, a default
  // of 40 fails the last test, and a max of 60 fails the second.
  if (!isWithin(min, 1, 4096) || !isWithin(max, min, 4096) || !isWithin(usual, min, max)) {
    return fail('table column width is invalid')
  }
  const options = read.list(structure.templateOptions, 'table template options', templates.length, (item, index) => {
    const option = exact(item, ['value', 'label', 'description'], 'table template option')
    // The option at position i must name template i, so the options follow the order of the
    // templates and cannot repeat or skip one.
    const isOption = option.value === templates[index] && isLabel(option.label, 80) && isText(option.description, 320)
    return isOption || fail('table template option is invalid')
  })
  // The callback sees only the items that are there, so a missing last option shows up only in the
  // count.
  if (options.length !== templates.length) fail('table template options are invalid')
  const structures = read.list(
    structure.templateStructures,
    'table template structures',
    templates.length,
    (item, index) => readTemplateStructure(item, templates[index]!, settings, { min, max, default: usual }),
  )
  if (structures.length !== templates.length) fail('table template structures are incomplete')
  return structure
}

const NODE_FIELDS = [
  'create',
  'kind',
  'limits',
  'mode',
  'risk',
  'settings',
  'tableStructure',
  'templates',
  'writableFields',
]

/**
 * Checks one node entry against the policy of its kind. Mode, risk and writable fields may be
 * stated by the input but must agree with the policy, and the result takes mode and writable
 * fields from the policy itself.
 */
function readNodeCapability(value: unknown, index: number): NodeCapability {
  const name = `kinds[${index}]`
  const entry = read.record(value, name)
  // An unknown field is reported as UNSAFE and not as INVALID, unlike in the readers that use
  // exact.
  if (!Object.keys(entry).every((key) => NODE_FIELDS.includes(key))) unsafe(`${name} has an unknown field`)
  const { create, kind, limits, mode, settings, tableStructure, templates } = entry
  if (!isOneOf(kind, NODE_KINDS) || typeof create !== 'boolean') return fail(`${name} is invalid`)
  const policy = NODE_POLICY[kind]
  const isTable = kind === 'table'
  if (create !== policy.create) fail('node creation support does not match the source contract')
  if (mode !== undefined && !isOneOf(mode, ['text', 'table'])) fail(`${name} mode is invalid`)
  // A kind whose policy has no mode must not state one; both sides are then undefined and equal.
  if (mode !== policy.mode) fail(`${name} mode does not match kind`)
  if (templates !== undefined) {
    if (!isTable) fail(`${name} templates do not apply`)
    const names = read.list(templates, 'table templates', 32, (item) => item)
    // An empty list of templates is refused, so a table always has at least one to start from.
    const isValid =
      names.length > 0 && names.every((item) => matches(item, CHOICE)) && unique(names).length === names.length
    if (!isValid) fail('table templates are invalid')
  }
  if (limits !== undefined) {
    const { maxColumns, maxRows } = exact(limits, ['maxColumns', 'maxRows'], `${name}.limits`)
    if (!isTable || !isWithin(maxColumns, 1, 80) || !isWithin(maxRows, 1, 500)) fail(`${name} limits are invalid`)
  }
  const fields = read.list(entry.writableFields, `${name} writable fields`, 16, (item) => item)
  if (!fields.every((field) => matches(field, FIELD_NAME))) fail(`${name} writable fields are invalid`)
  if (unique(fields).length < fields.length) fail(`${name} writable fields duplicate`)
  readFixedTexts(fields, policy.writableFields, `${kind} writable fields`)

  const settingKeys = SETTING_KEYS[kind]
  if (settings !== undefined && !settingKeys) fail('settings do not apply to this node kind')
  if (tableStructure !== undefined && !isTable) fail('table structure does not apply to this node kind')
  // The casts further down rely on this: past this line a table has its templates, and its
  // settings are read because SETTING_KEYS has an entry for it.
  if (isTable && (!limits || !templates)) fail('table requires limits and templates')
  // Missing settings are not skipped for text or table; undefined goes into the reader and is
  // refused there.
  const cleanSettings = settingKeys && readSettings(settings, kind, settingKeys)
  return withoutAbsent({
    create,
    kind,
    limits,
    mode: policy.mode,
    risk: readRisk(entry.risk, policy.risk, `${name}.risk`),
    settings: cleanSettings,
    tableStructure: isTable
      ? readTableStructure(tableStructure, templates as readonly string[], cleanSettings!)
      : undefined,
    templates,
    writableFields: policy.writableFields,
  }) as NodeCapability
}

/**
 * The kind is settled before the risk, because it selects the policy that the risk is compared
 * with.
 */
function readRelation(value: unknown, index: number): RelationCapability {
  const name = `relations[${index}]`
  const { kind, risk } = exact(value, ['kind', 'risk'], name)
  if (!isOneOf(kind, RELATION_KINDS)) return fail(`${name} kind is invalid`)
  return { kind, risk: readRisk(risk, RELATION_POLICY[kind], `${name}.risk`) }
}

/**
 * Needs a count for each kind, so a kind that is not on the canvas is stated as 0 and not left
 * out. The result follows the order of the kinds given.
 */
function readCounts<Kind extends string>(
  value: unknown,
  kinds: readonly Kind[],
  label: string,
): Readonly<Record<Kind, number>> {
  const counts = exact(value, kinds, label)
  const entries = kinds.map((kind) => {
    const count: unknown = counts[kind]
    return [kind, isWithin(count, 0, MAX_COUNT) ? count : fail(`${label}.${kind} is invalid`)]
  })
  return Object.fromEntries(entries) as Record<Kind, number>
}

/**
 * The header is tested first for a clearer message. Any error from the full cleaning then becomes
 * one refusal, and only the cleaned snapshot goes on.
 */
function readMedia(value: unknown): SafeMediaCatalogSnapshot {
  const media = read.record(value, 'mediaConfiguration')
  const isHeader =
    media.schema === MEDIA_SNAPSHOT_SCHEMA &&
    typeof media.available === 'boolean' &&
    matches(media.snapshotDigest, HEX64_PATTERN)
  if (!isHeader) fail('media configuration snapshot header is invalid')
  const admitted = orNull(() => cleanAssistantNodeConfigurationSnapshotV1(media))
  return admitted ?? fail('media configuration does not match the public option contract')
}

/**
 * Leaves out mediaConfiguration, because the compact form carries a media digest in its place; the
 * full forms add the key themselves.
 */
const FACT_KEYS = ['catalogRevision', 'kinds', 'relations', 'nodeKindsPresent', 'relationCounts', 'schema'] as const

/**
 * The common path of all descriptor reads. It returns a new object made of the cleaned parts, and
 * the revision is derived from that object before it is compared with the stated one.
 */
function cleanRendererDescriptor(value: unknown): RendererDescriptor {
  // Must stay first: the readers below go through lists and texts whose total size is bounded only
  // here.
  screenPublicTree(value)
  const descriptor = exact(value, [...FACT_KEYS, 'mediaConfiguration'], 'renderer descriptor', ['mediaSpecDefaultsV1'])
  if (descriptor.schema !== RENDERER_DESCRIPTOR_SCHEMA || !matches(descriptor.catalogRevision, HEX64_PATTERN)) {
    fail('renderer descriptor header is invalid')
  }
  const kinds = read.list(descriptor.kinds, 'renderer descriptor kinds', NODE_KINDS.length, readNodeCapability)
  if (kinds.length !== NODE_KINDS.length) fail('renderer descriptor kinds are invalid')
  // All kinds must be present in the order of the table. With the count already equal, this also
  // excludes duplicates.
  readFixedTexts(
    kinds.map(({ kind }) => kind),
    NODE_KINDS,
    'renderer descriptor kinds',
  )
  const relations = read.list(
    descriptor.relations,
    'renderer descriptor relations',
    RELATION_KINDS.length,
    readRelation,
  )
  if (relations.length !== RELATION_KINDS.length) fail('renderer descriptor relations are invalid')
  readFixedTexts(
    relations.map(({ kind }) => kind),
    RELATION_KINDS,
    'renderer descriptor relations',
  )
  // Comes before the defaults, as they are checked against this cleaned media.
  const mediaConfiguration = readMedia(descriptor.mediaConfiguration)
  const { mediaSpecDefaultsV1: defaults } = descriptor
  // Optional defaults are left out when absent and not kept as an undefined member. The counts are
  // kept out of these facts, so they do not take part in the catalog revision.
  const facts = withoutAbsent({
    kinds,
    relations,
    mediaConfiguration,
    mediaSpecDefaultsV1:
      defaults === undefined ? undefined : cleanAssistantMediaSpecDefaultsV1(defaults, mediaConfiguration),
  })
  const clean: RendererDescriptor = {
    schema: RENDERER_DESCRIPTOR_SCHEMA,
    catalogRevision: catalogRevisionOf(facts),
    ...facts,
    nodeKindsPresent: readCounts(descriptor.nodeKindsPresent, NODE_KINDS, 'nodeKindsPresent'),
    relationCounts: readCounts(descriptor.relationCounts, RELATION_KINDS, 'relationCounts'),
  }
  // The stated revision is only compared, never adopted; a changed capability with an old revision
  // fails here.
  if (clean.catalogRevision !== descriptor.catalogRevision) fail('catalog revision does not match its capabilities')
  // Measures the complete JSON, including keys, numbers and punctuation, where the first screening
  // summed up string values only.
  if (utf8Length(JSON.stringify(clean)) > MAX_PUBLIC_BYTES) {
    exceed('renderer descriptor exceeds the public projection limit')
  }
  return clean
}

/** Leaves out what the canvas holds, so that creating a node does not change what a run has been told. */
export const descriptorDigestOf = ({
  nodeKindsPresent: _nodes,
  relationCounts: _relations,
  ...facts
}: RendererDescriptor): string => digest(DESCRIPTOR_SCHEMA, facts)

/**
 * Takes the renderer form. The digest is computed from the cleaned descriptor, so unchecked input
 * cannot enter it, and the result is deeply frozen.
 */
export function projectAssistantNodeCapabilityDescriptorV2(value: unknown): PublicDescriptor {
  const clean = cleanRendererDescriptor(value)
  const {
    catalogRevision,
    kinds,
    mediaConfiguration,
    mediaSpecDefaultsV1,
    nodeKindsPresent,
    relationCounts,
    relations,
  } = clean
  return deepFreeze(
    withoutAbsent<PublicDescriptor>({
      catalogRevision,
      descriptorDigest: descriptorDigestOf(clean),
      kinds,
      mediaConfiguration,
      mediaSpecDefaultsV1,
      nodeKindsPresent,
      relationCounts,
      relations,
      schema: DESCRIPTOR_SCHEMA,
    }),
  )
}

/**
 * Returns the rebuilt descriptor and not the one passed in, after its digest has been compared
 * with the stated one. The counts are outside that digest, so they are checked for form and range
 * but a different count does not break the match.
 */
function checkPublicDescriptor(value: unknown): PublicDescriptor {
  const keys = [...FACT_KEYS, 'descriptorDigest', 'mediaConfiguration'] as const
  const { descriptorDigest, schema, ...facts } = exact(value, keys, 'public descriptor', ['mediaSpecDefaultsV1'])
  if (schema !== DESCRIPTOR_SCHEMA || !matches(descriptorDigest, HEX64_PATTERN))
    fail('public descriptor header is invalid')
  // The schema is set back to the renderer form, and the digest is held out, because the cleaning
  // accepts exactly the fields of that form.
  const rebuilt = projectAssistantNodeCapabilityDescriptorV2({ ...facts, schema: RENDERER_DESCRIPTOR_SCHEMA })
  return rebuilt.descriptorDigest === descriptorDigest
    ? rebuilt
    : fail('public descriptor digest does not match its facts')
}

/**
 * Holds the digest of the media snapshot in place of the snapshot, so a summary need not carry the
 * same media twice.
 */
export type CompactDescriptor = Omit<PublicDescriptor, 'mediaConfiguration'> & { readonly mediaSnapshotDigest: string }

/** As a summary carries it, beside the media that it names. */
export function compactPublicDescriptor({ mediaConfiguration, ...descriptor }: PublicDescriptor): CompactDescriptor {
  return { ...descriptor, mediaSnapshotDigest: mediaConfiguration.snapshotDigest }
}

/**
 * Accepts both forms of the descriptor in a summary and brings the compact one back to the full
 * form before checking it.
 */
function readFromSummary(value: unknown): PublicDescriptor {
  const summary = read.record(value, 'safe summary')
  if (summary.schema !== SAFE_CANVAS_SUMMARY_SCHEMA) fail('safe summary schema does not match')
  const carried = read.record(summary.nodeCapabilityDescriptorV2, 'public descriptor')
  // The presence of the media digest alone decides which form this is; a full descriptor has its
  // media inside and needs nothing else from the summary.
  if (!Object.hasOwn(carried, 'mediaSnapshotDigest')) return checkPublicDescriptor(carried)
  const keys = [...FACT_KEYS, 'descriptorDigest', 'mediaSnapshotDigest'] as const
  const compact = exact(carried, keys, 'compact public descriptor', ['mediaSpecDefaultsV1'])
  const { mediaSnapshotDigest, ...descriptor } = compact
  const media = read.record(summary.nodeConfigurationCapabilities, 'mediaConfiguration')
  // Ties the descriptor to the media beside it, so a summary that pairs it with another snapshot
  // is refused before the two are joined.
  if (media.snapshotDigest !== mediaSnapshotDigest) fail('compact descriptor media binding is invalid')
  return checkPublicDescriptor({ ...descriptor, mediaConfiguration: media })
}

/**
 * Whatever fails inside, the caller gets the one SNAPSHOT_INVALID code and message; the detailed
 * reason is dropped.
 */
export function readAssistantNodeCapabilityDescriptorV2(summary: unknown): PublicDescriptor {
  return (
    orNull(() => readFromSummary(summary)) ?? failure('SNAPSHOT_INVALID')('the safe summary has no valid v2 descriptor')
  )
}

/**
 * Runs the whole read, with all checks and digests, and keeps only whether it succeeded, so it
 * costs as much as reading the descriptor.
 */
export const hasAssistantNodeCapabilityDescriptorV2 = (summary: unknown): boolean =>
  orNull(() => readFromSummary(summary)) !== null

/** The model's first view of the catalogue. */
export function projectAssistantNodeCapabilityDescriptorOverviewV2(value: unknown): UnknownRecord {
  // The schema chooses among a summary, a public descriptor and the renderer form. Anything
  // unrecognised takes the last path, where a wrong schema is refused.
  const schema = isPlainObject(value) ? value.schema : undefined
  const descriptor =
    schema === SAFE_CANVAS_SUMMARY_SCHEMA
      ? readAssistantNodeCapabilityDescriptorV2(value)
      : schema === DESCRIPTOR_SCHEMA
        ? checkPublicDescriptor(value)
        : projectAssistantNodeCapabilityDescriptorV2(value)
  const { catalogRevision, descriptorDigest, nodeKindsPresent, relationCounts } = descriptor
  // Lists only what exists and whether it can be created. Risks, settings, limits, templates and
  // media are left for a later read of a single kind.
  return deepFreeze({
    catalogRevision,
    descriptorDigest,
    kinds: descriptor.kinds.map(({ create, kind, mode }) => withoutAbsent({ create, kind, mode })),
    nodeKindsPresent,
    relationCounts,
    relations: descriptor.relations.map(({ kind }) => ({ kind })),
    schema: DESCRIPTOR_SCHEMA,
  })
}
