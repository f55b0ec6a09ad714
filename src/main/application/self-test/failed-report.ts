import type { HostApplication } from '#desktop/host.ts'
import type { SelfTestCase, SelfTestReport } from '#shared/bridge/self-test.ts'
import type { SelfTestOptions } from '../shell/launch/launch-options.ts'
import { printSelfTestReport, writeSelfTestReport } from './report.ts'

/** For a test that came to no end of its own. */
export const failedReport = (
  { mode }: SelfTestOptions,
  found: Pick<SelfTestCase, 'title' | 'detail'>,
): SelfTestReport => ({
  mode,
  summary: '自测没有完成。',
  failed: 1,
  cases: [{ status: 'failed', ...found }],
})

/** Writes and prints the report, and answers the status for the end of the process. */
export function concludeSelfTest(options: SelfTestOptions, userFolder: string, report: object | null): 0 | 1 {
  const path = writeSelfTestReport({ folder: () => userFolder }, options, report)
  return printSelfTestReport(options, report, path)
}

export function endWithFailure(
  application: Pick<HostApplication, 'exit'>,
  options: SelfTestOptions,
  userFolder: string,
  found: Pick<SelfTestCase, 'title' | 'detail'>,
): Promise<never> {
  application.exit(concludeSelfTest(options, userFolder, failedReport(options, found)))
  return new Promise(() => {})
}
