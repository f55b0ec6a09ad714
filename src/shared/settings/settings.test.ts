/*
 * Checks the section normalizers through normalizeSettings, and the remembered node choices
 * through their own functions. Each row of the first table pairs a stored value with the fields it
 * must yield, and a second pass over the result must change nothing. The second group feeds the
 * result of one write to the next, to show that accounts and kinds don't disturb each other.
 */
import { describe, expect, it } from 'vitest'
import { normalizeSettings } from './desktop-settings.ts'
import {
  captureManualNodeSelection,
  manualNodePreferenceScope,
  readManualNodePreference,
  rememberManualNodePreference,
} from './manual-node-preferences.ts'

/**
 * Fixed rules with / as the root, so the results don't depend on the system that the tests run on.
 */
const paths = { isAbsolute: (path: string) => path.startsWith('/'), resolve: (path: string) => path }
const normalize = (value: unknown) => normalizeSettings(value, { defaultCloudBaseUrl: 'https://cloud.test', paths })
const opacity = (panelBackgroundOpacity: number, panelBackgroundOpacityUserSet?: boolean) => ({
  agentChatLayout: { panelBackgroundOpacity, panelBackgroundOpacityUserSet },
})

it.each([
  [opacity(0.72), opacity(1, false)],
  [opacity(0.8), opacity(0.8, true)],
  [opacity(0.8, false), opacity(0.8, false)],
  [opacity(0.72, true), opacity(0.72, true)],
  [opacity(0.2, true), opacity(0.45, true)],
  [
    { agentChatLayout: { contentFontSize: 13.4, panelWidth: '700' } },
    { agentChatLayout: { contentFontSize: 14, panelWidth: 640 } },
  ],
  [
    { agentChatLayout: { floatingBounds: { x: -5, y: 10, width: 100, height: 9000 } } },
    { agentChatLayout: { floatingBounds: { x: 0, y: 10, width: 360, height: 8192 } } },
  ],
  [
    { developerDiagnosticsRetainCount: 250, assistantId: 'nobody' },
    { developerDiagnosticsRetainCount: 100, assistantId: 'olvenna' },
  ],
  [{ coreAssistant: { displayName: ' a \n b ' } }, { coreAssistant: { displayName: 'a b' } }],
  [{ taskSpending: null }, { taskSpending: { schema: 'assistant-material-limits-invalid' } }],
  [
    { storage: { cacheRoot: 'relative', cacheRootConfirmed: true, cacheMaxBytes: '67108864' } },
    { storage: { cacheRoot: '', cacheRootConfirmed: false, cacheMaxBytes: 67_108_864 } },
  ],
  [
    { manualNodePreferences: { version: 2, accounts: [] } },
    { manualNodePreferences: { version: 0, reason: 'unsupported', sourceVersion: 2 } },
  ],
])('reads %j, and reads the same again', (stored, expected) => {
  const settings = normalize(stored)
  // Compares just the fields named in the row; the defaults beside them are not checked.
  expect(settings).toMatchObject(expected)
  // The trip through JSON is that of saving and loading. A normalizer that altered its own output
  // would make the settings drift with each load.
  expect(normalize(JSON.parse(JSON.stringify(settings)))).toEqual(settings)
})

describe('remembered node choices', () => {
  // The empty lineId and the prompt must be dropped, as the selection expected below shows.
  const selection = captureManualNodeSelection('image', {
    modelId: 'm',
    specId: 's',
    lineId: '',
    aspectRatio: '2.39:1',
    prompt: 'x',
  })!
  const event = { source: 'user', kind: 'image', selection, rememberKind: false } as const
  const scopeOf = (baseUrl: string) => manualNodePreferenceScope({ baseUrl, appId: 'app', user: { id: 'u' } })

  it('are kept for each account, and only from the user', () => {
    const first = rememberManualNodePreference(undefined, scopeOf('https://cloud.test/'), {
      source: 'user',
      kind: 'text',
      rememberKind: true,
    })
    // The address lacks the final slash here, yet the write must reach the same account: lastKind
    // is still text, since this event has rememberKind false.
    const second = rememberManualNodePreference(first, scopeOf('https://cloud.test'), event)
    expect(readManualNodePreference(second, '["https://cloud.test","app","u"]')).toEqual({
      status: 'ready',
      lastKind: 'text',
      selections: { image: { modelId: 'm', specId: 's', aspectRatio: '2.39:1' } },
    })
    expect(readManualNodePreference(second, 'other').selections).toEqual({})
    // The same event from another source must leave the preferences as they were, without an entry
    // for the new scope.
    expect(rememberManualNodePreference(first, 'other', { ...event, source: 'assistant' })).toEqual(first)
  })

  // In order: preferences of version 2, the empty scope that an ftp address gives, an address as
  // model id, and a selection for text, which has no model choices.
  it.each([
    [{ version: 2 }, 'scope', event],
    [undefined, scopeOf('ftp://cloud.test'), event],
    [undefined, 'scope', { ...event, selection: { ...selection, modelId: 'https://x' } }],
    [undefined, 'scope', { ...event, kind: 'text' as const }],
  ])('refuse to write over %j for the scope %j', (stored, scope, refused) => {
    expect(() => rememberManualNodePreference(stored, scope, refused)).toThrow('MANUAL_NODE_PREFERENCES_INVALID')
  })
})
