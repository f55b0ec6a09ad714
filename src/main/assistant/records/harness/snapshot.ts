import { canonicalJson } from '#shared/kit/canonical-json.ts'

/** One ledger of a run as its readers get it: the frozen state itself. Its text is made only when somebody asks. */
export interface Snapshot<State> {
  readonly state: State
  readonly snapshotJson: string
}

export const isSnapshot = (value: object): value is Snapshot<unknown> =>
  Object.getOwnPropertyDescriptor(value, 'snapshotJson')?.get !== undefined

/** The same snapshot when nothing in it changes; otherwise its text is that of the new state. */
export function mapSnapshot(snapshot: Snapshot<unknown>, map: (member: unknown) => unknown): Snapshot<unknown> {
  const { state, ...facts } = Object.fromEntries(
    Object.entries(Object.getOwnPropertyDescriptors(snapshot)).filter(([, { get }]) => !get),
  )
  const members = Object.entries(facts).map(([name, { value }]) => [name, value, map(value)] as const)
  const next = map(state!.value)
  const isSame = next === state!.value && members.every(([, before, after]) => before === after)
  return isSame ? snapshot : snapshotOf(next, Object.fromEntries(members.map(([name, , after]) => [name, after])))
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
