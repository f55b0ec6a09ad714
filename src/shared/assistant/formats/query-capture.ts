/*
 * Checks the payload of a query capture, which has one request shape for each phase. The phase
 * picks the exact keys, then the source digest and scope are compared with the envelope, and last
 * the fields of that phase are read. Because the shared identity is settled first, the readers for
 * lifetime, references and targets deal only with their own fields. The checks keep no state
 * between phases, so the order of the phases is not enforced here.
 */
import type { SceneItemKind } from '#shared/canvas/scene/types.ts'
import { exactRecord, id, list, oneOf, plainRecord, refuseBare, safeInteger, text } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { MainCanvasRequest, PrivateReference, QueryObjectKind, QueryScope } from './main-canvas.ts'
import { isQueryRef, sameRecord } from './wire-data.ts'

export interface CaptureIdentity {
  readonly scope: RunScope
  readonly sourceDigest: string
  readonly captureId: string
}

/** The payload of the operation "query-capture": one capture goes through these phases. */
export type QueryCaptureRequest =
  | {
      readonly phase: 'begin'
      readonly request: CaptureIdentity & {
        readonly queryScope: QueryScope
        readonly readAt: number
        readonly expiresAt: number
      }
    }
  | {
      readonly phase: 'complete'
      readonly request: CaptureIdentity & {
        readonly references: readonly (PrivateReference & { readonly ref: string })[]
      }
    }
  | { readonly phase: 'detail'; readonly request: CaptureIdentity & { readonly nodeRef: string } }
  | {
      readonly phase: 'graph-facts'
      readonly request: CaptureIdentity & {
        readonly targets: readonly { readonly kind: SceneItemKind; readonly queryRef: string }[]
      }
    }
  | { readonly phase: 'release'; readonly request: CaptureIdentity }

/**
 * The keys that each phase adds to scope, sourceDigest and captureId. PHASES is taken from this
 * table, so a phase added here is accepted at once and needs its field checks in
 * cleanMainQueryCapturePayload too.
 */
const PHASE_KEYS = {
  begin: ['queryScope', 'readAt', 'expiresAt'],
  complete: ['references'],
  detail: ['nodeRef'],
  'graph-facts': ['targets'],
  release: [],
} as const
const PHASES = Object.keys(PHASE_KEYS) as readonly (keyof typeof PHASE_KEYS)[]
const SCOPE_REFS = ['workspaceRef', 'projectRef', 'canvasRef', 'threadRef', 'runRef'] as const
const OBJECT_KINDS: readonly QueryObjectKind[] = ['node', 'group', 'edge', 'port']
export const MAX_CAPTURE_LIFETIME_MS = 300_000
export const MAX_CAPTURE_REFERENCES = 20_000
const MAX_TARGETS = 256

const fail = refuseBare('ASSISTANT_MAIN_QUERY_WIRE_INVALID')

/** A port is named by its owner's id, a NUL and its own. */
export function readPrivateId(value: unknown, kind: QueryObjectKind, refuse = fail): string {
  const privateId = text(value, { maxCodePoints: 512 }, refuse)
  const parts = privateId.split('\0')
  // The NUL is legal only as the separator. For a port, "a\0b" splits into two sound parts, while
  // "a\0" leaves an empty one and is refused; a node must stay in one part.
  const isSound = parts.every((part) => part !== '' && !/[\u0000-\u001f\u007f]/.test(part))
  return isSound && parts.length === (kind === 'port' ? 2 : 1) ? privateId : refuse()
}

function readReferences(value: unknown): void {
  // Both directions must be unique: no ref for two objects, and no object under two refs.
  const [refs, privateIds] = [new Set<string>(), new Set<string>()]
  const readReference = (item: unknown) => {
    const reference = exactRecord(item, ['kind', 'privateId', 'ref'], fail)
    const kind = oneOf(reference.kind, OBJECT_KINDS, fail)
    // The kind is part of the key, so a node and an edge may share the same private id.
    privateIds.add(`${kind}:${readPrivateId(reference.privateId, kind)}`)
    if (!isQueryRef(reference.ref, kind)) return fail()
    refs.add(reference.ref)
    return null
  }
  const { length } = list(value, { max: MAX_CAPTURE_REFERENCES }, readReference, fail)
  // A set drops repeats, so three references with two distinct refs give sizes 2 and 3 and are
  // refused.
  if (refs.size !== length || privateIds.size !== length) fail()
}

function readTargets(value: unknown): void {
  const readTarget = (item: unknown) => {
    const target = exactRecord(item, ['kind', 'queryRef'], fail)
    const kind = oneOf(target.kind, ['node', 'group', 'edge'] as const, fail)
    // The ref is returned so that the distinct option has the refs to compare; the same object may
    // not be asked for twice.
    return isQueryRef(target.queryRef, kind) ? target.queryRef : fail()
  }
  list(value, { max: MAX_TARGETS, distinct: true }, readTarget, fail)
}

function readLifetime({ queryScope, readAt, expiresAt }: UnknownRecord): void {
  const refs: UnknownRecord = exactRecord(queryScope, SCOPE_REFS, fail)
  // The expected kind comes from the key itself: workspaceRef without its ending gives workspace.
  // A new key in SCOPE_REFS must therefore end in Ref.
  if (!SCOPE_REFS.every((key) => isQueryRef(refs[key], key.slice(0, -'Ref'.length)))) fail()
  const begin = safeInteger(readAt, { min: 0 }, fail)
  // With readAt 1000, expiresAt must lie from 1001 to 301000.
  safeInteger(expiresAt, { min: begin + 1, max: begin + MAX_CAPTURE_LIFETIME_MS }, fail)
}

/** Gives the payload back unchanged. The envelope's tool call and run must be those of the payload. */
export function cleanMainQueryCapturePayload(
  value: unknown,
  envelope: Pick<MainCanvasRequest, 'scope' | 'sourceDigest'>,
): QueryCaptureRequest {
  const payload = exactRecord(value, ['phase', 'request'], fail)
  const phase = oneOf(payload.phase, PHASES, fail)
  const keys = ['scope', 'sourceDigest', 'captureId', ...PHASE_KEYS[phase]]
  const request: UnknownRecord = exactRecord(payload.request, keys, fail)
  // A payload that is sound in itself is still refused when it belongs to another tool call than
  // its envelope.
  if (request.sourceDigest !== envelope.sourceDigest) fail()
  id(request.captureId, fail)
  if (!sameRecord(plainRecord(request.scope, fail), { ...envelope.scope })) fail()

  if (phase === 'begin') readLifetime(request)
  if (phase === 'complete') readReferences(request.references)
  if (phase === 'detail' && !isQueryRef(request.nodeRef, 'node')) fail()
  if (phase === 'graph-facts') readTargets(request.targets)
  // This is the caller's own object, neither copied nor frozen here, so a later change to it is
  // not checked again.
  return value as QueryCaptureRequest
}
