/*
 * Brings a stored item up to a wanted content, whatever part of it an earlier attempt has already
 * written. The content is cut into chunks, and the item's count of accepted deltas tells which
 * chunk comes next. Before anything is appended, the stored part is compared with the same cut;
 * after each append, the returned item is checked again. This holds only while the chunk limit and
 * the way of cutting stay the same for items that are partly written.
 */
import type { FinishReason, ItemKind, ItemSource } from '#shared/assistant/runtime/run-terms.ts'
import { type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { codePointChunks } from '#shared/kit/values.ts'
import { MAX_DELTA_CODE_POINTS } from '../../records/runs/clean-item.ts'
import type { RunItem } from '../../records/runs/types.ts'
import { createItemWriter, type ItemRunStore, type ItemWriterNeeds } from './item-writer.ts'
import { findRunItem } from './run-reads.ts'
import { providerProcessRuntimeFailV1 } from './runtime-checks.ts'

export const RUN_STORE_ITEM_DELTA_CODE_POINT_LIMIT = MAX_DELTA_CODE_POINTS

export interface ProviderItem {
  readonly scope: RunScope
  readonly itemId: string
  readonly kind: ItemKind
  readonly source: ItemSource
  readonly requestId: string
  readonly providerRunId: string
  readonly content: string
  /**
   * Unless this is set, the item stays open and finishReason is not used.
   */
  readonly complete?: boolean
  readonly finishReason?: FinishReason
}

const invalid = (text: string): never => providerProcessRuntimeFailV1('RUN_STORE_INVALID', text)

/** The same content is always cut alike: how many pieces are stored says how far a write got. */
export const deterministicItemContentChunksV1 = (content: unknown): readonly string[] =>
  typeof content === 'string'
    ? codePointChunks(content, RUN_STORE_ITEM_DELTA_CODE_POINT_LIMIT)
    : invalid('provider item content is invalid')

/** What is stored is the given item, as far as it was written. */
function assertBegun(item: RunItem, wanted: ProviderItem, chunks: readonly string[]): void {
  const { acceptedDeltaCount: count, content, kind, scope, source, state } = item
  const isOwn = kind === wanted.kind && source === wanted.source && scopeDigest(scope) === scopeDigest(wanted.scope)
  if (!isOwn) invalid('provider item identity changed')
  // The count may equal the number of chunks, which means that everything is written and at most
  // completion is left.
  if (!Number.isInteger(count) || count < 0 || count > chunks.length) invalid('provider item delta count changed')
  // With three chunks and a count of 2, the stored text must be exactly the first two joined.
  // Otherwise the third would be appended to something else.
  if (content !== chunks.slice(0, count).join('')) invalid('provider item content is not a canonical chunk prefix')
  // A shorter prefix is fine for a started item, but a completed one takes no more text and must
  // hold it all.
  if (state === 'completed' && content !== wanted.content) invalid('completed provider item content changed')
  if (state !== 'started' && state !== 'completed') invalid('provider item state changed')
}

/**
 * A stop intent blocks further deltas but not the start of an item. Other kinds of write pass
 * without a check here.
 */
const assertOpen: ItemWriterNeeds['assertOpen'] = (run, write) => {
  const isClosed = !run || run.terminal !== undefined
  if (write === 'start' && isClosed) invalid('run cannot accept a provider item')
  if (write === 'append' && (isClosed || run.stopIntent)) invalid('run cannot accept a provider item delta')
}

/** Writes what is still missing of the item. A repeat writes nothing, and one after a crash goes on where it stopped. */
export async function ensureRunItem(runStore: ItemRunStore, now: () => number, wanted: ProviderItem): Promise<RunItem> {
  const { complete, content, finishReason = 'stop', itemId, kind, providerRunId, requestId, scope, source } = wanted
  const chunks = deterministicItemContentChunksV1(content)
  const items = createItemWriter({ runStore, scope, now, assertOpen })
  const facts = { itemId, kind, source, providerRef: { requestId, providerRunId } }
  // Looking for the item first is what makes a repeat possible; it is started only if the run does
  // not have it.
  let item = (await findRunItem(runStore, scope, itemId)) ?? (await items.start(facts))
  assertBegun(item, wanted, chunks)
  for (const [index, chunk] of chunks.entries()) {
    // With three chunks and a count of 1, index 0 is skipped and 1 and 2 are appended. Each append
    // raises the count to the next index, so no later chunk is skipped.
    if (index < item.acceptedDeltaCount) continue
    // Worked out before the append, because item is then replaced by what the writer returns.
    const expected = item.content + chunk
    item = await items.append(item, { delta: chunk })
    const isAppended = item.acceptedDeltaCount === index + 1 && item.content === expected
    if (!isAppended) invalid('provider item chunk readback changed')
  }
  if (item.content !== content || item.acceptedDeltaCount !== chunks.length) {
    invalid('provider item content is incomplete')
  }
  return complete ? items.complete(item, finishReason, { status: 'unknown' }) : item
}
