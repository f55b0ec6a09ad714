/*
 * Builds the frozen description of a canvas that the assistant receives: the policy of each node
 * kind and relation, the table templates, the media snapshot and the current counts. A media
 * source of any accepted form is first reduced to one snapshot and an optional bundle. The
 * catalogue revision is then taken from the facts before the counts join them, so adding a node
 * does not change it. The settings per spec are the one part that may be left out, and leaving
 * them out after the build means a new revision.
 */
import { sha256, utf8Length } from '#primitives'
import { MAX_TABLE_COLUMNS, MAX_TABLE_ROWS, TABLE_COLUMN_WIDTH } from '#shared/canvas/constants.ts'
import { DEFAULT_TEXT_LAYOUT } from '#shared/canvas/draft/text-layout.ts'
import { nodeKindOfType } from '#shared/canvas/nodes/node-types.ts'
import { TABLE_SETTING_LABELS, TEXT_SETTING_LABELS } from '#shared/canvas/nodes/setting-labels.ts'
import { TABLE_TEMPLATES, tableTemplateContent } from '#shared/canvas/table/templates.ts'
import { TABLE_DISPLAY_MODES, TABLE_TEMPLATE_IDS, type TableTemplateId } from '#shared/canvas/table/types.ts'
import type { CanvasDraft, NodeKind } from '#shared/canvas/types.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { asRecord, isOneOf, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { buildMediaConfigurationBundle } from '../catalogue/bundle.ts'
import {
  cleanAssistantMediaSpecDefaultsV1,
  MEDIA_SPEC_DEFAULTS_V1_SCHEMA,
  type MediaSpecDefaults,
} from '../catalogue/media-spec-defaults.ts'
import { projectAssistantStoredNodeChoicesV1 } from '../catalogue/node-choice.ts'
import type { MediaCatalogFacts, MediaConfigurationBundle, SafeMediaCatalogSnapshot } from '../catalogue/types.ts'
import {
  MAX_PUBLIC_BYTES,
  NODE_KINDS,
  NODE_POLICY,
  RELATION_KINDS,
  RELATION_POLICY,
  type RelationKind,
  type Risk,
} from './policy.ts'

// What the page tells the assistant about its canvas before anything is done: the kinds of nodes, what may be written in
// each, the table templates, and the models.

export const RENDERER_DESCRIPTOR_SCHEMA = 'canvas-node-capability-descriptor-v1'
export const CATALOG_REVISION_DOMAIN = 'canvas-node-capability-catalog-v1'

export interface NodeCapability {
  readonly kind: NodeKind
  readonly create: boolean
  readonly mode?: 'text' | 'table'
  readonly risk: Risk
  readonly writableFields: readonly string[]
  /**
   * Set for text and table only: each setting's field with its default value and its labelled
   * options.
   */
  readonly settings?: UnknownRecord
  readonly templates?: readonly string[]
  readonly limits?: { readonly maxColumns: number; readonly maxRows: number }
  readonly tableStructure?: UnknownRecord
}

export interface RelationCapability {
  readonly kind: RelationKind
  readonly risk: Risk
}

/** Everything that both digests of a descriptor may cover. */
export interface CapabilityFacts {
  readonly catalogRevision: string
  readonly kinds: readonly NodeCapability[]
  readonly relations: readonly RelationCapability[]
  readonly mediaConfiguration: SafeMediaCatalogSnapshot
  /**
   * Absent when the source brought no bundle, when its snapshot is unavailable, or when the
   * settings exceed a limit.
   */
  readonly mediaSpecDefaultsV1?: MediaSpecDefaults
}

export interface RendererDescriptor extends CapabilityFacts {
  readonly schema: typeof RENDERER_DESCRIPTOR_SCHEMA
  /**
   * Kept out of CapabilityFacts with the relation counts, because these describe one canvas and
   * must not enter the catalogue revision.
   */
  readonly nodeKindsPresent: Readonly<Record<NodeKind, number>>
  readonly relationCounts: Readonly<Record<RelationKind, number>>
}

const SOURCE_MISMATCH = 'ASSISTANT_MEDIA_SPEC_DEFAULTS_V1_SOURCE_MISMATCH'

/**
 * Turns a table of labels into one entry per field. Labels { size: { s: 'Small' } } with defaults
 * { size: 's' } give { size: { defaultValue: 's', options: [{ label: 'Small', value: 's' }] } }.
 * The labels decide which fields appear, so a default without labels is not published.
 */
function settingsOf(
  labels: Readonly<Record<string, Readonly<Record<string, string>>>>,
  defaults: object,
): UnknownRecord {
  const settings = Object.entries(labels).map(([field, words]) => {
    const options = Object.entries(words).map(([value, label]) => ({ label, value }))
    return [field, { defaultValue: asRecord(defaults)[field], options }]
  })
  return Object.fromEntries(settings)
}

function templateStructure(template: TableTemplateId) {
  const table = tableTemplateContent(template)
  const { displayMode, rowDensity, rowOutputHandlesEnabled, textAlign, textMode, textSize, title } = table
  // Narrows the type as well as checking the value. Every template passes through here while the
  // table kind is built, so a single bad one stops the whole descriptor.
  if (!isOneOf(displayMode, TABLE_DISPLAY_MODES))
    throw new Error('The canonical table template has no valid display mode')
  // The cells are spread into a new object, so freezing the finished descriptor does not freeze
  // the template's own cells. An empty role becomes undefined before withoutAbsent sees it.
  return {
    template,
    title,
    columns: table.columns.map(({ id, role, title: columnTitle, width }) =>
      withoutAbsent({ id, title: columnTitle, width: Number(width), role: role || undefined }),
    ),
    rows: table.rows.map(({ cells, id }) => ({ id, cells: { ...cells } })),
    displayMode,
    rowDensity,
    rowOutputHandlesEnabled,
    textAlign,
    textMode,
    textSize,
  }
}

export const listTableTemplateStructures = () => TABLE_TEMPLATE_IDS.map(templateStructure)

function tableCapability(): Partial<NodeCapability> {
  // The blank template supplies the default value of every table setting.
  const blank = tableTemplateContent('blank')
  const { minimum: min, maximum: max } = TABLE_COLUMN_WIDTH
  return {
    limits: { maxColumns: MAX_TABLE_COLUMNS, maxRows: MAX_TABLE_ROWS },
    settings: settingsOf(TABLE_SETTING_LABELS, blank),
    templates: TABLE_TEMPLATE_IDS,
    tableStructure: {
      cellValueType: 'string',
      columnFields: ['title', 'role', 'width'],
      columnWidth: { min, max, default: TABLE_COLUMN_WIDTH.default },
      templateOptions: TABLE_TEMPLATE_IDS.map((value) => ({
        value,
        label: TABLE_TEMPLATES[value].label,
        description: TABLE_TEMPLATES[value].columns.map(({ title }) => title).join('、'),
      })),
      templateStructures: listTableTemplateStructures(),
    },
  }
}

/**
 * Spreading false adds nothing, so a media or file kind carries its policy alone. Later spreads
 * win, so a field of the same name in tableCapability would replace the one from the policy.
 */
export const listNodeKindCapabilities = (): readonly NodeCapability[] =>
  NODE_KINDS.map((kind) => ({
    kind,
    ...NODE_POLICY[kind],
    ...(kind === 'text' && { settings: settingsOf(TEXT_SETTING_LABELS, DEFAULT_TEXT_LAYOUT) }),
    ...(kind === 'table' && tableCapability()),
  }))

/** The same for equal capabilities, whatever the canvas holds. */
export const catalogRevisionOf = ({
  kinds,
  mediaConfiguration,
  mediaSpecDefaultsV1,
  relations,
}: Omit<CapabilityFacts, 'catalogRevision'>): string =>
  digest(
    CATALOG_REVISION_DOMAIN,
    withoutAbsent({
      kinds,
      mediaConfigurationDigest: mediaConfiguration.snapshotDigest,
      mediaSpecDefaultsV1,
      relations,
    }),
  )

/** The settings with which a node of each picture spec starts; nothing when there are too many of them. */
export function buildMediaSpecDefaults({
  imageModels,
  snapshot,
  videoModels,
}: MediaConfigurationBundle): MediaSpecDefaults | undefined {
  if (!snapshot.available) return undefined
  const entriesOf = (kind: 'image' | 'video', models: typeof imageModels | typeof videoModels) =>
    models.flatMap((model) =>
      model.specs.map(({ publicSpec, resolved }) => {
        // Projects the selection back to choice ids and demands the very model and spec it came
        // from. Otherwise a spec could be published with the settings of another one.
        const entry = projectAssistantStoredNodeChoicesV1(kind, { ...resolved.selection }, sha256)
        const isSame = entry.modelChoiceId === model.choiceId && entry.specChoiceId === publicSpec.choiceId
        return isSame ? entry : refuseMismatch()
      }),
    )
  // The entries are built inside the try as well, so a source mismatch also reaches the catch; its
  // code differs from the limit code and it is thrown again.
  try {
    const defaults = {
      schema: MEDIA_SPEC_DEFAULTS_V1_SCHEMA,
      mediaSnapshotDigest: snapshot.snapshotDigest,
      image: entriesOf('image', imageModels),
      video: entriesOf('video', videoModels),
    }
    return cleanAssistantMediaSpecDefaultsV1(defaults, snapshot)
  } catch (error) {
    // Only the limit is tolerated: the descriptor is still complete without these settings,
    // whereas any other failure means that the sources disagree.
    if (errorCode(error) === 'ASSISTANT_MEDIA_SPEC_DEFAULTS_V1_LIMIT') return undefined
    throw error
  }
}

/**
 * Returns never, so a conditional expression can use it as its failing branch without widening the
 * result type.
 */
function refuseMismatch(): never {
  throw codedError(SOURCE_MISMATCH)
}

/**
 * Either a finished bundle, a bare snapshot, or the raw catalogue facts from which a bundle is
 * built. Only a bare snapshot leaves no bundle, and so no settings per spec.
 */
export type DescriptorSource =
  | { readonly mediaBundle: MediaConfigurationBundle; readonly mediaConfiguration?: SafeMediaCatalogSnapshot }
  | { readonly mediaBundle?: undefined; readonly mediaConfiguration: SafeMediaCatalogSnapshot }
  | MediaCatalogFacts

function sourcesOf(source: DescriptorSource) {
  if ('imageModelOptions' in source) {
    const bundle = buildMediaConfigurationBundle(source)
    return { snapshot: bundle.snapshot, bundle }
  }
  const { mediaBundle: bundle, mediaConfiguration } = source
  // The assertion rests on the union: a source without a bundle must bring mediaConfiguration.
  const snapshot = mediaConfiguration ?? bundle!.snapshot
  // Compares by identity, not by content, so an equal copy of the bundle's snapshot is refused.
  // When only the bundle is given, the snapshot is its own and the check holds.
  return bundle && bundle.snapshot !== snapshot ? refuseMismatch() : { snapshot, bundle }
}

/** The descriptor as it is without the settings of each spec. */
export function compactDescriptor({
  mediaSpecDefaultsV1: _defaults,
  ...descriptor
}: RendererDescriptor): RendererDescriptor {
  // The revision covers the settings that were just removed, so it must be computed again. It
  // comes after the spread in order to replace the old one.
  return deepFreeze({ ...descriptor, catalogRevision: catalogRevisionOf(descriptor) })
}

/**
 * Counts UTF-8 bytes rather than characters, which matters for Chinese labels: '图片' has length 2
 * but takes 6 bytes.
 */
const sizeOf = (descriptor: RendererDescriptor) => utf8Length(JSON.stringify(descriptor))

export function buildNodeCapabilityDescriptor(
  { edges, groups, nodes }: Pick<CanvasDraft, 'nodes' | 'edges'> & Partial<Pick<CanvasDraft, 'groups'>>,
  source: DescriptorSource,
): RendererDescriptor {
  const { bundle, snapshot: mediaConfiguration } = sourcesOf(source)
  const facts = withoutAbsent({
    kinds: listNodeKindCapabilities(),
    relations: RELATION_KINDS.map((kind) => ({ kind, risk: RELATION_POLICY[kind] })),
    mediaConfiguration,
    mediaSpecDefaultsV1: bundle && buildMediaSpecDefaults(bundle),
  })
  const present = nodes.map(({ type }) => nodeKindOfType(type))
  // Gives every kind an entry, with zero for those not on the canvas: two images and one text give
  // image 2, text 1 and 0 for the rest.
  const counts = NODE_KINDS.map((kind) => [kind, present.filter((each) => each === kind).length])
  const descriptor: RendererDescriptor = deepFreeze({
    schema: RENDERER_DESCRIPTOR_SCHEMA,
    catalogRevision: catalogRevisionOf(facts),
    ...facts,
    nodeKindsPresent: Object.fromEntries(counts) as RendererDescriptor['nodeKindsPresent'],
    relationCounts: { group: groups?.length ?? 0, edge: edges.length },
  })
  // Without the settings there is nothing to drop, so the size is not measured. The limit is
  // inclusive: 98,304 bytes pass and 98,305 lead to the compact form.
  if (!descriptor.mediaSpecDefaultsV1 || sizeOf(descriptor) <= MAX_PUBLIC_BYTES) return descriptor
  const compact = compactDescriptor(descriptor)
  // The compact form is chosen only if it fits the limit. If it does not, the full descriptor is
  // returned with its settings, still above the limit.
  return sizeOf(compact) <= MAX_PUBLIC_BYTES ? compact : descriptor
}
