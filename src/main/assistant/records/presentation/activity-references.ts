/*
 * Gathers the media that a run read, fed into a generation or got out of one, and gives them ids
 * that a page can hold. Candidates come from the media sources first and the generation operations
 * second; `collect` drops unusable kinds, seals an id and caps the list, and `project` strips the
 * origin before the result leaves. The origin stays on this side, paired with the reference, so
 * that an id can be traced back to its medium.
 */
import { publicText } from '#shared/assistant/formats/public-data.ts'
import { type ActivityReference, clean } from '#shared/assistant/presentation/activity-references.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { asList, asRecord, asText, isOneOf } from '#shared/kit/values.ts'
import type { GenerationOperation, MainGenerationState } from '../generation/types.ts'
import type { AssistantRun } from '../runs/types.ts'
import { activityId, mediaActivityId } from './activity-ids.ts'
import type { MediaPresentationSource } from './types.ts'

const MAX_REFERENCES = 128
const MAX_TITLE = 60

/** How a reference finds its bytes again. No page ever sees it. */
export type ReferenceOrigin =
  | { readonly type: 'source'; readonly sourceId: string }
  | { readonly type: 'input' | 'result'; readonly callId: string; readonly index: number }

export interface CollectedReference {
  readonly reference: ActivityReference
  readonly origin: ReferenceOrigin
}

interface Candidate {
  readonly activity: string
  readonly origin: ReferenceOrigin
  readonly kind: unknown
  readonly nodeId: unknown
  readonly title: unknown
}

/** The media that a generation started from, or brought forth. */
export const assetsOf = ({ plan, stage, materialized }: GenerationOperation, type: 'input' | 'result') => {
  if (type === 'input') return asList(plan.request.referenceAssets).map(asRecord)
  // Results count once the stage is verified; until then an operation offers its inputs alone.
  return stage?.phase === 'verified' ? asList(materialized?.result.assets).map(asRecord) : []
}

function candidatesOf(
  { scope }: AssistantRun,
  { operations }: Pick<MainGenerationState, 'operations'>,
  sources: readonly MediaPresentationSource[],
): readonly Candidate[] {
  const media = sources.map(({ sourceId, type, nodeId, label }): Candidate => ({
    activity: mediaActivityId(scope, sourceId),
    origin: { type: 'source', sourceId },
    kind: type,
    nodeId,
    title: label,
  }))
  // Inputs and results are numbered separately from 0, so the origin's type is what tells input 0
  // from result 0 of the same call.
  const generated = Object.entries(operations).flatMap(([callId, operation]) => {
    const activity = activityId(scope, callId)
    const { nodeId, confirmationSummary } = operation.plan
    return [
      ...assetsOf(operation, 'input').map(({ type, sourceNodeId, title, referenceLabel }, index): Candidate => ({
        activity,
        origin: { type: 'input', callId, index },
        kind: type,
        nodeId: sourceNodeId,
        title: title || referenceLabel,
      })),
      ...assetsOf(operation, 'result').map(({ type }, index): Candidate => ({
        activity,
        origin: { type: 'result', callId, index },
        kind: type,
        nodeId,
        title: confirmationSummary.nodeTitle,
      })),
    ]
  })
  // The order decides what survives the cap in `collect`: sources come before generated media.
  return [...media, ...generated]
}

function titleOf(title: unknown): string {
  // Spreading cuts by code points, so an emoji at the limit is not split into half a surrogate
  // pair.
  const cut = [...(asText(title) || '素材')].slice(0, MAX_TITLE).join('')
  // Sixty code points can take up to 120 UTF-16 units, hence the doubled limit.
  return publicText(cut.replace(/[\u0000-\u001f]/g, ' '), 2 * MAX_TITLE)
}

/** The pictures, clips and sounds that a run used or made. */
export function collect(
  run: AssistantRun,
  generations: Pick<MainGenerationState, 'operations'>,
  sources: readonly MediaPresentationSource[],
): readonly CollectedReference[] {
  return candidatesOf(run, generations, sources)
    .flatMap(({ activity, origin, kind, nodeId, title }): readonly CollectedReference[] => {
      // Dropped before the cap, so unusable kinds use up none of the 128 places. The index in the
      // origin was given earlier and still counts them.
      if (!isOneOf(kind, ['image', 'video', 'audio'])) return []
      // The origin is part of the hash, so two media of one activity get different ids. Changing
      // the shape of an origin changes the ids derived from it.
      const seal = digest('assistant-activity-ref-v1', { scope: run.scope, activityId: activity, origin })
      const reference = {
        id: `activity-ref-${seal.slice(0, 48)}`,
        activityId: activity,
        nodeId: asText(nodeId),
        kind,
        title: titleOf(title),
      }
      return [{ reference, origin }]
    })
    .slice(0, MAX_REFERENCES)
}

export const project = (...facts: Parameters<typeof collect>): readonly ActivityReference[] =>
  clean(collect(...facts).map(({ reference }) => reference))
