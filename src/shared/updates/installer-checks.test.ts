/*
 * Feeds the rules for an offered installer both accepted and refused input, for its address,
 * digest, entity tag and size. Accepted input is compared with its normalised result. Refused
 * input must throw an error with the exact code, sentence and retry flag, which the shared matcher
 * `refusal` builds.
 */
import { describe, expect, it, test } from 'vitest'
import {
  assertExpectedSha256,
  assertHttpsDownloadUrl,
  assertStrongEtag,
  assertTrustedUpdateDownloadUrl,
  normalizeExpectedBytes,
} from './installer-checks.ts'

/**
 * Retrying is off by default, as in most refusals here; an invalid entity tag is the case that
 * passes true.
 */
const refusal = (code: string, message: string, retryable = false) =>
  expect.objectContaining({ name: 'AppUpdateDownloadError', code, message, retryable }) as Error

describe('the address of an installer', () => {
  // The one allowed host is written with blanks and capitals, so each case also proves that list
  // entries are trimmed and lowered before they are compared.
  const check = (address: unknown) => assertTrustedUpdateDownloadUrl(address, undefined, [' Files.Test '])

  it('is normalised, with its host in any case and on any port', () => {
    // 443 is the default port of https, so the URL parser drops it; 8443 below stays.
    expect(check(' HTTPS://FILES.test:443 ')).toBe('https://files.test/')
    expect(check('https://files.test:8443/a/setup.exe')).toBe('https://files.test:8443/a/setup.exe')
    expect(assertTrustedUpdateDownloadUrl('https://download.nimbrel.example/a', undefined, [])).toContain('nimbrel')
  })

  it.each([
    ['', '更新包地址为空。'],
    ['setup.exe', '更新包地址格式不正确。'],
    ['http://files.test/a', '更新包地址必须使用 HTTPS。'],
    ['https://more.files.test/a', '更新包地址不属于官方发布主机。'],
    ['https://download.nimbrel.example/a', '更新包地址不属于官方发布主机。'],
    ['https://user@files.test/a', '更新包地址包含不允许的凭据或参数。'],
    ['https://files.test/a?b=1', '更新包地址包含不允许的凭据或参数。'],
    ['https://files.test/a#b', '更新包地址包含不允许的凭据或参数。'],
  ])('is refused as "%s": %s', (address, message) => {
    expect(() => check(address)).toThrow(refusal('UPDATE_URL_UNTRUSTED', message))
  })

  it('is named in a refusal as the caller calls it', () => {
    expect(() => assertHttpsDownloadUrl(null, '地址')).toThrow('地址为空。')
  })
})

test('a digest and a strong entity tag are taken without the blanks around them', () => {
  expect(assertExpectedSha256(` ${'A'.repeat(64)} `)).toBe('a'.repeat(64))
  expect(assertStrongEtag(' "v 7" ')).toBe('"v 7"')
  const message = '更新包缺少有效的 SHA-256 校验信息，已停止安装。'
  expect(() => assertExpectedSha256('a'.repeat(63))).toThrow(refusal('UPDATE_DOWNLOAD_SHA_MISMATCH', message))
  for (const tag of ['', 'v7', 'W/"v7"', '"v"7"', '""']) {
    expect(() => assertStrongEtag(tag)).toThrow(refusal('UPDATE_DOWNLOAD_ENTITY_CHANGED', '更新包实体标识无效。', true))
  }
})

test('a size is a whole number up to 512 MiB, or not given', () => {
  expect([undefined, null, '', '7', 536_870_912].map((size) => normalizeExpectedBytes(size))).toEqual([
    undefined,
    undefined,
    undefined,
    7,
    536_870_912,
  ])
  // 536_870_913 is 512 * 1024 * 1024 + 1, the first size over the limit.
  for (const size of [0, -1, 1.5, 'many', 536_870_913]) {
    expect(() => normalizeExpectedBytes(size)).toThrow(refusal('UPDATE_DOWNLOAD_SIZE_MISMATCH', '更新包长度信息无效。'))
  }
})
