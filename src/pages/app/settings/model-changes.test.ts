/*
 * Checks that a model chosen in the settings is the one a new canvas node gets, and that the
 * settings show the same. Intents are applied one after another to a common start state, and the
 * result is read in two ways: through a node made from the page catalog and through
 * `listSquareModelGroups`. Further tests cover a node's last choice, a model that is not offered,
 * and the price text of specs billed by duration.
 */
import { expect, it } from 'vitest'
import { createDefaultImageNode } from '#shared/canvas/nodes/default-nodes.ts'
import { normalizeCloudSettings, type PublicCloudSession } from '#shared/models/cloud/cloud-settings.ts'
import { normalizeModelConfig } from '#shared/models/cloud/model-pool.ts'
import { readDefaultPreference } from '#shared/models/cloud/model-preferences.ts'
import { listPageCatalogModels } from '#shared/generation/catalog/page-catalog.ts'
import { manualNodePreferenceScope, rememberManualNodePreference } from '#shared/settings/manual-node-preferences.ts'
import type { ModelIntent } from '#shared/bridge/squares.ts'
import { changeOfModelIntent } from './model-changes.ts'
import { listSquareModelGroups, type ModelSettings } from './square-models.ts'

const specs = (...ids: string[]) => ids.map((id) => ({ id, label: id, billingMode: 'fixed', salePoints: 1 }))
/**
 * `binding` comes last, so an item can add to the cloud part or replace fields of it. Both default
 * specs are "1k", the spec expected below whenever no usable one was chosen.
 */
const item = (id: string, binding: object) => ({
  id,
  model: id,
  capability: 'image',
  accessType: 'cloud',
  cloud: { appId: 'app', modelId: id, endpoint: '/run', defaultSpecId: '1k', legacyDefaultSpecId: '1k', ...binding },
})
/**
 * One model without lines, one whose line the user selects, with "stable" first, and a test model
 * that should not be listed.
 */
const ITEMS = [
  item('plain', { specs: specs('1k', '2k') }),
  item('routed', {
    routingMode: 'user_select',
    lineOptions: ['stable', 'cheap'].map((id) => ({ id, name: id, specs: specs('1k', '2k') })),
  }),
  item('trial', { specs: specs('1k'), isTestModel: true }),
]
const cloud = normalizeCloudSettings({ user: { id: 'u', displayName: 'u' } }) as unknown as PublicCloudSession
/**
 * Names "2k" on purpose: it differs from the default "1k", so a remembered choice can be told from
 * a fallback.
 */
const selection = { modelId: 'plain', specId: '2k' }
const START: ModelSettings = {
  cloud,
  model: normalizeModelConfig({ pool: { items: ITEMS, defaults: { image: 'plain' } } }),
  manualNodePreferences: rememberManualNodePreference(undefined, manualNodePreferenceScope(cloud), {
    source: 'user',
    kind: 'image',
    selection,
    rememberKind: true,
  }),
}

/**
 * Each intent sees the settings that the one before it left, and its change is laid over them.
 * Without intents the result is `START`.
 */
const after = (...intents: ModelIntent[]) =>
  intents.reduce((settings, intent) => ({ ...settings, ...changeOfModelIntent(settings, intent) }), START)
/**
 * A line or spec that is left out stays undefined, which leaves it to the code under test to fill
 * in.
 */
const choose = (modelId: string, lineId?: string, specId?: string) =>
  ({ action: 'make-default', modelId, lineId, specId }) as const
const hide = (modelId: string) => ({ action: 'remove-model', modelId }) as const

// Each row has a name, the intents and the expected model, line and spec. Choosing "routed" again
// brings back its earlier "cheap" and "2k", whereas an unknown line falls back to "stable" and
// also drops the "2k" chosen with it. Hiding the default hands its place to "plain".
it.each<[string, ModelIntent[], (string | undefined)[]]>([
  ['a line and a spec', [choose('routed', 'cheap', '2k')], ['routed', 'cheap', '2k']],
  ['a hidden model', [hide('routed'), choose('routed')], ['routed', 'stable', '1k']],
  ['a model again', [choose('routed', 'cheap', '2k'), choose('plain'), choose('routed')], ['routed', 'cheap', '2k']],
  ['a spec that is gone', [choose('plain', undefined, '8k')], ['plain', undefined, '1k']],
  ['a line that is gone', [choose('routed', 'closed', '2k')], ['routed', 'stable', '1k']],
  ['to hide the default', [choose('routed'), hide('routed')], ['plain', undefined, '1k']],
])('shows as the default what a new node gets after choosing %s', (_, intents, expected) => {
  const settings = after(...intents)
  // Built from the catalog and not from the settings view, so that the two have to agree on the
  // same expected values.
  const { data } = createDefaultImageNode('new', { x: 0, y: 0 }, listPageCatalogModels(settings.model, 'image'))
  const shown = listSquareModelGroups(settings)[0]?.defaultChoice
  expect([data.modelId, data.lineId, data.specId]).toEqual(expected)
  expect([shown?.modelId, shown?.lineId, shown?.specId]).toEqual(expected)
})

it("tells of a node's last choice until a default is chosen, which also becomes the general one of its kind", () => {
  expect(listSquareModelGroups(START)[0]?.lastChoice).toEqual(selection)
  const settings = after(choose('routed', 'cheap', '2k'))
  expect(listSquareModelGroups(settings)[0]?.lastChoice).toBeUndefined()
  // Read for "image.edit", although the choice was made without naming an operation; this shows
  // that it counts for the kind in general.
  expect(readDefaultPreference(settings.model.pool.preferences, 'image.edit')).toMatchObject({
    selection: { modelItemId: 'routed', lineId: 'cheap', specId: '2k' },
  })
})

it('offers no model that the account cannot run', () => {
  // "trial" is among the items but missing here.
  expect(listSquareModelGroups(START)[0]?.models.map(({ id }) => id)).toEqual(['plain', 'routed'])
})

// A single rate is named as it is, a second one for video references makes a range from 2 to 3,
// and with a rate of 0 the sale points become a starting price.
it.each([
  [{ durationPoints: 2 }, '2 点 / 秒'],
  [{ durationPoints: 2, videoReferenceDurationPoints: 3 }, '2–3 点 / 秒'],
  [{ durationPoints: 0, salePoints: 5 }, '5 点起'],
])('names what a spec with the rates %o can cost', (rates, price) => {
  // The rates are spread last, so the third row replaces the 0 sale points with 5.
  const metered = { id: '1k', label: '1k', billingMode: 'duration', salePoints: 0, ...rates }
  const model = normalizeModelConfig({ pool: { items: [item('metered', { specs: [metered] })] } })
  // The item has no line options, yet its specs are found under a first line, so a model without
  // lines is still listed with one.
  expect(listSquareModelGroups({ ...START, model })[0]?.models[0]?.lines[0]?.specs).toMatchObject([{ price }])
})
