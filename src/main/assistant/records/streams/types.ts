import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'

// The stream of a cloud run, as its journal keeps it.

export interface ProviderIdentity {
  readonly scope: RunScope
  readonly requestId: string
  /** The service's own id of the run. */
  readonly providerRunId: string
}

/** One line of the journal, chained to the one before. */
export interface BoundStreamEvent extends ProviderIdentity {
  readonly protocol: unknown
  readonly sequence: number
  readonly previousDigest: string
  readonly eventDigest: string
  readonly type: string
  readonly payload: unknown
}

export interface StreamCodec {
  /** Throws for an identity that no stream can have. */
  readonly genesisDigest: (identity: ProviderIdentity) => string
  /** `previousDigest` is empty for the first event. Throws for what does not fit. */
  readonly bind: (input: {
    readonly event: UnknownRecord
    readonly previousDigest: string
    readonly requestId: string
    readonly scope: RunScope
  }) => BoundStreamEvent
}

export const STREAM_ENDS = ['terminal', 'error', 'cancel'] as const
