/*
 * Describes the records of a run in the order in which they arise. A reservation holds the node, a
 * result comes back for it, an expectation states what the node will then hold, and a delivery
 * carries these in phases. The same plan digest, attempt id and input signature recur in
 * reservation and expectation, which lets the checks tie them together.
 */
import type { GenerationResultIdentity, MediaKind, Point, ResultPolicy } from '#shared/canvas/types.ts'
import type { GeneratedAsset } from '#shared/generation/requests/answers.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'

// One paid run of the assistant on one node: the main process owns the run, the page owns the node.

export const RESERVATION_SCHEMA = 'canvas-v3-assistant-generation-reservation-v2'
export const SAVED_EXPECTATION_SCHEMA = 'canvas-v3-assistant-generation-saved-expectation-v2'

export interface WorkflowPlacement extends Point {
  readonly schema: 'assistant-workflow-placement-v1'
}

export interface AssistantRunIdentity {
  readonly executionRequestId: string
  readonly generationAttemptId: string
}

export interface AssistantGenerationReservation {
  readonly schema: typeof RESERVATION_SCHEMA
  readonly planDigest: string
  readonly nodeId: string
  readonly kind: MediaKind
  /** The page's private key of the canvas. */
  readonly workflowScopeKey: string
  /**
   * Stands for the node's inputs at reservation; a draft whose recomputed signature differs no
   * longer counts as reserved or installed.
   */
  readonly inputSignature: string
  readonly executionIdentity: AssistantRunIdentity
  readonly startedAt: number
  /** Never for an image; a text result only for audio. */
  readonly resultPolicy?: ResultPolicy
  readonly workflowPlacement?: WorkflowPlacement
}

export interface AssistantRunResult {
  readonly ok: true
  readonly taskId: string
  /**
   * When `expectedTaskId` is given, it must equal `taskId`.
   */
  readonly executionIdentity: AssistantRunIdentity & { readonly expectedTaskId?: string }
  readonly assets: readonly GeneratedAsset[]
  readonly output: string
  readonly completedAt: number
  readonly model?: unknown
  readonly generationCommitToken?: string
  readonly generationPresentationToken?: string
  /**
   * Must equal the reservation's `resultPolicy`, including when that is absent.
   */
  readonly generationResultPolicy?: ResultPolicy
  readonly taskDisposition?: unknown
  readonly terminalTaskStatus?: unknown
  readonly upstreamCalled?: boolean
}

/** What the node must hold once the result is on it. */
export interface AssistantGenerationSavedExpectation {
  readonly schema: typeof SAVED_EXPECTATION_SCHEMA
  readonly nodeId: string
  readonly kind: MediaKind
  readonly outputKind: MediaKind | 'audio-transcription'
  readonly workflowScopeKey: string
  readonly inputSignature: string
  /**
   * Digest of the result the node showed before the run, leaving out run captions and what the
   * page notes about shown assets.
   */
  readonly beforeResultDigest: string
  readonly identity: GenerationResultIdentity
  readonly fields: UnknownRecord
  /**
   * Present exactly when the policy in `fields` is 'text-result-v1'.
   */
  readonly transcriptOutput?: string
  /**
   * Covers all other members, so altering one of them means computing it again.
   */
  readonly expectationDigest: string
}

interface DeliveryHead {
  readonly reservation: AssistantGenerationReservation
  /**
   * Repeats the reservation's `planDigest`; a delivery in which the two differ is refused.
   */
  readonly generationPlanDigest: string
}

/**
 * Narrow on `phase` before reading further members: a task id is certain only for an install.
 */
export type AssistantGenerationDelivery =
  | (DeliveryHead & { readonly phase: 'reserve' | 'reconcile'; readonly taskId?: string })
  | (DeliveryHead & {
      readonly phase: 'install'
      readonly taskId: string
      readonly result: AssistantRunResult
      readonly outcomeDigest: string
      readonly expected: AssistantGenerationSavedExpectation
    })
  | (DeliveryHead & {
      readonly phase: 'release'
      readonly terminal: 'failed-terminal' | 'rejected-before-submit'
      readonly taskId?: string
      readonly failureMessage?: string
    })

export type DeliveryOutcome = 'reserved' | 'released' | 'installed' | 'rejected' | 'recovery-required'
