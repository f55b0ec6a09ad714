/*
 * Turns loosely shaped memory suggestions from a conversation into complete candidate records, and
 * keeps the stored lists of them in order. Two normalizers share `commonFields` but differ in
 * their defaults: one serves the scopes of a project, the other always writes to the 'application'
 * scope. Both return undefined for a suggestion without content. The list helpers take stored data
 * as unknown and leave their inputs unchanged, so a caller has to store what they return.
 */
import type { MemoryCandidate } from '#shared/bridge/memory.ts'
import { choice, finite, flag } from '#shared/canvas/draft/fields.ts'
import {
  asList,
  asRecord,
  asText,
  isRecord,
  trimmedText,
  type UnknownRecord,
  withoutAbsent,
} from '#shared/kit/values.ts'
import { fileSafeText, safeMemoryId } from '../projects/memory-files.ts'
import { clampNumber } from './memory-record.ts'
import { projectSettingSetTargetFromCandidate } from './setting-set.ts'

const MAX_CONTENT = 1_200
const MAX_EVIDENCE = 1_600
const MAX_REASON = 800
const MAX_REJECTION_CODE = 80

const SCOPES = ['agent', 'application', 'project', 'workflow', 'run'] as const
const TYPES = 'preference fact rule asset workflow-decision operational chat project-setting-set'.split(' ')
const IMPACTS = ['low', 'medium', 'high']
const CLASSIFICATION_SCOPES = 'core-assistant project-setting-set workflow role-internal runtime rejected'.split(' ')
const CLASSIFICATION_STATUSES = 'candidate waiting-confirmation confirmed dismissed deleted rejected downgraded'.split(
  ' ',
)
const CLASSIFICATION_TYPES = [
  'user-preference',
  'collaboration-rule',
  'project-rule',
  'story-setting',
  'character-setting',
  'scene-setting',
  'style-setting',
  'production-plan',
  'asset-decision',
  'workflow-decision',
  'role-observation',
  'runtime-diagnostic',
  'reference-pointer',
]
/**
 * 'fact' and 'chat' have no entry here and end up as 'reference-pointer'.
 */
const CLASSIFICATION_TYPE_OF: Readonly<Record<string, string>> = {
  preference: 'user-preference',
  rule: 'collaboration-rule',
  asset: 'asset-decision',
  'workflow-decision': 'workflow-decision',
  operational: 'runtime-diagnostic',
  'project-setting-set': 'project-rule',
}

/** The conversation that the candidates come from. */
export type CandidateContext = UnknownRecord

/**
 * Text that is not a string gives undefined, so the `??` of a caller puts in its default. A blank
 * string gives '' and is kept, so a reason of spaces stays empty. The length is counted after
 * trimming.
 */
const given = (value: unknown, limit: number): string | undefined =>
  typeof value === 'string' ? value.trim().slice(0, limit) : undefined

/**
 * The order of the tests matters. A valid scope of the candidate's own wins, then 'application',
 * and the type 'project-setting-set' outranks the scopes 'agent', 'run' and 'workflow'. An 'agent'
 * candidate of that type is therefore classed 'project-setting-set' and not 'role-internal'.
 */
function candidateClassificationScope(candidate: UnknownRecord, scope: string, type: string): string {
  const own = choice(candidate.classificationScope, CLASSIFICATION_SCOPES)
  if (own) return own
  if (scope === 'application') return 'core-assistant'
  if (type === 'project-setting-set' || scope === 'project') return 'project-setting-set'
  if (scope === 'agent') return 'role-internal'
  return scope === 'run' ? 'runtime' : 'workflow'
}

/** What project memory and personal memory keep alike of a candidate, in the order in which it is written. */
function commonFields(
  candidate: UnknownRecord,
  content: string,
  defaults: UnknownRecord & { readonly reason: string },
) {
  // Settled first because it also serves as the classification reason when the candidate has none.
  // Evidence falls back to the content in the same way.
  const reason = given(candidate.reason, MAX_REASON) ?? defaults.reason
  return {
    content,
    evidence: given(candidate.evidence, MAX_EVIDENCE) ?? content,
    reason,
    source: 'agent-chat',
    confidence: clampNumber(candidate.confidence, 0, 1, Number(defaults.confidence)),
    impact: choice(candidate.impact, IMPACTS) ?? defaults.impact,
    classificationReason: given(candidate.classificationReason, MAX_REASON) ?? reason,
    classificationRejectionCode: given(candidate.classificationRejectionCode, MAX_REJECTION_CODE) || undefined,
  }
}

/**
 * An unknown or missing status counts as 'candidate'. This is separate from the field `status`,
 * which both normalizers set to 'candidate' whatever the input says.
 */
const statusOf = ({ classificationStatus }: UnknownRecord) =>
  choice(classificationStatus, CLASSIFICATION_STATUSES) ?? 'candidate'

export function normalizeCandidate(
  value: unknown,
  context: CandidateContext,
  position: number,
  now = Date.now(),
): MemoryCandidate | undefined {
  const candidate = asRecord(value)
  const content = given(candidate.content, MAX_CONTENT)
  // Covers content that is missing, is not text or is blank after trimming.
  if (!content) return undefined
  const createdAt = finite(candidate.createdAt) ?? now
  const scope = choice(candidate.scope, SCOPES) ?? 'workflow'
  // 'project-bible' is not among `TYPES`, so without this line such a candidate would become
  // 'chat' and lose its classification.
  const isLegacyType = candidate.type === 'project-bible'
  const type = isLegacyType ? 'project-setting-set' : (choice(candidate.type, TYPES) ?? 'chat')
  const classificationScope = candidateClassificationScope(candidate, scope, type)
  // The fallback id joins time and position, as in 'candidate-5000-2', so that candidates of one
  // batch with the same time stay apart. An explicit false for `requiresUserConfirmation` is
  // respected; without a flag, the two scopes listed below ask for confirmation.
  return withoutAbsent({
    id: safeMemoryId(candidate.id, `candidate-${createdAt}-${position}`),
    scope,
    type,
    status: 'candidate',
    ...commonFields(candidate, content, { reason: '候选记忆，等待确认。', confidence: 0.5, impact: 'low' }),
    classificationScope,
    classificationStatus: statusOf(candidate),
    classificationType:
      choice(candidate.classificationType, CLASSIFICATION_TYPES) ?? CLASSIFICATION_TYPE_OF[type] ?? 'reference-pointer',
    projectSettingSetTarget: projectSettingSetTargetFromCandidate(candidate) || undefined,
    requiresUserConfirmation:
      flag(candidate.requiresUserConfirmation) ??
      ['core-assistant', 'project-setting-set'].includes(classificationScope),
    assistantId: asText(context.assistantId),
    assistantTitle: asText(context.assistantTitle),
    agentRoleId: asText(context.agentRoleId),
    agentRoleTitle: asText(context.agentRoleTitle),
    projectTitle: asText(context.projectTitle),
    workflowId: asText(context.workflowId),
    workflowTitle: asText(context.workflowTitle),
    createdAt,
    savedAt: now,
  })
}

/**
 * Applied after the id has been made fit for a file name, so it limits the final text.
 */
const MAX_PERSONAL_ID = 90

/** The user's own memory takes only what is meant for it. */
export function normalizePersonalCandidate(
  value: unknown,
  context: CandidateContext,
  position: number,
  now = Date.now(),
): MemoryCandidate | undefined {
  const candidate = asRecord(value)
  const content = given(candidate.content, MAX_CONTENT)
  if (!content) return undefined
  const createdAt = finite(candidate.createdAt) ?? now
  // The default is 'preference' here, where `normalizeCandidate` falls back to 'chat'.
  const type = choice(candidate.type, TYPES) ?? 'preference'
  // Only these two types bring their own classification. An 'asset' becomes 'reference-pointer'
  // here, although `normalizeCandidate` would make it 'asset-decision'.
  const ownType = ['rule', 'preference'].includes(type) ? CLASSIFICATION_TYPE_OF[type] : undefined
  const id = trimmedText(candidate.id) || `core-candidate-${createdAt}-${position}`
  const defaults = { reason: '我的助手自动沉淀的长期偏好。', confidence: 0.62, impact: 'medium' }
  // An id of which nothing usable remains becomes 'memory'. Confirmation is asked for only if the
  // candidate itself says so, although the classification scope is 'core-assistant'.
  return withoutAbsent({
    id: fileSafeText(id).slice(0, MAX_PERSONAL_ID) || 'memory',
    scope: 'application',
    type,
    status: 'candidate',
    ...commonFields(candidate, content, defaults),
    classificationScope: 'core-assistant',
    classificationStatus: statusOf(candidate),
    classificationType: choice(candidate.classificationType, CLASSIFICATION_TYPES) ?? ownType ?? 'reference-pointer',
    requiresUserConfirmation: flag(candidate.requiresUserConfirmation) ?? false,
    assistantId: asText(context.assistantId),
    assistantTitle: asText(context.assistantTitle),
    agentRoleId: asText(context.agentRoleId) || 'general',
    agentRoleTitle: asText(context.agentRoleTitle) || '我的助手',
    createdAt,
    savedAt: now,
  })
}

/**
 * Looks at the id and nothing else, so the other fields of a stored candidate may still be missing
 * or of the wrong type.
 */
const isCandidate = (value: unknown): value is MemoryCandidate => isRecord(value) && typeof value.id === 'string'

export const findCandidate = (list: unknown, candidateId: string): MemoryCandidate | undefined =>
  asList(list)
    .filter(isCandidate)
    .find(({ id }) => id === candidateId)

/**
 * Matching entries are replaced by patched copies. Entries that are not records stay in the list
 * at their place, whereas `mergeCandidates` drops them.
 */
export const patchCandidates = (
  list: unknown,
  isMeant: (candidate: UnknownRecord) => boolean,
  patch: object,
): readonly unknown[] =>
  asList(list).map((entry) => (isRecord(entry) && isMeant(entry) ? { ...entry, ...patch } : entry))

/** Newest first; a new record takes the place of the stored one with its id. */
export function mergeCandidates(
  stored: unknown,
  added: readonly MemoryCandidate[],
  retainCount: number,
): readonly MemoryCandidate[] {
  // Added records come after the stored ones, so the last entry for an id wins: stored a, b and
  // added b, c give a, the new b, and c.
  const merged = new Map([...asList(stored).filter(isCandidate), ...added].map((each) => [each.id, each] as const))
  // A missing or zero `savedAt` gives way to `createdAt`, and a record with neither counts as the
  // oldest.
  const timeOf = ({ savedAt, createdAt }: MemoryCandidate) => Number(savedAt || createdAt || 0)
  // The cut follows the sort, so the oldest records are the ones lost. The sort is stable, so
  // records of the same time keep their order in the map.
  return [...merged.values()].sort((a, b) => timeOf(b) - timeOf(a)).slice(0, retainCount)
}

/**
 * Keeps the count between 20 and 1,000, with 200 as the default, and rounds down: 99.9 gives 99.
 */
export const retainCountOf = (value: unknown): number => Math.floor(clampNumber(value, 20, 1_000, 200))
