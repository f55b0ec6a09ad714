/*
 * Checks that remembering a node choice is applied to the settings as they are when the save runs,
 * not written over them from the copy shown earlier.
 */
import { expect, it } from 'vitest'
import type { PublicDesktopSettings } from '#shared/settings/desktop-settings.ts'
import {
  DEFAULT_MANUAL_NODE_PREFERENCES,
  manualNodePreferenceScope,
  rememberManualNodePreference,
} from '#shared/settings/manual-node-preferences.ts'
import { createStore } from '#shared/kit/store.ts'
import { createNodePreferences } from './node-preferences.ts'

it('does not bring back a choice that a save before its own has forgotten', () => {
  const cloud = { baseUrl: 'https://service.example', appId: 'app', user: { id: 'u' } }
  const manualNodePreferences = rememberManualNodePreference(undefined, manualNodePreferenceScope(cloud), {
    source: 'user',
    kind: 'image',
    selection: { modelId: 'old', specId: '1k' },
    rememberKind: true,
  })
  const shown = { cloud, manualNodePreferences } as PublicDesktopSettings
  // The shown settings still hold the old image choice, while those on disk have lost it.
  const onDisk = { ...shown, manualNodePreferences: DEFAULT_MANUAL_NODE_PREFERENCES }
  let saved: object = {}
  const preferences = createNodePreferences({
    ...createStore(shown),
    // Hands the change the settings on disk, as a save waiting behind another would find them, and
    // keeps what it returns.
    update: async (change) => Boolean((saved = change(onDisk))),
  })
  // Needs no await: remember runs synchronously up to its save, and this update calls the change
  // at once.
  preferences.remember({ source: 'user', kind: 'text', rememberKind: true })
  expect(saved).toHaveProperty('manualNodePreferences.accounts.0.lastKind', 'text')
  expect(saved).toHaveProperty('manualNodePreferences.accounts.0.selections', {})
})
