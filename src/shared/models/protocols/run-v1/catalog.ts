/*
 * Reduces a catalogue model of unknown shape to the fields a plan keeps. The run capability is
 * validated first and then decides which media kind the model must declare. Runtime ids and specs
 * are read next, and the result is built from named fields, so unknown members drop out instead of
 * causing a refusal. Most breaches found here throw the `CATALOG` code, while ids and the
 * capability fail with the codes of their own rules.
 */
import { finiteNumber, list, optional, text } from '#shared/kit/records.ts'
import { asRecord, withoutAbsent } from '#shared/kit/values.ts'
import { cleanCapability, type MediaRunCapability } from './capability.ts'
import { clone, fail, id } from './core.ts'

const MAX_SPECS = 64

interface ControlRange {
  readonly min: number
  readonly max: number
  readonly step?: number
  readonly defaultValue?: number
}

interface MediaCatalogSpec {
  readonly id: string
  readonly label: string
  readonly audioControls?: { readonly pitchRange?: ControlRange; readonly volumeRange?: ControlRange }
}

/** A model in the normal form in which plans keep it. */
export interface MediaCatalogModel {
  readonly id: string
  readonly capability: MediaRunCapability['mediaKind']
  readonly title: string
  readonly routingMode: 'auto'
  readonly runtime: { readonly appId: string; readonly modelId: string; readonly defaultSpecId: string }
  readonly specs: readonly MediaCatalogSpec[]
  readonly generationRun: MediaRunCapability
}

const broken = () => fail('CATALOG')
const label = (value: unknown) => text(value, { maxLength: 160, noControls: true }, broken)

function readRange(value: unknown): ControlRange {
  const range = asRecord(value)
  const [min, max] = [finiteNumber(range.min, {}, broken), finiteNumber(range.max, {}, broken)]
  if (min >= max) broken()
  // Absent options leave no key behind. `Number.MIN_VALUE` is the smallest positive double, so a
  // step of 0 is refused, and a default must lie within the range.
  return withoutAbsent({
    min,
    max,
    step: optional(range.step, (step) => finiteNumber(step, { min: Number.MIN_VALUE }, broken)),
    defaultValue: optional(range.defaultValue, (usual) => finiteNumber(usual, { min, max }, broken)),
  })
}

function readSpec(value: unknown): MediaCatalogSpec {
  const source = asRecord(value)
  const spec = { id: id(source.id), label: label(source.label) }
  const controls = asRecord(source.audioControls)
  const pitchRange = optional(controls.pitchRange, readRange)
  const volumeRange = optional(controls.volumeRange, readRange)
  // `audioControls` appears only if a range was given. A spec with nothing but other controls
  // comes out as `id` and `label`, which keeps a second pass from changing it.
  return pitchRange || volumeRange ? { ...spec, audioControls: withoutAbsent({ pitchRange, volumeRange }) } : spec
}

export function freezeGenerationCatalogModel(value: unknown): MediaCatalogModel {
  const model = asRecord(clone(value))
  const generationRun = cleanCapability(model.generationRun)
  const capability = generationRun.mediaKind
  const modelId = id(model.id)
  if (model.capability !== capability || model.routingMode !== 'auto') broken()
  // Only the number of specs is checked here; `readSpec` reads them after the runtime has passed.
  const sourceSpecs = list(model.specs, { min: 1, max: MAX_SPECS }, (spec) => spec, broken)
  const source = asRecord(model.runtime)
  const runtime = { appId: id(source.appId), modelId: id(source.modelId), defaultSpecId: id(source.defaultSpecId) }
  if (runtime.modelId !== modelId) broken()
  const specs = sourceSpecs.map(readSpec)
  // The set drops repeated ids, so two specs with id `a` give size 1 against length 2 and are
  // refused.
  if (new Set(specs.map((spec) => spec.id)).size !== specs.length) broken()
  return clone<MediaCatalogModel>({
    id: modelId,
    capability,
    title: label(model.title),
    routingMode: 'auto',
    runtime,
    specs,
    generationRun,
  })
}
