/*
 * Settles which optional catalogue protocols are in force between client and service. A request is
 * checked against the supported values, the answer's echoes are compared with it, and the outcome
 * decides whether legacy default specs are read. Unsupported requests throw, each protocol with
 * its own error code.
 */
import type { CatalogProtocols } from '#shared/models/cloud/model-catalog.ts'
import { PROFILE_PROTOCOL } from '#shared/models/inputs/input-constraints.ts'
import { IMAGE_PROTOCOLS } from '#shared/models/midjourney/image-controls.ts'
import { oneOf, optional, refuse } from '#shared/kit/records.ts'
import { type UnknownRecord, withoutAbsent } from '#shared/kit/values.ts'

export const GENERATION_RUN_V2 = 'generation-run-v2' as const
const EXPLICIT_SPEC = 'explicit-spec-v1' as const
const CLIENT_DEFAULTS_INVALID = 'CLOUD_CATALOG_CLIENT_DEFAULTS_INVALID'

/** What was asked for and echoed by the service. */
export type NegotiatedProtocols = Omit<CatalogProtocols, 'generationRunProtocol'>

/**
 * An absent value stays undefined. With an empty list of choices, every value that is present is
 * refused.
 */
function absentOr<const Choice>(value: unknown, choices: readonly Choice[], code: string): Choice | undefined {
  return optional(value, () => oneOf(value, choices, () => refuse(code)()))
}

/** Checked in the order in which they enter the query. */
export function requestedProtocols(request: UnknownRecord): CatalogProtocols {
  const clientDefaultsProtocol = absentOr(request.clientDefaultsProtocol, [EXPLICIT_SPEC], CLIENT_DEFAULTS_INVALID)
  const run = absentOr(request.generationRunProtocol, [GENERATION_RUN_V2], 'CLOUD_CATALOG_GENERATION_PROTOCOL_INVALID')
  // The profile and image protocols depend on the run protocol: asking for one of them without
  // `generationRunProtocol` leaves no choices and throws.
  return withoutAbsent({
    clientDefaultsProtocol,
    generationRunProtocol: run,
    generationProfileProtocol: absentOr(
      request.generationProfileProtocol,
      run ? [PROFILE_PROTOCOL] : [],
      'CLOUD_CATALOG_GENERATION_PROFILE_PROTOCOL_INVALID',
    ),
    generationImageProtocol: absentOr(
      request.generationImageProtocol,
      run ? IMAGE_PROTOCOLS : [],
      'CLOUD_CATALOG_GENERATION_IMAGE_PROTOCOL_INVALID',
    ),
  })
}

/** Client defaults change what a spec id means, so a wrong echo of them fails; any other is merely not negotiated. */
export function negotiatedProtocols(answer: UnknownRecord, requested: CatalogProtocols): NegotiatedProtocols {
  // Gives the value only if the service returned exactly what was requested; a value that was
  // never requested does not count.
  const echoed = <Name extends keyof CatalogProtocols>(name: Name) =>
    answer[name] === requested[name] ? requested[name] : undefined
  // Silence from the service is accepted and means not negotiated. A differing value, null
  // included, or one sent without being requested throws.
  if (answer.clientDefaultsProtocol !== undefined && !echoed('clientDefaultsProtocol'))
    refuse(CLIENT_DEFAULTS_INVALID)()
  return withoutAbsent({
    clientDefaultsProtocol: echoed('clientDefaultsProtocol'),
    generationProfileProtocol: echoed('generationProfileProtocol'),
    generationImageProtocol: echoed('generationImageProtocol'),
  })
}

export function legacySpecFields(runtime: UnknownRecord, { clientDefaultsProtocol }: NegotiatedProtocols) {
  // Without the agreement the legacy field is ignored, even if it is malformed.
  if (!clientDefaultsProtocol) return {}
  // Null states that there is no default, while undefined means that the service left the field
  // out.
  const isDeclared = (specId: unknown) => specId === null || typeof specId === 'string'
  // Both fields must be declared, although only the legacy one is returned; the caller reads
  // `defaultSpecId` from the runtime itself.
  if (!isDeclared(runtime.defaultSpecId) || !isDeclared(runtime.legacyDefaultSpecId)) refuse(CLIENT_DEFAULTS_INVALID)()
  return { legacyDefaultSpecId: runtime.legacyDefaultSpecId }
}
