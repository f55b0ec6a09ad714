/*
 * Checks the opening statement of a query capture, in which the page says what it holds, against
 * the request that asked for it. The summary is cleaned and yields a descriptor, and the
 * inventory's binding must then agree with that descriptor and have well-formed revisions.
 * matchInventory later compares a query source with the accepted inventory. Each mismatch found
 * here ends in the same unconfirmed error.
 */
import { readAssistantNodeCapabilityDescriptorV2 } from '#shared/assistant/capabilities/descriptor.ts'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { REVISIONS } from '#shared/assistant/formats/creation-context.ts'
import type { QueryCaptureRequest } from '#shared/assistant/formats/query-capture.ts'
import type { QuerySource } from '#shared/assistant/query/types.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, safeInteger, text } from '#shared/kit/records.ts'
import { readInventoryEntries, showsInventory } from '#main/assistant/context/inventory-entries.ts'
import type { CaptureInventory, HarnessQueryCapture } from './types.ts'

export type CaptureBegin = Extract<QueryCaptureRequest, { readonly phase: 'begin' }>['request']

function fail(): never {
  throw codedError('HARNESS_QUERY_CAPTURE_UNCONFIRMED')
}
const demand = (holds: boolean): void => (holds ? undefined : fail())
const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

/** What the page says it holds, before it shows any of it. */
export function cleanInventory(value: unknown, request: CaptureBegin) {
  const asked = Object.keys(request) as (keyof CaptureBegin)[]
  // The page has to repeat every key of the request next to its own three fields. The summary is
  // split off here, so it does not travel on with the inventory.
  const { summary: given, ...inventory } = exactRecord(value, [...asked, 'binding', 'entries', 'summary'], fail)
  const summary = cleanAssistantSafeCanvasSummaryV1(given)
  const descriptor = readAssistantNodeCapabilityDescriptorV2(summary)
  // The echoed values must equal the request, which keeps an answer to another request from being
  // accepted.
  demand(asked.every((key) => same((inventory as Record<string, unknown>)[key], request[key])))

  const bindingKeys = ['runtimeKey', 'canvasRevision', 'catalogRevision', 'descriptorDigest'] as const
  const binding = exactRecord(inventory.binding, bindingKeys, fail)
  text(binding.runtimeKey, { maxLength: 180 }, fail)
  const { catalogRevision, descriptorDigest } = descriptor
  // Summary and binding come in the same message but are separate claims, so both revision and
  // digest have to agree.
  demand(binding.catalogRevision === catalogRevision && binding.descriptorDigest === descriptorDigest)
  const revisions = exactRecord(binding.canvasRevision, REVISIONS, fail)
  for (const revision of REVISIONS) safeInteger(revisions[revision], { min: 0 }, fail)

  readInventoryEntries(inventory.entries, fail)
  return {
    inventory: inventory as unknown as CaptureInventory,
    descriptor: descriptor as unknown as HarnessQueryCapture['descriptor'],
    creationContext: summary.creationContext,
  }
}

export const matchInventory = (source: QuerySource, { binding, entries }: CaptureInventory): void =>
  demand(showsInventory(source, binding.canvasRevision, entries))
