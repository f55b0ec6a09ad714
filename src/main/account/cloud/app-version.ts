/*
 * Asks the cloud service about the latest app version and decides whether an update may be
 * offered. The answer's describing fields pass through with fallbacks, while the update fields are
 * checked one by one. An offer that fails a check becomes an answer with `ok: false` and no
 * download address, not an exception. Failures of the session or the request are not caught here
 * and reach the caller.
 */
import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import { scalarText } from '#shared/models/cloud/texts.ts'
import { matching, oneOf, orNull, refuse } from '#shared/kit/records.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import {
  assertExpectedSha256,
  assertStrongEtag,
  assertTrustedUpdateDownloadUrl,
  normalizeExpectedBytes,
} from '#shared/updates/installer-checks.ts'
import type { CloudClient } from './cloud-client.ts'
import { NO_CACHE_HEADERS, withQuery } from './cloud-request.ts'

const APP_VERSION_TIMEOUT_MS = 12_000
/**
 * Has no `ok` of its own, so spreading it into an answer leaves the `ok: true` there standing.
 */
const NO_UPDATE = Object.freeze({ downloadUrl: '', sha256: '', updateAvailable: false } as const)

interface OfferedUpdate {
  readonly updateAvailable: true
  readonly buildCommit: string
  readonly signatureStatus: 'trusted' | 'unsigned'
  readonly downloadUrl: string
  readonly etag: string
  readonly sha256: string
  readonly sizeBytes?: number
  /**
   * The type admits only `false`: whatever the service sends, differential updating is reported as
   * off.
   */
  readonly differential: { readonly enabled: false; readonly reason: string; readonly strategy: string }
}

type UpdatePart = OfferedUpdate | (typeof NO_UPDATE & { readonly ok?: boolean; readonly error?: string })

type DescribedField =
  | 'appId'
  | 'channel'
  | 'currentVersion'
  | 'latestVersion'
  | 'platform'
  | 'releaseDate'
  | 'releaseNotes'

/** The describing fields are passed on as the service sent them; whoever updates checks them before use. */
export type CloudAppVersion = { readonly ok: boolean } & Readonly<Record<DescribedField, unknown>> & UpdatePart

export interface AppVersionNeeds {
  readonly client: Pick<CloudClient, 'signedInSession' | 'cloudFetch' | 'device'>
  readonly updateDownloadHosts: readonly string[]
}

const fail = refuse('UPDATE_METADATA_INVALID')
/**
 * Every falsy value, such as null, 0 or false, is treated as empty text, which lets callers add a
 * default with `||`.
 */
const given = (value: unknown) => scalarText(value || '')
const lowerCased = (value: unknown) => given(value).trim().toLowerCase()

/** Parts count by their leading digits only, so 1.2.3-beta.1 is above 1.2.3. */
export function compareAppVersions(left: unknown, right: unknown): number {
  // The pattern also matches nothing at all, and Number turns that empty text into 0, so no part
  // becomes NaN.
  const partsOf = (version: unknown) =>
    given(version)
      .split(/[.-]/)
      .map((part) => Number(/^\d*/.exec(part)?.[0]))
  const [leftParts, rightParts] = [partsOf(left), partsOf(right)]
  for (let place = 0; place < Math.max(leftParts.length, rightParts.length); place += 1) {
    // Parts are compared as numbers, so 1.10.0 beats 1.9.9 by 10 - 9 = 1. A missing part counts as
    // 0, which makes 1.2 equal to 1.2.0.
    const difference = (leftParts[place] ?? 0) - (rightParts[place] ?? 0)
    if (difference !== 0) return difference
  }
  return 0
}

export const isRemoteVersionNewer = (latest: unknown, current: unknown) => compareAppVersions(latest, current) > 0

/**
 * Throws at the first field that fails its check, so an offer is either complete or not made. Only
 * the size may be absent, and it is then left out of the result.
 */
function readOfferedUpdate(answer: UnknownRecord, hosts: readonly string[]): OfferedUpdate {
  const { reason, strategy } = asRecord(answer.differential)
  const sizeBytes = normalizeExpectedBytes(answer.sizeBytes)
  return {
    buildCommit: matching(lowerCased(answer.buildCommit), /^[0-9a-f]{40}$/, fail),
    signatureStatus: oneOf(lowerCased(answer.signatureStatus), ['trusted', 'unsigned'], fail),
    downloadUrl: assertTrustedUpdateDownloadUrl(answer.downloadUrl, '云端更新包地址', hosts),
    etag: assertStrongEtag(answer.etag),
    sha256: assertExpectedSha256(answer.sha256),
    ...(sizeBytes !== undefined && { sizeBytes }),
    differential: {
      enabled: false,
      reason: given(reason) || 'not_enabled',
      strategy: given(strategy) || 'nsis-blockmap',
    },
    updateAvailable: true,
  }
}

export function resolveUpdateMetadata(
  answer: UnknownRecord,
  currentVersion: unknown,
  latestVersion: unknown,
  hosts: readonly string[],
): UpdatePart {
  // Needs both a literal `true` and a strictly newer version; a text such as "true" or an equal
  // version means no update, which is not an error.
  if (answer.updateAvailable !== true || !isRemoteVersionNewer(latestVersion, currentVersion)) return NO_UPDATE
  // Turns a throw from any of the checks into null, so the caller gets the refusal below.
  const offered = orNull(() => readOfferedUpdate(answer, hosts))
  return offered ?? { ...NO_UPDATE, ok: false, error: '云端更新信息不完整或不安全，已停止更新提示。' }
}

export async function getCloudAppVersion(
  { client, updateDownloadHosts }: AppVersionNeeds,
  cloud: CloudSettings,
  input?: unknown,
): Promise<CloudAppVersion> {
  const request = asRecord(input)
  const session = client.signedInSession(cloud, request)
  // Empty values in the request give way to the device's own version and platform and to the
  // `unified` channel. These values also fill gaps in the answer, apart from the current version.
  const query = {
    appId: session.appId,
    channel: given(request.channel) || 'unified',
    currentVersion: given(request.currentVersion) || client.device.appVersion,
    platform: given(request.platform) || client.device.platform,
  }
  const options = { headers: NO_CACHE_HEADERS, timeoutMs: APP_VERSION_TIMEOUT_MS }
  const answer = asRecord(await client.cloudFetch(session, withQuery('/client/app-version', query), options))
  const currentVersion = answer.currentVersion || given(request.currentVersion)
  // Without a latest version the two are equal, the comparison gives 0 and no update is offered.
  const latestVersion = answer.latestVersion || currentVersion
  // The update part is spread last, so a refused offer replaces `ok: true` with `ok: false` while
  // the describing fields remain.
  return {
    ok: true,
    appId: answer.appId || query.appId,
    channel: answer.channel || query.channel,
    currentVersion,
    latestVersion,
    platform: answer.platform || query.platform,
    releaseDate: answer.releaseDate || '',
    releaseNotes: answer.releaseNotes || '',
    ...resolveUpdateMetadata(answer, currentVersion, latestVersion, updateDownloadHosts),
  }
}
