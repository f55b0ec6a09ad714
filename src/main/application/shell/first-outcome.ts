import { createDisposalStore, type Release } from '#shared/kit/disposal.ts'

export interface Wait<Outcome> {
  readonly finish: (outcome: Outcome) => void
  /** Releases a listener when the wait is over. */
  readonly keep: (release: Release) => void
  /** Gives back the cancellation of the timer. */
  readonly after: (milliseconds: number, action: () => void) => Release
}

/** The first outcome wins, and takes every listener and timer of the wait with it. */
export function firstOutcome<Outcome>(begin: (wait: Wait<Outcome>) => void): Promise<Outcome> {
  const held = createDisposalStore()
  return new Promise((resolve) => {
    begin({
      finish(outcome) {
        held.dispose()
        resolve(outcome)
      },
      keep: held.add,
      after(milliseconds, action) {
        const timer = setTimeout(action, milliseconds)
        const cancel = (): void => clearTimeout(timer)
        held.add(cancel)
        return cancel
      },
    })
  })
}
