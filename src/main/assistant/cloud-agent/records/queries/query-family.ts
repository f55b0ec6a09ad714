/*
 * Joins the parts that deal with canvas reads into one record family. While a journal is folded,
 * each record is sent by its kind to the part that knows it; when a tool is shown, its read
 * records are projected here or it is passed on. The store operations are put together from
 * several smaller stores that share the same ports and turns.
 */
import type { FoldRecord, ProcessStorePorts, RecordFamily } from '../../types.ts'
import { createAssistantProviderProcessOutcomeReceiptStoreV2 } from '../outcome-receipts.ts'
import { createAssistantProviderProcessQueryCaptureStoreV2 } from './capture-store.ts'
import { CAPTURE_RECORDS } from './captures.ts'
import { createAssistantProviderProcessQueryDetailsStoreV2 } from './details-store.ts'
import { DETAIL_RECORDS } from './details.ts'
import { createAssistantProviderProcessQueryFailureStoreV2 } from './failure-store.ts'
import { FAILURE_RECORDS } from './failures.ts'
import { createOpeningStore } from './opening-store.ts'
import { foldOpened, OPENED_KIND } from './openings.ts'
import { PAGE_RECORDS } from './pages.ts'
import { hasReadRecords, publicReadTool } from './read-records.ts'
import { createReadTurns } from './read-turns.ts'
import { failureReceiptSchema, receiptSchema } from './receipts.ts'

/**
 * Kinds have to be unique across these tables, since a later entry would silently replace an
 * earlier one of the same kind.
 */
const RECORDS = new Map<string, FoldRecord>(
  Object.entries({
    [OPENED_KIND]: foldOpened,
    ...FAILURE_RECORDS,
    ...DETAIL_RECORDS,
    ...CAPTURE_RECORDS,
    ...PAGE_RECORDS,
    ...receiptSchema.records,
    ...failureReceiptSchema.records,
  }),
)

export function createAssistantProviderProcessToolQueryStoreV2(ports: ProcessStorePorts) {
  const turns = createReadTurns(ports)
  // The receipt store works on any outcome; the inspect of the read turns and the receipt contract
  // tie it to canvas reads.
  const receipts = createAssistantProviderProcessOutcomeReceiptStoreV2(
    { ...ports, inspect: turns.inspect },
    receiptSchema.contract,
  )
  // Operation names must not clash, as a later spread would win.
  return Object.freeze({
    ...createOpeningStore(ports, turns),
    ...createAssistantProviderProcessQueryCaptureStoreV2(ports, turns),
    ...createAssistantProviderProcessQueryDetailsStoreV2(ports, turns),
    ...createAssistantProviderProcessQueryFailureStoreV2(ports, turns),
    recordToolQueryReceiptV2: receipts.recordReceipt,
    readToolQueryResultV2: receipts.readResult,
    recordToolQueryAcknowledgementV2: receipts.recordAcknowledgement,
    readToolQueryAcknowledgementV2: receipts.readAcknowledgement,
  })
}

export type ToolQueryStore = ReturnType<typeof createAssistantProviderProcessToolQueryStoreV2>

/** The two tools by which the model of a cloud run reads the canvas. */
export const queryFamily: RecordFamily = Object.freeze({
  // False for a kind that is not in the table, which leaves the record to other families.
  foldRecord: (state, record, ...context) => RECORDS.get(record.kind)?.(state, record, ...context) ?? false,
  // Tools without read records go to next, so this family does not hide what others project.
  projectTool: (tool, includePrivate, next) => (hasReadRecords(tool) ? publicReadTool(tool, includePrivate) : next()),
  operations: createAssistantProviderProcessToolQueryStoreV2,
} satisfies RecordFamily)
