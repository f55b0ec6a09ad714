/*
 * Describes which follow-up actions a result offers and derives the digests that pin such an
 * answer down. A discovery is a union split by `availability`: the available half carries a source
 * snapshot, an expiry and a revision, while the unavailable half holds null in those places and
 * gives a reason code. `revision` hashes the offer together with its snapshot, and
 * `sourceSnapshotDigest` hashes the snapshot alone. Both put their value through `canonical`
 * first, so a field added to a hashed type changes the digests that both sides must agree on.
 */
import { sha256 } from '#primitives'
import type { ImageProtocol, ImageResolution, ParameterValue } from '../inputs/input-profile.ts'
import { canonical } from '#shared/kit/plain-json.ts'
import type { RunInputProfile } from '../protocols/run-v2/capability.ts'
import type { MjSourceOutput } from './action-draft.ts'
import {
  ACTION_PROTOCOL_TERMS,
  type ActionProtocol,
  type ActionSourceRole,
  type ImageAction,
  type PromptMode,
} from './image-actions.ts'

// What the service says about the follow-up actions of one result. Both sides compute the same two digests.

export const MODEL_VERSION = '8.2'

export const UNAVAILABLE = Object.freeze([
  'SOURCE_NOT_READY',
  'SOURCE_EXPIRED',
  'SOURCE_UNSUPPORTED',
  'SOURCE_UNSETTLED',
  'ACTION_NOT_QUALIFIED',
  'CAPABILITY_UNCONFIRMED',
] as const)
export const NATIVE_UNAVAILABLE = Object.freeze([...UNAVAILABLE, 'SOURCE_REVOKED', 'SOURCE_STOPPED'] as const)

/** The one code with which each status refuses a discovery by asset. */
export const NATIVE_REFUSALS = Object.freeze({
  400: 'MJ_ACTION_PROTOCOL_REQUIRED',
  401: 'AUTH_REQUIRED',
  403: 'ACCESS_DENIED',
  404: 'MJ_ACTION_SOURCE_NOT_FOUND',
  409: 'MJ_ACTION_SOURCE_CHANGED',
  429: 'RATE_LIMITED',
  503: 'GENERATION_RUN_UNAVAILABLE',
})

export type NativeRefusalStatus = keyof typeof NATIVE_REFUSALS
/**
 * Taken from the longer native list, so the type also admits the two codes that `UNAVAILABLE`
 * lacks.
 */
export type UnavailableReason = (typeof NATIVE_UNAVAILABLE)[number]

export interface MjSource {
  readonly taskId: string
  readonly resultDigest: string
}

export interface MjSourceSnapshot extends MjSource {
  readonly protocol: string
  readonly modelId: string
  readonly specId: string
  readonly modelVersion: typeof MODEL_VERSION
  readonly imageProtocol: ImageProtocol
  readonly prompt: string
  readonly parameters: Readonly<Record<string, ParameterValue>>
  readonly referenceCount: number
  readonly resultExpiresAt: string
  readonly outputs: readonly MjSourceOutput[]
  /** Under every action protocol but the first. */
  readonly resolution?: ImageResolution
  /** Under the native protocol, whose actions may outlive the result's addresses. */
  readonly actionExpiresAt?: string
}

export interface MjFeeBound {
  readonly pricingRevision: string
  readonly currency: 'points'
  readonly billingMode: 'fixed'
  readonly quoteKind: 'exact'
  readonly chargeMode: 'wallet' | 'exempt'
  readonly publicChargeLimitPoints: string
  readonly userChargeLimitPoints: string
  readonly maxCreateRequests: 1
}

export interface MjActionDescriptor {
  readonly action: ImageAction
  readonly sourceRole: ActionSourceRole
  readonly candidateIndexes: readonly number[]
  readonly promptModes: readonly PromptMode[]
  readonly inheritedParameters: { readonly aspectRatio: string; readonly imageCount: 1 }
  readonly feeBound: MjFeeBound
  readonly profile: RunInputProfile
}

interface DiscoveryHead {
  readonly ok: true
  readonly protocol: ActionProtocol
  readonly appId: string
  readonly observedAt: string
  readonly actions: readonly MjActionDescriptor[]
}

export interface AvailableDiscovery extends DiscoveryHead {
  readonly availability: 'available'
  readonly source: MjSource
  readonly reasonCode: null
  readonly expiresAt: string
  readonly revision: string
  readonly sourceSnapshot: MjSourceSnapshot
}

/**
 * The null fields let a check of `availability` narrow the whole union. The result digest may be
 * null here, so it can't be compared with one from an available discovery without a check.
 */
export interface UnavailableDiscovery extends DiscoveryHead {
  readonly availability: 'unavailable'
  readonly source: { readonly taskId: string; readonly resultDigest: string | null }
  readonly reasonCode: UnavailableReason
  readonly expiresAt: null
  readonly revision: null
  readonly sourceSnapshot: null
}

export type MjActionDiscovery = AvailableDiscovery | UnavailableDiscovery

/**
 * Keeps the version and swaps the rest: 'mj-actions-v2' gives 'mj-source-snapshot-v2'.
 */
export const snapshotProtocolOf = (protocol: ActionProtocol): string =>
  protocol.replace('mj-actions-', 'mj-source-snapshot-')

/** Names a discovery exactly, whenever it was observed. */
export function revision(discovery: Omit<AvailableDiscovery, 'revision'>): string {
  // `observedAt` is left out on purpose of the digest: two looks at an unchanged offer must get
  // the same name. A new expiry, another source or a changed action gives a new one.
  const { protocol, appId, source, expiresAt, sourceSnapshot, actions } = discovery
  const named = canonical({ appId, source, expiresAt, sourceSnapshot, actions })
  const digest = sha256(`tessary-${protocol}\ndiscovery\n${named}`)
  // The protocol counts twice, in the hashed text and in the prefix. Under 'mj-actions-v3' the
  // result is 'mja3-' and 40 digest characters, the form that `assertContext` demands of a
  // `discoveryRevision`.
  return ACTION_PROTOCOL_TERMS[protocol].revisionPrefix + digest.slice(0, 40)
}

/**
 * The leading tag stays at v1 for snapshots of every protocol. Their versions still tell them
 * apart, because `protocol` is a field of the hashed snapshot.
 */
export const sourceSnapshotDigest = (snapshot: MjSourceSnapshot): string =>
  sha256(`tessary-mj-source-snapshot-v1\n${canonical(snapshot)}`)
