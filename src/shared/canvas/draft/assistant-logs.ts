import { asList, asRecord, asText, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { clonePlainData, cutText, positive } from './fields.ts'

// The assistant owns the inner form of these two records; the draft only carries them without loss.

const LEDGER_TEXT_LIMITS = { goal: 360, lastModelReply: 600, lastReusablePrompt: 2000, lastUserMessage: 360 }

export function normalizeAssistantActionLog(stored: unknown): UnknownRecord[] {
  return asList(stored).map(clonePlainData).filter(isRecord)
}

export function normalizeTaskLedger(stored: unknown): UnknownRecord | null {
  const ledger = asRecord(clonePlainData(stored))
  if (!positive(ledger.updatedAt)) return null
  const texts = Object.entries(LEDGER_TEXT_LIMITS)
    .filter(([key]) => key in ledger)
    .map(([key, limit]) => [key, cutText(asText(ledger[key]), limit)] as const)
  return { ...ledger, ...Object.fromEntries(texts), version: 1 }
}
