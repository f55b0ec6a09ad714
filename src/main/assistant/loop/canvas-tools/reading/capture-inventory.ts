import { readAssistantNodeCapabilityDescriptorV2 } from '#shared/assistant/capabilities/descriptor.ts'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { REVISIONS } from '#shared/assistant/formats/creation-context.ts'
import type { QueryCaptureRequest } from '#shared/assistant/formats/query-capture.ts'
import type { QuerySource } from '#shared/assistant/query/types.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, list, oneOf, safeInteger, text } from '#shared/kit/records.ts'
import type { CaptureInventory, HarnessQueryCapture } from './types.ts'

export type CaptureBegin = Extract<QueryCaptureRequest, { readonly phase: 'begin' }>['request']

const MAX_ENTRIES = 20_000

function fail(): never {
  throw codedError('HARNESS_QUERY_CAPTURE_UNCONFIRMED')
}
const demand = (holds: boolean): void => (holds ? undefined : fail())
const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

/** What the page says it holds, before it shows any of it. */
export function cleanInventory(value: unknown, request: CaptureBegin) {
  const asked = Object.keys(request) as (keyof CaptureBegin)[]
  const { summary: given, ...inventory } = exactRecord(value, [...asked, 'binding', 'entries', 'summary'], fail)
  const summary = cleanAssistantSafeCanvasSummaryV1(given)
  const descriptor = readAssistantNodeCapabilityDescriptorV2(summary)
  demand(asked.every((key) => same((inventory as Record<string, unknown>)[key], request[key])))

  const bindingKeys = ['runtimeKey', 'canvasRevision', 'catalogRevision', 'descriptorDigest'] as const
  const binding = exactRecord(inventory.binding, bindingKeys, fail)
  text(binding.runtimeKey, { maxLength: 180 }, fail)
  const { catalogRevision, descriptorDigest } = descriptor
  demand(binding.catalogRevision === catalogRevision && binding.descriptorDigest === descriptorDigest)
  const revisions = exactRecord(binding.canvasRevision, REVISIONS, fail)
  for (const revision of REVISIONS) safeInteger(revisions[revision], { min: 0 }, fail)

  const ids = new Set<string>()
  const readEntry = (item: unknown) => {
    const entry = exactRecord(item, ['kind', 'privateId'], fail)
    const kind = oneOf(entry.kind, ['node', 'group', 'edge', 'port'] as const, fail)
    // One id is never a node and a group at once.
    ids.add(`${kind === 'port' ? 'port' : 'object'}:${String(entry.privateId)}`)
    return entry
  }
  const { length } = list(inventory.entries, { max: MAX_ENTRIES }, readEntry, fail)
  demand(ids.size === length)
  return {
    inventory: inventory as unknown as CaptureInventory,
    descriptor: descriptor as unknown as HarnessQueryCapture['descriptor'],
    creationContext: summary.creationContext,
  }
}

/** The page shows exactly what it said it holds, in the same order. */
export function matchInventory({ binding, nodes, groups, edges }: QuerySource, inventory: CaptureInventory): void {
  demand(same(binding.canvasRevision, inventory.binding.canvasRevision))
  const idsOf = (kind: string) =>
    inventory.entries.filter((entry) => entry.kind === kind).map((entry) => entry.privateId)
  const shown = { node: nodes, group: groups, edge: edges }
  for (const [kind, rows] of Object.entries(shown)) {
    demand(
      same(
        rows.map(({ privateId }) => privateId),
        idsOf(kind),
      ),
    )
  }
  const ports = new Set(edges.flatMap(({ sourcePortId, targetPortId }) => [sourcePortId, targetPortId]))
  const declared = idsOf('port')
  demand(declared.length === ports.size && declared.every((port) => ports.has(port)))
}
