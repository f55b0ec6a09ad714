/** Items in the order of their arrival, each under a key of its own. */
export interface KeyedLog<Item> {
  readonly length: number
  readonly get: (key: string) => Item | undefined
  readonly slice: (start?: number, end?: number) => readonly Item[]
  /** Answers a longer log and leaves this one as it is; on the longest one the cost does not grow with its length. */
  readonly append: (item: Item) => KeyedLog<Item>
}

/** What several logs of one origin have in common. Each sees only its own length of it. */
interface SharedItems<Item> {
  readonly items: Item[]
  readonly positions: Map<string, number>
}

export function createKeyedLog<Item>(keyOf: (item: Item) => string): KeyedLog<Item> {
  function viewOf(shared: SharedItems<Item>, length: number): KeyedLog<Item> {
    return Object.freeze<KeyedLog<Item>>({
      length,
      get(key) {
        const position = shared.positions.get(key)
        return position === undefined || position >= length ? undefined : shared.items[position]
      },
      slice: (start = 0, end = length) =>
        Object.freeze(shared.items.slice(Math.min(start, length), Math.min(end, length))),
      append(item) {
        const own = shared.items.length === length ? shared : copyOf(shared.items.slice(0, length))
        own.positions.set(keyOf(item), own.items.push(item) - 1)
        return viewOf(own, length + 1)
      },
    })
  }

  function copyOf(items: Item[]): SharedItems<Item> {
    return { items, positions: new Map(items.map((item, position) => [keyOf(item), position])) }
  }

  return viewOf(copyOf([]), 0)
}
