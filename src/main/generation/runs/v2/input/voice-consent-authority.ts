/*
 * Ties voice consent to a live run: consent records are offered, decided and re-read through ports
 * that the caller supplies, and an approved one can be turned into a permit. The records live
 * behind read and append; the only state held here is the module-wide set of issued permits. The
 * order is request, then decide with the id of the returned offer, then permit. A permit can be
 * checked synchronously by identity and digest, or through the authority, which also reads the
 * record again and so notices a revocation.
 */
import { exact, fail } from '#shared/models/protocols/run-v2/core.ts'
import { sameJson } from '#main/generation/records/run-v2/request.ts'
import * as voiceConsent from './voice-consent.ts'
import {
  assertApproved,
  cleanBinding,
  type ConsentBinding,
  type ConsentEvent,
  consentHash,
  type ConsentTitles,
  offer,
  type VoiceConsent,
} from './voice-consent.ts'

type Later<Value> = Value | Promise<Value>

/** Recognised by identity: a stored, copied or rebuilt token is no permit. */
export interface VoicePermit {
  readonly consentId: string
  readonly bindingDigest: string
}

export type ConsentWrite =
  | { readonly type: 'offered'; readonly record: VoiceConsent }
  | { readonly type: 'decided'; readonly binding: ConsentBinding; readonly event: ConsentEvent }

export interface ConsentDecision<Actor> {
  readonly binding: ConsentBinding
  readonly consentId: string
  readonly decision: ConsentEvent['type']
  readonly actor: Actor
}

export interface ConsentPorts<Actor> {
  readonly read: (binding: ConsentBinding) => Later<unknown>
  /** Writes durably and answers the record as it now stands. */
  readonly append: (write: ConsentWrite) => Later<unknown>
  /** True while the binding still describes the run as it is now. */
  readonly assertCurrent: (binding: ConsentBinding) => Later<boolean>
  readonly authorizeUser: (question: {
    actor: Actor
    record: VoiceConsent
    decision: ConsentEvent['type']
  }) => Later<boolean>
  readonly clock?: () => number
}

/**
 * Membership is by object identity, so a spread copy with equal fields is not found. The set is
 * held in memory only: permits do not outlast the process, and weak references let unused ones be
 * collected.
 */
const issuedPermits = new WeakSet<VoicePermit>()

const changed = () => fail('VOICE_CONSENT_CHANGED')

/**
 * Looks at the token and the binding digest only, without reading the record. A permit whose
 * consent was revoked after issue still passes here; the authority's method of the same name
 * covers that case.
 */
export function assertPermit(token: VoicePermit, expected: ConsentBinding): void {
  if (!issuedPermits.has(token) || token.bindingDigest !== consentHash(expected)) fail('VOICE_CONSENT_REQUIRED')
}

/** Asks before and after every read and write whether the run is still the one that the consent is about. */
export function createAuthority<Actor>(ports: ConsentPorts<Actor>) {
  const { read, append, assertCurrent, authorizeUser, clock = Date.now } = ports
  if ([read, append, assertCurrent, authorizeUser, clock].some((port) => typeof port !== 'function')) {
    fail('VOICE_CONSENT_OWNER')
  }

  // Insists on the literal true, so a port that answers with some other truthy value counts as a
  // changed run.
  async function current(binding: ConsentBinding): Promise<void> {
    if ((await assertCurrent(binding)) !== true) changed()
  }

  function ofBinding(stored: unknown, binding: ConsentBinding): VoiceConsent {
    const record = voiceConsent.clean(stored)
    return sameJson(record.binding, binding) ? record : changed()
  }

  // The expected record is computed here and the port's answer must equal it, so a write that was
  // lost, altered or overtaken by another ends as UNCONFIRMED.
  async function write(change: ConsentWrite, expected: VoiceConsent): Promise<VoiceConsent> {
    const stored = voiceConsent.clean(await append(change))
    await current(expected.binding)
    return sameJson(stored, expected) ? stored : fail('VOICE_CONSENT_UNCONFIRMED')
  }

  async function readApproved(given: ConsentBinding): Promise<VoiceConsent> {
    const binding = cleanBinding(given)
    await current(binding)
    const record = assertApproved((await read(binding)) ?? fail('VOICE_CONSENT_REQUIRED'), binding)
    await current(binding)
    return record
  }

  return Object.freeze({
    /** An offer is made once for each binding, whatever has become of it. */
    async request(binding: ConsentBinding, titles: ConsentTitles): Promise<VoiceConsent> {
      const record = offer({ binding, ...titles, now: clock() })
      await current(record.binding)
      const stored = await read(record.binding)
      if (!stored) return write({ type: 'offered', record }, record)
      // The earlier record comes back with its own titles, times and decision; the offer just
      // built is dropped. After a rejection the caller therefore gets the rejected record, not a
      // fresh chance to decide.
      const earlier = ofBinding(stored, record.binding)
      await current(record.binding)
      return earlier
    },

    async decide(given: ConsentDecision<Actor>): Promise<VoiceConsent> {
      exact(given, ['binding', 'consentId', 'decision', 'actor'])
      const { consentId, decision, actor } = given
      const binding = cleanBinding(given.binding)
      await current(binding)
      const record = ofBinding(await read(binding), binding)
      // The id covers the reviewed titles, terms and times, so a decision made on a different
      // offer for the same binding is refused.
      if (record.id !== consentId) changed()
      if ((await authorizeUser({ actor, record, decision })) !== true) fail('VOICE_CONSENT_USER_REQUIRED')
      // Authorising may take a while, so the run is checked again before the decision is timed and
      // written.
      await current(binding)
      const event: ConsentEvent = { type: decision, consentId, source: 'user', at: clock() }
      return write({ type: 'decided', binding, event }, voiceConsent.advance(record, event))
    },

    async permit(binding: ConsentBinding): Promise<VoicePermit> {
      const record = await readApproved(binding)
      const token = Object.freeze({ consentId: record.id, bindingDigest: consentHash(record.binding) })
      issuedPermits.add(token)
      return token
    },

    async assertPermit(token: VoicePermit, binding: ConsentBinding): Promise<void> {
      assertPermit(token, binding)
      // The stored approval must be the one that the permit was issued for, even though the
      // binding already matches.
      if ((await readApproved(binding)).id !== token.consentId) changed()
    },
  })
}
