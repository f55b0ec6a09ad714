import { sha256 } from '#primitives'
import type { MediaKind } from '#shared/canvas/types.ts'
import { cutText } from '#shared/canvas/draft/fields.ts'
import { trimmedText } from '#shared/kit/values.ts'
import { publicText } from '../formats/public-data.ts'
import { assistantNodeChoiceIdV1 } from './node-choice.ts'

const MAX_LABEL_LENGTH = 80

/** A name as the assistant may see it: masking it again changes nothing, or both digests of the catalogue would break. */
export function safeLabel(value: unknown): string | undefined {
  const readable = trimmedText(value).replace(/[\u0000-\u001f\u007f]+/g, ' ')
  const label = cutText(publicText(readable, Infinity), MAX_LABEL_LENGTH).trim()
  return label && publicText(label, MAX_LABEL_LENGTH) === label ? label : undefined
}

/** The choice ids of one model on the line by which a node would run it. */
export function choiceIdsOf(kind: MediaKind, modelId: string, lineId: string | undefined) {
  const model = { kind, lineId: lineId ?? null, modelId }
  return {
    model: assistantNodeChoiceIdV1('model', model, sha256),
    spec: (specId: string) => assistantNodeChoiceIdV1('spec', { ...model, specId }, sha256),
    value: (valueKind: 'voice' | 'format', specId: string, value: string) =>
      assistantNodeChoiceIdV1(valueKind, { ...model, specId, value }, sha256),
  }
}
