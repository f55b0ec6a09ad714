/*
 * Checks the cleaning of a single catalogue model: which generation capabilities stay usable under
 * the negotiated protocols, when default specs are demanded, and which models are left out. The
 * strict readers are replaced by simple functions, so the results depend on the cleaning itself.
 */
import { expect, it } from 'vitest'
import { refuse } from '#shared/kit/records.ts'
import { type CapabilityCleaners, normalizeCatalogModel } from './models.ts'
import type { NegotiatedProtocols } from './protocols.ts'

const model = { id: 'm', capability: 'image', runtime: { appId: 'app', modelId: 'm', defaultSpecId: 'hd' } }
/**
 * The v2 reader passes its value through, while the v1 reader throws each time, so every v1
 * capability must come out as unavailable.
 */
const cleaners: CapabilityCleaners = { v2: (value) => value as never, v1: () => refuse('CONTRACT')() }
/**
 * The empty first profile is usable by itself, so a refusal shows that later profiles are looked
 * at too.
 */
const v2 = (profile: object) => ({ protocol: 'generation-run-v2', inputProfiles: [{}, profile] })
const constrained = v2({ inputLimits: { promptCharacters: {} } })
const controlled = v2({ imageControls: { protocol: 'mj-imagine-v2' } })

// Undefined means nothing was sent and stays undefined, but null is a value that cannot be used.
// For image controls of v2, a negotiated v1 is too low and v3 is enough.
it.each<[unknown, NegotiatedProtocols, string | undefined]>([
  [undefined, {}, undefined],
  [null, {}, 'unavailable'],
  [{ protocol: 'generation-run-v3' }, {}, 'unavailable'],
  [{ protocol: 'generation-run-v1' }, {}, 'unavailable'],
  [v2({}), {}, 'generation-run-v2'],
  [v2({ imageActions: {} }), {}, 'unavailable'],
  [constrained, {}, 'unavailable'],
  [constrained, { generationProfileProtocol: 'input-constraints-v1' }, 'generation-run-v2'],
  [controlled, {}, 'unavailable'],
  [controlled, { generationImageProtocol: 'mj-imagine-v1' }, 'unavailable'],
  [controlled, { generationImageProtocol: 'mj-imagine-v3' }, 'generation-run-v2'],
])('reads the capability %j under %j as %s', (generationRun, negotiated, protocol) => {
  const cleaned = normalizeCatalogModel({ ...model, generationRun }, negotiated, cleaners)
  expect(cleaned?.generationRun?.protocol).toBe(protocol)
  // Input hints are missing only when no capability was sent; an unavailable one still has them.
  expect(cleaned?.generationInputHints === undefined).toBe(protocol === undefined)
})

// Null counts as a declared default and is kept. Without the acknowledgement the legacy field is
// dropped even though it was sent.
it('demands both default specs once they were acknowledged', () => {
  const explicit = { clientDefaultsProtocol: 'explicit-spec-v1' } as const
  const declared = { ...model, runtime: { ...model.runtime, legacyDefaultSpecId: null } }
  expect(normalizeCatalogModel(declared, explicit, cleaners)?.runtime.legacyDefaultSpecId).toBeNull()
  expect(normalizeCatalogModel(declared, {}, cleaners)?.runtime).not.toHaveProperty('legacyDefaultSpecId')
  expect(() => normalizeCatalogModel(model, explicit, cleaners)).toThrow('CLOUD_CATALOG_CLIENT_DEFAULTS_INVALID')
})

// The blank id is empty after trimming, and the empty runtime gives no binding.
it.each([null, { ...model, id: ' ' }, { ...model, capability: 'mesh' }, { ...model, runtime: {} }])(
  'leaves out %j',
  (value) => {
    expect(normalizeCatalogModel(value, {}, cleaners)).toBeUndefined()
  },
)
