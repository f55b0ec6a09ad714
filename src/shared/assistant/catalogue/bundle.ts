/*
 * Builds the media catalogue from three model lists: a public snapshot and the private models
 * behind it, derived together so that they agree. The snapshot digest covers the facts as well as
 * the public projection, so it also reacts to facts that the projection does not show. Rebuilding
 * runs the same derivation again and releases the private lists only if the snapshot comes out
 * equal. Bundles are remembered by the identity of their facts object.
 */
import { utf8Length } from '#primitives'
import { canonicalJson, deepFreeze, digest, isFrozenJson } from '#shared/kit/canonical-json.ts'
import { copyPlainData } from '#shared/kit/plain-copy.ts'
import { refuseBare } from '#shared/kit/records.ts'
import { resolveModelRouteSelection } from '#shared/models/cloud/model-route-selection.ts'
import { buildAudioCatalogKind } from './audio-kind.ts'
import { buildImageCatalogKind, buildVideoCatalogKind } from './picture-kinds.ts'
import {
  MEDIA_SNAPSHOT_SCHEMA,
  type MediaCatalogFacts,
  type MediaConfigurationBundle,
  type SafeMediaCatalogSnapshot,
  type UnavailableMediaCatalog,
} from './types.ts'

/** What the descriptor says of nodes and tables has to fit beside it. */
const MAX_SNAPSHOT_BYTES = 64 * 1024
const FACT_BOUNDS = { maxValues: 1_000_000, maxDepth: 24, maxKeys: 4096, maxItems: 20_000, asSaved: true }
const fail = refuseBare('ASSISTANT_MEDIA_CATALOG_INVALID')

/**
 * Anything but an array counts as an empty list, so a missing kind ends up without models instead
 * of throwing.
 */
const listOf = <Item>(options: readonly Item[] | undefined): readonly Item[] => (Array.isArray(options) ? options : [])

/** The same for the lists of a page and for those that arrive in a message. */
export const mediaFactsDigest = (facts: MediaCatalogFacts): string =>
  digest('assistant-media-catalog-facts-v1', copyPlainData(facts, FACT_BOUNDS, fail))

/**
 * Asked only when no kind can be published. A single model that leaves routing to the user and has
 * no available route is enough for the more specific reason.
 */
function unavailableReason({
  audioModelOptions,
  imageModelOptions,
  videoModelOptions,
}: MediaCatalogFacts): UnavailableMediaCatalog['reason'] {
  const lacksRoute = [...imageModelOptions, ...videoModelOptions, ...audioModelOptions]
    .map((model) => resolveModelRouteSelection(model))
    .some(({ available, routingMode }) => routingMode === 'user_select' && !available)
  return lacksRoute ? 'no-safe-default-route' : 'catalog-unavailable'
}

export function buildMediaConfigurationBundle(given: MediaCatalogFacts): MediaConfigurationBundle {
  const facts: MediaCatalogFacts = {
    imageModelOptions: listOf(given.imageModelOptions),
    videoModelOptions: listOf(given.videoModelOptions),
    audioModelOptions: listOf(given.audioModelOptions),
  }
  const image = buildImageCatalogKind(facts.imageModelOptions)
  const video = buildVideoCatalogKind(facts.videoModelOptions)
  const audio = buildAudioCatalogKind(facts.audioModelOptions)
  const kinds = { image: image.publicKind, video: video.publicKind, audio: audio.publicKind }

  // A kind is usable once it has a default selection, and one usable kind is enough to publish all
  // three.
  const usable = Object.values(kinds).map(({ defaultSelection }) => defaultSelection !== undefined)
  const isPublishable = usable.includes(true)
  const projection = { schema: MEDIA_SNAPSHOT_SCHEMA, available: true, kinds } as const
  // The policy member enters the digest only when some kinds are usable and others are not.
  // Otherwise the key is absent, not false, because its presence alone would change the digest.
  const snapshotDigest = digest('assistant-safe-media-catalog-v1', {
    schema: MEDIA_SNAPSHOT_SCHEMA,
    facts: mediaFactsDigest(facts),
    projection,
    ...(isPublishable && usable.includes(false) && { availabilityPolicy: 'independent-kinds-v1' }),
  })
  // An unavailable snapshot keeps the digest, so two different sets of facts can still be told
  // apart.
  const unavailable = (reason: UnavailableMediaCatalog['reason']): SafeMediaCatalogSnapshot =>
    deepFreeze({ schema: MEDIA_SNAPSHOT_SCHEMA, available: false, kinds: {}, reason, snapshotDigest })
  // Counts UTF-8 bytes, not characters, and leaves out the digest added later. Exactly 65,536
  // bytes still pass.
  const isTooLarge = isPublishable && utf8Length(JSON.stringify(projection)) > MAX_SNAPSHOT_BYTES
  // The private lists are returned even when the snapshot is unavailable, so callers have to look
  // at `snapshot.available`.
  return Object.freeze({
    snapshot: !isPublishable
      ? unavailable(unavailableReason(facts))
      : isTooLarge
        ? unavailable('safe-summary-limit')
        : deepFreeze({ ...projection, snapshotDigest }),
    imageModels: image.models,
    videoModels: video.models,
    audioModels: audio.models,
  })
}

/** By facts that nothing can change any more: whatever rests on a capture asks for its lists again. */
const built = new WeakMap<MediaCatalogFacts, MediaConfigurationBundle>()

function buildOnce(facts: MediaCatalogFacts): MediaConfigurationBundle {
  const known = built.get(facts)
  if (known) return known
  const bundle = buildMediaConfigurationBundle(facts)
  // Facts that could still change are not remembered, or a later call with the same object would
  // get an outdated bundle.
  if (isFrozenJson(facts)) built.set(facts, bundle)
  return bundle
}

/** The private lists behind a snapshot that was admitted before. Throws when the facts give another one. */
export function rebuildCanvasV3AssistantConfigurationBundleV2(
  facts: MediaCatalogFacts,
  snapshot: SafeMediaCatalogSnapshot,
): MediaConfigurationBundle {
  const bundle = buildOnce(facts)
  // Compares contents, since the admitted snapshot is usually another object than the one just
  // built.
  return canonicalJson(bundle.snapshot) === canonicalJson(snapshot) ? bundle : fail()
}
