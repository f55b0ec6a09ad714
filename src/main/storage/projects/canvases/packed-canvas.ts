import { JsonList } from '#desktop/json-list.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { asRecord, isRecord } from '#shared/kit/values.ts'

// A parsed canvas would cost as much to copy between threads as to parse. Its long lists therefore leave their thread
// as texts, which the bridge hands on unread.

const LONG_LIST = 500
const GROUP_LENGTH = 80_000

interface PackedList {
  readonly path: readonly string[]
  readonly groups: readonly string[]
}

export interface PackedCanvas {
  /** With an empty list in place of each long one. */
  readonly frame: WorkflowPayload
  readonly lists: readonly PackedList[]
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
  function hollow(value: unknown, path: readonly string[]): unknown {
    if (Array.isArray(value) && value.length >= LONG_LIST) {
      lists.push({ path, groups: groupsOf(value) })
      return []
    }
    if (!isRecord(value)) return value
    return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, hollow(member, [...path, key])]))
  }
  return { frame: hollow(payload, []) as WorkflowPayload, lists }
}

/** For the answer to a page only: its long lists have no items here. */
export function unpackCanvas({ frame, lists }: PackedCanvas): WorkflowPayload {
  for (const { path, groups } of lists) {
    const holder = path.slice(0, -1).reduce<unknown>((value, key) => asRecord(value)[key], frame)
    Object.assign(asRecord(holder), { [path.at(-1)!]: new JsonList(groups) })
  }
  return frame
}
