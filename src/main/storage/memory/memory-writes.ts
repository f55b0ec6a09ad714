/*
 * Sorts a statement into the project's, a canvas's or a role's memory, and picks the list inside
 * that record by its type or wording. Callers ask for a target scope, add statements to records
 * held in memory and finally call for the write, so a failure while adding comes before any of
 * these records is written. The canvas's record is handed back instead of written, because its
 * candidate history is still to be changed. Decision objects are built here for the callers to
 * store, while audit events go straight into a file of their own.
 */
import { join } from 'node:path'
import type { MemoryCandidate, MemoryDecision } from '#shared/bridge/memory.ts'
import { asList, asText, type UnknownRecord } from '#shared/kit/values.ts'
import { replaceJsonDurable } from '#main/platform/files/text-files.ts'
import type { ProjectMemoryLayout } from '../projects/layout.ts'
import { createWorkflowMemoryDefaults, MEMORY_FILE_SUFFIX, safeMemoryId } from '../projects/memory-files.ts'
import { appendUniqueText, readMemoryFile } from './memory-record.ts'
import {
  appendProjectSettingSetCandidate,
  normalizeProjectMemory,
  projectSettingSetItemsForTarget,
  projectSettingSetTargetFromCandidate,
  type StoredProjectMemory,
} from './setting-set.ts'

const CORRECTIONS = /不要|别|避免|纠正|修正|改成|改为|不是/
const DECISION_SCOPES = { project: 'project-setting-set', workflow: 'workflow', agent: 'role-internal' } as const
const MAX_AUDIT_EVENTS = 1_000

export type TargetScope = keyof typeof DECISION_SCOPES

export const projectMemoryPath = ({ memoryPath }: ProjectMemoryLayout) => join(memoryPath, 'project.memory.json')
export const runMemoryPath = ({ memoryPath }: ProjectMemoryLayout) => join(memoryPath, 'run.memory.json')
export const workflowMemoryPath = ({ workflowsPath }: ProjectMemoryLayout, workflowId: string) =>
  join(workflowsPath, workflowId + MEMORY_FILE_SUFFIX)

export const readProjectMemory = (layout: ProjectMemoryLayout): StoredProjectMemory =>
  normalizeProjectMemory(readMemoryFile(projectMemoryPath(layout), () => ({})))

export const readWorkflowMemory = (layout: ProjectMemoryLayout, workflowId: string, title: unknown): UnknownRecord =>
  readMemoryFile(workflowMemoryPath(layout, workflowId), () => createWorkflowMemoryDefaults(workflowId, title))

/** Nobody but the user reads them back: they say what the application wrote by itself. */
export function appendMemoryAuditEvents({ memoryPath }: ProjectMemoryLayout, events: readonly object[]): void {
  if (events.length === 0) return
  const path = join(memoryPath, 'audit.json')
  const stored = readMemoryFile(path, () => ({ version: 1 }))
  // Old and new events are joined first and then cut from the front, so the newest survive: 998
  // stored and 5 new make 1003, and the first 3 go.
  replaceJsonDurable(path, { ...stored, events: [...asList(stored.events), ...events].slice(-MAX_AUDIT_EVENTS) })
}

/**
 * The project is asked about first, so the type project-setting-set wins even where the scope says
 * agent. Undefined means that none of the three places was named, as with scope run and no
 * classification, and leaves the choice to the caller.
 */
export function automaticTargetScope({ type, classificationScope, scope }: UnknownRecord): TargetScope | undefined {
  if (type === 'project-setting-set' || classificationScope === 'project-setting-set' || scope === 'project') {
    return 'project'
  }
  if (classificationScope === 'workflow' || scope === 'workflow') return 'workflow'
  return classificationScope === 'role-internal' || scope === 'agent' ? 'agent' : undefined
}

const PROJECT_FIELDS: Readonly<Record<string, 'preferences' | 'lockedAssets'>> = {
  preference: 'preferences',
  asset: 'lockedAssets',
}
const workflowField = (type: unknown) =>
  type === 'workflow-decision' || type === 'rule' ? 'decisions' : 'contextNotes'
/**
 * A rule is a correction whatever it says. Other types become one as soon as a listed word occurs
 * anywhere, so 不要逆光 goes to corrections and 冷色调 to habits.
 */
const agentField = ({ type, content }: MemoryCandidate) =>
  type === 'rule' || CORRECTIONS.test(content) ? 'corrections' : 'habits'

/**
 * The id joins candidate, decision and time: candidate open, confirmed at 5, gets
 * memory-decision-open-confirm-5. Deciding the same candidate the same way in the same millisecond
 * gives the same id again.
 */
export function memoryDecisionOf(
  candidateId: string,
  facts: Pick<MemoryDecision, 'decidedBy' | 'decision' | 'reason' | 'targetScope'>,
  decidedAt: number,
): MemoryDecision {
  const { decidedBy, decision, reason, targetScope } = facts
  const decisionId = `memory-decision-${candidateId}-${decision}-${decidedAt}`
  return { candidateId, decidedAt, decidedBy, decision, decisionId, reason, targetScope }
}

export const decisionScopeOf = (target: TargetScope): string => DECISION_SCOPES[target]

export interface MemoryWrites {
  readonly add: (candidate: MemoryCandidate, target: TargetScope) => { savedItemCount: number; targetField: string }
  /** The canvas's record with what was added; its owner writes it. */
  readonly workflowMemory: () => UnknownRecord | null
  /** Writes the project's record and those of the roles. */
  readonly write: () => void
}

/** Each file is read once and written once, however many statements go into it. */
export function createMemoryWrites(layout: ProjectMemoryLayout, context: UnknownRecord, now: string): MemoryWrites {
  // Without a canvas id the record stays null, no file is read for it, and statements meant for a
  // canvas count as zero saved.
  const workflowId = asText(context.workflowId)
  let workflow = workflowId ? readWorkflowMemory(layout, workflowId, context.workflowTitle) : null
  let project: StoredProjectMemory | undefined
  // Keyed by path and not by role id, so that ids which lead to the same file name share one
  // record instead of replacing each other's.
  const agents = new Map<string, UnknownRecord>()

  // The difference in length is 1 for new text and 0 for blank text or a duplicate, which tells
  // callers whether anything was stored.
  function appendTo(record: UnknownRecord, field: string, content: string) {
    const before = asList(record[field])
    const after = appendUniqueText(before, content)
    return { record: { ...record, [field]: after }, savedItemCount: after.length - before.length }
  }

  function addToProject(candidate: MemoryCandidate) {
    // Read at the first statement for the project. As long as it is undefined, write() leaves the
    // project's file alone.
    project ??= readProjectMemory(layout)
    const target = projectSettingSetTargetFromCandidate(candidate)
    if (!target) {
      const targetField = PROJECT_FIELDS[candidate.type] ?? 'facts'
      const { record, savedItemCount } = appendTo(project, targetField, candidate.content)
      project = record as StoredProjectMemory
      return { savedItemCount, targetField }
    }
    // One candidate may hold several entries, so the items under its target are counted before and
    // after instead of assuming one.
    const before = projectSettingSetItemsForTarget(project, target).length
    project = appendProjectSettingSetCandidate(project, candidate)
    const savedItemCount = projectSettingSetItemsForTarget(project, target).length - before
    return { savedItemCount, targetField: `projectSettingSet.${target}` }
  }

  function addToAgent(candidate: MemoryCandidate) {
    const roleId = asText(context.agentRoleId) || asText(candidate.agentRoleId) || 'general'
    const title = asText(context.agentRoleTitle) || asText(candidate.agentRoleTitle) || roleId
    const agentId = safeMemoryId(roleId)
    const defaults = { version: 1, scope: 'agent', agentId, title, habits: [], corrections: [], createdAt: now }
    const path = join(layout.agentsPath, agentId + MEMORY_FILE_SUFFIX)
    // A record already changed in this batch comes before the file. Reading the file again would
    // drop what an earlier statement added.
    const stored = agents.get(path) ?? readMemoryFile(path, () => ({ ...defaults, updatedAt: now }))
    const targetField = agentField(candidate)
    const { record, savedItemCount } = appendTo(stored, targetField, candidate.content)
    // A title already stored wins over the one that came with the batch, which fills in where the
    // stored one is empty.
    agents.set(path, { ...record, scope: 'agent', title: stored.title || title, updatedAt: now })
    return { savedItemCount, targetField }
  }

  function addToWorkflow(candidate: MemoryCandidate) {
    if (!workflow) return { savedItemCount: 0, targetField: '' }
    const targetField = workflowField(candidate.type)
    const { record, savedItemCount } = appendTo(workflow, targetField, candidate.content)
    workflow = record
    return { savedItemCount, targetField }
  }

  const add = { project: addToProject, workflow: addToWorkflow, agent: addToAgent }
  return Object.freeze<MemoryWrites>({
    add: (candidate, target) => add[target](candidate),
    workflowMemory: () => workflow,
    write() {
      if (project) replaceJsonDurable(projectMemoryPath(layout), { ...project, updatedAt: now })
      for (const [path, record] of agents) replaceJsonDurable(path, record)
    },
  })
}
