/*
 * Accepts a page's account of its canvas only if it fits the capture it was asked for. The input
 * is copied within a budget, then checked for its form, its binding to this request, its
 * references and at last its texts, with pauses between these stages. The capture's reference
 * table is only read here, so it must already hold what the page names. A source comes back whole
 * or not at all.
 */
import type { CapabilityDescriptor } from '#shared/assistant/facades/types.ts'
import type { QueryObjectKind, QueryScope } from '#shared/assistant/formats/main-canvas.ts'
import { isQueryRef } from '#shared/assistant/formats/wire-data.ts'
import { MAX_QUERY_TITLE } from '#shared/assistant/query/build-source.ts'
import { MAX_CONTENT_SIGNAL } from '#shared/assistant/query/query-request.ts'
import { validateSourceInSteps } from '#shared/assistant/query/query-source.ts'
import { createIdFilter, querySafeText } from '#shared/assistant/query/safe-text.ts'
import type { QuerySource } from '#shared/assistant/query/types.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { copyPlainData } from '#shared/kit/plain-copy.ts'
import { refuseBare } from '#shared/kit/records.ts'
import { atOnce, orNullInSteps, type Steps } from '#shared/kit/steps.ts'
import type { CanvasQueryReferences } from './query-references.ts'

const MAX_BYTES = 8 * 1024 * 1024
const BUDGET = { maxValues: 240_000, maxDepth: 20, maxItems: 20_000, maxKeys: 20_001, maxText: MAX_BYTES }
const fail = refuseBare('ASSISTANT_CANVAS_QUERY_SOURCE_V2_INVALID')

export interface QuerySourceOptions {
  readonly descriptor: CapabilityDescriptor
  readonly references: Pick<CanvasQueryReferences, 'resolve'>
  readonly scope: QueryScope
  readonly readAt: number
  readonly expiresAt: number
}

/** Nothing that the page shows of its texts may still change: the model would see another text than was agreed. */
function assertSafeTexts({ edges, groups, nodes }: QuerySource): void {
  // Built once from the ids of the whole page, so that a title of one node is also checked against
  // the ids of the others. Edges add their ids though no text of theirs is checked here.
  const hideIds = createIdFilter([...nodes, ...groups, ...edges].map(({ privateId }) => privateId))
  const assertSafe = (text: string, limit: number) => {
    // The text is compared with its filtered form and never replaced by it: a single title that
    // the filter would alter refuses the whole source.
    if (querySafeText(text, limit, hideIds) !== text) fail()
  }
  for (const { descriptor } of nodes) {
    assertSafe(descriptor.title, MAX_QUERY_TITLE)
    assertSafe(descriptor.status, MAX_QUERY_TITLE)
    assertSafe(descriptor.contentSignal, MAX_CONTENT_SIGNAL)
  }
  for (const { descriptor } of groups) assertSafe(descriptor.title, MAX_QUERY_TITLE)
}

function* readSource(value: unknown, options: QuerySourceOptions): Steps<QuerySource> {
  const { descriptor, expiresAt, readAt, references, scope } = options
  // A reference counts if it has the right form, resolves in this capture and stands for the
  // expected kind. The private id is compared only when one is given. An unknown reference
  // resolves to null, which matches no kind.
  const names = (ref: unknown, kind: QueryObjectKind, privateId?: string) => {
    const named = isQueryRef(ref, kind) ? references.resolve(ref) : null
    return named?.kind === kind && (privateId === undefined || named.privateId === privateId)
  }
  // From here on the checks work on the copy, so the page's own value cannot change under them
  // during a pause.
  const copy = copyPlainData(value, BUDGET, fail)
  yield
  const source = yield* validateSourceInSteps(copy, names)
  yield
  const { binding } = source
  // The times must be equal, not merely close: with `readAt` 1000, a binding checked at 1001 is
  // refused.
  const isBound =
    canonicalJson(binding.scope) === canonicalJson(scope) &&
    binding.catalogRevision === descriptor.catalogRevision &&
    binding.descriptorDigest === descriptor.descriptorDigest &&
    source.readAt === readAt &&
    binding.checkedAt === readAt &&
    source.expiresAt === expiresAt
  if (!isBound) fail()
  // Membership is checked from both sides, a node's groups and a group's nodes. Empty lists pass.
  const groupsHold = source.nodes.every(({ descriptor: node }) => node.groupRefs.every((ref) => names(ref, 'group')))
  const membersExist = source.groups.every(({ memberRefs }) => memberRefs.every((ref) => names(ref, 'node')))
  if (!groupsHold || !membersExist) fail()
  yield
  assertSafeTexts(source)
  return source
}

/** The page's picture of its canvas, once everything in it belongs to the capture. */
export const cleanAssistantCanvasQuerySourceV2 = (value: unknown, options: QuerySourceOptions): QuerySource =>
  atOnce(cleanQuerySource(value, options))

export function* cleanQuerySource(value: unknown, options: QuerySourceOptions): Steps<QuerySource> {
  // A null from the steps becomes this module's own error, so the caller is not told which check
  // refused.
  return (yield* orNullInSteps(readSource(value, options))) ?? fail()
}
