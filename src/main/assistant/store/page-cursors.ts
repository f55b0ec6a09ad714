/*
 * Cuts lists into pages and reads such pages back to the end. `page` slices a list and, while
 * something is left, packs the next offset into a cursor; `readPageOffset` turns that cursor back
 * into the offset for the following call. On the reading side `readPages` feeds the cursor of one
 * page into the request for the next and leaves the choice of error to its `refuse` callback. The
 * event reader builds on it and adds a check that no event id comes twice.
 */
import { canonicalJson, digest, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import type { RuntimeEvent } from '../records/runs/types.ts'
import type { CoreRunStore, Page } from './types.ts'

// A cursor names a list, its owner and a position in it, sealed by a digest: it opens no other list.

export const MAX_PAGE_LIMIT = 2_000
/**
 * Times the page count below, this bounds a full read at 64,000 items. It must not exceed
 * `MAX_PAGE_LIMIT`, or `page` refuses the request.
 */
const EVENT_PAGE_LIMIT = 2_000
const MAX_EVENT_PAGES = 32

/**
 * Counted in characters of the encoded text and checked before decoding, so that overlong input is
 * never parsed.
 */
const MAX_CURSOR_LENGTH = 1_024
const CURSOR_KEYS = ['kind', 'ownerDigest', 'offset', 'digest'] as const

export type PagedList = 'runs' | 'events' | 'items' | 'threads' | 'messages' | 'submissions'

/**
 * An array fits, and so does a list that loads its items when sliced. `slice` has to stop at the
 * end by itself, since `page` may ask beyond it, and its result is frozen, so it must not be an
 * array that someone still changes.
 */
export interface Sliceable<Item> {
  readonly length: number
  readonly slice: (start: number, end: number) => readonly Item[]
}

export interface Pagination {
  readonly page: <Item>(
    list: Sliceable<Item>,
    offset: number,
    limit: unknown,
    kind: PagedList,
    ownerDigest: string,
  ) => Page<Item>
  readonly readPageOffset: (cursor: unknown, kind: PagedList, ownerDigest: string) => number
}

/**
 * Writing and reading both seal through here: a change to what is sealed makes cursors already
 * handed out unreadable.
 */
const sealOf = (position: { readonly kind: string; readonly ownerDigest: string; readonly offset: number }) =>
  digest('assistant-runtime-page-cursor-v1', position)

export function createPagination(prefix: 'RUN_STORE' | 'THREAD_STORE'): Pagination {
  const code = `${prefix}_SCOPE_INVALID`

  function decode(cursor: string, kind: PagedList, ownerDigest: string): number {
    // With `fatal`, broken UTF-8 throws here instead of turning into replacement characters that
    // would reach the JSON parser.
    const json = new TextDecoder('utf-8', { fatal: true }).decode(Buffer.from(cursor, 'base64url'))
    const { digest: seal, ...position } = snapshotExact(JSON.parse(json), CURSOR_KEYS, { code, label: 'page cursor' })
    const offset = position.offset as number
    const belongs = position.kind === kind && position.ownerDigest === ownerDigest
    // The seal is recomputed from the list and owner the caller asks for, with the offset found in
    // the cursor. An altered offset therefore fails in the same way as a foreign cursor.
    if (!belongs || !Number.isSafeInteger(offset) || offset < 0 || seal !== sealOf({ kind, ownerDigest, offset })) {
      throw codedError(code, 'page cursor belongs to another owner')
    }
    return offset
  }

  return Object.freeze<Pagination>({
    page(list, offset, limit, kind, ownerDigest) {
      if (!Number.isSafeInteger(limit) || (limit as number) < 1 || (limit as number) > MAX_PAGE_LIMIT) {
        throw codedError(code, 'page limit is invalid')
      }
      const items = Object.freeze(list.slice(offset, offset + (limit as number)))
      // Counts what was really returned, not the limit. Of 2001 items with limit 2000, the first
      // page ends at 2000 and gets a cursor; the second ends at 2001 and gets none.
      const position = { kind, ownerDigest, offset: offset + items.length }
      if (position.offset >= list.length) return Object.freeze({ items })
      const text = canonicalJson({ ...position, digest: sealOf(position) })
      return Object.freeze({ items, nextCursor: Buffer.from(text).toString('base64url') })
    },
    readPageOffset(cursor, kind, ownerDigest) {
      if (cursor === undefined) return 0
      if (typeof cursor !== 'string' || cursor.length > MAX_CURSOR_LENGTH) {
        throw codedError(code, 'page cursor is invalid')
      }
      try {
        return decode(cursor, kind, ownerDigest)
      } catch (cause) {
        // A refusal that already carries this store's prefix keeps its own text; failures of UTF-8
        // or JSON decoding are wrapped, with the cause kept.
        if (errorCode(cause)?.startsWith(`${prefix}_`)) throw cause
        throw codedError(code, 'page cursor could not be decoded', { cause })
      }
    },
  })
}

/** "limit": the list went on behind the last page that may be read. */
export type PageFault = 'items' | 'cursor' | 'limit'

type ReadPage<Item> = (page: { readonly limit: number; readonly before?: string }) => Promise<Page<Item>>

/** The pages of a list, one after the other; whoever has found what they looked for stops asking. */
export async function* readPages<Item>(
  read: ReadPage<Item>,
  refuse: (fault: PageFault) => never,
): AsyncGenerator<readonly Item[], void> {
  // A cursor seen before would lead round in a circle, so it ends the read at once instead of
  // using up the page bound.
  const cursors = new Set<string>()
  let before: string | undefined
  for (let pages = 0; pages < MAX_EVENT_PAGES; pages += 1) {
    const page = await read({ limit: EVENT_PAGE_LIMIT, ...(before && { before }) })
    if (!Array.isArray(page?.items)) refuse('items')
    // Handed out before the cursor is looked at: a consumer that stops here never learns of a bad
    // cursor, and one that goes on has already handled these items when `refuse` throws.
    yield page.items
    const { nextCursor } = page
    if (nextCursor === undefined) return
    if (typeof nextCursor !== 'string' || nextCursor === '' || cursors.has(nextCursor)) refuse('cursor')
    cursors.add(nextCursor)
    before = nextCursor
  }
  refuse('limit')
}

export async function readAllPages<Item>(
  read: ReadPage<Item>,
  refuse: (fault: PageFault) => never,
): Promise<readonly Item[]> {
  const items: Item[] = []
  for await (const page of readPages(read, refuse)) items.push(...page)
  return items
}

const EVENT_FAULTS: Readonly<Record<PageFault, readonly [reason: string, text: string]>> = {
  items: ['PAGE_INVALID', 'run event page is invalid'],
  cursor: ['CURSOR_INVALID', 'run event cursor is invalid or repeated'],
  limit: ['PAGE_LIMIT_EXCEEDED', 'run event history exceeds the bounded page limit'],
}

const pagesInvalid = (reason: string, text: string) => codedError(`ASSISTANT_RUNTIME_EVENT_PAGES_${reason}`, text)

/** The whole history of a run, as far as it can be read within bounds. */
export async function readAllAssistantRuntimeEventsV1(
  runStore: Pick<CoreRunStore, 'readEvents'>,
  scope: RunScope,
): Promise<readonly RuntimeEvent[]> {
  if (typeof runStore.readEvents !== 'function') throw pagesInvalid('INVALID', 'run event reader is unavailable')
  const owner = runScope(scope)
  const events = new Map<string, RuntimeEvent>()
  const refuse = (fault: PageFault): never => {
    throw pagesInvalid(...EVENT_FAULTS[fault])
  }
  for await (const page of readPages((place) => runStore.readEvents({ scope: owner, ...place }), refuse)) {
    for (const event of page) {
      // The map finds repeated ids across page borders as well and keeps the order of arrival. A
      // fault rejects the whole read, so no partial history is returned.
      const isNew = typeof event.eventId === 'string' && event.eventId !== '' && !events.has(event.eventId)
      if (!isNew) throw pagesInvalid('ORDER_INVALID', 'run event identity is absent or repeated')
      events.set(event.eventId, event)
    }
  }
  return Object.freeze([...events.values()])
}
