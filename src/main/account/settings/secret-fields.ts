/*
 * Knows each place in a settings record that holds a secret and gives every API key a stable name.
 * Collecting reads records of unknown shape, while mapping rewrites the keys of complete settings
 * under the same names, so stored keys find their way back. Stripping, merging and the check for
 * secrets build on these two.
 */
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { asList, asRecord, trimmedText } from '#shared/kit/values.ts'

// Where the secrets stand in a settings record.

const LEGACY_KEY = 'model.legacy.default.apiKey'
/**
 * For the item "own" this gives "model.item.own.apiKey". The names are stored, so changing the
 * pattern would cut existing keys off from their models.
 */
const keyOf = (kind: 'source' | 'item', id: string) => `model.${kind}.${id}.apiKey`

/** The API keys of a record of any age, by the names under which they are stored. */
export function collectModelSecrets(settings: unknown): Map<string, string> {
  // Missing or wrongly typed levels are read as empty, so any input yields a map.
  const model = asRecord(asRecord(settings).model)
  const pool = asRecord(model.pool)
  const entriesOf = (kind: 'source' | 'item', holders: unknown) =>
    asList(holders)
      .map(asRecord)
      .flatMap(({ id, apiKey }) =>
        typeof id === 'string' && id ? [[keyOf(kind, id), trimmedText(apiKey)] as const] : [],
      )
  const entries = [
    [LEGACY_KEY, trimmedText(model.apiKey)] as const,
    ...entriesOf('source', pool.sources),
    ...entriesOf('item', pool.items),
  ]
  // Blank keys are left out, which is how clearing a key removes it from storage. Of two entries
  // with the same id, the later wins.
  return new Map(entries.filter(([, secret]) => secret !== ''))
}

/**
 * Offers each key slot to the callback, blank ones included, and copies what it changes; the given
 * settings stay as they are.
 */
export function mapApiKeys(
  settings: DesktopSettings,
  apiKeyOf: (name: string, current: string) => string,
): DesktopSettings {
  const { model } = settings
  const sources = model.pool.sources.map((source) => ({
    ...source,
    apiKey: apiKeyOf(keyOf('source', source.id), source.apiKey),
  }))
  const items = model.pool.items.map((item) => ({ ...item, apiKey: apiKeyOf(keyOf('item', item.id), item.apiKey) }))
  return {
    ...settings,
    model: { ...model, apiKey: apiKeyOf(LEGACY_KEY, model.apiKey), pool: { ...model.pool, items, sources } },
  }
}

export function hasSettingsSecrets(settings: unknown): boolean {
  const { accessToken, refreshToken } = asRecord(asRecord(settings).cloud)
  return Boolean(accessToken || refreshToken) || collectModelSecrets(settings).size > 0
}

export function stripSettingsSecrets(settings: DesktopSettings): DesktopSettings {
  // The credential reference stays, because it is needed to find the stored record again.
  return { ...mapApiKeys(settings, () => ''), cloud: { ...settings.cloud, accessToken: '', refreshToken: '' } }
}

/** Fills only the API keys that the settings leave blank. */
export function mergeLegacySettingsSecrets(settings: DesktopSettings, legacy: unknown): DesktopSettings {
  const secrets = collectModelSecrets(legacy)
  // A key in use is trimmed and wins; one made of spaces counts as blank and takes the legacy
  // value, or blank text if there is none.
  return mapApiKeys(settings, (name, current) => current.trim() || (secrets.get(name) ?? ''))
}
