/*
 * Tests how an update offer is judged, from single version strings up to the question sent to the
 * service. The version tests fix parsing and order. The candidate tests start from one acceptable
 * but untidy offer and change a little of it for each refusal. The last group runs the query with
 * stubbed settings and a recording service, so it can tell a refused question from one that was
 * sent.
 */
import { describe, expect, it } from 'vitest'
import { buildDefaultCloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import type { CloudAppVersion } from '#main/account/cloud/app-version.ts'
import { requireTrustedAppUpdateCandidate } from './candidate.ts'
import { queryTrustedAppUpdate, type UpdateQueryNeeds } from './query.ts'
import { compareStrictVersions, parseStrictVersion, requireStrictlyNewerVersion } from './strict-version.ts'

describe('versions', () => {
  it('are read whole or not at all', () => {
    // Outer spaces go, the build part stays in `text` alone, and a prerelease number may have a
    // leading zero.
    expect(parseStrictVersion(' 1.20.3-beta.01+build.5 ')).toEqual({
      core: [1, 20, 3],
      prerelease: ['beta', '01'],
      text: '1.20.3-beta.01+build.5',
    })
    // Each text breaks the form in its own way; the one with a line break shows that the match
    // must reach the end of the whole text, not of its first line.
    for (const text of ['', '1.2', '01.2.3', 'v1.2.3', '1.2.3-', '1.2.3-a..1', '1.2.3+', '1.2.3\n4', null]) {
      expect(() => parseStrictVersion(text, '目标版本')).toThrow('目标版本格式无效。')
    }
  })

  it('have one order', () => {
    // Neighbours are compared in both directions. Numbers count by value, so 2 comes before 11,
    // and the two long ones differ only in digits that a JavaScript number would round away.
    // `Beta` stands between `beta` and `rc`, where plain character codes would put it before
    // `alpha`.
    const ascending = [
      '1.0.0-2',
      '1.0.0-11',
      '1.0.0-20260101000000000001',
      '1.0.0-20260101000000000002',
      '1.0.0-alpha',
      '1.0.0-alpha.1',
      '1.0.0-alpha.beta',
      '1.0.0-beta',
      '1.0.0-beta.2',
      '1.0.0-beta.11',
      '1.0.0-Beta',
      '1.0.0-rc.1',
      '1.0.0',
      '1.0.1-a',
      '1.2.0',
      '1.10.0',
    ]
    const pairs = ascending.slice(1).map((version, place) => [ascending[place]!, version] as const)
    for (const [older, newer] of pairs) {
      const order = [compareStrictVersions(older, newer), compareStrictVersions(newer, older)]
      // The two versions are part of the expected value so that a failure shows which pair is out
      // of order.
      expect([older, newer, ...order]).toEqual([older, newer, -1, 1])
    }
    // 01 and 1 are the same number, and the build part has no rank. For that reason 1.2.3+build.5
    // is not newer than 1.2.3 either.
    expect(compareStrictVersions('1.2.3-01+a', '1.2.3-1+b')).toBe(0)
    expect(() => requireStrictlyNewerVersion('1.2.3+build.5', '1.2.3')).toThrow('必须严格高于当前客户端版本')
  })
})

/**
 * Acceptable, but with stray spaces, capitals, an explicit default port and a size given as text.
 * Its `currentVersion` is lower than the context's, so a test can show which of the two counts.
 */
const OFFER = {
  ok: true,
  updateAvailable: true,
  appId: 'tessary_corvelune',
  channel: 'Stable',
  platform: 'win32',
  currentVersion: '1.0.0',
  latestVersion: ' 1.2.4 ',
  signatureStatus: ' Trusted ',
  buildCommit: 'A'.repeat(40),
  differential: { enabled: true, reason: 'ready', strategy: 'blocks' },
  downloadUrl: 'https://DOWNLOAD.test:443/setup.exe',
  etag: ' "7" ',
  sha256: 'B'.repeat(64),
  sizeBytes: '2048',
}
const CONTEXT = { isPackaged: true, channel: 'unified', currentVersion: '1.2.3', downloadHosts: ['download.test'] }

describe('the candidate', () => {
  it('holds what the service offers, checked and in one form', () => {
    // The digest is put in lower case while the commit keeps its capitals, and port 443 disappears
    // from the address. The differential is reported as off although the offer enables it.
    expect(requireTrustedAppUpdateCandidate(OFFER, '1.2.4', CONTEXT)).toEqual({
      appId: 'tessary_corvelune',
      buildCommit: 'A'.repeat(40),
      channel: 'unified',
      differential: { enabled: false, reason: 'client_not_enabled', strategy: 'blocks' },
      downloadUrl: 'https://download.test/setup.exe',
      etag: '"7"',
      latestVersion: '1.2.4',
      platform: 'win32',
      sha256: 'b'.repeat(64),
      signatureStatus: 'trusted',
      sizeBytes: 2048,
    })
    // Identity fields that the service leaves out are accepted. A missing tag or size has no key
    // at all in the candidate, instead of one that holds undefined.
    const bare = { ...OFFER, appId: '', channel: '', platform: undefined, etag: '', sizeBytes: '', differential: null }
    const candidate = requireTrustedAppUpdateCandidate(bare, '1.2.4', CONTEXT)
    expect(candidate.differential).toMatchObject({ reason: 'not_enabled', strategy: 'nsis-blockmap' })
    expect(['etag', 'sizeBytes'].filter((name) => name in candidate)).toEqual([])
  })

  // A row without a third value asks for 1.2.4; an empty string is a value of its own and stays
  // empty. The offer of 1.2.3 is refused because the context already runs 1.2.3, though it would
  // be newer than the offer's own 1.0.0. The offer 1.2.4+abc fails against a request for 1.2.4
  // because the whole text is compared, not the rank.
  it.each<[message: string, changes: object, requested?: string]>([
    ['当前没有可安全安装的新版本，请重新检查更新。', { ok: false }],
    ['当前没有可安全安装的新版本，请重新检查更新。', { updateAvailable: false }],
    ['云端更新应用身份不匹配，已停止安装。', { appId: 'another' }],
    ['更新渠道身份无效，已停止检查更新。', { channel: 'beta' }],
    ['云端更新平台身份不匹配，已停止安装。', { platform: 'darwin' }],
    ['云端目标版本格式无效。', { latestVersion: 'v2' }],
    ['云端版本已发生变化，请重新检查更新后再安装。', {}, ''],
    ['请求目标版本格式无效。', {}, 'latest'],
    ['云端版本已发生变化，请重新检查更新后再安装。', { latestVersion: '1.2.4+abc' }],
    ['云端目标版本必须严格高于当前客户端版本。', { latestVersion: '1.2.3' }, '1.2.3'],
    ['更新包签名状态无效，已停止安装。', { signatureStatus: undefined }],
    ['更新包构建身份无效，已停止安装。', { buildCommit: 'a'.repeat(39) }],
    ['云端更新包地址不属于官方发布主机。', { downloadUrl: 'https://other.test/setup.exe' }],
    ['更新包实体标识无效，已停止安装。', { etag: 'W/"7"' }],
    ['更新包缺少有效的 SHA-256 校验信息，已停止安装。', { sha256: 'b'.repeat(63) }],
    ['更新包长度信息无效，已停止安装。', { sizeBytes: 0 }],
    ['更新包长度信息无效，已停止安装。', { sizeBytes: 512 * 1024 * 1024 + 1 }],
    // The installed version could not prove that it is the one that was expected.
    ['当前没有可安全安装的新版本，请重新检查更新。', { latestVersion: '1.3.0-beta.1' }, '1.3.0-beta.1'],
    ['当前没有可安全安装的新版本，请重新检查更新。', { latestVersion: '1.3.0+abc' }, '1.3.0+abc'],
  ])('is refused with "%s" for %j', (message, changes, requested = '1.2.4') => {
    expect(() => requireTrustedAppUpdateCandidate({ ...OFFER, ...changes }, requested, CONTEXT)).toThrow(message)
  })
})

describe('the question to the service', () => {
  const SERVICE = 'https://api.nimbrel.example'

  // Returns the promise without awaiting it, so a test can also examine a refusal.
  function ask(changes: { installation?: object; cloud?: object; channel?: 'cocreator' } = {}) {
    const asked: object[] = []
    const needs: UpdateQueryNeeds = {
      installation: { isPackaged: true, updatePlatform: 'win32', version: '1.2.3', ...changes.installation },
      getPackageChannelInfo: () => ({ appVersion: '', channel: changes.channel ?? 'public' }),
      readSettingsFromDisk: () => ({
        cloud: { ...buildDefaultCloudSettings(SERVICE), credentialRef: '', ...changes.cloud },
      }),
      async getCloudAppVersion(_cloud, request) {
        // Recorded before the answer is given, so an empty list means that the service was never
        // asked.
        asked.push(request)
        return { ok: true, updateAvailable: false } as CloudAppVersion
      },
      defaultCloudBaseUrl: SERVICE,
    }
    return { asked, answer: queryTrustedAppUpdate(needs) }
  }

  it('names this application to the canonical service, whatever the package calls its channel', async () => {
    // A former address of the service.
    const { asked, answer } = ask({ channel: 'cocreator', cloud: { baseUrl: 'https://nimbrel.example' } })
    // The saved former address and the package's channel `cocreator` are both accepted, but the
    // request carries the current address and `unified`.
    expect(await answer).toEqual({ ok: true, updateAvailable: false })
    expect(asked).toEqual([
      { appId: 'tessary_corvelune', baseUrl: SERVICE, channel: 'unified', currentVersion: '1.2.3', platform: 'win32' },
    ])
  })

  // An undefined code stands for an error that is thrown without one.
  it.each([
    [{ installation: { isPackaged: false } }, 'UPDATE_NOT_PACKAGED'],
    [{ installation: { updatePlatform: 'linux' } }, undefined],
    [{ installation: { version: 'latest' } }, undefined],
    [{ cloud: { baseUrl: 'https://other.test' } }, 'CLOUD_SESSION_AUTHORITY_MISMATCH'],
    [{ cloud: { appId: 'another' } }, 'CLOUD_SESSION_AUTHORITY_MISMATCH'],
  ])('is not sent for %j', async (changes, code) => {
    const { asked, answer } = ask(changes)
    // Turns a rejection into a value. If the query went through, its answer would land here and
    // fail the check for an Error.
    const failure: unknown = await answer.catch((error: unknown) => error)
    expect(failure).toBeInstanceOf(Error)
    expect([(failure as { code?: string }).code, asked]).toEqual([code, []])
  })
})
