/*
 * Builds the question put to the update service and sends it. The application id and platform
 * constants come from the updater's own modules, while the version and channel come from the
 * package, with the installation's version and the official channel standing in when the package
 * names none. The environment and platform checks run before the settings are read, so a refused
 * request never reads the restored secrets.
 */
import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import type { CloudAppVersion } from '#main/account/cloud/app-version.ts'
import { bindCloudSession } from '#main/account/cloud/credential-boundary.ts'
import type { PackageChannelInfo } from '#main/account/settings/package-channel.ts'
import type { Installation } from '#main/platform/installation.ts'
import { OFFICIAL_UPDATE_APP_ID, OFFICIAL_UPDATE_CHANNEL } from '../protocol.ts'
import { assertPackagedUpdateEnvironment, canonicalUpdateChannel, OFFICIAL_UPDATE_PLATFORM } from './candidate.ts'
import { parseStrictVersion } from './strict-version.ts'

export interface UpdateQueryNeeds {
  readonly installation: Pick<Installation, 'isPackaged' | 'updatePlatform' | 'version'>
  readonly getPackageChannelInfo: () => Pick<PackageChannelInfo, 'appVersion' | 'channel'>
  /** Secrets restored. */
  readonly readSettingsFromDisk: () => { readonly cloud: CloudSettings }
  readonly getCloudAppVersion: (cloud: CloudSettings, request: object) => Promise<CloudAppVersion>
  readonly defaultCloudBaseUrl: string
}

/** Who asks for an update. */
export interface UpdateQueryContext {
  readonly appId: typeof OFFICIAL_UPDATE_APP_ID
  readonly channel: typeof OFFICIAL_UPDATE_CHANNEL
  readonly currentVersion: string
  readonly platform: string
}

/**
 * The version must pass the strict pattern, so an unreadable one throws here before a request is
 * made. The install run calls this again to check the offer against the same values.
 */
export function trustedQueryContext({ installation, getPackageChannelInfo }: UpdateQueryNeeds): UpdateQueryContext {
  const { appVersion, channel } = getPackageChannelInfo()
  return Object.freeze({
    appId: OFFICIAL_UPDATE_APP_ID,
    currentVersion: parseStrictVersion(appVersion || installation.version, '当前客户端版本').text,
    channel: canonicalUpdateChannel(channel || OFFICIAL_UPDATE_CHANNEL),
    platform: installation.updatePlatform,
  })
}

/** Always asks the canonical service, for this application. */
export async function queryTrustedAppUpdate(needs: UpdateQueryNeeds): Promise<CloudAppVersion> {
  assertPackagedUpdateEnvironment(needs.installation)
  const { appId, channel, currentVersion, platform } = trustedQueryContext(needs)
  if (platform !== OFFICIAL_UPDATE_PLATFORM) throw new Error('当前平台不支持正式客户端更新。')
  const { cloud } = needs.readSettingsFromDisk()
  const baseUrl = needs.defaultCloudBaseUrl
  // Stored settings keep their own id and address, and the defaults fill in blank ones. The
  // authority below ignores the settings, and it is the authority that is spread into the request.
  const session = { ...cloud, appId: cloud.appId || appId, baseUrl: cloud.baseUrl || baseUrl }
  const authority = { appId, baseUrl }
  return needs.getCloudAppVersion(bindCloudSession(session, authority), {
    ...authority,
    channel,
    currentVersion,
    platform,
  })
}
