/*
 * Rebuilds a catalogue entry of unknown shape field by field, so that surplus fields fall away and
 * one bad field refuses the whole entry. There are two ways in. An entry of a live answer takes
 * the negotiated one, which sets the entry's own protocol stamps aside, compares the answer's
 * envelope with what was requested, writes fresh stamps and then calls the plain one. The plain
 * one goes by the stamps it finds in the entry. Both therefore end in the same check that each
 * input profile has a route in the finished model.
 */
import {
  canConsumeInputConstraints,
  hasInputConstraints,
  PROFILE_PROTOCOL,
} from '#shared/models/inputs/input-constraints.ts'
import type { ImageProtocol } from '#shared/models/inputs/input-profile.ts'
import {
  canConsumeImageControls,
  hasImageControls,
  supportsProtocol,
} from '#shared/models/midjourney/image-controls.ts'
import {
  cleanCapability,
  type GenerationRunCapability,
  type RunInputProfile,
} from '#shared/models/protocols/run-v2/capability.ts'
import { clone, fail, id, oneOf } from '#shared/models/protocols/run-v2/core.ts'
import { list, type ListBounds, text } from '#shared/kit/records.ts'
import { asList, asRecord, isRecord, type UnknownRecord } from '#shared/kit/values.ts'

// A run keeps the catalogue model that it was planned against: its routes and its checked capability, nothing else.

const MAX_ENTRIES = 64

export interface FrozenSpec {
  readonly id: string
  readonly label: string
}

export interface FrozenLine {
  readonly id: string
  readonly name: string
  readonly specs: readonly FrozenSpec[]
}

export interface FrozenCatalogModel {
  readonly id: string
  readonly title: string
  readonly capability: 'image' | 'audio' | 'video'
  readonly routingMode: 'auto' | 'user_select'
  readonly runtime: { readonly appId: string; readonly modelId: string; readonly defaultSpecId: string | null }
  readonly specs: readonly FrozenSpec[]
  readonly lineOptions: readonly FrozenLine[]
  readonly generationRun: GenerationRunCapability
  readonly generationProfileProtocol?: typeof PROFILE_PROTOCOL
  readonly generationImageProtocol?: ImageProtocol
}

/**
 * The shared refusal for structural faults. Failed negotiations and missing capabilities have
 * codes of their own.
 */
const broken = () => fail('CATALOG')
const label = (value: unknown) => text(value, { maxLength: 160, noControls: true }, broken)

/**
 * Duplicate ids refuse the whole list: two lines with one id make a set of size 1 against 2 items.
 * belongsTo looks a line up by id and would never reach the second. The fixed maximum comes after
 * the caller's bounds and so overrides them.
 */
function entries<Entry extends { readonly id: string }>(
  value: unknown,
  bounds: ListBounds,
  read: (entry: UnknownRecord) => Entry,
) {
  const items = list(value, { ...bounds, max: MAX_ENTRIES }, (entry) => read(asRecord(entry)), broken)
  return new Set(items.map((item) => item.id)).size === items.length ? items : broken()
}

const readSpecs = (value: unknown) => entries(value, {}, (spec) => ({ id: id(spec.id), label: label(spec.label) }))
const readLine = (line: UnknownRecord) => ({ id: id(line.id), name: label(line.name), specs: readSpecs(line.specs) })

/** The protocols that the profiles need, once the entry is found to name them. */
function acknowledgedProtocols(entry: UnknownRecord, profiles: readonly RunInputProfile[]) {
  // A stamp is demanded only when some profile uses the feature. One that no profile needs is left
  // out of the result instead of being carried along.
  const usesConstraints = profiles.some(hasInputConstraints)
  const controlled = profiles.filter(hasImageControls)
  const isSupported = ({ imageControls }: RunInputProfile) =>
    supportsProtocol(entry.generationImageProtocol, imageControls?.protocol)
  if (usesConstraints && entry.generationProfileProtocol !== PROFILE_PROTOCOL) fail('PROFILE_NEGOTIATION')
  if (!controlled.every(isSupported)) fail('IMAGE_NEGOTIATION')
  return {
    ...(usesConstraints && ({ generationProfileProtocol: PROFILE_PROTOCOL } as const)),
    ...(controlled.length > 0 && { generationImageProtocol: entry.generationImageProtocol as ImageProtocol }),
  }
}

/**
 * An auto model offers its own specs, a user_select model those of the line that the profile
 * selects. An unknown line yields no specs and so false. The dot belongs to the operation test: an
 * image model takes operations that begin with "image." and no others.
 */
function belongsTo(model: FrozenCatalogModel, { modelId, operation, selection, specId }: RunInputProfile): boolean {
  const route = selection.mode === 'auto' ? model : model.lineOptions.find((line) => line.id === selection.lineId)
  return (
    modelId === model.id &&
    operation.startsWith(`${model.capability}.`) &&
    selection.mode === model.routingMode &&
    (route?.specs ?? []).some((spec) => spec.id === specId)
  )
}

export function freezeGenerationCatalogModel(value: unknown): FrozenCatalogModel {
  const entry = asRecord(clone(value))
  const generationRun = cleanCapability(entry.generationRun)
  const profiles = generationRun.inputProfiles
  // The test goes by the presence of the key, whatever its value.
  if (profiles.some((profile) => 'imageActions' in profile)) fail('ACTION_DISCOVERY_REQUIRED')
  const protocols = acknowledgedProtocols(entry, profiles)
  const modelId = id(entry.id)
  const capability = oneOf(entry.capability, ['image', 'audio', 'video'])
  const routingMode = oneOf(entry.routingMode, ['auto', 'user_select'])
  const { appId, modelId: runtimeModelId, defaultSpecId = null } = asRecord(entry.runtime)
  const runtime = {
    appId: id(appId),
    modelId: id(runtimeModelId),
    defaultSpecId: defaultSpecId === null ? null : id(defaultSpecId),
  }
  // The entry names its model twice. Both names must agree, because belongsTo compares the
  // profiles with only one of them.
  if (runtime.modelId !== modelId) broken()
  // An auto model's lines are dropped unread, while a user_select model needs at least one.
  const lineOptions = routingMode === 'auto' ? [] : entries(entry.lineOptions, { min: 1 }, readLine)
  const specs = readSpecs(entry.specs ?? [])
  const model = {
    id: modelId,
    title: label(entry.title),
    capability,
    routingMode,
    runtime,
    specs,
    lineOptions,
    generationRun,
    ...protocols,
  }
  // This has to come last, since it needs the finished model. One profile without a route refuses
  // the entry; it is not filtered out.
  return profiles.every((profile) => belongsTo(model, profile)) ? clone(model) : broken()
}

/** For an entry of a live answer. Only the answer's envelope says what was acknowledged, never a stamp in the entry. */
export function freezeNegotiatedGenerationCatalogModel(
  value: unknown,
  envelope: unknown,
  requestedProtocol?: string,
  requestedImageProtocol?: string,
): FrozenCatalogModel {
  const { generationProfileProtocol: _profileStamp, generationImageProtocol: _imageStamp, ...entry } = asRecord(value)
  // Keeps this code for entries that are records but carry no capability.
  if (isRecord(value) && !entry.generationRun) fail('CAPABILITY_UNAVAILABLE')
  const { protocol: generationProtocol, inputProfiles } = asRecord(entry.generationRun)
  // The profiles are still raw here. They are cleaned only in the final call, after the
  // negotiation has been decided.
  const profiles = asList(inputProfiles).map(asRecord)
  const acknowledged = asRecord(envelope)

  const usesConstraints = profiles.some(hasInputConstraints)
  const constraints = {
    generationProtocol,
    requestedProtocol,
    acknowledgedProtocol: acknowledged.generationProfileProtocol,
  }
  // This is asked even when no profile uses constraints, whereas the image check below concerns
  // only profiles with image controls.
  if (!canConsumeInputConstraints({ ...constraints, hasNewFields: usesConstraints })) fail('PROFILE_NEGOTIATION')

  const controlled = profiles.filter(hasImageControls)
  const controls = {
    generationProtocol,
    requestedProtocol: requestedImageProtocol,
    acknowledgedProtocol: acknowledged.generationImageProtocol,
  }
  // Each profile is judged with its own protocol, and a single refusal fails the entry.
  const isNegotiated = ({ imageControls }: UnknownRecord) =>
    canConsumeImageControls({ ...controls, hasNewFields: true, profileProtocol: asRecord(imageControls).protocol })
  if (!controlled.every(isNegotiated)) fail('IMAGE_NEGOTIATION')

  // The image stamp is the protocol that was requested. The plain freeze compares it with each
  // controlled profile once more.
  return freezeGenerationCatalogModel({
    ...entry,
    ...(usesConstraints && { generationProfileProtocol: PROFILE_PROTOCOL }),
    ...(controlled.length > 0 && { generationImageProtocol: requestedImageProtocol }),
  })
}
