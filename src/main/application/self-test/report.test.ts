/*
 * Checks the printed text, the exit status and the written file of a self-test report. Printing is
 * observed through a replaced `process.stdout.write`, writing through a temporary folder that
 * stands for the user data.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { printSelfTestReport, writeSelfTestReport } from './report.ts'

// The first report names its own mode, which wins over the `model` passed by the test, and its
// skipped case is printed as FAIL. The others lack mode, summary and cases, so they show the
// fallbacks. The count `'none'` gives 1 because a count has to be a number to pass.
it.each<[string, object | null, 0 | 1, string[]]>([
  [
    'with failed cases',
    {
      mode: 'local',
      summary: '一项失败。',
      failed: 1,
      cases: [
        { status: 'passed', title: '甲', detail: '好' },
        { status: 'skipped', title: '乙', detail: '略' },
      ],
    },
    1,
    ['[assistant-self-test:local] 一项失败。', '- PASS 甲: 好', '- FAIL 乙: 略'],
  ],
  ['that has passed', { failed: 0 }, 0, ['[assistant-self-test:model] 自测结束。']],
  ['whose count is no number', { failed: 'none' }, 1, ['[assistant-self-test:model] 自测结束。']],
  ['that is missing', null, 1, ['[assistant-self-test:model] 自测结束。']],
])('prints a report %s and answers the status', (_case, report, status, lines) => {
  const write = vi.spyOn(process.stdout, 'write').mockReturnValue(true)
  const answered = printSelfTestReport({ mode: 'model' }, report, '/report.json')
  const [text] = write.mock.calls[0]!
  // Restored before the expectation, so that a failure can itself be printed.
  write.mockRestore()
  // The line with the path stands between the heading and the cases, so the expected lines are
  // split there.
  const [first, ...rest] = lines
  expect([answered, text]).toEqual([
    status,
    `${[first, '[assistant-self-test] report=/report.json', ...rest].join('\n')}\n`,
  ])
})

it('writes the report where it was asked for, else among the user data', () => {
  const folder = temporaryFolder()
  const application = { folder: () => folder }
  // The folder `reports` does not exist yet, so the second round also shows that missing folders
  // are made.
  for (const outputPath of ['', join(folder, 'reports', 'one.json')]) {
    const path = writeSelfTestReport(application, { outputPath }, { failed: 0 })
    expect(path).toBe(outputPath || join(folder, 'assistant-self-test-last.json'))
    expect(readFileSync(path, 'utf8')).toBe('{\n  "failed": 0\n}\n')
  }
})
