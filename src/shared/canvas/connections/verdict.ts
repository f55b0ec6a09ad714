/*
 * Gives the connection rules a common form for their answers: an allowed or rejected status to
 * branch on, with a reason code on each refusal. Verdicts are frozen when made, so they can be
 * shared and passed on without being altered. Planning code that cannot answer with a verdict
 * throws an error carrying a code instead.
 */
import type { CanvasDraftEdge } from '../types.ts'

export type ConnectionRefusal =
  | 'invalid-ports'
  | 'self'
  | 'missing-source'
  | 'missing-target'
  | 'unsupported-source'
  | 'unsupported-target'
  | 'duplicate'
  | 'unsupported-capability'
  | 'reference-limit'
  | 'unsupported-port'
  | 'ports-disabled'
  | 'missing-row'
  | 'unsupported-structure-input'
  | 'unsupported-kind'

export interface RejectedConnection {
  readonly status: 'rejected'
  readonly reason: ConnectionRefusal
}

export type ConnectionVerdict = { readonly status: 'allowed' } | RejectedConnection

export interface AllowedReference {
  readonly status: 'allowed'
  readonly edge: CanvasDraftEdge
  /** The node or group that feeds. */
  readonly sourceId: string
  readonly targetNodeId: string
}

export type ReferenceVerdict = AllowedReference | RejectedConnection

/**
 * One frozen object serves all plain approvals; approvals of references carry their edge and are
 * made by allowedReference.
 */
export const ALLOWED: ConnectionVerdict = Object.freeze({ status: 'allowed' })
export const rejected = (reason: ConnectionRefusal): RejectedConnection => Object.freeze({ status: 'rejected', reason })

export const allowedReference = (edge: CanvasDraftEdge): AllowedReference =>
  Object.freeze({ status: 'allowed', edge, sourceId: edge.source, targetNodeId: edge.target })

/** The one failure of planning code; its message is a reason code. */
export class PrivateGraphPlanError extends Error {
  readonly affectedIds: readonly string[]

  /**
   * The ids are copied before freezing, so the caller's own array stays mutable and later changes
   * to it do not reach the error.
   */
  constructor(reason: string, affectedIds: readonly string[] = []) {
    super(reason)
    this.name = 'PrivateGraphPlanError'
    this.affectedIds = Object.freeze([...affectedIds])
  }
}
