/*
 * Pins both cases of continuing a scene: the same file time returns the saved revisions, another
 * time raises each by one, and an unknown canvas gives undefined.
 */
import { expect, it } from 'vitest'
import { createSceneProgress } from './scene-progress.ts'

it('a scene goes on where it was saved, and never stands at one revision for two contents', () => {
  const { continuedFrom, note } = createSceneProgress()
  const revisions = { contentRevision: 2, geometryRevision: 0, sceneRevision: 5 }
  note('a', { updatedAt: 7, revisions })
  expect(continuedFrom('a', 7)).toEqual(revisions)
  expect(continuedFrom('a', 8)).toEqual({ contentRevision: 3, geometryRevision: 1, sceneRevision: 6 })
  expect(continuedFrom('b', 7)).toBeUndefined()
})
