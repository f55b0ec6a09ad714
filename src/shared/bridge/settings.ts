import type { ModelEndpoint } from '#shared/models/cloud/model-pool-types.ts'
import type { PublicDesktopSettings } from '#shared/settings/desktop-settings.ts'
import { request, type Result } from './channel.ts'

export interface SettingsSnapshot {
  readonly settings: PublicDesktopSettings
  readonly runtime: {
    /** Of the running process; the setting of that name counts from the next start. */
    readonly hardwareAccelerationEnabled: boolean
    readonly gpuFeatureStatus: Readonly<Record<string, string>>
  }
}

export interface SaveSettingsOptions {
  /** Without it, a blank API key removes the stored one. */
  readonly preserveStoredSecrets?: boolean
}

/** Codes of a failed read that trying again cannot mend: the keyring that the stored secrets need is gone, or their file. */
export const UNREADABLE_SECRETS = ['SETTINGS_SECRET_STORE_INVALID', 'SETTINGS_MODEL_SECRET_READ_FAILED'] as const

export type DetectedModels = Result<
  { readonly endpoint: string; readonly models: readonly string[] },
  { readonly models: readonly [] }
>

export const SETTINGS_CHANNELS = Object.freeze({
  /** API keys in a page's own settings of earlier versions are taken over where none is stored. */
  getSettings: request<[legacySettings?: unknown], SettingsSnapshot>('desktop:get-settings'),
  /** Replaces the whole record, except `storage` and all of `cloud` but its two switches. */
  saveSettings: request<[settings: PublicDesktopSettings, options?: SaveSettingsOptions], SettingsSnapshot>(
    'desktop:save-settings',
  ),
  /** After one of `UNREADABLE_SECRETS`: the user signs in again and gives the API keys anew. Their old file is kept. */
  setAsideSecrets: request<[], void>('desktop:set-aside-secrets'),
  /** Asks an endpoint of the user's own for its models. */
  detectModels: request<[Pick<ModelEndpoint, 'protocol' | 'baseUrl' | 'apiKey'>], DetectedModels>(
    'desktop:detect-models',
  ),
})
