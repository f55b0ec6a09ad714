/*
 * Holds the persona ids and brings a stored core profile of unknown shape into its valid form.
 */
import { asRecord, trimmedText } from '#shared/kit/values.ts'

/** The assistant's personas; the first is the default. */
export const ASSISTANT_IDS = Object.freeze(['olvenna', 'pirrasel', 'tamberlyn'] as const)

export type AssistantId = (typeof ASSISTANT_IDS)[number]

export interface CoreAssistantProfile {
  readonly displayName: string
  readonly onboardingCompleted: boolean
  readonly version: 1
}

const MAX_NAME_LENGTH = 18

export function normalizeCoreAssistantProfile(value: unknown): CoreAssistantProfile {
  const profile = asRecord(value)
  // Blanks are collapsed before the cut, so they don't use up the 18 characters; the cut can end
  // on a blank, hence the second trim.
  const name = trimmedText(profile.displayName).replace(/\s+/g, ' ').slice(0, MAX_NAME_LENGTH).trimEnd()
  return { displayName: name || 'Tessary', onboardingCompleted: profile.onboardingCompleted === true, version: 1 }
}
