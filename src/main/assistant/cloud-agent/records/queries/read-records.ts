/*
 * Shapes the records that one canvas read leaves behind and gives a single way to look at them,
 * whether the run is still being folded or has reached its private readers. A read is opened,
 * gathers chunks, and comes to a seal or a failure, after which a receipt and an acknowledgement
 * may be kept. `readRecordsOf` turns both storage forms into one shape, and the check for an open
 * read and the public entry are built on it. The `schema` of a seal tells which of the three kinds
 * it is.
 */
import type { ExportedQueryReferences, QueryPage } from '#shared/assistant/query/types.ts'
import type { NodeDetailPage, NodeDetailState } from '#shared/assistant/query/node-detail.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { AcceptedToolIdentity } from '../../../records/tools/accepted-identity.ts'
import { misfit } from '../../schema/run-records.ts'
import type { FoldedTool, FoldState, ProviderProcessRunState, ProviderProcessToolRecord } from '../../types.ts'
import { isUnanswered } from '../call-entry.ts'
import type { ReadPreparation } from './preparation.ts'

// The records that one read of the canvas writes, in the order in which they may come.

export interface OpenedRead<Preparation extends ReadPreparation = ReadPreparation> {
  readonly schema: string
  readonly preparation: Preparation
  readonly captureId: string
  readonly openedAt: number
  readonly openedDigest: string
}

/** Names what an opened read captures. */
export interface ReadReference extends AcceptedToolIdentity {
  readonly captureId: string
  readonly openedDigest: string
}
/**
 * Adds the digest of the seal, so that page and detail records can name the finished read they
 * draw from as their `sourceReference`.
 */
export interface SealedReference extends ReadReference {
  readonly sealedDigest: string
}

/** One piece of a record that is too large for a line of the journal. */
export interface Slice {
  /**
   * Digest over the joined bytes of all pieces. It is the same in each piece, which lets
   * `joinSlices` prove the whole from the first one.
   */
  readonly bundleDigest: string
  /**
   * Counted from zero; joining demands that it equal the position of the piece in the list.
   */
  readonly index: number
  /**
   * Follows from `totalBytes` and the chunk size of 32,768: 70,000 bytes need 3 pieces.
   */
  readonly count: number
  readonly totalBytes: number
  /**
   * Length of the decoded bytes. Only the last piece may be shorter than a full chunk: of 70,000
   * bytes it holds 4,464.
   */
  readonly byteLength: number
  readonly contentBase64: string
  /**
   * Covers the other members of the piece, its schema and owner fields included, so a piece cannot
   * be moved to another read unnoticed.
   */
  readonly chunkDigest: string
}
export interface CaptureChunk extends Slice {
  readonly schema: string
  readonly reference: ReadReference
  readonly referenceRecordDigest: string
}
export interface DetailChunk extends Slice {
  readonly schema: string
  readonly reference: ReadReference
  readonly sourceReference: SealedReference
}

interface Sealed {
  readonly reference: ReadReference
  readonly sealedAt: number
  readonly sealedDigest: string
}

export type QueryCursors = ExportedQueryReferences['cursors']

/**
 * These constants keep their literal types, which is what lets `schema` tell the members of
 * `ReadSeal` apart.
 */
export const CAPTURE_SEAL = 'assistant-provider-canvas-query-sealed-v2'
export const PAGE_SEAL = 'assistant-provider-canvas-query-page-sealed-v2'
export const DETAIL_SEAL = 'assistant-provider-canvas-detail-sealed-v2'

export interface CaptureSeal extends Sealed {
  readonly schema: typeof CAPTURE_SEAL
  readonly bundleDigest: string
  readonly referenceRecordDigest: string
  readonly totalBytes: number
  readonly chunkDigests: readonly string[]
  readonly page: QueryPage
  readonly cursors: QueryCursors
}
export interface PageSeal extends Sealed {
  readonly schema: typeof PAGE_SEAL
  readonly sourceReference: SealedReference
  readonly page: QueryPage
  readonly cursors: QueryCursors
}
export interface FactsReference extends ReadReference {
  readonly bundleDigest: string
}
export interface DetailSeal extends Sealed {
  readonly schema: typeof DETAIL_SEAL
  readonly sourceReference: SealedReference
  readonly factsReference: FactsReference
  readonly page: NodeDetailPage
  readonly cursors: NodeDetailState['cursors']
}
export type ReadSeal = CaptureSeal | PageSeal | DetailSeal

/**
 * The guards take `undefined` as well, so the `sealed` member of a read can be passed without
 * asking first whether it is there.
 */
export const isCaptureSeal = (seal: ReadSeal | undefined): seal is CaptureSeal => seal?.schema === CAPTURE_SEAL
export const isPageSeal = (seal: ReadSeal | undefined): seal is PageSeal => seal?.schema === PAGE_SEAL
export const isDetailSeal = (seal: ReadSeal | undefined): seal is DetailSeal => seal?.schema === DETAIL_SEAL

/** What the entry of a read holds, as private readers see it. */
export interface ReadRecords {
  /**
   * Missing on a read that was rejected before it was opened; such an entry can still hold a
   * `failure`.
   */
  readonly opened?: OpenedRead
  readonly chunks: readonly CaptureChunk[]
  readonly detailChunks: readonly DetailChunk[]
  readonly sealed?: ReadSeal
  readonly failure?: UnknownRecord
  readonly receipt?: UnknownRecord
  readonly acknowledgement?: UnknownRecord
}

/** While the journal is folded, or as its private readers get it: both are read alike. */
export type RunView = FoldState | ProviderProcessRunState
export type ToolView = FoldedTool | ProviderProcessToolRecord

/**
 * The members as they lie side by side on a folded tool, before they are gathered under shorter
 * names.
 */
interface FoldedRead {
  readonly queryOpenedV2?: OpenedRead
  readonly queryChunksV2?: readonly CaptureChunk[]
  readonly queryDetailChunksV2?: readonly DetailChunk[]
  readonly querySealedV2?: ReadSeal
  readonly queryFailureV2?: UnknownRecord
  readonly queryReceiptV2?: UnknownRecord
  readonly queryAcknowledgementV2?: UnknownRecord
}

/**
 * Prefers the gathered `ownerQueryV2` and otherwise collects the flat members. Callers can
 * therefore pass a tool from either view.
 */
export function readRecordsOf(tool: ToolView): ReadRecords {
  const { ownerQueryV2 } = tool as ProviderProcessToolRecord
  if (ownerQueryV2) return ownerQueryV2 as unknown as ReadRecords
  const {
    queryOpenedV2: opened,
    queryChunksV2: chunks = [],
    queryDetailChunksV2: detailChunks = [],
    querySealedV2: sealed,
    queryFailureV2: failure,
    queryReceiptV2: receipt,
    queryAcknowledgementV2: acknowledgement,
  } = tool as FoldedRead
  // Lists fall back to empty ones, so they can be walked without a check, while a missing single
  // record leaves no key at all rather than one set to `undefined`.
  return {
    ...(opened && { opened }),
    chunks,
    detailChunks,
    ...(failure && { failure }),
    ...(sealed && { sealed }),
    ...(receipt && { receipt }),
    ...(acknowledgement && { acknowledgement }),
  }
}

/**
 * The fold keeps its tools in a Map, whose values come in insertion order; the other view already
 * has a list.
 */
export const toolsOf = ({ tools }: RunView): readonly ToolView[] =>
  tools instanceof Map ? [...(tools as FoldState['tools']).values()] : (tools as ProviderProcessRunState['tools'])

export const allReads = (state: RunView): readonly ReadRecords[] => toolsOf(state).map(readRecordsOf)

/** A record of an opened read that has no outcome yet. */
export function assertUnsealed(state: FoldState, tool: FoldedTool, occurredAt = Infinity): OpenedRead {
  // Without a time, `occurredAt` is Infinity and the time test passes. With one, a record may
  // share the moment of the opening but not precede it: for a read opened at 500, 500 passes and
  // 499 is refused.
  const { opened, sealed } = readRecordsOf(tool)
  const isDue =
    opened &&
    !sealed &&
    tool.ownerState === 'query-opened' &&
    isUnanswered(state, tool) &&
    occurredAt >= opened.openedAt
  return isDue ? opened : misfit('provider query record follows the end of its read')
}

export const QUERY_OWNER_SCHEMA = 'assistant-provider-canvas-query-owner-v2'

/** The public entry of a read. */
export function publicReadTool(tool: FoldedTool, includePrivate: boolean): ProviderProcessToolRecord {
  const { toolCallId, requestSequence, nameDigest, executionState, submissionState, ownerState } = tool
  // These three are set together when a receipt is folded, so the presence of `receiptId` answers
  // for the other two.
  const { receiptId, resultItemId, resultDigest } = tool as Partial<ProviderProcessToolRecord>
  // The read's records are added only on request; otherwise just the state of the owner is told.
  // Freezing reaches this object, its `owner` and the gathered records, not what lies deeper.
  return Object.freeze({
    toolCallId,
    requestSequence,
    nameDigest,
    executionState,
    submissionState,
    owner: Object.freeze({ schema: QUERY_OWNER_SCHEMA, state: ownerState }),
    ...(receiptId !== undefined && { receiptId, resultItemId: resultItemId!, resultDigest: resultDigest! }),
    ...(includePrivate && { ownerQueryV2: Object.freeze(readRecordsOf(tool)) as unknown as UnknownRecord }),
  })
}

/**
 * Both members are asked for because a rejected read has a failure but no opening.
 */
export const hasReadRecords = (tool: FoldedTool): boolean =>
  tool.queryOpenedV2 !== undefined || tool.queryFailureV2 !== undefined
