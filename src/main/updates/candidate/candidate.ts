/*
 * Turns the service's raw answer into a frozen candidate for installation, or throws with a
 * message for the user. The answer must first offer something, then fit this application, channel
 * and platform, then carry the version that was requested and be newer than the current one. Only
 * after that are signature state, commit, address, tag, digest and size checked and brought into
 * one form. The smaller checks are exported, so they can be applied apart from the whole.
 */
import {
  assertExpectedSha256,
  assertTrustedUpdateDownloadUrl,
  MAX_INSTALLER_BYTES,
  STRONG_ETAG_PATTERN,
} from '#shared/updates/installer-checks.ts'
import { scalarText } from '#shared/models/cloud/texts.ts'
import { matches } from '#shared/kit/records.ts'
import { asRecord, isOneOf, trimmedText, type UnknownRecord, withoutAbsent } from '#shared/kit/values.ts'
import { fileError } from '#main/platform/files/failures.ts'
import { OFFICIAL_UPDATE_APP_ID, OFFICIAL_UPDATE_CHANNEL } from '../protocol.ts'
import type { AppUpdateCandidate } from '../types.ts'
import { parseStrictVersion, requireStrictlyNewerVersion } from './strict-version.ts'

export const OFFICIAL_UPDATE_PLATFORM = 'win32'
export const SIGNATURE_STATUSES = ['trusted', 'unsigned'] as const

const CHANNEL_NAMES = ['cocreator', 'public', 'stable', 'unified']
const NOTHING_TO_INSTALL = '当前没有可安全安装的新版本，请重新检查更新。'

/** What an offer has to fit. */
export interface CandidateContext {
  readonly isPackaged?: boolean
  readonly channel?: string
  readonly platform?: string
  readonly currentVersion?: string
  /** The hosts from which installers may come. */
  readonly downloadHosts?: readonly string[]
}

function demand(condition: boolean, message: string): asserts condition {
  if (!condition) throw new Error(message)
}

export function assertPackagedUpdateEnvironment({ isPackaged }: { readonly isPackaged?: boolean }): void {
  // Only an explicit false is refused; a context that does not say whether it is packaged passes.
  if (isPackaged !== false) return
  throw fileError('UPDATE_NOT_PACKAGED', '开发环境不会执行正式客户端更新，请使用已安装的正式版本。')
}

/** Every package updates from the one channel, whatever it calls its own. */
export function canonicalUpdateChannel(name: unknown): typeof OFFICIAL_UPDATE_CHANNEL {
  // Case and outer spaces do not matter: `Stable` is known and becomes the official channel, while
  // `beta` throws.
  const isKnown = CHANNEL_NAMES.includes(scalarText(name).trim().toLowerCase())
  demand(isKnown, '更新渠道身份无效，已停止检查更新。')
  return OFFICIAL_UPDATE_CHANNEL
}

/** What the answer leaves out is not held against it. */
export function assertCandidateIdentity(
  answer: UnknownRecord,
  expected: { readonly channel: unknown; readonly platform: string },
): void {
  const channel = canonicalUpdateChannel(expected.channel)
  const { appId, platform } = answer
  demand(!appId || appId === OFFICIAL_UPDATE_APP_ID, '云端更新应用身份不匹配，已停止安装。')
  // Both sides are in canonical form, so an answer of `Stable` fits an expected `public`. An
  // unknown name throws inside the call.
  const isSameChannel = !answer.channel || canonicalUpdateChannel(answer.channel) === channel
  demand(isSameChannel, '云端更新渠道身份不匹配，已停止安装。')
  demand(!platform || platform === expected.platform, '云端更新平台身份不匹配，已停止安装。')
}

/**
 * A blank tag counts as absent. A weak one such as W/"7" is refused, not dropped.
 */
export function normalizeOptionalEtag(value: unknown): string | undefined {
  const tag = trimmedText(value)
  demand(tag === '' || STRONG_ETAG_PATTERN.test(tag), '更新包实体标识无效，已停止安装。')
  return tag || undefined
}

export function normalizeOptionalSize(value: unknown): number | undefined {
  // Null, undefined and the empty string mean that no size was given. Zero is a given size and
  // fails below, while the text 2048 becomes the number 2048.
  if ((value ?? '') === '') return undefined
  const size = Number(value)
  const isPossible = Number.isSafeInteger(size) && size > 0 && size <= MAX_INSTALLER_BYTES
  demand(isPossible, '更新包长度信息无效，已停止安装。')
  return size
}

/**
 * The candidate never has the differential enabled. When the service enables it, the reason names
 * the client as the cause; otherwise the service's own reason is kept, if there is one.
 */
function readDifferential(value: unknown): AppUpdateCandidate['differential'] {
  const { enabled, reason, strategy } = asRecord(value)
  return Object.freeze({
    enabled: false,
    reason: enabled === true ? 'client_not_enabled' : scalarText(reason) || 'not_enabled',
    strategy: scalarText(strategy) || 'nsis-blockmap',
  })
}

/** Only the version comes from the page: all else is read from the service's fresh answer. */
export function requireTrustedAppUpdateCandidate(
  given: unknown,
  requestedVersion: unknown,
  context: CandidateContext,
): AppUpdateCandidate {
  const answer = asRecord(given)
  demand(answer.ok === true && answer.updateAvailable === true, NOTHING_TO_INSTALL)
  assertPackagedUpdateEnvironment(context)
  // What the context knows goes before what the answer claims, and the official values fill the
  // remaining gaps.
  assertCandidateIdentity(answer, {
    channel: context.channel || answer.channel || OFFICIAL_UPDATE_CHANNEL,
    platform: context.platform || OFFICIAL_UPDATE_PLATFORM,
  })

  const offered = parseStrictVersion(answer.latestVersion, '云端目标版本')
  const requested = trimmedText(requestedVersion)
  // The whole texts must agree, build part included, so a request for 1.2.4 does not accept
  // 1.2.4+abc. A request that is no version at all throws its own message from the parser.
  const isRequested = requested !== '' && parseStrictVersion(requested, '请求目标版本').text === offered.text
  demand(isRequested, '云端版本已发生变化，请重新检查更新后再安装。')
  // The context's version takes precedence over the answer's. With 1.2.3 running, an offer of
  // 1.2.3 is refused even if the answer names 1.0.0 as current.
  const latestVersion = requireStrictlyNewerVersion(offered.text, context.currentVersion || answer.currentVersion)

  const signatureStatus = scalarText(answer.signatureStatus).trim().toLowerCase()
  demand(isOneOf(signatureStatus, SIGNATURE_STATUSES), '更新包签名状态无效，已停止安装。')
  const buildCommit = trimmedText(answer.buildCommit)
  // Exactly 40 hexadecimal digits in either case, and the case is kept as given.
  demand(matches(buildCommit, /^[0-9a-f]{40}$/i), '更新包构建身份无效，已停止安装。')

  // Optional fields without a value are left out altogether, so `'etag' in candidate` tells
  // whether there was a tag.
  const candidate = withoutAbsent<AppUpdateCandidate>({
    appId: OFFICIAL_UPDATE_APP_ID,
    buildCommit,
    channel: OFFICIAL_UPDATE_CHANNEL,
    differential: readDifferential(answer.differential),
    downloadUrl: assertTrustedUpdateDownloadUrl(answer.downloadUrl, '云端更新包地址', context.downloadHosts),
    etag: normalizeOptionalEtag(answer.etag),
    latestVersion,
    platform: OFFICIAL_UPDATE_PLATFORM,
    sha256: assertExpectedSha256(answer.sha256),
    signatureStatus,
    sizeBytes: normalizeOptionalSize(answer.sizeBytes),
  })
  // The installed version proves itself by a plain version only; any other could never be kept.
  demand(/^[\d.]+$/.test(latestVersion), NOTHING_TO_INSTALL)
  // Freezing reaches only the top level; the nested differential was frozen when it was read.
  return Object.freeze(candidate)
}
