import type { AssistantModelContextCapability } from '#shared/models/cloud/model-choice.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import type { StorageSettings } from '#shared/settings/storage-settings.ts'

export interface SettingsWriteOptions {
  /** Fills the API keys that the given settings leave blank from the stored ones. */
  readonly preserveStoredSecrets?: boolean
  /** Without it the stored `storage` block stays as it is. */
  readonly allowStorageWrite?: boolean
}

/** Every call reads the files afresh and is synchronous from start to end, so two writes never interleave. */
export interface SettingsStore {
  /** Secrets blank; needs no keyring. Never write this record back: that would erase the secrets. */
  readonly readStoredSettingsFromDisk: () => DesktopSettings
  /** Secrets restored; throws when one of them cannot be read. */
  readonly readSettingsFromDisk: (legacySettings?: unknown) => DesktopSettings
  /** For signing in: needs the keyring, and reads missing or unreadable cloud credentials as signed out. */
  readonly readSettingsForAuthentication: () => DesktopSettings
  /** Keeps secrets that can no longer be read under another name, so that the settings can be read without them. */
  readonly setAsideUnreadableSecrets: () => void
  /** Normalizes what it is given and answers the settings as they read back. */
  readonly writeSettingsToDisk: (settings: object, options?: SettingsWriteOptions) => DesktopSettings
  /** Merges the fields into the `storage` block. */
  readonly persistStorage: (patch: Partial<StorageSettings>) => StorageSettings
  readonly readAssistantModelContextCapability: () => AssistantModelContextCapability
}
