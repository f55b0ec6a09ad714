/*
 * Intersects the service's image catalogue with the models shown on the page, and later checks a
 * pick against that intersection. qualifyImageCatalogChoices joins the two sides through the model
 * bindings, settles the default and seals the outcome with a digest. The two assert functions take
 * a pick in different terms, the page's choice ids or a plan's raw ids, and both end in proofOf,
 * which recomputes the digest before it looks anything up. A record of choices must therefore
 * reach them unchanged.
 */
import type { ExpectedBasicConfiguration } from '#shared/assistant/capabilities/expected-configuration.ts'
import type { MediaConfigurationBundle } from '#shared/assistant/catalogue/types.ts'
import { canonicalJson, digest, frozenJsonClone } from '#shared/kit/canonical-json.ts'
import { unique } from '#shared/kit/values.ts'
import { cleanSelection, type DefaultPreference } from '#shared/models/cloud/model-preferences.ts'
import type { ModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import type { MainGenerationPlan } from '../plan.ts'
import { bundleOf, type CatalogContext } from '../purposes.ts'
import { cleanImageCatalogSnapshot } from './catalog-snapshot.ts'
import type { ImageCatalogChoices, ImageCatalogSnapshot, ImageSelectionProof, QualifiedImageModel } from './catalog.ts'

// The picture models that the service runs and the page offers. They say what may be chosen; the page's own ids, labels
// and digests stay as they are.

const SCHEMA = 'main-image-catalog-choices-v1'
/**
 * A list of exactly 512 bindings still passes.
 */
const MAX_BINDINGS = 512

export type ChoicesFailure =
  | 'UI_UNAVAILABLE'
  | 'MODEL_BINDINGS'
  | 'MODEL_BINDING_CHANGED'
  | 'UI_LABEL'
  | 'DEFAULT_PREFERENCE'
  | 'STALE'
  | 'UNAVAILABLE'
  | 'GENERATION_BINDING'
  | 'STOPPED'
  | 'NO_MODEL'
  | 'ACCOUNT_CHANGED'

export function failChoices(reason: ChoicesFailure): never {
  throw new Error(`MAIN_IMAGE_CHOICES_${reason}`)
}

export interface ChoicesInput {
  readonly snapshot: ImageCatalogSnapshot
  readonly context: CatalogContext
  readonly modelBindings: readonly ModelBinding[]
  /** Absent: the page's own default holds. */
  readonly defaultPreference?: DefaultPreference | undefined
}

type PageModel = MediaConfigurationBundle['imageModels'][number]

/**
 * Keeps the service's order of specs and ratios. If the service offers 1:1, 16:9 and 4:3 and the
 * page shows 16:9 and 1:1, the result is 1:1, 16:9. A spec with no ratio in common is dropped, so
 * a listed spec has at least one, which selectionOf relies on when it takes the first.
 */
function specsOf({ specs }: PageModel, offered: ImageCatalogSnapshot['models'][number]): QualifiedImageModel['specs'] {
  return offered.specs.flatMap(({ specId, aspectRatios }) => {
    const shown = specs.find(({ rawSpecId }) => rawSpecId === specId)?.publicSpec
    const common = shown ? aspectRatios.filter((ratio) => shown.aspectRatios.includes(ratio)) : []
    if (!shown || common.length === 0) return []
    return [{ specId, specChoiceId: shown.choiceId, label: shown.label, aspectRatios: common }]
  })
}

/**
 * Gives one entry or none, for flatMap to flatten. A model that one side lacks is quietly left
 * out, whereas a binding that contradicts the page or the snapshot stops the whole qualification.
 */
function qualify(
  page: PageModel,
  { snapshot, modelBindings }: ChoicesInput,
  labels: ReadonlyMap<string, string>,
): readonly QualifiedImageModel[] {
  const { rawModel, choiceId: modelChoiceId, lineId } = page
  const { id: modelItemId, runtimeModelId } = rawModel
  const binding = modelBindings.find((bound) => bound.modelItemId === modelItemId)
  if (!binding) return []
  const { appId, kind, modelId } = binding
  // The page and the binding must agree on the runtime model before its id is used to search the
  // service's list; otherwise the page's label could end up on another model.
  const isSame = appId === snapshot.appId && kind === 'image' && modelId === runtimeModelId
  if (!isSame) failChoices('MODEL_BINDING_CHANGED')
  const offered = snapshot.models.find((model) => model.modelId === modelId)
  // The service picks the route of these runs by itself.
  if (!offered || lineId !== undefined) return []
  const specs = specsOf(page, offered)
  const usual = specs.find(({ specId }) => specId === offered.defaultSpecId)
  // Without its default spec in common the model is dropped, even if other specs remain, because
  // defaultSpecChoiceId must point into specs.
  if (!usual) return []
  // Looked up this late so that a missing label matters just for models that are really going to
  // be listed.
  const label = labels.get(modelChoiceId) ?? failChoices('UI_LABEL')
  const { isDefault } = rawModel
  return [
    {
      modelItemId,
      modelId,
      modelChoiceId,
      label,
      isDefault: isDefault === true,
      defaultSpecChoiceId: usual.specChoiceId,
      specs,
    },
  ]
}

interface Default {
  readonly model: QualifiedImageModel
  readonly specChoiceId: string
}

/**
 * A default must be unambiguous. One marked model wins; with none marked, a sole model wins; two
 * marked models, or two unmarked ones and no marked one, give undefined instead of the first in
 * the list.
 */
function usualDefault(models: readonly QualifiedImageModel[]): Default | undefined {
  const marked = models.filter(({ isDefault }) => isDefault)
  const [model, ...others] = marked.length > 0 ? marked : models
  return model && others.length === 0 ? { model, specChoiceId: model.defaultSpecChoiceId } : undefined
}

/** The user's own choice, exactly as he made it; never another model or spec in its place. */
function preferredDefault(models: readonly QualifiedImageModel[], preference: DefaultPreference): Default | undefined {
  if (preference.status !== 'configured') {
    // These two statuses mean going without a default, not falling back on the page's. A status
    // outside the known ones is an error.
    return ['unset', 'unavailable'].includes(preference.status) ? undefined : failChoices('DEFAULT_PREFERENCE')
  }
  const { modelItemId, specId, lineId } = cleanSelection(preference.selection)
  // A preference that names a line matches nothing, since qualify leaves out page models that have
  // one.
  const model = lineId === undefined ? models.find((each) => each.modelItemId === modelItemId) : undefined
  // A preference without a spec means the model's default spec. One that names a spec missing here
  // gives no default at all.
  const spec = model?.specs.find((each) =>
    specId === undefined ? each.specChoiceId === model.defaultSpecChoiceId : each.specId === specId,
  )
  return model && spec && { model, specChoiceId: spec.specChoiceId }
}

export function qualifyImageCatalogChoices(input: ChoicesInput): ImageCatalogChoices {
  const snapshot = cleanImageCatalogSnapshot(input.snapshot)
  const { modelBindings, defaultPreference } = input
  const { descriptor, bundle } = bundleOf(input.context)
  const { mediaConfiguration, mediaSpecDefaultsV1: specDefaults } = descriptor
  if (!mediaConfiguration.available) return failChoices('UI_UNAVAILABLE')
  const itemIds = modelBindings.map(({ modelItemId }) => modelItemId)
  // Item ids must be unique because qualify takes the first binding that matches; a duplicate
  // would make the outcome depend on their order.
  if (itemIds.length > MAX_BINDINGS || unique(itemIds).length !== itemIds.length) failChoices('MODEL_BINDINGS')
  const labels = new Map(mediaConfiguration.kinds.image.models.map(({ choiceId, label }) => [choiceId, label]))
  const qualified = bundle.imageModels.flatMap((page) => qualify(page, { ...input, snapshot }, labels))
  const chosen = defaultPreference ? preferredDefault(qualified, defaultPreference) : usualDefault(qualified)
  // The user's preference replaces the page's marks. The comparison is by object identity, so it
  // has to run over the same qualified objects that chosen.model came from; with nothing chosen,
  // every model ends up unmarked.
  const models = defaultPreference
    ? qualified.map((model) => ({ ...model, isDefault: model === chosen?.model }))
    : qualified

  function selectionOf({ model: { modelChoiceId, specs }, specChoiceId }: Default) {
    // The spec is sure to be found, as both ways of choosing a default take specChoiceId from this
    // model's own specs.
    const ratios = specs.find((spec) => spec.specChoiceId === specChoiceId)!.aspectRatios
    const usual = specDefaults?.image.find(
      (entry) => entry.modelChoiceId === modelChoiceId && entry.specChoiceId === specChoiceId,
    )?.aspectRatio
    // The page's usual ratio counts only if the service offers it too. With ratios 1:1 and 16:9, a
    // usual 4:3 gives way to 1:1, the first in the list.
    return {
      modelChoiceId,
      specChoiceId,
      aspectRatio: usual !== undefined && ratios.includes(usual) ? usual : ratios[0]!,
    }
  }
  // The digest covers all of these fields, and proofOf recomputes it over everything but
  // choicesDigest. Without a default the key defaultSelection is left out, not set to undefined.
  const facts = {
    schema: SCHEMA,
    snapshot,
    uiSnapshotDigest: mediaConfiguration.snapshotDigest,
    models,
    ...(chosen && { defaultSelection: selectionOf(chosen) }),
  }
  return frozenJsonClone({ ...facts, choicesDigest: digest(SCHEMA, facts) }) as unknown as ImageCatalogChoices
}

interface Selection {
  readonly modelChoiceId: string
  readonly specChoiceId: string
  readonly aspectRatio?: string | undefined
}

/**
 * Turns a pick into a frozen proof, in which the page's choice ids are replaced by the service's
 * modelId and specId. Integrity comes first: altered choices, or a pick made on another page
 * snapshot, are STALE before availability is considered.
 */
function proofOf(choices: ImageCatalogChoices, uiSnapshotDigest: string, selection: Selection): ImageSelectionProof {
  const { appId, catalogDigest } = cleanImageCatalogSnapshot(choices.snapshot)
  const { choicesDigest, ...facts } = choices
  const isWhole = choices.schema === SCHEMA && choicesDigest === digest(SCHEMA, facts)
  if (!isWhole || uiSnapshotDigest !== choices.uiSnapshotDigest) return failChoices('STALE')
  const { modelChoiceId, specChoiceId, aspectRatio } = selection
  const model = choices.models.find((offered) => offered.modelChoiceId === modelChoiceId)
  const spec = model?.specs.find((offered) => offered.specChoiceId === specChoiceId)
  // A missing ratio is refused here; no default is filled in.
  if (!model || !spec || !aspectRatio || !spec.aspectRatios.includes(aspectRatio)) return failChoices('UNAVAILABLE')
  const { modelId, modelItemId } = model
  const { specId } = spec
  return Object.freeze({ appId, modelId, modelItemId, specId, aspectRatio, catalogDigest, uiSnapshotDigest })
}

/** The model, spec and shape of a picture must all be offered by the service and by the page. */
export function assertQualifiedImageSelection(
  choices: ImageCatalogChoices,
  expected: ExpectedBasicConfiguration,
): ImageSelectionProof {
  if (expected.kind !== 'image') return failChoices('STALE')
  return proofOf(choices, expected.mediaSnapshotDigest, expected.selection)
}

export function assertQualifiedGenerationSelection(
  choices: ImageCatalogChoices,
  { kind, request }: Pick<MainGenerationPlan, 'kind' | 'request'>,
  { modelId, appId }: Pick<ModelBinding, 'modelId' | 'appId'>,
): ImageSelectionProof {
  // The plan speaks in raw ids, with sizePreset holding the specId, so they are translated to
  // choice ids before proofOf can check them.
  const { modelItemId, sizePreset, aspectRatio } = request.node.generationSettings ?? {}
  const model = choices.models.find((offered) => offered.modelItemId === modelItemId)
  const spec = model?.specs.find(({ specId }) => specId === sizePreset)
  // The model that the plan names must also be the one the binding will run, under the same app.
  const isBound = canonicalJson([model?.modelId, choices.snapshot.appId]) === canonicalJson([modelId, appId])
  if (kind !== 'image' || !model || !spec || !isBound) return failChoices('GENERATION_BINDING')
  const { modelChoiceId } = model
  const { specChoiceId } = spec
  // The plan is measured against the choices' own page digest, so here the STALE check turns on
  // the integrity of the record.
  return proofOf(choices, choices.uiSnapshotDigest, { modelChoiceId, specChoiceId, aspectRatio })
}
