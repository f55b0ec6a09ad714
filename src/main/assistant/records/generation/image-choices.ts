/*
 * Checks the picture that is expected against a sealed list of choices and returns a frozen proof
 * of the selection. A broken seal, another kind or another page snapshot is STALE; only then are
 * model, spec and shape looked up, and a miss is UNAVAILABLE.
 */
import type { ExpectedBasicConfiguration } from '#shared/assistant/capabilities/expected-configuration.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import type { ImageCatalogChoices, ImageSelectionProof } from './image-catalog.ts'

const SCHEMA = 'main-image-catalog-choices-v1'

function fail(reason: 'STALE' | 'UNAVAILABLE'): never {
  throw new Error(`MAIN_IMAGE_CHOICES_${reason}`)
}

/** The model, spec and shape of a picture must all be offered by the service and by the page. */
export function assertQualifiedImageSelection(
  choices: ImageCatalogChoices,
  expected: ExpectedBasicConfiguration,
): ImageSelectionProof {
  // The digest covers every field but itself, so a changed or added one breaks the seal.
  const { choicesDigest, ...facts } = choices
  const isWhole = choices.schema === SCHEMA && choicesDigest === digest(SCHEMA, facts)
  if (!isWhole || expected.kind !== 'image' || expected.mediaSnapshotDigest !== choices.uiSnapshotDigest) {
    return fail('STALE')
  }
  const { modelChoiceId, specChoiceId, aspectRatio } = expected.selection
  const model = choices.models.find((offered) => offered.modelChoiceId === modelChoiceId)
  const spec = model?.specs.find((offered) => offered.specChoiceId === specChoiceId)
  // The spec was sought within the chosen model only, and a selection without an aspect ratio is
  // refused too.
  if (!model || !spec || !aspectRatio || !spec.aspectRatios.includes(aspectRatio)) return fail('UNAVAILABLE')
  const { appId, catalogDigest } = choices.snapshot
  const { modelId, modelItemId } = model
  const { specId } = spec
  const { uiSnapshotDigest } = choices
  return Object.freeze({ appId, modelId, modelItemId, specId, aspectRatio, catalogDigest, uiSnapshotDigest })
}
