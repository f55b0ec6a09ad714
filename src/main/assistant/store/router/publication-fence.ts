/*
 * Marks each running verification with a token in the set of its page. `run` adds the token, hands
 * the operation an `assertCurrent` to call before it publishes, and removes the token at the end,
 * also on failure. `revoke` empties the set, so verifications under way fail at their next check,
 * while later ones start afresh.
 */
import type { RouterFail } from './failures.ts'

export interface FenceStep {
  readonly assertCurrent: () => void
  readonly release: () => void
}

/** A page that goes away while its canvas is being verified must not be attached afterwards. */
export function createBindingPublicationFence({ fail }: { readonly fail: RouterFail }) {
  /** By page, the verifications in flight. */
  const stepsByPage = new Map<number, Set<object>>()

  function begin(senderId: number): FenceStep {
    const token = {}
    const steps = stepsByPage.get(senderId) ?? new Set()
    stepsByPage.set(senderId, steps.add(token))
    return Object.freeze<FenceStep>({
      assertCurrent() {
        if (!steps.has(token)) {
          fail('BINDING_REVOKED', 'Canvas binding verification was revoked before publication')
        }
      },
      release() {
        steps.delete(token)
        // After a revoke the page may have a new set, which an old step must not delete.
        if (steps.size === 0 && stepsByPage.get(senderId) === steps) stepsByPage.delete(senderId)
      },
    })
  }

  return Object.freeze({
    begin,
    revoke(senderId: number): void {
      // Emptied first, because running steps hold on to this very set.
      stepsByPage.get(senderId)?.clear()
      stepsByPage.delete(senderId)
    },
    async run<Result>(senderId: number, operation: (step: FenceStep) => Promise<Result>): Promise<Result> {
      const step = begin(senderId)
      try {
        return await operation(step)
      } finally {
        step.release()
      }
    },
  })
}
