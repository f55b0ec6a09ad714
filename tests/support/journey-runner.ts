import { type RunnerTestCase, TestRunner } from 'vitest'
import { watchProgress } from './progress.ts'

const STALL_LIMIT_MS = 300_000

/** On a busy machine a test may take long. It fails when it gets no further, or when one of its steps says so. */
export default class JourneyRunner extends TestRunner {
  async runTask(test: RunnerTestCase): Promise<void> {
    const progress = watchProgress(STALL_LIMIT_MS)
    try {
      await Promise.race([TestRunner.getTestFn(test)(), progress.stalled])
    } finally {
      progress.stop()
    }
  }
}
