import { canonicalJson } from '#shared/kit/canonical-json.ts'

/** One ledger of a run as its readers get it: the frozen state itself. Its text is made only when somebody asks. */
export interface Snapshot<State> {
  readonly state: State
  readonly snapshotJson: string
}

/** `facts` stand beside the state in the answer. */
export function snapshotOf<State, const Facts extends object = object>(
  state: State,
  facts?: Facts,
): Snapshot<State> & Facts {
  let text: string | undefined
  return Object.freeze({
    ...(facts as Facts),
    state,
    get snapshotJson() {
      return (text ??= canonicalJson(state))
    },
  })
}
