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
  /** Asks an endpoint of the user's own for its models. */
  detectModels: request<[Pick<ModelEndpoint, 'protocol' | 'baseUrl' | 'apiKey'>], DetectedModels>(
    'desktop:detect-models',
  ),
})
