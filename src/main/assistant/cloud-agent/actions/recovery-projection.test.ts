/*
 * Exercises the recovery projection with a fake run store and a fake product. The tests change
 * which actions each run still has, read through the projection, and compare both the listed
 * actions and the runs that were looked at. Those looks show what the projection remembers between
 * reads.
 */
import { expect, it, vi } from 'vitest'
import { ACTION_REFERENCE_SCHEMA, RECOVERY_SCHEMA } from '#shared/assistant/undo/canvas-action-references.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { THREAD } from '../../records/runs/testing.ts'
import { createAssistantProviderCanvasRecoveryProjectionV2 } from './recovery-projection.ts'

const HEX = 'a'.repeat(64)

function recoveryOf(scope: RunScope, actionRef: string) {
  const reference = {
    schema: ACTION_REFERENCE_SCHEMA,
    scope,
    actionRef,
    executionKey: 'key',
    intentDigest: HEX,
    actionGrantDigest: HEX,
    capabilityId: 'canvas-delete-nodes-v2',
    action: 'mutate',
    targetCount: 1,
    summary: '删除指定画布内容',
    assistantModeId: 'low-risk-auto',
  }
  // The digest covers the reference without itself, so it is added afterwards.
  const referenceDigest = digest(ACTION_REFERENCE_SCHEMA, reference)
  return { schema: RECOVERY_SCHEMA, reference: { ...reference, referenceDigest }, availability: 'ready-to-reconcile' }
}

function start(runs: Readonly<Record<string, object>>) {
  const actions = new Map<string, readonly string[]>()
  const readRecoveries = vi.fn(async (scope: RunScope) =>
    (actions.get(scope.runId) ?? []).map((action) => recoveryOf(scope, action)),
  )
  const getRun = async ({ scope }: { readonly scope: RunScope }) => (runs[scope.runId] ?? null) as never
  const projection = createAssistantProviderCanvasRecoveryProjectionV2({
    runtime: { runStore: { getRun } },
    product: { readRecoveries },
  })
  const read = async (...runIds: string[]) =>
    (await projection.read({ scope: THREAD, runIds }, 'canvas')).map(
      ({ reference, runId }) => `${runId}:${reference.actionRef}`,
    )
  // Splicing empties the call list, so each look reports just what was read since the one before.
  const looked = () => readRecoveries.mock.calls.splice(0).map(([{ runId }]) => runId)
  return { actions, looked, projection, read }
}

const ENDED = { terminal: { status: 'failed' } }

it('reads a run until it has ended with nothing left to look at', async () => {
  // "own" has another runtime protocol and is expected to be skipped without a look.
  const runs = { open: ENDED, settled: ENDED, working: {}, own: { runtimeProtocol: 'main-harness-v1' } }
  const { actions, looked, projection, read } = start(runs)
  const runIds = Object.keys(runs)
  expect(await read()).toEqual([])
  actions.set('open', ['a', 'b']).set('working', ['c'])
  expect(await Promise.all([read(...runIds), read(...runIds)])).toEqual(
    Array(2).fill(['working:c', 'open:a', 'open:b']),
  )
  // Two reads ran at once, yet each run was looked at once: they shared the work.
  expect(looked()).toEqual(['open', 'settled', 'working'])
  actions.delete('open')
  expect(await read(...runIds)).toEqual(['working:c'])
  // "working" is listed though not asked for, because the projection still holds it from the
  // earlier read. "settled" had ended with nothing left, so it is not looked at again.
  expect(await read('open')).toEqual(['working:c'])
  expect(looked()).toEqual(['open', 'working'])
  expect(await read(...runIds)).toEqual(['working:c'])
  expect(looked()).toEqual(['working'])
  // The thread is in the set to keep, so its memory survives and just the unfinished run is read.
  projection.prune('canvas', new Set([scopeDigest(THREAD)]))
  await read(...runIds)
  expect(looked()).toEqual(['working'])
  // An empty set drops the thread, and ended runs are looked at afresh.
  projection.prune('canvas', new Set())
  await read(...runIds)
  expect(looked()).toEqual(['open', 'settled', 'working'])
})

it('refuses an action that stands twice', async () => {
  const { actions, read } = start({ open: ENDED })
  actions.set('open', ['a', 'a'])
  await expect(read('open')).rejects.toThrow('RECOVERIES_V2_SCOPE_INVALID')
})
