/*
 * Checks that a restart is refused, with nothing copied, stored or renamed, when the recorded move
 * started from another root than the bound one.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import type { Page } from '../requests/progress.ts'
import { createPersonalStorageRestartOwner } from './restart-owner.ts'

it('leaves a waiting copy alone when its move began in another place than the one in use', async () => {
  const folder = temporaryFolder()
  const [boundRoot, targetRoot] = ['bound', 'target'].map((name) => join(folder, name)) as [string, string]
  mkdirSync(targetRoot)
  const copyLatest = vi.fn()
  const persistSource = vi.fn()
  const owner = createPersonalStorageRestartOwner({
    markerPath: join(folder, 'restart.json'),
    describeProof: async () => ({ sourceRoot: join(folder, 'earlier'), targetRoot }),
    retireProof: vi.fn(),
    // Keeps the record pending. An adopted one would be removed, and the roots would not be
    // compared.
    isAdopted: () => false,
    readBoundRoot: () => boundRoot,
    persistSource,
    copyLatest,
    notify: vi.fn(),
  })
  owner.remember(randomUUID())
  // `remember` stores the bound root itself, so only later calls may count.
  persistSource.mockClear()
  await expect(owner.prepareRestart({} as Page)).rejects.toThrow('当前画布位置与迁移记录不一致。')
  // A target that had been set aside would show here under another name.
  expect([copyLatest.mock.calls, persistSource.mock.calls, readdirSync(folder)]).toEqual([
    [],
    [],
    ['restart.json', 'target'],
  ])
})
