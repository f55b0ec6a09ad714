/*
 * Holds the page's copy of the desktop settings and writes changes through the bridge. An update
 * waits its turn, reads the stored settings, lays the change over them, saves, and puts what the
 * save returned into the store. Adopting a session takes neither the queue nor the disk: it
 * replaces only the cloud part of the copy in memory.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { PublicCloudSession } from '#shared/models/cloud/cloud-settings.ts'
import type { PublicDesktopSettings } from '#shared/settings/desktop-settings.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { createQueue } from '#shared/kit/waiting.ts'
import type { SettingsAccess } from '#pages/canvas/core/workspace-host.ts'
import type { Toasts } from '#pages/ui/toasts.tsx'
import { userSentence } from '#pages/ui/user-sentence.ts'

export interface Settings extends SettingsAccess {
  /** True while a change is on its way to the disk. */
  readonly saving: ReadableStore<boolean>
  readonly adoptSession: (cloud: PublicCloudSession) => void
}

export interface SettingsNeeds {
  readonly bridge: Pick<DesktopBridge, 'getSettings' | 'saveSettings'>
  readonly toasts: Toasts
  readonly initial: PublicDesktopSettings
}

export function createSettings({ bridge, toasts, initial }: SettingsNeeds): Settings {
  const { getSnapshot, subscribe, set } = createStore(initial)
  const saving = createStore(false)
  // A save replaces the whole record, so changes take turns and each starts from a fresh read.
  const inTurn = createQueue()

  // Resolves to false where it fails instead of rejecting, so callers have to look at the result;
  // the store then keeps its former value.
  const apply: SettingsAccess['update'] = async (change) => {
    saving.set(true)
    try {
      const { settings } = await bridge.getSettings()
      // The merge is shallow: a change to something nested has to return its whole top-level
      // group, as the model catalogue does with model.
      const saved = await bridge.saveSettings({ ...settings, ...change(settings) }, { preserveStoredSecrets: true })
      set(saved.settings)
      return true
    } catch (error) {
      toasts.show({ tone: 'failure', text: userSentence(error, '设置没有保存，请重试。') })
      return false
    } finally {
      saving.set(false)
    }
  }

  return Object.freeze<Settings>({
    getSnapshot,
    subscribe,
    update: (change) => inTurn(() => apply(change)),
    saving,
    adoptSession: (cloud) => set({ ...getSnapshot(), cloud }),
  })
}
