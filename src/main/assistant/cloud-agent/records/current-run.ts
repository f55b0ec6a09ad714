/*
 * Runs a piece of work on the current generation of a run, inside that run's turn. The state is
 * read and matched to the scope and request before the work starts, so the work never sees that of
 * another request. It writes through the append function it is given, which stays bound to the
 * same routed run.
 */
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { LOCAL_ID, safeId, safeTime } from '../schema/fields.ts'
import { assertIdentity } from '../schema/run-state.ts'
import type { ProcessStorePorts, ProviderProcessRunState, RoutedRun } from '../types.ts'

/** A run in its turn: nothing else writes its journal meanwhile. */
export interface CurrentRun {
  readonly routed: RoutedRun
  readonly scope: RunScope
  readonly requestId: string
  /**
   * The state as read at the start of the turn. An append does not renew it, so later steps should
   * use the state that append answers.
   */
  readonly state: ProviderProcessRunState
  /** Answers the state with the record. */
  readonly append: (kind: string, payload: UnknownRecord, now: unknown) => Promise<ProviderProcessRunState>
}

interface OwnRun {
  readonly scope: unknown
  readonly requestId: unknown
}

export type InCurrentRun = <Result>(
  given: OwnRun,
  work: (run: CurrentRun) => Result | Promise<Result>,
  options?: { readonly isPrivate: boolean },
) => Promise<Result>

/** Runs an operation on the current generation of a run, which has to be that of the request. */
export function createInCurrentRun(
  ports: Pick<ProcessStorePorts, 'withCurrent' | 'readRoutedCurrent' | 'appendCurrent'> &
    Partial<Pick<ProcessStorePorts, 'readRoutedPrivateCurrent'>>,
): InCurrentRun {
  // Without a port for private reads, the ordinary read serves both cases, even when isPrivate is
  // set.
  const { withCurrent, readRoutedCurrent, readRoutedPrivateCurrent = readRoutedCurrent, appendCurrent } = ports
  return async (given, work, options) => {
    const scope = runScope(given.scope)
    return withCurrent(scope, given.requestId as string, async (routed) => {
      // Read inside the turn, so no other writer can come between this state and the records
      // appended on the strength of it.
      const state = await (options?.isPrivate ? readRoutedPrivateCurrent : readRoutedCurrent)(routed)
      const requestId = safeId(given.requestId, LOCAL_ID, 'request id')
      assertIdentity(state, scope, requestId)
      const append: CurrentRun['append'] = (kind, payload, now) =>
        appendCurrent(routed, kind, { requestId, ...payload }, safeTime(now))
      return work({ routed, scope, requestId, state, append })
    })
  }
}
