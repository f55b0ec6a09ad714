/*
 * Fetches an installer into a partial file beside its target, proves it and only then gives it the
 * target's name. downloadInstaller checks the path and the inputs, returns a file that is already
 * right, and otherwise runs transfer under a time limit and accept after it. Between calls the
 * state lives on disk, as the partial file and a record of its size and entity, so downloads to
 * one target must follow one another. The preservePartial flag of an error decides whether that
 * state survives a failure.
 */
import { createWriteStream, type WriteStream } from 'node:fs'
import { lstat } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import { dirname } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { withoutAbsent } from '#shared/kit/values.ts'
import { withTimeLimit } from '#shared/kit/waiting.ts'
import {
  AppUpdateDownloadError,
  assertExpectedSha256,
  assertStrongEtag,
  MIN_INSTALLER_BYTES,
  normalizeExpectedBytes,
} from '#shared/updates/installer-checks.ts'
import { openExchange } from '#main/platform/http/exchange.ts'
import {
  assertDiskSpace,
  assertSafeTargetPath,
  assertWindowsPortableExecutable,
  closeStream,
  computeFileSha256,
  type FreeSpaceOptions,
  partialPaths,
  replaceVerifiedInstaller,
} from '../files/installer-files.ts'
import { normalizeVersion } from '../files/installer-names.ts'
import {
  clearPartial,
  type DownloadIdentity,
  type InstallerDownloadResult,
  loadReusablePartial,
  type PartialDownloadManifest,
  persistPartialManifest,
  tryReuseVerifiedInstaller,
} from '../files/partial-download.ts'
import {
  fetchInstallerResponse,
  friendlyDownloadError,
  type InstallerClient,
  networkFailure,
  parseContentLength,
  parseContentRange,
  rangeFailure,
  responseEtag,
} from './answers.ts'
import { countBytes, type OnInstallerProgress } from './progress.ts'

/**
 * 30 minutes, for the transfer alone. Checking a file that is already there and proving the new
 * one are not counted.
 */
export const INSTALLER_DOWNLOAD_TIMEOUT_MS = 30 * 60_000

/** A connection that died while the computer slept says nothing more, and does not end by itself. */
const SILENCE_TIMEOUT_MS = 60_000

export interface InstallerDownloadOptions extends FreeSpaceOptions {
  /** Must hold the target. */
  readonly allowedRoot?: string
  /**
   * Redirects are held to these hosts too.
   */
  readonly allowedHosts?: readonly string[]
  /**
   * Must be a strong tag. An empty string counts as not given.
   */
  readonly etag?: string
  /**
   * Without it the size named by the server bounds the transfer, and accept checks only the
   * minimum.
   */
  readonly expectedBytes?: number
  /**
   * Part of the download's identity: a partial file recorded for another version is not continued.
   */
  readonly version?: string
  /**
   * An abort counts as an interruption, so what has arrived can be continued later.
   */
  readonly signal?: AbortSignal
  readonly client?: InstallerClient<IncomingMessage>
  readonly timeoutMs?: number
  /**
   * The longest wait for the next chunk. The wait for the answer's head counts towards the first
   * one.
   */
  readonly silenceTimeoutMs?: number
}

type Known = Pick<DownloadIdentity, 'etag' | 'expectedBytes'>

/**
 * Does not ask to keep the partial file, since bytes of a file with another length are no basis
 * for going on.
 */
const sizeFailure = () =>
  new AppUpdateDownloadError('UPDATE_DOWNLOAD_SIZE_MISMATCH', '更新包长度与发布信息不一致，已停止下载。')

/**
 * Sorts the status by what the caller can do next. 404 is final and the partial file goes, while
 * 503, 408 and 429 are passing troubles and it stays. A 206 that answers a request without a range
 * is refused like a 404.
 */
function assertStatus(status: number, isContinued: boolean): void {
  if (status === 200 || (status === 206 && isContinued)) return
  if (status === 416 && isContinued) throw rangeFailure('服务器无法从已下载的位置继续，请重新下载。')
  if (status < 500 && status !== 408 && status !== 429) {
    throw new AppUpdateDownloadError('UPDATE_DOWNLOAD_FAILED', `更新服务器没有提供更新包（状态 ${status}）。`)
  }
  const text = `更新服务器暂时无法提供更新包（状态 ${status}），请稍后重试。`
  throw new AppUpdateDownloadError('UPDATE_DOWNLOAD_NETWORK', text, { preservePartial: true })
}

/** What is known of the installer once the head of its answer is there, and how many bytes need not come again. */
function readHead(response: IncomingMessage, known: Known, partial: PartialDownloadManifest | null) {
  assertStatus(response.statusCode ?? 0, partial !== null)
  // A 200 in answer to a range request means that the server sends everything again. The range is
  // then null, and nothing held counts.
  const range = partial && response.statusCode === 206 ? parseContentRange(response.headers) : null
  const heldBytes = range && partial ? partial.confirmedBytes : 0
  // A continued download must match its own record, which may know more than the caller does. For
  // a whole body the record no longer matters.
  const wanted = range && partial ? partial : known
  const etag = responseEtag(response) ?? wanted.etag
  const length = parseContentLength(response.headers)
  // The total of the range goes first, because the Content-Length of a 206 covers only the rest.
  // With 500,000 of 1,500,000 bytes held it is 1,000,000.
  const expectedBytes = range?.total ?? length ?? wanted.expectedBytes

  // With no tag known beforehand the value is compared with itself and passes. The size below is
  // treated in the same way.
  if (etag !== (wanted.etag ?? etag)) {
    throw new AppUpdateDownloadError('UPDATE_DOWNLOAD_ENTITY_CHANGED', '服务器上的更新包已变化，请重新检查更新。')
  }
  const isSizeRight = expectedBytes === (wanted.expectedBytes ?? expectedBytes)
  // The range must begin at the first missing byte and reach the last one. Any gap or overlap
  // would damage the appended file.
  if (range && !(isSizeRight && range.start === heldBytes && range.end === range.total - 1)) {
    throw rangeFailure('服务器返回的区间不能接续已下载的部分，请重新下载。')
  }
  if (!isSizeRight || (range && length !== undefined && length !== range.total - heldBytes)) throw sizeFailure()
  return { heldBytes, etag, expectedBytes }
}

/** Fires with the caller's signal, and when nothing has been heard for too long. */
function startSilenceLimit(milliseconds: number, signal: AbortSignal) {
  const silence = new AbortController()
  const timer = setTimeout(() => silence.abort(), milliseconds)
  return {
    signal: AbortSignal.any([signal, silence.signal]),
    // Starts the same timer afresh, so the limit applies to each pause and not to the whole
    // transfer.
    heard: () => void timer.refresh(),
    lift: () => clearTimeout(timer),
  }
}

/**
 * Takes the size from the disk, because a record whose count differs from the file is not accepted
 * later. The stream must therefore be closed first.
 */
async function keepPartial(targetPath: string, identity: DownloadIdentity): Promise<void> {
  const { size } = await lstat(partialPaths(targetPath).partialPath)
  await persistPartialManifest(targetPath, identity, size)
}

/** Leaves the whole body in the partial file. True when an earlier download had begun it. */
async function transfer(
  targetPath: string,
  known: DownloadIdentity,
  onProgress: OnInstallerProgress | undefined,
  options: InstallerDownloadOptions & { readonly signal: AbortSignal },
): Promise<boolean> {
  const { client = openExchange, allowedHosts, silenceTimeoutMs = SILENCE_TIMEOUT_MS } = options
  const partial = await loadReusablePartial(targetPath, known)
  // Leftovers without a usable record must go, or the exclusive creation below would fail on them.
  if (!partial) await clearPartial(targetPath)
  // If-Range makes the server send the rest only while the entity is the same, and the whole file
  // otherwise.
  const range = partial && { Range: `bytes=${partial.confirmedBytes}-`, 'If-Range': partial.etag }
  // Offsets, sizes and the digest refer to the plain file, so the server must not compress the
  // body.
  const headers = { 'Accept-Encoding': 'identity', ...range }

  const { signal, heard, lift } = startSilenceLimit(silenceTimeoutMs, options.signal)
  // Marks failures of the connection as such where they arise, so that they stay distinct from
  // those of the disk or of a check.
  const overNetwork: InstallerClient<IncomingMessage> = (address, request) =>
    client(address, request).catch((cause: unknown) => {
      throw networkFailure(cause)
    })
  async function* arriving(body: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
    try {
      for await (const chunk of body) {
        heard()
        yield chunk
      }
    } catch (cause) {
      throw networkFailure(cause)
    }
  }

  let response: IncomingMessage | undefined
  let file: WriteStream | undefined
  let identity = known
  try {
    response = (await fetchInstallerResponse(overNetwork, known.downloadUrl, { allowedHosts, headers, signal }))
      .response
    const { heldBytes, ...found } = readHead(response, known, partial)
    // Only the missing bytes need space: 1,000,000 when 500,000 of 1,500,000 are held.
    const bytesToCome = found.expectedBytes === undefined ? undefined : found.expectedBytes - heldBytes
    await assertDiskSpace(dirname(targetPath), bytesToCome, options)
    // Reached with a partial file when the server chose to send everything. It has to make way for
    // the new one.
    if (heldBytes === 0) await clearPartial(targetPath)
    // Adds the tag and size learned from the head. Without a tag no record can be written, and the
    // next call starts over.
    identity = { ...known, ...found }
    // Appends to held bytes, and otherwise insists on creating the file, so that old content
    // cannot end up in front of the new.
    file = createWriteStream(partialPaths(targetPath).partialPath, { flags: heldBytes > 0 ? 'a' : 'wx' })
    const counted = countBytes({ heldBytes, totalBytes: found.expectedBytes, onProgress })
    await pipeline(arriving(response), counted, file)
    await closeStream(file)
    return heldBytes > 0
  } catch (failure) {
    response?.destroy()
    // Must come before keepPartial, which measures the file.
    await closeStream(file)
    const error = friendlyDownloadError(failure)
    // Without its record the partial file is of no use, but the failure is still what matters.
    if (file && error.preservePartial) await keepPartial(targetPath, identity).catch(() => {})
    throw error
  } finally {
    // Runs after success too, or the timer would go on and abort a signal that is no longer
    // needed.
    lift()
  }
}

/** Gives the downloaded file the installer's name, once it is proven to be the one that was offered. */
async function accept(targetPath: string, { sha256, expectedBytes }: DownloadIdentity): Promise<number> {
  const { partialPath } = partialPaths(targetPath)
  const { size } = await lstat(partialPath)
  // The cheap check goes first and spares hashing a file of the wrong length.
  if (size < MIN_INSTALLER_BYTES || size !== (expectedBytes ?? size)) throw sizeFailure()
  if ((await computeFileSha256(partialPath)) !== sha256) {
    const text = '下载的更新包与发布的校验值不一致，已删除。'
    throw new AppUpdateDownloadError('UPDATE_DOWNLOAD_SHA_MISMATCH', text, { retryable: false })
  }
  await assertWindowsPortableExecutable(partialPath, size)
  // Comes after every check, so that the target's name is given only to a proven file.
  await replaceVerifiedInstaller(partialPath, targetPath)
  // The rename has taken the partial file away, but the record of an earlier interruption may
  // still be there.
  await clearPartial(targetPath)
  return size
}

/**
 * Brings an installer to its path, going on from where an earlier download was interrupted. After a failure with
 * `preservePartial` the next call can do the same; after any other nothing is left of the download.
 */
export async function downloadInstaller(
  downloadUrl: string,
  targetPath: string,
  expectedSha256: string,
  onProgress?: OnInstallerProgress,
  options: InstallerDownloadOptions = {},
): Promise<InstallerDownloadResult> {
  const { allowedRoot, etag, version = '', signal, timeoutMs = INSTALLER_DOWNLOAD_TIMEOUT_MS } = options
  // Stays undefined until the path has passed its check, so that the cleanup below removes nothing
  // at a refused path.
  let target: string | undefined
  try {
    target = await assertSafeTargetPath(targetPath, allowedRoot)
    const path = target
    const sha256 = assertExpectedSha256(expectedSha256)
    const expectedBytes = normalizeExpectedBytes(options.expectedBytes)
    // Comes before any request: a file with the right digest needs no network.
    const reused = await tryReuseVerifiedInstaller(path, sha256, expectedBytes, MIN_INSTALLER_BYTES)
    if (reused) return reused
    const identity = withoutAbsent<DownloadIdentity>({
      downloadUrl,
      version: normalizeVersion(version),
      sha256,
      etag: etag ? assertStrongEtag(etag) : undefined,
      expectedBytes,
    })
    const resumed = await withTimeLimit(timeoutMs, signal, (bounded) =>
      transfer(path, identity, onProgress, { ...options, signal: bounded }),
    )
    const size = await accept(path, identity)
    return Object.freeze({ resumed, reused: false, sha256, sha256Verified: true, size })
  } catch (failure) {
    const error = friendlyDownloadError(failure)
    // A failed cleanup is ignored so that the caller learns of the failure that came first.
    if (target !== undefined && !error.preservePartial) await clearPartial(target).catch(() => {})
    throw error
  }
}
