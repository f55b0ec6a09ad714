/*
 * Exercises the choice of media hosts, the size and distance limits for interaction, and the list
 * of playable nodes that feeds them. The selection tests use made-up presentations in a view of
 * 1000 by 800 whose centre the frames are measured from. The list test runs on a real session, so
 * that edits and undo reach it as they would from the canvas.
 */
import { expect, it } from 'vitest'
import type { MediaPresentation } from '#shared/canvas/presentation/media-presentations.ts'
import { testNode, testScene, testSession } from '#shared/canvas/testing.ts'
import { testPresentation } from '../testing.ts'
import {
  collectInteractiveMediaSessions,
  HOST_SLOTS,
  selectAudioInteractionPresentations,
  selectMediaHosts,
} from './host-selection.ts'
import { createPresentationList } from './presentation-list.ts'

const sceneAt = (zoom: number) => ({
  ...testScene(),
  viewport: { x: 0, y: 0, zoom, width: 1000, height: 800, deviceScaleFactor: 1 },
})
/**
 * At x 260 the centre of the frame is 260 + 240 = 500 across and 265 + 135 = 400 down, exactly
 * that of the view at zoom 1. Each pixel added to x is a pixel of distance.
 */
const at = (id: string, x: number, fields?: Partial<MediaPresentation>) =>
  testPresentation(id, { frame: { x, y: 265, width: 480, height: 270 }, ...fields })
const idsOf = (presentations: readonly MediaPresentation[]) => presentations.map(({ nodeId }) => nodeId)

// The missing node gets nothing although it is selected. Of three handoffs two fit: new-3 because
// it is selected, new-1 because it is nearer than new-2. With the playing and the selected node
// that makes four, which leaves eight slots for the nearest in view. The result keeps the order of
// the input, so new-1 precedes new-3.
it('gives the slots to what plays, is handed over or selected, then to what lies nearest the centre', () => {
  const inView = Array.from({ length: 20 }, (_, index) => at(`view-${index}`, 260 + index))
  const handoffs = [1, 2, 3].map((number) => at(`new-${number}`, 5000 + number, { sourceHandoffToken: 'token' }))
  const hosts = selectMediaHosts({
    ...sceneAt(1),
    presentations: [
      at('missing', 260, { missing: true }),
      at('far', 9000),
      at('playing', 9000),
      at('selected', 9000),
      ...handoffs,
      ...inView,
    ],
    selectedNodeIds: new Set(['selected', 'missing', 'new-3']),
    playingSessionKeys: new Set(['playing']),
    fullscreenSessionKeys: new Set(),
  })
  expect(idsOf(hosts)).toEqual([
    'playing',
    'selected',
    'new-1',
    'new-3',
    ...idsOf(inView.slice(0, HOST_SLOTS.total - 4)),
  ])
})

// The longer side is 480, so it measures 240, 182.4 and 144 pixels at these zooms. Entering takes
// 200 and staying takes 160, so only the middle size depends on the past.
it.each([
  [0.5, false, true],
  [0.38, false, false],
  [0.38, true, true],
  [0.3, true, false],
])('at zoom %d a video that was interactive (%s) is so now: %s', (zoom, was, is) => {
  const previousInteractiveSessionKeys = new Set(was ? ['a'] : [])
  const keys = collectInteractiveMediaSessions({
    ...sceneAt(zoom),
    presentations: [at('a', 0)],
    previousInteractiveSessionKeys,
  })
  expect(keys.has('a')).toBe(is)
})

// At zoom 1 the limit is 1000 + 128 = 1128. At 0.1 the view is 10,000 wide and the limit lies
// between 10,850 and 10,860, short of the 11,280 that 128 / 0.1 would give: the margin does not
// grow in full as the view zooms out.
it.each([
  [1, 1100, 1200],
  [0.1, 10_850, 10_860],
])('gives controls to sounds near the view at zoom %d, and to retained ones', (zoom, near, far) => {
  const sounds = Object.entries({ near, far, retained: far }).map(([id, x]) => at(id, x, { kind: 'audio' }))
  const chosen = selectAudioInteractionPresentations(
    sceneAt(zoom),
    [...sounds, at('video', 0)],
    new Set(['retained']),
    () => null,
  )
  expect(idsOf(chosen)).toEqual(['near', 'retained'])
})

it('lists what can be played as it comes and goes, ignores moves, and knows a picture when asked', () => {
  const film = (id: string) => testNode('material', id, { data: { kind: 'video', filePath: `/${id}.mp4` } })
  const { session, undo } = testSession({ nodes: [film('a'), testNode('text', 'note'), testNode('material', 'still')] })
  const list = createPresentationList(session.sceneStore, 'scope', {})
  const first = list.getSnapshot()
  session.commitNodeEdit('a', {}, { x: 500 })
  // A move must leave the very same snapshot, so that subscribers see no change.
  expect(list.getSnapshot()).toBe(first)
  session.insertDraftNode(film('b'))
  expect(idsOf(list.getSnapshot())).toEqual(['a', 'b'])
  expect(list.get('still')).toMatchObject({ kind: 'image' })
  // Pictures stay out of the list, but asking twice for one gives the same object.
  expect(list.get('still')).toBe(list.get('still'))
  undo()
  expect(idsOf(list.getSnapshot())).toEqual(['a'])
})
