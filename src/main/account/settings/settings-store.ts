/*
 * Keeps the desktop settings in one JSON file without their secrets, which go to a separate
 * secrets store, and joins the two on reading. A read takes the file through `readFile` and the
 * joined record through `restoreSecrets`; a write normalizes its value, passes it to `replaceFile`
 * and reads the result back. The calls share `lastRead` and `lastRestored`: `readFile` hands out
 * the same object for unchanged contents, and `restoreSecrets` recognizes it by identity. A read
 * can also write, when it meets secrets in plain form.
 */
import path from 'node:path'
import { sha256 } from '#primitives'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { resolveAssistantModelContextCapability } from '#shared/models/cloud/model-choice.ts'
import { orNull } from '#shared/kit/records.ts'
import { normalizeSettings, type DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { isRecord } from '#shared/kit/values.ts'
import { writeScopedBytesDurable } from '#main/platform/files/scoped-files.ts'
import { readDeployment } from '../cloud/deployment.ts'
import { parseJson, readIfPresent, writeAndReadBack } from './json-file.ts'
import {
  collectModelSecrets,
  hasSettingsSecrets,
  mergeLegacySettingsSecrets,
  stripSettingsSecrets,
} from './secret-fields.ts'
import { createSettingsSecrets, type SettingsSecretsNeeds } from './settings-secrets.ts'
import type { SettingsStore, SettingsWriteOptions } from './store-interface.ts'

const FILE_NAME = 'settings.json'

export interface SettingsStoreNeeds extends SettingsSecretsNeeds {
  /** The deployment's unless given. */
  readonly defaultCloudBaseUrl?: string
}

interface SettingsFile {
  readonly settings: DesktopSettings
  /** The contents of a file that holds no settings record; its settings are the defaults. */
  readonly damagedBytes: Buffer | null
}

export function createDesktopSettingsStore(needs: SettingsStoreNeeds): SettingsStore {
  const { userDataPath, defaultCloudBaseUrl = readDeployment().defaultCloudBaseUrl } = needs
  const secrets = createSettingsSecrets(needs)
  const normalize = (value: unknown) => normalizeSettings(value, { defaultCloudBaseUrl, paths: path })

  // Every check of a running generation reads the settings, which hold the whole model catalogue. The files are read
  // each time; only what was made of unchanged contents is kept.
  let lastRead: { readonly bytes: Buffer | null; readonly file: SettingsFile } | undefined
  let lastRestored:
    | { readonly file: SettingsFile; readonly secretsDigest: string; readonly settings: DesktopSettings }
    | undefined

  function readFile(): SettingsFile {
    const bytes = readIfPresent(path.join(userDataPath, FILE_NAME))
    // Returning the same object matters, not just equal settings, because `restoreSecrets`
    // compares files by identity. A missing file never matches, so its defaults are made anew on
    // each call.
    if (bytes && lastRead?.bytes?.equals(bytes)) return lastRead.file
    const stored = bytes && orNull(() => parseJson(bytes))
    // Frozen because later calls share it. A file holding just `3` parses but is no record, so its
    // bytes are kept as damaged; a missing file has null bytes and so does not count as damaged.
    const file = { settings: deepFreeze(normalize(stored)), damagedBytes: isRecord(stored) ? null : bytes }
    lastRead = { bytes, file }
    return file
  }

  function restoreSecrets(file: SettingsFile, legacySettings: unknown): DesktopSettings {
    const merged = mergeLegacySettingsSecrets(secrets.hydrateSettingsSecrets(file.settings), legacySettings)
    // The secrets can change while the settings file stays the same, so the file's identity alone
    // would let a stale key be answered. The digest is taken after the merge and so covers the
    // legacy secrets too.
    const secretsDigest = sha256(JSON.stringify([merged.cloud, ...collectModelSecrets(merged)]))
    if (lastRestored?.file !== file || lastRestored.secretsDigest !== secretsDigest)
      lastRestored = { file, secretsDigest, settings: deepFreeze(normalize(merged)) }
    return lastRestored.settings
  }

  function keepDamagedFile(bytes: Buffer): void {
    // Named by its contents, so the same damaged file met twice gives one copy, and a different
    // one does not overwrite it.
    const name = `settings.damaged-${sha256(bytes).slice(0, 12)}.json`
    writeScopedBytesDurable(userDataPath, path.join(userDataPath, name), bytes)
  }

  /**
   * Secrets first, then the file that names them, then the pruning: a crash between two steps leaves a usable pair.
   * A damaged file says nothing about which secrets are still wanted, so replacing one drops none.
   */
  function replaceFile({ damagedBytes }: SettingsFile, settings: DesktopSettings): DesktopSettings {
    // The copy comes before anything is replaced: if it throws, the damaged file is still in
    // place.
    if (damagedBytes) keepDamagedFile(damagedBytes)
    const persisted = secrets.persistSettingsSecrets(settings, { keepOtherKeys: damagedBytes !== null })
    writeAndReadBack(userDataPath, FILE_NAME, normalize(stripSettingsSecrets(persisted)), 'SETTINGS_READBACK_MISMATCH')
    if (!damagedBytes) secrets.finalizeSettingsSecrets(persisted)
    return persisted
  }

  function readSettingsFromDisk(legacySettings?: unknown): DesktopSettings {
    const file = readFile()
    const restored = restoreSecrets(file, legacySettings)
    // Secrets found in plain form are moved at once, by a write within the read. The new file is
    // stripped of them, so the next read writes nothing unless legacy secrets are passed again.
    const holdsPlainSecrets = hasSettingsSecrets(file.settings) || hasSettingsSecrets(legacySettings)
    return holdsPlainSecrets ? replaceFile(file, restored) : restored
  }

  function writeSettingsToDisk(value: object, options: SettingsWriteOptions = {}): DesktopSettings {
    const given = normalize(value)
    const settings = options.preserveStoredSecrets ? mergeLegacySettingsSecrets(given, readSettingsFromDisk()) : given
    // Read after the line above, which may itself have replaced the file; read earlier, it could
    // still count as damaged.
    const file = readFile()
    replaceFile(file, options.allowStorageWrite === true ? settings : { ...settings, storage: file.settings.storage })
    return readSettingsFromDisk()
  }

  return Object.freeze<SettingsStore>({
    readSettingsFromDisk,
    writeSettingsToDisk,
    readStoredSettingsFromDisk: () => readFile().settings,

    // Goes past `restoreSecrets`, so what is read as signed out here never lands in
    // `lastRestored`.
    readSettingsForAuthentication() {
      secrets.requireSafeStorage()
      return normalize(secrets.hydrateSettingsSecrets(readFile().settings, { reauthenticate: true }))
    },

    setAsideUnreadableSecrets: secrets.setAsideUnreadableSecrets,
    persistStorage(patch) {
      // Starts from the restored settings because the whole record is written back; the stored
      // one, with its blanks, would erase the secrets.
      const settings = readSettingsFromDisk()
      const storage = { ...settings.storage, ...patch }
      return writeSettingsToDisk({ ...settings, storage }, { allowStorageWrite: true }).storage
    },

    readAssistantModelContextCapability() {
      const { model, cloud } = readFile().settings
      return resolveAssistantModelContextCapability(model, cloud)
    },
  })
}
