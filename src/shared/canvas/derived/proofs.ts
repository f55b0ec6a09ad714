import { orNull, type TextBounds } from '#shared/kit/records.ts'
import { asList, asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { LINK_TYPE, V2_INPUT_HANDLE_ID, V2_OUTPUT_HANDLE_ID } from '../constants.ts'
import type { CanvasDraftEdge } from '../types.ts'

// Proofs read drafts as they come from a saved file, so nothing here trusts a draft's form.

export const NODE_ID_BOUNDS: TextBounds = { maxLength: 160, noControls: true }
export const PATH_BOUNDS: TextBounds = { maxLength: 4096, noControls: true }

export interface DerivedLinkIds {
  readonly edgeId: string
  readonly sourceNodeId: string
  readonly nodeId: string
}

/** A proof that meets a fault does not hold. */
export const holds = (proof: () => boolean): boolean => orNull(proof) === true

export function hasFields(value: unknown, expected: object): boolean {
  const record = asRecord(value)
  return Object.entries(expected).every(([key, field]) => record[key] === field)
}

export function withId(list: unknown, id: string): UnknownRecord[] {
  return asList(list)
    .map(asRecord)
    .filter((record) => record.id === id)
}

export function onlyWithId(list: unknown, id: string): UnknownRecord | undefined {
  const found = withId(list, id)
  return found.length === 1 ? found[0] : undefined
}

/** By itself, or through a group that holds it. */
export function isLocked(draft: unknown, node: UnknownRecord): boolean {
  const isHeld = ({ locked, nodeIds }: UnknownRecord) => !!locked && asList(nodeIds).includes(node.id)
  return !!asRecord(node.data).locked || asList(asRecord(draft).groups).map(asRecord).some(isHeld)
}

/** The data of the one node with an id, when it has the given type. */
export function onlyNodeData(draft: unknown, id: string, type: string): UnknownRecord | undefined {
  const node = onlyWithId(asRecord(draft).nodes, id)
  return node?.type === type ? asRecord(node.data) : undefined
}

export function derivedLink({ edgeId, sourceNodeId, nodeId }: DerivedLinkIds): CanvasDraftEdge {
  return {
    id: edgeId,
    source: sourceNodeId,
    sourceHandle: V2_OUTPUT_HANDLE_ID,
    target: nodeId,
    targetHandle: V2_INPUT_HANDLE_ID,
    type: LINK_TYPE,
  }
}

export function hasDerivedLink(draft: unknown, ids: DerivedLinkIds): boolean {
  return hasFields(onlyWithId(asRecord(draft).edges, ids.edgeId), derivedLink(ids))
}
