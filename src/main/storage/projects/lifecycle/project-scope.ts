import { type GateOptions, runLockedProjectFileOperation } from '#main/platform/files/file-gate.ts'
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
