/*
 * Checks the lease table by the order in which named leases are granted: which kinds can be held
 * together, how a waiting handoff holds back later work, and what is left after an abort or a
 * timeout.
 */
import { describe, expect, it, test } from 'vitest'
import { errorCode } from '#shared/kit/errors.ts'
import { pause } from '#shared/kit/waiting.ts'
import { LEASE_KINDS, type LeaseKind } from './broker.ts'
import { createCanvasLeaseTable } from './command-leases.ts'

/** Takes leases under names, and tells which were granted, in order. */
function createTaker() {
  const table = createCanvasLeaseTable()
  const granted: string[] = []
  const take = (name: string, kind: LeaseKind, canvases = ['a'], options = {}) => {
    const lease = table.acquire(canvases, kind, options)
    // Records the grant when it happens; the empty handler covers this side chain, while the test
    // still gets the rejection.
    lease.then(() => granted.push(name)).catch(() => {})
    return lease
  }
  const settled = async () => {
    await pause(0)
    return granted
  }
  return { take, settled }
}

it.each(LEASE_KINDS.flatMap((held) => LEASE_KINDS.map((asked) => [held, asked] as const)))(
  'a %s lease beside a %s',
  async (held, asked) => {
    const { take, settled } = createTaker()
    const first = await take('first', held)
    void take('second', asked)
    // Reads go beside reads and beside a write. Two writes exclude each other, and a handoff
    // excludes everything.
    const isShared = held !== 'handoff' && asked !== 'handoff' && !(held === 'write' && asked === 'write')
    expect((await settled()).includes('second')).toBe(isShared)
    first.release()
    expect(await settled()).toEqual(['first', 'second'])
  },
)

test('a handoff is not put off by later reads, but lets the work before it finish', async () => {
  const { take, settled } = createTaker()
  const work = await take('work', 'write')
  const handoff = take('handoff', 'handoff', ['b', 'a'])
  // A read could share the canvas with the write, but the handoff is ahead of it in line. The
  // nested write gets through because it names the lease it works within.
  void take('later', 'read')
  const nested = await take('nested', 'write', ['a'], { within: work })
  expect(await settled()).toEqual(['work', 'nested'])
  nested.release()
  work.release()
  ;(await handoff).release()
  expect(await settled()).toEqual(['work', 'nested', 'handoff', 'later'])
})

describe('whoever gives up', () => {
  test('leaves nothing behind', async () => {
    const { take, settled } = createTaker()
    const held = await take('held', 'read', ['b'])
    const stop = new AbortController()
    const stopped = take('stopped', 'handoff', ['a', 'b'], { signal: stop.signal })
    const late = take('late', 'handoff', ['a', 'b'], { timeLimitMs: 20 })
    stop.abort()
    expect(await stopped.catch(errorCode)).toBe('CANVAS_COMMAND_LEASE_STOPPED')
    expect(await late.catch(errorCode)).toBe('CANVAS_COMMAND_LEASE_TIMEOUT')
    // Canvas a was blocked just by the two handoffs that waited for b. Had either left its place
    // in line, this one would not be granted while b is still held.
    void take('next', 'handoff', ['a'])
    expect(await settled()).toEqual(['held', 'next'])
    held.release()
  })
})
