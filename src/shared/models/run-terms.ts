/*
 * Holds the fixed terms of a capability and builds the checks for them. A protocol passes in its
 * own exact and integer rules together with a fail callback. Wrong shapes and ranges are thus
 * reported by those rules, while well-formed terms that disagree with the fixed ones fail as
 * CAPABILITY.
 */
import type { createValueRules } from './protocols/value-rules.ts'

// The terms that a capability states in the same way under both run protocols.

export const RUN_IDENTITY = 'owner-app-version-clientRunId'

export const DELIVERY = Object.freeze({
  authorization: 'signed_url',
  originPolicy: 'same_as_api',
  redirects: 'forbidden',
} as const)

/**
 * Lists the members of PollLimits for use at run time, where the interface no longer exists; keep
 * the two in step.
 */
export const POLL_LIMIT_KEYS = ['maxCreateRequests', 'maxPollRequests', 'queueSeconds', 'pollDeadlineSeconds'] as const

export interface PollLimits {
  readonly maxCreateRequests: 1
  readonly maxPollRequests: number
  readonly queueSeconds: number
  readonly pollDeadlineSeconds: number
}

export interface Retention {
  readonly quoteSeconds: number
  readonly resultSeconds: number
  readonly statusSeconds: number
}

interface TermRules extends Pick<ReturnType<typeof createValueRules>, 'exact' | 'integer'> {
  readonly fail: (reason: 'CAPABILITY') => never
}

export function createTermChecks({ exact, integer, fail }: TermRules) {
  return Object.freeze({
    checkDelivery: (value: unknown): void => {
      const keys = ['authorization', 'originPolicy', 'redirects'] as const
      const delivery = exact(value, keys)
      if (keys.some((key) => delivery[key] !== DELIVERY[key])) fail('CAPABILITY')
    },
    checkPollLimits: (limits: Readonly<Record<keyof PollLimits, unknown>>): void => {
      // Compared strictly, so the string '1' fails as well.
      if (limits.maxCreateRequests !== 1) fail('CAPABILITY')
      integer(limits.maxPollRequests, 1, 120)
      integer(limits.queueSeconds, 1, 86_400)
      integer(limits.pollDeadlineSeconds, 1, 86_400)
    },
    checkRetention: (value: unknown): void => {
      const retention = exact(value, ['quoteSeconds', 'resultSeconds', 'statusSeconds'])
      integer(retention.quoteSeconds, 1, 3600)
      const resultSeconds = integer(retention.resultSeconds, 1, 604_800)
      // The status must last at least as long as the result: 600 and 600 seconds pass, 599 and 600
      // fail. Its own range is checked first.
      if (integer(retention.statusSeconds, 1, 2_592_000) < resultSeconds) fail('CAPABILITY')
    },
  })
}
