/*
 * Runs the settings store against real files in temporary folders and checks that secrets stay out
 * of plain text, survive damage and come back only under the right key. Page tests send requests
 * through a test bridge to the registered handlers, so projection, input checks and store are
 * covered together. Several stores can be opened on one folder with different keys, which stands
 * for a keyring that changed or is absent.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { createSecrets } from '#desktop/secrets.ts'
import { SETTINGS_CHANNELS } from '#shared/bridge/settings.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { createTestBridge } from '#main/application/shell/testing/test-bridge.ts'
import { getPackageChannelInfo } from './package-channel.ts'
import { registerSettings } from './register.ts'
import { createDesktopSettingsStore } from './settings-store.ts'

/**
 * The spaces around the key let the first test see that it is trimmed.
 */
const model = { pool: { items: [{ id: 'own', capability: 'image', apiKey: ' sk-own ' }] } }
const cloud = { accessToken: 'access-1', refreshToken: 'refresh-1', connectedAt: 1, user: { id: 'u1' } }

function setUp() {
  const userDataPath = join(temporaryFolder(), 'user-data')
  // Each call opens another store on the same folder; null means that no keyring is available.
  const open = (key: Uint8Array | null) =>
    createDesktopSettingsStore({
      userDataPath,
      secrets: createSecrets(() => key),
      defaultCloudBaseUrl: 'https://cloud.test',
    })
  const pathOf = (name: string) => join(userDataPath, name)
  const read = (name: string) => readFileSync(pathOf(name), 'utf8')
  const write = (name: string, text: string) => {
    // A test may write a file before the store has created the folder.
    mkdirSync(userDataPath, { recursive: true })
    writeFileSync(pathOf(name), text)
  }
  const secretsFile = () => JSON.parse(read('settings-secrets.json')) as { secrets: object; cloudSessions: object }
  return { userDataPath, store: open(new Uint8Array(32)), open, pathOf, read, write, secretsFile }
}

describe('secrets', () => {
  it('come back from a write and stand in neither file', () => {
    const { store, read } = setUp()
    const written = store.writeSettingsToDisk({ model, cloud })
    expect(written.model.pool.items[0]?.apiKey).toBe('sk-own')
    expect(written.cloud).toMatchObject({ accessToken: 'access-1', baseUrl: 'https://cloud.test' })
    // Both files are joined, so one pattern proves that no secret stands in either.
    expect(read('settings.json') + read('settings-secrets.json')).not.toMatch(/sk-own|access-1|refresh-1/)
  })

  it('keep their reference until the credentials rotate, and then only the new record', () => {
    const { store, secretsFile } = setUp()
    const first = store.writeSettingsToDisk({ cloud })
    // The tokens are unchanged, so the stored record matches and its reference is used again.
    expect(store.writeSettingsToDisk(first).cloud.credentialRef).toBe(first.cloud.credentialRef)
    const rotated = store.writeSettingsToDisk({ cloud: { ...first.cloud, accessToken: 'access-2' } })
    expect(rotated.cloud.credentialRef).not.toBe(first.cloud.credentialRef)
    // The record of the first write is gone, which shows that pruning ran after the settings were
    // saved.
    expect(Object.keys(secretsFile().cloudSessions)).toEqual([rotated.cloud.credentialRef])
  })

  it('are read anew, like the settings, when only one of the two files was replaced from outside', () => {
    const { store, read, write } = setUp()
    const first = store.writeSettingsToDisk({ model, canvasAcceleration: 'gpu' })
    // Kept from the first write, to be put back after the second has stored "sk-new".
    const firstSecrets = read('settings-secrets.json')
    const items = first.model.pool.items.map((item) => ({ ...item, apiKey: 'sk-new' }))
    store.writeSettingsToDisk({ ...first, model: { ...first.model, pool: { ...first.model.pool, items } } })

    // Now the secrets file alone is older. Reading "sk-own" shows that the store does not answer
    // from what it last wrote.
    write('settings-secrets.json', firstSecrets)
    expect(store.readSettingsFromDisk().model.pool.items[0]?.apiKey).toBe('sk-own')
    // The reverse case: the settings file alone changes, and the secrets file stays.
    write('settings.json', read('settings.json').replace('"gpu"', '"auto"'))
    expect(store.readSettingsFromDisk().canvasAcceleration).toBe('auto')
  })

  it('move out of a file of an earlier version at the first read', () => {
    const { store, read, write } = setUp()
    write('settings.json', JSON.stringify({ model: { model: 'old', apiKey: 'sk-old' }, cloud }))
    const migrated = store.readSettingsFromDisk()
    // The read itself must have rewritten the file, as nothing has been saved yet.
    expect(read('settings.json')).not.toMatch(/sk-old|access-1/)
    // A second read finds the migrated form and must give the same result, so migration does not
    // run up changes.
    expect(store.readSettingsFromDisk()).toEqual(migrated)
    // The single key of the old form now belongs to a source in the pool.
    expect(migrated.model.pool.sources[0]).toMatchObject({ id: 'source-assistant-default', apiKey: 'sk-old' })
  })

  it('need a keyring, while settings without them do not', () => {
    const store = setUp().open(null)
    // Nothing needs encrypting, so the write passes without a keyring.
    expect(store.writeSettingsToDisk({ hardwareAcceleration: false }).hardwareAcceleration).toBe(false)
    expect(() => store.writeSettingsToDisk({ model })).toThrow('系统安全存储不可用')
    // A read for sign-in asks for the keyring even though no secret is stored; the plain read
    // below does not.
    expect(() => store.readSettingsForAuthentication()).toThrow('系统安全存储不可用')
    expect(store.readSettingsFromDisk().hardwareAcceleration).toBe(false)
  })

  // In order: an unknown version, a list in place of the secrets, sessions that are present but
  // null, and broken JSON.
  it.each([
    '{"version":3,"secrets":{}}',
    '{"version":2,"secrets":[]}',
    '{"version":2,"secrets":{},"cloudSessions":null}',
    '{',
  ])('block reads and writes, and stay, in the file %s', (text) => {
    const { store, read, write } = setUp()
    write('settings-secrets.json', text)
    expect(() => store.readSettingsFromDisk()).toThrow('系统凭据文件无法安全读取')
    // Even a write without secrets is refused, because the file is read before it is replaced.
    expect(() => store.writeSettingsToDisk({})).toThrow('系统凭据文件无法安全读取')
    expect(read('settings-secrets.json')).toBe(text)
  })

  it('fail a read under another key, except that a sign-in may replace cloud credentials', () => {
    const { store, open } = setUp()
    // The same folder under another key, as after the keyring was reset.
    const stranger = open(new Uint8Array(32).fill(1))
    store.writeSettingsToDisk({ cloud })
    expect(() => stranger.readSettingsFromDisk()).toThrow('保存的登录凭据无法安全读取')
    // The reference is cleared along with the tokens, so later reads do not look for the
    // unreadable record.
    expect(stranger.readSettingsForAuthentication().cloud).toMatchObject({
      accessToken: '',
      credentialRef: '',
      user: null,
    })
    store.writeSettingsToDisk({ model })
    // Signing in again cannot restore an API key, so this read fails rather than lose it.
    expect(() => stranger.readSettingsForAuthentication()).toThrow('保存的 API Key 无法安全读取')
  })
})

describe('a settings file that cannot be used', () => {
  it('fails reads and writes while it cannot be read, and nothing is lost', () => {
    const { store, pathOf, read } = setUp()
    store.writeSettingsToDisk({ model, cloud })
    const secretsBefore = read('settings-secrets.json')
    renameSync(pathOf('settings.json'), pathOf('aside'))
    // A folder under the file's name makes reading fail with EISDIR, not ENOENT, so it must not be
    // taken for a first start.
    mkdirSync(pathOf('settings.json'))
    expect(() => store.readSettingsFromDisk()).toThrow(/EISDIR/)
    expect(() => store.writeSettingsToDisk({})).toThrow(/EISDIR/)
    // The refused write must stop before it touches the secrets.
    expect(read('settings-secrets.json')).toBe(secretsBefore)
  })

  it('is kept beside its replacement, with all secrets, when it is damaged', () => {
    const { store, userDataPath, read, write, secretsFile } = setUp()
    store.writeSettingsToDisk({ model, cloud })
    const { secrets, cloudSessions } = secretsFile()
    // Cut off in the middle, so the file can be read but not parsed.
    write('settings.json', '{"model": {"po')
    store.writeSettingsToDisk(store.readSettingsFromDisk())
    const kept = readdirSync(userDataPath).filter((name) => name.includes('damaged'))
    expect(kept.map(read)).toEqual(['{"model": {"po'])
    // The entries are compared as stored, time stamps included, so they must have been kept and
    // not encrypted anew.
    expect(secretsFile()).toMatchObject({ secrets, cloudSessions })
  })
})

describe('a page', () => {
  async function connect() {
    const { store, userDataPath } = setUp()
    const { registrar, page } = createTestBridge()
    registerSettings({ application: { isHardwareAccelerated: () => true }, registrar, settings: store })
    store.writeSettingsToDisk({ model, cloud })
    // Storage is set directly on the store, which gives the next test something that a page must
    // not change.
    store.persistStorage({ cacheRoot: userDataPath, cacheRootConfirmed: true })
    const { settings } = await page.request(SETTINGS_CHANNELS.getSettings)
    // Sends back what the page received, with its changes on top, as a real page would save.
    const save = (changes: object, options?: object) =>
      page.request(SETTINGS_CHANNELS.saveSettings, { ...settings, ...changes }, options)
    return { store, userDataPath, settings, save }
  }

  it('sees no credentials and changes neither account nor storage', async () => {
    const { store, userDataPath, settings, save } = await connect()
    expect(JSON.stringify(settings)).not.toMatch(/access-1|refresh-1|credentialRef/)
    // The other app and the empty storage are ignored without an error, while the two preferences
    // take effect.
    await save({ closeToTrayOnWindowClose: false, storage: {}, cloud: { appId: 'other', autoLoginEnabled: false } })
    expect(store.readSettingsFromDisk()).toMatchObject({
      closeToTrayOnWindowClose: false,
      storage: { cacheRoot: userDataPath, cacheRootConfirmed: true },
      cloud: { appId: 'tessary_corvelune', autoLoginEnabled: false, accessToken: 'access-1' },
    })
    // The option alone is enough for a refusal, even with no change.
    await expect(save({}, { allowStorageWrite: true })).rejects.toThrow('SETTINGS_AUTHORITY_WRITE_FORBIDDEN')
  })

  it('gets in again when the keyring has lost its key, and what nobody can read is kept', async () => {
    const { store, open, userDataPath } = setUp()
    store.writeSettingsToDisk({ model, cloud })
    const { registrar, page } = createTestBridge()
    const settings = open(new Uint8Array(32).fill(1))
    registerSettings({ application: { isHardwareAccelerated: () => true }, registrar, settings })
    const get = () => page.request(SETTINGS_CHANNELS.getSettings)
    // The API key fails first, and the page gets its code instead of a signed-out state.
    await expect(get()).rejects.toMatchObject({ code: 'SETTINGS_MODEL_SECRET_READ_FAILED' })
    await page.request(SETTINGS_CHANNELS.setAsideSecrets)
    // The settings still name a session, but its record went with the file that was set aside.
    // That counts as missing, so the page sees a signed-out account and a blank key.
    expect((await get()).settings).toMatchObject({
      cloud: { session: { hasAccessCredential: false } },
      model: { pool: { items: [{ id: 'own', apiKey: '' }] } },
    })
    expect(readdirSync(userDataPath).filter((name) => name.includes('damaged'))).toHaveLength(1)
  })

  it('removes API keys by leaving them blank, unless it asks to preserve them', async () => {
    const { save } = await connect()
    const blank = { model: { pool: { items: [{ id: 'own', capability: 'image' }] } } }
    // The preserving save must come first, since the plain one after it erases the key.
    expect((await save(blank, { preserveStoredSecrets: true })).settings.model.pool.items[0]?.apiKey).toBe('sk-own')
    expect((await save(blank)).settings.model.pool.items[0]?.apiKey).toBe('')
  })
})

it('reads the package channel from the first usable file', () => {
  const [broken, good] = [temporaryFolder(), temporaryFolder()]
  writeFileSync(join(broken, 'package-channel.json'), '{')
  // The channel "beta" is unknown and the notes contain blanks, so both are brought into form.
  writeFileSync(
    join(good, 'package-channel.json'),
    JSON.stringify({ channel: 'beta', releaseNotes: [' a ', '', null, 'b'] }),
  )
  // "unified" is the default for no usable file; "public" below can come only from the second
  // folder.
  expect(getPackageChannelInfo([broken]).channel).toBe('unified')
  expect(getPackageChannelInfo([broken, good])).toMatchObject({ channel: 'public', releaseNotes: 'a\nb' })
})
