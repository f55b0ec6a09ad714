// The fixed names of the canvas file, and the figures that document, engine and workspace must agree on (world units).

export const NODE_TYPES = Object.freeze({
  material: 'tessary-v2-material',
  document: 'tessary-v2-document',
  text: 'tessary-v2-basic-text',
  table: 'tessary-v2-basic-table',
  image: 'tessary-v2-basic-image',
  video: 'tessary-v2-basic-video',
  audio: 'tessary-v2-basic-audio',
} as const)
export const PERSISTED_NODE_KINDS = Object.freeze(Object.values(NODE_TYPES))

export const NODE_DEFINITION_IDS = Object.freeze({
  material: 'builtin.material',
  document: 'builtin.document',
  text: 'builtin.text',
  table: 'builtin.table',
  image: 'builtin.image',
  video: 'builtin.video',
  audio: 'builtin.audio',
} as const)
export const UNKNOWN_FALLBACK_DEFINITION_ID = 'builtin.unknown-fallback'

export const RUN_STATUSES = ['canceled', 'done', 'error', 'idle', 'running', 'queued'] as const
export const RUN_STAGES = ['materializing', 'processing', 'submitting', 'queued', 'dispatching', 'reconciling'] as const
export const RUN_OUTCOME_CODES = [
  'completed-unverified',
  'content-updated',
  'same-content',
  'cloud-failed',
  'identity-rejected',
  'recoverable-sync',
  'submission-uncertain',
  'input-changed',
] as const
export const RESULT_POLICIES = ['media-result-v1', 'text-result-v1'] as const
export const VIDEO_REFERENCE_MODES = ['image_reference', 'video_reference', 'audio_reference', 'reference_any'] as const
export const ADAPTIVE_ASPECT_RATIO = 'adaptive'
export const DEFAULT_TEXT_PLACEHOLDER = '在这里输入文字...'

export const LINK_TYPE = 'tessary-v2-link'
export const V2_OUTPUT_HANDLE_ID = 'v2-output'
export const V2_INPUT_HANDLE_ID = 'v2-input'
export const TABLE_ROW_OUTPUT_PREFIX = 'v2-table-row-output:'
export const MAX_HANDLE_LENGTH = 64

/** Stored in canvas files and compared later: the form must never change. Escaping keeps different ends apart. */
export function connectionId(source: string, sourceHandle: string, target: string, targetHandle: string): string {
  const escape = (part: string) => part.replace(/[._]/g, (mark) => (mark === '.' ? '_d' : '_u'))
  const ends = [source, target]
  if (sourceHandle !== V2_OUTPUT_HANDLE_ID || targetHandle !== V2_INPUT_HANDLE_ID) ends.push(sourceHandle, targetHandle)
  return `v2-link.${ends.map(escape).join('.')}`
}

export const GROUP_CATEGORIES = [
  'asset',
  'character',
  'scene',
  'style',
  'shot',
  'reference',
  'final',
  'uncategorized',
] as const
export const MAX_GROUP_MEMBERS = 100
/** `top` leaves room for the group's header. */
export const GROUP_PADDING = Object.freeze({ horizontal: 32, top: 64, bottom: 32 })
export const GROUP_MINIMUM_SIZE = Object.freeze({ width: 280, height: 200 })

export const MIN_ZOOM = 0.05
export const MAX_ZOOM = 4
export const DEFAULT_DRAFT_VIEWPORT = Object.freeze({ x: 0, y: 0, scale: 1 })
/** Screen pixels kept free around a fitted rectangle. */
export const FIT_PADDING = 96

export const GRID_SIZE = 8
export const LAYOUT_COLUMN_GAP = 120
export const LAYOUT_ROW_GAP = 64
/** The standard gap between nodes placed side by side. */
export const NODE_GAP = 48
export const CARD_CORNER_RADIUS = 14
/** How long a media element outlives its last user. */
export const MEDIA_SESSION_GRACE_MS = 1500

export const MAX_TABLE_COLUMNS = 80
export const MAX_TABLE_ROWS = 500
export const TABLE_COLUMN_WIDTH = Object.freeze({ minimum: 104, default: 132, maximum: 260 })
export const TABLE_ROW_HEIGHTS = Object.freeze({ compact: 44, comfortable: 64, spacious: 88, 'extra-spacious': 120 })
/** The column of row numbers at the left edge. */
export const TABLE_ROW_NUMBER_WIDTH = 44
/** The margin between a table node's edge and its grid, on every side. */
export const TABLE_INSET = 12
export const TABLE_HEADER_HEIGHT = 40
/** From a table node's top edge to its first row. */
export const TABLE_BODY_TOP = TABLE_INSET + TABLE_HEADER_HEIGHT
export const MAX_TABLE_ROW_PORTS = 64
