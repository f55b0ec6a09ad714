/*
 * Declares the list names, records and request channels for reading and changing both memories.
 * Candidates are saved in batches, and a later request accepts or dismisses one by its id, which
 * answers the decision and the list it went to. Single entries are deleted by list name and text,
 * while promoted project entries have ids and a channel of their own. Project requests take the
 * folder path as their first argument; personal ones take no path.
 */
import { type Failure, request, type Result } from './channel.ts'

// What the assistant's two long-term memories hold: the user's own, and that of a project.

export const PERSONAL_MEMORY_LISTS = [
  'preferences',
  'aestheticPreferences',
  'collaborationHabits',
  'modelPreferences',
] as const
/**
 * Derived from the array, so the names exist once for both run time and types. A name added there
 * becomes a required list of `CoreAssistantMemory` and a valid `key` for deleting or updating a
 * personal item.
 */
export type PersonalMemoryList = (typeof PERSONAL_MEMORY_LISTS)[number]

/**
 * List names are not unique across memories: `preferences` is also a personal list, and
 * `decisions` below is also a setting set target. A name alone therefore does not tell which
 * memory is meant.
 */
export const PROJECT_MEMORY_LISTS = ['facts', 'preferences', 'lockedAssets'] as const
export const WORKFLOW_MEMORY_LISTS = ['decisions', 'contextNotes'] as const

/** The lists of the project's setting set that take statements. */
export const PROJECT_SETTING_SET_TARGETS = [
  'story.notes',
  'screenplay.breakdown',
  'characters.assets',
  'scenes.assets',
  'visualStyle.rules',
  'productionPlan.nextActions',
  'assetRegistry.items',
  'decisions',
] as const
/**
 * The dot belongs to the literal: `'story.notes'` is one value of this union, and the types do not
 * tie it to a nested field of `projectSettingSet`.
 */
export type ProjectSettingSetTarget = (typeof PROJECT_SETTING_SET_TARGETS)[number]

/**
 * No type here carries this limit: `content` is a plain string everywhere, so code that takes one
 * has to compare the length itself.
 */
export const MAX_PROJECT_MEMORY_CONTENT_CHARS = 800

export interface MemoryDecision {
  readonly candidateId: string
  readonly decidedAt: number
  readonly decidedBy: 'system' | 'user'
  readonly decision: 'confirm' | 'dismiss'
  readonly decisionId: string
  readonly reason: string
  readonly targetScope: string
}

export interface MemoryCandidate {
  readonly id: string
  readonly scope: string
  readonly type: string
  readonly status: string
  readonly content: string
  readonly createdAt: number
  readonly savedAt: number
  readonly workflowId?: string
  readonly memoryDecision?: MemoryDecision
  /**
   * Lets a candidate carry further fields. Their values are `unknown` and need a check before use,
   * and a misspelled field name may pass as one of them.
   */
  readonly [field: string]: unknown
}

/**
 * The `Record` adds one required array of strings for each personal list, such as
 * `memory.preferences`. The times of the memory itself are strings, while those of its candidates
 * are numbers, so the two cannot be compared directly.
 */
export interface CoreAssistantMemory extends Readonly<Record<PersonalMemoryList, readonly string[]>> {
  readonly version: 1
  readonly scope: 'application'
  readonly title: string
  readonly candidateSchemaVersion: 2
  readonly candidates: readonly MemoryCandidate[]
  readonly createdAt: string
  readonly updatedAt: string
}

export interface PersonalMemoryBundle {
  readonly version: 1
  readonly loadedAt: number
  readonly layout: { readonly memoryPath: string }
  readonly memory: CoreAssistantMemory
}

/** What a batch of candidates says of the conversation that it comes from. */
export interface CandidateBatch {
  /**
   * Typed only as objects, so a receiver cannot count on the fields of `MemoryCandidate` being
   * there.
   */
  readonly candidates: readonly object[]
  readonly workflowId?: string
  readonly workflowTitle?: string
  readonly assistantId?: string
  readonly assistantTitle?: string
  readonly agentRoleId?: string
  readonly agentRoleTitle?: string
  readonly projectTitle?: string
  readonly retainCount?: number
}

export interface CandidateResolution {
  readonly candidateId: string
  readonly action: 'accept' | 'dismiss'
}

export type ResolutionAnswer = Result<
  {
    readonly action: 'accept' | 'dismiss'
    readonly candidateId: string
    readonly decision: MemoryDecision
    readonly savedItemCount: number
    readonly targetField: string
    readonly targetScope: string
  },
  ScopeFailure
>

/** "not-project-scope" for a canvas that has no project memory. */
export interface ScopeFailure {
  readonly status?: string
}

export interface ProjectMemoryPromotion {
  readonly content: string
  readonly createdAt: number
  readonly memoryId: string
  readonly projectId: string
  readonly scope: 'project'
  readonly sourceCanvasId: string
  readonly sourceMessageId: string
  readonly sourceRunId?: string
  readonly sourceThreadId: string
  readonly updatedAt: number
  readonly version: 2
  readonly workspaceId: string
}

export interface ProjectMemory extends Readonly<Record<(typeof PROJECT_MEMORY_LISTS)[number], readonly unknown[]>> {
  readonly projectSettingSet: Readonly<Record<string, unknown>>
  readonly promotionsV2: readonly ProjectMemoryPromotion[]
}

/**
 * Loading answers this bundle bare, without an `ok` member, but a failure has `bundle: null`.
 * Testing for `bundle` tells the two apart.
 */
export interface ProjectMemoryBundle {
  readonly version: 1
  readonly loadedAt: number
  readonly layout: object
  readonly project: ProjectMemory
  readonly skill: unknown
  readonly run: unknown
  readonly agents: Readonly<Record<string, unknown>>
  readonly workflow: unknown
}

interface PromotionScope {
  /**
   * The literal type makes the caller state this: a request that leaves it out or sets it to false
   * does not compile.
   */
  readonly explicitUserAction: true
  readonly workspaceId: string
  readonly projectId: string
}

/**
 * The scope is joined to each variant, and `action` decides the rest. An update takes `memoryId`
 * and `content` but no source fields, so it cannot name another origin; a delete takes the id
 * alone.
 */
export type PromotionRequest = PromotionScope &
  (
    | {
        readonly action: 'create'
        readonly content: string
        readonly sourceCanvasId: string
        readonly sourceThreadId: string
        readonly sourceMessageId: string
        readonly sourceRunId?: string
      }
    | { readonly action: 'update'; readonly memoryId: string; readonly content: string }
    | { readonly action: 'delete'; readonly memoryId: string }
  )

/**
 * Test `ok` before `status`: the failure's status is any string, so comparing with `'created'`
 * does not rule a failure out. `item` is optional even on success, whereas `deletedCount` is
 * present for every successful status.
 */
export type PromotionAnswer =
  | {
      readonly ok: true
      readonly status: 'created' | 'duplicate' | 'updated' | 'unchanged' | 'deleted'
      readonly deletedCount: number
      readonly item?: ProjectMemoryPromotion
    }
  /** `error` is a code when the status is "rejected". */
  | (Failure & { readonly status: string })

/**
 * An entry is named by its text, not by an id. The types accept any string as `key` and leave
 * `workflowId` optional even for the scope `workflow`, so neither is checked at compile time.
 */
export interface MemoryItemDeletion {
  readonly scope: 'project' | 'workflow'
  readonly key: string
  readonly value: string
  readonly workflowId?: string
  readonly workflowTitle?: string
}

export const MEMORY_CHANNELS = Object.freeze({
  loadPersonalMemory: request<[], PersonalMemoryBundle>('desktop:load-personal-memory'),
  savePersonalMemoryCandidates: request<
    [CandidateBatch],
    { readonly ok: true; readonly savedCount: number; readonly memoryPath?: string }
  >('desktop:save-personal-memory-candidates'),
  resolvePersonalMemoryCandidate: request<[CandidateResolution], ResolutionAnswer>(
    'desktop:resolve-personal-memory-candidate',
  ),
  deletePersonalMemoryItem: request<
    [{ readonly key: PersonalMemoryList; readonly value: string }],
    Result<{ readonly deletedCount: number; readonly key: string; readonly scope: string }>
  >('desktop:delete-personal-memory-item'),
  updatePersonalMemoryItem: request<
    [{ readonly key: PersonalMemoryList; readonly value: string; readonly sourceValues: readonly string[] }],
    Result<{ readonly updatedCount: number; readonly key: string; readonly scope: string }>
  >('desktop:update-personal-memory-item'),

  ensureProjectMemory: request<[folderPath: string], object>('desktop:ensure-project-memory'),
  loadProjectMemory: request<
    [folderPath: string, workflowId?: string],
    ProjectMemoryBundle | (Failure & ScopeFailure & { readonly bundle: null })
  >('desktop:load-project-memory'),
  saveProjectMemoryCandidates: request<
    [folderPath: string, batch: CandidateBatch],
    Result<
      { readonly savedCount: number; readonly runMemoryPath?: string },
      ScopeFailure & { readonly savedCount: number }
    >
  >('desktop:save-project-memory-candidates'),
  resolveProjectMemoryCandidate: request<[folderPath: string, CandidateResolution], ResolutionAnswer>(
    'desktop:resolve-project-memory-candidate',
  ),
  deleteProjectMemoryItem: request<
    [folderPath: string, MemoryItemDeletion],
    Result<{ readonly deletedCount: number; readonly key: string; readonly scope: string }, ScopeFailure>
  >('desktop:delete-project-memory-item'),
  changeProjectMemoryPromotion: request<[folderPath: string, PromotionRequest], PromotionAnswer>(
    'desktop:change-project-memory-promotion',
  ),
})
