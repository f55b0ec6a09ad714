/*
 * Declares, as JSON Schema values, what the model may pass to each canvas tool. A few small
 * builders make the bounded pieces, shared constants are put together from them, and each exported
 * schema is a closed object made of both. The schemas check shape alone: which optional fields
 * belong to which operation, and whether a reference or digest is current, cannot be read from
 * them.
 */
import type { ObjectSchema, ToolSchema } from './types.ts'

// The arguments of each tool, as the model is told of them. Like the descriptions they are bound to stored runs, so
// their bounds are written out here and follow no constant of another module.

type Properties = Readonly<Record<string, ToolSchema>>

/**
 * Keys that are not listed are refused. `required` is a plain list of strings, so the compiler
 * does not notice a name that is absent from `properties`.
 */
const closed = (properties: Properties, required: readonly string[] = []): ObjectSchema => ({
  type: 'object',
  properties,
  required,
  additionalProperties: false,
})
/**
 * The maximum comes first. Empty text is refused unless the minimum is given as 0, as in
 * `boundedText(1000, 0)` for a table cell that may be blank.
 */
const boundedText = (maxLength = 4096, minLength = 1): ToolSchema => ({ type: 'string', minLength, maxLength })
/**
 * With a single choice this is a constant that the model has to spell out.
 */
const choice = (...choices: readonly string[]): ToolSchema => ({ type: 'string', enum: choices })
/**
 * Both ends are allowed: `integer(1, 240)` takes 1 and 240 but not 0 or 1.5.
 */
const integer = (minimum: number, maximum: number): ToolSchema => ({ type: 'integer', minimum, maximum })
/**
 * Maximum before minimum again, with 1 to 32 items by default. Repeated items pass, as
 * `uniqueItems` is not set.
 */
const listOf = (items: ToolSchema, maxItems = 32, minItems = 1): ToolSchema => ({
  type: 'array',
  items,
  minItems,
  maxItems,
})
/** Names an object that the run was shown. It is never the object's own id. */
const reference = (kind: string): ToolSchema => ({ type: 'string', pattern: `^${kind}-[a-f0-9]{48}$` })

/**
 * Has no range, so the schema itself lets through any number for settings such as `speed` or
 * `seed`.
 */
const NUMBER: ToolSchema = { type: 'number' }
const BOOLEAN: ToolSchema = { type: 'boolean' }
/**
 * Lowercase hex only. The anchors matter, because a JSON Schema pattern otherwise matches anywhere
 * inside the text.
 */
const DIGEST: ToolSchema = { type: 'string', pattern: '^[a-f0-9]{64}$' }
/**
 * The kind is part of the pattern, so a group's reference does not pass where a node's is asked
 * for.
 */
const NODE = reference('node')
const GROUP = reference('group')
const EDGE = reference('edge')
const MEDIA_AND_TEXT = choice('text', 'image', 'video', 'audio')

/**
 * One flat object for all kinds of media. Only the digest is required, and nothing here ties
 * `voiceChoiceId` to audio or `aspectRatio` to pictures.
 */
const MEDIA_CONFIGURATION = closed(
  {
    snapshotDigest: DIGEST,
    modelChoiceId: reference('model'),
    specChoiceId: reference('spec'),
    aspectRatio: boundedText(24),
    durationId: boundedText(24),
    generateAudio: BOOLEAN,
    language: choice('auto', 'zh', 'en'),
    voiceChoiceId: reference('voice'),
    formatChoiceId: reference('format'),
    speed: NUMBER,
    pitch: NUMBER,
    volume: NUMBER,
    voiceDescription: boundedText(500),
    imageWeight: NUMBER,
    stylize: NUMBER,
    chaos: NUMBER,
    raw: BOOLEAN,
    seed: NUMBER,
    weird: NUMBER,
  },
  ['snapshotDigest'],
)

/**
 * Takes an empty object and nothing else.
 */
export const READ_CONTEXT = closed({})
export const READ_NODE_CAPABILITIES = closed(
  { kind: MEDIA_AND_TEXT, modelChoiceId: reference('model'), specChoiceId: reference('spec') },
  ['kind'],
)
export const THREAD_TITLE = closed({ title: boundedText(32) }, ['title'])
export const PRESENT_PROMPT = closed({ kind: choice('prompt'), content: boundedText(), label: boundedText(24) }, [
  'kind',
  'content',
])
/**
 * The distance is at least 1 and has no sign; the way to go is given by `direction` alone.
 */
export const MOVE_SELECTED = closed({ direction: choice('left', 'right', 'up', 'down'), distance: integer(1, 240) }, [
  'direction',
  'distance',
])
export const ARRANGE_SELECTED = closed({ layout: choice('grid', 'horizontal', 'vertical'), gap: integer(16, 160) }, [
  'layout',
])
/**
 * Only the kind is required, so a node may be asked for without a title, content or configuration.
 */
export const CREATE_NODE = closed(
  { kind: MEDIA_AND_TEXT, title: boundedText(48), content: boundedText(), configuration: MEDIA_CONFIGURATION },
  ['kind'],
)

const COLUMNS = listOf(closed({ label: boundedText(80) }, ['label']), 80)
/**
 * Without a minimum, an empty list of rows and an empty row both pass. A row's limit of 80 cells
 * equals the limit of `COLUMNS`, but a row is not compared with the number of columns actually
 * given.
 */
const ROWS: ToolSchema = {
  type: 'array',
  items: { type: 'array', items: boundedText(1000, 0), maxItems: 80 },
  maxItems: 100,
}
const MODE = choice('text', 'table')
const CONFIRMATION = reference('confirm')
/** May accompany every change of the canvas's nodes, groups and links. */
const BINDING = { snapshotDigest: DIGEST, confirmationId: CONFIRMATION }

/**
 * Includes groups and links, which the `kinds` filter of `QUERY_NODES` does not accept.
 */
export const KINDS_WITH_CAPABILITIES = choice(
  'text',
  'table',
  'image',
  'video',
  'audio',
  'material',
  'document',
  'group',
  'edge',
)

/**
 * The digest is optional here, while `limit` and `order` must be given even though `order` has
 * just one value. `kinds` may be empty, unlike `statuses`, which needs an entry once it is
 * present.
 */
export const QUERY_NODES = closed(
  {
    snapshotDigest: DIGEST,
    cursor: reference('cursor'),
    limit: integer(1, 32),
    kinds: {
      type: 'array',
      items: choice('text', 'table', 'image', 'video', 'audio', 'material', 'document'),
      maxItems: 7,
    },
    titleOrContentSignal: boundedText(320),
    statuses: listOf(boundedText(80)),
    relation: choice('incoming', 'outgoing', 'connected', 'isolated'),
    groupRef: GROUP,
    order: choice('canvas-order'),
  },
  ['limit', 'order'],
)

/**
 * `expectedNodeDigest` may be left out, so a node can be read by its reference and the snapshot
 * alone.
 */
export const READ_NODE_DETAILS = closed(
  {
    nodeRef: NODE,
    snapshotDigest: DIGEST,
    expectedNodeDigest: DIGEST,
    cursor: reference('cursor'),
    limit: integer(1, 100),
  },
  ['nodeRef', 'snapshotDigest'],
)

/** Without `configuration`, which comes last and is that of the first catalogue. */
export const CREATE_DRAFT = closed(
  {
    kind: MEDIA_AND_TEXT,
    mode: MODE,
    snapshotDigest: DIGEST,
    title: boundedText(48),
    content: boundedText(),
    template: boundedText(64),
    columns: COLUMNS,
    rows: ROWS,
  },
  ['kind', 'snapshotDigest'],
)

/** Without `configuration`, as above. */
export const UPDATE_NODE = closed(
  {
    nodeRef: NODE,
    snapshotDigest: DIGEST,
    nodeDigest: DIGEST,
    operation: choice(
      'append-text',
      'patch-text',
      'replace-text',
      'append-rows',
      'patch-cells',
      'append-columns',
      'patch-columns',
      'remove-rows',
      'remove-columns',
      'replace-table',
      'switch-mode',
      'update-draft',
    ),
    content: boundedText(4096, 0),
    mode: MODE,
    patch: closed({ rangeRef: reference('segment'), value: boundedText(4096, 0) }, ['rangeRef', 'value']),
    rows: ROWS,
    cells: listOf(closed({ cellRef: reference('cell'), value: boundedText(1000, 0) }, ['cellRef', 'value']), 100),
    template: boundedText(64),
    columns: COLUMNS,
    columnPatches: listOf(
      closed({ columnRef: reference('column'), label: boundedText(80) }, ['columnRef', 'label']),
      80,
    ),
    rowRefs: listOf(reference('row'), 100),
    columnRefs: listOf(reference('column'), 80),
    confirmationId: CONFIRMATION,
  },
  ['nodeRef', 'snapshotDigest', 'nodeDigest', 'operation'],
)

/**
 * Serves moves and arrangements alike, so `direction`, `distance` and `gap` are all optional, and
 * matching them to `layout` is up to the code that receives the call. From `BINDING` only the
 * snapshot is required.
 */
export const LAYOUT_NODES = closed(
  {
    nodeRefs: listOf(NODE),
    layout: choice('move', 'grid', 'horizontal', 'vertical'),
    direction: choice('left', 'right', 'up', 'down'),
    distance: integer(1, 240),
    gap: integer(16, 160),
    ...BINDING,
  },
  ['nodeRefs', 'layout', 'snapshotDigest'],
)

/**
 * `nodeRefs` must be present but may be empty, which suits an operation that concerns only the
 * group in `groupRef`.
 */
export const GROUP_NODES = closed(
  {
    operation: choice('create', 'add', 'remove', 'set-collapsed'),
    nodeRefs: listOf(NODE, 32, 0),
    groupRef: GROUP,
    title: boundedText(80),
    collapsed: BOOLEAN,
    ...BINDING,
  },
  ['operation', 'nodeRefs', 'snapshotDigest'],
)

/**
 * Both ends and the link itself are optional, because connecting and disconnecting name different
 * things.
 */
export const CONNECT_NODES = closed(
  {
    operation: choice('connect', 'replace', 'disconnect'),
    sourceNodeRef: NODE,
    targetNodeRef: NODE,
    /** The node's own output, or that of one row of a table. */
    sourcePort: boundedText(180),
    targetPort: choice('v2-input'),
    edgeRef: EDGE,
    ...BINDING,
  },
  ['operation', 'snapshotDigest'],
)

/**
 * Each list may hold 32 entries, so one call can name up to 96 objects. A call with the digest
 * alone also passes the schema.
 */
export const DELETE_NODES = closed(
  { nodeRefs: listOf(NODE, 32, 0), groupRefs: listOf(GROUP, 32, 0), edgeRefs: listOf(EDGE, 32, 0), ...BINDING },
  ['snapshotDigest'],
)

/**
 * Needs at least one node. `BINDING` is not spread in, so a `confirmationId` is refused here.
 */
export const FOCUS_NODES = closed({ nodeRefs: listOf(NODE), snapshotDigest: DIGEST }, ['nodeRefs', 'snapshotDigest'])

/**
 * Asks for the node's own digest beside the snapshot's, so the call says which state of the node
 * it means.
 */
export const RUN_GENERATION = closed(
  { nodeRef: NODE, snapshotDigest: DIGEST, nodeDigest: DIGEST, confirmationId: CONFIRMATION },
  ['nodeRef', 'snapshotDigest', 'nodeDigest'],
)
