/*
 * Checks an unknown value as the record of a source result and returns it typed once every check
 * has passed. The action protocol is settled first, because it decides which keys, image
 * protocols, resolution values and output places are accepted. The image protocol and the
 * reference count read from the snapshot then decide which parameters belong to it. Nothing is
 * repaired or filled in: what does not fit ends in a coded failure.
 */
import type { ImageProtocol } from '#shared/models/inputs/input-profile.ts'
import { numberFits } from '#shared/models/inputs/parameter-values.ts'
import { type MjSourceSnapshot, MODEL_VERSION, snapshotProtocolOf } from '#shared/models/midjourney/action-discovery.ts'
import {
  ACTION_PROTOCOL_TERMS,
  ACTION_PROTOCOLS,
  type ActionProtocol,
  isCandidateOnlyActionProtocol,
  PROTOCOL_V1,
  PROTOCOL_V4,
} from '#shared/models/midjourney/image-actions.ts'
import {
  controlsOfRun,
  IMAGE_PROTOCOL_V1,
  namesResolution,
  NUMBER_CONTROLS,
  ratiosFor,
} from '#shared/models/midjourney/image-controls.ts'
import { RESOLUTIONS } from '#shared/models/midjourney/image-output.ts'
import { clone, exact, fail, id, integer, sha, utc } from '#shared/models/protocols/run-v2/core.ts'
import { boolean, list, literal, oneOf, text } from '#shared/kit/records.ts'

const MAX_PROMPT_BYTES = 32_768
const KEYS = [
  'protocol',
  'taskId',
  'resultDigest',
  'modelId',
  'specId',
  'modelVersion',
  'imageProtocol',
  'prompt',
  'parameters',
  'referenceCount',
  'resultExpiresAt',
  'outputs',
] as const

/**
 * Outputs are matched by position against these places: the grid first where the protocol has one,
 * then candidates 0 to 3.
 */
const GRID = { role: 'grid', index: 0 }
const CANDIDATES = [0, 1, 2, 3].map((index) => ({ role: 'candidate', index }))

const badSource = () => fail('ACTION_SOURCE')

export const actionProtocol = (value: unknown): ActionProtocol =>
  oneOf(value, ACTION_PROTOCOLS, () => fail('ACTION_PROTOCOL'))

function checkParameters(value: unknown, imageProtocol: ImageProtocol, referenceCount: number): void {
  // A count of 0 asks for the controls of a run without references, 1 to 4 for those with them.
  // The same list gives the accepted keys and drives the loop below, so no accepted control goes
  // unchecked.
  const controls = controlsOfRun(imageProtocol, referenceCount > 0)
  const parameters = exact(value, ['aspectRatio', 'imageCount', ...controls])
  oneOf(parameters.aspectRatio, ratiosFor(imageProtocol), () => fail())
  literal(parameters.imageCount, 1, badSource)
  for (const control of controls) {
    if (control === 'raw') boolean(parameters.raw, badSource)
    else if (control !== 'imageWeight')
      integer(parameters[control], NUMBER_CONTROLS[control].min, NUMBER_CONTROLS[control].max)
    else if (!numberFits(parameters.imageWeight, NUMBER_CONTROLS.imageWeight)) badSource()
  }
}

function checkOutputs(value: unknown, protocol: ActionProtocol): void {
  // With the grid there are five places and candidate 0 sits at position 1; without it there are
  // four and candidate 0 sits at position 0.
  const places = isCandidateOnlyActionProtocol(protocol) ? CANDIDATES : [GRID, ...CANDIDATES]
  function assetIdOf(entry: unknown, position: number): string {
    const output = exact(entry, ['role', 'index', 'assetId', 'sha256'])
    const assetId = id(output.assetId)
    sha(output.sha256)
    const { role, index } = places[position]!
    return output.role === role && output.index === index ? assetId : badSource()
  }
  // Equal bounds refuse a missing or an extra output. The reader answers the bare asset id, so it
  // is ids that have to be distinct.
  list(value, { min: places.length, max: places.length, distinct: true }, assetIdOf, badSource)
}

export function cleanSourceSnapshot(value: unknown, under: ActionProtocol = PROTOCOL_V1): MjSourceSnapshot {
  const protocol = actionProtocol(under)
  const isModern = protocol !== PROTOCOL_V1
  const isNative = protocol === PROTOCOL_V4
  // The key list grows with the protocol: PROTOCOL_V1 has the base keys, every other adds
  // resolution, and PROTOCOL_V4 adds actionExpiresAt on top of that.
  const snapshot = exact(clone(value), [
    ...KEYS,
    ...(isModern ? (['resolution'] as const) : []),
    ...(isNative ? (['actionExpiresAt'] as const) : []),
  ])
  if (snapshot.protocol !== snapshotProtocolOf(protocol) || snapshot.modelVersion !== MODEL_VERSION) badSource()
  const imageProtocol = oneOf(snapshot.imageProtocol, ACTION_PROTOCOL_TERMS[protocol].sourceProtocols, badSource)
  // An image protocol that names no resolution must still carry the field, with 1K as its one
  // value.
  if (isModern) oneOf(snapshot.resolution, namesResolution(imageProtocol) ? RESOLUTIONS : ['1K'], badSource)
  for (const identity of [snapshot.taskId, snapshot.modelId, snapshot.specId]) id(identity)
  sha(snapshot.resultDigest)
  // Expiry is read as a time but not compared with the clock here, so that question stays with the
  // caller.
  utc(snapshot.resultExpiresAt)
  const referenceCount = integer(snapshot.referenceCount, 0, 4)
  if (isNative) utc(snapshot.actionExpiresAt)
  const prompt = text(snapshot.prompt, { maxBytes: MAX_PROMPT_BYTES }, badSource)
  // Only IMAGE_PROTOCOL_V1 gets a prompt of mere white space past this line.
  if (imageProtocol !== IMAGE_PROTOCOL_V1 && prompt.trim() === '') badSource()
  checkParameters(snapshot.parameters, imageProtocol, referenceCount)
  checkOutputs(snapshot.outputs, protocol)
  return snapshot as MjSourceSnapshot
}
