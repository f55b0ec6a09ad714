/*
 * Reduces a plain record to a frozen binding of at most four string fields, and refuses it where
 * the version and the capability fields disagree. The cleaner reads the listed fields one by one,
 * leaves out the absent ones and then judges the rest as a group: the second version needs the
 * three capability fields together, the first allows none. A missing version counts as the first,
 * both in the cleaner and in the version lookup.
 */
import { HEX64_PATTERN, isPlainObject, matches, refuseBare } from '#shared/kit/records.ts'
import { isOneOf, type UnknownRecord } from '#shared/kit/values.ts'

// Which catalogue of tools a run was started with. It stays with the run's own records and is never sent.

export const CATALOG_V1 = 'assistant-tool-capability-catalog-v1'
export const CATALOG_V2 = 'assistant-tool-capability-catalog-v2'
export const BINDING_FIELDS = Object.freeze([
  'toolCatalogVersion',
  'nodeCapabilityDescriptorDigest',
  'nodeCapabilityCatalogRevision',
  'nodeCapabilityScopeDigest',
] as const)

export type ToolCatalogVersion = typeof CATALOG_V1 | typeof CATALOG_V2
/** Absent fields stay absent, so that an older request keeps its digest. */
export type AssistantProviderToolCatalogBinding = {
  readonly [Field in (typeof BINDING_FIELDS)[number]]?: string
} & { readonly toolCatalogVersion?: ToolCatalogVersion }

const fail = refuseBare('ASSISTANT_PROVIDER_TOOL_CATALOG_BINDING_INVALID')

/**
 * Reads the descriptor and not the property, so a getter is not run: an accessor has no value
 * member and ends in the refusal, as does a number. Missing, undefined and null count as absent.
 */
function fieldOf(record: UnknownRecord, name: string): string | undefined {
  const member = Object.getOwnPropertyDescriptor(record, name)
  if (!member || ('value' in member && (member.value === undefined || member.value === null))) return undefined
  return member.enumerable && typeof member.value === 'string' ? member.value : fail()
}

/** Takes any record that carries the fields of a binding. */
export function cleanAssistantProviderToolCatalogBinding(value: unknown): AssistantProviderToolCatalogBinding {
  if (!isPlainObject(value) || Object.getPrototypeOf(value) === null) return fail()
  const fields = BINDING_FIELDS.map((name) => [name, fieldOf(value, name)] as const)
  const binding = Object.fromEntries(fields.filter(([, text]) => text !== undefined)) as Record<string, string>
  // The default serves just the checks below. The returned binding gains no version, so a record
  // without one comes back without one.
  const { toolCatalogVersion = CATALOG_V1, ...capabilities } = binding
  if (!isOneOf(toolCatalogVersion, [CATALOG_V1, CATALOG_V2])) fail()
  const isBound = Object.keys(capabilities).length > 0
  // With the second version and no capability field this compares false with true and refuses; one
  // capability field beside the first version fails the other way round.
  if (isBound !== (toolCatalogVersion === CATALOG_V2)) fail()
  const areWhole =
    matches(capabilities.nodeCapabilityDescriptorDigest, HEX64_PATTERN) &&
    matches(capabilities.nodeCapabilityScopeDigest, HEX64_PATTERN) &&
    matches(capabilities.nodeCapabilityCatalogRevision, /^[A-Za-z0-9._:-]{1,128}$/)
  if (isBound && !areWhole) fail()
  return Object.freeze(binding) as AssistantProviderToolCatalogBinding
}

export const catalogVersionOf = (binding: { readonly toolCatalogVersion?: string } | undefined): string =>
  binding?.toolCatalogVersion ?? CATALOG_V1
