/*
 * Drives the accordion with hand-made snapshots and explicit times, and reads back the frames it
 * presents. Each case starts with a first sync at time 0, then changes one thing about the group:
 * its collapsed state, position, selection or members. The duration is 100 ms, so the times in the
 * cases read as percentages of a motion.
 */
import { describe, expect, it } from 'vitest'
import type { SceneSnapshot } from '#shared/canvas/scene/types.ts'
import { testGroup, testNode, testScene } from '#shared/canvas/testing.ts'
import { createCollapsedGroupAccordion } from './collapsed-group-accordion.ts'

/** Three pictures of 480 × 270 in a row, 600 apart. */
function sceneOf({ collapsed = true, x = 0, selected = false, memberIds = ['a', 'b', 'c'] } = {}): SceneSnapshot {
  const nodes = [...'abc'].map((id, index) => testNode('material', id, { x: x + index * 600 }))
  const scene = testScene({ nodes, groups: [testGroup('g', nodes, { collapsed, activeMemberId: 'b' })] })
  // The member list is replaced after the group is built, so that it can name a node twice or name
  // one that is not in the scene.
  const group = { ...scene.groupsById.get('g')!, memberIds }
  const groupsById = new Map([['g', group]]) as unknown as SceneSnapshot['groupsById']
  return { ...scene, groupsById, selection: { ...scene.selection, groupIds: new Set(selected ? ['g'] : []) } }
}

function setUp(first: SceneSnapshot) {
  const accordion = createCollapsedGroupAccordion({ durationMs: 100 })
  const sync = (snapshot: SceneSnapshot, now: number, reducedMotion = false) =>
    accordion.sync({ snapshot, now, reducedMotion })
  const xOf = (id: string) => accordion.getPresentedFrame(id)?.x ?? null
  return { accordion, sync, xOf, loaded: sync(first, 0) }
}

describe('collapsed groups', () => {
  it('show as a strip at once when loaded, and report nothing while nothing changes', () => {
    const scene = sceneOf()
    const { accordion, sync, xOf, loaded } = setUp(scene)
    expect(loaded).toMatchObject({ changedNodeIds: ['a', 'b', 'c'], changedGroupIds: ['g'], needsAnimation: false })
    // Three members would get 480 / 3 = 160 each, but a slice is at most 96 wide.
    expect([...'abc'].map(xOf)).toEqual([0, 96, 192])
    // The picture keeps its scale of 1 and is centred behind its slice: (96 - 480) * 0.5 = -192.
    expect(accordion.getPresentedSlice('a')?.contentFrame).toEqual({ x: -192, y: 0, width: 480, height: 270 })
    // The new snapshot has a new groups map, so everything is laid out again; equal targets must
    // still count as no change.
    expect(sync(sceneOf(), 10)).toMatchObject({ changedNodeIds: [], changedGroupIds: [], revision: loaded.revision })
  })

  it('reverse from the frames reached, and leave when they arrive', () => {
    const [open, closed] = [sceneOf({ collapsed: false }), sceneOf()]
    const { accordion, sync, xOf } = setUp(open)
    expect([sync(closed, 0).needsAnimation, xOf('c')]).toEqual([true, 1200])
    sync(closed, 50)
    const reached = xOf('c')!
    expect(reached).toBeLessThan(1200)
    // Time 20 lies before the 50 already reached, so the clock stays at 50 and the way back starts
    // from the frame shown there.
    sync(open, 20)
    expect(accordion.getPresentedSlice('c')).toMatchObject({
      visibleFrame: { x: reached },
      targetCollapsed: false,
      transitioning: true,
    })
    // The way back began at 50 and lasts 100 ms, so at 150 the tracks are home and forgotten.
    expect([sync(open, 150).needsAnimation, xOf('c'), accordion.getPresentedGroupFrame('g')]).toEqual([
      false,
      null,
      null,
    ])
  })

  it('follow a drag without any motion', () => {
    const { sync, xOf } = setUp(sceneOf())
    expect([sync(sceneOf({ x: 50 }), 10).needsAnimation, xOf('c')]).toEqual([false, 242])
  })

  it('keep the active member whole while the group that was collapsed stays selected', () => {
    const { accordion, sync, xOf } = setUp(sceneOf({ collapsed: false, selected: true }))
    expect(sync(sceneOf({ selected: true }), 0, true).needsAnimation).toBe(false)
    // The active member keeps its width of 480 after the first slice, so the third starts at 96 +
    // 480 = 576.
    expect([accordion.getPresentedSlice('b')?.role, xOf('c')]).toEqual(['active', 576])
    sync(sceneOf(), 10)
    accordion.settleGroup('g')
    expect([accordion.getInspectedCollapsedGroupId(), xOf('c')]).toEqual([null, 192])
  })

  // One member, a repeated one and a missing one: each turns an existing strip back at once,
  // without a motion home.
  it.each([[['a']], [['a', 'b', 'a']], [['a', 'b', 'gone']]])('are no strip with the members %j', (memberIds) => {
    const { sync, xOf } = setUp(sceneOf())
    expect([sync(sceneOf({ memberIds }), 10).needsAnimation, xOf('a')]).toEqual([false, null])
  })
})
