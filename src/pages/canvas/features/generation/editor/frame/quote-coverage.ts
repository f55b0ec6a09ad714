import { orNull } from '#shared/kit/records.ts'
import { asRecord, codePointLength, isRecord, trimmedText } from '#shared/kit/values.ts'

/** What is left of a run's input signature when its wording, which rarely changes the price, is taken out. */
export function stripPromptFromInputSignature(signature: string, includeCounts = false): string {
  const { nodeId, settings, references } = asRecord(orNull((): unknown => JSON.parse(signature)))
  if (typeof nodeId !== 'string' || !isRecord(settings) || !Array.isArray(references)) return signature
  const { prompt, voiceDescription, ...otherSettings } = settings
  return JSON.stringify({
    nodeId,
    settings: otherSettings,
    ...(includeCounts && {
      characters: codePointLength(trimmedText(prompt)),
      voiceCharacters: codePointLength(trimmedText(voiceDescription)),
    }),
    references: references.map(asRecord).map(({ kind, asset }) => ({
      kind,
      mediaKind: asRecord(asset).type,
      durationMs: asRecord(asset).durationMs,
    })),
  })
}

export interface ComparableQuote {
  readonly modelId?: string
  readonly specId?: string
  readonly unit?: string
  readonly costPoints: number
  readonly quoteKind?: string
}

const isCost = (points: number) => Number.isFinite(points) && points >= 0 && points <= Number.MAX_SAFE_INTEGER / 1e6

/** Whether someone who has seen the earlier quote need not be asked again for the fresh one. */
export function isQuoteCovered(earlier: ComparableQuote, fresh: ComparableQuote): boolean {
  if (earlier.modelId !== fresh.modelId || earlier.specId !== fresh.specId || earlier.unit !== fresh.unit) return false
  if (!isCost(earlier.costPoints) || !isCost(fresh.costPoints)) return false
  if (fresh.quoteKind !== 'exact' && fresh.quoteKind !== 'upper_bound') return false
  if (earlier.quoteKind === 'upper_bound') return fresh.costPoints <= earlier.costPoints
  return earlier.quoteKind === 'exact' && fresh.quoteKind === 'exact' && fresh.costPoints === earlier.costPoints
}
