/*
 * Runs each entry of `OPERATIONS` on a canvas that holds a saved draft and a picture, and expects
 * no path outside the bin to be left unflushed. An operation's optional `before` step stays
 * outside the measured call, so only what happens during `run` counts.
 */
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { leftUnflushed, temporaryFolder } from '#main/platform/files/testing.ts'
import { putFile } from '../projects/testing.ts'
import { OPERATIONS } from './crash-operations.ts'
import { createTestStorage, draftWith } from './testing.ts'

it.each(Object.entries(OPERATIONS))('%s leaves nothing that a loss of power could take', async (_name, operation) => {
  const storage = createTestStorage(temporaryFolder())
  const canvas = storage.create()
  const filePath = join(canvas.rootPath, '.tessary/artifacts/images/a.png')
  putFile(filePath, 'picture')
  await storage.saveAsPage(canvas, { ...draftWith('old'), picture: { filePath } })
  operation.before?.(storage, canvas)
  const unflushed = await leftUnflushed(() => operation.run(storage, canvas))
  // The system's recycle bin takes care of what it took.
  expect(unflushed.filter((path) => !path.startsWith(storage.bin))).toEqual([])
})
