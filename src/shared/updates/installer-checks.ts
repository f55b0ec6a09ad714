import { UPDATE_DOWNLOAD_HOSTS } from '#shared/models/cloud/deployment.ts'
import { matches } from '#shared/kit/records.ts'
import { trimmedText } from '#shared/kit/values.ts'

// What makes an offered installer acceptable: where it may come from, its digest, its entity tag and its size. The
// version check, the candidate and the download itself ask here.

const MEBIBYTE = 1024 * 1024

export const MIN_INSTALLER_BYTES = MEBIBYTE
export const MAX_INSTALLER_BYTES = 512 * MEBIBYTE
export const SHA256_PATTERN = /^[0-9a-f]{64}$/i
export const STRONG_ETAG_PATTERN = /^"[^"\r\n]+"$/

interface DownloadErrorTerms extends ErrorOptions {
  readonly retryable?: boolean
  /** What has arrived stays on the disk, and a later download goes on from there. */
  readonly preservePartial?: boolean
}

/** The message is a sentence for the user. */
export class AppUpdateDownloadError extends Error {
  override readonly name = 'AppUpdateDownloadError'
  readonly code: string
  readonly retryable: boolean
  readonly preservePartial: boolean

  constructor(code: string, message: string, terms: DownloadErrorTerms = {}) {
    const { retryable = true, preservePartial = false, ...options } = terms
    super(message, options)
    this.code = code
    this.retryable = retryable
    this.preservePartial = preservePartial
  }
}

const refused = (code: string, message: string) => new AppUpdateDownloadError(code, message, { retryable: false })
const untrusted = (message: string) => refused('UPDATE_URL_UNTRUSTED', message)

function parseHttps(value: unknown, label: string): URL {
  const text = trimmedText(value)
  if (text === '') throw untrusted(`${label}为空。`)
  const url = URL.parse(text)
  if (!url) throw untrusted(`${label}格式不正确。`)
  if (url.protocol !== 'https:') throw untrusted(`${label}必须使用 HTTPS。`)
  return url
}

/** The address in its normalised form. `label` begins the text of a refusal. */
export const assertHttpsDownloadUrl = (value: unknown, label = '更新包地址'): string => parseHttps(value, label).href

/** Hosts match by their whole name, on any port. An empty list stands for the built-in one. */
export function assertTrustedUpdateDownloadUrl(
  value: unknown,
  label = '更新包地址',
  allowedHosts: readonly string[] = [],
): string {
  const { href, hostname, username, password, search, hash } = parseHttps(value, label)
  const hosts = allowedHosts.length > 0 ? allowedHosts : UPDATE_DOWNLOAD_HOSTS
  if (!hosts.some((host) => host.trim().toLowerCase() === hostname)) throw untrusted(`${label}不属于官方发布主机。`)
  if (username || password || search || hash) throw untrusted(`${label}包含不允许的凭据或参数。`)
  return href
}

/** In lower case. */
export function assertExpectedSha256(value: unknown): string {
  const digest = trimmedText(value)
  if (matches(digest, SHA256_PATTERN)) return digest.toLowerCase()
  throw refused('UPDATE_DOWNLOAD_SHA_MISMATCH', '更新包缺少有效的 SHA-256 校验信息，已停止安装。')
}

export function assertStrongEtag(value: unknown, label = '更新包实体标识'): string {
  const tag = trimmedText(value)
  if (matches(tag, STRONG_ETAG_PATTERN)) return tag
  throw new AppUpdateDownloadError('UPDATE_DOWNLOAD_ENTITY_CHANGED', `${label}无效。`)
}

/** Nothing given is no size. */
export function normalizeExpectedBytes(value: unknown, maxBytes = MAX_INSTALLER_BYTES): number | undefined {
  if ((value ?? '') === '') return undefined
  const size = Number(value)
  if (Number.isSafeInteger(size) && size > 0 && size <= maxBytes) return size
  throw refused('UPDATE_DOWNLOAD_SIZE_MISMATCH', '更新包长度信息无效。')
}
