import { type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { failBridge, type ProviderCanvasActionIdentity } from './bridge-types.ts'

interface Claimant {
  readonly claimantId: string
  /** A page that took over an earlier claim only says what was done. */
  readonly mode: 'dispatch' | 'final-reconcile'
  readonly identity: ProviderCanvasActionIdentity
}

/** Which page holds which action. It is lost with the process; what was claimed stands in the run's journal. */
export function createClaimants() {
  const active = new Map<string, Claimant>()
  const revisions = new Map<string, number>()
  const raise = (actionRef: string) => void revisions.set(actionRef, (revisions.get(actionRef) ?? 0) + 1)

  return Object.freeze({
    of: (actionRef: string): Claimant | undefined => active.get(actionRef),
    holdsAny: (claimantId: string): boolean => [...active.values()].some((each) => each.claimantId === claimantId),
    revisionOf: (actionRef: string): number => revisions.get(actionRef) ?? 0,
    register(claimant: Claimant): void {
      const { actionRef } = claimant.identity
      if (active.has(actionRef)) failBridge('STATE_INVALID', 'another page holds the action')
      active.set(actionRef, claimant)
      raise(actionRef)
    },
    /** Answers how many actions the page has let go. */
    release(claimantId: string, scope?: RunScope, actionRef?: string): number {
      const held = [...active.values()].filter(
        ({ claimantId: holder, identity }) =>
          holder === claimantId &&
          (actionRef === undefined || identity.actionRef === actionRef) &&
          (scope === undefined || scopeDigest(identity.scope) === scopeDigest(scope)),
      )
      for (const { identity } of held) {
        active.delete(identity.actionRef)
        raise(identity.actionRef)
      }
      return held.length
    },
    /** Of an action that has its result. */
    forget(actionRef: string): void {
      active.delete(actionRef)
      revisions.delete(actionRef)
    },
  })
}
