/*
 * Stores the report of a self-test as JSON and prints it in readable lines, answering the exit
 * status. The report comes from the page in no guaranteed shape, so each field is checked or given
 * a fallback where it is used. Writing comes first, because printing names the path that it
 * answers.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { HostApplication } from '#desktop/host.ts'
import { asRecord, asText, type UnknownRecord } from '#shared/kit/values.ts'
import type { SelfTestOptions } from '../shell/launch/launch-options.ts'

/** Whatever the page has sent, or nothing at all. */
type GivenReport = object | null | undefined

export function writeSelfTestReport(
  application: Pick<HostApplication, 'folder'>,
  { outputPath }: Pick<SelfTestOptions, 'outputPath'>,
  report: GivenReport,
): string {
  // An empty `outputPath` counts as none, hence `||` and not `??`.
  const path = outputPath || join(application.folder('userData'), 'assistant-self-test-last.json')
  mkdirSync(dirname(path), { recursive: true })
  // An undefined report is written as `null`; stringified directly it would leave the word
  // `undefined`, which is not JSON.
  writeFileSync(path, `${JSON.stringify(report ?? null, null, 2)}\n`)
  return path
}

/**
 * No report gives 1, and a report without a count gives 0. `{ failed: 0 }` gives 0, while `{
 * failed: 2 }`, `{ failed: 'none' }` and NaN give 1.
 */
function statusOf(report: GivenReport): 0 | 1 {
  if (!report) return 1
  const { failed } = report as UnknownRecord
  if (failed === undefined) return 0
  return typeof failed === 'number' && failed <= 0 ? 0 : 1
}

/** Answers the status with which the process is to end. A test that tells nothing has not passed. */
export function printSelfTestReport(
  options: Partial<Pick<SelfTestOptions, 'mode'>>,
  report: GivenReport,
  reportPath: string,
): 0 | 1 {
  const { mode, summary, cases } = asRecord(report)
  const lines = [
    `[assistant-self-test:${asText(mode) || options.mode || 'unknown'}] ${asText(summary) || '自测结束。'}`,
    `[assistant-self-test] report=${reportPath}`,
  ]
  for (const each of Array.isArray(cases) ? cases : []) {
    const { status, title, detail } = asRecord(each)
    // A skipped case also reads FAIL here. These labels do not touch the status, which rests on
    // `failed` alone.
    lines.push(`- ${status === 'passed' ? 'PASS' : 'FAIL'} ${asText(title)}: ${asText(detail)}`)
  }
  process.stdout.write(`${lines.join('\n')}\n`)
  return statusOf(report)
}
