/**
 * A long list on its way to a page, as the JSON texts of its groups, each an array. Another thread has written them, so
 * that this one neither reads the items nor writes them again.
 */
export class JsonList {
  readonly groups: readonly string[]

  constructor(groups: readonly string[]) {
    this.groups = groups
  }

  toJSON(): unknown[] {
    return this.groups.flatMap((group) => JSON.parse(group) as unknown[])
  }
}

/** What a page makes of an answer with such lists. */
export function withListsRead(value: unknown): unknown {
  if (value instanceof JsonList) return value.toJSON()
  if (typeof value !== 'object' || value === null || Object.getPrototypeOf(value) !== Object.prototype) return value
  const members = Object.entries(value).map(([key, member]) => [key, withListsRead(member)] as const)
  return members.every(([key, member]) => member === Reflect.get(value, key)) ? value : Object.fromEntries(members)
}
