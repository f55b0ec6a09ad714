import { join } from 'node:path'
import { expect, it } from 'vitest'
import { UPDATE_CHANNELS } from '#shared/bridge/updates.ts'
import { startShell } from '#main/application/shell/testing/running-shell.ts'
import { createAppUpdateJournal } from './files/journal.ts'
import { updateTransaction } from './files/testing.ts'
import { registerUpdates } from './register.ts'

it.each([
  { isNormal: true, answer: { ok: true, phase: 'paused' }, left: 'paused' },
  { isNormal: false, answer: { ok: false, code: 'UPDATE_SENDER_INVALID' }, left: 'downloading' },
])("only the user's own application takes up an interrupted update: %j", async ({ isNormal, answer, left }) => {
  const { host, page, root, shell } = await startShell()
  const journal = createAppUpdateJournal({ rootPath: join(root, 'userData', 'updates', 'transactions') })
  await journal.write(updateTransaction({ phase: 'downloading' }))
  registerUpdates({
    ...shell,
    host,
    installation: {
      root,
      resourcesFolder: root,
      version: '1.2.2',
      isPackaged: true,
      updatePlatform: 'win32',
      devServerUrl: '',
    },
    settings: {
      readSettingsFromDisk: () => {
        throw new Error('Nothing is asked of the service.')
      },
    },
    cloud: { getCloudAppVersion: () => Promise.reject(new Error('Nothing is asked of the service.')) },
    getPackageChannelInfo: () => ({ appVersion: '', channel: 'unified' }),
    launch: { isNormal, updateAck: null },
  })
  expect(await page.request(UPDATE_CHANNELS.getUpdateState.name)).toMatchObject(answer)
  expect(await journal.read('attempt-1')).toMatchObject({ phase: left })
})
