/*
 * Connects the page's file requests to the functions that open, save and export. One path opener
 * is built at registration and shared by both open channels, while the artifact saves build their
 * dialogs and preflight anew for each request, because both depend on the event that sent it.
 * Payloads arrive untyped and are passed on as unknown or through asRecord.
 */
import type { DesktopHost, HostWindow } from '#desktop/host.ts'
import { USER_FILES_CHANNELS } from '#shared/bridge/user-files.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import { createPreflight, type ArtifactSourceNeeds } from './artifact-source.ts'
import { exportCoCreationResource } from './co-creation-export.ts'
import { createPathOpener } from './open-paths.ts'
import { saveArtifactAs, saveArtifactsAs, saveTextFileAs, type SaveDialogs } from './save-as.ts'

export interface UserFilesNeeds extends ArtifactSourceNeeds {
  readonly registrar: Registrar
  readonly host: Pick<DesktopHost, 'application' | 'dialogs' | 'system'>
  readonly resourcesFolder: string
  readonly activeWindowForEvent: (event: PageEvent) => HostWindow | null
}

export function registerUserFiles(needs: UserFilesNeeds): void {
  const { registrar, host, resourcesFolder } = needs
  const opener = createPathOpener(host.system, needs.assertSafePath)

  // Ties the dialogs to the window that the request came from. The parent stands after the spread,
  // so it wins over one in the options; it is null when the event has no active window.
  function dialogsFor(event: PageEvent): SaveDialogs {
    const parent = needs.activeWindowForEvent(event)
    return {
      saveFile: (options) => host.dialogs.saveFile({ ...options, parent }),
      openFolder: (options) => host.dialogs.openFolder({ ...options, parent }),
    }
  }

  registrar.handle(USER_FILES_CHANNELS.openPath, (_event, path) => opener.openPath(path))
  registrar.handle(USER_FILES_CHANNELS.showInFolder, (_event, path) => opener.showInFolder(path))
  registrar.handle(USER_FILES_CHANNELS.saveArtifactAs, (event, request) =>
    saveArtifactAs(dialogsFor(event), createPreflight(needs, event, asRecord(request)), asRecord(request)),
  )
  registrar.handle(USER_FILES_CHANNELS.saveArtifactsAs, (event, request) =>
    saveArtifactsAs(dialogsFor(event), createPreflight(needs, event, asRecord(request)), asRecord(request)),
  )
  registrar.handle(USER_FILES_CHANNELS.saveTextFileAs, (event, request) =>
    saveTextFileAs(dialogsFor(event), asRecord(request)),
  )
  // Of the request nothing but resourceId is used. The folders come from the application, and the
  // documents folder is looked up on each export instead of at registration.
  registrar.handle(USER_FILES_CHANNELS.exportCoCreation, (_event, request) =>
    exportCoCreationResource(
      { resourcesFolder, documentsFolder: host.application.folder('documents'), recycle: host.system.recycle },
      asRecord(request)['resourceId'],
    ),
  )
}
