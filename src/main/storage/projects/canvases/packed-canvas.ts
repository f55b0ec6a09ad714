import { JsonList } from '#desktop/json-list.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { asRecord, isRecord } from '#shared/kit/values.ts'

// A parsed canvas would cost as much to copy between threads as to parse. Its long lists therefore leave their thread
// as bytes, which are given away, and reach the page as they are.

const LONG_LIST = 500
const GROUP_LENGTH = 80_000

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

function groupsOf(list: readonly unknown[]): string[] {
  const groups: string[] = []
  let group = ''
  for (const [index, item] of list.entries()) {
    group += `${group && ','}${JSON.stringify(item)}`
    if (group.length < GROUP_LENGTH && index < list.length - 1) continue
    groups.push(`[${group}]`)
    group = ''
  }
  return groups
}

/** For a payload that was parsed from JSON. */
export function packCanvas(payload: WorkflowPayload): PackedCanvas {
  const lists: PackedList[] = []
  const groups: Buffer[] = []
  let end = 0
  function add(text: string): number {
    const group = Buffer.from(text)
    groups.push(group)
    return (end += group.length)
  }
  function hollow(value: unknown, path: readonly string[]): unknown {
    if (Array.isArray(value) && value.length >= LONG_LIST) {
      lists.push({ path, ends: groupsOf(value).map(add) })
      return []
    }
    if (!isRecord(value)) return value
    return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, hollow(member, [...path, key])]))
  }
  const frame = hollow(payload, []) as WorkflowPayload
  const bytes = new Uint8Array(end)
  let start = 0
  for (const group of groups) {
    bytes.set(group, start)
    start += group.length
  }
  return { frame, lists, bytes }
}

/** For the answer to a page only: its long lists have no items here. */
export function unpackCanvas({ frame, lists, bytes }: PackedCanvas): WorkflowPayload {
  let start = 0
  for (const { path, ends } of lists) {
    const groups = ends.map((end) => bytes.subarray(start, (start = end)))
    const holder = path.slice(0, -1).reduce<unknown>((value, key) => asRecord(value)[key], frame)
    Object.assign(asRecord(holder), { [path.at(-1)!]: new JsonList(groups) })
  }
  return frame
}
