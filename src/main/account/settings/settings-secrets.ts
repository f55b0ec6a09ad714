/*
 * Keeps API keys and cloud tokens in one encrypted file beside the settings. Saving takes three
 * steps in a fixed order: persist writes the secrets and returns settings with their reference,
 * the caller then saves those settings, and finalize removes the sessions they no longer name. A
 * stop in between leaves surplus records, not a reference without one. Each operation reads the
 * file anew, so no state is held in memory.
 */
import { renameSync } from 'node:fs'
import { join } from 'node:path'
import type { HostSecrets } from '#desktop/host.ts'
import { UNREADABLE_SECRETS } from '#shared/bridge/settings.ts'
import { codedError, errorCode } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { asRecord, asText, isOneOf, isRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { withoutCloudCredentials } from '../cloud/credential-boundary.ts'
import { cloudFailure } from '../cloud/failures.ts'
import {
  hydrateCloudSession,
  prepareCloudSession,
  retainCurrentCloudSession,
  type CloudSessionSecrets,
} from '../cloud/stored-credentials.ts'
import { parseJson, readIfPresent, writeAndReadBack } from './json-file.ts'
import { collectModelSecrets, mapApiKeys, stripSettingsSecrets } from './secret-fields.ts'

const FILE_NAME = 'settings-secrets.json'
const BACKEND = 'system-keyring'

interface SecretsFile {
  /**
   * Both versions are read alike; persisting writes version 2.
   */
  readonly version: 1 | 2
  readonly backend?: string
  /** Encrypted API keys by name. */
  readonly secrets: Readonly<Record<string, unknown>>
  readonly cloudSessions: CloudSessionSecrets
}

export interface SettingsSecretsNeeds {
  readonly userDataPath: string
  readonly secrets: HostSecrets
}

export interface SettingsSecrets {
  readonly requireSafeStorage: () => void
  /** With `reauthenticate`, missing or unreadable cloud credentials read as signed out. */
  readonly hydrateSettingsSecrets: (
    settings: DesktopSettings,
    options?: { readonly reauthenticate?: boolean },
  ) => DesktopSettings
  /** Does nothing while they can be read, and throws while the keyring is only locked. */
  readonly setAsideUnreadableSecrets: () => void
  /** Answers the settings with the reference of their stored credentials. Keys of models that are gone are dropped. */
  readonly persistSettingsSecrets: (
    settings: DesktopSettings,
    options?: { readonly keepOtherKeys?: boolean },
  ) => DesktopSettings
  /** Drops the cloud credentials that the settings file no longer names. Never throws. */
  readonly finalizeSettingsSecrets: (settings: DesktopSettings) => void
}

function readSecretsFile(userDataPath: string): SecretsFile {
  const file = orNull(() => {
    const bytes = readIfPresent(join(userDataPath, FILE_NAME))
    const stored: UnknownRecord = bytes ? asRecord(parseJson(bytes)) : { version: 2, secrets: {} }
    // A file without sessions gets an empty set, but one where the field is present and null is
    // refused below.
    return 'cloudSessions' in stored ? stored : { ...stored, cloudSessions: {} }
  })
  const { version, secrets, cloudSessions } = asRecord(file)
  if (isOneOf(version, [1, 2]) && isRecord(secrets) && isRecord(cloudSessions)) {
    // Fields this code does not know are carried along, so pruning writes them back.
    return { ...file, version, secrets, cloudSessions: cloudSessions as CloudSessionSecrets }
  }
  throw cloudFailure('SETTINGS_SECRET_STORE_INVALID', '系统凭据文件无法安全读取，已保留原文件。')
}

export function createSettingsSecrets({ userDataPath, secrets: storage }: SettingsSecretsNeeds): SettingsSecrets {
  const readFile = () => readSecretsFile(userDataPath)
  const writeFile = (file: SecretsFile) =>
    writeAndReadBack(userDataPath, FILE_NAME, file, 'SETTINGS_SECRET_READBACK_MISMATCH')

  function requireSafeStorage(): void {
    if (!storage.isAvailable()) throw new Error('系统安全存储不可用，无法保存或读取登录凭据与 API Key。')
  }

  function encrypt(secret: string): string {
    requireSafeStorage()
    const bytes = storage.encrypt(secret)
    // Decrypting at once proves that the keyring can return the secret before the caller gives up
    // the plain text.
    if (storage.decrypt(bytes) !== secret) throw codedError('SETTINGS_SECRET_ENCRYPTION_MISMATCH')
    return Buffer.from(bytes).toString('base64')
  }

  /** Empty for a value that cannot be decrypted. */
  function decrypt(value: unknown): string {
    if (typeof value !== 'string') return ''
    // Checked outside orNull, so an unavailable keyring raises its own error and does not look
    // like a damaged value.
    requireSafeStorage()
    return asText(orNull(() => storage.decrypt(Buffer.from(value, 'base64'))))
  }

  /** An unreadable key fails the read: read as empty, it would be erased by the next write. */
  function decryptApiKey(entry: unknown): string {
    const apiKey = decrypt(asRecord(entry).value)
    if (apiKey === '')
      throw cloudFailure('SETTINGS_MODEL_SECRET_READ_FAILED', '保存的 API Key 无法安全读取，已保留原记录。')
    return apiKey
  }

  return Object.freeze<SettingsSecrets>({
    requireSafeStorage,

    hydrateSettingsSecrets(settings, { reauthenticate = false } = {}) {
      const file = readFile()
      // Every stored key is decrypted, even one that no model uses, so a single bad entry fails
      // the whole read. This happens before the try below, and `reauthenticate` does not excuse
      // it.
      const apiKeys = new Map(Object.entries(file.secrets).map(([name, entry]) => [name, decryptApiKey(entry)]))
      // A stored key wins over the one in the settings, which remains only where nothing is
      // stored.
      const withKeys = mapApiKeys(settings, (name, current) => apiKeys.get(name) ?? current)
      try {
        return hydrateCloudSession(withKeys, file, decrypt)
      } catch (error) {
        if (!reauthenticate || !isOneOf(errorCode(error), ['CLOUD_SECRET_READ_FAILED', 'CLOUD_SECRET_MISSING']))
          throw error
        // While a record is opened, an unavailable keyring also shows up as
        // CLOUD_SECRET_READ_FAILED. Checking again tells the two apart, so a locked keyring does
        // not pass for a sign-out.
        requireSafeStorage()
        return { ...withKeys, cloud: { ...withoutCloudCredentials(withKeys.cloud), credentialRef: '' } }
      }
    },

    persistSettingsSecrets(given, { keepOtherKeys = false } = {}) {
      // An invalid file throws here, before anything is encrypted or written over it.
      const current = readFile()
      const updatedAt = new Date().toISOString()
      const entries = [...collectModelSecrets(given)].map(([name, key]) => [name, { value: encrypt(key), updatedAt }])
      // New keys win over kept ones of the same name. Without `keepOtherKeys` the spread of false
      // adds nothing, and the file ends up with just the given keys.
      const secrets = { ...(keepOtherKeys && current.secrets), ...Object.fromEntries(entries) }
      const { settings, cloudSessions } = prepareCloudSession(given, current, encrypt, decrypt)
      // The sessions still include the earlier ones, because the settings file on disk may name
      // one of them until it is replaced.
      writeFile({ version: 2, backend: BACKEND, secrets, cloudSessions })

      // The tokens are stripped first, so the ones compared below can come only from the file just
      // written.
      const { accessToken, refreshToken } = hydrateCloudSession(
        stripSettingsSecrets(settings),
        readFile(),
        decrypt,
      ).cloud
      if (accessToken !== settings.cloud.accessToken || refreshToken !== settings.cloud.refreshToken) {
        throw codedError('CLOUD_SECRET_READBACK_MISMATCH')
      }
      // These settings still carry the plain secrets; they must be stripped before they go to the
      // settings file.
      return settings
    },

    setAsideUnreadableSecrets() {
      try {
        // Only API keys are tried. Cloud credentials that cannot be read do not move the file,
        // since a new sign-in replaces them.
        Object.values(readFile().secrets).forEach(decryptApiKey)
      } catch (error) {
        if (!isOneOf(errorCode(error), UNREADABLE_SECRETS)) throw error
        const path = join(userDataPath, FILE_NAME)
        // The time in the name keeps files set aside earlier. With the usual name free, the next
        // read starts from an empty store.
        renameSync(path, `${path}.damaged-${Date.now()}`)
      }
    },

    finalizeSettingsSecrets(settings) {
      try {
        const file = readFile()
        const pruned = retainCurrentCloudSession(file, settings)
        // Skips the write when nothing was pruned.
        if (JSON.stringify(pruned) !== JSON.stringify(file)) writeFile(pruned)
      } catch {
        // A failure leaves surplus records behind, which a later call can still remove.
        process.stderr.write('SETTINGS_SECRET_RETENTION_DEFERRED\n')
      }
    },
  })
}
