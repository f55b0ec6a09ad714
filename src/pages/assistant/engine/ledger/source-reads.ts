/*
 * Ties proposals to the exact versions of the canvas sources that were read for them. Each read
 * receipt in the ledger holds a marker digested from the node's content, and a binding copies that
 * marker from the newest receipt that is not stale. Before a plan or pending action runs, the
 * check compares binding, receipt and the node as it is now, and one mismatch refuses the whole.
 * Marking receipts as delivered is a separate step that returns a new draft and leaves the markers
 * as they are.
 */
import { digestValue, uniqueStrings } from '#shared/canvas/assistant/post-state.ts'
import { normalizeSourceBindings } from '#shared/canvas/assistant/quick-actions.ts'
import { normalizeSourceReadReceipt } from '#shared/canvas/assistant/task-ledger.ts'
import type {
  AssistantTaskLedger,
  PendingAction,
  ReadScope,
  SourceBinding,
  SourceReadReceipt,
} from '#shared/canvas/assistant/types.ts'
import { resultAssetsOf } from '#shared/assistant/nodes/node-outline.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { cutText } from '#shared/canvas/draft/fields.ts'
import { isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import { normalizeTableData } from '#shared/canvas/table/table-data.ts'
import { tableAsText } from '#shared/canvas/table/table-text.ts'
import type { CanvasDraft, CanvasDraftNode } from '#shared/canvas/types.ts'
import { asRecord, firstText, trimmedText } from '#shared/kit/values.ts'
import type { MaybeLedger } from './ledger-records.ts'

// A proposal holds only as long as the sources that the model read are still what it read.

const KINDS: Readonly<Record<string, string>> = {
  [NODE_TYPES.audio]: 'audio',
  [NODE_TYPES.image]: 'image',
  [NODE_TYPES.table]: 'table',
  [NODE_TYPES.text]: 'text',
  [NODE_TYPES.video]: 'video',
  [NODE_TYPES.document]: 'document',
}

/**
 * A material node is classed by the kind in its data, but only a media kind or 'text' is accepted;
 * anything else becomes 'material'. A node type missing from the table gives 'unknown'.
 */
export function sourceKindOfNode({ data, type }: CanvasDraftNode): string {
  if (type !== NODE_TYPES.material) return KINDS[type] ?? 'unknown'
  const kind = cutText(trimmedText(asRecord(data).kind), 40)
  return isMediaKind(kind) || kind === 'text' ? kind : 'material'
}

export function readableTextOfNode(node: CanvasDraftNode): string {
  const data = asRecord(node.data)
  if (node.type === NODE_TYPES.text || node.type === NODE_TYPES.document) return trimmedText(data.text)
  if (node.type === NODE_TYPES.table) {
    // A titled table is represented by its title, or else its template. The cells are written out
    // only when both are empty.
    return firstText(data.title, data.template) || tableAsText(normalizeTableData(data), Infinity, Infinity)
  }
  return firstText(data.prompt, data.artifactOutput, data.fileName, data.title)
}

/**
 * These values enter the digest in this order. Adding, removing or moving a key changes the
 * markers, so bindings made earlier no longer match their nodes and the sources have to be read
 * again.
 */
const CONTENT_KEYS = ['artifactOutput', 'contentSha256', 'fileName', 'filePath', 'prompt', 'text', 'title']

/** Stored with each reading. It changes with what can be read of the node, not with its place or its looks. */
export function sourceVersionMarkerOf(node: CanvasDraftNode): string {
  const data = asRecord(node.data)
  const texts = CONTENT_KEYS.map((key) => data[key])
  // Both limits are infinite so that a change in any cell counts, however far down the table. The
  // readable text above may stay the same, since a title hides the cells there.
  const cells = node.type === NODE_TYPES.table ? tableAsText(normalizeTableData(data), Infinity, Infinity) : ''
  return `source-v1:${digestValue([node.type, ...texts, cells, ...resultAssetsOf(node).map(({ id }) => id)])}`
}

const currentReads = (ledger: MaybeLedger) => (ledger?.sourceReadReceipts ?? []).filter(({ stale }) => !stale)

/** The sources that the current work was based on. */
export function sourceIdsOfWork(ledger: MaybeLedger): string[] {
  // Without a work state the list is empty and no source is returned, even if the ledger holds
  // fresh reads.
  const readIds = ledger?.currentWorkState?.sourceReceiptIds ?? []
  return currentReads(ledger)
    .filter(({ id }) => readIds.includes(id))
    .map(({ sourceId }) => sourceId)
}

/**
 * The receipt's id is stored twice, as proof and as receipt. checkPlanSourceBindings requires both
 * to match, so they must be kept equal.
 */
const bindingOf = (read: SourceReadReceipt) => ({
  deliveryProofId: read.id,
  sourceId: read.sourceId,
  sourceReceiptId: read.id,
  sourceVersionMarker: read.sourceVersionMarker,
  readScope: read.readScope,
  excerptCharacterCount: read.excerptCharacterCount,
})

export function bindSourceReadReceipts(ledger: MaybeLedger, sourceNodeIds: readonly string[]): SourceBinding[] {
  const reads = currentReads(ledger)
  // Filtering makes a new array, so sorting leaves the ledger's receipts in their order. Of two
  // reads made at 100 and 250, the one at 250 is bound.
  const newest = (id: string) =>
    reads.filter(({ sourceId }) => sourceId === id).sort((a, b) => b.createdAt - a.createdAt)[0]
  // A source without a usable read is dropped silently here. It shows up later, when the check
  // finds an id that has no binding.
  return normalizeSourceBindings(
    uniqueStrings(sourceNodeIds)
      .flatMap((id) => newest(id) ?? [])
      .map(bindingOf),
  )
}

export interface SourceCheck {
  readonly ok: boolean
  /** Why not, for the user. */
  readonly summary: string
}

type SourceDraft = Pick<CanvasDraft, 'nodes' | 'assistantTaskLedger'>

/**
 * Stops at the first source that fails. An empty source list passes, so a plan that rests on no
 * sources is not held up, and bindings for ids outside the list are not looked at.
 */
export function checkPlanSourceBindings({
  bindings = [],
  draft,
  sourceNodeIds = [],
}: {
  readonly draft: SourceDraft
  readonly sourceNodeIds?: readonly string[]
  readonly bindings?: readonly SourceBinding[]
}): SourceCheck {
  // Stale receipts stay in the list; the comparison below refuses them.
  const reads = draft.assistantTaskLedger?.sourceReadReceipts ?? []
  for (const sourceId of uniqueStrings(sourceNodeIds)) {
    const binding = bindings.find((each) => each.sourceId === sourceId)
    if (!binding) return { ok: false, summary: '当前计划缺少已绑定的来源版本，请重新读取资料并确认计划。' }
    const read = reads.find(({ id }) => id === binding.sourceReceiptId)
    const node = draft.nodes.find(({ id }) => id === sourceId)
    // The marker is compared twice: with the receipt, to show that the binding matches what was
    // read, and with a fresh digest of the node, to show that the content has not changed since. A
    // deleted node fails too.
    const isCurrent =
      read !== undefined &&
      !read.stale &&
      read.id === binding.deliveryProofId &&
      read.sourceId === binding.sourceId &&
      read.sourceVersionMarker === binding.sourceVersionMarker &&
      read.readScope === binding.readScope &&
      read.excerptCharacterCount === binding.excerptCharacterCount &&
      node !== undefined &&
      sourceVersionMarkerOf(node) === binding.sourceVersionMarker
    if (!isCurrent) {
      const summary = '计划引用的资料版本发生变化或当前不可用，本次没有执行画布动作。请重新读取资料并确认新计划。'
      return { ok: false, summary }
    }
  }
  return { ok: true, summary: '' }
}

/**
 * Without a pending action there are no source ids, and the check passes.
 */
export const checkPendingSources = (
  draft: SourceDraft,
  pending: PendingAction | undefined = draft.assistantTaskLedger?.pending,
): SourceCheck =>
  checkPlanSourceBindings({ draft, sourceNodeIds: pending?.sourceNodeIds, bindings: pending?.sourceBindings })

const SCOPE_LABELS: Readonly<Record<ReadScope, string>> = {
  'bounded-excerpt': '节选',
  'full-available-content': '全文',
  'preview-only': '预览',
  unavailable: '无法读取',
}

/**
 * If normalization refuses the marked receipt, the old one is kept rather than lost from the
 * ledger.
 */
function markDelivered(read: SourceReadReceipt, now: number): SourceReadReceipt {
  const { readScope, sourceAlias, sourceKind, sourceTitle } = read
  const summary = `已送达模型 ${sourceAlias}｜${SCOPE_LABELS[readScope]}｜${sourceTitle || sourceKind}`
  return normalizeSourceReadReceipt({ ...read, deliveryStatus: 'delivered', deliveredAt: now, summary }) ?? read
}

/** Proof ids, when there are any, decide alone. */
export function markSourceReadsDelivered<Draft extends { readonly assistantTaskLedger?: AssistantTaskLedger | null }>({
  deliveryProofIds = [],
  draft,
  now = Date.now(),
  sourceNodeIds = [],
}: {
  readonly draft: Draft
  readonly sourceNodeIds?: readonly string[]
  readonly deliveryProofIds?: readonly string[]
  readonly now?: number
}): { readonly changed: boolean; readonly draft: Draft } {
  const ledger = draft.assistantTaskLedger
  const [proofs, sources] = [uniqueStrings(deliveryProofIds), uniqueStrings(sourceNodeIds)]
  const isMeant = ({ id, sourceId }: SourceReadReceipt) =>
    proofs.length > 0 ? proofs.includes(id) : sources.includes(sourceId)
  // A receipt already delivered is passed over, so its first delivery time stays.
  const isDue = (read: SourceReadReceipt) => isMeant(read) && !read.stale && read.deliveryStatus !== 'delivered'
  // With nothing due, the caller gets its own draft object back and has no reason to save it.
  if (!ledger?.sourceReadReceipts?.some(isDue)) return { changed: false, draft }
  const sourceReadReceipts = ledger.sourceReadReceipts.map((read) => (isDue(read) ? markDelivered(read, now) : read))
  const assistantTaskLedger = { ...ledger, sourceReadReceipts, updatedAt: now }
  return { changed: true, draft: { ...draft, assistantTaskLedger, updatedAt: now } }
}
