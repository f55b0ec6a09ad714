/*
 * Passes a stop on to the service in one of two ways. For a run in the active map it uses the
 * transport registered there; for any other it checks the input, reads the stored run, brings it
 * level with the event journal and builds a client just to cancel. Nothing is sent until all
 * checks have passed. Refusals come back as a status, while a conflict of identity or an
 * unreadable journal is thrown.
 */
import { type RunScope, runScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, trimmedText } from '#shared/kit/values.ts'
import { normalizeCloudProcessStreamCapability } from '#shared/models/cloud/assistant-context.ts'
import type { ProviderFetch } from '#main/platform/http/node-fetch.ts'
import { createAssistantProviderProcessStreamClientV1, type ProcessStreamClient } from '../client/stream-client.ts'
import {
  eventFromDurableEntryV1,
  localRuntimeIdV1,
  nowFromRuntimeClockV1,
  plainRuntimeRecordV1,
  providerProcessRuntimeFailV1,
} from '../items/runtime-checks.ts'
import { sameCanonical } from '../schema/fields.ts'
import { type ProcessRunStorePort, type ProviderEventsPort, readRunState } from './ports.ts'

/** Of this process, by the digest of their scope. */
export type ActiveRuns = Map<
  string,
  { readonly scope: RunScope; readonly transport: Pick<ProcessStreamClient, 'cancel'> }
>

export interface StreamCancelOptions {
  readonly active: ActiveRuns
  readonly clock: () => number
  readonly fetchImpl: ProviderFetch
  readonly processRunStore: Pick<ProcessRunStorePort, 'read'>
  readonly providerEvents: Pick<ProviderEventsPort, 'reconcile'>
}

/**
 * Here ok is true with 'cancel-requested' alone, which means that the request went through, not
 * that the run has ended.
 */
export interface CancelAnswer {
  readonly ok: boolean
  readonly status: 'invalid' | 'not-found' | 'unavailable' | 'terminal' | 'cancel-requested'
}

export interface PersistedCancelInput {
  readonly config: unknown
  readonly request: unknown
  readonly cloudSettings: unknown
}

const refused = (status: CancelAnswer['status']): CancelAnswer => Object.freeze({ ok: false, status })
const REQUESTED: CancelAnswer = Object.freeze({ ok: true, status: 'cancel-requested' })

/**
 * An empty record in place of a bad one lets the nested reads below give undefined, which the
 * checks then refuse.
 */
const recordOr = (value: unknown) => plainRuntimeRecordV1(value) ?? {}

/** Brings a stop to the service. That the user wants it has been written down by then. */
export function createAssistantProviderProcessStreamCancelV1(options: StreamCancelOptions) {
  const { active, clock, fetchImpl, processRunStore, providerEvents } = options
  // The optional chaining lets a missing store fail as an incomplete port and not as a TypeError.
  const operations = [clock, fetchImpl, processRunStore?.read, providerEvents?.reconcile]
  if (!(active instanceof Map) || !operations.every((operation) => typeof operation === 'function')) {
    providerProcessRuntimeFailV1('INVALID', 'provider cancel ports are incomplete')
  }

  return Object.freeze({
    /** Of a run that this process drives. */
    async cancel(input: { readonly scope: unknown }): Promise<CancelAnswer> {
      const scope = orNull(() => runScope(asRecord(input).scope))
      if (!scope) return refused('invalid')
      const owner = active.get(scopeDigest(scope))
      if (!owner || scopeDigest(owner.scope) !== scopeDigest(scope)) return refused('not-found')
      await owner.transport.cancel()
      return REQUESTED
    },

    /** Of any other run, from what is stored of it. */
    async cancelPersisted(input: PersistedCancelInput): Promise<CancelAnswer> {
      const cloud = recordOr(recordOr(input.config).cloud)
      const request = recordOr(input.request)
      const settings = plainRuntimeRecordV1(input.cloudSettings)
      const capability = normalizeCloudProcessStreamCapability(cloud.processStream)
      const scope = orNull(() => runScope(request.streamScope))
      const requestId = orNull(() => localRuntimeIdV1(request.requestId, 'request id'))
      // Malformed input is told before missing settings: a bad scope together with a blank appId
      // gives 'invalid', not 'unavailable'.
      if (!scope || !requestId) return refused('invalid')
      const [appId, modelId] = [trimmedText(cloud.appId), trimmedText(cloud.modelId)]
      const { accessToken, baseUrl } = settings ?? {}
      // A blank appId such as ' ' trims to nothing and counts as missing. The token is tested in
      // trimmed form but handed on as it was given.
      const isReachable = appId && modelId && typeof baseUrl === 'string' && trimmedText(accessToken)
      if (!capability || request.modelPurpose !== 'task' || !isReachable) return refused('unavailable')
      // Read by scope alone, so that the request id stored there can be compared below. A run
      // without a provider run id has nothing to address at the service yet and is 'not-found'.
      const state = await readRunState(processRunStore, { scope })
      if (!state || state.terminal || !state.providerRunId) return refused('not-found')
      const { identity, providerRunId } = state
      if (identity.requestId !== requestId || !sameCanonical(identity.capability, capability)) {
        const text = 'persisted cancel belongs to another provider process run'
        providerProcessRuntimeFailV1('IDENTITY_CONFLICT', text)
      }
      const now = nowFromRuntimeClockV1(clock)
      // The journal can hold an end that the run has not counted yet, so it is reconciled first;
      // otherwise a finished run would be cancelled once more.
      const stored = await providerEvents.reconcile({ scope, requestId, providerRunId, now })
      if (!stored?.state || !Array.isArray(stored.events)) {
        providerProcessRuntimeFailV1('JOURNAL_INVALID', 'persisted cancel could not read provider events')
      }
      if ((stored.state as typeof state).terminal) return refused('terminal')
      const client = createAssistantProviderProcessStreamClientV1({
        accessToken: accessToken as string,
        appId,
        baseUrl,
        fetchImpl,
        modelId,
        processStreamCapability: capability,
        // This client is never started here. It gets the run id and the stored events for its
        // cancel, and has nobody to hand new events to.
        onEvents: async () => {},
        recovery: { runId: providerRunId, events: stored.events.map(eventFromDurableEntryV1) },
      })
      await client.cancel()
      return REQUESTED
    },
  })
}
