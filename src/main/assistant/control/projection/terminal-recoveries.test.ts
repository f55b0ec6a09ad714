/*
 * Checks when the recovery reader looks at a run again and when it answers from what it knows. The
 * fixture's recoveries can be changed between calls, and both stores are spies. Each check of the
 * recorded looks also empties the record, so the order of the assertions matters.
 */
import { expect, it, vi } from 'vitest'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { THREAD } from '../../records/runs/testing.ts'
import { createTerminalRecoveryReader } from './terminal-recoveries.ts'

function start(runs: Record<string, object | null>) {
  const recoveries = new Map<string, string>()
  const readRecovery = vi.fn(async ({ runId }: RunScope) => {
    const actionRef = recoveries.get(runId)
    // Stands for a recovery that cannot be read; the other runs must still be listed.
    if (actionRef === 'unreadable') throw new Error(actionRef)
    return actionRef ? ({ availability: 'ready-to-reconcile', reference: { actionRef } } as never) : null
  })
  const getRun = vi.fn(async ({ scope }: { readonly scope: RunScope }) => runs[scope.runId] as never)
  const read = createTerminalRecoveryReader({ runStore: { getRun }, readRecovery })
  const listed = async (...runIds: string[]) => (await read({ scope: THREAD, runIds })).map(({ runId }) => runId)
  const looked = () => readRecovery.mock.calls.splice(0).map(([{ runId }]) => runId)
  return { recoveries, getRun, listed, looked }
}

const ENDED = { terminal: { status: 'recovery-required' } }

it('looks at an ended run once, and again only while something is open or unread', async () => {
  const { recoveries, listed, looked } = start({
    settled: ENDED,
    open: ENDED,
    newer: ENDED,
    broken: ENDED,
    working: {},
    own: { ...ENDED, runtimeProtocol: 'main-harness-v1' },
  })
  recoveries.set('open', 'a').set('broken', 'unreadable')
  const runIds = ['settled', 'open', 'broken', 'own', 'working']
  expect(await listed(...runIds)).toEqual(['open'])
  // The run with its own protocol and the one without a terminal state are dropped before any
  // recovery is read.
  expect(looked()).toEqual(['settled', 'open', 'broken'])

  // The same action twice stands at the later run; one that was reported goes.
  recoveries.set('newer', 'a').delete('broken')
  expect(await listed(...runIds, 'newer')).toEqual(['newer'])
  expect(looked()).toEqual(['open', 'broken', 'newer'])
  recoveries.clear()
  // Five runs after six count as an older view: the answer comes from the pending entries, without
  // a look, although the recoveries are already gone.
  expect(await listed(...runIds)).toEqual(['newer'])
  expect(looked()).toEqual([])
  expect(await listed(...runIds, 'newer')).toEqual([])
})

it('answers readers of one state from one look', async () => {
  const { getRun, listed, looked } = start({ a: ENDED, b: ENDED })
  await Promise.all([listed('a'), listed('a'), listed('a', 'b')])
  // The two equal calls share one scan; the longer list waits for it and then looks only at b.
  expect(looked()).toEqual(['a', 'b'])
  expect(getRun).toHaveBeenCalledTimes(2)
})
