/*
 * Fetches the role catalogue for the signed-in app and rebuilds it field by field, so that only
 * listed fields in their expected form get through. The readers of single values throw through
 * fail, and readable turns such a throw into a dropped skill or role. Skills are read inside their
 * role, so a bad skill is gone without harm to the role around it. The catalogue's own fields fall
 * back to defaults instead.
 */
import type { RoleCapabilityCatalog, RoleCapabilityRole, RoleCapabilitySkill } from '#shared/bridge/account.ts'
import { type CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import { scalarText } from '#shared/models/cloud/texts.ts'
import { boolean, exactRecord, list, optional, orNull, refuse, text } from '#shared/kit/records.ts'
import { asList, asRecord, isOneOf, unique } from '#shared/kit/values.ts'
import { CLOUD_CATALOG_TIMEOUT_MS, type CloudClient } from '../cloud-client.ts'
import { NO_CACHE_HEADERS, withQuery } from '../cloud-request.ts'
import { isSensitiveText } from './sensitive-text.ts'

// As much a filter for leaks as a check: a role or skill with one sensitive text is left out whole.

const MAX_ROLES = 64
/**
 * The cut comes before the reading, so a refused skill still takes a place: one bad skill among
 * the first 24 of 30 leaves 23.
 */
const MAX_SKILLS = 24
const MAX_CONTRACT_BYTES = 8 * 1024

const ROLE_FIELDS = ['kind', 'skills', 'summary', 'title', 'version'] as const
const SKILL_TEXT_FIELDS = ['category', 'summary', 'title', 'version'] as const
const SKILL_FIELDS = [
  ...SKILL_TEXT_FIELDS,
  'instructionLines',
  'outputContract',
  'riskLevel',
  'triggerKeywords',
] as const

/**
 * Grouped by the kind of value. The groups together are the keys a contract may have, and
 * contractValue reads a key outside the first two groups as a boolean.
 */
const CONTRACT_KEYS = {
  text: [
    'actionBoundary',
    'artifact',
    'assetType',
    'intent',
    'memoryScope',
    'role',
    'scaffoldTarget',
    'stageGate',
    'summaryBoundary',
    'targetTableTemplate',
  ],
  list: ['rowFields', 'sections', 'stageOrder', 'targetTables', 'workflowOrder'],
  boolean: [
    'boundedSummaryOnly',
    'controlledActionsOnly',
    'highRiskRequiresConfirmation',
    'mayReadRoleState',
    'mayWritePersonalMemory',
    'modeAware',
    'noBatchGeneration',
    'noUnconfirmedProduction',
    'requiresControlledAction',
    'triggerKeywordsAreHints',
  ],
}

const fail = refuse('ROLE_CAPABILITY_INVALID')

const catalogText = (value: unknown, maxLength: number) =>
  scalarText(value || '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, maxLength)

const insensitiveText = (value: unknown) => (typeof value === 'string' && !isSensitiveText(value) ? value : fail())

/**
 * Control characters include tabs and line breaks, and callers trim only afterwards, so an id
 * ending in a line break is refused, not tidied.
 */
function safeText(value: unknown): string {
  const checked = insensitiveText(value)
  return /\p{Cc}/u.test(checked) ? fail() : checked
}

const identifier = (value: unknown, maxLength: number) => text(safeText(value).trim(), { maxLength }, fail)

/**
 * The whole text is checked before it is cut, so a sensitive word past maxLength still refuses it.
 * A missing or blank text gives the fallback: a kind of one space becomes specialist.
 */
function shownText(value: unknown, maxLength: number, fallback = ''): string {
  return catalogText(optional(value, insensitiveText), maxLength) || fallback
}

function cleanSafeCatalogList(value: unknown, maxEntries: number, maxLength: number): string[] {
  // Reads each entry, even those beyond maxEntries. Blank ones go before the count, so a blank, a
  // and b with a limit of two give a and b.
  const entries = value === undefined ? [] : list(value, {}, (entry) => safeText(entry).trim(), fail)
  return entries
    .filter(Boolean)
    .slice(0, maxEntries)
    .map((entry) => entry.slice(0, maxLength))
}

function contractText(value: unknown): string {
  // Length is measured before the test for blanks, and the text is kept with its outer spaces; one
  // of 281 characters is refused, not cut.
  const checked = safeText(text(value, { maxLength: 280 }, fail))
  return checked.trim() === '' ? fail() : checked
}

function contractValue(key: string, value: unknown): string | readonly string[] | boolean {
  if (CONTRACT_KEYS.text.includes(key)) return contractText(value)
  if (CONTRACT_KEYS.list.includes(key)) return list(value, { max: 24 }, contractText, fail)
  return boolean(value, fail)
}

function normalizeOutputContract(value: unknown = {}): RoleCapabilitySkill['outputContract'] {
  const record = exactRecord(value, [], fail, Object.values(CONTRACT_KEYS).flat())
  // Cleaning changes no value, so one measure serves for the contract as it came and as it is kept.
  if (Buffer.byteLength(JSON.stringify(record)) > MAX_CONTRACT_BYTES) fail()
  return Object.fromEntries(Object.entries(record).map(([key, member]) => [key, contractValue(key, member)]))
}

function normalizeRoleCapabilitySkill(value: unknown): RoleCapabilitySkill {
  const skill = exactRecord(value, ['skillId'], fail, SKILL_FIELDS)
  const skillId = identifier(skill.skillId, 160)
  return {
    skillId,
    title: shownText(skill.title, 160, skillId),
    summary: shownText(skill.summary, 800),
    category: shownText(skill.category, 120, 'general'),
    triggerKeywords: cleanSafeCatalogList(skill.triggerKeywords, 24, 80),
    instructionLines: cleanSafeCatalogList(skill.instructionLines, 12, 280),
    outputContract: normalizeOutputContract(skill.outputContract),
    riskLevel: isOneOf(skill.riskLevel, ['medium', 'high']) ? skill.riskLevel : 'low',
    version: shownText(skill.version, 40, 'v1'),
  }
}

/**
 * Null marks a refused entry, so read must not use it as a proper result. The others keep their
 * order.
 */
function readable<Item>(entries: readonly unknown[], read: (entry: unknown) => Item): Item[] {
  return entries.map((entry) => orNull(() => read(entry))).filter((item) => item !== null)
}

function normalizeRoleCapabilityRole(value: unknown): RoleCapabilityRole {
  const role = exactRecord(value, ['roleId'], fail, ROLE_FIELDS)
  const roleId = identifier(role.roleId, 120)
  // A skills value that is not a list costs the whole role, while one bad skill costs only itself.
  if (role.skills !== undefined && !Array.isArray(role.skills)) fail()
  return {
    roleId,
    title: shownText(role.title, 120, roleId),
    kind: shownText(role.kind, 80, 'specialist'),
    summary: shownText(role.summary, 600),
    version: shownText(role.version, 40, 'v1'),
    skills: readable(asList(role.skills).slice(0, MAX_SKILLS), normalizeRoleCapabilitySkill),
  }
}

export function normalizeRoleCapabilityCatalog(value: unknown, signedInAppId: string): RoleCapabilityCatalog {
  const answer = asRecord(value)
  const entries = asList(answer.roles).slice(0, MAX_ROLES)
  const declaredState = isOneOf(answer.catalogState, ['configured', 'unconfigured']) ? answer.catalogState : undefined
  // Without a declared state the ids come from the entries as sent, so a role that is refused
  // below is still listed.
  const managedIds = declaredState ? asList(answer.managedRoleIds) : entries.map((entry) => asRecord(entry).roleId)
  const error = orNull(() => shownText(answer.error, 240))
  // An absent ok counts as success. An undeclared state is judged by the entries sent, so it is
  // configured even when each role is refused.
  return {
    ok: answer.ok !== false,
    appId: catalogText(answer.appId, 80) || signedInAppId,
    catalogState: declaredState ?? (entries.length > 0 ? 'configured' : 'unconfigured'),
    managedRoleIds: unique(readable(managedIds, (id) => identifier(id, 120))).slice(0, MAX_ROLES),
    roles: readable(entries, normalizeRoleCapabilityRole),
    updatedAt: catalogText(answer.updatedAt, 80) || new Date(0).toISOString(),
    ...(error && { error }),
  }
}

export async function getCloudRoleCapabilities(
  client: Pick<CloudClient, 'signedInSession' | 'cloudFetch'>,
  cloud: CloudSettings,
  request?: unknown,
): Promise<RoleCapabilityCatalog> {
  // Throws before anything is sent when there is no access token or the request names another app
  // or address.
  const session = client.signedInSession(cloud, request)
  const path = withQuery('/client/role-capabilities', { appId: session.appId })
  const answer = await client.cloudFetch(session, path, {
    headers: NO_CACHE_HEADERS,
    timeoutMs: CLOUD_CATALOG_TIMEOUT_MS,
  })
  return normalizeRoleCapabilityCatalog(answer, session.appId)
}
