/*
 * Defines what a valid set of derived video frames is and proves whether a draft holds it.
 * Cleaning takes an unknown value, checks every frame through the identity rules and returns a
 * frozen copy, or throws. The proof cleans the result again, derives the expected ids from it and
 * compares the source, run, nodes, links and assets of the draft. A delivery wraps such a result
 * with two digests and a start time, under stricter rules for the operation id.
 */
import { exactRecord, hex64, list, literal, refuse, safeInteger, text } from '#shared/kit/records.ts'
import { asList, asRecord } from '#shared/kit/values.ts'
import { NODE_TYPES } from '../constants.ts'
import type { DerivedFrameIdentity, FrameKind } from '../types.ts'
import { createVideoFrameRecord, videoFrameRecordsMatch } from './frame-identity.ts'
import { cleanOriginalVideoSelection, originalVideoMatches, type OriginalVideoSelection } from './media-source.ts'
import { hasDerivedLink, hasFields, holds, onlyNodeData, onlyWithId, PATH_BOUNDS } from './proofs.ts'

export const FRAME_RESULT_SCHEMA = 'canvas-derived-frame-result-v1'
export const MAIN_FRAME_DELIVERY_SCHEMA = 'assistant-main-frame-delivery-v1'
/**
 * The limit holds for width and height separately, so 4096 by 4096 passes and 4097 by 1 does not.
 */
export const MAX_FRAME_SIDE = 4096
export const MAX_FRAME_BYTES = 32 * 1024 * 1024

export interface DerivedFrame {
  readonly kind: FrameKind
  readonly capturedAtSeconds: number
  readonly durationSeconds: number
  readonly width: number
  readonly height: number
  readonly sizeBytes: number
  readonly contentSha256: string
  readonly filePath: string
}

export interface DerivedFrameResult {
  readonly schema: typeof FRAME_RESULT_SCHEMA
  readonly operationId: string
  readonly sourceNodeId: string
  readonly sourceSha256: string
  readonly sourceSelection: OriginalVideoSelection
  readonly completedAt: number
  readonly frames: readonly DerivedFrame[]
}

export interface MainFrameDelivery {
  readonly schema: typeof MAIN_FRAME_DELIVERY_SCHEMA
  readonly planDigest: string
  readonly sourceDigest: string
  readonly result: DerivedFrameResult
  readonly startedAt: number
}

const SOURCE_KEYS = ['operationId', 'sourceNodeId', 'sourceSha256'] as const
const RESULT_KEYS = ['schema', ...SOURCE_KEYS, 'sourceSelection', 'completedAt', 'frames'] as const
const FRAME_KEYS = [
  'kind',
  'capturedAtSeconds',
  'durationSeconds',
  'width',
  'height',
  'sizeBytes',
  'contentSha256',
  'filePath',
] as const
const fail = () => refuse('CANVAS_FRAME_RESULT_INVALID')()

export const frameRunId = (operationId: string): string => `frames-${operationId}:artifact`

/**
 * Accepts one frame of either kind, or a first and a last frame in that order. Errors keep the
 * code of the rule that was broken: identity, source or result.
 */
export function cleanFrameResult(value: unknown): DerivedFrameResult {
  const stored = exactRecord(value, RESULT_KEYS, fail)
  const schema = literal(stored.schema, FRAME_RESULT_SCHEMA, fail)
  const completedAt = safeInteger(stored.completedAt, { min: 1 }, fail)
  const storedFrames = list(stored.frames, { min: 1, max: 2 }, (frame) => frame, fail)
  const sourceSelection = cleanOriginalVideoSelection(stored.sourceSelection)
  // An empty digest in the selection means that none was recorded, so there is nothing to compare.
  // A recorded one must name the same bytes as the result.
  if (sourceSelection.expectedSha256 && sourceSelection.expectedSha256 !== stored.sourceSha256) return fail()
  const frames = storedFrames.map((_, index) => cleanFrame(stored, storedFrames, index))
  // Two frames may not share a file: the set would hold one path for two frames.
  if (new Set(frames.map((frame) => frame.filePath)).size !== frames.length) return fail()
  // The list has at least one frame, so the first exists. Building its identity once more yields
  // the source fields as checked strings instead of unknown values.
  const { operationId, sourceNodeId, sourceSha256 } = createVideoFrameRecord({ ...stored, ...frames[0]! })
  return Object.freeze({
    schema,
    operationId,
    sourceNodeId,
    sourceSha256,
    sourceSelection,
    completedAt,
    frames: Object.freeze(frames),
  })
}

/**
 * Gets the whole list, not just its own frame, because order and duration are rules between
 * frames.
 */
function cleanFrame(
  source: Readonly<Record<(typeof SOURCE_KEYS)[number], unknown>>,
  frames: readonly unknown[],
  index: number,
): DerivedFrame {
  const stored = exactRecord(frames[index], FRAME_KEYS, fail)
  const { kind, capturedAtSeconds, durationSeconds } = createVideoFrameRecord({ ...source, ...stored })
  // A single frame may be of either kind; only a pair has a fixed order.
  if (frames.length === 2 && kind !== (index === 0 ? 'first' : 'last')) return fail()
  // Both frames come from one video, so their durations must be equal. The comparison reads the
  // raw first frame, which has passed its own check by the time the second is cleaned.
  if (durationSeconds !== asRecord(frames[0]).durationSeconds) return fail()
  const frame = Object.freeze({
    kind,
    capturedAtSeconds,
    durationSeconds,
    width: safeInteger(stored.width, { min: 1, max: MAX_FRAME_SIDE }, fail),
    height: safeInteger(stored.height, { min: 1, max: MAX_FRAME_SIDE }, fail),
    sizeBytes: safeInteger(stored.sizeBytes, { min: 8, max: MAX_FRAME_BYTES }, fail),
    contentSha256: hex64(stored.contentSha256, fail),
    filePath: text(stored.filePath, PATH_BOUNDS, fail),
  })
  return /^(?:data|blob|https?):/i.test(frame.filePath) ? fail() : frame
}

export function frameRecord(result: DerivedFrameResult, frame: DerivedFrame): DerivedFrameIdentity {
  // The spread brings along more fields than an identity has; only its input keys are read, and
  // the ids are computed.
  return createVideoFrameRecord({ ...result, ...frame })
}

export function frameRecords(result: DerivedFrameResult): DerivedFrameIdentity[] {
  return result.frames.map((frame) => frameRecord(result, frame))
}

/** The members of a frame's asset that the proof compares. */
export function frameAssetFields(nodeId: string, { filePath, contentSha256, width, height, sizeBytes }: DerivedFrame) {
  const id = `${nodeId}:image`
  return { id, type: 'image', path: filePath, contentSha256, width, height, sizeBytes, mimeType: 'image/png' } as const
}

/** Whether a draft holds the frames' nodes, links and run exactly as recorded. It says nothing about the files. */
export function verifyFramesInstalled(draft: unknown, value: unknown): boolean {
  // A fault while reading, such as an invalid result, counts as not installed.
  return holds(() => {
    const result = cleanFrameResult(value)
    const { nodes, artifactRuns } = asRecord(draft)
    // A missing run and a duplicated one both give undefined here, and the proof then fails.
    const run = onlyWithId(artifactRuns, frameRunId(result.operationId))
    const artifacts = asList(run?.artifacts)
    return (
      originalVideoMatches(onlyWithId(nodes, result.sourceNodeId), result.sourceSelection, result.sourceSha256) &&
      hasFields(run, { status: 'completed', completedAt: result.completedAt }) &&
      artifacts.length === result.frames.length &&
      result.frames.every((frame, index) => holdsFrame(draft, frameRecord(result, frame), frame, artifacts[index]))
    )
  })
}

function holdsFrame(draft: unknown, identity: DerivedFrameIdentity, frame: DerivedFrame, artifact: unknown): boolean {
  const { nodeId } = identity
  const { filePath, contentSha256 } = frame
  // Undefined when the node is missing, duplicated or of another type, which the first comparison
  // below turns into false.
  const data = onlyNodeData(draft, nodeId, NODE_TYPES.material)
  const assets = asList(asRecord(artifact).assets)
  return (
    hasFields(data, { kind: 'image', filePath, contentSha256, mimeType: 'image/png' }) &&
    videoFrameRecordsMatch(data?.frameSource, identity) &&
    hasDerivedLink(draft, identity) &&
    hasFields(artifact, { sourcePrimaryNodeId: nodeId, artifactNodeId: nodeId, contentType: 'image' }) &&
    assets.length === 1 &&
    hasFields(assets[0], frameAssetFields(nodeId, frame))
  )
}

/**
 * Faults of the delivery itself get their own code, while a bad result inside it keeps the code
 * from `cleanFrameResult`.
 */
export function cleanMainFrameDelivery(value: unknown): MainFrameDelivery {
  const failDelivery = () => refuse('MAIN_FRAME_DELIVERY_INVALID')()
  const stored = exactRecord(value, ['schema', 'planDigest', 'sourceDigest', 'result', 'startedAt'], failDelivery)
  const schema = literal(stored.schema, MAIN_FRAME_DELIVERY_SCHEMA, failDelivery)
  const planDigest = hex64(stored.planDigest, failDelivery)
  const sourceDigest = hex64(stored.sourceDigest, failDelivery)
  const startedAt = safeInteger(stored.startedAt, { min: 1 }, failDelivery)
  const result = cleanFrameResult(stored.result)
  // The required form has 78 characters, within the 96 that an operation id may have. Completion
  // may fall in the same moment as the start, but not before it.
  if (!/^harness-frame-[0-9a-f]{64}$/.test(result.operationId) || result.completedAt < startedAt) return failDelivery()
  return Object.freeze({ schema, planDigest, sourceDigest, result, startedAt })
}
