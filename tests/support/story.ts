import { afterAll, beforeAll, beforeEach, expect } from 'vitest'
import { type Application, type ApplicationOptions, startApplication } from './application.ts'

/**
 * One application for all tests of a `describe`: the steps of one story, each of which goes on where the one before it
 * has ended. After a failed step the others are skipped.
 */
export function shareApplication(options?: ApplicationOptions): () => Application {
  const releases: (() => Promise<void> | void)[] = []
  let app: Application | undefined
  let hasFailed = false

  beforeAll(async () => {
    app = await startApplication(options, (release) => releases.unshift(release))
  })
  beforeEach(({ skip, onTestFinished }) => {
    skip(hasFailed, 'An earlier step has failed.')
    onTestFinished(async (step) => {
      hasFailed = step.task.result?.state === 'fail'
      await app?.photographFailure(step)
    })
  })
  afterAll(async () => {
    const failures: unknown[] = []
    for (const release of releases)
      await Promise.resolve()
        .then(release)
        .catch((error) => failures.push(error))
    expect(failures).toEqual([])
  })
  return () => app!
}
