/*
 * Checks how pages and their cursors are made and how a whole event history is read back within
 * bounds. One pagination with the `RUN_STORE` prefix serves both groups: the first calls it
 * directly, the second puts it behind a small in-memory store, so that the reader follows real
 * cursors. Errors are matched by a part of their message, which carries the code as well as the
 * text.
 */
import { describe, expect, it } from 'vitest'
import { RUN } from '../records/runs/testing.ts'
import type { RuntimeEvent } from '../records/runs/types.ts'
import { createPagination, readAllAssistantRuntimeEventsV1 } from './page-cursors.ts'

const OWNER = 'a'.repeat(64)
const { page, readPageOffset } = createPagination('RUN_STORE')
const range = (length: number) => Array.from({ length }, (_, index) => index)

describe('a page', () => {
  it('names the next one exactly while something is left', () => {
    const first = page(range(2001), 0, 2000, 'events', OWNER)
    expect(page(range(2000), 0, 2000, 'events', OWNER)).not.toHaveProperty('nextCursor')
    // The first page took 0 to 1999, so its cursor holds offset 2000 and this page has one item
    // left.
    expect(page(range(2001), readPageOffset(first.nextCursor, 'events', OWNER), 2000, 'events', OWNER).items).toEqual([
      2000,
    ])
    expect(page(range(1), 5, 1, 'events', OWNER)).toEqual({ items: [] })
    for (const limit of [0, 2001, 1.5]) {
      expect(() => page([], 0, limit, 'events', OWNER)).toThrow('RUN_STORE_SCOPE_INVALID: page limit is invalid')
    }
  })

  it('is only found with its own cursor', () => {
    const { nextCursor } = page(range(2), 0, 1, 'events', OWNER)
    expect(() => readPageOffset(nextCursor, 'items', OWNER)).toThrow('belongs to another owner')
    expect(() => readPageOffset(nextCursor, 'events', 'b'.repeat(64))).toThrow('belongs to another owner')
    // 1025 characters are one over the limit and are refused undecoded; the next text is short
    // enough and fails in decoding.
    expect(() => readPageOffset('a'.repeat(1025), 'events', OWNER)).toThrow('page cursor is invalid')
    expect(() => readPageOffset('no cursor', 'events', OWNER)).toThrow('could not be decoded')
  })
})

describe('the whole history', () => {
  function storeOf(count: number) {
    const events = range(count).map((index) => ({ eventId: `e${index}` }) as RuntimeEvent)
    return {
      readEvents: async ({ before, limit }: { readonly before?: string; readonly limit: number }) =>
        page(events, readPageOffset(before, 'events', OWNER), limit, 'events', OWNER),
    }
  }

  it('is read in at most 32 pages', async () => {
    // 32 pages of 2,000 make 64,000, and the last of them has no cursor. One more event gives page
    // 32 a cursor that may no longer be followed.
    await expect(readAllAssistantRuntimeEventsV1(storeOf(64_000), RUN)).resolves.toHaveLength(64_000)
    await expect(readAllAssistantRuntimeEventsV1(storeOf(64_001), RUN)).rejects.toThrow('PAGE_LIMIT_EXCEEDED')
  })

  it('is refused when a page or an event comes twice', async () => {
    const event = { eventId: 'e1' } as RuntimeEvent
    // The same cursor comes back on every read. With empty pages its second appearance is the
    // fault; with an event in the page, the repeated event is met first, because items are handed
    // out before their cursor is checked.
    const repeating = (items: RuntimeEvent[]) => ({ readEvents: async () => ({ items, nextCursor: 'next' }) })
    await expect(readAllAssistantRuntimeEventsV1(repeating([]), RUN)).rejects.toThrow('CURSOR_INVALID')
    await expect(readAllAssistantRuntimeEventsV1(repeating([event]), RUN)).rejects.toThrow('ORDER_INVALID')
  })
})
