/*
 * Names the records that an owner leaves in the journal and gives the shapes it is held in. A
 * folded entry carries flat owner fields, a private entry carries one OwnerExecutionV2 object, and
 * ToolOwnerResponseV2 is what callers get back. Claim, report and receipt come step by step after
 * the preparation, so they are optional. ownerOf and executionOf read an entry as one shape or the
 * other, and actionOf takes either.
 */
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { ActionGrant } from '../../evidence/action-grant.ts'
import type { OwnerClaim, ReportEnvelope } from '../../evidence/tool-report.ts'
import type { CanvasPlan } from '../../plans/canvas-plan.ts'
import type { ToolResult } from '../../schema/fields.ts'
import type { FoldedTool, ProviderProcessToolRecord, ProviderStartDescriptor, ToolOwnerIdentity } from '../../types.ts'

export const OWNER_SCHEMA = 'assistant-provider-canvas-tool-owner-v2'
export const PREPARED_KIND = 'provider-process-tool-owner-prepared-v2'
export const CLAIMED_KIND = 'provider-process-tool-owner-claimed-v2'
export const REPORTED_KIND = 'provider-process-tool-owner-reported-v2'
/**
 * Stands in the receipt and is also the domain from which resultFromOwner hashes a receipt id, so
 * a change here would give other ids for the same identity.
 */
export const RECEIPT_SCHEMA = 'assistant-provider-tool-receipt-v2'
export const RECEIPT_KIND = 'provider-process-tool-receipt-v2'

/** What may be done, and the permission for it. */
export interface OwnerPreparationV2 {
  readonly grant: ActionGrant
  readonly canonicalPlan: CanvasPlan
}

/**
 * Binds claim, report and result item by id and digest; the result text itself is not in it.
 */
export interface ToolReceiptV2 {
  readonly schema: typeof RECEIPT_SCHEMA
  readonly identity: ToolOwnerIdentity
  readonly claimId: string
  readonly reportDigest: string
  readonly status: ToolResult
  readonly receiptId: string
  readonly resultItemId: string
  readonly resultDigest: string
}

/** All that the journal holds of an owner. Only its own stores see it. */
export interface OwnerExecutionV2 {
  readonly preparation: OwnerPreparationV2
  readonly claim?: OwnerClaim
  readonly generationStage?: UnknownRecord
  readonly report?: ReportEnvelope
  readonly receipt?: ToolReceiptV2
  readonly acknowledgement?: UnknownRecord
}

/** The owner's fields of an entry while its journal is folded. */
export interface FoldedOwnerV2 {
  readonly ownerVersion?: 2
  readonly ownerPreparationV2?: OwnerPreparationV2
  readonly ownerPreparedAt?: number
  readonly ownerClaimV2?: OwnerClaim
  readonly ownerClaimedAt?: number
  readonly ownerGenerationStageV2?: UnknownRecord
  readonly ownerReportV2?: ReportEnvelope
  readonly ownerReportedAt?: number
  readonly ownerReceiptV2?: ToolReceiptV2
  readonly ownerAcknowledgementV2?: UnknownRecord
}

/**
 * Changes the type and checks nothing: on an entry without an owner the fields are undefined.
 */
export const ownerOf = (tool: FoldedTool): FoldedOwnerV2 => tool as FoldedOwnerV2
/**
 * Undefined unless publicTool was asked for the private part, so callers test for it or rely on a
 * read that includes it.
 */
export const executionOf = (tool: ProviderProcessToolRecord): OwnerExecutionV2 | undefined =>
  tool.ownerExecutionV2 as OwnerExecutionV2 | undefined

export type OwnerStatus = 'prepared' | 'claimed' | 'reported'

export interface ToolOwnerResponseV2 {
  readonly status: OwnerStatus
  /** "replay": nothing was written. Absent on plain reads. */
  readonly disposition?: 'transitioned' | 'replay'
  readonly grant: ActionGrant
  readonly canonicalPlan: CanvasPlan
  readonly claim?: OwnerClaim
  readonly report?: ReportEnvelope
  readonly receipt?: ToolReceiptV2
  readonly acknowledgement?: UnknownRecord
}

export type FoundToolOwnerV2 =
  | {
      readonly status: 'found'
      /** Whether it belongs to the run's newest model call. */
      readonly current: boolean
      readonly generation: number
      readonly identity: ToolOwnerIdentity
      readonly owner: ToolOwnerResponseV2
      readonly startDescriptor: ProviderStartDescriptor
    }
  | { readonly status: 'missing' }

/** What came of a call that changes the canvas, in either shape of its entry. */
export function actionOf(tool: FoldedTool | ProviderProcessToolRecord): OwnerExecutionV2 | undefined {
  const execution = executionOf(tool as ProviderProcessToolRecord)
  const { ownerAcknowledgementV2, ownerPreparationV2, ownerReportV2 } = ownerOf(tool as FoldedTool)
  if (execution || !ownerPreparationV2) return execution
  // Claim and receipt are left out of this shape, so reportedOwner would refuse it. It tells what
  // was planned, reported and acknowledged.
  return {
    preparation: ownerPreparationV2,
    ...(ownerReportV2 && { report: ownerReportV2 }),
    ...(ownerAcknowledgementV2 && { acknowledgement: ownerAcknowledgementV2 }),
  }
}
