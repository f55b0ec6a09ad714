import { canonicalJson } from '#shared/kit/canonical-json.ts'

/** One ledger of a run as its readers get it: the frozen state itself. Its text is made only when somebody asks. */
export interface Snapshot<State> {
  readonly state: State
  readonly snapshotJson: string
}

export function snapshotOf<State>(state: State): Snapshot<State> {
  let text: string | undefined
  return Object.freeze({
    state,
    get snapshotJson() {
      return (text ??= canonicalJson(state))
    },
  })
}
