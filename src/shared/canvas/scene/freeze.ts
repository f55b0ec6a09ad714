import { createMark } from '#shared/kit/marks.ts'
import { FrozenMap } from './frozen-map.ts'

export class FrozenSet<Member> implements ReadonlySet<Member> {
  readonly size: number
  readonly #members: ReadonlySet<Member>

  constructor(members: Iterable<Member> = []) {
    this.#members = new Set(members)
    this.size = this.#members.size
    Object.freeze(this)
  }

  has(member: Member): boolean {
    return this.#members.has(member)
  }

  forEach(callback: (member: Member, key: Member, set: this) => void, receiver?: unknown): void {
    for (const member of this.#members) callback.call(receiver, member, member, this)
  }

  entries(): SetIterator<[Member, Member]> {
    return this.#members.entries()
  }

  keys(): SetIterator<Member> {
    return this.#members.keys()
  }

  values(): SetIterator<Member> {
    return this.#members.values()
  }

  [Symbol.iterator](): SetIterator<Member> {
    return this.values()
  }
}

type Members = Record<string, unknown>

export function isPlainRecord(value: unknown): value is Readonly<Members> {
  if (typeof value !== 'object' || value === null) return false
  const prototype: unknown = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}

/** Copies a list or a plain record; the copy is in `copies` before its members are visited, so cycles are kept. */
function copyMembers(value: object, copies: Map<object, unknown>, copyMember: (member: unknown) => unknown): object {
  // Spreading defines members, so a stored "__proto__" key stays an ordinary one.
  const copy = (Array.isArray(value) ? [...value] : { ...value }) as Members
  copies.set(value, copy)
  for (const key of Object.keys(copy)) {
    const member = copy[key]
    if (typeof member === 'object' && member !== null) copy[key] = copyMember(member)
  }
  return copy
}

const frozenCopies = createMark()

/** Whether a value came from `freezeDeep` or `freezeShallow`, so that nothing in it can change. */
export const isFrozenCopy = (value: unknown): value is object => frozenCopies.isOn(value)

/** A frozen deep copy. What it made before comes back as it is; instances of classes are shared. */
export function freezeDeep<Value>(root: Value): Value {
  if (typeof root !== 'object' || root === null || frozenCopies.isOn(root)) return root
  const copies = new Map<object, unknown>()

  function visit(value: unknown): unknown {
    if (typeof value !== 'object' || value === null || frozenCopies.isOn(value)) return value
    if (copies.has(value)) return copies.get(value)
    if (value instanceof Map || value instanceof Set) return visitCollection(value)
    if (!Array.isArray(value) && !isPlainRecord(value)) return value
    return freezeShallow(copyMembers(value, copies, visit))
  }

  function visitCollection(value: Map<unknown, unknown> | Set<unknown>): unknown {
    // The wrapper exists only after its members, so a cycle through it closes on the collection itself.
    copies.set(value, value)
    const wrapper =
      value instanceof Map
        ? new FrozenMap([...value].map(([key, member]) => [visit(key), visit(member)]))
        : new FrozenSet([...value].map(visit))
    copies.set(value, wrapper)
    return wrapper
  }

  return visit(root) as Value
}

/** For a fresh list or record whose members all came from `freezeDeep`: spares it the walk over them. */
export function freezeShallow<Value extends object>(value: Value): Readonly<Value> {
  frozenCopies.put(value)
  return Object.freeze(value)
}

/** A changeable deep copy of lists and plain records; any other object is shared. */
export function clonePlain<Value>(root: Value): Value {
  const copies = new Map<object, unknown>()
  function visit(value: unknown): unknown {
    if (!Array.isArray(value) && !isPlainRecord(value)) return value
    return copies.get(value) ?? copyMembers(value, copies, visit)
  }
  return visit(root) as Value
}

/** Equality of stored values: key order does not count, and a key without a value is an absent key. */
export function equalValues(a: unknown, b: unknown): boolean {
  if (a === b || Object.is(a, b)) return true
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((item, index) => equalValues(item, b[index]))
  }
  if (!isPlainRecord(a) || !isPlainRecord(b)) return false
  return (
    Object.keys(a).every((key) => equalValues(a[key], b[key])) &&
    Object.keys(b).every((key) => b[key] === undefined || Object.hasOwn(a, key))
  )
}
