import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { DesktopHost } from '#desktop/host.ts'
import type { SettingsStore } from '#main/account/settings/store-interface.ts'
import { createDesktopSettingsStore } from '#main/account/settings/settings-store.ts'
import type { SelfTestOptions } from '../shell/launch/launch-options.ts'
import { endWithFailure } from './failed-report.ts'

// A self-test works in folders of its own, which go with it, and never in the user's canvases and conversations.

export interface SelfTestPlaces {
  /** With dialogs that answer by themselves: nobody sits before the test. */
  readonly host: DesktopHost
  readonly settings: SettingsStore
  /** Where the report goes. */
  readonly userFolder: string
}

/** A renewed session goes to the user's settings too: a refresh token works once, and the user would be signed out. */
function keepingSession(own: SettingsStore, users: SettingsStore): SettingsStore {
  return Object.freeze<SettingsStore>({
    ...own,
    writeSettingsToDisk(value, options) {
      const before = own.readSettingsFromDisk().cloud
      const written = own.writeSettingsToDisk(value, options)
      const { cloud } = written
      const isRenewed = cloud.accessToken !== before.accessToken || cloud.refreshToken !== before.refreshToken
      if (isRenewed) users.writeSettingsToDisk({ ...users.readSettingsFromDisk(), cloud })
      return written
    },
  })
}

/** Before the engine starts. Ends the process when the test needs the account of an application that is running. */
export async function prepareSelfTest(host: DesktopHost, options: SelfTestOptions): Promise<SelfTestPlaces> {
  const { application, secrets } = host
  const userFolder = application.folder('userData')
  const usesAccount = options.mode === 'model'
  if (usesAccount && !(await application.claimSingleInstance())) {
    return endWithFailure(application, options, userFolder, {
      title: '应用没有在运行',
      detail: '请先退出正在运行的 Tessary Hub，再重新自测。',
    })
  }

  const scratch = realpathSync.native(mkdtempSync(join(application.folder('temp'), 'tessary-self-test-')))
  // Last of all: the browser and the stores still write while the application ends.
  process.once('exit', () => rmSync(scratch, { recursive: true, force: true, maxRetries: 3 }))
  const folder = (name: string) => {
    mkdirSync(join(scratch, name))
    return join(scratch, name)
  }
  const userData = folder('user-data')
  application.setFolder('userData', userData)
  application.setFolder('browsingData', folder('browsing-data'))
  const projectFolder = folder('自测项目')
  const own = createDesktopSettingsStore({ userDataPath: userData, secrets })
  const dialogs: DesktopHost['dialogs'] = {
    openFiles: async () => [],
    openFolder: async () => projectFolder,
    saveFile: async () => null,
    showMessage: async ({ cancelButton }) => cancelButton ?? 0,
  }
  const places = { host: Object.freeze({ ...host, dialogs }), userFolder }
  if (!usesAccount) return { ...places, settings: own }

  const users = createDesktopSettingsStore({ userDataPath: userFolder, secrets })
  const { cloud, model } = users.readSettingsFromDisk()
  own.writeSettingsToDisk({ ...own.readSettingsFromDisk(), cloud, model })
  return { ...places, settings: keepingSession(own, users) }
}
