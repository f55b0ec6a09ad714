import { createHarnessReferences, type HarnessReferences, type ReferenceBinding } from './references.ts'

/** Settings that were prepared for a node to come. They live as long as the process, and as their time. */
export function createConfigurationReferences(clock: () => number = Date.now): HarnessReferences {
  const bindings = new Map<string, ReferenceBinding>()

  function forgetExpired(): void {
    for (const [ref, { expiresAt }] of bindings) if (expiresAt <= clock()) bindings.delete(ref)
  }

  return createHarnessReferences({
    clock,
    load: async (ref) => bindings.get(ref),
    async putIfAbsent(ref, binding) {
      forgetExpired()
      if (bindings.has(ref)) return false
      bindings.set(ref, binding)
      return true
    },
    // What was prepared never changes; the draft checks it against the catalogue again.
    readCurrent: async (binding) => binding,
    authorize: async () => true,
  })
}
