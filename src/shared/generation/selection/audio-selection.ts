/*
 * Matches an audio choice saved on a node against the present catalogue and yields both what the
 * pickers show and what to store next. chooseRoute settles the model and route first; spec,
 * capability, controls and fitted values follow in that order, because each step needs the result
 * of an earlier one. valuesOfPurpose then cuts the stored values down to those the capability
 * takes. When a managed catalogue no longer offers the model or the spec, the stored choice is
 * handed back untouched together with a message.
 */
import {
  hasExplicitDefaults,
  resolveModelRouteSelection,
  type ModelRouteSelection,
  type RouteIntent,
} from '#shared/models/cloud/model-route-selection.ts'
import type { AudioControlOption, AudioControls, CloudModelSpec } from '#shared/models/cloud/model-specs.ts'
import { trimmedText, withoutAbsent } from '#shared/kit/values.ts'
import {
  classifyAudioCapability,
  fitAudioControlValues,
  isSpeechLike,
  normalizeTranscriptionLanguage,
  pickAudioOption,
  resolveAudioControls,
  type AudioCapability,
  type AudioControlValues,
} from '../capabilities/audio-rules.ts'
import type { PageCatalogModel } from '../catalog/page-catalog.ts'
import { defaultSpecOf, findSelectedSpec, namedSpecs, type RoutedCatalogModel } from '../catalog/routed-model.ts'
import {
  chooseRoute,
  isVisibilityManaged,
  modelPickerOption,
  offers,
  specOption,
  visibleModels,
  type ModelPickerOption,
  type SelectionOption,
  type StoredModelChoice,
} from './options.ts'

export interface AudioSelection extends StoredModelChoice, AudioControlValues {
  readonly audioLanguage?: string
  readonly voiceDescription?: string
}

export interface AudioResolution {
  /** Empty while the stored choice can be honoured. */
  readonly selectionUnavailableMessage: string
  readonly capabilityKind: AudioCapability
  /** The model's purposes: one for each spec. */
  readonly capabilityOptions: readonly SelectionOption[]
  /**
   * The catalogue entry as listed; `model` is the same entry viewed through the chosen route.
   */
  readonly catalogModel?: PageCatalogModel
  readonly controls: AudioControls
  readonly lineOptions: readonly SelectionOption[]
  readonly model?: RoutedCatalogModel
  readonly modelOptions: readonly ModelPickerOption[]
  readonly route: ModelRouteSelection
  readonly selectedFormat?: AudioControlOption
  readonly selectedLineId?: string
  readonly selectedPitch?: number
  readonly selectedSpeed?: number
  readonly selectedVolume?: number
  /**
   * Null, with selectedSpecId empty, when there is no model, the route is unavailable or the
   * stored spec is gone.
   */
  readonly selectedSpec: CloudModelSpec | null
  readonly selectedSpecId: string
  readonly selectedVoice?: AudioControlOption
  /** The choice to store. */
  readonly selection: AudioSelection
}

function audioModelOption(model: PageCatalogModel): ModelPickerOption {
  // Resolving without a stored choice tries out the model's own defaults. A model that declares
  // defaults which do not resolve is disabled; one without explicit defaults stays selectable.
  const lacksDefault = hasExplicitDefaults(model) && !resolveModelRouteSelection(model).available
  return { ...modelPickerOption(model), ...(lacksDefault && { disabled: true, meta: '默认用途暂不可用' }) }
}

/**
 * Values the capability does not take are left out of the choice to store: a transcribe spec keeps
 * audioLanguage and loses a stored voice or speed. A capability that matches no branch keeps
 * nothing.
 */
function valuesOfPurpose(capability: AudioCapability, fitted: AudioControlValues, stored: AudioSelection) {
  if (isSpeechLike(capability)) return fitted
  if (capability === 'transcribe') return { audioLanguage: normalizeTranscriptionLanguage(stored.audioLanguage) }
  return capability === 'voice-design' ? { voiceDescription: trimmedText(stored.voiceDescription) || undefined } : {}
}

export function resolveAudioNodeSelection(
  models: readonly PageCatalogModel[],
  stored: AudioSelection,
  mode: RouteIntent = 'new',
): AudioResolution {
  const chosen = chooseRoute(models, stored, mode)
  const model = chosen?.model
  const route = chosen?.route ?? resolveModelRouteSelection(undefined)
  const isManaged = isVisibilityManaged(models)
  const capabilityOptions = model ? namedSpecs(model).map(specOption) : []
  const storedSpecId = trimmedText(stored.specId)
  // Without visibility flags a missing spec is not reported; the default spec simply takes its
  // place.
  const isPurposeGone = isManaged && storedSpecId !== '' && !offers(capabilityOptions, storedSpecId)
  // The stored spec is not read here: it acts through the route, which chooseRoute resolved from
  // the stored choice and which shaped this view of the model.
  const selectedSpecId = model && route.available && !isPurposeGone ? (defaultSpecOf(model)?.id ?? '') : ''
  const selectedSpec = selectedSpecId ? findSelectedSpec(model, selectedSpecId) : null
  const capabilityKind = classifyAudioCapability(selectedSpec)
  const controls = resolveAudioControls(model, selectedSpec, { fallback: false })
  const fitted = fitAudioControlValues(controls, stored)
  // Becomes the result's selection unless the spec is gone or a managed catalogue yields no model.
  // An unmanaged catalogue that yields no model therefore stores an empty modelId.
  const selection = withoutAbsent({
    ...valuesOfPurpose(capabilityKind, fitted, stored),
    lineId: route.lineId,
    modelId: model?.id ?? '',
    specId: selectedSpecId,
  })
  const isModelGone = !model && stored.modelId.trim() !== ''
  return Object.freeze(
    withoutAbsent({
      selectionUnavailableMessage:
        (isModelGone && '原音频模型暂不可用，请重新选择。') ||
        (isPurposeGone && '原音频规格暂不可用，请重新选择。') ||
        '',
      capabilityKind,
      capabilityOptions,
      catalogModel: chosen?.catalogModel,
      controls,
      lineOptions: chosen?.lineOptions ?? [],
      model,
      modelOptions: visibleModels(models).map(audioModelOption),
      route,
      selectedFormat: pickAudioOption(controls.formatOptions, stored.audioFormat),
      selectedLineId: route.lineId,
      selectedPitch: fitted.audioPitch,
      selectedSpeed: fitted.audioSpeed,
      selectedVolume: fitted.audioVolume,
      selectedSpec,
      selectedSpecId,
      selectedVoice: pickAudioOption(controls.voiceOptions, stored.audioVoice),
      selection: isPurposeGone || (isManaged && !model) ? stored : selection,
    }),
  )
}
