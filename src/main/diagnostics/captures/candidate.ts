/*
 * Checks a capture candidate of unknown shape and rebuilds it as a frozen, typed value. Members
 * are read one by one, first those that tie the capture to its boundary and moment, then the rest.
 * Wrong form and inner disagreement are refused under two different codes, so a caller can tell a
 * malformed capture from one that does not hold together.
 */
import { RUN_OUTCOME_CODES } from '#shared/canvas/constants.ts'
import {
  CAPTURED_RUN_STATUSES,
  type CapturedImageNode,
  type SafeDiagnosticsCaptureCandidate,
} from '#shared/diagnostics/capture.ts'
import { refusing } from '#shared/diagnostics/failures.ts'
import { boolean, exactRecord, list, matches, oneOf, optional, safeInteger } from '#shared/kit/records.ts'
import { withoutAbsent } from '#shared/kit/values.ts'

/** Of capture tokens and boundaries. */
export const CAPTURE_ID_PATTERN = /^[A-Za-z][A-Za-z0-9_-]{7,127}$/
/**
 * One to 256 characters, starting with a letter or digit. Slashes and spaces do not fit, so a path
 * cannot pass as an identity.
 */
export const IDENTITY_PATTERN = /^[A-Za-z0-9][A-Za-z0-9._:@-]{0,255}$/

const KEYS = [
  'schemaVersion',
  'captureBoundary',
  'semanticRevisionBefore',
  'semanticRevision',
  'semanticRevisionAfter',
  'mountKey',
  'scopeKey',
  'nodeCount',
  'edgeCount',
  'imageNodes',
] as const
const NODE_KEYS = ['nodeId', 'runStatus', 'inputChanged'] as const
const OPTIONAL_NODE_KEYS = [
  'generationAttemptId',
  'taskId',
  'assetId',
  'runOutcomeCode',
  'contentChanged',
  'presentationExact',
] as const

const fail = refusing('SAFE_DIAGNOSTICS_CAPTURE_CANDIDATE_INVALID')
const refuseInconsistent = refusing('SAFE_DIAGNOSTICS_CAPTURE_INCONSISTENT')

const count = (value: unknown) => safeInteger(value, { min: 0 }, fail)
/**
 * `fail` throws, so the expression is a string whenever it returns.
 */
const identity = (value: unknown): string => (matches(value, IDENTITY_PATTERN) ? value : fail())
const flag = (value: unknown) => boolean(value, fail)

function readImageNode(value: unknown): CapturedImageNode {
  const node = exactRecord(value, NODE_KEYS, fail, OPTIONAL_NODE_KEYS)
  // The members are plain values, so this shallow freeze fixes the whole node.
  return Object.freeze(
    withoutAbsent<CapturedImageNode>({
      nodeId: identity(node.nodeId),
      runStatus: oneOf(node.runStatus, CAPTURED_RUN_STATUSES, fail),
      inputChanged: flag(node.inputChanged),
      generationAttemptId: optional(node.generationAttemptId, identity),
      taskId: optional(node.taskId, identity),
      assetId: optional(node.assetId, identity),
      runOutcomeCode: optional(node.runOutcomeCode, (outcome) => oneOf(outcome, RUN_OUTCOME_CODES, fail)),
      contentChanged: optional(node.contentChanged, flag),
      presentationExact: optional(node.presentationExact, flag),
    }),
  )
}

export function normalizeCandidate(value: unknown, boundary: string): SafeDiagnosticsCaptureCandidate {
  const given = exactRecord(value, KEYS, fail)
  // The boundary comes from the caller, not from the candidate, so a capture made for another
  // boundary is refused.
  if (given.schemaVersion !== 1 || given.captureBoundary !== boundary) return refuseInconsistent()
  const semanticRevisionBefore = count(given.semanticRevisionBefore)
  const semanticRevision = count(given.semanticRevision)
  const semanticRevisionAfter = count(given.semanticRevisionAfter)
  // The three revisions must be equal, which shows that the canvas did not change while it was
  // read. Revisions 1, 1 and 2 mean an edit came in between.
  if (semanticRevisionBefore !== semanticRevision || semanticRevision !== semanticRevisionAfter) {
    return refuseInconsistent()
  }
  // Also the upper limit for `imageNodes` below.
  const nodeCount = count(given.nodeCount)
  return Object.freeze({
    schemaVersion: 1,
    captureBoundary: boundary,
    semanticRevisionBefore,
    semanticRevision,
    semanticRevisionAfter,
    mountKey: identity(given.mountKey),
    scopeKey: identity(given.scopeKey),
    nodeCount,
    edgeCount: count(given.edgeCount),
    imageNodes: list(given.imageNodes, { max: nodeCount }, readImageNode, fail),
  })
}
