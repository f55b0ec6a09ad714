const CHUNK_SIZE = 128
/** Vacant slots that are tolerated beyond one for each entry before a map is packed again. */
const SPARE_SLOTS = 256

type Entry<Key, Value> = readonly [Key, Value]
type Chunk<Key, Value> = (Entry<Key, Value> | undefined)[]

/**
 * Shared by a map and all maps derived from it, and only ever added to. A key that was removed and added again has
 * several slots; each map fills at most one of them.
 */
interface SlotIndex<Key> {
  readonly slotsByKey: Map<Key, number[]>
  nextSlot: number
}

/**
 * A read-only map in insertion order. Entries lie in chunks that derived maps share, so deriving a map and comparing
 * it with a relative cost what changed, not what it holds.
 */
export class FrozenMap<Key, Value> implements ReadonlyMap<Key, Value> {
  readonly size: number
  readonly #index: SlotIndex<Key>
  readonly #chunks: readonly (Chunk<Key, Value> | undefined)[]

  constructor(entries: Iterable<Entry<Key, Value>> = [], derived?: MapBuilder<Key, Value>) {
    const builder = derived ?? new MapBuilder<Key, Value>({ slotsByKey: new Map(), nextSlot: 0 }, [], 0)
    for (const [key, value] of entries) builder.set(key, value)
    this.#index = builder.index
    this.#chunks = builder.chunks
    this.size = builder.size
    Object.freeze(this)
  }

  get(key: Key): Value | undefined {
    return entryAt(this.#chunks, findSlot(this.#index, this.#chunks, key))?.[1]
  }

  has(key: Key): boolean {
    return findSlot(this.#index, this.#chunks, key) >= 0
  }

  /** A new map: removals first, then each upsert in its key's place, or at the end when the key is new. */
  with(upserts: Iterable<Entry<Key, Value>> = [], removals: Iterable<Key> = []): FrozenMap<Key, Value> {
    const builder = new MapBuilder(this.#index, this.#chunks.slice(), this.size)
    for (const key of removals) builder.delete(key)
    for (const [key, value] of upserts) builder.set(key, value)
    if (!builder.changed) return this
    const next = new FrozenMap([], builder)
    return builder.index.nextSlot > 2 * builder.size + SPARE_SLOTS ? new FrozenMap(next) : next
  }

  /** The keys that only one of the two maps holds, or that hold different values. */
  changedKeys(other: FrozenMap<Key, Value>): Key[] {
    if (other === this) return []
    const suspects =
      other.#index === this.#index ? this.#keysOfDifferentSlots(other) : [...this.keys(), ...other.keys()]
    return [...new Set(suspects)].filter((key) => this.get(key) !== other.get(key) || this.has(key) !== other.has(key))
  }

  #keysOfDifferentSlots(other: FrozenMap<Key, Value>): Key[] {
    const keys: Key[] = []
    const chunkCount = Math.max(this.#chunks.length, other.#chunks.length)
    for (let position = 0; position < chunkCount; position += 1) {
      const ours = this.#chunks[position]
      const theirs = other.#chunks[position]
      if (ours === theirs) continue
      for (let offset = 0; offset < CHUNK_SIZE; offset += 1) {
        if (ours?.[offset] !== theirs?.[offset]) keys.push((ours?.[offset] ?? theirs![offset]!)[0])
      }
    }
    return keys
  }

  forEach(callback: (value: Value, key: Key, map: this) => void, receiver?: unknown): void {
    for (const chunk of this.#chunks) {
      for (const entry of chunk ?? []) if (entry) callback.call(receiver, entry[1], entry[0], this)
    }
  }

  /**
   * The list of what `convert` makes of each entry. Given the results for a related map, it converts only the entries
   * that the two do not share.
   */
  mapValues<Result>(
    convert: (value: Value, key: Key) => Result,
    earlier?: { readonly map: FrozenMap<Key, Value>; readonly results: readonly Result[] },
  ): Result[] {
    if (!earlier || earlier.map.#index !== this.#index) return this.#list(convert)
    const results: Result[] = []
    let earlierPosition = 0
    for (let position = 0; position < this.#chunks.length; position += 1) {
      const ours = this.#chunks[position] ?? []
      const theirs = earlier.map.#chunks[position] ?? []
      for (let offset = 0; offset < CHUNK_SIZE; offset += 1) {
        const entry = ours[offset]
        if (entry)
          results.push(entry === theirs[offset] ? earlier.results[earlierPosition]! : convert(entry[1], entry[0]))
        if (theirs[offset]) earlierPosition += 1
      }
    }
    return results
  }

  #list<Item>(pick: (value: Value, key: Key) => Item): Item[] {
    const items: Item[] = []
    this.forEach((value, key) => items.push(pick(value, key)))
    return items
  }

  entries(): MapIterator<[Key, Value]> {
    return this.#list((value, key): [Key, Value] => [key, value]).values()
  }

  keys(): MapIterator<Key> {
    return this.#list((_, key) => key).values()
  }

  values(): MapIterator<Value> {
    return this.#list((value) => value).values()
  }

  [Symbol.iterator](): MapIterator<[Key, Value]> {
    return this.entries()
  }
}

function entryAt<Key, Value>(chunks: readonly (Chunk<Key, Value> | undefined)[], slot: number) {
  return slot < 0 ? undefined : chunks[Math.floor(slot / CHUNK_SIZE)]?.[slot % CHUNK_SIZE]
}

function findSlot<Key, Value>(index: SlotIndex<Key>, chunks: readonly (Chunk<Key, Value> | undefined)[], key: Key) {
  const slots = index.slotsByKey.get(key) ?? []
  for (let position = slots.length - 1; position >= 0; position -= 1) {
    if (entryAt(chunks, slots[position]!)) return slots[position]!
  }
  return -1
}

/** A map in the making: copies a shared chunk the first time it writes to it. */
class MapBuilder<Key, Value> {
  readonly index: SlotIndex<Key>
  readonly chunks: (Chunk<Key, Value> | undefined)[]
  size: number
  readonly #ownChunks = new Set<number>()

  constructor(index: SlotIndex<Key>, chunks: (Chunk<Key, Value> | undefined)[], size: number) {
    this.index = index
    this.chunks = chunks
    this.size = size
  }

  get changed(): boolean {
    return this.#ownChunks.size > 0
  }

  set(key: Key, value: Value): void {
    const slot = findSlot(this.index, this.chunks, key)
    if (slot < 0) this.#write(this.#appendSlot(key), [key, value])
    else if (entryAt(this.chunks, slot)![1] !== value) this.#write(slot, [key, value])
  }

  delete(key: Key): void {
    const slot = findSlot(this.index, this.chunks, key)
    if (slot < 0) return
    this.#write(slot, undefined)
    this.size -= 1
  }

  #appendSlot(key: Key): number {
    const slot = this.index.nextSlot++
    const slots = this.index.slotsByKey.get(key)
    if (slots) slots.push(slot)
    else this.index.slotsByKey.set(key, [slot])
    this.size += 1
    return slot
  }

  #write(slot: number, entry: Entry<Key, Value> | undefined): void {
    const position = Math.floor(slot / CHUNK_SIZE)
    if (!this.#ownChunks.has(position)) {
      this.#ownChunks.add(position)
      this.chunks[position] = this.chunks[position]?.slice() ?? []
    }
    this.chunks[position]![slot % CHUNK_SIZE] = entry
  }
}
