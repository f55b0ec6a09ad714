/*
 * Checks how redirects to an installer are followed, how the length and range headers are read,
 * and how failures are worded for the user. The redirects are played by follow, which records each
 * address asked for and counts the answers destroyed. Comparing the two numbers shows whether an
 * answer was left open.
 */
import { describe, expect, it, test } from 'vitest'
import { codedError } from '#shared/kit/errors.ts'
import {
  fetchInstallerResponse,
  friendlyDownloadError,
  type InstallerResponse,
  parseContentLength,
  parseContentRange,
} from './answers.ts'

describe('a request for an installer', () => {
  /** Answers with the given status and place in turn; the last answer repeats. */
  function follow(answers: readonly (readonly [status: number, location?: string])[]) {
    const addresses: string[] = []
    let closed = 0
    const client = async (address: string): Promise<InstallerResponse> => {
      // push returns the new count, which picks the answer: with one answer the third call gives
      // min(3, 1) - 1 = 0, so it repeats.
      const [statusCode, location] = answers[Math.min(addresses.push(address), answers.length) - 1]!
      return { statusCode, headers: { location }, destroy: () => (closed += 1), async *[Symbol.asyncIterator]() {} }
    }
    const outcome = fetchInstallerResponse(client, 'https://files.test/a/setup.exe', {
      allowedHosts: ['files.test', 'more.test'],
      headers: {},
    })
    // A function, because the count is still growing when follow returns.
    return { outcome, addresses, closed: () => closed }
  }

  it('follows eight redirects, each checked before it is contacted', async () => {
    // The first step leads from /a/ to /b/setup.exe and the next six resolve to that same address.
    // The eighth names only a host and keeps https.
    const far = follow([
      ...Array.from({ length: 7 }, () => [302, '../b/setup.exe'] as const),
      [307, '//more.test/c'],
      [200],
    ])
    expect(await far.outcome).toMatchObject({ finalUrl: 'https://more.test/c', response: { statusCode: 200 } })
    expect(far.addresses.slice(0, 2)).toEqual(['https://files.test/a/setup.exe', 'https://files.test/b/setup.exe'])
    // Eight redirects make nine requests. The last answer stays open for its reader.
    expect([far.addresses.length, far.closed()]).toEqual([9, 8])
    const endless = follow([[301, '/again']])
    await expect(endless.outcome).rejects.toThrow('更新包重定向次数超过 8 次，已停止下载。')
    // The ninth redirect is received but not followed, and here every answer is closed.
    expect([endless.addresses.length, endless.closed()]).toEqual([9, 9])
  })

  it.each([
    ['https://elsewhere.test/a', '更新包重定向地址不属于官方发布主机。'],
    ['http://files.test/a', '更新包重定向地址必须使用 HTTPS。'],
    [' ', '更新包重定向响应缺少地址，已停止下载。'],
  ])('is not led to "%s"', async (location, message) => {
    const { outcome, addresses, closed } = follow([[303, location]])
    await expect(outcome).rejects.toMatchObject({ code: 'UPDATE_URL_UNTRUSTED', message, retryable: false })
    // One request means that the refused address was never contacted.
    expect([addresses.length, closed()]).toEqual([1, 1])
  })

  // These carry a location too, but none is a status that is followed.
  it.each([300, 304, 404])('takes status %i as the answer', async (status) => {
    expect(await follow([[status, '/b']]).outcome).toMatchObject({ response: { statusCode: status } })
  })
})

test('a range names its first and last byte and the whole length', () => {
  const range = (text: string) => parseContentRange({ 'content-range': text })
  expect(range(' bytes 0-99/100 ')).toEqual({ start: 0, end: 99, total: 100 })
  for (const text of ['', 'bytes 0-99/*', 'bytes=0-99/100']) expect(() => range(text)).toThrow('无效的续传区间')
  // Well formed but impossible: the first ends before it starts, and in 100 bytes the last one has
  // number 99.
  for (const text of ['bytes 9-8/100', 'bytes 0-100/100']) expect(() => range(text)).toThrow('续传区间不完整')
})

test('a length is a number of bytes within the limit, or not given', () => {
  const length = (text?: string) => parseContentLength({ 'content-length': text })
  expect([length(), length(' '), length(' 7 ')]).toEqual([undefined, undefined, 7])
  // Text that is no number may be a passing fault of the server, so it is retryable; lengths out
  // of bounds are not.
  expect(() => length('many')).toThrow(expect.objectContaining({ retryable: true }) as Error)
  // The second value is 512 × 1024 × 1024 + 1.
  for (const text of ['0', '536870913']) {
    expect(() => length(text)).toThrow(expect.objectContaining({ retryable: false }) as Error)
  }
})

// The capital in 'Fetch failed' shows that case does not matter, and the empty message that a text
// of our own steps in.
test.each<[unknown, object]>([
  [codedError('ENOSPC'), { code: 'UPDATE_DISK_SPACE_INSUFFICIENT', retryable: true, preservePartial: false }],
  [new TypeError('Fetch failed'), { code: 'UPDATE_DOWNLOAD_NETWORK', retryable: true, preservePartial: true }],
  [new TypeError('terminated'), { code: 'UPDATE_DOWNLOAD_NETWORK', retryable: true, preservePartial: true }],
  [
    Object.assign(new Error('原因'), { code: 'UPDATE_INSTALLER_INVALID', retryable: false }),
    { code: 'UPDATE_INSTALLER_INVALID', message: '原因', retryable: false },
  ],
  [new Error(''), { code: 'UPDATE_DOWNLOAD_FAILED', message: '更新包下载失败，请稍后重试。', retryable: true }],
])('%s is told to the user in words of the download', (failure, expected) => {
  expect(friendlyDownloadError(failure)).toMatchObject({ ...expected, cause: failure })
})
