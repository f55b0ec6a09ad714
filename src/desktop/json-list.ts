/**
 * A long list on its way to a page: its groups, each an array as JSON in UTF-8. Another thread has written them, so that
 * this one neither reads the items nor writes them again.
 */
export class JsonList {
  private readonly groups: readonly Uint8Array[]

  constructor(groups: readonly Uint8Array[]) {
    this.groups = groups
  }

  get length(): number {
    return this.groups.length
  }

  at(index: number): string | undefined {
    const group = this.groups[index]
    return group && Buffer.from(group.buffer, group.byteOffset, group.length).toString()
  }

  toJSON(): unknown[] {
    return this.groups.flatMap((_group, index) => JSON.parse(this.at(index)!) as unknown[])
  }
}

/** What a page makes of an answer with such lists. */
export function withListsRead(value: unknown): unknown {
  if (value instanceof JsonList) return value.toJSON()
  if (typeof value !== 'object' || value === null || Object.getPrototypeOf(value) !== Object.prototype) return value
  const members = Object.entries(value).map(([key, member]) => [key, withListsRead(member)] as const)
  return members.every(([key, member]) => member === Reflect.get(value, key)) ? value : Object.fromEntries(members)
}
