/*
 * Checks the three ways a storage step can go: run directly when no owner is set, taken through
 * the owner's `step`, or refused for another folder, another run or an owner that has ended.
 */
import { expect, it } from 'vitest'
import { defer } from '#shared/kit/waiting.ts'
import { RUN } from '../../records/runs/testing.ts'
import { withCurrentProviderStorageStepV1, withProviderStorageStepsV1 } from './storage-step.ts'

const NO_LONGER = expect.objectContaining({
  code: 'ASSISTANT_PROVIDER_STORAGE_STEP_SCOPE_INVALID',
  message: 'Provider storage step no longer belongs to its admitted owner',
})

it('takes each step of its own run through its owner, until that has ended', async () => {
  let steps = 0
  const step = <Result>(operation: () => Promise<Result>) => {
    steps += 1
    return operation()
  }
  const take = (rootPath = '/folder', scope = RUN) =>
    withCurrentProviderStorageStepV1(rootPath, scope, async () => steps)
  expect(await take()).toBe(0)
  // Holds back one call until the owner has ended, though it still runs in the owner's async
  // context.
  const late = defer()
  const left = await withProviderStorageStepsV1({ rootPath: '/folder', scope: RUN, step }, async () => {
    expect([await take(), await take()]).toEqual([1, 2])
    await expect(take('/other')).rejects.toEqual(NO_LONGER)
    await expect(take('/folder', { ...RUN, runId: 'run-2' })).rejects.toEqual(NO_LONGER)
    // The promise is wrapped in an object because a bare one would be awaited as part of the
    // operation, which would then wait for `late` forever.
    return { afterwards: late.promise.then(() => take()) }
  })
  late.resolve()
  await expect(left.afterwards).rejects.toEqual(NO_LONGER)
  const relative = withProviderStorageStepsV1({ rootPath: 'folder', scope: RUN, step }, async () => 1)
  await expect(relative).rejects.toEqual(NO_LONGER)
})
