import { existsSync } from 'node:fs'
import { GRANTED_CANVAS_CHANNELS } from '#shared/bridge/canvas-storage.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import { isNetworkPath } from '#main/platform/files/paths.ts'
import { type PageEvent, pushEvent } from '#main/platform/requests/trusted-ipc.ts'
import type { CanvasStorageNeeds } from '../storage-needs.ts'
import type { SafePathGuard } from './safe-path-guard.ts'

export interface ProjectScopeNeeds {
  readonly guard: Pick<SafePathGuard, 'assertVerifiedProjectRoot' | 'assertSafeFolder'>
  readonly storage: Pick<CanvasStorageNeeds, 'storageKindForRoot'>
}

const FOLDER_AWAY = '项目文件夹不在原处，可能已移动或改名，请稍后重试。'

const namedFolder = (sent: unknown) => asText(typeof sent === 'string' ? sent : asRecord(sent).folderPath)

/** For requests that only a project's folder can answer. `notProject` is said of every other one. */
export function createProjectScope({ guard, storage }: ProjectScopeNeeds, notProject: string) {
  return Object.freeze({
    /** Empty for whatever is no project. */
    folderOf(sent: unknown): string {
      try {
        const folder = guard.assertSafeFolder(guard.assertVerifiedProjectRoot(namedFolder(sent)), 'folderPath')
        return storage.storageKindForRoot(folder, { verifiedProjectRoot: true }) === 'project' ? folder : ''
      } catch {
        return ''
      }
    },
    /** A folder that was renamed is still the project's: the page looks for its canvas then, and goes on there. */
    refusal({ sender }: Pick<PageEvent, 'sender'>, sent: unknown) {
      const path = namedFolder(sent)
      const isAway = path !== '' && !isNetworkPath(path) && !existsSync(path)
      if (isAway) pushEvent(sender, GRANTED_CANVAS_CHANNELS.onCanvasGrantLost, undefined)
      return { ok: false, error: isAway ? FOLDER_AWAY : notProject, status: 'not-project-scope' } as const
    },
  })
}
