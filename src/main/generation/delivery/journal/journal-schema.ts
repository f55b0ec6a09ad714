/*
 * A parsed journal of any supported version is checked here and brought into one current form, or
 * refused as a whole. The document's version decides which sections must be present and at which
 * level each entry is read; the level then decides the allowed keys, the phases and whether assets
 * may be missing. Entries pass through asset, key, phase, policy and envelope checks in that
 * order, so the first failing one sets the message. Nothing is repaired beyond old spellings, such
 * as numbers kept as texts, backslashes and the old phase name.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { HEX64_PATTERN, orNull } from '#shared/kit/records.ts'
import { asRecord, isOneOf, isRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { isSingleName } from '#main/platform/files/paths.ts'
import { RECORD_RULES } from '../../records/record-rules.ts'
import { pick } from '../../records/results/plain-data.ts'
import { entryVersion, isMediaResult } from '../../records/results/result-policy.ts'
import { isPromotedPath } from '#main/storage/grants/work/staging-paths.ts'
import {
  areDistinct,
  assertJournalText,
  assertOnlyJournalKeys,
  assertWholeNumber,
  invalidJournal,
  storedNumber,
} from './fields.ts'
import { denormalizeRecoverySealEnvelope, normalizeRecoverySealEnvelope } from './recovery-envelope.ts'
import {
  type GenerationPendingAsset,
  type GenerationPendingEntry,
  type GenerationPendingJournal,
  PENDING_PHASES,
} from '../../records/results/journal-types.ts'

// The reader of all eight versions. An entry is read at a level: 1 has one asset in flat fields, 2 a list of assets,
// 3 phases and the envelope, 4 the media policy, 5 the text policy.

const NEWEST_VERSION = 8
/**
 * The one phase that levels 1 and 2 may carry; from level 3 on it is refused.
 */
const LEGACY_PHASE = 'promoted-pending'

/**
 * From its `since` version on, a section is both allowed and required. Version 6 therefore needs
 * submissions and referencePreparations, even if empty, and is refused if it carries localFrames.
 */
export const SECTIONS = [
  { key: 'submissions', since: 5, rules: 'manualRecords', refusal: '生成 pending 提交记录无效。' },
  { key: 'referencePreparations', since: 6, rules: 'referenceRecords', refusal: '生成参考准备记录无效。' },
  { key: 'localFrames', since: 8, rules: 'frameRecords', refusal: '本地抽帧记录无效。' },
] as const

const ASSET_FIELDS = ['contentSha256', 'promotedRelativePath', 'sizeBytes', 'stagingFileName']
const COMMON_KEYS = [
  'commitLeaseId',
  'createdAt',
  'generationAttemptId',
  'journalId',
  'nodeId',
  'phase',
  'taskId',
  'workflowFileName',
  'workflowId',
]

/**
 * Keys add up with the level: level 4 takes the common keys, assets, recoveryEnvelope,
 * resultPolicy and nodeType. Only level 1 has the asset fields in the entry itself.
 */
function entryKeys(level: number): readonly string[] {
  return [
    ...COMMON_KEYS,
    ...(level === 1 ? ASSET_FIELDS : ['assets']),
    ...(level >= 3 ? ['recoveryEnvelope'] : []),
    ...(level >= 4 ? ['resultPolicy', 'nodeType'] : []),
  ]
}

function normalizeJournalAsset(value: unknown, ordinal: number): GenerationPendingAsset {
  if (!isRecord(value)) throw invalidJournal()
  const stagingFileName = assertJournalText(value, 'stagingFileName')
  // Slashes are unified before the path is checked and compared, so two spellings of one path
  // count as duplicates.
  const promotedRelativePath = assertJournalText(value, 'promotedRelativePath').replaceAll('\\', '/')
  assertOnlyJournalKeys(value, [...ASSET_FIELDS, 'ordinal'])
  const contentSha256 = trimmedText(value.contentSha256)
  const sizeBytes = assertWholeNumber(value.sizeBytes, 1)
  // The stored ordinal must equal the asset's place in the list. A list that was reordered or lost
  // an element is refused, not renumbered.
  const isInPlace = storedNumber(value.ordinal) === ordinal && isSingleName(stagingFileName)
  if (!HEX64_PATTERN.test(contentSha256) || !isInPlace || !isPromotedPath(promotedRelativePath)) throw invalidJournal()
  return { contentSha256, ordinal, promotedRelativePath, sizeBytes, stagingFileName }
}

function normalizeAssets(entry: UnknownRecord, level: number): GenerationPendingAsset[] {
  // Level 1 becomes a list of one with ordinal 0, so the same asset checks serve all levels.
  const stored = level === 1 ? [{ ...pick(entry, ASSET_FIELDS), ordinal: 0 }] : entry.assets
  // Level 5 must have an empty list and every other level at least one asset. For level 5 with one
  // asset the test reads false !== true, and the entry is refused.
  if (!Array.isArray(stored) || (stored.length === 0) !== (level === 5)) throw invalidJournal()
  const assets = stored.map(normalizeJournalAsset)
  const names = assets.map((asset) => asset.stagingFileName)
  // Within an entry no two assets may share a staging name or a promoted path, as one file would
  // then stand for both.
  if (!areDistinct(names) || !areDistinct(assets.map((asset) => asset.promotedRelativePath))) throw invalidJournal()
  return assets
}

function readPhase({ phase }: UnknownRecord, level: number): GenerationPendingEntry['phase'] {
  if (level < 3 && phase === LEGACY_PHASE) return 'prepared-promoting'
  if (level >= 3 && isOneOf(phase, PENDING_PHASES)) return phase
  throw invalidJournal()
}

/**
 * One of the two keys is enough to start the check, so a policy without its node type cannot slip
 * through as an entry without a policy.
 */
function readPolicy(entry: UnknownRecord, level: number): Pick<GenerationPendingEntry, 'resultPolicy' | 'nodeType'> {
  if (!('resultPolicy' in entry || 'nodeType' in entry)) return {}
  // The level that the policy implies must be the level of reading. A text entry in a version 5
  // document is read at 4 but implies 5, and is refused here.
  if (!isMediaResult(entry) || entryVersion(entry) !== level) throw invalidJournal('生成 pending 媒体策略无效。')
  return pick(entry, ['resultPolicy', 'nodeType']) as Pick<GenerationPendingEntry, 'resultPolicy' | 'nodeType'>
}

/**
 * A sealed-recoverable entry needs an envelope and a prepared-promoting one must not have it; the
 * other phases may come with or without. The envelope is checked against the entry it belongs to,
 * which is why the entry is built first.
 */
function withEnvelope(entry: GenerationPendingEntry, stored: unknown): GenerationPendingEntry {
  if (stored === undefined) {
    if (entry.phase === 'sealed-recoverable') throw invalidJournal('sealed pending 缺少恢复信封。')
    return entry
  }
  if (entry.phase === 'prepared-promoting') throw invalidJournal('prepared pending 不得携带恢复信封。')
  return { ...entry, recoveryEnvelope: normalizeRecoverySealEnvelope(denormalizeRecoverySealEnvelope(stored), entry) }
}

export function normalizeJournalGroup(value: unknown, level: number = 3): GenerationPendingEntry {
  if (!isRecord(value)) throw invalidJournal()
  const assets = normalizeAssets(value, level)
  assertOnlyJournalKeys(value, entryKeys(level))
  const createdAt = assertWholeNumber(value.createdAt, 0)
  const phase = readPhase(value, level)
  const policy = readPolicy(value, level)
  const entry = {
    assets,
    commitLeaseId: assertJournalText(value, 'commitLeaseId'),
    createdAt,
    generationAttemptId: assertJournalText(value, 'generationAttemptId'),
    journalId: assertJournalText(value, 'journalId'),
    nodeId: assertJournalText(value, 'nodeId'),
    phase,
    taskId: assertJournalText(value, 'taskId'),
    workflowFileName: assertJournalText(value, 'workflowFileName'),
    workflowId: assertJournalText(value, 'workflowId'),
    ...policy,
  }
  // Frozen in depth, so a change of phase needs a new entry object.
  return deepFreeze(withEnvelope(entry, value.recoveryEnvelope))
}

/**
 * Up to version 4 all entries share the document's version as their level. Later documents mix
 * levels: each entry's own policy decides, capped at 4 in versions 5 and 6, so that text results
 * count only from version 7 on.
 */
function entryLevel(version: number, entry: unknown): number {
  if (version <= 4) return version
  const level = entryVersion(asRecord(entry))
  return version >= 7 ? level : Math.min(level, 4)
}

export function normalizeJournalDocument(value: unknown): GenerationPendingJournal {
  if (!isRecord(value) || !Array.isArray(value.entries)) throw invalidJournal()
  const version = storedNumber(value.version)
  // An unknown version selects no sections. Version 9 with just its entries thus passes the key
  // check and fails below with the message about versions.
  const sections = SECTIONS.filter(({ since }) => version >= since && version <= NEWEST_VERSION)
  assertOnlyJournalKeys(value, ['version', 'entries', ...sections.map(({ key }) => key)])
  const isKnown = Number.isInteger(version) && version >= 1 && version <= NEWEST_VERSION
  // Versions 1 to 3 may be stored as text, so '3' is read as 3. From 4 on the stored value must be
  // a number, and '4' is refused.
  if (!isKnown || (version >= 4 && value.version !== version))
    throw invalidJournal('生成 pending journal 版本不受支持。')
  for (const { key, rules, refusal } of sections) {
    const list = value[key]
    // The cleaned list serves only as a test here; the sections are handed on as they were stored.
    if (!Array.isArray(list) || orNull(() => RECORD_RULES[rules].cleanList(list)) === null) {
      throw invalidJournal(refusal)
    }
  }
  const entries = value.entries.map((entry) => normalizeJournalGroup(entry, entryLevel(version, entry)))
  // Journal ids are unique across the whole document, whatever the levels of the entries.
  if (!areDistinct(entries.map(({ journalId }) => journalId))) throw invalidJournal()
  return Object.freeze({ ...value, version, entries })
}
