/*
 * Checks that a value is a well-formed record of a canvas and compares two such records. The
 * cleaner tests the key set, then each field, and last recomputes a digest over the other fields,
 * so a record with one altered field and an old `contextDigest` is refused. The comparison reads
 * typed records and repeats none of those checks.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import { exactRecord, hex64, literal, refuse, safeInteger, text } from '#shared/kit/records.ts'

export const CREATION_CONTEXT_SCHEMA = 'assistant-canvas-creation-context-v1'
export const SELECTED_LAYOUT_CONTEXT_SCHEMA = 'assistant-selected-layout-context-v2'

export interface CanvasRevision {
  readonly sceneRevision: number
  readonly contentRevision: number
  readonly geometryRevision: number
  readonly selectionRevision: number
}

/** The picture of an idle canvas that a change was planned against. A plan carries it as `binding`. */
export interface CreationContext extends CanvasRevision {
  readonly schema: typeof CREATION_CONTEXT_SCHEMA
  readonly scopeDigest: string
  readonly workflowScopeKey: string
  readonly interactionKind: 'idle'
  readonly viewportDigest: string
  readonly placementDigest: string
  readonly preservedSceneDigest: string
  readonly nodeConfigurationSnapshotDigest: string
  readonly contextDigest: string
}

const TEXT_FIELDS = { workflowScopeKey: 180, interactionKind: 64 } as const
const DIGESTS = [
  'scopeDigest',
  'viewportDigest',
  'placementDigest',
  'preservedSceneDigest',
  'nodeConfigurationSnapshotDigest',
  'contextDigest',
] as const
export const REVISIONS = ['contentRevision', 'geometryRevision', 'sceneRevision', 'selectionRevision'] as const
/**
 * A field added to the interface must be added here as well, or the exact key check will not
 * accept a record that carries it.
 */
const KEYS = ['schema', ...DIGESTS, ...REVISIONS, 'workflowScopeKey', 'interactionKind'] as const

const fail = refuse('ASSISTANT_PROVIDER_CANVAS_TOOL_CONTRACT_INVALID', 'Canvas creation context is invalid')

/** Stands alone: the cleaner of a whole summary calls it. */
export function cleanAssistantProviderCanvasCreationContextRecordV1(value: unknown): CreationContext {
  const record = exactRecord(value, KEYS, fail)
  literal(record.schema, CREATION_CONTEXT_SCHEMA, fail)
  for (const key of DIGESTS) hex64(record[key], fail)
  for (const key of REVISIONS) safeInteger(record[key], { min: 0 }, fail)
  for (const [key, maxCodePoints] of Object.entries(TEXT_FIELDS)) {
    text(record[key as keyof typeof TEXT_FIELDS], { maxCodePoints }, fail)
  }
  // `contextDigest` is taken out first because a digest cannot cover itself. `schema` stays among
  // the hashed facts.
  const { contextDigest, ...facts } = record
  literal(contextDigest, digest(CREATION_CONTEXT_SCHEMA, facts), fail)
  return Object.freeze({ ...record }) as unknown as CreationContext
}

/**
 * These must be equal in both records. Three other fields are tested one by one: with
 * `contentSteps` 2, content revision 5 must become 7, geometry revision 3 must become 4, and
 * `placementDigest` must differ. `sceneRevision` is in neither group, so its change does not
 * affect the result.
 */
const UNTOUCHED = [
  'scopeDigest',
  'workflowScopeKey',
  'selectionRevision',
  'viewportDigest',
  'preservedSceneDigest',
  'nodeConfigurationSnapshotDigest',
] as const

/** Whether the canvas moved on by one change alone, which also takes the place where the next new node would go. */
export const isNextCreationContext = (
  before: CreationContext,
  after: CreationContext,
  { contentSteps }: { readonly contentSteps: number },
): boolean =>
  after.interactionKind === 'idle' &&
  UNTOUCHED.every((key) => after[key] === before[key]) &&
  after.contentRevision === before.contentRevision + contentSteps &&
  after.geometryRevision === before.geometryRevision + 1 &&
  after.placementDigest !== before.placementDigest
