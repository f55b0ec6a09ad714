/*
 * Takes the model catalogue from a connected service to the page's model pool, and checks which
 * protocols may be asked for and which answers count. Tests call either the cloud client directly
 * or a page channel, which gives a refusal back as an `error` field instead of throwing. Merging
 * the catalogue into a pool fills in default preferences without overwriting a choice. The last
 * two tests use the same kind of connection for the assistant's roles and the app version.
 */
import { describe, expect, it } from 'vitest'
import { ASSISTANT_ROLES } from '#service/application/roles.ts'
import { MODELS } from '#service/catalog/models.ts'
import { poolWithCatalog } from '#pages/app/state/model-catalog.ts'
import { ACCOUNT_CHANNELS as CHANNELS } from '#shared/bridge/account.ts'
import { normalizeModelConfig } from '#shared/models/cloud/model-pool.ts'
import { readDefaultPreference, setDefaultPreference } from '#shared/models/cloud/model-preferences.ts'
import { resolveModelRouteSelection } from '#shared/models/cloud/model-route-selection.ts'
import { connect, connectSignedIn } from './connection.ts'

/**
 * Also spread into a refusal row below: with a run protocol present, `mj-imagine-v5` is the one
 * value left to object to.
 */
const V2 = { generationRunProtocol: 'generation-run-v2' }
const EVERY_PROTOCOL = {
  clientDefaultsProtocol: 'explicit-spec-v1',
  ...V2,
  generationProfileProtocol: 'input-constraints-v1',
  generationImageProtocol: 'mj-imagine-v4',
}

describe('the model catalogue', () => {
  it('reaches the page with every model ready to run', async () => {
    const { cloud, session } = await connectSignedIn()
    const catalog = await cloud.getCloudModelCatalog(session(), EVERY_PROTOCOL)
    expect(catalog).toMatchObject({
      clientDefaultsProtocol: 'explicit-spec-v1',
      generationImageProtocol: 'mj-imagine-v4',
    })
    // Compares the ids as whole arrays, so a missing, added or reordered model fails.
    expect(catalog.models.map(({ id }) => id)).toEqual(MODELS.map(({ id }) => id))
    for (const model of catalog.models) {
      expect(model.generationRun?.protocol).not.toBe('unavailable')
      expect(resolveModelRouteSelection({ ...model, ...model.runtime }, {}, 'existing').available).toBe(true)
    }
    const plain = await cloud.getCloudModelCatalog(session())
    // Exact keys in order: a request that names no protocol must get no protocol field back, not
    // even an undefined one.
    expect(Object.keys(plain)).toEqual(['ok', 'defaults', 'starterModels', 'models'])
    expect(plain.models[0]?.runtime).not.toHaveProperty('legacyDefaultSpecId')
  })

  it('gives every purpose of the assistant a model to start with, and leaves a chosen one alone', async () => {
    const { cloud, session } = await connectSignedIn()
    const catalog = await cloud.getCloudModelCatalog(session(), EVERY_PROTOCOL)
    const pool = poolWithCatalog(normalizeModelConfig({}).pool, catalog)
    for (const purpose of ['image', 'video', 'audio', 'audio.transcribe', 'audio.voice-clone'] as const) {
      expect(readDefaultPreference(pool.preferences, purpose)).toMatchObject({
        status: 'configured',
        sourcePurpose: purpose,
      })
    }
    // The last image model of the pool. Keeping it proves something only while the catalogue's own
    // default is a different one.
    const chosen = { modelItemId: pool.items.findLast(({ capability }) => capability === 'image')!.id }
    const changed = { ...pool, preferences: setDefaultPreference(pool.preferences, 'image', chosen) }
    expect(readDefaultPreference(poolWithCatalog(changed, catalog).preferences, 'image')).toMatchObject({
      selection: chosen,
    })
  })

  it.each([
    [{ clientDefaultsProtocol: null }, 'CLOUD_CATALOG_CLIENT_DEFAULTS_INVALID'],
    [{ generationRunProtocol: 'generation-run-v1' }, 'CLOUD_CATALOG_GENERATION_PROTOCOL_INVALID'],
    [{ generationProfileProtocol: 'input-constraints-v1' }, 'CLOUD_CATALOG_GENERATION_PROFILE_PROTOCOL_INVALID'],
    [{ ...V2, generationImageProtocol: 'mj-imagine-v5' }, 'CLOUD_CATALOG_GENERATION_IMAGE_PROTOCOL_INVALID'],
  ])('is not asked for with %j', async (request, error) => {
    const { service, page } = await connectSignedIn()
    expect(await page.request(CHANNELS.getModelCatalog, request)).toMatchObject({ error, models: [] })
    // An empty request list means the refusal came before anything was sent to the service.
    expect(service.requests()).toEqual([])
  })

  it('counts only what the service echoes of what was asked', async () => {
    const { service, cloud, session } = await connectSignedIn()
    // One answer serves both calls. The first asks for image protocol v3 and is told v4, so that
    // field is dropped, while the matching `clientDefaultsProtocol` stays and the text in `models`
    // becomes an empty list.
    service.addFault({ kind: 'wrong-shape', body: { ...EVERY_PROTOCOL, models: 'none' }, times: 2 })
    const asked = { ...V2, clientDefaultsProtocol: 'explicit-spec-v1', generationImageProtocol: 'mj-imagine-v3' }
    expect(await cloud.getCloudModelCatalog(session(), asked)).toEqual({
      ok: true,
      clientDefaultsProtocol: 'explicit-spec-v1',
      defaults: {},
      starterModels: {},
      models: [],
    })
    // Nothing was asked for here, so the same echoed `clientDefaultsProtocol` is an error and not
    // a field to ignore.
    await expect(cloud.getCloudModelCatalog(session())).rejects.toThrow('CLOUD_CATALOG_CLIENT_DEFAULTS_INVALID')
  })
})

it('passes every role and skill of the service through the leak filter, once signed in', async () => {
  const { page, signIn } = await connect()
  expect(await page.request(CHANNELS.getRoleCapabilities)).toMatchObject({ error: '请先登录Nimbrel。', roles: [] })
  await signIn()
  // Arrays must agree in length even under `toMatchObject`, so a role lost in the filter fails
  // here, while extra fields on a role would pass.
  expect(await page.request(CHANNELS.getRoleCapabilities)).toMatchObject({ ok: true, roles: ASSISTANT_ROLES })
})

it('finds the running version to be the newest', async () => {
  const { cloud, session } = await connectSignedIn()
  const answer = await cloud.getCloudAppVersion(session())
  expect(answer).toMatchObject({ ok: true, channel: 'unified', latestVersion: '1.2.3', updateAvailable: false })
})
