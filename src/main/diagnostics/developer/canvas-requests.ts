import { join } from 'node:path'
import type { HostSystem } from '#desktop/host.ts'
import { DIAGNOSTICS_CHANNELS as CHANNELS, type Done } from '#shared/bridge/diagnostics.ts'
import { asRecord } from '#shared/kit/values.ts'
import { ensureScopedDirectory } from '#main/platform/files/scoped-directories.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import { METADATA_FOLDER } from '#main/storage/projects/layout.ts'
import type { SafeDiagnosticsMainRuntime } from '../canvas-exports/main-runtime.ts'
import {
  CATEGORY_FOLDERS,
  type ClearAssistantDetails,
  clearDeveloperRunDiagnostics,
  DIAGNOSTICS_FOLDER,
} from './developer-store.ts'

export interface CanvasRequestNeeds extends Pick<SafeDiagnosticsMainRuntime, 'resolveCanvas' | 'runWithAuthorityLock'> {
  readonly system: Pick<HostSystem, 'openPath'>
  readonly isDeveloperSession: () => boolean
  readonly clearAssistantDetails: ClearAssistantDetails
}

const SAME = ['grantId', 'authorityEpoch', 'rootIdentity', 'rootPath', 'workflowId'] as const

/** The developer files of the canvas that the page shows, in a project or in personal storage. */
export function registerCurrentDeveloperDiagnostics(registrar: Registrar, needs: CanvasRequestNeeds): void {
  /** Answers the diagnostics folder, or nothing when the request is refused. */
  async function reach({ sender }: PageEvent, request: unknown, act: (rootPath: string) => void) {
    if (!needs.isDeveloperSession()) return undefined
    const resolve = () => needs.resolveCanvas(sender, asRecord(request))
    const initial = resolve()
    const outcome = await needs.runWithAuthorityLock(initial, () => {
      if (!needs.isDeveloperSession()) return undefined
      const current = resolve()
      if (!SAME.every((key) => current[key] === initial[key])) return undefined
      const { rootPath } = current
      const folder = join(rootPath, METADATA_FOLDER, DIAGNOSTICS_FOLDER)
      ensureScopedDirectory(rootPath, folder)
      act(rootPath)
      return folder
    })
    return outcome.acquired ? outcome.value : undefined
  }

  function clear(rootPath: string): void {
    const metaPath = join(rootPath, METADATA_FOLDER)
    for (const folder of [...CATEGORY_FOLDERS, 'assistant-details']) {
      ensureScopedDirectory(rootPath, join(metaPath, DIAGNOSTICS_FOLDER, folder))
    }
    clearDeveloperRunDiagnostics(metaPath, needs.clearAssistantDetails)
  }

  async function open(event: PageEvent, request: unknown): Promise<Done> {
    const folder = await reach(event, request, () => {})
    if (folder !== undefined) await needs.system.openPath(folder)
    return { ok: folder !== undefined }
  }

  const failed = (): Done => ({ ok: false })
  registrar.handle(CHANNELS.openCanvasDiagnostics, (event, request) => open(event, request).catch(failed))
  registrar.handle(CHANNELS.clearCanvasDiagnostics, (event, request) =>
    reach(event, request, clear).then((folder) => ({ ok: folder !== undefined }), failed),
  )
}
