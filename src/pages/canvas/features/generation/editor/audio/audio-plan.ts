/*
 * Turns an audio node's draft, the model catalog and its references into a run plan, and builds
 * the patches for a change of model or route. Each patch starts from a cleared set of settings and
 * adds back what the resolved operation uses, so a value from one operation does not leak into
 * another. The functions keep no state; the plan reports obstacles as sentences, with an empty
 * string meaning none.
 */
import type { AudioNodeData } from '#shared/canvas/types.ts'
import { resolveModelRouteSelection } from '#shared/models/cloud/model-route-selection.ts'
import {
  classifyAudioCapability,
  isSpeechLike,
  normalizeTranscriptionLanguage,
  type AudioCapability,
} from '#shared/generation/capabilities/audio-rules.ts'
import type { PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import { findSelectedSpec, viewModelThroughRoute } from '#shared/generation/catalog/routed-model.ts'
import {
  checkAudioFormatOptions,
  checkAudioTextLimits,
  selectAudioProfile,
} from '#shared/generation/selection/audio-profile.ts'
import { resolveAudioNodeSelection } from '#shared/generation/selection/audio-selection.ts'
import { trimmedText } from '#shared/kit/values.ts'
import { isPromptTooLong } from '../frame/capability-texts.ts'
import type { NodeEditor } from '../use-node-editor.ts'
import { NO_ROUTE, PROMPT_TOO_LONG } from '../use-run-action.ts'

type AudioInput = Pick<NodeEditor<'audio'>, 'draft' | 'models' | 'references' | 'intake'>
type AudioPatch = Partial<AudioNodeData>

/**
 * The keys are present with undefined on purpose: spread into a patch, they overwrite old values,
 * where missing keys would leave them standing. Consent to voice cloning resets to false.
 */
const NO_SETTINGS: AudioPatch = {
  audioFormat: undefined,
  audioLanguage: undefined,
  audioPitch: undefined,
  audioSpeed: undefined,
  audioVoice: undefined,
  audioVolume: undefined,
  authorizedVoiceClone: false,
  voiceDescription: undefined,
}

/** The settings that belong to an operation; as a patch it clears all others. */
export function settingsOfOperation(operation: AudioCapability, data: AudioPatch): AudioPatch {
  const { audioFormat, audioPitch, audioSpeed, audioVoice, audioVolume } = data
  if (isSpeechLike(operation)) return { ...NO_SETTINGS, audioFormat, audioPitch, audioSpeed, audioVoice, audioVolume }
  if (operation === 'transcribe')
    return { ...NO_SETTINGS, audioLanguage: normalizeTranscriptionLanguage(data.audioLanguage) }
  if (operation === 'voice-clone') return { ...NO_SETTINGS, authorizedVoiceClone: data.authorizedVoiceClone === true }
  // Reached by every operation not matched above, not by a test for voice design.
  return { ...NO_SETTINGS, voiceDescription: data.voiceDescription }
}

/** A change of model carries no setting over. Null for a model that cannot be run. */
export function audioModelPatch(models: readonly PageCatalogModel[], modelId: string): AudioPatch | null {
  const { route, catalogModel, selectedLineId, selectedSpecId } = resolveAudioNodeSelection(models, {
    modelId,
    specId: '',
  })
  // Both an available route and a resolved spec are required.
  if (!route.available || !selectedSpecId) return null
  return { ...NO_SETTINGS, modelId: catalogModel?.id ?? modelId, lineId: selectedLineId, specId: selectedSpecId }
}

/** For another line, or another spec on the same line. */
export function audioRoutePatch(
  model: PageCatalogModel,
  data: AudioPatch,
  choice: { readonly lineId?: string; readonly specId?: string },
): AudioPatch {
  const route = resolveModelRouteSelection(model, choice, 'existing')
  // The spec is looked up in the model as seen through the new route, so the operation follows the
  // new choice. Going from one voice-clone spec to another keeps the consent; going to a speech
  // spec clears it.
  const spec = findSelectedSpec(viewModelThroughRoute(model, route), route.specId)
  const settings = settingsOfOperation(classifyAudioCapability(spec), data)
  return { ...settings, modelId: model.id, lineId: route.lineId, specId: route.specId || spec?.id }
}

function checkSources({ references }: AudioInput, operation: AudioCapability): string {
  const sounds = references.filter(({ kind }) => kind === 'audio')
  // Checked before the operation: with two sounds of which one has an issue, the run is blocked
  // even where audio is optional.
  if (sounds.some(({ issue }) => issue)) return '参考音频暂无产物，请先生成它或将它移除。'
  if (sounds.length > 0) return ''
  if (operation === 'transcribe') return '请先添加一段要转写的音频。'
  return operation === 'voice-clone' ? '请先添加一段音色样本。' : ''
}

function checkOwnFields({ voiceDescription, authorizedVoiceClone }: AudioNodeData, operation: AudioCapability): string {
  if (operation === 'voice-design' && !trimmedText(voiceDescription)) return '请先填写音色描述。'
  return operation === 'voice-clone' && !authorizedVoiceClone ? '请先确认已获得这段声音的使用授权。' : ''
}

/** What the audio node would run with now, and what stands in its way. */
export function planAudioRun(input: AudioInput) {
  const { draft, models, intake } = input
  const resolution = resolveAudioNodeSelection(models, draft, 'existing')
  const { model, selectedSpec: spec, selection, capabilityKind: operation, controls } = resolution
  // When the intake takes no references, existing ones are left out of the profile and format
  // checks, and the source check below is skipped as well.
  const query = { model, spec, lineId: selection.lineId, references: intake.canAddReferences ? input.references : [] }
  const selected = selectAudioProfile(query)
  const profile = selected.status === 'known' ? selected.profile : undefined
  const formats = checkAudioFormatOptions({ ...query, controls, selectedFormat: draft.audioFormat })
  const hasFormat = isSpeechLike(operation)
  // The first non-empty message wins, so a selection problem hides a missing source, and that
  // hides a format problem.
  const unrunnable =
    resolution.selectionUnavailableMessage ||
    (!spec && NO_ROUTE) ||
    (intake.canAddReferences ? checkSources(input, operation) : '') ||
    (hasFormat ? formats.blockedMessage : '')
  const unfilled = checkOwnFields(draft, operation)
  const { modelId, lineId, specId } = selection
  const audioFormat = (hasFormat && formats.selectedFormat) || selection.audioFormat
  // The chosen format is kept only if the controls offer it. If the format check yields mp3 but
  // the options list only wav, the selection's own format is used.
  const settings = settingsOfOperation(operation, {
    ...selection,
    audioFormat: controls.formatOptions?.some(({ value }) => value === audioFormat)
      ? audioFormat
      : selection.audioFormat,
    authorizedVoiceClone: draft.authorizedVoiceClone,
  })
  const patch: AudioPatch = { ...settings, modelId, lineId, specId, prompt: draft.prompt }
  // A price needs a runnable route and the operation's own fields, but not a prompt: an empty or
  // overlong text leaves canPrice true. For a voice clone with neither text nor consent, missing
  // asks for the text first and for the consent once text is there. Transcription needs no text.
  return {
    resolution,
    formats,
    profile,
    patch,
    canPrice: !unrunnable && !unfilled,
    missing: operation === 'transcribe' || draft.prompt.trim() ? unfilled : '请填写正文后再生成。',
    issue:
      unrunnable ||
      checkAudioTextLimits({ ...query, prompt: draft.prompt, voiceDescription: draft.voiceDescription }) ||
      (isPromptTooLong(profile, draft.prompt) ? PROMPT_TOO_LONG : ''),
  }
}
