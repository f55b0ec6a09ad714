/*
 * Makes the canvas of each scenario and checks its counts of nodes and media, whether it has edges
 * and groups, and that its cards keep clear of each other.
 */
import { expect, test } from 'vitest'
import { sceneFromDraft } from '#shared/canvas/scene/adapter/from-draft.ts'
import type { Frame } from '#shared/canvas/types.ts'
import { CANVAS_PERFORMANCE_SCENARIO_IDS, CANVAS_V3_PERFORMANCE_SCENARIO_IDS } from '#shared/measuring/ids.ts'
import { makeCanvas } from './made-canvas.ts'

/**
 * Strict comparisons allow cards to touch: one from 0 to 560 and one from 560 to 1120 do not
 * overlap.
 */
const overlap = (a: Frame, b: Frame) =>
  a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height

test('every made canvas holds what its scenario is named after, with no card over another', () => {
  const made = [...CANVAS_PERFORMANCE_SCENARIO_IDS, ...CANVAS_V3_PERFORMANCE_SCENARIO_IDS].flatMap((id) => {
    const draft = makeCanvas(id, (name) => `/media/${name}`)
    // Scenarios without a made canvas drop out, so the list below also fixes which ones have one.
    if (!draft) return []
    const media = draft.nodes.filter(({ data }) => 'filePath' in data && data.filePath)
    const frames = [...sceneFromDraft(draft).nodesById.values()].map(({ frame }) => frame)
    // Comparing a frame with those after it takes each pair once and no frame with itself.
    expect(frames.flatMap((a, index) => frames.slice(index + 1).filter((b) => overlap(a, b)))).toEqual([])
    return [[id, draft.nodes.length, media.length, draft.edges.length > 0, draft.groups.length > 0]]
  })
  expect(made).toEqual([
    ['planning-30-v1', 30, 0, true, true],
    ['planning-100-v1', 100, 0, true, true],
    ['planning-300-v1', 300, 0, true, true],
    ['media-real-30-v1', 30, 30, false, false],
    ['v3-small-7-v1', 7, 0, true, false],
    ['v3-media-130-v1', 130, 30, true, true],
  ])
})
