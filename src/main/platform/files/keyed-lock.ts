export type KeyedLock = <Result>(key: string, operation: () => Promise<Result>) => Promise<Result>

/** Runs the operations of one key one at a time, in the order they asked. Not re-entrant; idle keys are forgotten. */
export function createKeyedLock(): KeyedLock {
  const lastLinks = new Map<string, Promise<void>>()
  return (key, operation) => {
    const outcome = (lastLinks.get(key) ?? Promise.resolve()).then(operation)
    const link = outcome.then(forget, forget)
    function forget(): void {
      if (lastLinks.get(key) === link) lastLinks.delete(key)
    }
    lastLinks.set(key, link)
    return outcome
  }
}
