import { asList, asRecord } from '#shared/kit/values.ts'

// The first run path has no profiles, so it knows a grid model by the words that describe it.

export const MIDJOURNEY_GRID_SPEC_ID = 'standard'

const GRID_WORDS = /midjourney|(?<![a-z0-9])mj(?![a-z0-9])|imagine|四[宫宮]格|四候[选選]|four[-_ ]?grid/
const PROFILE_DEPTH = 4

function leafTexts(value: unknown, depth: number): string[] {
  if (typeof value === 'object' && value !== null) {
    return depth > 0 ? Object.values(value).flatMap((member) => leafTexts(member, depth - 1)) : []
  }
  const isLeaf = typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean'
  return isLeaf && value ? [String(value).trim()] : []
}

export function isMidjourneyGridImageItem(modelItem: unknown): boolean {
  const item = asRecord(modelItem)
  if (item.capability !== 'image') return false
  const binding = asRecord(item.cloud)
  const specTexts = asList(binding.specs ?? item.specs)
    .map(asRecord)
    .flatMap((spec) => leafTexts([spec.id, spec.label, spec.description, ...asList(spec.supportedAspectRatios)], 1))
  const profileTexts = leafTexts(item.capabilityProfile ?? binding.capabilityProfile, PROFILE_DEPTH)
  return GRID_WORDS.test([...profileTexts, ...specTexts].filter(Boolean).join(' ').toLowerCase())
}

/** A grid model runs with this spec whatever the node asked for. */
export const midjourneyGridSpecId = (): string => MIDJOURNEY_GRID_SPEC_ID
