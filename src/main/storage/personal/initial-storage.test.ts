/*
 * Tests the question of where personal canvases are kept, with faked dialogs and settings but
 * folders on the real disk. The cases follow a root from first choice through a failed settings
 * write to a root that was moved away, and check that an existing folder is not taken over.
 */
import { existsSync, mkdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { createStoragePathAuthority } from './path-authority.ts'
import { resolveStartupStoragePaths } from './startup-paths.ts'
import { createInitialPersonalStorage } from './initial-storage.ts'
import { createManagedPersonalStorageSession } from './storage-session.ts'
import { createTestStorage } from './testing.ts'

const page = { isDestroyed: () => false }

/**
 * `button` is the index that the message dialog returns. In the first question 0 takes the default
 * place, 1 opens the folder picker and 2 cancels. The question about a missing root has its own
 * order, where 0 cancels and 1 accepts an empty folder.
 */
function firstUse(button: number) {
  const folder = temporaryFolder()
  const session = createManagedPersonalStorageSession({
    startup: resolveStartupStoragePaths({ documentsPath: folder, userDataPath: folder, storageSettings: null }),
    createLifecycle: (personalParentPath, personalRootMode) =>
      createTestStorage(folder, { personalParentPath, personalRootMode }).lifecycle,
  })
  const [persistStorage, showMessage] = [vi.fn(), vi.fn(async () => button)]
  const { chooseForCreation } = createInitialPersonalStorage({
    defaultBase: join(folder, 'default'),
    dialogs: { showMessage, openFolder: async () => join(folder, 'picked') },
    pathAuthority: createStoragePathAuthority(),
    session,
    persistStorage,
    getWindowForSender: () => null,
  })
  // The folder names are written out here, so a change of the layout shows up as a failing test.
  const rootIn = (base: string) => join(folder, base, 'TessaryCorvelune', '我的画布')
  return { session, persistStorage, showMessage, rootIn, choose: async () => (await chooseForCreation(page)).status }
}

it('asks once, and whoever holds the lifecycle reaches the new root', async () => {
  const { session, choose, showMessage, persistStorage, rootIn } = firstUse(0)
  // Taken before the choice on purpose: the assertions below show that this same object then
  // points to the new root.
  const { lifecycle } = session
  // The first two calls overlap and share one dialog. The third comes after the root is confirmed
  // and needs none.
  expect([...(await Promise.all([choose(), choose()])), await choose()]).toEqual(Array(3).fill('configured'))
  expect(showMessage).toHaveBeenCalledOnce()
  const personalCanvasRoot = rootIn('default')
  expect(persistStorage).toHaveBeenCalledWith({ personalCanvasRoot, personalCanvasRootConfirmed: true })
  expect(lifecycle.personalParentPath).toBe(personalCanvasRoot)
  lifecycle.createCanvas()
  expect(lifecycle.listCanvases()[0]?.rootPath).toContain(personalCanvasRoot)
})

it('can take the same place again after the settings could not be written', async () => {
  const { session, choose, persistStorage, rootIn } = firstUse(0)
  persistStorage.mockImplementationOnce(() => {
    throw new Error('disk full')
  })
  expect(await choose()).toBe('location-required')
  // The folder must be gone again, since a root that exists is refused and the second choice takes
  // the same place.
  expect([session.getPaths().personalRootMode, existsSync(rootIn('default'))]).toEqual(['unconfirmed', false])
  expect(await choose()).toBe('configured')
})

it('makes no new folder unasked in the place of one that is away', async () => {
  const { session, choose, showMessage, rootIn } = firstUse(0)
  await choose()
  // The mock still returns 0, which now means cancel because another dialog is shown.
  renameSync(rootIn('default'), rootIn('default') + ' 移走')
  expect([await choose(), session.isRootMissing()]).toEqual(['cancelled', true])
  showMessage.mockResolvedValueOnce(1)
  expect(await choose()).toBe('configured')
  // The earlier 'configured' made no folder at this path, so the old root can simply move back.
  // The last call then asks nothing, which leaves three dialogs in all: the first choice, the
  // cancelled one and the accepted one.
  renameSync(rootIn('default') + ' 移走', rootIn('default'))
  expect([await choose(), session.isRootMissing()]).toEqual(['configured', false])
  expect(showMessage).toHaveBeenCalledTimes(3)
})

// Button 1 picks a place whose root exists and is refused; button 2 stops before any place is
// chosen.
it.each([
  [1, 'location-required'],
  [2, 'cancelled'],
])('adopts no folder that exists already (button %i)', async (button, status) => {
  const { choose, persistStorage, rootIn } = firstUse(button)
  mkdirSync(rootIn('picked'), { recursive: true })
  expect(await choose()).toBe(status)
  // The settings stay unwritten, and the folder survives because clean-up covers just the folders
  // that the attempt made itself.
  expect([persistStorage.mock.calls, existsSync(rootIn('picked'))]).toEqual([[], true])
})
