/*
 * Folds a few answers for one canvas into an empty state, to check that a run's reading is
 * measured against that run's own last revision, not the highest one held.
 */
import { expect, it } from 'vitest'
import type { RunProjection } from '#shared/bridge/assistant-projection.ts'
import { runProjection } from '../testing/stand-in-runtime.ts'
import { applyProjection, emptyProjection } from './projection-state.ts'

it('what was read of a run holds also when news of others has overtaken it, and never an older reading', () => {
  const read = (projectionRevision: number, runId: string, undo: RunProjection['undo']) => ({
    canvasScopeDigest: 'canvas',
    projectionRevision,
    runs: { [runId]: { readFailed: false as const, projection: runProjection(runId, { undo }) } },
  })
  const answers = [read(1, 'first', 'available'), read(3, 'undo', 'none'), read(2, 'first', 'requested')]
  // Revision 2 comes after 3 and still counts, because "first" was last read at 1; the repeated 1
  // is then below 2 and is dropped.
  const held = [...answers, read(1, 'first', 'available')].reduce(
    (state, answer) => applyProjection(state, answer),
    emptyProjection('canvas', 't1'),
  )
  expect(held).toMatchObject({ runs: { first: { undo: 'requested' } }, revision: 3 })
})
