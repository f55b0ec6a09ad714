/*
 * Leads from the outcome of a tool call to the uploaded asset that a later turn can name. The
 * outcome gives one source id, the source is proved to belong to this run scope and call, and its
 * upload entry must then agree with it on content. Each step throws the same error on doubt, so a
 * caller gets a fully matched result or none.
 */
import type { ProcessMediaCapability } from '#shared/assistant/model/wire-records.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { cleanRuntimeMediaMetadata } from '#main/media/inputs/media-metadata.ts'
import type { HarnessToolOutcome } from '../tools/types.ts'
import { cleanSource, toolRulesOf } from './media-sources.ts'
import { resolveUpload } from './media-uploads.ts'
import { fitsOneInput } from './turn-media.ts'
import type { HarnessMediaSource, MediaUploads, ToolMediaSource } from './types.ts'

// From what a tool answered to the assets that the next turn names.

function fail(): never {
  throw new Error('HARNESS_TOOL_MEDIA_BINDING_UNCONFIRMED')
}
const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

export interface ToolMediaQuestion {
  readonly scope: RunScope
  readonly callId: string
  readonly outcome: HarnessToolOutcome
  readonly sources: Readonly<Record<string, HarnessMediaSource>>
}

/** The one medium that the outcome names. The outcome must be what that medium makes of it. */
export function sourceForOutcome({ scope, callId, outcome, sources }: ToolMediaQuestion): ToolMediaSource {
  const ids = outcome.mediaSourceIds
  // Exactly one id is accepted; none, or two, fails.
  const sourceId = Array.isArray(ids) && ids.length === 1 ? String(ids[0]) : fail()
  // The id comes from the outcome, so an own-property test keeps a name such as `constructor` from
  // finding something inherited.
  const held = Object.hasOwn(sources, sourceId) ? sources[sourceId]! : fail()
  const rules = toolRulesOf(held.schema) ?? fail()
  const source = cleanSource(held) as ToolMediaSource
  const receipt = JSON.parse(source.readReceiptJson) as { readonly source: { readonly scope: unknown } }
  // The outcome is built anew from the held source and compared as a whole, so an outcome altered
  // in any field fails although its source id is right. The scope is compared with the one inside
  // the read receipt.
  const isOwn =
    source.sourceId === sourceId &&
    source.origin.toolCallId === callId &&
    same(receipt.source.scope, scope) &&
    same(rules.outcome(source), outcome)
  return isOwn ? source : fail()
}

/**
 * Results keep the order of the outcomes, and one that fails throws for the whole list.
 */
export const sourcesOfOutcomes = (
  scope: RunScope,
  outcomes: readonly Pick<ToolMediaQuestion, 'callId' | 'outcome'>[],
  sources: ToolMediaQuestion['sources'],
): readonly ToolMediaSource[] => outcomes.map((named) => sourceForOutcome({ scope, sources, ...named }))

export function assetIdsForOutcome({
  uploads,
  ...question
}: ToolMediaQuestion & { readonly uploads: Pick<MediaUploads, 'entries'> }): readonly string[] {
  const source = sourceForOutcome(question)
  const { entry } = resolveUpload({ sources: question.sources, uploads, sourceId: source.sourceId })
  // An upload that is merely requested, acknowledged or reused does not pass at this point; its
  // metadata must have been verified. An image must also have gone up as `native-image`.
  if (entry?.state !== 'metadata-verified' || entry.mode !== `native-${source.type}`) return fail()
  const { asset } = cleanRuntimeMediaMetadata(entry.metadata)
  // The entry and its metadata must name the same asset, and that asset must have the digest,
  // type, MIME type and size of the source that the tool read.
  const isSame =
    asset.id === entry.assetId &&
    (['sha256', 'type', 'mimeType', 'sizeBytes'] as const).every((fact) => asset[fact] === source[fact])
  return isSame ? Object.freeze([asset.id]) : fail()
}

/** Before any of them is sent: the model takes all of them together. */
export function assertSourceBatch(sources: readonly HarnessMediaSource[], capability: ProcessMediaCapability): void {
  if (!fitsOneInput(sources, capability)) fail()
}
