import { JsonList } from '#desktop/json-list.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { asRecord, isRecord } from '#shared/kit/values.ts'
import { findLongLists, listKey } from './long-lists.ts'

// A parsed canvas would cost as much to copy between threads as to parse. Its long lists therefore leave their thread
// as bytes, which are given away, and reach the page as they are.

const LONG_LIST = 500
/** The engine gives a text above 128 KB, at two bytes for each character, memory pages of its own, which are slow. */
const GROUP_LENGTH = 50_000
const BRACKETS = '[]'

interface PackedList {
  readonly path: readonly string[]
  /** Where its groups end among the bytes. */
  readonly ends: readonly number[]
}

export interface PackedCanvas {
  /** With an empty list in place of each long one. */
  readonly frame: WorkflowPayload
  readonly lists: readonly PackedList[]
  readonly bytes: Uint8Array
}

function groupsOf(list: readonly unknown[]): Buffer[] {
  const groups: Buffer[] = []
  let group = ''
  for (const [index, item] of list.entries()) {
    group += `${group && ','}${JSON.stringify(item)}`
    if (group.length < GROUP_LENGTH && index < list.length - 1) continue
    groups.push(Buffer.from(group))
    group = ''
  }
  return groups
}

/** For a payload that was parsed from JSON; what is passed as `json` must be that very text. */
export function packCanvas(payload: WorkflowPayload, json?: Buffer): PackedCanvas {
  // Copying what is written already takes a tenth of the time of writing it again.
  const written = json && findLongLists(json, { fewestItems: LONG_LIST, groupLength: GROUP_LENGTH })
  const lists: PackedList[] = []
  const groups: Uint8Array[] = []
  let end = 0
  function add(group: Uint8Array): number {
    groups.push(group)
    return (end += group.length + BRACKETS.length)
  }
  function hollow(value: unknown, path: readonly string[]): unknown {
    if (Array.isArray(value) && value.length >= LONG_LIST) {
      const found = written?.get(listKey(path))
      lists.push({ path, ends: (found?.itemCount === value.length ? found.groups : groupsOf(value)).map(add) })
      return []
    }
    if (!isRecord(value)) return value
    return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, hollow(member, [...path, key])]))
  }
  const frame = hollow(payload, []) as WorkflowPayload
  const bytes = new Uint8Array(end)
  let start = 0
  for (const group of groups) {
    bytes[start] = BRACKETS.charCodeAt(0)
    bytes.set(group, start + 1)
    start += group.length + BRACKETS.length
    bytes[start - 1] = BRACKETS.charCodeAt(1)
  }
  return { frame, lists, bytes }
}

/** For the answer to a page only: its long lists have no items here. */
export function unpackCanvas({ frame, lists, bytes }: PackedCanvas): WorkflowPayload {
  let start = 0
  for (const { path, ends } of lists) {
    const end = ends.at(-1)!
    const list = new JsonList(
      bytes.subarray(start, end),
      ends.map((each) => each - start),
    )
    start = end
    const holder = path.slice(0, -1).reduce<unknown>((value, key) => asRecord(value)[key], frame)
    Object.assign(asRecord(holder), { [path.at(-1)!]: list })
  }
  return frame
}
