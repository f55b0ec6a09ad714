/*
 * Builds the image and video parts of the catalogue, each as private models with raw data and a
 * public view of the same models. Every candidate goes through the selection rules from a fixed
 * start, first as a whole and then once for each spec, and whatever does not come back as asked is
 * left out. A callback for the kind describes each spec that remains. The default is looked up
 * afterwards among the models that were kept, so it can be missing while others are offered.
 */
import { modelHasFeature, preferredModel, preferredRoute } from '#shared/canvas/nodes/model-options.ts'
import type { PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import { specWithId } from '#shared/generation/catalog/routed-model.ts'
import {
  resolveImageNodeSelection,
  type ImageSelection,
  type PictureResolution,
} from '#shared/generation/selection/image-selection.ts'
import type { SelectionOption } from '#shared/generation/selection/options.ts'
import { resolveVideoNodeSelection, type VideoSelection } from '#shared/generation/selection/video-selection.ts'
import type { CloudModelSpec } from '#shared/models/cloud/model-specs.ts'
import { unique, withoutAbsent } from '#shared/kit/values.ts'
import { choiceIdsOf, safeLabel } from './choice-ids.ts'
import { fromHints } from './image-controls.ts'
import type {
  ImageDefaultSelection,
  MediaConfigurationBundle,
  PrivateModel,
  PrivatePictureSpec,
  PublicImageSpec,
  PublicKind,
  PublicVideoSpec,
  VideoDefaultSelection,
} from './types.ts'

// Only what a node could run right now is offered, and each spec with the settings with which a node would start.

export interface CatalogKind<Model extends PrivateModel<{ readonly publicSpec: PublicSpec }>, PublicSpec, Selection> {
  /**
   * Holds raw models and resolutions, whereas `publicKind` is derived from the same list with
   * those removed.
   */
  readonly models: readonly Model[]
  readonly publicKind: PublicKind<PublicSpec, Selection>
}

/**
 * The spread order matters wherever this is used: the start comes first and the choice after it,
 * so that a chosen spec replaces the empty one. The default configuration of a new node begins
 * from the same values.
 */
export const PICTURE_START = Object.freeze({ aspectRatio: '', specId: '' })
/**
 * Sound is asked for at the start, so a resolved selection that still has it tells the video
 * description below that the spec can have sound.
 */
export const VIDEO_START = Object.freeze({ ...PICTURE_START, durationId: '', generateAudio: true })

type Choice = { readonly modelId: string; readonly lineId?: string; readonly specId: string }

interface PictureRules<PublicSpec, Selection extends Choice, Resolution extends PictureResolution<Selection>> {
  readonly kind: 'image' | 'video'
  /**
   * Bound to the full list of options, so the result may belong to another model than the one
   * asked for. The builder has to check that.
   */
  readonly resolve: (choice: Choice) => Resolution
  /** Undefined when no node could run the spec. */
  readonly describe: (
    resolution: Resolution,
    spec: CloudModelSpec,
    model: PageCatalogModel,
  ) => Omit<PublicSpec, 'choiceId' | 'label'> | undefined
}

/** Also of those that wait for a reference: the node that will run may have one. */
const valuesOf = (options: readonly SelectionOption[]): readonly string[] => unique(options.map(({ value }) => value))

function buildPictureModel<
  PublicSpec extends { readonly choiceId: string; readonly label: string },
  Selection extends Choice,
  Resolution extends PictureResolution<Selection>,
>(
  rawModel: PageCatalogModel,
  { describe, kind, resolve }: PictureRules<PublicSpec, Selection, Resolution>,
): PrivateModel<PrivatePictureSpec<PublicSpec, Resolution>> | undefined {
  const modelId = rawModel.id
  const { lineId: chosenLine, specId: chosenSpec } = preferredRoute(rawModel)
  // The first pass uses the preferred route to settle the line and the starting spec for the whole
  // model.
  const initial = resolve(withoutAbsent({ modelId, lineId: chosenLine ?? undefined, specId: chosenSpec ?? '' }))
  const { selectedModel, selection, specOptions } = initial
  // A fallback to another model counts as failure; otherwise that model's specs would be listed
  // under this one's id.
  if (!initial.hasRunnableSpec || !initial.routeAvailable || selectedModel?.id !== modelId) return undefined
  // The line comes from the resolved selection, not from the preference, so the ids and the pass
  // over the specs use the line that was settled on.
  const { lineId } = selection
  const ids = choiceIdsOf(kind, modelId, lineId)
  const specs = specOptions.flatMap(({ label: rawLabel, value: rawSpecId }) => {
    const resolved = resolve(withoutAbsent({ modelId, lineId, specId: rawSpecId }))
    // If spec b is asked for and spec a comes back, b is skipped. Listing it would put a's
    // settings under b's id.
    const keepsChoice = resolved.selection.modelId === modelId && resolved.selection.specId === rawSpecId
    const rawSpec = specWithId(selectedModel.specs, rawSpecId)
    const label = safeLabel(rawLabel)
    // A spec without a usable label is left out as well, since the label is part of what the
    // assistant sees.
    if (!resolved.hasRunnableSpec || !keepsChoice || !rawSpec || !label) return []
    const described = describe(resolved, rawSpec, selectedModel)
    if (!described) return []
    const publicSpec = Object.freeze({ choiceId: ids.spec(rawSpecId), label, ...described }) as unknown as PublicSpec
    return [{ publicSpec, rawSpecId, rawSpec, resolved }]
  })
  // The starting spec must itself have been kept. With specs a, b and c and a start at b, losing b
  // drops the whole model even if a and c could run.
  const defaultSpecChoiceId = specs.find(({ rawSpecId }) => rawSpecId === selection.specId)?.publicSpec.choiceId
  if (!defaultSpecChoiceId) return undefined
  return withoutAbsent({ choiceId: ids.model, defaultSpecChoiceId, lineId, rawModel, specs })
}

export function publicModelOf<PublicSpec>({
  choiceId,
  defaultSpecChoiceId,
  defaultSpecPolicy,
  rawModel,
  specs,
}: PrivateModel<{ readonly publicSpec: PublicSpec }>) {
  // The assertion holds for the image and video models here because `labelled` removes titles
  // without a usable label before any model is built.
  const label = safeLabel(rawModel.title)!
  const publicSpecs = specs.map(({ publicSpec }) => publicSpec)
  // The raw model and the line are left out on purpose of the public view, and each spec is cut
  // down to its public part.
  return withoutAbsent({ choiceId, defaultSpecChoiceId, defaultSpecPolicy, label, specs: publicSpecs })
}

/** The private model that a new node of the kind would take, with the spec it would start with. */
export function defaultOf<Spec extends { readonly publicSpec: { readonly choiceId: string } }>(
  options: readonly PageCatalogModel[],
  models: readonly PrivateModel<Spec>[],
) {
  // The preference is taken from the full list, as it is for a new node. If that model was not
  // kept, the answer is null and no other model takes its place, so the catalogue never names a
  // default that a new node would not take.
  const preferred = preferredModel(options)
  // Compared by identity, so the private models must hold the same objects as the options.
  const model = models.find(({ rawModel }) => rawModel === preferred)
  const spec = model?.specs.find(({ publicSpec }) => publicSpec.choiceId === model.defaultSpecChoiceId)
  return model && spec ? { ids: { modelChoiceId: model.choiceId, specChoiceId: spec.publicSpec.choiceId }, spec } : null
}

/**
 * Limits only which models are offered. The selection rules and the search for the default still
 * get the full list.
 */
const labelled = (options: readonly PageCatalogModel[]) => options.filter(({ title }) => safeLabel(title))

export function buildImageCatalogKind(
  options: readonly PageCatalogModel[],
): CatalogKind<MediaConfigurationBundle['imageModels'][number], PublicImageSpec, ImageDefaultSelection> {
  const models = labelled(options).flatMap(
    (model) =>
      buildPictureModel<PublicImageSpec, ImageSelection, ReturnType<typeof resolveImageNodeSelection>>(model, {
        kind: 'image',
        resolve: (choice) => resolveImageNodeSelection(options, { ...PICTURE_START, ...choice }),
        describe({ aspectOptions, selection }, { id }, { generationInputHints }) {
          const aspectRatios = valuesOf(aspectOptions)
          // The controls depend on the spec and on the line that was settled on, so they are
          // worked out for each spec.
          const imageControls = fromHints(generationInputHints, id, selection.lineId)
          // A spec with no ratio at all could not satisfy the image resolver, which demands a
          // listed one, so it is dropped.
          return aspectRatios.length > 0 ? withoutAbsent({ aspectRatios, imageControls }) : undefined
        },
      }) ?? [],
  )
  const found = defaultOf(options, models)
  // The fallback only keeps the destructuring valid. With no default found, the selection below is
  // undefined and the empty ratio goes nowhere.
  const { aspectRatio = '' } = found?.spec.resolved.selection ?? {}
  const defaultSelection = found ? { aspectRatio, ...found.ids } : undefined
  return { models, publicKind: withoutAbsent({ defaultSelection, models: models.map(publicModelOf) }) }
}

export function buildVideoCatalogKind(
  options: readonly PageCatalogModel[],
): CatalogKind<MediaConfigurationBundle['videoModels'][number], PublicVideoSpec, VideoDefaultSelection> {
  const models = labelled(options).flatMap(
    (model) =>
      buildPictureModel<PublicVideoSpec, VideoSelection, ReturnType<typeof resolveVideoNodeSelection>>(model, {
        kind: 'video',
        resolve: (choice) => resolveVideoNodeSelection(options, { ...VIDEO_START, ...choice }),
        describe(resolved, _spec, routedModel) {
          const [aspectRatios, durationIds] = [valuesOf(resolved.aspectOptions), valuesOf(resolved.durationOptions)]
          // A choice of sound needs all three: the resolution allows it, no message blocks it, and
          // the model has the feature.
          const offersSound =
            resolved.canGenerateAudio &&
            resolved.audioOutputBlockedMessage === '' &&
            modelHasFeature(routedModel, 'audio_output')
          // Some specs always have sound, whether the model offers a choice or not.
          const canGenerateAudio = offersSound || resolved.selection.generateAudio
          // Both lists must have an entry, because a request is checked against both and a
          // starting value is needed from each.
          if (aspectRatios.length === 0 || durationIds.length === 0) return undefined
          return { aspectRatios, durationIds, canGenerateAudio }
        },
      }) ?? [],
  )
  const found = defaultOf(options, models)
  const { aspectRatio = '', durationId = '', generateAudio = false } = found?.spec.resolved.selection ?? {}
  const defaultSelection = found ? { aspectRatio, durationId, generateAudio, ...found.ids } : undefined
  // With no default the key is left out, and a request that names no model is then refused.
  return { models, publicKind: withoutAbsent({ defaultSelection, models: models.map(publicModelOf) }) }
}
