/** Refuses a second operation of the same session while the first one runs. */
export function createTurns(refuse: () => never) {
  const atWork = new Set<string>()
  return async function inTurn<Result>(owner: string, work: () => Promise<Result>): Promise<Result> {
    if (atWork.has(owner)) refuse()
    atWork.add(owner)
    try {
      return await work()
    } finally {
      atWork.delete(owner)
    }
  }
}
