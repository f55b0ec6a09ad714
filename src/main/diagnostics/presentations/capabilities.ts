/*
 * Keeps a table in memory of tokens, each tied to one page and to a checked, frozen copy of the
 * lease behind a picture. issue sweeps expired tokens, checks capacity and the lease, then stores
 * the entry. report looks the token up, checks page, shape and authority, and hands over to
 * accept, which enforces the order of stages, records the event and only then changes the entry. A
 * token goes from applied to confirmed or failed, or straight to rejected. issue throws when it
 * refuses, while report returns its refusals as codes.
 */
import { randomUUID } from 'node:crypto'
import { joinIdentity } from '#shared/canvas/presentation/source-identity.ts'
import { HEX64_PATTERN, isPlainObject } from '#shared/kit/records.ts'
import { asText, isOneOf, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import type { GenerationLeaseContext, Sender } from '#main/storage/grants/types.ts'
import { isRuntimeStage, type PresentationReport, type PresentationStage, readReport } from './report.ts'

/** What of a lease stands behind a page's reports. */
const TEXTS = [
  'canvasIdentity',
  'commitLeaseId',
  'executionRequestId',
  'generationAttemptId',
  'locatorKey',
  'nodeId',
  'ownerId',
  'primaryAssetDigest',
  'rootIdentity',
  'storageIdentity',
  'taskId',
  'workflowScopeKey',
] as const
/**
 * The only names that bindingOf lets through, and the source of the fields of PresentationIssue.
 * rootPath stands apart from TEXTS because those are trimmed.
 */
const INPUT_KEYS = ['authorityEpochAtIssue', 'kind', 'rootPath', 'workflowIdentity', ...TEXTS] as const

export interface PresentationIssue extends Pick<
  GenerationLeaseContext,
  Exclude<(typeof INPUT_KEYS)[number], 'commitLeaseId' | 'executionRequestId' | 'primaryAssetDigest'>
> {
  readonly commitLeaseId: string
  readonly executionRequestId: string
  readonly primaryAssetDigest: string
}

export interface CapabilityBinding extends PresentationIssue {
  readonly expectedSourceIdentity: string
}

/**
 * The stage is a plain string because a runtime-rejected report is recorded as rejected, which is
 * no stage of a report.
 */
export interface PresentationEvent extends Omit<PresentationReport, 'stage'> {
  readonly stage: string
  readonly status: 'succeeded' | 'failed' | 'rejected'
  readonly reasonCode: string
}

export type ReportAnswer =
  | { readonly ok: true; readonly stage: PresentationStage; readonly presentationWindowExpiresAt?: number }
  | { readonly ok: false; readonly errorCode: string }

type CapabilityLimits = Record<
  'ttlMs' | 'presentationWindowMs' | 'maxCapabilities' | 'maxCapabilitiesPerSender',
  number
>

export interface PresentationNeeds extends Partial<CapabilityLimits> {
  readonly createId?: () => string
  readonly now?: () => number
  /** Whether the page still holds the canvas as it did when the token was issued. It answers at once. */
  readonly isAuthorityCurrent: (binding: CapabilityBinding) => boolean
  /** What it throws refuses the report, so that the page may send it again. */
  readonly recordGenerationEvent: (binding: CapabilityBinding, event: PresentationEvent) => void
}

interface Capability {
  readonly binding: CapabilityBinding
  readonly issuedAt: number
  readonly senderId: number
  /**
   * The text is the report as JSON, kept to tell an exact repeat from a changed report of the same
   * stage.
   */
  readonly accepted: Map<PresentationStage, { readonly text: string; readonly receipt: ReportAnswer }>
  /**
   * Stays 0 until runtime-applied is accepted; refusalOfOrder checks for that stage before it
   * reads this.
   */
  windowEndsAt: number
  isTerminal: boolean
}

const DEFAULTS: CapabilityLimits = {
  ttlMs: 600_000,
  presentationWindowMs: 30_000,
  maxCapabilities: 512,
  maxCapabilitiesPerSender: 64,
}

const EVENTS = {
  'presentation-confirmed': {
    stage: 'presentation-confirmed',
    status: 'succeeded',
    reasonCode: 'PRESENTATION_CONFIRMED',
  },
  'presentation-failed': { stage: 'presentation-failed', status: 'failed', reasonCode: 'PRESENTATION_FAILED' },
  'runtime-applied': { stage: 'runtime-applied', status: 'succeeded', reasonCode: 'RUNTIME_APPLIED' },
  'runtime-rejected': { stage: 'rejected', status: 'rejected', reasonCode: 'RUNTIME_REJECTED' },
} as const satisfies Record<PresentationStage, PresentationEvent>

/** The page forms the identity of the picture that it shows in the same way. */
export const expectedSourceIdentity = (primaryAssetDigest: string): string =>
  joinIdentity(['verified', primaryAssetDigest, 'image-preview-v1'])

/**
 * Checks names and not values. An absent key passes, so the caller has to look for what is
 * missing.
 */
function assertKeys(value: unknown, keys: readonly string[], label: string): UnknownRecord {
  if (!isPlainObject(value) || !Object.keys(value).every((key) => keys.includes(key))) {
    throw new Error(`${label} contains an unsupported field.`)
  }
  return value
}

function bindingOf(given: unknown, senderId: number): CapabilityBinding {
  const label = 'presentation capability binding'
  const input = assertKeys(given, INPUT_KEYS, label)
  const place = assertKeys(input.workflowIdentity, ['fileName', 'workflowId'], `${label} workflow identity`)
  const texts = Object.fromEntries(TEXTS.map((key) => [key, trimmedText(input[key])])) as Record<
    (typeof TEXTS)[number],
    string
  >
  // Just one of these two may be filled, depending on kind, so they are kept out of the texts that
  // must not be empty.
  const { canvasIdentity, rootIdentity, ...required } = texts
  const primaryAssetDigest = texts.primaryAssetDigest.toLowerCase()
  const workflowIdentity = { fileName: trimmedText(place.fileName), workflowId: trimmedText(place.workflowId) }
  // A folder's name may end in a blank.
  const rootPath = asText(input.rootPath)
  const { authorityEpochAtIssue, kind } = input
  // A project has a rootIdentity and no canvasIdentity, a personal canvas the reverse: for a
  // project, '1:2' and '' give true === true and false === false. The lease must also belong to
  // the page that asks, so page 7 gets no token for owner '8'.
  const isSound =
    Number.isSafeInteger(authorityEpochAtIssue) &&
    isOneOf(kind, ['project', 'personal']) &&
    (rootIdentity !== '') === (kind === 'project') &&
    (canvasIdentity !== '') === (kind === 'personal') &&
    ![rootPath, ...Object.values(required), ...Object.values(workflowIdentity)].includes('') &&
    HEX64_PATTERN.test(primaryAssetDigest) &&
    texts.ownerId === String(senderId)
  if (!isSound) throw new Error(`${label} is incomplete or inconsistent.`)
  // The lower-case digest has to come after the spread, or the one in texts would win. Freezing is
  // shallow, so workflowIdentity is frozen by itself.
  return Object.freeze({
    ...texts,
    authorityEpochAtIssue,
    kind,
    rootPath,
    primaryAssetDigest,
    workflowIdentity: Object.freeze(workflowIdentity),
    expectedSourceIdentity: expectedSourceIdentity(primaryAssetDigest),
  }) as CapabilityBinding
}

/**
 * A value that is no safe integer, undefined included, falls back to the default, and one below 1
 * becomes 1. For ttlMs, 2.5 gives 600 000 and -5 gives 1.
 */
function limitsOf(given: Partial<CapabilityLimits>): CapabilityLimits {
  const limit = (key: keyof CapabilityLimits) =>
    Number.isSafeInteger(given[key]) ? Math.max(1, given[key]!) : DEFAULTS[key]
  return {
    ttlMs: limit('ttlMs'),
    presentationWindowMs: limit('presentationWindowMs'),
    maxCapabilities: limit('maxCapabilities'),
    maxCapabilitiesPerSender: limit('maxCapabilitiesPerSender'),
  }
}

const refused = (errorCode: string): ReportAnswer => Object.freeze({ errorCode, ok: false })

/**
 * The tokens with which a page reports whether it applied a delivered picture, and then whether it showed it. A report
 * is evidence only. Tokens end with the process.
 */
export function createGenerationPresentationDiagnostics(needs: PresentationNeeds) {
  const { createId = randomUUID, now = Date.now, isAuthorityCurrent, recordGenerationEvent } = needs
  const limits = limitsOf(needs)
  const capabilities = new Map<string, Capability>()
  // A token is over at exactly its limit: issued at 0 with 600 000 ms, it has expired at 600 000.
  const hasExpired = ({ issuedAt }: Capability, time = now()) => time - issuedAt >= limits.ttlMs

  function removeWhere(isGone: (capability: Capability) => boolean): number {
    const gone = [...capabilities].filter(([, capability]) => isGone(capability))
    for (const [token] of gone) capabilities.delete(token)
    return gone.length
  }
  // The time is read once, so all entries are judged by the same moment.
  const sweep = (time = now()) => removeWhere((capability) => hasExpired(capability, time))
  const revokeSender = ({ id }: Pick<Sender, 'id'>) => removeWhere(({ senderId }) => senderId === id)

  function issue(sender: Sender, input: PresentationIssue) {
    if (!Number.isSafeInteger(sender.id) || sender.isDestroyed()) {
      throw new Error('presentation capability sender is unavailable.')
    }
    // Has to come before the counts, or expired tokens would use up capacity.
    sweep()
    const ofPage = [...capabilities.values()].filter(({ senderId }) => senderId === sender.id).length
    if (capabilities.size >= limits.maxCapabilities || ofPage >= limits.maxCapabilitiesPerSender) {
      throw new Error('presentation capability capacity is exhausted.')
    }
    const binding = bindingOf(input, sender.id)
    // Trimmed because report and bindingFor look up a trimmed token. An id already in the table is
    // refused, since set would replace the entry that holds it.
    const presentationToken = trimmedText(createId())
    if (!presentationToken || capabilities.has(presentationToken)) {
      throw new Error('opaque presentation capability allocation failed.')
    }
    const issuedAt = now()
    capabilities.set(presentationToken, {
      binding,
      issuedAt,
      senderId: sender.id,
      accepted: new Map(),
      windowEndsAt: 0,
      isTerminal: false,
    })
    return Object.freeze({ expiresAt: issuedAt + limits.ttlMs, ok: true, presentationToken } as const)
  }

  // Only a plain true counts; a promise or a throw is taken as no.
  function isCurrent(binding: CapabilityBinding): boolean {
    try {
      return isAuthorityCurrent(binding) === true
    } catch {
      return false
    }
  }

  // accept has dealt with repeats before this runs, so any accepted stage rules out a runtime
  // report. The last moment of the window still belongs to it.
  function refusalOfOrder({ accepted, windowEndsAt }: Capability, stage: PresentationStage): string | undefined {
    if (isRuntimeStage(stage)) return accepted.size > 0 ? 'PRESENTATION_STAGE_OUT_OF_ORDER' : undefined
    if (!accepted.has('runtime-applied')) return 'PRESENTATION_STAGE_OUT_OF_ORDER'
    return now() > windowEndsAt ? 'PRESENTATION_WINDOW_EXPIRED' : undefined
  }

  function accept(capability: Capability, report: PresentationReport): ReportAnswer {
    const { stage, ...flags } = report
    const { accepted, binding } = capability
    const text = JSON.stringify(report)
    // Looked up before the terminal flag and the window, so a repeat gets its first receipt even
    // when it comes late. Texts are compared, so the order of keys in what readReport returns
    // matters.
    const earlier = accepted.get(stage)
    if (earlier) return earlier.text === text ? earlier.receipt : refused('PRESENTATION_REPORT_CONFLICT')
    if (capability.isTerminal) return refused('PRESENTATION_ALREADY_TERMINAL')
    const refusal = refusalOfOrder(capability, stage)
    if (refusal) return refused(refusal)

    const opensWindow = stage === 'runtime-applied'
    // The window can reach past the token: applied 590 000 ms after issue, it ends at 620 000, but
    // with the default limits report refuses from 600 000 on.
    const presentationWindowExpiresAt = now() + limits.presentationWindowMs
    const receipt = Object.freeze({ ok: true, ...(opensWindow && { presentationWindowExpiresAt }), stage } as const)
    // The entry must not change before the recorder has returned. Were it marked first, a retry
    // after a failure would get a receipt for an event that was not kept.
    try {
      recordGenerationEvent(binding, Object.freeze({ ...EVENTS[stage], ...flags }))
    } catch {
      return refused('PRESENTATION_DIAGNOSTICS_UNAVAILABLE')
    }
    accepted.set(stage, { text, receipt })
    // Only runtime-applied leaves a stage to come; a rejection ends the token just as confirmed
    // and failed do.
    if (opensWindow) capability.windowEndsAt = presentationWindowExpiresAt
    else capability.isTerminal = true
    return receipt
  }

  function report(sender: Sender, givenToken: unknown, given: unknown): ReportAnswer {
    const token = trimmedText(givenToken)
    const capability = capabilities.get(token)
    if (!capability) return refused('PRESENTATION_CAPABILITY_INVALID')
    // The expired entry goes at once, so a second try is answered with
    // PRESENTATION_CAPABILITY_INVALID.
    if (hasExpired(capability)) {
      capabilities.delete(token)
      return refused('PRESENTATION_CAPABILITY_EXPIRED')
    }
    if (capability.senderId !== sender.id) return refused('PRESENTATION_CAPABILITY_OWNER_MISMATCH')
    if (sender.isDestroyed()) {
      // Drops all tokens of the page, not just the one it sent.
      revokeSender(sender)
      return refused('PRESENTATION_CAPABILITY_INVALID')
    }
    // A string here is the error code for a malformed report.
    const read = readReport(given)
    if (typeof read === 'string') return refused(read)
    return isCurrent(capability.binding) ? accept(capability, read) : refused('PRESENTATION_AUTHORITY_STALE')
  }

  return Object.freeze({
    issue,
    // Only looks: unlike report, it leaves an expired entry in place, and it does not ask whether
    // the authority is current.
    bindingFor(sender: Sender, token: unknown): CapabilityBinding | undefined {
      const capability = capabilities.get(trimmedText(token))
      const isHeld = capability?.senderId === sender.id && !sender.isDestroyed() && !hasExpired(capability)
      return isHeld ? capability.binding : undefined
    },
    report,
    revokeSender,
    sweep,
    // Expired entries count too, until a sweep or a report removes them.
    size: () => capabilities.size,
  })
}
