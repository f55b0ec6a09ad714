/*
 * Turns a page's list of canvas objects into an owner that gives each object a reference and later
 * judges the source built on them. cleanInventory accepts the list only when it repeats the
 * expected binding; ownInventory then joins it to a reference table that is either newly made or
 * restored from a recorded state. validateSource uses that same binding, revision and entries, so
 * a source has to agree with the inventory whose references it carries. Both ways of making an
 * owner turn a failure inside them into the bare inventory error.
 */
import { utf8Length } from '#primitives'
import type { CapabilityDescriptor } from '#shared/assistant/facades/types.ts'
import { REVISIONS, type CanvasRevision } from '#shared/assistant/formats/creation-context.ts'
import type { PrivateReference, QueryScope } from '#shared/assistant/formats/main-canvas.ts'
import type { ExportedQueryReferences, QuerySource } from '#shared/assistant/query/types.ts'
import { canonicalJson, deepFreeze } from '#shared/kit/canonical-json.ts'
import { exactRecord, literal, orNull, refuseBare, safeInteger } from '#shared/kit/records.ts'
import { orNullInSteps, type Steps } from '#shared/kit/steps.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import { readInventoryEntries, showsInventory } from '../inventory-entries.ts'
import {
  createAssistantCanvasQueryReferencesV2,
  restoreQueryReferences,
  type CanvasQueryReferences,
} from '../query-references.ts'
import { cleanQuerySource } from '../query-source.ts'

export const INVENTORY_SCHEMA = 'assistant-canvas-query-inventory-v2'
const MAX_BYTES = 8 * 1024 * 1024

/** What the main process asked for. The page repeats it. */
export interface InventoryBinding {
  readonly identity: AcceptedToolIdentity
  readonly captureId: string
  readonly scope: QueryScope
  readonly readAt: number
  readonly expiresAt: number
  readonly catalogRevision: string
  readonly descriptorDigest: string
}

export interface CaptureInventory extends InventoryBinding {
  readonly schema: typeof INVENTORY_SCHEMA
  readonly canvasRevision: CanvasRevision
  readonly entries: readonly PrivateReference[]
}

export interface InventoryOwner {
  readonly inventory: CaptureInventory
  /** Tells the page the reference of each object. */
  readonly completion: InventoryBinding & { readonly references: ExportedQueryReferences['references'] }
  readonly references: CanvasQueryReferences
  readonly validateSource: (source: unknown, descriptor: CapabilityDescriptor) => Steps<QuerySource>
}

const BINDING_KEYS = [
  'identity',
  'captureId',
  'scope',
  'readAt',
  'expiresAt',
  'catalogRevision',
  'descriptorDigest',
] as const

const fail = refuseBare('ASSISTANT_CANVAS_QUERY_INVENTORY_V2_INVALID')

function cleanInventory(value: unknown, expected: InventoryBinding): CaptureInventory {
  const keys = ['schema', ...BINDING_KEYS, 'canvasRevision', 'entries'] as const
  const { schema, canvasRevision, entries, ...binding } = exactRecord(value, keys, fail)
  literal(schema, INVENTORY_SCHEMA, fail)
  // Compared as canonical JSON, so the order of the page's keys does not matter but every value
  // does. The inventory below takes the expected values and not the page's copy of them.
  literal(canonicalJson(binding), canonicalJson(expected), fail)
  const revisions = exactRecord(canvasRevision, REVISIONS, fail)
  for (const revision of REVISIONS) safeInteger(revisions[revision], { min: 0 }, fail)
  const inventory: CaptureInventory = {
    schema: INVENTORY_SCHEMA,
    ...expected,
    canvasRevision: revisions as CanvasRevision,
    entries: readInventoryEntries(entries, fail),
  }
  // The size is counted in UTF-8 bytes of the cleaned inventory. The frozen result is parsed from
  // that same text, so it shares no object with the page's value or with expected, and freezing it
  // leaves both untouched.
  const json = JSON.stringify(inventory)
  return utf8Length(json) > MAX_BYTES ? fail() : deepFreeze(JSON.parse(json) as CaptureInventory)
}

function ownInventory(inventory: CaptureInventory, references: CanvasQueryReferences): InventoryOwner {
  const { schema: _schema, canvasRevision, entries, ...binding } = inventory
  // References are asked for in the order of the entries, and a restore later compares the
  // recorded ones with the entries by index. Reordering here could make a good record fail there.
  const named = entries.map(({ kind, privateId }) => ({ kind, privateId, ref: references.ref(kind, privateId) }))
  return Object.freeze<InventoryOwner>({
    inventory,
    completion: deepFreeze({ ...binding, references: named }),
    references,
    *validateSource(value, descriptor) {
      const { catalogRevision, descriptorDigest, expiresAt, readAt, scope } = binding
      // A source that cannot be cleaned becomes null, which makes isOwn false. Malformed sources
      // and those of another catalog, descriptor or canvas state thus end in the same error.
      const source = yield* orNullInSteps(cleanQuerySource(value, { descriptor, references, scope, readAt, expiresAt }))
      const isOwn =
        source?.binding.catalogRevision === catalogRevision &&
        source.binding.descriptorDigest === descriptorDigest &&
        showsInventory(source, canvasRevision, entries)
      return isOwn ? source : fail()
    },
  })
}

/**
 * The scope is the one inside the accepted identity, not the binding's own scope field. Creating
 * and restoring both go through here, so a table is restored for the same scope and capture it was
 * made for.
 */
const captureOf = ({ captureId, identity }: InventoryBinding) => ({ scope: identity.scope, captureId })

export const createAssistantCanvasQueryInventoryReferencesV2 = (
  value: unknown,
  expected: InventoryBinding,
): InventoryOwner =>
  orNull(() =>
    ownInventory(cleanInventory(value, expected), createAssistantCanvasQueryReferencesV2(captureOf(expected))),
  ) ?? fail()

/** Of a capture that was recorded. The digest of its references comes from a record that is trusted already. */
export function* restoreAssistantCanvasQueryInventoryReferencesV2(
  value: unknown,
  expected: InventoryBinding,
  state: ExportedQueryReferences,
  recordDigest: string,
): Steps<InventoryOwner> {
  const inventory = orNull(() => cleanInventory(value, expected)) ?? fail()
  // Cleaning a large list is one synchronous stretch, so the driver gets a chance to pause before
  // the references are restored.
  yield
  function* restore() {
    const { entries } = inventory
    const isListed = ({ kind, privateId }: PrivateReference, index: number) =>
      entries[index]?.kind === kind && entries[index].privateId === privateId
    // The lengths are compared as well because every alone would accept a shortened state: with 3
    // entries, 2 recorded references that match the first 2 would pass isListed.
    if (state.references.length !== entries.length || !state.references.every(isListed)) fail()
    return yield* restoreQueryReferences(state, { ...captureOf(expected), recordDigest })
  }
  // The refusal inside restore passes through here too, so a list that does not match and a state
  // that cannot be restored look alike to the caller.
  const references = (yield* orNullInSteps(restore())) ?? fail()
  yield
  return ownInventory(inventory, references)
}
