/*
 * Works out what an image node would run with and why it may not run yet. The saved fields are
 * resolved against the available models, the matching input profile is looked up, and parameters
 * written in the prompt are moved into a draft from which the patch and the checks follow. Nothing
 * is written here: the editor applies the returned patch. imageChoicePatch does the smaller job of
 * fitting a new choice to what the models offer.
 */
import { presetAppliedPrompt } from '#shared/canvas/nodes/generation-presets.ts'
import type { ImageNodeData } from '#shared/canvas/types.ts'
import type { PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import { composeImageRunPrompt } from '#shared/generation/requests/picture-payloads.ts'
import { resolveImageNodeSelection } from '#shared/generation/selection/image-selection.ts'
import { offers } from '#shared/generation/selection/options.ts'
import { describeProfileInputHints, findUniqueKindProfile } from '#shared/generation/selection/profiles.ts'
import { isPromptTooLong } from '../frame/capability-texts.ts'
import type { NodeEditor } from '../use-node-editor.ts'
import { NO_ROUTE, PROMPT_TOO_LONG } from '../use-run-action.ts'
import { checkImageComposerSettings, EMPTY_PROMPT, NO_CONTROL_VALUES, readImageComposerDraft } from './image-draft.ts'
import { readMjActionComposerState } from './mj-action.tsx'
import { applyMidjourneyPromptParameters } from './prompt-parameters.ts'

type ImageInput = Pick<NodeEditor<'image'>, 'draft' | 'models' | 'references' | 'intake'>

function checkReferences({ references, intake: { referenceCapacity } }: ImageInput): string {
  const images = references.filter(({ kind }) => kind === 'image')
  // Too many images is reported before missing outputs, since removing the surplus may settle
  // both.
  if (images.length > referenceCapacity) {
    return referenceCapacity === 0
      ? '当前模型不使用参考图，请移除参考图或更换模型。'
      : `当前模型最多使用 ${referenceCapacity} 张参考图，请移除多余的参考图。`
  }
  return images.some(({ issue }) => issue) ? '有参考图暂无产物，请先生成它或将它移除。' : ''
}

/** What the image node would run with now, and what stands in its way. */
export function planImageRun(input: ImageInput) {
  const { draft: data, models, references } = input
  const stored = readImageComposerDraft(data)
  const resolution = resolveImageNodeSelection(models, stored)
  const { modelId, lineId, specId, aspectRatio } = resolution.selection
  const query = { model: resolution.selectedModel, kind: 'image', specId, lineId, references } as const
  // The query uses the resolved ids, so the profile belongs to what would run, not to a saved
  // choice that is no longer offered.
  const profile = findUniqueKindProfile(query)
  const controlsProfile = profile?.imageControls && profile
  const action = readMjActionComposerState(data.mjActionJson, data.prompt, references.length > 0)
  const applied = applyMidjourneyPromptParameters(
    { ...stored, modelId, lineId, specId, aspectRatio },
    data,
    controlsProfile,
  )
  const common = { resolution, controlsProfile, action, applied }
  // A stored action skips the checks below and gives an empty patch, so nothing from this plan
  // overwrites the node's fields. Only an error of the action itself prevents pricing.
  if (action.present) return { ...common, patch: {}, canPrice: !action.error, missing: '', issue: action.error }

  const { draft, parse, archive } = applied
  // The order matters: NO_CONTROL_VALUES first sets every parameter to undefined, then the draft
  // puts back those it has. Without it, a parameter absent from the draft would survive in the
  // node's data and be merged into sentPrompt below.
  const patch: Partial<ImageNodeData> = { ...NO_CONTROL_VALUES, ...draft, ...archive, resolution: draft.specId }
  // Composed from the data as it would be after the patch, so the content and length checks judge
  // the text to be sent, not the typed one.
  const sentPrompt = composeImageRunPrompt({ ...data, ...patch }, controlsProfile?.imageControls?.protocol)
  const hasPrompt = presetAppliedPrompt(draft.prompt, draft.generationPreset).trim() !== ''
  // No usable spec hides reference problems, as the reference capacity depends on the choice of
  // model.
  const unrunnable =
    resolution.selectionUnavailableMessage || (resolution.hasRunnableSpec ? checkReferences(input) : NO_ROUTE)
  const settingsIssue = checkImageComposerSettings(controlsProfile, draft, sentPrompt)
  // An empty prompt is told through missing and removed from issue, so it is not reported twice
  // and does not prevent pricing. Among the issues, what makes the run impossible comes first,
  // then faulty prompt parameters, then settings, then length.
  return {
    ...common,
    patch,
    profile,
    requirements: describeProfileInputHints(query),
    canPrice: !unrunnable,
    missing: hasPrompt ? '' : EMPTY_PROMPT,
    issue:
      unrunnable ||
      parse.issue ||
      (settingsIssue === EMPTY_PROMPT ? '' : settingsIssue) ||
      (isPromptTooLong(profile, sentPrompt) ? PROMPT_TOO_LONG : ''),
  }
}

/** The node's fields after a choice of model, line or spec: what the new choice does not offer falls back. */
export function imageChoicePatch(
  models: readonly PageCatalogModel[],
  wanted: { readonly modelId: string; readonly lineId?: string; readonly specId: string; readonly aspectRatio: string },
): Partial<ImageNodeData> {
  // Asked with a blank spec and ratio, just to learn which specs the wanted model and line offer.
  const { specOptions } = resolveImageNodeSelection(models, { ...wanted, specId: '', aspectRatio: '' })
  const keptSpecId = offers(specOptions, wanted.specId) ? wanted.specId : ''
  // Resolved again with the kept spec, so the ratios are those of the final choice. If the wanted
  // spec is not offered it goes in as "" and the resolver's own pick is used.
  const { selection, aspectOptions } = resolveImageNodeSelection(models, {
    ...wanted,
    specId: keptSpecId,
    aspectRatio: '',
  })
  const { modelId, lineId, specId } = selection
  // The wanted ratio survives if it is still offered: 16:9 stays 16:9 where it is listed,
  // otherwise the resolver's ratio replaces it.
  const aspectRatio = offers(aspectOptions, wanted.aspectRatio) ? wanted.aspectRatio : selection.aspectRatio
  return { modelId, lineId, specId, resolution: specId, aspectRatio }
}
