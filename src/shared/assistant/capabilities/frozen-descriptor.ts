/*
 * Compares the page's present descriptor with the one that a run was given, and builds descriptors
 * of an empty canvas from lists of models. The two parts share no state: the comparison depends on
 * its arguments alone, and each reader that is created has a small cache of its own.
 */
import { utf8Length } from '#primitives'
import { deepFreeze, sameJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { mediaFactsDigest } from '../catalogue/bundle.ts'
import type { MediaCatalogFacts } from '../catalogue/types.ts'
import { descriptorDigestOf, type PublicDescriptor } from './descriptor.ts'
import {
  buildNodeCapabilityDescriptor,
  compactDescriptor,
  RENDERER_DESCRIPTOR_SCHEMA,
  type RendererDescriptor,
} from './renderer-descriptor.ts'

const MAX_DESCRIPTOR_BYTES = 131_072
const MAX_CATALOGUES = 4

/** Proves that the page still offers exactly what a run was told when it started. */
export function checkNodeCapabilityDescriptor(
  page: RendererDescriptor,
  frozen: PublicDescriptor,
): RendererDescriptor & Pick<PublicDescriptor, 'descriptorDigest'> {
  // A frozen descriptor without spec defaults is compared with the page's compact form, so that
  // both sides have the same shape.
  const compared = frozen.mediaSpecDefaultsV1 ? page : compactDescriptor(page)
  const { nodeKindsPresent: _nodes, relationCounts: _relations, ...offered } = compared
  const { descriptorDigest, nodeKindsPresent: _frozenNodes, relationCounts: _frozenRelations, ...told } = frozen
  // The frozen side takes the renderer's schema name, so a difference in that name alone is no
  // conflict.
  const isSame = sameJson(offered, { ...told, schema: RENDERER_DESCRIPTOR_SCHEMA })
  if (!isSame || descriptorDigestOf(compared) !== descriptorDigest) throw codedError('CANVAS_REVISION_CONFLICT')
  return Object.freeze({ ...compared, descriptorDigest })
}

export type MediaCatalogReader = (facts: MediaCatalogFacts) => RendererDescriptor

/** The descriptor of an empty canvas for the page's present models. The last few are kept: each costs a whole catalogue. */
export function createMediaCatalogReader(): MediaCatalogReader {
  const descriptors = new Map<string, RendererDescriptor>()
  return ({ audioModelOptions, imageModelOptions, videoModelOptions }) => {
    const facts = { audioModelOptions, imageModelOptions, videoModelOptions }
    const key = mediaFactsDigest(facts)
    const known = descriptors.get(key)
    if (known) return known
    const descriptor = deepFreeze(buildNodeCapabilityDescriptor({ nodes: [], edges: [] }, facts))
    // Checked before storing, so a descriptor that is too large is never kept. The limit counts
    // UTF-8 bytes, of which a common Chinese character in a label takes three.
    if (utf8Length(JSON.stringify(descriptor)) > MAX_DESCRIPTOR_BYTES) throw codedError('CANVAS_SAFE_PROJECTION_LIMIT')
    // A Map keeps the order of insertion, so the first key is the oldest one built. A hit does not
    // renew an entry: a fifth catalogue drops the first, even if that was read a moment ago.
    if (descriptors.size >= MAX_CATALOGUES) descriptors.delete(descriptors.keys().next().value!)
    descriptors.set(key, descriptor)
    return descriptor
  }
}
