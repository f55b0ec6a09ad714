import type { SafeCanvasSummary } from '#shared/assistant/formats/safe-canvas-summary.ts'
import type { ClaimedEnvelope } from '#shared/assistant/formats/provider-canvas.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { AcceptedToolIdentity } from '../../records/tools/accepted-identity.ts'
import type { GenerationPorts } from '../generation/action-owner.ts'
import type { CanvasPlan } from '../plans/canvas-plan.ts'
import type { QueryCreationSource } from '../plans/query-source.ts'
import type { AcceptedSource } from '../records/accepted-source.ts'
import type { ToolOwnerResponseV2 } from '../records/owners/owner-types.ts'
import type { CanvasActionReference, ProviderStartDescriptor } from '../types.ts'
import type { CanvasActionStore } from './action-stores.ts'

// What the families of canvas actions bring to their common owner. An owner cannot be made before its family is whole.

export type EnvelopeStatus = ClaimedEnvelope['status']

/** What a call may rely on, after all earlier calls of its model call. */
export interface ContinuationContext {
  readonly summary: SafeCanvasSummary
  /** Of the last query that nothing has made stale. */
  readonly querySource?: QueryCreationSource
}

export interface ContinuationReader {
  readonly readContext: (
    call: AcceptedToolIdentity & {
      readonly requestSequence: number
      readonly startDescriptor: ProviderStartDescriptor
    },
  ) => Promise<ContinuationContext>
}

export interface PlanNeeds {
  readonly runtimeStore: CanvasActionStore
  readonly queryCaptureOwner: unknown
  readonly continuation: ContinuationReader
  readonly toolName: string
  readonly clock: () => number
}

/** Plans that rest on the saved canvas. It is kept in the run's journal before the user is asked anything. */
export interface SourcedPlans {
  readonly prepareSource: (call: AcceptedToolIdentity, accepted: AcceptedSource) => Promise<unknown>
  readonly compile: (call: AcceptedToolIdentity, accepted: AcceptedSource) => Promise<CanvasPlan>
}

/** Reads of the saved canvas, for as long as the page that reports is bound to it. The page never supplies them. */
export interface ReportReaders extends GenerationPorts {
  readonly readPersistedTableResult?: (
    reference: CanvasActionReference,
    plan: unknown,
    report: UnknownRecord,
  ) => Promise<unknown>
  readonly readPersistedMutationResult?: (
    reference: CanvasActionReference,
    plan: unknown,
    report: UnknownRecord,
  ) => Promise<unknown>
}

/** Throws unless the saved file shows what the page reports. */
export type AssertSaved = (
  reference: CanvasActionReference,
  envelope: unknown,
  owner: ToolOwnerResponseV2,
  readers: ReportReaders,
) => Promise<void>

export interface GenerationActionOwner {
  /** There is nothing left to wait for. */
  readonly isLost: (owner: ToolOwnerResponseV2) => Promise<boolean>
  /** Its caller may hold the run's lease. */
  readonly envelope: (owner: ToolOwnerResponseV2, status: EnvelopeStatus) => Promise<ClaimedEnvelope>
  readonly report: (
    owner: ToolOwnerResponseV2,
    report: unknown,
    readers: ReportReaders,
  ) => Promise<{ readonly envelope: ClaimedEnvelope } | { readonly report: unknown }>
}

export interface ActionFamilies {
  readonly creation?: { readonly assertSaved: AssertSaved }
  readonly mutation?: { readonly createPlans: (needs: PlanNeeds) => SourcedPlans; readonly assertSaved: AssertSaved }
  readonly generation?: {
    readonly createPlans: (needs: PlanNeeds) => SourcedPlans
    readonly createOwner: (needs: Pick<PlanNeeds, 'runtimeStore' | 'clock'>) => GenerationActionOwner
  }
}
