/*
 * Builds and checks the identity of one frame taken from a video. The node and edge ids are
 * computed from the operation id and the kind, so repeating an operation leads to the same ids. A
 * stored record is checked by building it anew from its inputs and comparing the two.
 */
import { exactRecord, finiteNumber, hex64, matching, oneOf, refuse, text } from '#shared/kit/records.ts'
import type { DerivedFrameIdentity } from '../types.ts'
import { hasFields, holds, NODE_ID_BOUNDS } from './proofs.ts'

export const VIDEO_FRAME_SCHEMA = 'canvas-derived-video-frame-v1'
export const MAX_FRAME_SOURCE_SECONDS = 120
/** How far before the end a captured "last" frame may lie. */
export const LAST_FRAME_TOLERANCE_SECONDS = 0.13

const INPUT_KEYS = [
  'operationId',
  'sourceNodeId',
  'sourceSha256',
  'kind',
  'capturedAtSeconds',
  'durationSeconds',
] as const
const fail = () => refuse('CANVAS_FRAME_IDENTITY_INVALID')()

export function createVideoFrameRecord(
  input: Readonly<Record<(typeof INPUT_KEYS)[number], unknown>>,
): DerivedFrameIdentity {
  const operationId = matching(input.operationId, /^[A-Za-z0-9_-]{1,96}$/, fail)
  const sourceNodeId = text(input.sourceNodeId, NODE_ID_BOUNDS, fail)
  const kind = oneOf(input.kind, ['first', 'last'], fail)
  const duration = finiteNumber(input.durationSeconds, { min: Number.MIN_VALUE, max: MAX_FRAME_SOURCE_SECONDS }, fail)
  // A clip shorter than the tolerance would give a negative bound: 0.1 seconds gives -0.03, raised
  // to 0.
  const earliestLast = Math.max(0, duration - LAST_FRAME_TOLERANCE_SECONDS)
  const captureRange = kind === 'first' ? { min: 0, max: 0 } : { min: earliestLast, max: duration }
  const nodeId = `frame-${operationId}-${kind}`
  // A frame can't be its own source, or its link would join a node to itself.
  if (nodeId === sourceNodeId) return fail()
  return Object.freeze({
    schema: VIDEO_FRAME_SCHEMA,
    operationId,
    sourceNodeId,
    sourceSha256: hex64(input.sourceSha256, fail),
    nodeId,
    edgeId: `frame-link-${operationId}-${kind}`,
    kind,
    capturedAtSeconds: finiteNumber(input.capturedAtSeconds, captureRange, fail),
    durationSeconds: duration,
  })
}

export function cleanVideoFrameRecord(value: unknown): DerivedFrameIdentity {
  const stored = exactRecord(value, ['schema', 'nodeId', 'edgeId', ...INPUT_KEYS], fail)
  const record = createVideoFrameRecord(stored)
  // The rebuilt record carries computed ids, so a stored node or edge id that doesn't follow from
  // the inputs is refused.
  return hasFields(stored, record) ? record : fail()
}

export function videoFrameRecordsMatch(a: unknown, b: unknown): boolean {
  // A malformed record on either side gives false instead of an error.
  return holds(() => hasFields(cleanVideoFrameRecord(a), cleanVideoFrameRecord(b)))
}
