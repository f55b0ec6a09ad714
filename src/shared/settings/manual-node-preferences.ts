/*
 * Reads, captures and updates the choices that a new canvas node starts from. A choice is picked
 * out of node data, cleaned, and put into the account's entry; a write takes the stored value and
 * returns what is to be stored next, without changing its input. The strict readers throw through
 * fail, while normalizeManualNodePreferences gives a marker for a stored value it can't use. Code
 * must check for version 1 before it reads accounts.
 */
import type { ChoiceField, ImageControlValues } from '#shared/canvas/types.ts'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { KINDS as MEDIA_KINDS, type GenerationKind } from '#shared/models/cloud/model-preferences.ts'
import { recordOrMarker, type UnavailableMarker } from '#shared/models/cloud/unavailable-marker.ts'
import { fieldList } from '#shared/kit/field-list.ts'
import {
  boolean,
  exactRecord,
  finiteNumber,
  list,
  literal,
  matching,
  oneOf,
  orNull,
  text,
  type Fail,
} from '#shared/kit/records.ts'
import { asRecord, asText, isOneOf, trimmedText } from '#shared/kit/values.ts'

// For each account: the kind of node last created by hand, and the model choices last made for each media kind.

export const KINDS = Object.freeze(['text', ...MEDIA_KINDS] as const)

export type ManualNodeKind = (typeof KINDS)[number]

export interface ManualNodeSelection {
  readonly modelId: string
  readonly specId: string
  readonly lineId?: string
  readonly aspectRatio?: string
  readonly durationId?: string
  readonly generateAudio?: boolean
  readonly audioFormat?: string
  readonly audioLanguage?: string
  readonly audioVoice?: string
  readonly audioPitch?: number
  readonly audioSpeed?: number
  readonly audioVolume?: number
}

export interface ManualNodePreference {
  readonly lastKind: ManualNodeKind
  readonly selections: Readonly<Partial<Record<GenerationKind, ManualNodeSelection>>>
}

interface AccountEntry extends ManualNodePreference {
  readonly scope: string
}

export interface ManualNodePreferences {
  readonly version: 1
  readonly accounts: readonly AccountEntry[]
}

export type StoredManualNodePreferences = ManualNodePreferences | UnavailableMarker

export interface ManualNodeEvent {
  /** Only "user" is remembered. */
  readonly source: string
  readonly kind: ManualNodeKind
  readonly selection?: ManualNodeSelection
  readonly rememberKind: boolean
}

export const DEFAULT_MANUAL_NODE_PREFERENCES: ManualNodePreferences = deepFreeze({ version: 1, accounts: [] })

/**
 * Used for an account without an entry: a first write that doesn't remember the kind therefore
 * stores image as the last kind.
 */
const NOTHING_REMEMBERED: ManualNodePreference = deepFreeze({ lastKind: 'image', selections: {} })
const MAX_ACCOUNTS = 32
/**
 * Takes pairs such as 16:9 or 2.39:1, or one of the two words, and nothing before or after them.
 */
const ASPECT_RATIO = /^(?:\d+(?:\.\d+)?:\d+(?:\.\d+)?|adaptive|source)$/
const ROUTE_MEMBERS = ['modelId', 'specId', 'lineId'] as const
const AUDIO_NUMBERS = ['audioPitch', 'audioSpeed', 'audioVolume'] as const

/** What a new node takes over. The sizes left out are derived from the spec. */
const MEMBERS: Readonly<Record<GenerationKind, readonly (keyof ManualNodeSelection)[]>> = {
  image: fieldList<
    ChoiceField<'image'>,
    'kind' | 'prompt' | 'generationPreset' | 'mjActionJson' | 'resolution' | keyof ImageControlValues
  >()([...ROUTE_MEMBERS, 'aspectRatio']),
  video: fieldList<
    ChoiceField<'video'>,
    'kind' | 'prompt' | 'audioEnabled' | 'qualityId' | 'videoInputMode' | 'videoReferenceMode'
  >()([...ROUTE_MEMBERS, 'aspectRatio', 'durationId', 'generateAudio']),
  audio: fieldList<
    ChoiceField<'audio'>,
    'kind' | 'prompt' | 'authorizedVoiceClone' | 'instrumental' | 'voiceDescription'
  >()([...ROUTE_MEMBERS, 'audioFormat', 'audioLanguage', 'audioVoice', ...AUDIO_NUMBERS]),
}

const fail: Fail = () => {
  throw new Error('MANUAL_NODE_PREFERENCES_INVALID')
}

const readScope = (value: unknown) => text(value, { maxLength: 1024, noControls: true }, fail)

function readMember(name: string, value: unknown): string | number | boolean {
  if (name === 'generateAudio') return boolean(value, fail)
  if (isOneOf(name, AUDIO_NUMBERS)) return finiteNumber(value, { min: -1_000_000, max: 1_000_000 }, fail)
  const choice = text(value, { maxLength: 180, noControls: true }, fail)
  // A backslash or :// marks a path or an address, and neither may get into the preferences.
  if (choice.includes('\\') || choice.includes('://')) fail()
  return name === 'aspectRatio' ? matching(choice, ASPECT_RATIO, fail) : choice
}

export function cleanManualNodeSelection(kind: string, value: unknown): ManualNodeSelection {
  // The kind is checked before the record, so text fails here at once. The member list depends on
  // the kind: an image choice can't carry durationId.
  const record = exactRecord(value, ['modelId', 'specId'], fail, MEMBERS[oneOf(kind, MEDIA_KINDS, fail)])
  const members = Object.entries(record).map(([name, member]) => [name, readMember(name, member)])
  return Object.freeze(Object.fromEntries(members)) as ManualNodeSelection
}

function readAccount(value: unknown): AccountEntry {
  const record = exactRecord(value, ['scope', 'lastKind', 'selections'], fail)
  const selections = Object.entries(exactRecord(record.selections, [], fail, MEDIA_KINDS))
  return deepFreeze({
    scope: readScope(record.scope),
    lastKind: oneOf(record.lastKind, KINDS, fail),
    selections: Object.fromEntries(selections.map(([kind, chosen]) => [kind, cleanManualNodeSelection(kind, chosen)])),
  })
}

function cleanPreferences(value: unknown): ManualNodePreferences {
  const record = exactRecord(value, ['version', 'accounts'], fail)
  const accounts = list(record.accounts, { max: MAX_ACCOUNTS }, readAccount, fail)
  // Lookups by scope take the first match, so a second entry for the same scope would be stored
  // but not read.
  if (new Set(accounts.map((account) => account.scope)).size !== accounts.length) fail()
  return Object.freeze({ version: literal(record.version, 1, fail), accounts })
}

export function normalizeManualNodePreferences(value: unknown): StoredManualNodePreferences {
  // Undefined means that nothing was stored yet; null is judged like other stored values.
  return value === undefined ? DEFAULT_MANUAL_NODE_PREFERENCES : recordOrMarker(value, cleanPreferences)
}

/** Names one account of one service; empty when nobody is signed in. */
export function manualNodePreferenceScope(cloud: unknown): string {
  const { baseUrl, appId, user } = asRecord(cloud)
  const ids = [trimmedText(appId), trimmedText(asRecord(user).id)]
  const url = orNull(() => new URL(asText(baseUrl)))
  // Without an app id, a user id or an http(s) address there is no scope. An address with a login
  // in it is refused too, so no password ends up in the key.
  if (ids.includes('') || !url || !['https:', 'http:'].includes(url.protocol) || url.username || url.password) return ''
  // Query, fragment and trailing slashes are left out, so a service written with and without the
  // final slash gives one scope. JSON quoting keeps the parts apart whatever characters they hold.
  return JSON.stringify([url.origin + url.pathname.replace(/\/+$/, ''), ...ids])
}

export function readManualNodePreference(
  stored: unknown,
  scope: string,
): ManualNodePreference & { readonly status: 'ready' | 'unavailable' } {
  const preferences = normalizeManualNodePreferences(stored)
  // The status lets a caller tell unreadable preferences from an account that has none yet; both
  // give image and no selections.
  if (preferences.version !== 1) return Object.freeze({ status: 'unavailable', ...NOTHING_REMEMBERED })
  const { lastKind, selections } = preferences.accounts.find((entry) => entry.scope === scope) ?? NOTHING_REMEMBERED
  return Object.freeze({ status: 'ready', lastKind, selections })
}

export function rememberManualNodePreference(
  stored: unknown,
  scope: string,
  event: ManualNodeEvent,
): StoredManualNodePreferences {
  const preferences = normalizeManualNodePreferences(stored)
  // This comes before the marker check: an event from another source changes nothing and doesn't
  // throw, even over a marker.
  if (event.source !== 'user') return preferences
  // Writing would replace data that can't be read here, such as a stored version 2, so it is
  // refused.
  if (preferences.version !== 1) return fail()
  exactRecord(event, ['source', 'kind', 'rememberKind'], fail, ['selection'])
  const kind = oneOf(event.kind, KINDS, fail)
  const existing = preferences.accounts.find((entry) => entry.scope === scope)
  const { lastKind, selections } = existing ?? NOTHING_REMEMBERED
  // The selection replaces the earlier one of its kind as a whole; members absent from the new one
  // are not carried over. One given for the kind text is put in as well, and cleanPreferences then
  // refuses it.
  const entry = {
    scope,
    lastKind: boolean(event.rememberKind, fail) ? kind : lastKind,
    selections: event.selection === undefined ? selections : { ...selections, [kind]: event.selection },
  }
  // An existing account keeps its place and a new one goes to the end. No old account is dropped
  // to make room: the limit of 32 is left to the check in cleanPreferences.
  const accounts = existing
    ? preferences.accounts.map((other) => (other === existing ? entry : other))
    : [...preferences.accounts, entry]
  return cleanPreferences({ version: 1, accounts })
}

/** After this a new node of the kind starts from the default model again. A marker stays as it is. */
export function forgetManualNodeSelection(
  stored: unknown,
  scope: string,
  kind: GenerationKind,
): StoredManualNodePreferences {
  const preferences = normalizeManualNodePreferences(stored)
  if (preferences.version !== 1) return preferences
  // The account's lastKind stays, and a scope without an entry changes nothing.
  const accounts = preferences.accounts.map((entry) => {
    const { [kind]: _, ...selections } = entry.selections
    return entry.scope === scope ? { ...entry, selections } : entry
  })
  return cleanPreferences({ version: 1, accounts })
}

export function captureManualNodeSelection(kind: string, data: unknown): ManualNodeSelection | null {
  if (!isOneOf(kind, MEDIA_KINDS)) return null
  const record = asRecord(data)
  // Empty members count as not chosen, so a lineId of '' is left out rather than stored; members
  // outside the list, such as prompt, are ignored.
  const held = MEMBERS[kind].filter(
    (name) => Object.hasOwn(record, name) && record[name] !== undefined && record[name] !== '',
  )
  // Null when the rest isn't a valid choice, for instance because modelId is missing or a member
  // holds an address.
  return orNull(() => cleanManualNodeSelection(kind, Object.fromEntries(held.map((name) => [name, record[name]]))))
}

/**
 * Goes by the member's name, not its value, so a patch that sets a choice to undefined counts as
 * well.
 */
export function isManualNodeSelectionPatch(kind: string, patch: object): boolean {
  return isOneOf(kind, MEDIA_KINDS) && MEMBERS[kind].some((name) => Object.hasOwn(patch, name))
}
