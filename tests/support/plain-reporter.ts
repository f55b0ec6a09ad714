import type { Reporter, TestModule } from 'vitest/node'

/** Ends a run with the one line that any CI can read. A file that could not even load counts as one failure. */
export default class PlainReporter implements Reporter {
  onTestRunEnd(modules: readonly TestModule[], unhandledErrors: readonly unknown[]): void {
    const states = modules.flatMap((module) => [...module.children.allTests()].map((test) => test.result().state))
    const passed = states.filter((state) => state === 'passed').length
    const failed = states.filter((state) => state === 'failed').length
    const broken = modules.filter((module) => module.errors().length > 0).length + unhandledErrors.length
    console.log(`${passed} passed, ${failed + broken} failed, ${states.length - passed - failed} skipped`)
  }
}
