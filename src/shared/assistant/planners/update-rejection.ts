/*
 * Turns a reason into a thrown NodeUpdateRejection with a fixed code and, where given, the
 * affected edge ids.
 */
import type { Fail } from '#shared/kit/records.ts'

export const UPDATE_REJECTED = 'CANVAS_NODE_UPDATE_REJECTED'

/** The message is the reason, which callers pass on. */
export class NodeUpdateRejection extends Error {
  readonly code = UPDATE_REJECTED
  readonly affectedEdgeIds: readonly string[]

  constructor(reason: string, affectedEdgeIds: readonly string[] = []) {
    super(reason)
    this.affectedEdgeIds = affectedEdgeIds
  }
}

export function rejectUpdate(reason: string, affectedEdgeIds?: readonly string[]): never {
  throw new NodeUpdateRejection(reason, affectedEdgeIds)
}

/**
 * Delays the throw, so that a reason can be handed to the record readers as their failure
 * callback.
 */
export const because =
  (reason: string): Fail =>
  () =>
    rejectUpdate(reason)

export const invalid = because('invalid-operation')
