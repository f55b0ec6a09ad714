/*
 * Pins down what policy.ts lets through to the user: failure texts with their sensitive parts
 * replaced, foreign errors brought to the coordinator's codes, and download figures kept within
 * bounds.
 */
import { expect, it } from 'vitest'
import { updateTransaction } from '../files/testing.ts'
import { normalizeCoordinatorError, sanitizeErrorMessage, sanitizeUpdateTransaction } from './policy.ts'

// The first row loses its "failed" as well, because a path runs to the end of the text unless an
// address or a token label follows it.
it.each([
  ['open C:\\Users\\a b\\setup.exe failed', 'open [受保护路径]'],
  ['\\\\server\\share x https://a.test/b?c=d failed', '[受保护路径] [更新服务] failed'],
  ['C:\\a b access token: abc, then', '[受保护路径] token=[已隐藏], then'],
  ['Refresh_Token = abc;\r\n\tACK-TOKEN=def', 'token=[已隐藏]; token=[已隐藏]'],
  [' \n', '更新没有完成，请稍后重试。'],
  ['a'.repeat(300), 'a'.repeat(240)],
])('a failure told as %j is shown as %j', (message, shown) => {
  expect(sanitizeErrorMessage(message)).toBe(shown)
})

it.each([
  [
    { code: 'EPERM', message: 'refused' },
    { code: 'UPDATE_FAILED', message: 'refused', retryable: false },
  ],
  [{ code: 'UPDATE_INTERRUPTED' }, { code: 'UPDATE_INTERRUPTED', retryable: true }],
  [{ code: 'UPDATE_DOWNLOAD_SIZE_MISMATCH', retryable: false }, { retryable: false }],
  ['stopped', { message: 'stopped', nextAction: '保持当前版本运行，稍后直接重试。' }],
])('%j becomes %j', (failure, expected) => expect(normalizeCoordinatorError(failure)).toMatchObject(expected))

it('tells a percentage only of a known size', () => {
  const download = { transferredBytes: -1, percent: 150, resumed: true, retryCount: 0 }
  const snapshotOf = (totalBytes?: number) =>
    sanitizeUpdateTransaction(updateTransaction({ download: { ...download, totalBytes } }))
  // With a total of 10, percent 150 is cut to 100 and -1 bytes are raised to 0; without a total
  // the key itself is missing.
  expect(snapshotOf(10)).toMatchObject({ percent: 100, totalBytes: 10, transferredBytes: 0, resumed: true })
  expect(Object.keys(snapshotOf())).not.toContain('percent')
})
