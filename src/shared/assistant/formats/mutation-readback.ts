/*
 * Checks two kinds of readback request, which differ only in whether they carry a nodeIdentity.
 * Both go through one routine that reads the scope, then the ids, then the digests. The scope
 * reader is exported and takes its own refusal, so other formats can apply the same scope rules
 * under their own error.
 */
import { exactRecord, hex64, id, refuseBare, text } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'

// A page asks what the saved file holds of a change that it made for a cloud run. The request names no path.

const SCOPE_KEYS = ['workspaceId', 'projectId', 'canvasId', 'workflowScopeKey', 'threadId', 'runId'] as const
const IDS = ['actionRef', 'executionKey', 'receiptId', 'canvasTransactionId'] as const
const DIGESTS = ['intentDigest', 'actionGrantDigest'] as const

export type MutationPlanReadbackRequest = { readonly scope: RunScope } & Readonly<
  Record<(typeof IDS)[number] | (typeof DIGESTS)[number], string>
>
/** For a created node. */
export type MutationReadbackRequest = MutationPlanReadbackRequest & { readonly nodeIdentity: string }

const fail = refuseBare('ASSISTANT_CANVAS_MUTATION_READBACK_V2_INVALID')

export function readScope(value: unknown, refuse = fail): RunScope {
  // workflowId may be absent; when present it passes the same loop as the required parts.
  const scope = exactRecord(value, SCOPE_KEYS, refuse, ['workflowId'])
  for (const each of Object.values(scope)) {
    const part = text(each, { maxCodePoints: 128, trimmed: true, noControls: true }, refuse)
    // No scope part may hold a separator, so "a/b" is refused.
    if (/[/\\]/.test(part)) refuse()
  }
  return Object.freeze({ ...scope }) as RunScope
}

function clean(value: unknown, ids: readonly string[]): object {
  const request: Readonly<Record<string, unknown>> = exactRecord(value, ['scope', ...ids, ...DIGESTS], fail)
  const scope = readScope(request.scope)
  for (const key of ids) id(request[key], fail)
  for (const key of DIGESTS) hex64(request[key], fail)
  // The later scope member replaces the one from the spread, so the result holds the frozen copy
  // that was checked.
  return Object.freeze({ ...request, scope })
}

export const cleanAssistantCanvasMutationReadbackRequestV2 = (value: unknown): MutationReadbackRequest =>
  clean(value, [...IDS, 'nodeIdentity']) as MutationReadbackRequest

export const cleanAssistantCanvasMutationPlanReadbackRequestV2 = (value: unknown): MutationPlanReadbackRequest =>
  clean(value, IDS) as MutationPlanReadbackRequest
