/*
 * Stands between the stored cloud settings and the pages. On the way out, the tokens and the
 * credential reference give way to a keyed digest and two flags. On the way in, the stored cloud
 * block is the base, and input that carries credentials is refused before anything is merged.
 */
import { createHmac, randomBytes } from 'node:crypto'
import type { CloudSettings, PublicCloudSession } from '#shared/models/cloud/cloud-settings.ts'
import { asRecord, isRecord, type UnknownRecord } from '#shared/kit/values.ts'

/** Never stored, so that a session id says nothing across restarts. */
const PROJECTION_KEY = randomBytes(32)

/** Changes whenever the credentials rotate, move or end. It never leaves the main process. */
export function privateSessionIdentity(cloud: Partial<CloudSettings>): string {
  // An array in JSON keeps the borders between the parts, so "ab" and "c" differ from "a" and
  // "bc". A missing part counts as blank text.
  return JSON.stringify([cloud.baseUrl, cloud.appId, cloud.accessToken, cloud.refreshToken].map((part) => part ?? ''))
}

export function publicCloudSession(cloud: CloudSettings): PublicCloudSession {
  // The rest pattern lets through what is not named, so a new secret field of the cloud settings
  // must be taken out here too.
  const { accessToken, refreshToken, credentialRef: _credentialRef, ...visible } = cloud
  const digest = () => createHmac('sha256', PROJECTION_KEY).update(privateSessionIdentity(cloud)).digest('hex')
  return {
    ...visible,
    session: {
      id: accessToken || refreshToken ? digest() : '',
      hasAccessCredential: Boolean(accessToken),
      hasRefreshCredential: Boolean(refreshToken),
    },
  }
}

export function publicDesktopSettings<Settings extends { readonly cloud: CloudSettings }>(
  settings: Settings,
): Omit<Settings, 'cloud'> & { readonly cloud: PublicCloudSession } {
  return { ...settings, cloud: publicCloudSession(settings.cloud) }
}

export interface RendererSettingsInput {
  readonly settings: UnknownRecord & { readonly cloud: CloudSettings }
  readonly options: { readonly preserveStoredSecrets: boolean }
}

export const booleanOr = (value: unknown, fallback: boolean): boolean => (typeof value === 'boolean' ? value : fallback)

/** Of the cloud block a page may change the two preferences and nothing else. */
export function rendererSettingsInput(
  input: unknown,
  stored: { readonly cloud: CloudSettings },
  options?: unknown,
): RendererSettingsInput {
  if (!isRecord(input)) throw new Error('SETTINGS_INPUT_INVALID')
  const sent = asRecord(input.cloud)
  const { allowStorageWrite, preserveStoredSecrets } = asRecord(options)
  // The test is for truthy values, so blank credential fields do not refuse a save.
  if (sent.accessToken || sent.refreshToken || sent.credentialRef || allowStorageWrite === true) {
    throw new Error('SETTINGS_AUTHORITY_WRITE_FORBIDDEN')
  }
  const cloud = {
    ...stored.cloud,
    autoLoginEnabled: booleanOr(sent.autoLoginEnabled, stored.cloud.autoLoginEnabled),
    rememberAccountEnabled: booleanOr(sent.rememberAccountEnabled, stored.cloud.rememberAccountEnabled),
  }
  // The merged block comes after the spread and so replaces the one that was sent. Anything but a
  // literal true counts as no wish to preserve secrets.
  return { settings: { ...input, cloud }, options: { preserveStoredSecrets: preserveStoredSecrets === true } }
}
