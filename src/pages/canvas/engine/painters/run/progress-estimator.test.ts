import { describe, expect, it } from 'vitest'
import type { RunStage } from '#shared/canvas/types.ts'
import { createRunProgressEstimator, describeRunForProgress } from './progress-estimator.ts'

const WALL_NOW = 1_000_000
const runOf = (content: object = {}) => describeRunForProgress({ runStartedAt: WALL_NOW, ...content }, 'scope', 'image')
const newEstimator = () => createRunProgressEstimator({ wallNow: () => WALL_NOW })

describe('run progress', () => {
  it.each<[RunStage, number | null, number | null, number | null]>([
    ['processing', null, 2, 87],
    ['processing', 0.5, 46, 46],
    ['processing', 1, 90, 90],
    ['materializing', 0.5, 94, 94],
    ['materializing', 1, 99, 99],
    ['queued', 0.5, null, null],
    ['reconciling', 0.5, null, null],
  ])('%s with %s reported shows %s at first and %s after five minutes', (stage, reported, first, last) => {
    const { sample } = newEstimator()
    const shown = Array.from({ length: 301 }, (_, second) => sample('n', runOf(), stage, reported, second * 1000))
    expect([shown[0], shown.at(-1)]).toEqual([first, last])
  })

  it('stands still in the queue, resumes from there and never goes back', () => {
    const { sample } = newEstimator()
    const at = (stage: RunStage, time: number, reported: number | null = null) =>
      sample('n', runOf(), stage, reported, time)
    for (let time = 0; time < 10_000; time += 1000) at('processing', time)
    const before = at('processing', 10_000)
    expect([at('queued', 90_000), at('processing', 90_001), at('processing', 91_000, 0.01)]).toEqual([
      before,
      before,
      before,
    ])
  })

  it.each([
    ['three runs seen from their start', 3, 1500, 87],
    ['only two', 2, 1500, 53],
    ['runs first seen after three seconds', 3, 3000, 53],
  ])('learns the duration from %s or keeps the default', (_, runs, age, percentAfter20Seconds) => {
    const { sample, complete } = newEstimator()
    for (let run = 0; run < runs; run += 1) {
      sample('n', runOf({ runStartedAt: WALL_NOW - age }), 'dispatching', null, 0)
      expect(complete('n', runOf({ runStatus: 'done', generatedAt: 7 }), 4000)).toBe(true)
    }
    expect(sample('n', runOf({ runStartedAt: WALL_NOW - 20_000 }), 'processing', null, 0)).toBe(percentAfter20Seconds)
  })

  it('does not take the result that was there before for a new one', () => {
    const { sample, complete, sizes } = newEstimator()
    sample('n', runOf({ generatedAt: 7 }), 'dispatching', null, 0)
    expect(complete('n', runOf({ runStatus: 'done', generatedAt: 7 }), 4000)).toBe(false)
    expect(sizes()).toEqual({ runs: 0, profiles: 0 })
  })
})
