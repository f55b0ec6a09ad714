/*
 * Builds three operations that check the keys of their input, take the current state from
 * inCurrentRun, and append at most one record. They depend on order: the request digest is frozen
 * first, and an admission snapshot must then name that same digest. Once the run has started,
 * neither of the two can be newly written. Attempts may follow for as long as the run has no
 * terminal.
 */
import { isOneOf } from '#shared/kit/values.ts'
import { createInCurrentRun } from '../records/current-run.ts'
import { DIGEST, exact, fail, safeId, sameCanonical } from '../schema/fields.ts'
import { cleanInputAdmissionSnapshot } from '../schema/identity.ts'
import type { ProcessStorePorts, ProviderProcessRunState } from '../types.ts'

const RUN = ['scope', 'requestId', 'now'] as const

/**
 * Any one of the three signs is enough, so a run that ended before it was bound also counts as
 * started.
 */
const hasStarted = ({ providerRunId, startAttempts, terminal }: ProviderProcessRunState): boolean =>
  providerRunId !== '' || startAttempts > 0 || terminal !== null

/** What is written before the service is asked for anything: the exact request, that it fits the model, each attempt. */
export function createAssistantProviderProcessRunAdmissionV1(
  ports: Pick<ProcessStorePorts, 'withCurrent' | 'readRoutedCurrent' | 'appendCurrent'>,
) {
  const inCurrentRun = createInCurrentRun(ports)

  return Object.freeze({
    /** Every attempt counts: none is ever taken for another. */
    async recordAttempt(input: unknown): Promise<ProviderProcessRunState> {
      const given = exact(input, [...RUN, 'kind'], [], 'record provider process attempt')
      return inCurrentRun(given, ({ state, append }) => {
        if (!isOneOf(given.kind, ['start', 'resume']) || state.terminal) {
          fail('TRANSITION_INVALID', 'provider process attempt is not allowed')
        }
        return append('provider-process-attempt', { kind: given.kind }, given.now)
      })
    },

    async recordFrozenRequest(input: unknown): Promise<ProviderProcessRunState> {
      const given = exact(input, [...RUN, 'requestBodyDigest'], [], 'record frozen provider request')
      return inCurrentRun(given, ({ state, append }) => {
        const requestBodyDigest = safeId(given.requestBodyDigest, DIGEST, 'provider request body digest')
        // Comes before the hasStarted check, so repeating the same digest after the start still
        // returns the state, while a first freeze at that point fails.
        if (state.inputAdmission) {
          if (state.inputAdmission.requestBodyDigest === requestBodyDigest) return state
          fail('IDENTITY_CONFLICT', 'provider frozen request digest changed')
        }
        if (hasStarted(state)) fail('TRANSITION_INVALID', 'provider request cannot be frozen after start')
        return append('provider-process-request-frozen', { requestBodyDigest }, given.now)
      })
    },

    async recordInputAdmission(input: unknown): Promise<ProviderProcessRunState> {
      const given = exact(input, [...RUN, 'snapshot'], [], 'record provider input admission')
      return inCurrentRun(given, ({ state, append }) => {
        const snapshot = cleanInputAdmissionSnapshot(given.snapshot)
        const admitted = state.inputAdmission
        // With no frozen request the left side is undefined and differs from the snapshot's
        // digest, so the admission is refused. Here hasStarted applies to repeats too, unlike in
        // recordFrozenRequest.
        if (admitted?.requestBodyDigest !== snapshot.requestDigest || hasStarted(state)) {
          fail('TRANSITION_INVALID', 'provider input admission is not allowed')
        }
        if (!admitted?.snapshot) return append('provider-process-input-admission', { snapshot }, given.now)
        // The first snapshot stays: an equal one writes nothing and a different one is a conflict,
        // not a replacement.
        if (sameCanonical(admitted.snapshot, snapshot)) return state
        return fail('IDENTITY_CONFLICT', 'provider input admission changed')
      })
    },
  })
}
