/*
 * Mints and resolves references for the parts inside one node of a captured canvas, next to those
 * the capture already has. The capture's own table is reopened first and goes on answering for its
 * references and query cursors, while a second key, bound to this node, signs the local ones.
 * Minting fills two maps that belong to the returned object and resolving reads them, so a local
 * reference or detail cursor must be minted on that object before it resolves there.
 */
import { createHmac } from 'node:crypto'
import {
  DETAIL_DOMAIN,
  type DetailCursorFacts,
  type DetailReferenceOwner,
  type LocalKind,
} from '#shared/assistant/query/node-detail.ts'
import type { ExportedQueryReferences, QueryCursorFacts, QuerySource } from '#shared/assistant/query/types.ts'
import { canonicalJson, deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { exactRecord, hex64, literal, oneOf, refuseBare, safeInteger, text } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { CapturedBundle } from './cloud-captures/capture-owner.ts'
import { restoreAssistantCanvasQueryReferencesV2, type CanvasQueryReferences } from './query-references.ts'

// Rows, columns, cells and pages of one node get references of their own. Their key follows from the capture's seed and
// is never stored: the same capture always gives the same ones.

const MAX_ENTRIES = 20_000
const LOCAL_KINDS: readonly LocalKind[] = ['row', 'column', 'cell', 'segment']
const fail = refuseBare('ASSISTANT_CANVAS_DETAIL_REFERENCE_V2_INVALID')

export interface LocalReference {
  readonly kind: LocalKind
  readonly nodePrivateId: string
  readonly localPrivateId: string
}

export interface DetailReferences extends DetailReferenceOwner, Pick<CanvasQueryReferences, 'ref' | 'resolve'> {
  readonly cursor: (facts: DetailCursorFacts | QueryCursorFacts) => string
  readonly resolveCursor: (cursor: unknown) => DetailCursorFacts | QueryCursorFacts | null
  readonly resolveLocal: (ref: unknown) => LocalReference | null
  readonly exportLocalReferences: () => readonly (LocalReference & { readonly ref: string })[]
  readonly referenceBindingDigest: string
}

export interface CapturedQuery {
  readonly scope: RunScope
  readonly captureId: string
  readonly source: QuerySource
  readonly references: ExportedQueryReferences
}

/**
 * A cell is named by two parts with a NUL between them, the other kinds by one. So `r1\0c2` passes
 * as a cell, since it splits into two parts, and fails as a row. The parts are checked one by one
 * because the separator is itself a control character, which `noControls` would refuse.
 */
function readLocalId(value: string, kind: LocalKind): string {
  const parts = value.split('\0')
  if (parts.length !== (kind === 'cell' ? 2 : 1)) fail()
  for (const part of parts) text(part, { maxCodePoints: 512, noControls: true }, fail)
  return value
}

export function createAssistantCanvasDetailReferencesFromQuery(
  { captureId, references: state, scope, source }: CapturedQuery,
  nodeRef: string,
  { transcriptText = false }: { readonly transcriptText?: boolean } = {},
): DetailReferences {
  const entry = source.nodes.find(({ descriptor }) => descriptor.nodeRef === nodeRef) ?? fail()
  const capture = restoreAssistantCanvasQueryReferencesV2(state, { scope, captureId, recordDigest: state.recordDigest })
  const { snapshotDigest } = source
  const { nodeDigest } = entry.descriptor
  // The flag enters the binding only when it is set. Turning it on therefore gives another key,
  // and so other references, while a call without it signs the same binding as if the option did
  // not exist.
  const mode = transcriptText ? { transcriptText: true as const } : {}
  const binding = { scope, captureId, snapshotDigest, nodeRef, nodeDigest, ...mode }
  const key = createHmac('sha256', Buffer.from(state.seed, 'hex'))
    .update(`assistant-canvas-detail-references-v2\0${canonicalJson(binding)}`)
    .digest()
  const locals = new Map<string, LocalReference>()
  const cursors = new Map<string, DetailCursorFacts>()

  // The reference is the prefix and the first 48 hex digits of an HMAC over domain and value, so
  // equal values meet under one name. The domain keeps a local part and a cursor from sharing a
  // signature. A name already held for a different value fails instead of replacing it.
  function mint<Value extends object>(held: Map<string, Value>, prefix: string, domain: string, value: Value): string {
    const signature = createHmac('sha256', key)
      .update(`${domain}\0${canonicalJson(value)}`)
      .digest('hex')
    const ref = `${prefix}-${signature.slice(0, 48)}`
    const known = held.get(ref)
    if (known) return canonicalJson(known) === canonicalJson(value) ? ref : fail()
    // The limit holds for each map by itself and comes after the lookup: with 20,000 entries held,
    // a known value still gets its reference and a new one fails.
    if (held.size >= MAX_ENTRIES) fail()
    held.set(ref, Object.freeze(value))
    return ref
  }

  // The domain is not compared here because `cursor` has already done so. The snapshot and node
  // must be those of this object, and `transcriptText` must be present exactly when the mode was
  // chosen.
  function readCursorFacts(value: object): DetailCursorFacts {
    const keys = ['domain', 'snapshotDigest', 'nodeRef', 'nodeDigest', 'requestDigest', 'offset', 'relationOffset']
    const facts = exactRecord(value, [...keys, ...Object.keys(mode)], fail) as unknown as DetailCursorFacts
    literal(facts.snapshotDigest, snapshotDigest, fail)
    literal(facts.nodeRef, nodeRef, fail)
    literal(facts.nodeDigest, nodeDigest, fail)
    if (transcriptText) literal(facts.transcriptText, true, fail)
    hex64(facts.requestDigest, fail)
    for (const offset of [facts.offset, facts.relationOffset]) safeInteger(offset, { min: 0 }, fail)
    // A fresh object, because `mint` freezes what it keeps.
    return { ...facts }
  }

  return Object.freeze<DetailReferences>({
    ref: capture.ref,
    resolve: capture.resolve,
    localRef(kind, nodePrivateId, localPrivateId) {
      oneOf(kind, LOCAL_KINDS, fail)
      literal(nodePrivateId, entry.privateId, fail)
      return mint(locals, kind, 'local', { kind, nodePrivateId, localPrivateId: readLocalId(localPrivateId, kind) })
    },
    cursor: (facts) =>
      'domain' in facts && facts.domain === DETAIL_DOMAIN
        ? mint(cursors, 'cursor', 'cursor', readCursorFacts(facts))
        : capture.cursor(facts as QueryCursorFacts),
    // Both kinds of cursor begin with `cursor-`, so the prefix cannot tell them apart. The local
    // map is asked first, then the capture.
    resolveCursor: (cursor) => cursors.get(cursor as string) ?? capture.resolveCursor(cursor),
    resolveLocal: (ref) => locals.get(ref as string) ?? null,
    exportLocalReferences: () => deepFreeze([...locals].map(([ref, local]) => ({ ref, ...local }))),
    referenceBindingDigest: digest('assistant-canvas-detail-reference-binding-v2', binding),
  })
}

export const createAssistantCanvasDetailReferencesV2 = (
  { captureId, identity, references, source }: CapturedBundle,
  nodeRef: string,
): DetailReferences =>
  createAssistantCanvasDetailReferencesFromQuery({ scope: identity.scope, captureId, source, references }, nodeRef)
