import { equalValues } from '#shared/canvas/scene/freeze.ts'
import { orNull } from '#shared/kit/records.ts'
import {
  manualNodePreferenceScope,
  readManualNodePreference,
  rememberManualNodePreference,
  type ManualNodeEvent,
  type ManualNodePreference,
  type StoredManualNodePreferences,
} from '#shared/settings/manual-node-preferences.ts'
import type { SettingsAccess } from './workspace-host.ts'

/** The kind of node that the signed-in user made last, and the model choices last made for each kind. */
export interface NodePreferences {
  readonly getSnapshot: () => ManualNodePreference
  readonly remember: (event: ManualNodeEvent) => void
}

export function createNodePreferences(settings: SettingsAccess): NodePreferences {
  /** What is on its way to the disk counts already. */
  let unsaved: StoredManualNodePreferences | null = null
  const stored = () => unsaved ?? settings.getSnapshot().manualNodePreferences
  const scope = () => manualNodePreferenceScope(settings.getSnapshot().cloud)

  async function remember(event: ManualNodeEvent, account: string): Promise<void> {
    const withEvent = (before: StoredManualNodePreferences) =>
      orNull(() => rememberManualNodePreference(before, account, event)) ?? before
    const next = withEvent(stored())
    if (equalValues(next, stored())) return
    unsaved = next
    // An earlier save, such as that of a new default model, may change the record before this one has its turn.
    await settings.update((latest) => ({ manualNodePreferences: withEvent(latest.manualNodePreferences) }))
    if (unsaved === next) unsaved = null
  }

  return Object.freeze<NodePreferences>({
    getSnapshot: () => readManualNodePreference(stored(), scope()),
    remember: (event) => void remember(event, scope()),
  })
}
