/*
 * Carries out the project's memory requests: loading everything, storing a batch of candidates,
 * letting the user decide on one, deleting a stored item and changing promotions. Statements go
 * into the lists of the project, a canvas or a role, while the candidates themselves are kept as a
 * history in the run's file and in the canvas's. Lists are written before the histories that call
 * a candidate accepted, so an error in between does not leave a history that claims more than was
 * stored. The canvas's lists and history share a file, so its changes are gathered in one record
 * and written in one go.
 */
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import {
  type MemoryCandidate,
  PROJECT_MEMORY_LISTS,
  type ProjectMemoryBundle,
  type PromotionAnswer,
  type ResolutionAnswer,
  WORKFLOW_MEMORY_LISTS,
} from '#shared/bridge/memory.ts'
import { asList, asRecord, isOneOf, pickMembers, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { readJsonOrNull, replaceJsonDurable } from '#main/platform/files/text-files.ts'
import type { ProjectMemoryLayout } from '../projects/layout.ts'
import { MEMORY_FILE_SUFFIX, safeMemoryId } from '../projects/memory-files.ts'
import { findCandidate, mergeCandidates, normalizeCandidate, patchCandidates, retainCountOf } from './candidates.ts'
import { readMemoryFile, removeStringItem } from './memory-record.ts'
import {
  appendMemoryAuditEvents,
  automaticTargetScope,
  createMemoryWrites,
  decisionScopeOf,
  memoryDecisionOf,
  projectMemoryPath,
  readProjectMemory,
  readWorkflowMemory,
  runMemoryPath,
  workflowMemoryPath,
} from './memory-writes.ts'
import { applyProjectMemoryPromotionMutationV2 } from './promotions.ts'
import { projectSettingSetTargetFromDeleteKey, removeProjectSettingSetItem } from './setting-set.ts'

// Everything here runs inside the file gate of the project, held by the caller.

const MAX_WORKFLOW_CANDIDATES = 120
const CONTEXT_FIELDS = ['assistantId', 'assistantTitle', 'agentRoleId', 'agentRoleTitle', 'projectTitle'] as const

/**
 * An empty id stays empty instead of being turned into a file name, since the callers take it to
 * mean that there is no canvas.
 */
const workflowIdOf = ({ workflowId }: UnknownRecord) => (workflowId ? safeMemoryId(workflowId) : '')
const refusal = (error: string) => ({ ok: false, error }) as const

export function readProjectMemoryBundle(layout: ProjectMemoryLayout, workflowId: unknown): ProjectMemoryBundle {
  const { agentsPath, memoryPath } = layout
  // A project without a folder for roles is no error and simply has none.
  const files = existsSync(agentsPath) ? readdirSync(agentsPath) : []
  const agents = files
    .filter((name) => name.endsWith(MEMORY_FILE_SUFFIX))
    .map((name) => [name.slice(0, -MEMORY_FILE_SUFFIX.length), readJsonOrNull(join(agentsPath, name))] as const)
  // Run, canvas and skill may be null in the answer, but a role whose file yields null is left out
  // altogether, so every role listed has a memory.
  return {
    version: 1,
    loadedAt: Date.now(),
    layout: pickMembers(layout, ['memoryPath', 'manifestPath', 'artifactsPath', 'artifactFolders', 'runsPath']),
    project: readProjectMemory(layout),
    skill: readJsonOrNull(join(memoryPath, 'skill.memory.json')),
    run: readJsonOrNull(runMemoryPath(layout)),
    agents: Object.fromEntries(agents.filter(([, memory]) => memory !== null)),
    workflow: workflowId ? readJsonOrNull(workflowMemoryPath(layout, safeMemoryId(workflowId))) : null,
  }
}

/**
 * The fixed fields come after the stored ones and so replace older values, while createdAt is set
 * just when the file is new. Other stored fields are kept.
 */
function changeRunMemory(
  layout: ProjectMemoryLayout,
  now: string,
  change: (candidates: unknown) => readonly unknown[],
) {
  const path = runMemoryPath(layout)
  const stored = readMemoryFile(path, () => ({ createdAt: now }))
  const fixed = { version: 1, scope: 'run', candidateSchemaVersion: 2 }
  replaceJsonDurable(path, { ...stored, ...fixed, candidates: change(stored.candidates), updatedAt: now })
  return path
}

export function appendMemoryCandidates(layout: ProjectMemoryLayout, batch: UnknownRecord) {
  const time = Date.now()
  const now = new Date(time).toISOString()
  const workflowId = workflowIdOf(batch)
  const context = { ...pickMembers(batch, CONTEXT_FIELDS), workflowId, workflowTitle: batch.workflowTitle }
  // Positions are those in the whole batch, with gaps where a candidate could not be normalized.
  // If none is left, nothing is read or written.
  const candidates = asList(batch.candidates).flatMap(
    (candidate, position) => normalizeCandidate(candidate, context, position, time) ?? [],
  )
  if (candidates.length === 0) return { ok: true, savedCount: 0 } as const
  const writes = createMemoryWrites(layout, context, now)
  const events: object[] = []

  /** What clearly belongs somewhere is written at once; the rest waits for the user. */
  function capture(candidate: MemoryCandidate): MemoryCandidate {
    // Without a target the candidate is returned as it came, without an audit event, and stays
    // open in the history until resolveMemoryCandidate is called for it.
    const target = automaticTargetScope(candidate)
    if (!target) return candidate
    const { savedItemCount, targetField } = writes.add(candidate, target)
    const targetScope = decisionScopeOf(target)
    const reason = '系统自动沉淀稳定记忆，用户可在设置中查看或删除。'
    const facts = { decidedBy: 'system', decision: 'confirm', reason, targetScope } as const
    // The place is recorded under both of its names: for a role, scope is role-internal and
    // targetScope is agent.
    events.push({
      action: 'auto-save-memory',
      candidateId: candidate.id,
      candidateType: candidate.type,
      candidateContent: candidate.content,
      eventType: 'confirm',
      roleId: context.agentRoleId || candidate.agentRoleId || '',
      scope: targetScope,
      targetField,
      targetScope: target,
      timestamp: now,
      workflowId,
    })
    return {
      ...candidate,
      acceptedAt: now,
      acceptedScope: target,
      classificationStatus: 'confirmed',
      memoryDecision: memoryDecisionOf(candidate.id, facts, time),
      savedItemCount,
      status: 'accepted',
    }
  }

  const captured = candidates.map(capture)
  const retainCount = retainCountOf(batch.retainCount)
  // All statements have been added by now, so an error while reading a role's file has already
  // ended the call before this first write. The audit and the histories follow once the lists are
  // stored.
  writes.write()
  appendMemoryAuditEvents(layout, events)
  const path = changeRunMemory(layout, now, (stored) => mergeCandidates(stored, captured, retainCount))
  // Taken from the writes and not read again, because this record holds the statements just added,
  // which are not in the file yet. It is written even if none was meant for the canvas, since its
  // history receives every captured candidate.
  const workflow = writes.workflowMemory()
  if (workflow) {
    // The canvas keeps a shorter history than the run: a retain count of 500 becomes 120 here,
    // while 50 stays 50.
    const limit = Math.min(retainCount, MAX_WORKFLOW_CANDIDATES)
    const memoryCandidates = mergeCandidates(workflow.memoryCandidates, captured, limit)
    const changed = { ...workflow, candidateSchemaVersion: 2, memoryCandidates, updatedAt: now }
    replaceJsonDurable(workflowMemoryPath(layout, workflowId), changed)
  }
  return { ok: true, savedCount: captured.length, runMemoryPath: path } as const
}

/** In the run's history and in that of the canvas, whose record may hold other changes already. */
function patchStoredCandidates(
  layout: ProjectMemoryLayout,
  workflow: { readonly id: string; readonly memory: UnknownRecord } | null,
  isMeant: (candidate: UnknownRecord) => boolean,
  patch: object,
  now: string,
): void {
  // The run's history is patched in any case. A null workflow means that there is no canvas record
  // to change.
  changeRunMemory(layout, now, (stored) => patchCandidates(stored, isMeant, patch))
  if (!workflow) return
  const memoryCandidates = patchCandidates(workflow.memory.memoryCandidates, isMeant, patch)
  replaceJsonDurable(workflowMemoryPath(layout, workflow.id), { ...workflow.memory, memoryCandidates, updatedAt: now })
}

export function resolveMemoryCandidate(layout: ProjectMemoryLayout, request: UnknownRecord): ResolutionAnswer {
  const time = Date.now()
  const now = new Date(time).toISOString()
  const candidateId = trimmedText(request.candidateId)
  if (candidateId === '') return refusal('缺少候选记忆 ID。')
  const run = readMemoryFile(runMemoryPath(layout), () => ({}))
  const candidate = findCandidate(run.candidates, candidateId)
  if (!candidate) return refusal('没有找到这条候选记忆。')

  const action = request.action === 'dismiss' ? 'dismiss' : 'accept'
  // The user saw it in the project, so one that names no place of its own goes to the project.
  const target = automaticTargetScope(candidate) ?? 'project'
  // The candidate serves as the context, so the canvas and role stored with it decide which files
  // are meant, not anything in the request.
  const writes = createMemoryWrites(layout, candidate, now)
  // A dismissal adds nothing, but the canvas's record has been read all the same, so the candidate
  // can be marked as dismissed there too.
  const { savedItemCount, targetField } =
    action === 'accept' ? writes.add(candidate, target) : { savedItemCount: 0, targetField: '' }
  const isAccepted = action === 'accept'
  const decision = memoryDecisionOf(
    candidateId,
    {
      decidedBy: 'user',
      decision: isAccepted ? 'confirm' : 'dismiss',
      reason: isAccepted ? '用户确认保存到项目记忆。' : '用户忽略这条候选记忆。',
      targetScope: decisionScopeOf(target),
    },
    time,
  )
  const patch = isAccepted
    ? { status: 'accepted', classificationStatus: 'confirmed', acceptedAt: now, acceptedScope: target, savedItemCount }
    : { status: 'dismissed', classificationStatus: 'dismissed', dismissedAt: now }
  writes.write()
  const memory = writes.workflowMemory()
  const workflow = memory && { id: workflowIdOf(candidate), memory }
  // Has to come after write(), and takes the record from the writes, so that a statement accepted
  // for the canvas is stored together with its new status.
  patchStoredCandidates(layout, workflow, ({ id }) => id === candidateId, { ...patch, memoryDecision: decision }, now)
  return { ok: true, action, candidateId, decision, savedItemCount, targetField, targetScope: target }
}

export function deleteConfirmedMemoryItem(layout: ProjectMemoryLayout, request: UnknownRecord) {
  const now = new Date().toISOString()
  const [key, value] = [trimmedText(request.key), trimmedText(request.value)]
  const scope = request.scope === 'workflow' ? 'workflow' : 'project'
  const workflowId = workflowIdOf(request)
  if (key === '' || value === '') return refusal('缺少要删除的记忆条目。')
  // Candidates are matched by their text alone, so each one with this text is marked, even if
  // several were saved at different times.
  const isDeleted = ({ content }: UnknownRecord) => trimmedText(content) === value
  const patch = { classificationStatus: 'deleted', deletedAt: now, status: 'deleted' }
  // A function, so that the canvas's file is read once the request is known to be valid. It gives
  // null without a canvas id, which a project deletion accepts and a canvas deletion refuses.
  const stored = () => (workflowId ? readWorkflowMemory(layout, workflowId, request.workflowTitle) : null)

  // The shared end of all three kinds of deletion: it marks the candidates, records the event and
  // answers. The lists of the project must be written before it is called, while a canvas's
  // changed list is passed in and written here along with its history.
  function finish(answeredKey: string, deletedCount: number, memory: UnknownRecord | null) {
    patchStoredCandidates(layout, memory && { id: workflowId, memory }, isDeleted, patch, now)
    const event = { action: 'delete-confirmed-memory', eventType: 'delete', key: answeredKey, scope, summary: value }
    appendMemoryAuditEvents(layout, [{ ...event, timestamp: now, ...(scope === 'workflow' && { workflowId }) }])
    return { ok: true, deletedCount: Math.max(0, deletedCount), key: answeredKey, scope } as const
  }

  if (scope === 'workflow') {
    if (!isOneOf(key, WORKFLOW_MEMORY_LISTS)) return refusal('不支持的画布记忆类型。')
    const memory = stored()
    if (!memory) return refusal('缺少画布记忆文件。')
    const left = removeStringItem(memory[key], value)
    return finish(key, asList(memory[key]).length - left.length, { ...memory, [key]: left })
  }
  // Keys of the setting set, such as projectSettingSet.story.notes, are tried first, because they
  // are not among the plain lists and would be refused below.
  const target = projectSettingSetTargetFromDeleteKey(key)
  const project = readProjectMemory(layout)
  const write = (changed: object) => replaceJsonDurable(projectMemoryPath(layout), { ...changed, updatedAt: now })
  if (target) {
    const { deletedCount, projectMemory } = removeProjectSettingSetItem(project, target, value)
    write(projectMemory)
    return finish(`projectSettingSet.${target}`, deletedCount, stored())
  }
  if (!isOneOf(key, PROJECT_MEMORY_LISTS)) return refusal('不支持的项目记忆类型。')
  const left = removeStringItem(project[key], value)
  write({ ...project, [key]: left })
  // The difference in length counts each copy removed. It may be 0, and candidates with this text
  // are marked even then.
  return finish(key, project[key].length - left.length, stored())
}

/** The caller has proved that the request means this project, which may have had another path when it was written. */
export function mutateProjectMemoryPromotionV2(layout: ProjectMemoryLayout, request: unknown): PromotionAnswer {
  const memory = readProjectMemory(layout)
  const projectId = trimmedText(asRecord(request).projectId)
  // Stored promotions take on the project id of the request. After the folder was renamed, the id
  // they were saved with would no longer agree with the new path, and they could not be edited or
  // deleted.
  const stored = memory.promotionsV2.map((promotion) => ({ ...promotion, projectId }))
  const result = applyProjectMemoryPromotionMutationV2(stored, request)
  if (!result.ok) return { ok: false, error: result.error, status: result.status }
  const { status, item, deletedCount = 0, promotions } = result
  // Other successful outcomes, such as duplicate, change nothing, so the file and its updatedAt
  // stay as they are.
  if (isOneOf(status, ['created', 'updated', 'deleted'])) {
    const changed = { projectMemoryPromotionsSchemaVersion: 2, promotionsV2: promotions }
    replaceJsonDurable(projectMemoryPath(layout), { ...memory, ...changed, updatedAt: new Date().toISOString() })
  }
  return { ok: true, deletedCount, ...(item && { item }), status }
}
