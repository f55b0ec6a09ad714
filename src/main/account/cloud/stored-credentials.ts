/*
 * Moves the cloud tokens between settings in memory and encrypted records that are found by a
 * random reference. Preparing reuses or adds a record, hydrating puts its tokens back, and
 * retaining cuts the records down to the one in use. Nothing is written here, so the caller must
 * store the records before the settings that name them, and prune last.
 */
import { randomUUID } from 'node:crypto'
import { type CloudSettings, isCredentialRef } from '#shared/models/cloud/cloud-settings.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import { credentialServiceBase, withoutCloudCredentials } from './credential-boundary.ts'
import { cloudFailure } from './failures.ts'

// The settings file holds only a reference; the credentials lie encrypted in the secrets file, bound to the
// address and app that issued them.

export interface CloudSessionSecret {
  readonly value: string
  readonly updatedAt: string
}

export type CloudSessionSecrets = Readonly<Record<string, CloudSessionSecret>>

interface SecretStore {
  readonly cloudSessions?: CloudSessionSecrets
}

interface WithCloud {
  readonly cloud: CloudSettings
}

type Cipher = (text: string) => string

const scopeOf = (cloud: CloudSettings) => JSON.stringify([credentialServiceBase(cloud.baseUrl), cloud.appId])

function recordOf({ credentialRef }: CloudSettings, store: SecretStore): CloudSessionSecret | undefined {
  return isCredentialRef(credentialRef) ? store.cloudSessions?.[credentialRef] : undefined
}

function openRecord(record: CloudSessionSecret, decrypt: Cipher) {
  // A failed decryption, text that is not JSON and a missing field all end in the one error below.
  const { scope, accessToken, refreshToken } = asRecord(orNull((): unknown => JSON.parse(decrypt(record.value))))
  if (typeof scope === 'string' && typeof accessToken === 'string' && typeof refreshToken === 'string') {
    // The order of these fields matters: prepareCloudSession compares this object as JSON with
    // text built in the same order.
    return { scope, accessToken, refreshToken }
  }
  throw cloudFailure('CLOUD_SECRET_READ_FAILED', '保存的登录凭据无法安全读取，请检查系统安全存储。')
}

/**
 * The settings with the reference of their credentials, and the records to store before them.
 * Older records stay: they are needed until the settings file names the new one.
 */
export function prepareCloudSession<Settings extends WithCloud>(
  settings: Settings,
  store: SecretStore,
  encrypt: Cipher,
  decrypt: Cipher,
): { readonly settings: Settings; readonly cloudSessions: CloudSessionSecrets } {
  const { cloud } = settings
  const { accessToken, refreshToken } = cloud
  const prepared = (credentialRef: string, added: CloudSessionSecrets = {}) => ({
    settings: { ...settings, cloud: { ...cloud, credentialRef } },
    cloudSessions: { ...store.cloudSessions, ...added },
  })
  // Signed out, the reference is cleared and nothing is encrypted, so this path needs no cipher.
  if (!accessToken && !refreshToken) return prepared('')

  const desired = JSON.stringify({ scope: scopeOf(cloud), accessToken, refreshToken })
  const current = recordOf(cloud, store)
  // An unreadable current record throws here, so it is not silently replaced by a new one.
  if (current && JSON.stringify(openRecord(current, decrypt)) === desired) return prepared(cloud.credentialRef)
  // Rotated tokens or another scope get a fresh reference, which leaves the old record valid if
  // the settings are not saved afterwards.
  const credentialRef = randomUUID()
  return prepared(credentialRef, { [credentialRef]: { value: encrypt(desired), updatedAt: new Date().toISOString() } })
}

export function hydrateCloudSession<Settings extends WithCloud>(
  settings: Settings,
  store: SecretStore,
  decrypt: Cipher,
): Settings {
  const { cloud } = settings
  if (!isCredentialRef(cloud.credentialRef)) return settings
  const record = recordOf(cloud, store)
  if (!record) throw cloudFailure('CLOUD_SECRET_MISSING', '登录凭据记录缺失，请重新登录。')
  const { scope, ...credentials } = openRecord(record, decrypt)
  // Tokens saved for one address and app are not handed to another: if the settings now point
  // elsewhere, the result is signed out.
  if (scope === scopeOf(cloud)) return { ...settings, cloud: { ...cloud, ...credentials } }
  return { ...settings, cloud: { ...withoutCloudCredentials(cloud), credentialRef: '' } }
}

export function retainCurrentCloudSession<Store extends SecretStore>(store: Store, { cloud }: WithCloud): Store {
  const record = recordOf(cloud, store)
  // If the reference finds no record, the result holds no sessions at all.
  return { ...store, cloudSessions: record ? { [cloud.credentialRef]: record } : {} }
}
