/*
 * Reads two small records from unchecked stored data, a named note and a visual summary, and gives
 * undefined when nothing usable is left. Both are rebuilt field by field, so unknown keys fall
 * away.
 */
import { asList, asRecord, withoutAbsent } from '#shared/kit/values.ts'
import type { ReferenceAnnotation, VisualSummary } from '../types.ts'
import { choice, nonBlank, nonEmpty, nonZero } from './fields.ts'

// What the user and the assistant write about a medium.

export function normalizeReferenceAnnotation(value: unknown): ReferenceAnnotation | undefined {
  const stored = asRecord(value)
  const name = nonBlank(stored.name)
  const note = nonBlank(stored.note)
  // One of the two is enough to keep the annotation.
  return name || note ? withoutAbsent({ name, note }) : undefined
}

/**
 * Unusable entries are left out rather than replaced, so positions may shift.
 */
const textList = (value: unknown): string[] => asList(value).flatMap((item) => nonBlank(item) ?? [])

export function normalizeVisualSummary(value: unknown): VisualSummary | undefined {
  const stored = asRecord(value)
  const status = choice(stored.status, ['pending', 'failed', 'ready'])
  // Without a known status the whole summary goes, however much text it holds.
  if (!status) return undefined
  // An error survives only beside `pending` or `failed`; a ready summary loses it.
  return withoutAbsent<VisualSummary>({
    color: nonEmpty(stored.color),
    composition: nonEmpty(stored.composition),
    error: status === 'ready' ? undefined : nonEmpty(stored.error),
    lighting: nonEmpty(stored.lighting),
    model: nonEmpty(stored.model),
    motion: nonEmpty(stored.motion),
    scene: nonEmpty(stored.scene),
    sourceAssetIds: textList(stored.sourceAssetIds),
    status,
    style: nonEmpty(stored.style),
    subjects: textList(stored.subjects),
    summary: nonEmpty(stored.summary),
    updatedAt: nonZero(stored.updatedAt),
  })
}
