/*
 * Fits a stored video choice to a model and reports the options to show, the choice as that model
 * can run it, and the messages that block it. The stored choice is migrated first, then a model
 * and route are chosen, and only then are quality group, capability modes, sound, running spec,
 * duration and aspect ratio settled. That order matters: the sound decides which spec runs, and
 * that spec decides the durations and ratios on offer. Applying a capability option goes through
 * the same resolution twice, before and after the change.
 */
import { ADAPTIVE_ASPECT_RATIO, VIDEO_REFERENCE_MODES } from '#shared/canvas/constants.ts'
import { durationOptions, modelHasFeature, specSupportsAudio } from '#shared/canvas/nodes/model-options.ts'
import type { VideoReferenceMode } from '#shared/canvas/types.ts'
import type { CloudModelSpec } from '#shared/models/cloud/model-specs.ts'
import { withoutAbsent } from '#shared/kit/values.ts'
import { listVideoInputModeOptions, type VideoModeOption } from '../capabilities/video-modes.ts'
import {
  checkAudioOutputConflict,
  checkVideoReferenceAdmission,
  mediaKindsOf,
  supportedVideoInputMode,
  type LinkedReference,
  type OptionalModel,
  type VideoInputMode,
} from '../capabilities/video-references.ts'
import {
  findFixedVideoAudioSetting,
  findQualityGroup,
  listVideoQualityGroups,
  selectVideoSpecForAudio,
  type VideoQualityGroup,
} from '../capabilities/video-sound.ts'
import type { PageCatalogModel } from '../catalog/page-catalog.ts'
import { specWithId, type RoutedCatalogModel } from '../catalog/routed-model.ts'
import { aspectRatioLabel, specAudioMode } from '../catalog/spec-texts.ts'
import { WITHOUT_MODEL, type PictureResolution } from './image-selection.ts'
import { migrateLegacyLineVideoSelection } from './legacy-video-lines.ts'
import {
  chooseRoute,
  isVisibilityManaged,
  modelPickerOption,
  pickOptionValue,
  specOption,
  visibleModels,
  type ChosenRoute,
  type SelectionOption,
  type StoredModelChoice,
} from './options.ts'
import { checkVideoAspectOptions, videoAspectRatios } from './video-aspect.ts'

export interface VideoSelection extends StoredModelChoice {
  /**
   * A fitted choice holds the default spec of its quality group here, even when another spec of
   * the group runs for the sound.
   */
  readonly specId: string
  readonly aspectRatio: string
  readonly durationId: string
  readonly generateAudio: boolean
  /**
   * A fitted choice has at most one of the two modes, since a supported input mode drops the
   * reference mode.
   */
  readonly inputMode?: string
  readonly referenceMode?: VideoReferenceMode
}

export interface VideoResolution extends PictureResolution<VideoSelection> {
  readonly audioOutputBlockedMessage: string
  /**
   * Also true when the model fixes its sound on; canUseAudioOutput is false then, as there is
   * nothing to switch.
   */
  readonly canGenerateAudio: boolean
  /** The user may switch the sound on and off. */
  readonly canUseAudioOutput: boolean
  readonly capabilityOptions: readonly VideoModeOption[]
  readonly durationOptions: readonly SelectionOption[]
  readonly referenceCapabilityBlockedMessage: string
  /** The spec that runs, which may differ from the stored one by its sound. */
  readonly runtimeSpecId: string
}

export interface VideoResolutionOptions {
  /** Keeps the stored choice as it is and reports nothing runnable. */
  readonly preserveExecution?: boolean
  readonly referenceItems?: readonly LinkedReference[]
}

export interface VideoCapabilityModes {
  readonly options: readonly VideoModeOption[]
  readonly inputMode?: VideoInputMode
  readonly referenceMode?: VideoReferenceMode
}

/**
 * Shared by the results that have no model. The freeze is shallow, so the empty lists in it must
 * not be changed in place.
 */
const WITHOUT_VIDEO_MODEL = Object.freeze({
  ...WITHOUT_MODEL,
  aspectOptions: [],
  audioOutputBlockedMessage: '',
  canGenerateAudio: false,
  canUseAudioOutput: false,
  capabilityOptions: [],
  durationOptions: [],
  referenceCapabilityBlockedMessage: '',
  runtimeSpecId: '',
})

export function resolveVideoCapabilityModes(
  model: OptionalModel,
  { lineId, specId, ...stored }: Pick<VideoSelection, 'lineId' | 'specId' | 'inputMode' | 'referenceMode'>,
  referenceItems: readonly LinkedReference[],
): VideoCapabilityModes {
  function modesWith(inputMode: VideoInputMode | undefined): VideoCapabilityModes {
    // An input mode rules out a reference mode. Without one, the stored reference mode counts only
    // if it is still a known value.
    const referenceMode = inputMode ? undefined : VIDEO_REFERENCE_MODES.find((mode) => mode === stored.referenceMode)
    const options = listVideoInputModeOptions({
      model,
      referenceItems,
      referenceSelection: { lineId, specId, inputMode },
      selectedInputMode: inputMode,
      selectedReferenceMode: referenceMode,
    })
    return { options, inputMode, referenceMode }
  }
  const modes = modesWith(supportedVideoInputMode(model, stored.inputMode))
  // A supported input mode can still be disabled by the linked references. The modes are then
  // worked out again without it, which also lets the stored reference mode count once more.
  const isDisabled = modes.options.some(({ value, disabledReason }) => value === modes.inputMode && disabledReason)
  return isDisabled ? modesWith(undefined) : modes
}

function resolveSound(
  model: RoutedCatalogModel,
  group: VideoQualityGroup | undefined,
  wanted: boolean,
  references: readonly LinkedReference[],
) {
  // Three answers: true or false is a sound that the user cannot change, undefined leaves it open.
  const fixed = findFixedVideoAudioSetting(
    model.generationInputHints,
    group?.defaultSpec.id ?? '',
    model.activeLine?.id,
  )
  const makesSound = (spec: CloudModelSpec) => specSupportsAudio(spec) || specAudioMode(spec) === 'audio'
  // A fixed false wins even over specs that could make sound. Without a fixed setting, one such
  // spec in the group is enough.
  const canGenerateAudio = group !== undefined && (fixed ?? group.specs.some(makesSound))
  const canUseAudioOutput = fixed === undefined && canGenerateAudio && modelHasFeature(model, 'audio_output')
  const audioOutputBlockedMessage = checkAudioOutputConflict(model, references)
  // A fixed setting ignores both the wish and a conflict with the references. With an open
  // setting, wanted sound and a conflict message, the result is false.
  const generateAudio = fixed ?? (canUseAudioOutput && !audioOutputBlockedMessage && wanted)
  return { fixed, generateAudio, offer: { canGenerateAudio, canUseAudioOutput, audioOutputBlockedMessage } }
}

function listAspectOptions(
  model: RoutedCatalogModel,
  spec: CloudModelSpec | undefined,
  references: readonly LinkedReference[],
) {
  // The first-and-last-frame mode needs no test of its own: it stays only while an image is linked.
  const mayAdapt = model.generationInputHints !== undefined || mediaKindsOf(references).includes('image')
  return videoAspectRatios(model, spec)
    .filter((ratio) => mayAdapt || ratio !== ADAPTIVE_ASPECT_RATIO)
    .map((value) => ({ value, label: aspectRatioLabel(value) }))
}

/**
 * The value stays the id and only the label is parsed: '5' becomes 5秒.
 */
const listDurationOptions = (spec: CloudModelSpec | undefined) =>
  durationOptions(spec).map((value) => ({ value, label: `${Number.parseFloat(value)}秒` }))

/** The choice as the chosen model can run it, whatever may block it. */
function resolveOnRoute(
  { model, route, isStoredModel, lineOptions }: ChosenRoute,
  stored: VideoSelection,
  references: readonly LinkedReference[],
) {
  const { lineId } = route
  const groups = listVideoQualityGroups(model)
  // A stored spec id belongs to the stored model, so after a switch to another model the route's
  // spec is used instead.
  const wantedSpecId = isStoredModel ? stored.specId : route.specId
  // Falls back from the wanted spec to the route's, then to the first group. Only a model without
  // groups leaves this undefined, and specId is empty then.
  const group = findQualityGroup(groups, wantedSpecId) ?? findQualityGroup(groups, route.specId) ?? groups[0]
  const specId = group?.defaultSpec.id ?? ''
  // The line and spec just settled replace the stored ones, so that the modes are judged for what
  // the model will really use.
  const { options: capabilityOptions, ...modes } = resolveVideoCapabilityModes(
    model,
    { ...stored, lineId, specId },
    references,
  )
  const { fixed, generateAudio, offer } = resolveSound(model, group, stored.generateAudio, references)
  // Judged with the sound that the user asked for, unless it is fixed, and not with generateAudio,
  // which a conflict has already turned off. Without the model when it only stands in for the
  // stored one.
  const admission = checkVideoReferenceAdmission({
    model: isStoredModel ? model : undefined,
    referenceItems: references,
    selection: { ...stored, generateAudio: fixed ?? stored.generateAudio, lineId, specId },
  })
  // Must follow resolveSound: the durations, ratios and aspect check below all read the spec
  // chosen here.
  const runtimeSpecId = selectVideoSpecForAudio(model, specId, generateAudio)
  const spec = specWithId(model.specs, runtimeSpecId)
  const durations = listDurationOptions(spec)
  const durationId = pickOptionValue(durations, stored.durationId)
  const ratios = listAspectOptions(model, spec, references)
  // With input hints, a stored ratio is kept even if it is not among the listed ones; an empty one
  // still falls back to the list.
  const aspectRatio = (model.generationInputHints && stored.aspectRatio) || pickOptionValue(ratios, stored.aspectRatio)
  const aspect = checkVideoAspectOptions({
    model,
    specId: runtimeSpecId,
    lineId,
    inputMode: modes.inputMode,
    durationSeconds: Number.parseFloat(durationId),
    generateAudio,
    references,
    options: ratios,
    aspectRatio,
  })
  // A refused reference is reported before an aspect problem. The selection keeps the group's
  // specId, while the spec that runs is handed out beside it as runtimeSpecId.
  return {
    ...offer,
    aspectOptions: aspect.options,
    capabilityOptions,
    durationOptions: durations,
    lineOptions,
    referenceCapabilityBlockedMessage: admission.status === 'rejected' ? admission.message : aspect.blockedMessage,
    routeAvailable: route.available,
    routingMode: route.routingMode,
    runtimeSpecId,
    selectedModel: model,
    selection: withoutAbsent({ aspectRatio, durationId, generateAudio, ...modes, lineId, modelId: model.id, specId }),
    specOptions: groups.map(({ defaultSpec, label }) => ({ ...specOption(defaultSpec), label })),
  }
}

export function resolveVideoNodeSelection(
  models: readonly PageCatalogModel[],
  stored: VideoSelection,
  { preserveExecution = false, referenceItems = [] }: VideoResolutionOptions = {},
): VideoResolution {
  const migration = migrateLegacyLineVideoSelection(models, stored)
  // A blocked migration goes on with the stored choice, so the options can still be listed beside
  // its message.
  const current = migration.status === 'ready' ? migration.selection : stored
  const blocked = migration.status === 'blocked' ? migration.message : ''
  const modelOptions = visibleModels(models).map(modelPickerOption)
  const chosen = chooseRoute(models, current)
  if (!chosen) {
    // Without a stored model id there is nothing to miss, so the message stays empty.
    const selectionUnavailableMessage = blocked || (current.modelId && '原视频模型暂不可用，请重新选择。')
    return Object.freeze({ ...WITHOUT_VIDEO_MODEL, modelOptions, selection: current, selectionUnavailableMessage })
  }
  const resolved = resolveOnRoute(chosen, current, referenceItems)
  // Asked only where visibility is managed, and never for an empty spec id. resolveOnRoute has
  // silently moved to another group by now, which is why the stored id is looked up again.
  const isSpecGone =
    isVisibilityManaged(models) &&
    current.specId !== '' &&
    !findQualityGroup(listVideoQualityGroups(chosen.model), current.specId)
  // False when the fitted choice may replace the stored one. A missing spec keeps the migrated
  // choice, so the user's pick is not swapped unseen; the other two cases keep the choice as it
  // was before migration.
  const keptSelection = preserveExecution || blocked ? stored : isSpecGone && current
  // Any kept selection makes hasRunnableSpec false, because the resolved options no longer
  // describe it. With preserveExecution, a migration message appears only as
  // selectionUnavailableMessage.
  return Object.freeze({
    ...resolved,
    modelOptions,
    hasRunnableSpec: !keptSelection && resolved.routeAvailable && resolved.specOptions.length > 0,
    referenceCapabilityBlockedMessage: (!preserveExecution && blocked) || resolved.referenceCapabilityBlockedMessage,
    selectionUnavailableMessage: blocked || (isSpecGone ? '原视频规格暂不可用，请重新选择。' : ''),
    selection: keptSelection || resolved.selection,
  })
}

export function applyVideoCapabilityOption(
  models: readonly PageCatalogModel[],
  stored: VideoSelection,
  optionValue: string,
  options: VideoResolutionOptions = {},
): VideoSelection {
  const { selection, capabilityOptions } = resolveVideoNodeSelection(models, stored, options)
  const option = capabilityOptions.find(({ value }) => value === optionValue)
  // An unknown or disabled option changes nothing, but the caller still gets the resolved
  // selection and not the stored one.
  if (!option || option.disabledReason) return selection
  // Both modes are overwritten, so an option that has only one of them clears the other.
  const changed = withoutAbsent({ ...selection, inputMode: option.inputMode, referenceMode: option.referenceMode })
  return resolveVideoNodeSelection(models, changed, options).selection
}
