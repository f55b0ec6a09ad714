/*
 * Exercises the feedback export from raw report to written archive, in a temporary folder with a
 * fixed clock and stand-alone host functions. The cases cover a successful export whose reveal
 * fails, the size limit of an attachment, an unknown build, and reports that must be refused.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { cleanFeedbackReport } from '#shared/diagnostics/feedback.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import {
  exportLocalFeedback,
  type FeedbackOptions,
  MAX_DIAGNOSTIC_BYTES,
  writeLocalFeedback,
} from './local-feedback.ts'

/**
 * The blanks around the description are deliberate: the first test expects them trimmed in the
 * archive.
 */
const report = {
  schemaVersion: 1,
  category: 'canvas',
  occurredAt: '2026-02-03T04:05:06.000Z',
  description: ' 第一行\n第二行\t',
  steps: ' ',
}

function setUp(change: Partial<FeedbackOptions> = {}) {
  const folder = temporaryFolder()
  const options: FeedbackOptions = {
    application: {
      folder: () => folder,
      isHardwareAccelerated: () => true,
      versions: () => ({ runtime: '20.19.0', webEngine: '', scriptEngine: '12.4' }),
    },
    appVersion: '1.2.3',
    system: { showInFolder: async () => {} },
    readBuildMetadata: () => ({ buildCommit: 'a'.repeat(40), buildDirty: false }),
    // Half an hour before midnight UTC, at the turn of the year, so a file name built from a local
    // date east of UTC would show the wrong day.
    now: () => Date.parse('2026-12-31T23:30:00.000Z'),
    ...change,
  }
  return { folder, options }
}

it('writes the feedback for the user to hand on, and nothing else', async () => {
  // Showing the folder fails here, yet the export must still succeed and merely report
  // `revealFailed`.
  const { folder, options } = setUp({ system: { showInFolder: () => Promise.reject(new Error()) } })
  const answer = await exportLocalFeedback(options, report)
  expect(answer).toMatchObject({ ok: true, diagnosticsIncluded: false, evidenceTruncated: false, revealFailed: true })
  expect(answer).not.toHaveProperty('archivePath')
  expect(answer.archiveName).toMatch(/^Tessary Hub-问题反馈-2026-12-31-[0-9a-f]{12}\.zip$/)
  // Searching the archive as plain text works only as long as its entries are stored uncompressed.
  const archive = readFileSync(join(folder, 'feedback/exports', answer.archiveName), 'utf8')
  const written = ['"description": "第一行\\n第二行"', '本次未附带画布诊断记录。', '"uploaded": false']
  // Comparing the missing parts with an empty list makes a failure name the texts that were not
  // found.
  expect(written.filter((part) => !archive.includes(part))).toEqual([])
  // A version that the system does not tell is left out.
  expect(archive).not.toContain('"webEngine"')
})

it('attaches diagnostics up to their limit', () => {
  const { options } = setUp()
  // Calls the writer directly, because `exportLocalFeedback` takes no attachment.
  const attach = (length: number) =>
    writeLocalFeedback(options, report, { zipBytes: new Uint8Array(length), evidenceTruncated: true })
  expect(attach(MAX_DIAGNOSTIC_BYTES)).toMatchObject({ diagnosticsIncluded: true, evidenceTruncated: true })
  expect(() => attach(MAX_DIAGNOSTIC_BYTES + 1)).toThrow('SAFE_DIAGNOSTICS_FEEDBACK_ATTACHMENT_INVALID')
})

it('needs to know which build it is', async () => {
  const { options } = setUp({ readBuildMetadata: () => null })
  await expect(exportLocalFeedback(options, report)).rejects.toThrow('SAFE_DIAGNOSTICS_BUILD_METADATA_UNAVAILABLE')
})

// Some cases need a second look: `toString` exists on every plain object, so a careless lookup
// would accept it; 30 February has the right form but is no date; and the padded description is
// one character plus 2000 spaces, so its length must be judged before trimming.
it.each([
  { category: 'toString' },
  { occurredAt: '2026-02-30T00:00:00.000Z' },
  { occurredAt: '1999-01-01T00:00:00.000Z' },
  { description: '  ' },
  { description: '字'.padEnd(2001) },
  { description: 'a\u000c' },
  { steps: '\ud800' },
  { extra: 1 },
])('refuses a report with %j', (change) => {
  expect(() => cleanFeedbackReport({ ...report, ...change })).toThrow('SAFE_DIAGNOSTICS_FEEDBACK_INVALID')
})
