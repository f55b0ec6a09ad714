/*
 * Decides which Midjourney controls a spec offers and whether chosen values keep to them. The
 * permitted rules are fixed in RULES: `clean` accepts an envelope only if its parameters equal
 * them, and returns a frozen copy built from those constants. `fromHints` assembles an envelope
 * from input profiles and passes it through `clean`. `values` picks the choices out of a
 * configuration and tests them against a cleaned envelope.
 */
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, type Fail, oneOf, plainRecord } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import {
  type ControlField,
  type ControlValues,
  FIELDS,
  fieldsFor,
  hasImageControls,
  IMAGE_PROTOCOLS,
  namesResolution,
  NUMBER_CONTROLS,
  pickValues,
  preferredProfiles,
} from '#shared/models/midjourney/image-controls.ts'
import { RESOLUTIONS } from '#shared/models/midjourney/image-output.ts'
import { normalizeGenerationInputHints } from '#shared/models/inputs/input-hints.ts'
import type { EnumDescriptor, NumberDescriptor, ParameterDescriptor } from '#shared/models/inputs/input-profile.ts'
import type { AssistantImageControls } from './types.ts'

// The Midjourney parameters that the assistant may choose for a spec.

const RAW: EnumDescriptor = Object.freeze({ type: 'enum', values: Object.freeze([false, true]), default: true })
const RULES: Readonly<Record<ControlField, NumberDescriptor | EnumDescriptor>> = { ...NUMBER_CONTROLS, raw: RAW }

const fail: Fail = () => {
  throw codedError('ASSISTANT_IMAGE_CONTROLS_INVALID')
}

/**
 * Demands exactly the keys of the fixed rule, then compares members as JSON text, because an
 * enum's `values` is an array. Its order counts: [true, false] is not [false, true].
 */
function isRuleOf(field: ControlField, value: unknown): boolean {
  const expected = RULES[field]
  const rule = exactRecord(value, Object.keys(expected), fail)
  return Object.entries(expected).every(([key, member]) => JSON.stringify(rule[key]) === JSON.stringify(member))
}

export function clean(value: unknown): AssistantImageControls {
  // The protocol is read first, since it decides whether `resolution` must be present or must be
  // absent in the exact reading below.
  const protocol = oneOf(plainRecord(value, fail).protocol, IMAGE_PROTOCOLS, fail)
  const hasResolution = namesResolution(protocol)
  const envelope = exactRecord(value, ['protocol', 'parameters', ...(hasResolution ? ['resolution'] : [])], fail)
  const parameters = plainRecord(envelope['parameters'], fail)
  const offered = fieldsFor(protocol)
  // Checks both directions: no parameter beyond those of the protocol, and none missing except
  // imageWeight.
  if (!Object.keys(parameters).every((key) => isOneOf(key, offered) && isRuleOf(key, parameters[key]))) fail()
  if (!offered.every((field) => field === 'imageWeight' || field in parameters)) fail()
  // Parameters follow the order of `fieldsFor`, not that of the input, so equal envelopes
  // serialise alike.
  return Object.freeze({
    protocol,
    ...(hasResolution && { resolution: oneOf(envelope['resolution'], RESOLUTIONS, fail) }),
    parameters: Object.freeze(
      Object.fromEntries(offered.filter((field) => field in parameters).map((field) => [field, RULES[field]])),
    ),
  })
}

/** A run takes one whole profile for its references; here all profiles of the spec and line speak together. */
export function fromHints(hints: unknown, specId: string, lineId?: string | null): AssistantImageControls | undefined {
  const profiles = (normalizeGenerationInputHints(hints)?.profiles ?? []).filter(
    (profile) => profile.specId === specId && profile.lineId === (lineId || null) && hasImageControls(profile),
  )
  // Protocol and resolution come from the preferred profile alone, while the parameters are
  // gathered from all that matched.
  const newest = preferredProfiles(profiles)[0]?.imageControls
  if (!newest) return undefined
  const parameters: Partial<Record<ControlField, ParameterDescriptor>> = {}
  for (const { parameterSchema } of profiles) {
    for (const field of FIELDS) {
      const rule = parameterSchema[field]
      if (!rule) continue
      // Profiles may repeat a control, but only with the same rule; there is no way to choose
      // between two.
      if (parameters[field] && JSON.stringify(parameters[field]) !== JSON.stringify(rule)) fail()
      parameters[field] = rule
    }
  }
  // A gathered control that the preferred protocol does not offer makes this throw; it is not
  // quietly dropped.
  return clean({ ...newest, parameters })
}

function fits(value: number | boolean, rule: ParameterDescriptor | undefined): boolean {
  if (rule?.type === 'enum') return rule.values.includes(value)
  if (rule?.type !== 'number' || typeof value !== 'number') return false
  // Both bounds are included. With a precision of 2, 1.25 survives the rounding and fits, while
  // 1.234 becomes 1.23 and is refused.
  return value >= rule.min && value <= rule.max && Number(value.toFixed(rule.precision)) === value
}

/** The control values of a configuration, each checked against the rule of its control. */
export function values(controls: unknown, configuration: object): ControlValues {
  const chosen = pickValues(configuration)
  const entries = Object.entries(chosen) as [ControlField, number | boolean][]
  // Without a chosen control the envelope is not read at all, so a spec without controls may pass
  // undefined.
  if (entries.length === 0) return chosen
  const { parameters } = clean(controls)
  return entries.every(([field, value]) => fits(value, parameters[field])) ? chosen : fail()
}
