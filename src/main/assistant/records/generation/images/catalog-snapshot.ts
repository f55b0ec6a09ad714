/*
 * Reduces the catalogue answer to a frozen snapshot with digests, and checks stored snapshots by
 * building them again. The answer is tested first, then filtered to models with an image run and
 * cut to the needed fields; a stored value skips these steps. Both ways meet in `seal`, which
 * validates every model and computes the digests. The protocol selects the contract, whose helpers
 * do the checking and throwing, and the schema name.
 */
import { canonicalJson, digest, frozenJsonClone } from '#shared/kit/canonical-json.ts'
import { list, matching } from '#shared/kit/records.ts'
import { asRecord, unique, type UnknownRecord } from '#shared/kit/values.ts'
import { createImageContract, type ImageContract } from '#shared/models/protocols/image-run/contract.ts'
import type { ImageRunProtocol } from '#shared/models/protocols/image-run/core.ts'
import type { CatalogImageModel, CatalogImageSpec, ImageCatalogSnapshot } from './catalog.ts'

// What the service's catalogue says of the pictures that can be run, cut down to what a choice and a price need.
// One broken entry refuses the whole answer.

const MAX_MODELS = 512
const MAX_SPECS = 256
const MAX_ASPECT_RATIOS = 64
/**
 * Two whole numbers from 1 to 99999 without leading zeros: 16:9 passes, while 0:1, 016:9 and 1.5:1
 * do not.
 */
const ASPECT_RATIO = /^[1-9]\d{0,4}:[1-9]\d{0,4}$/
const SCHEMAS = {
  'image-run-v1': 'main-image-catalog-snapshot-v1',
  'image-run-v2': 'main-image-catalog-snapshot-v2',
} as const

type SnapshotFacts = Pick<ImageCatalogSnapshot, 'accountDigest' | 'appId' | 'observedAt' | 'models'>

/**
 * A snapshot without the field belongs to the first protocol, since `seal` writes it only for
 * funded ones.
 */
export const protocolOf = ({ protocol }: Pick<ImageCatalogSnapshot, 'protocol'>): ImageRunProtocol =>
  protocol ?? 'image-run-v1'

function distinct(ids: readonly string[], { fail }: ImageContract): readonly string[] {
  return unique(ids).length === ids.length ? ids : fail('CATALOG')
}

function cleanSpec({ exact, id, points, fail }: ImageContract, value: unknown): CatalogImageSpec {
  const spec = exact(value, ['specId', 'aspectRatios', 'maxUserChargePoints'])
  const refuse = () => fail('CATALOG')
  const ratios = list(
    spec.aspectRatios,
    { min: 1, max: MAX_ASPECT_RATIOS },
    (ratio) => matching(ratio, ASPECT_RATIO, refuse),
    refuse,
  )
  // Compared as text, so 1:1 and 2:2 count as two different ratios.
  if (unique(ratios).length !== ratios.length) refuse()
  id(spec.specId)
  points(spec.maxUserChargePoints)
  return spec as unknown as CatalogImageSpec
}

function cleanModel(contract: ImageContract, value: unknown): CatalogImageModel {
  const { exact, id, fail } = contract
  const model = exact(value, ['modelId', 'defaultSpecId', 'capability', 'specs'])
  id(model.modelId)
  contract.cleanCapability(model.capability)
  // Each spec is checked in full, but only its id is passed on, for the tests of uniqueness and of
  // the default.
  const readSpec = (spec: unknown) => cleanSpec(contract, spec).specId
  const specIds = list(model.specs, { min: 1, max: MAX_SPECS }, readSpec, () => fail('CATALOG'))
  if (!distinct(specIds, contract).includes(id(model.defaultSpecId))) fail('CATALOG')
  return model as unknown as CatalogImageModel
}

function seal(contract: ImageContract, given: SnapshotFacts): ImageCatalogSnapshot {
  const { PROTOCOL, isFunded, sha, id, integer, fail } = contract
  const readModel = (model: unknown) => cleanModel(contract, model)
  // There is no lower bound: a catalogue without pictures gives a valid, empty snapshot.
  const models = list(given.models, { max: MAX_MODELS }, readModel, () => fail('CATALOG'))
  distinct(
    models.map(({ modelId }) => modelId),
    contract,
  )
  const schema = SCHEMAS[PROTOCOL]
  // `catalogDigest` covers the models alone, so the same models seen at another time or for
  // another account keep it, while `snapshotDigest` changes. Without funding the `protocol` key is
  // absent, not undefined, and the digest is taken over facts without it.
  const facts = {
    schema,
    accountDigest: sha(given.accountDigest),
    appId: id(given.appId),
    observedAt: integer(given.observedAt),
    models,
    catalogDigest: digest('main-image-catalog-facts-v1', models),
    ...(isFunded && { protocol: PROTOCOL }),
  }
  return frozenJsonClone({ ...facts, snapshotDigest: digest(schema, facts) }) as unknown as ImageCatalogSnapshot
}

function specOf({ fail }: ImageContract, value: unknown): UnknownRecord {
  const { id, billingMode, salePoints, supportedAspectRatios } = asRecord(value)
  // Only a fixed price gives an upper limit in advance. Zero is allowed, and the number becomes
  // text: 12 is stored as '12'.
  const hasPrice = billingMode === 'fixed' && typeof salePoints === 'number' && salePoints >= 0
  return hasPrice
    ? { specId: id, aspectRatios: supportedAspectRatios, maxUserChargePoints: String(salePoints) }
    : fail('CATALOG')
}

function modelOf(contract: ImageContract, given: UnknownRecord): UnknownRecord {
  const { id, routingMode, imageRun, runtime, specs } = given
  if (routingMode !== 'auto' || !Array.isArray(specs)) return contract.fail('CATALOG')
  return {
    modelId: id,
    defaultSpecId: asRecord(runtime).defaultSpecId,
    capability: imageRun,
    specs: specs.map((spec) => specOf(contract, spec)),
  }
}

export function createImageCatalogSnapshot(
  { status, body }: { readonly status: number; readonly body: unknown },
  {
    protocol = 'image-run-v1',
    ...owner
  }: Omit<SnapshotFacts, 'models'> & { readonly protocol?: ImageRunProtocol | undefined },
): ImageCatalogSnapshot {
  const contract = createImageContract(protocol)
  const { ok, models } = asRecord(body)
  // The limit applies to the whole list, before models without pictures are dropped.
  if (status !== 200 || ok !== true || !Array.isArray(models) || models.length > MAX_MODELS) {
    return contract.fail('CATALOG')
  }
  const offered = models.map(asRecord)
  // Ids must differ across all models, so a picture model that shares its id with one of another
  // kind refuses the answer.
  distinct(
    offered.map(({ id }) => contract.id(id)),
    contract,
  )
  // Models without an image run are left out here and not refused; their routing and prices are
  // never read.
  const pictures = offered
    .filter(({ capability, imageRun }) => capability === 'image' && (imageRun ?? null) !== null)
    .map((model) => modelOf(contract, model))
  return seal(contract, { ...owner, models: contract.clone(pictures) as unknown as readonly CatalogImageModel[] })
}

/** A stored snapshot is made anew from its facts, and must come out the same. */
export function cleanImageCatalogSnapshot(value: unknown): ImageCatalogSnapshot {
  // Any other schema is treated as the first protocol. An unknown one then fails the comparison
  // below, because the rebuilt snapshot carries the first protocol's schema.
  const isFunded = asRecord(value).schema === SCHEMAS['image-run-v2']
  const contract = createImageContract(isFunded ? 'image-run-v2' : 'image-run-v1')
  const snapshot = contract.clone(value) as ImageCatalogSnapshot
  const rebuilt = seal(contract, snapshot)
  // The digests are computed anew, so a changed price, a changed digest or an extra field shows up
  // as a difference in the text.
  return canonicalJson(rebuilt) === canonicalJson(snapshot) ? rebuilt : contract.fail('CATALOG')
}
