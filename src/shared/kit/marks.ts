class Returned {
  constructor(value: object) {
    return value
  }
}

export interface Mark {
  /** The object must not be frozen yet. */
  readonly put: (value: object) => void
  readonly isOn: (value: unknown) => boolean
}

/**
 * Tells objects that somebody has made or checked from all others, like a weak set. A canvas has a hundred thousand of
 * them, and weak collections of that size hold the page whenever its memory is cleaned up; a private member does not.
 */
export function createMark(): Mark {
  class Marked extends Returned {
    readonly #isMarked = true
    static isOn(value: object): boolean {
      return #isMarked in value && value.#isMarked
    }
  }
  const isOn = (value: unknown) => typeof value === 'object' && value !== null && Marked.isOn(value)
  return Object.freeze<Mark>({
    isOn,
    put(value) {
      if (!isOn(value)) Reflect.construct(Marked, [value])
    },
  })
}
