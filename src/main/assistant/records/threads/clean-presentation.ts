/*
 * Turns unknown values into checked titles, labels and prompt cards, or throws an error with the
 * code THREAD_STORE_RECORD_INVALID. A list sends its items through the check for a single card,
 * which in turn checks content, digest and label. The digest ties a card to its content, so
 * whoever builds a card must compute it with the function exported here.
 */
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { asRecord, isRecord } from '#shared/kit/values.ts'
import type { PresentationArtifact } from '#shared/assistant/runtime/thread-terms.ts'
import { displayUnits, isValidModelThreadTitle } from '#shared/assistant/runtime/thread-titles.ts'
import { threadRulesFor } from './fields.ts'

// The names and prompt cards that a model gives a thread.

const SCHEMA = 'assistant-presentation-artifact-v1'
const MAX_ARTIFACTS = 32
const MAX_CONTENT_CODE_POINTS = 4_096
const MAX_LABEL_UNITS = 24

const { exact, text, hex64, fail } = threadRulesFor('RECORD_INVALID')

export function cleanModelTitle(value: unknown): string {
  const title = text(value, 32, 'model thread title')
  return isValidModelThreadTitle(title) ? title : fail('model thread title is invalid')
}

export function cleanPresentationLabel(value: unknown): string {
  // The 24 code points are counted before trimming, so padding uses up the budget. A line break at
  // the end is trimmed away, so "Plan\n" becomes "Plan", while one inside the label fails the next
  // check.
  const label = text(value, MAX_LABEL_UNITS, 'presentation label').trim()
  const isLine = !/[\u0000-\u001f\u007f]/.test(label) && displayUnits(label) <= MAX_LABEL_UNITS
  return isLine ? label : fail('presentation label is invalid or exceeds its display budget')
}

export const cleanPresentationContent = (value: unknown) => text(value, MAX_CONTENT_CODE_POINTS, 'presentation content')

/**
 * Covers only kind and content: a card may change its label or id and keep its digest.
 */
export const presentationContentDigest = (content: string): string =>
  digest('assistant-presentation-artifact-content-v1', { kind: 'prompt', content })

/** Null for an artifact of another schema or kind, where those are passed over. */
export function cleanPresentationArtifact(value: unknown, { ignoreUnknown = false } = {}): PresentationArtifact | null {
  // `ignoreUnknown` softens this test and the next one only. Once schema and kind match, a
  // malformed card throws in either mode.
  if (!isRecord(value)) return ignoreUnknown ? null : fail('presentation artifact must be a plain object')
  if (value.schema !== SCHEMA || value.kind !== 'prompt') {
    return ignoreUnknown ? null : fail('presentation artifact schema or kind is not supported')
  }
  const keys = ['schema', 'artifactId', 'kind', 'content', 'contentDigest'] as const
  const artifact = exact(value, keys, 'presentation artifact', ['label'])
  const artifactId = text(artifact.artifactId, 128, 'presentation artifact id')
  const content = cleanPresentationContent(artifact.content)
  const contentDigest = hex64(artifact.contentDigest, 'presentation content digest')
  if (contentDigest !== presentationContentDigest(content)) {
    fail('presentation content digest does not match the content')
  }
  // An absent label adds no key at all, instead of a key holding undefined.
  const label = artifact.label === undefined ? {} : { label: cleanPresentationLabel(artifact.label) }
  return deepFreeze({ schema: SCHEMA, artifactId, kind: 'prompt', content, ...label, contentDigest })
}

export function cleanPresentationArtifacts(value: unknown): readonly PresentationArtifact[] {
  // The limit counts the raw items, before foreign ones are dropped: 33 items fail even if only 30
  // are prompt cards.
  if (!Array.isArray(value) || value.length > MAX_ARTIFACTS) {
    return fail('presentation artifacts are invalid or unbounded')
  }
  const artifacts = value
    .map((item) => cleanPresentationArtifact(item, { ignoreUnknown: true }))
    .filter((artifact) => artifact !== null)
  // Ids alone decide: two cards with one id fail even when their content is equal.
  const areDistinct = new Set(artifacts.map(({ artifactId }) => artifactId)).size === artifacts.length
  return areDistinct ? Object.freeze(artifacts) : fail('presentation artifact identity is duplicated')
}

/**
 * A shallow test that picks prompt cards out of a mixed list. It does not recompute the digest or
 * look at content and label.
 */
export const isPromptArtifact = (value: unknown): value is PresentationArtifact => {
  const { schema, kind, artifactId } = asRecord(value)
  return schema === SCHEMA && kind === 'prompt' && typeof artifactId === 'string'
}
