/*
 * Answers the settings requests of the pages. Reads and saves both end in one snapshot, which
 * swaps the cloud block for its public projection, and what a page sends is checked against the
 * stored settings before it is written. The hardware acceleration choice is applied apart from
 * this, before the host is ready.
 */
import type { HostApplication } from '#desktop/host.ts'
import { SETTINGS_CHANNELS, type SettingsSnapshot } from '#shared/bridge/settings.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { detectModelCatalog } from '../cloud/endpoint-models.ts'
import { publicDesktopSettings, rendererSettingsInput } from '../cloud/session-projection.ts'
import type { Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { SettingsStore } from './store-interface.ts'

export interface SettingsNeeds {
  readonly application: Pick<HostApplication, 'isHardwareAccelerated'>
  readonly registrar: Pick<Registrar, 'handle'>
  readonly settings: Pick<
    SettingsStore,
    'readSettingsFromDisk' | 'readSettingsForAuthentication' | 'setAsideUnreadableSecrets' | 'writeSettingsToDisk'
  >
}

/** Before the host is ready. A settings file that cannot be read just now does not stop the start. */
export function applyHardwareAcceleration(
  application: Pick<HostApplication, 'configure'>,
  store: Pick<SettingsStore, 'readStoredSettingsFromDisk'>,
): void {
  // Only a stored false changes the host; a failed read or a missing value leaves its default.
  if (orNull(store.readStoredSettingsFromDisk)?.hardwareAcceleration === false) {
    application.configure({ hardwareAcceleration: false })
  }
}

export function registerSettings({ application, registrar, settings: store }: SettingsNeeds): void {
  // Settings must leave through here, since this is where the cloud tokens are taken out. The
  // projection covers the cloud block alone, and both runtime values come from the same flag.
  function snapshot(settings: DesktopSettings): SettingsSnapshot {
    const hardwareAccelerationEnabled = application.isHardwareAccelerated()
    const gpuFeatureStatus = { acceleration: hardwareAccelerationEnabled ? 'enabled' : 'disabled' }
    return { settings: publicDesktopSettings(settings), runtime: { hardwareAccelerationEnabled, gpuFeatureStatus } }
  }

  /** Credentials that are lost with the keyring must not keep the user out: the page then asks for a new sign-in. */
  function readForPage(legacy: unknown): DesktopSettings {
    try {
      return store.readSettingsFromDisk(legacy)
    } catch (error) {
      // Unreadable API keys are not in this list, so that error reaches the page, which can then
      // ask for setAsideSecrets.
      if (!isOneOf(errorCode(error), ['CLOUD_SECRET_READ_FAILED', 'CLOUD_SECRET_MISSING'])) throw error
      return store.readSettingsForAuthentication()
    }
  }

  registrar.handle(SETTINGS_CHANNELS.getSettings, (_event, legacy) => snapshot(readForPage(legacy)))
  // Passed without its object, so the store's function must not rely on `this`.
  registrar.handle(SETTINGS_CHANNELS.setAsideSecrets, store.setAsideUnreadableSecrets)
  registrar.handle(SETTINGS_CHANNELS.saveSettings, (_event, sent, sentOptions) => {
    // This read has no fallback as in readForPage: a save fails while the stored credentials
    // cannot be read, rather than build on a signed-out state.
    const { settings, options } = rendererSettingsInput(sent, store.readSettingsFromDisk(), sentOptions)
    return snapshot(store.writeSettingsToDisk(settings, options))
  })
  registrar.handle(SETTINGS_CHANNELS.detectModels, (_event, endpoint) => detectModelCatalog(endpoint))
}
