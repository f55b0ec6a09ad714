import { asRecord } from '#shared/kit/values.ts'

type Method = (...args: readonly unknown[]) => unknown

/** A store as its process sees it that is killed right after it has written the step that `isLast` names. */
export function mortal<Store extends object>(
  store: Store,
  life: { isOver: boolean },
  isLast: (method: string, args: readonly unknown[]) => boolean,
): Store {
  const never = () => new Promise<never>(() => {})

  function wrap<Part extends object>(part: Part): Part {
    return Object.fromEntries(
      Object.entries(part).map(([name, member]) => {
        if (typeof member === 'object' && member !== null) return [name, wrap(member as object)]
        if (typeof member !== 'function') return [name, member]
        const method = member as Method
        return [
          name,
          (...args: readonly unknown[]) => {
            if (life.isOver) return never()
            const answer = method(...args)
            if (!(answer instanceof Promise)) return answer
            return answer.then((value: unknown) => {
              life.isOver ||= isLast(name, args)
              return life.isOver ? never() : value
            })
          },
        ]
      }),
    ) as Part
  }
  return wrap(store)
}

/** The stage that a write to the generation's journal begins, or the step of its transport. */
export function stepOf(method: string, input: unknown): unknown {
  if (method !== 'appendHarnessGeneration') return undefined
  const { type, stage, event } = asRecord(JSON.parse(String(asRecord(input).eventJson)))
  return asRecord(stage).phase ?? asRecord(event).type ?? type
}
