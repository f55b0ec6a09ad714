/*
 * Checks how stored model settings are repaired, how an item is chosen from them, and how
 * preferences and routes are judged. The pool cases send raw input through the full normalization,
 * while most preference cases hand small literal items straight to the functions. In the tables
 * the last column is the expected outcome. Objects compared with toMatchObject are checked for the
 * listed fields alone.
 */
import { describe, expect, it } from 'vitest'
import { capabilityOf, IMAGE_PROFILE } from '../protocols/testing.ts'
import {
  modelSettingsForCloudRuntime,
  resolveAssistantModelContextCapability,
  resolveModelConfigForPoolItem,
} from './model-choice.ts'
import { normalizeModelConfig } from './model-pool.ts'
import { evaluateModelPreferenceSelection } from './model-preference-capabilities.ts'
import {
  modelPreferencesForPool,
  projectNodeModelMenu,
  readDefaultPreference,
  setDefaultPreference,
} from './model-preferences.ts'
import { resolveModelRouteSelection } from './model-route-selection.ts'
import { normalizeCloudModelSpecs } from './model-specs.ts'
import { reconcileNodeModelVisibility, setPoolNodeModelVisibility } from './node-model-visibility.ts'

/**
 * The binding's model id equals the item id unless a case overrides it. There is no address or
 * key, so normalization makes no source for such an item.
 */
const cloudItem = (id: string, binding = {}, capability = 'image') => ({
  id,
  capability,
  accessType: 'cloud',
  cloud: { appId: 'app', modelId: id, ...binding },
})
/**
 * The block has no single model of its own, so no assistant is added to the pool under test.
 */
const poolOf = (pool: object) => normalizeModelConfig({ pool }).pool

describe('the pool', () => {
  it('gives entries without an id different ones', () => {
    const { items, sources } = poolOf({
      items: [
        { capability: 'image', apiKey: 'one' },
        { capability: 'image', apiKey: 'two' },
      ],
      sources: [{}, {}],
    })
    // Six ids are expected: two items, two stored sources, and two sources made because each item
    // has a key but no source. Equal item ids would also give equal source ids, and the second key
    // would lose its source.
    expect(new Set([...items, ...sources].map(({ id }) => id)).size).toBe(6)
  })

  // 'sunor m2x7' guards two details of the pattern: names match as whole tokens, and the dot in
  // 'm2.7' is a literal one. The last row needs the conversion to lower case.
  it.each([
    ['relay', 'speech-02-hd', 0],
    ['relay', 'sunor m2x7', 1],
    ['cloud', 'speech-02-hd', 1],
    ['cloud', 'Speech-02-turbo-hd', 0],
  ])('keeps of a %s audio model %s, with its source: %i', (accessType, model, count) => {
    const pool = poolOf({
      items: [{ id: 'a', capability: 'audio', sourceId: 's', accessType, model }],
      sources: [{ id: 's' }, { id: 'spare' }],
    })
    // The spare source, which no item ever used, must stay, hence the minus one. The source s goes
    // or stays with its item.
    expect([pool.items.length, pool.sources.length - 1]).toEqual([count, count])
  })

  it('drops defaults and routes that name no fitting item', () => {
    // The spec is trimmed, the blank line vanishes, and 'gone' names no item. The video default is
    // lost because a is an image item.
    const routeSelections = { a: { specId: ' hd ', lineId: ' ' }, gone: { specId: 'hd' } }
    const pool = poolOf({ items: [cloudItem('a')], defaults: { image: 'a', video: 'a' }, routeSelections })
    expect([pool.defaults, pool.routeSelections]).toEqual([{ image: 'a' }, { a: { specId: 'hd' } }])
  })

  // No requested id fits: one is not of the cloud, one is for developers, one is audio. A user
  // then gets the first remaining image item, as the default is filtered out too; for a developer
  // the default is still there and wins over the order.
  it.each([
    ['own', 'user', 'public'],
    ['test', 'user', 'public'],
    ['voice', 'user', 'public'],
    ['own', 'developer', 'test'],
  ])('runs the item %s of a %s as %s', (itemId, role, chosen) => {
    const items = [
      { id: 'own', capability: 'image' },
      cloudItem('voice', {}, 'audio'),
      cloudItem('public'),
      cloudItem('test', { isTestModel: true }),
    ]
    // The reduced block is normalized again when it is resolved, so the narrowed pool has to
    // survive a second pass.
    const reduced = modelSettingsForCloudRuntime({ pool: { items, defaults: { image: 'test' } } }, { role })
    expect(resolveModelConfigForPoolItem(reduced, 'image', itemId).poolItemId).toBe(chosen)
  })

  it('reports a context size only for the assistant', () => {
    const pool = poolOf({
      items: [cloudItem('a', { contextTokens: 4096 }), cloudItem('b', { contextTokens: 8192 }, 'assistant')],
    })
    // The image item loses the size it was stored with, while the assistant below keeps its own.
    expect(pool.items[0]?.cloud).not.toHaveProperty('contextTokens')
    expect(resolveAssistantModelContextCapability({ pool }, {})).toEqual({
      status: 'reported',
      modelId: 'b',
      contextTokens: 8192,
    })
    // An empty block has no assistant item and so no model id to report.
    expect(resolveAssistantModelContextCapability({}, {})).toEqual({ status: 'unknown', modelId: 'unknown-model' })
  })
})

describe('preferences', () => {
  const [a, b, c] = [cloudItem('a'), cloudItem('b'), cloudItem('c')]

  it('answer a specific purpose with the general default until it has its own', () => {
    // This pool has no preferences yet; the old default and the route of its item together form
    // the general image preference.
    const migrated = modelPreferencesForPool({
      items: [a],
      defaults: { image: 'a' },
      routeSelections: { a: { lineId: 'fast' } },
    })
    expect(readDefaultPreference(migrated, 'image.edit')).toEqual({
      status: 'configured',
      sourcePurpose: 'image',
      selection: { modelItemId: 'a', lineId: 'fast' },
    })
    // Once the purpose has its own choice, sourcePurpose changes from 'image' to 'image.edit'.
    const specific = setDefaultPreference(migrated, 'image.edit', { modelItemId: 'b' })
    expect(readDefaultPreference(specific, 'image.edit')).toMatchObject({ sourcePurpose: 'image.edit' })
  })

  it('keep a hidden model hidden while it comes and goes, and show a new one', () => {
    const hidden = setPoolNodeModelVisibility({ items: [a, b] }, 'image', 'a', false)
    // Item a leaves the pool here and returns in the next step, so its hiding has to live in the
    // preferences and not in the item list.
    const dropped = { items: [b], ...reconcileNodeModelVisibility(hidden, [b]) }
    const { preferences } = reconcileNodeModelVisibility(dropped, [a, b, c])
    // Being new, c is shown, while a stays out of the options yet is still reported as the current
    // model.
    expect(projectNodeModelMenu(preferences, 'image', [a, b, c], 'a')).toEqual({
      options: [b, c],
      current: a,
      hiddenCurrent: true,
      unavailable: false,
    })
  })

  it('of a newer version are marked and never rebuilt', () => {
    const pool = poolOf({ items: [a], preferences: { version: 2 } })
    // The normalized pool goes through a second time: the marker must keep the source version 2
    // and not take its own 0 for it.
    expect(poolOf(pool).preferences).toEqual({ version: 0, reason: 'unsupported', sourceVersion: 2 })
    expect(() => setDefaultPreference(pool.preferences, 'image', null)).toThrow('MODEL_PREFERENCES_INVALID')
    expect(() => setPoolNodeModelVisibility(pool, 'image', 'a', true)).toThrow(
      'NODE_MODEL_VISIBILITY_POLICY_UNAVAILABLE',
    )
  })

  // The third column overrides fields of the model below. With generationRun undefined the allowed
  // task types decide, which is why 'image.edit' turns compatible in the third row. A spec or line
  // that is named but absent is 'unavailable'; an unnamed one without a default is
  // 'selection-required'.
  it.each([
    ['image', {}, {}, 'compatible'],
    ['image.edit', {}, {}, 'wrong-purpose'],
    ['image.edit', {}, { generationRun: undefined }, 'compatible'],
    ['video', {}, {}, 'wrong-purpose'],
    ['image', { specId: 'hd' }, {}, 'unavailable'],
    ['image', { lineId: 'fast' }, {}, 'unavailable'],
    ['image', {}, { routingMode: 'user_select' }, 'selection-required'],
    ['image', {}, { generationRun: { protocol: 'unavailable' } }, 'catalog-unavailable'],
    ['text', {}, {}, 'invalid'],
  ])('judge %s with the selection %j and the model %j', (purpose, route, fields, status) => {
    const model = {
      id: 'painter',
      capability: 'image',
      routingMode: 'auto',
      runtime: {
        modelId: 'painter',
        appId: 'app',
        defaultSpecId: 'standard',
        allowedTaskTypes: ['content-node.image.edit'],
      },
      specs: [{ id: 'standard' }],
      generationRun: capabilityOf(IMAGE_PROFILE),
      ...fields,
    }
    const selection = { modelItemId: 'painter', ...route }
    expect(
      evaluateModelPreferenceSelection({
        purpose,
        selection,
        poolItems: [cloudItem('painter')],
        catalogModels: [model],
      }).status,
    ).toBe(status)
  })
})

describe('a route', () => {
  const specs = normalizeCloudModelSpecs([{ id: 'sd' }, { id: 'hd' }])
  // Line a has no specs: chosen by name it is unavailable, and an unknown line has to end up at b
  // with its first spec.
  const lineOptions = [
    { id: 'a', name: 'A', specs: [] },
    { id: 'b', name: 'B', sortOrder: 1, specs },
  ]
  // The mere presence of legacyDefaultSpecId, even as null, makes the route strict: an unknown
  // spec is refused instead of replaced by 'hd', and an existing node without a spec is not given
  // the default.
  const explicit = { specs, defaultSpecId: 'hd', legacyDefaultSpecId: null }

  it.each([
    [{}, {}, 'new', { available: true, specId: '' }],
    [{ specs, defaultSpecId: 'hd' }, { specId: 'gone' }, 'new', { available: true, specId: 'hd' }],
    [explicit, {}, 'new', { available: true, specId: 'hd' }],
    [explicit, {}, 'existing', { available: false, specId: '' }],
    [explicit, { specId: 'gone' }, 'new', { available: false }],
    [
      { routingMode: 'user_select', lineOptions },
      { lineId: 'gone' },
      'new',
      { available: true, lineId: 'b', specId: 'sd' },
    ],
    [{ routingMode: 'user_select', lineOptions }, { lineId: 'a' }, 'new', { available: false, lineId: 'a' }],
  ] as const)('is resolved in case %#', (model, choice, intent, expected) => {
    expect(resolveModelRouteSelection(model, choice, intent)).toMatchObject(expected)
  })
})
