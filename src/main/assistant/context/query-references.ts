/*
 * Keeps the table that turns private ids and query cursors into signed references and back, and
 * carries it through an exportable state. A new table starts with a random seed; a restored one
 * takes the seed from the state and mints each entry again, which must give the very names the
 * state lists. Both run on the same table code over one mutable set of entries. States that are
 * deeply frozen are remembered after a full check, so that restoring them again skips the minting
 * but not the comparison with the expected binding.
 */
import { createHmac, randomBytes } from 'node:crypto'
import { utf8Length } from '#primitives'
import { readPrivateId } from '#shared/assistant/formats/query-capture.ts'
import type { PrivateReference, QueryObjectKind } from '#shared/assistant/formats/main-canvas.ts'
import type { ExportedQueryReferences, QueryCursorFacts, QueryReferenceOwner } from '#shared/assistant/query/types.ts'
import { canonicalJson, digest, isFrozenJson } from '#shared/kit/canonical-json.ts'
import { copyPlainData } from '#shared/kit/plain-copy.ts'
import { exactRecord, hex64, id, list, literal, matching, oneOf, refuseBare, safeInteger } from '#shared/kit/records.ts'
import { runScope, scopeDigest, type RunScope } from '#shared/kit/runtime-scopes.ts'
import { atOnce, type Steps } from '#shared/kit/steps.ts'

// What the model is told instead of ids. Every capture signs its references with a seed of its own, so that none can be
// guessed or used for another capture.

const SCHEMA = 'assistant-canvas-query-references-v2'
const MAX_BYTES = 8 * 1024 * 1024
/**
 * Leaves 8192 bytes of the whole for what surrounds the entries in an export, such as scope, seed
 * and digest.
 */
const MAX_ENTRY_BYTES = MAX_BYTES - 8192
export const MAX_REFERENCES = 20_000
const MAX_CURSORS = 10_000
const BUDGET = { maxValues: 240_000, maxDepth: 16, maxItems: MAX_REFERENCES, maxKeys: 20_001, maxText: MAX_BYTES }
const KINDS: readonly QueryObjectKind[] = ['node', 'group', 'edge', 'port']
const CURSOR_KEYS = ['snapshotDigest', 'queryDigest', 'nodeOffset', 'relationOffset'] as const

const fail = refuseBare('ASSISTANT_CANVAS_QUERY_REFERENCES_V2_INVALID')

export interface CaptureBinding {
  readonly scope: RunScope
  readonly captureId: string
}

export interface CanvasQueryReferences extends QueryReferenceOwner {
  /** Null for what was never minted here. */
  readonly resolve: (ref: unknown) => PrivateReference | null
  readonly resolveCursor: (cursor: unknown) => QueryCursorFacts | null
  readonly exportPrivateState: () => ExportedQueryReferences
}

function readCursorFacts(value: unknown): QueryCursorFacts {
  const facts = exactRecord(value, CURSOR_KEYS, fail)
  return Object.freeze({
    snapshotDigest: hex64(facts.snapshotDigest, fail),
    queryDigest: hex64(facts.queryDigest, fail),
    nodeOffset: safeInteger(facts.nodeOffset, { min: 0 }, fail),
    relationOffset: safeInteger(facts.relationOffset, { min: 0 }, fail),
  })
}

/** Fails for what would not fit into the run's journal. */
function assertBudget<Value>(value: Value): Value {
  const copy = copyPlainData(value, BUDGET, fail)
  return utf8Length(canonicalJson(copy)) > MAX_BYTES ? fail() : copy
}

/**
 * Leaves out the digest itself, so that this hashes the same fields as `exportPrivateState` did
 * when it made the digest.
 */
const digestOf = ({ recordDigest: _own, ...body }: ExportedQueryReferences): string => digest(SCHEMA, body)

/**
 * `minted` leads from `kind:privateId` to the reference, the other two maps from a reference or
 * cursor to its content. `bytes` is the running size of both kinds of content and must grow with
 * them.
 */
interface Entries {
  readonly references: Map<string, PrivateReference>
  readonly cursors: Map<string, QueryCursorFacts>
  readonly minted: Map<string, string>
  bytes: number
}

const noEntries = (): Entries => ({ references: new Map(), cursors: new Map(), minted: new Map(), bytes: 0 })
/**
 * New maps are enough: the values in them were frozen by `retain` and can be shared.
 */
const copyOf = ({ bytes, cursors, minted, references }: Entries): Entries => ({
  references: new Map(references),
  cursors: new Map(cursors),
  minted: new Map(minted),
  bytes,
})

/**
 * The table writes into the entries it is given, so two tables must not share them. `bytes` is
 * used through `entries` because a destructured number would be a copy that never reaches the
 * owner.
 */
function openTable({ captureId, scope }: CaptureBinding, seed: string, entries: Entries): CanvasQueryReferences {
  const key = Buffer.from(seed, 'hex')
  const ownScopeDigest = scopeDigest(scope)
  const { cursors, minted, references } = entries

  // Scope and capture id are signed along with the facts, so the same id gets another name in
  // another capture even under an equal seed. The domain separates locators from cursors.
  function sign(domain: string, facts: object): string {
    const text = canonicalJson({ scopeDigest: ownScopeDigest, captureId, facts })
    return createHmac('sha256', key).update(`${SCHEMA}\0${domain}\0${text}`).digest('hex').slice(0, 48)
  }

  // Both limits are tested before anything changes, so a refused entry leaves size and map as they
  // were. The limit on bytes is shared by references and cursors, the one on count is per map. A
  // known reference costs nothing, even in a full table.
  function retain<Value extends object>(held: Map<string, Value>, ref: string, value: Value, max: number): string {
    const known = held.get(ref)
    if (known) return canonicalJson(known) === canonicalJson(value) ? ref : fail()
    const size = utf8Length(canonicalJson({ id: ref, value }))
    if (held.size >= max || entries.bytes + size > MAX_ENTRY_BYTES) fail()
    entries.bytes += size
    held.set(ref, Object.freeze(value))
    return ref
  }

  return Object.freeze<CanvasQueryReferences>({
    // A repeated call ends at `minted` without signing again. The name is stored last, after kind
    // and id have been checked and the entry has found room, so a failed call leaves no name
    // behind.
    ref(kind, privateId) {
      const name = `${kind}:${privateId}`
      const known = minted.get(name)
      if (known) return known
      const locator = { kind: oneOf(kind, KINDS, fail), privateId: readPrivateId(privateId, kind, fail) }
      const ref = retain(references, `${kind}-${sign('locator', locator)}`, locator, MAX_REFERENCES)
      minted.set(name, ref)
      return ref
    },
    cursor(value) {
      const facts = readCursorFacts(value)
      return retain(cursors, `cursor-${sign('query-cursor', facts)}`, facts, MAX_CURSORS)
    },
    resolve: (ref) => references.get(ref as string) ?? null,
    resolveCursor: (cursor) => cursors.get(cursor as string) ?? null,
    // Entries leave in the order they were minted. The seed goes with them, since without it a
    // restore could not sign the same names. The size is checked once more on the complete record,
    // digest included.
    exportPrivateState() {
      const body = {
        schema: SCHEMA,
        scope,
        captureId,
        seed,
        references: [...references].map(([ref, { kind, privateId }]) => ({ ref, kind, privateId })),
        cursors: [...cursors].map(([cursor, facts]) => ({ cursor, ...facts })),
      } as const
      return assertBudget<ExportedQueryReferences>({ ...body, recordDigest: digest(SCHEMA, body) })
    },
  })
}

/**
 * Keeps just the two checked fields, so the expected digest of a restore does not travel on into
 * the table.
 */
function readBinding({ captureId, scope }: CaptureBinding): CaptureBinding {
  return { scope: runScope(scope), captureId: id(captureId, fail) }
}

export const createAssistantCanvasQueryReferencesV2 = (binding: CaptureBinding): CanvasQueryReferences =>
  openTable(readBinding(binding), randomBytes(32).toString('hex'), noEntries())

/** What was minted again for a state that nothing can change. A change rests on the same capture many times. */
const restored = new WeakMap<ExportedQueryReferences, Entries>()

type TrustedBinding = CaptureBinding & { readonly recordDigest: string }

/** The expected digest comes from a record that the caller already trusts, never from the state itself. */
export const restoreAssistantCanvasQueryReferencesV2 = (
  value: ExportedQueryReferences,
  expected: TrustedBinding,
): CanvasQueryReferences => atOnce(restoreQueryReferences(value, expected))

/**
 * Each `yield` is a place where a caller working in steps can pause;
 * `restoreAssistantCanvasQueryReferencesV2` runs them all at once.
 */
export function* restoreQueryReferences(
  value: ExportedQueryReferences,
  expected: TrustedBinding,
): Steps<CanvasQueryReferences> {
  // Found by object identity, so an equal but separate state goes the long way.
  const known = restored.get(value)
  const keys = ['schema', 'scope', 'captureId', 'seed', 'references', 'cursors', 'recordDigest'] as const
  const state = known ? value : (exactRecord(assertBudget(value), keys, fail) as unknown as ExportedQueryReferences)
  const binding = readBinding(expected)
  literal(state.schema, SCHEMA, fail)
  literal(state.captureId, binding.captureId, fail)
  literal(state.recordDigest, hex64(expected.recordDigest, fail), fail)
  if (canonicalJson(state.scope) !== canonicalJson(binding.scope)) fail()
  // The table gets a copy, so what it mints later stays out of the remembered entries.
  if (known) return openTable(binding, state.seed, copyOf(known))
  yield
  if (state.recordDigest !== digestOf(state)) fail()
  yield

  const entries = noEntries()
  // `entries` is filled through this table while the state is read, which is why it is at hand for
  // the copy below.
  const table = openTable(binding, matching(state.seed, /^[0-9a-f]{64}$/, fail), entries)
  const issueAgain = (item: unknown) => {
    const { cursor, ...facts } = exactRecord(item, ['cursor', ...CURSOR_KEYS], fail)
    literal(table.cursor(facts as unknown as QueryCursorFacts), cursor, fail)
  }
  for (const item of list(state.references, { max: MAX_REFERENCES }, (given) => given, fail)) {
    const { kind, privateId, ref } = exactRecord(item, ['ref', 'kind', 'privateId'], fail)
    // Signing again is the check: a changed kind, id, seed or reference gives a name that differs
    // from the listed one.
    literal(table.ref(kind as QueryObjectKind, privateId as string), ref, fail)
    yield
  }
  list(state.cursors, { max: MAX_CURSORS }, issueAgain, fail)
  // One that stands there twice would be missing in the table.
  const names = [...state.references.map(({ ref }) => ref), ...state.cursors.map(({ cursor }) => cursor)]
  if (new Set(names).size < names.length) fail()
  // A state that could still change must not be remembered, as the map would go on finding it by
  // identity. The copy is needed because the returned table keeps writing into `entries`.
  if (isFrozenJson(value)) restored.set(value, copyOf(entries))
  return table
}
