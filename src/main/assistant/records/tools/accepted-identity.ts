/*
 * Checks the five members that together name an accepted tool call and returns them as a new
 * frozen identity. A wrong overall shape and a wrong id are refused under different error codes.
 */
import { exactRecord, matching, plainRecord, refuse, refuseBare, text } from '#shared/kit/records.ts'
import { runScope, type RunScope } from '#shared/kit/runtime-scopes.ts'

/** Names one tool call of a cloud run that was accepted for execution. */
export interface AcceptedToolIdentity {
  readonly scope: RunScope
  readonly requestId: string
  readonly providerRunId: string
  readonly modelCallRef: string
  readonly toolCallId: string
}

const KEYS = ['scope', 'requestId', 'providerRunId', 'modelCallRef', 'toolCallId'] as const
const fail = refuse('ASSISTANT_PROVIDER_ACCEPTED_SOURCE_V2_INVALID')
/**
 * Used for the ids alone; `fail` covers the record and its scope.
 */
const refuseId = refuseBare('ASSISTANT_PROVIDER_PROCESS_RUN_STORE_INVALID')

function localId(value: unknown): string {
  const id = text(value, { maxCodePoints: 180, trimmed: true, noControls: true }, refuseId)
  // Slashes and backslashes are refused on top of the text rules, so "a/b" fails while "a:b"
  // passes. The two ids matched by pattern below can't contain them either.
  return /[/\\]/.test(id) ? refuseId() : id
}

export function cleanAssistantProviderAcceptedToolIdentityV2(value: unknown): AcceptedToolIdentity {
  const identity = exactRecord(value, KEYS, fail)
  return Object.freeze({
    scope: runScope(plainRecord(identity.scope, fail)),
    requestId: localId(identity.requestId),
    providerRunId: matching(identity.providerRunId, /^[A-Za-z0-9._:-]{1,80}$/, refuseId),
    modelCallRef: localId(identity.modelCallRef),
    toolCallId: matching(identity.toolCallId, /^[A-Za-z0-9._:-]{1,128}$/, refuseId),
  })
}
