/*
 * Runs downloadInstaller against an HTTPS server on this machine and checks its result, the files
 * it leaves, its progress events and the requests it made. setUp gives a test its own folder,
 * server and records. Its download function sets the server's next answer and then starts, so the
 * calls within one test must follow one another. What one call leaves in the folder is what the
 * next one finds, and the tests of resuming build on that.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import type { RequestListener, ServerResponse } from 'node:http'
import { join } from 'node:path'
import { describe, expect, it, onTestFinished } from 'vitest'
import { sha256 } from '#primitives'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { openExchange } from '#main/platform/http/exchange.ts'
import { downloadInstaller, type InstallerDownloadOptions } from './download.ts'
import type { InstallerProgress } from './progress.ts'
import { installerBytes, sendInstaller, serveHttps } from './testing.ts'

/**
 * Large enough to pass the 1 MiB minimum, and three times the 500,000 bytes that an interrupted
 * answer sends.
 */
const INSTALLER = installerBytes(1_500_000)
const NAME = 'tessary-corvelune-1.2.3-setup.exe'
const ETAG = '"v1"'

/**
 * Returns unknown so that an arrow function may hand back whatever end or destroy gives it.
 */
type Answer = (...exchange: Parameters<RequestListener>) => unknown

const whole: Answer = (request, response) => sendInstaller(request, response, INSTALLER, ETAG)

/** Sends a third and then does `what`. */
const third =
  (what: (response: ServerResponse) => unknown): Answer =>
  (request, response) =>
    sendInstaller(request, response, INSTALLER, ETAG, (body) =>
      response.write(body.subarray(0, 500_000), () => what(response)),
    )
/**
 * The announced Content-Length covers the whole rest, so the client can tell that the body broke
 * off early.
 */
const cut = third((response) => response.destroy())
/**
 * The response stays open without another byte, so only a limit on the client's side can end the
 * download.
 */
const silent = third(() => {})

async function setUp(folder = temporaryFolder()) {
  let answer: Answer = whole
  const requests: string[] = []
  const server = await serveHttps((request, response) => {
    // Logs the Range header, or the word whole when none was sent, so a test can tell a continued
    // download from a fresh one.
    requests.push(request.headers.range ?? 'whole')
    answer(request, response)
  })
  // Closes open connections too, because a silent answer would otherwise hold its connection after
  // the test.
  onTestFinished(server.close)
  const target = join(folder, NAME)
  const url = `https://127.0.0.1:${server.port}/setup.exe`
  const progress: InstallerProgress[] = []

  return {
    folder,
    progress,
    requests,
    target,
    url,
    // Sorted, so that the partial file comes before its .json record whatever order the file
    // system lists them in.
    left: () => readdirSync(folder).toSorted(),
    async download(next: Answer, options: InstallerDownloadOptions & { readonly digest?: string } = {}) {
      answer = next
      const { digest = sha256(INSTALLER), ...rest } = options
      // The caller's options are spread last and replace these defaults. Even an explicit
      // undefined does, which is how a case takes away expectedBytes.
      return downloadInstaller(url, target, digest, (event) => progress.push(event), {
        allowedRoot: folder,
        allowedHosts: ['127.0.0.1'],
        client: (address, request) => openExchange(address, { ...request, ca: server.cert }),
        expectedBytes: INSTALLER.length,
        version: '1.2.3',
        ...rest,
      })
    },
  }
}

/**
 * The shape of a failure after which the next call may go on from the bytes already there.
 */
const INTERRUPTED = {
  name: 'AppUpdateDownloadError',
  code: 'UPDATE_DOWNLOAD_NETWORK',
  retryable: true,
  preservePartial: true,
}
const PARTIAL = [`${NAME}.partial`, `${NAME}.partial.json`]

describe('an installer', () => {
  it('arrives, is reported on the way, and is not asked for again', async () => {
    const { download, left, progress, requests, target } = await setUp()
    const result = { resumed: false, sha256: sha256(INSTALLER), sha256Verified: true, size: INSTALLER.length }
    expect(await download(whole, { etag: ETAG })).toEqual({ ...result, reused: false })
    expect(readFileSync(target).equals(INSTALLER)).toBe(true)
    expect(left()).toEqual([NAME])

    const percents = progress.map(({ percent }) => percent!)
    // The last event is left out because 100 percent is reported however small the step to it is.
    // For the first event -1 stands in as the one before, just as in countBytes.
    for (const [index, percent] of percents.slice(0, -1).entries()) {
      expect(percent - (percents[index - 1] ?? -1)).toBeGreaterThanOrEqual(0.5)
    }
    expect(progress.at(-1)).toEqual({
      phase: 'downloading',
      stage: 'downloading',
      percent: 100,
      resumed: false,
      totalBytes: INSTALLER.length,
      transferredBytes: INSTALLER.length,
    })

    // The file at the target has the right digest, so it is returned as reused and the request log
    // does not grow.
    expect(await download(whole)).toEqual({ ...result, reused: true })
    expect(requests).toEqual(['whole'])
  })

  it('is completed from what a cut connection left, even twice', async () => {
    const { download, left, progress, requests, target } = await setUp()
    await expect(download(cut)).rejects.toMatchObject(INTERRUPTED)
    expect(left()).toEqual(PARTIAL)
    // This answer begins where the first one broke off and sends up to 500,000 bytes more before
    // it is cut as well.
    await expect(download(cut)).rejects.toMatchObject(INTERRUPTED)
    // Emptied so that the first event looked at below belongs to the third call.
    progress.length = 0
    expect(await download(whole)).toMatchObject({ resumed: true, reused: false })
    expect(readFileSync(target).equals(INSTALLER)).toBe(true)
    expect(left()).toEqual([NAME])
    expect(progress[0]).toMatchObject({ resumed: true, totalBytes: INSTALLER.length })
    const [first, ...later] = requests
    expect(first).toBe('whole')
    expect(later).toHaveLength(2)
    // The exact offset is left open, since it depends on how much had reached the file when the
    // connection broke. It must only be above zero.
    for (const range of later) expect(range).toMatch(/^bytes=[1-9]\d+-$/)
  })

  it('is fetched from its beginning when the server sends it whole, or when what is there is not its part', async () => {
    const { download, requests, target } = await setUp()
    await expect(download(cut)).rejects.toMatchObject(INTERRUPTED)
    // Ignores the Range header and sends status 200, so the bytes already held must be dropped and
    // not have the whole body appended to them.
    const unranged: Answer = (_request, response) => response.writeHead(200, { ETag: ETAG }).end(INSTALLER)
    expect(await download(unranged)).toMatchObject({ resumed: false })
    expect(readFileSync(target).equals(INSTALLER)).toBe(true)

    // A file at the target with the wrong content must not be reused. The partial file was used up
    // by the call before, so this request asks for the whole again.
    writeFileSync(target, 'damaged')
    await expect(download(cut)).rejects.toMatchObject(INTERRUPTED)
    // One byte more than the record confirms. Going on from there would put a stray byte in the
    // middle of the installer.
    writeFileSync(`${target}.partial`, 'x', { flag: 'a' })
    expect(await download(whole)).toMatchObject({ resumed: false })
    expect(requests.map((range) => range === 'whole')).toEqual([true, false, true, true])
  })

  it('is kept in part when the download is stopped, takes too long or falls silent', async () => {
    const { download, left } = await setUp()
    const stop = new AbortController()
    // The abort comes from the server's write callback, when part of the body is already on its
    // way.
    const stopped = third(() => stop.abort())
    await expect(download(stopped, { signal: stop.signal })).rejects.toMatchObject(INTERRUPTED)
    await expect(download(silent, { timeoutMs: 300 })).rejects.toMatchObject(INTERRUPTED)
    await expect(download(silent, { silenceTimeoutMs: 300 })).rejects.toMatchObject(INTERRUPTED)
    // A 503 fails before the partial file is opened, so the file and the record of the earlier
    // calls stay as they were.
    await expect(download((_request, response) => response.writeHead(503).end())).rejects.toMatchObject(INTERRUPTED)
    expect(left()).toEqual(PARTIAL)
    expect(await download(whole)).toMatchObject({ resumed: true })
  })
})

describe('a download leaves nothing behind', () => {
  // Four bytes longer than the 1,500,000 that the download expects.
  const other = installerBytes(1_500_004)
  const answer =
    (status: number, headers: Record<string, string>): Answer =>
    (_request, response) =>
      response.writeHead(status, headers).end()

  // In the case below 1 MiB, expectedBytes is taken away so that the published size cannot be what
  // refuses the empty body. The last case lacks a single byte: 16 MiB of reserve are 16,777,216,
  // and with the 1,500,000 still to come 18,277,216 are needed.
  it.each<[string, string, Answer, (InstallerDownloadOptions & { digest?: string })?]>([
    ['of the wrong digest', 'UPDATE_DOWNLOAD_SHA_MISMATCH', whole, { digest: 'a'.repeat(64) }],
    ['whose entity has changed', 'UPDATE_DOWNLOAD_ENTITY_CHANGED', whole, { etag: '"v0"' }],
    ['with a weak entity tag', 'UPDATE_DOWNLOAD_ENTITY_CHANGED', answer(200, { ETag: 'W/"v1"' })],
    ['of another length', 'UPDATE_DOWNLOAD_SIZE_MISMATCH', whole, { expectedBytes: INSTALLER.length + 1 }],
    ['longer than announced', 'UPDATE_DOWNLOAD_SIZE_MISMATCH', (_request, response) => response.end(other)],
    ['below 1 MiB', 'UPDATE_DOWNLOAD_SIZE_MISMATCH', answer(200, {}), { expectedBytes: undefined }],
    ['redirected elsewhere', 'UPDATE_URL_UNTRUSTED', answer(302, { Location: 'https://localhost/setup.exe' })],
    ['that is not there', 'UPDATE_DOWNLOAD_FAILED', answer(404, {})],
    ['without enough space', 'UPDATE_DISK_SPACE_INSUFFICIENT', whole, { diskFreeBytes: 18_277_215 }],
  ])('%s', async (_name, code, next, options) => {
    const { download, left } = await setUp()
    await expect(download(next, options)).rejects.toMatchObject({ name: 'AppUpdateDownloadError', code })
    expect(left()).toEqual([])
  })

  it('that another range than the rest would complete', async () => {
    const { download, left } = await setUp()
    // The first begins at byte 5 and not where the held part ends, the second names a total one
    // byte too large, and the third stops at 600,000 although the last byte is 1,499,999.
    const wrong = ['bytes 5-1499999/1500000', 'bytes 500000-1499999/1500001', 'bytes 500000-600000/1500000']
    for (const range of wrong) {
      // Every round needs a new partial file, because a 206 is accepted only as a continuation and
      // the refusal before has removed the old one.
      await expect(download(cut)).rejects.toMatchObject(INTERRUPTED)
      const refused = download(answer(206, { 'Content-Range': range }))
      await expect(refused).rejects.toMatchObject({ code: 'UPDATE_DOWNLOAD_RANGE_INVALID' })
      expect(left()).toEqual([])
    }
  })

  it('that is no program', async () => {
    const { download, left } = await setUp()
    // Length and digest both match what is asked for, so only the check for a Windows program is
    // left to refuse it.
    const text = Buffer.alloc(INSTALLER.length, 'text')
    const next: Answer = (request, response) => sendInstaller(request, response, text, ETAG)
    await expect(download(next, { digest: sha256(text) })).rejects.toMatchObject({
      code: 'UPDATE_INSTALLER_INVALID',
      retryable: false,
    })
    expect(left()).toEqual([])
  })
})

it('asks nobody for an installer whose path is not safe', async () => {
  const { download, folder, requests } = await setUp()
  // The target lies beside the folder inner, not within it, so the path check fails before a
  // request is made.
  const outside = download(whole, { allowedRoot: join(folder, 'inner') })
  await expect(outside).rejects.toMatchObject({ code: 'UPDATE_DOWNLOAD_FAILED' })
  expect(requests).toEqual([])
  expect(existsSync(join(folder, NAME))).toBe(false)
})
