import { existsSync } from 'node:fs'
import { GRANTED_CANVAS_CHANNELS } from '#shared/bridge/canvas-storage.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import { type GateOptions, runLockedProjectFileOperation } from '#main/platform/files/file-gate.ts'
import { isNetworkPath } from '#main/platform/files/paths.ts'
import { type PageEvent, pushEvent } from '#main/platform/requests/trusted-ipc.ts'
import type { SafePathGuard } from '../roots/safe-path-guard.ts'
import { sentenceOf } from '../sentences.ts'
import type { CanvasStorageNeeds } from '../storage-needs.ts'

export interface ProjectScopeNeeds {
  readonly guard: Pick<SafePathGuard, 'assertVerifiedProjectRoot' | 'assertSafeFolder'>
  readonly storage: Pick<CanvasStorageNeeds, 'storageKindForRoot'>
}

export interface ScopedOperation<Answer> extends GateOptions {
  /** Answers its own failures. */
  readonly run: (root: string) => Answer | Promise<Answer>
  readonly whenBusy: () => Answer
  readonly whenOutOfScope: (sentence: string) => Answer
}

/** Runs inside the gate of a folder that is a verified, approved project both before and after the wait. */
export async function runInProjectScope<Answer>(
  { guard, storage }: ProjectScopeNeeds,
  folderPath: unknown,
  { run, whenBusy, whenOutOfScope, ...gate }: ScopedOperation<Answer>,
): Promise<Answer> {
  const verifiedRoot = () => guard.assertSafeFolder(guard.assertVerifiedProjectRoot(folderPath), 'folderPath')
  function runInside(): Answer | Promise<Answer> {
    const root = verifiedRoot()
    if (storage.storageKindForRoot(root, { verifiedProjectRoot: true }) !== 'project') {
      throw new Error('此位置不属于已登记项目。')
    }
    return run(root)
  }
  try {
    return await runLockedProjectFileOperation(verifiedRoot(), runInside, whenBusy, gate)
  } catch (error) {
    return whenOutOfScope(sentenceOf(error, '项目身份无法确认。'))
  }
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
