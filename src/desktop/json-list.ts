/**
 * A long list on its way to a page: groups of its items, each an array as JSON in UTF-8, one after another in `bytes`.
 * Another thread has written them, so that this one neither reads the items nor writes them again.
 */
export class JsonList {
  readonly bytes: Uint8Array
  /** Where each group ends. */
  readonly ends: readonly number[]

  constructor(bytes: Uint8Array, ends: readonly number[]) {
    this.bytes = bytes
    this.ends = ends
  }

  get length(): number {
    return this.ends.length
  }

  at(index: number): string | undefined {
    const end = this.ends[index]
    if (end === undefined) return undefined
    const start = this.ends[index - 1] ?? 0
    return Buffer.from(this.bytes.buffer, this.bytes.byteOffset + start, end - start).toString()
  }

  toJSON(): unknown[] {
    return this.ends.flatMap((_end, index) => JSON.parse(this.at(index)!) as unknown[])
  }
}

/** What a page makes of an answer with such lists. */
export function withListsRead(value: unknown): unknown {
  if (value instanceof JsonList) return value.toJSON()
  if (typeof value !== 'object' || value === null || Object.getPrototypeOf(value) !== Object.prototype) return value
  const members = Object.entries(value).map(([key, member]) => [key, withListsRead(member)] as const)
  return members.every(([key, member]) => member === Reflect.get(value, key)) ? value : Object.fromEntries(members)
}
