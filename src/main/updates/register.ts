import { join } from 'node:path'
import type { DesktopHost } from '#desktop/host.ts'
import type { Cloud } from '#main/account/cloud/register.ts'
import { readDeployment } from '#main/account/cloud/deployment.ts'
import type { SettingsStore } from '#main/account/settings/store-interface.ts'
import { type Installation, resolveBundledAssetPath } from '#main/platform/installation.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { SaveResult } from './coordinator/install-run.ts'
import { refuseUpdateRequests, registerAppUpdateIpc, type UpdateRequestNeeds } from './coordinator/requests.ts'
import { createAppUpdateJournal } from './files/journal.ts'
import { createAppUpdateHandoff } from './handoff/handoff.ts'
import type { UpdateAckOptions } from './types.ts'
import { writeUpdateWindowFiles } from './window/window-files.ts'

export interface UpdateNeeds<Saved extends SaveResult> extends Pick<
  UpdateRequestNeeds<Saved>,
  'closeSave' | 'getMainWindow' | 'getPackageChannelInfo'
> {
  readonly registrar: Registrar
  readonly host: Pick<DesktopHost, 'application' | 'windows'>
  readonly installation: Installation
  readonly settings: Pick<SettingsStore, 'readSettingsFromDisk'>
  readonly cloud: Pick<Cloud, 'getCloudAppVersion'>
  readonly launch: { readonly isNormal: boolean; readonly updateAck: UpdateAckOptions | null }
}

export function registerUpdates<Saved extends SaveResult>(needs: UpdateNeeds<Saved>): void {
  const { registrar, host, installation, launch } = needs
  // A measurement runs beside the application, and would mark its update as interrupted.
  if (!launch.isNormal) return refuseUpdateRequests(registrar)
  const { application, windows } = host
  const { defaultCloudBaseUrl, updateDownloadHosts } = readDeployment()
  const handoff = createAppUpdateHandoff({
    installation,
    documentsFolder: () => application.folder('documents'),
    updateDownloadHosts,
    writeUpdateWindowFiles: (files) =>
      writeUpdateWindowFiles({ ...files, brandPicturePath: resolveBundledAssetPath(installation, 'icon.png') }),
  })
  const coordinator = registerAppUpdateIpc(registrar, {
    ...needs,
    ...handoff,
    readSettingsFromDisk: needs.settings.readSettingsFromDisk,
    getCloudAppVersion: needs.cloud.getCloudAppVersion,
    windows,
    exit: application.exit,
    journal: createAppUpdateJournal({ rootPath: join(application.folder('userData'), 'updates', 'transactions') }),
    executablePath: process.execPath,
    launchAttemptId: launch.updateAck?.attemptId ?? '',
    defaultCloudBaseUrl,
    updateDownloadHosts,
  })
  application.onShutdown(coordinator.dispose)
}
