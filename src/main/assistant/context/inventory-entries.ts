import type { CanvasRevision } from '#shared/assistant/formats/creation-context.ts'
import type { PrivateReference, QueryObjectKind } from '#shared/assistant/formats/main-canvas.ts'
import { readPrivateId } from '#shared/assistant/formats/query-capture.ts'
import type { QuerySource } from '#shared/assistant/query/types.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { exactRecord, list, oneOf, type Fail } from '#shared/kit/records.ts'
import { MAX_REFERENCES } from './query-references.ts'

// What a page says it holds, before it shows any of it: the ids of its nodes, groups, links and their ports.

/** No id may name two objects, and every port belongs to a node or group of the list. */
export function readInventoryEntries(value: unknown, fail: Fail): readonly PrivateReference[] {
  const kinds = new Map<string, QueryObjectKind>()
  const ports = new Set<string>()
  const readEntry = (item: unknown): PrivateReference => {
    const entry = exactRecord(item, ['kind', 'privateId'], fail)
    const kind = oneOf(entry.kind, ['node', 'group', 'edge', 'port'] as const, fail)
    const privateId = readPrivateId(entry.privateId, kind, fail)
    if (kind === 'port') ports.add(privateId)
    else kinds.set(privateId, kind)
    return Object.freeze({ kind, privateId })
  }
  const entries = list(value, { max: MAX_REFERENCES }, readEntry, fail)
  const ownersExist = [...ports].every((port) => ['node', 'group'].includes(kinds.get(port.split('\0')[0]!) ?? ''))
  return ownersExist && kinds.size + ports.size === entries.length ? entries : fail()
}

/** Whether a page shows exactly what it said it holds, in the same order. */
export function showsInventory(
  { binding, nodes, groups, edges }: QuerySource,
  canvasRevision: CanvasRevision,
  entries: readonly PrivateReference[],
): boolean {
  const idsOf = (kind: QueryObjectKind) =>
    entries.filter((entry) => entry.kind === kind).map(({ privateId }) => privateId)
  const areListed = (kind: QueryObjectKind, shown: readonly { readonly privateId: string }[]) => {
    const ids = idsOf(kind)
    return ids.length === shown.length && shown.every(({ privateId }, index) => privateId === ids[index])
  }
  const ports = new Set(edges.flatMap(({ sourcePortId, targetPortId }) => [sourcePortId, targetPortId]))
  const declared = idsOf('port')
  return (
    canonicalJson(binding.canvasRevision) === canonicalJson(canvasRevision) &&
    areListed('node', nodes) &&
    areListed('group', groups) &&
    areListed('edge', edges) &&
    declared.length === ports.size &&
    declared.every((port) => ports.has(port))
  )
}
