/*
 * Turns a skill written in short form into a full definition, and a full definition into a
 * versioned record for export. The short form must carry the six written fields, and
 * fillSkillDefinitionDefaults derives whatever else is missing from them. exportSkillDefinition
 * expects a filled definition and has no fallbacks of its own. Neither function changes its input.
 */
import { type AgentRoleId, compatibleRoleGroups, type RoleGroup } from '#shared/models/agent-roles.ts'
import { unique } from '#shared/kit/values.ts'

/** A working method that a role applies to a task node. */
export interface SkillDefinition {
  readonly id: string
  readonly title: string
  readonly summary: string
  readonly agentIds: readonly AgentRoleId[]
  readonly outputType: string
  readonly modelSlots: readonly string[]
  readonly compatibleRoleIds: readonly RoleGroup[]
  readonly recommendedRoleIds: readonly RoleGroup[]
  readonly capabilityPrerequisites: readonly string[]
  readonly category: string
  readonly examples: readonly string[]
  readonly methods: readonly string[]
  readonly modelCapabilityPreferences: readonly string[]
  readonly outputContracts: readonly string[]
  readonly roleAttachment: { readonly defaultScope: string; readonly installSurface: string }
  readonly serverBoundary: { readonly capabilityKey: string; readonly source: string; readonly status: string }
  readonly verificationRules: readonly string[]
}

type WrittenField = 'id' | 'title' | 'summary' | 'agentIds' | 'outputType' | 'modelSlots'
/**
 * Null counts as missing, just like undefined. An empty list that was written down is a real value
 * and is kept, because the defaults are applied with ??.
 */
type Optional<Fields> = { readonly [Key in keyof Fields]?: Fields[Key] | null }
/** The short form in which a skill is written down. */
export type AuthoredSkill = Pick<SkillDefinition, WrittenField> & Optional<Omit<SkillDefinition, WrittenField>>

export function fillSkillDefinitionDefaults(skill: AuthoredSkill): SkillDefinition {
  const { agentIds, id, modelSlots, outputType, summary } = skill
  // Worked out before the result, since the recommended groups fall back to it: a skill that names
  // neither list recommends the groups it is compatible with.
  const compatibleRoleIds = unique(skill.compatibleRoleIds ?? compatibleRoleGroups(agentIds))
  // The spread comes first so that the filled values replace any null in the short form. Without
  // agentIds the category ends up as an empty string. Lists are not copied here: the default
  // modelCapabilityPreferences is the same array as modelSlots.
  return {
    ...skill,
    compatibleRoleIds,
    recommendedRoleIds: unique(skill.recommendedRoleIds ?? compatibleRoleIds),
    capabilityPrerequisites: skill.capabilityPrerequisites ?? [],
    category: skill.category ?? agentIds[0] ?? '',
    examples: skill.examples ?? [],
    methods: skill.methods ?? [summary],
    modelCapabilityPreferences: skill.modelCapabilityPreferences ?? modelSlots,
    outputContracts: skill.outputContracts ?? [outputType],
    roleAttachment: skill.roleAttachment ?? { defaultScope: 'global', installSurface: 'assistant-or-role' },
    serverBoundary: skill.serverBoundary ?? { capabilityKey: id, source: 'client-local', status: 'reserved' },
    verificationRules: skill.verificationRules ?? [`输出必须符合「${outputType}」边界。`],
  }
}

/** The public record of a skill. It shares nothing with the definition. */
export function exportSkillDefinition(skill: SkillDefinition) {
  const { category, summary } = skill
  // Copies go one level deep, which is enough because the lists and serverBoundary hold only
  // strings. agentIds, outputType, modelSlots and roleAttachment are left out of the record.
  return {
    version: 1 as const,
    skillId: skill.id,
    displayName: skill.title,
    summary,
    category,
    capabilityPrerequisites: [...skill.capabilityPrerequisites],
    compatibleRoleIds: [...skill.compatibleRoleIds],
    recommendedRoleIds: [...skill.recommendedRoleIds],
    examples: [...skill.examples],
    methods: [...skill.methods],
    modelCapabilityPreferences: [...skill.modelCapabilityPreferences],
    outputContracts: [...skill.outputContracts],
    serverBoundary: { ...skill.serverBoundary },
    verificationRules: [...skill.verificationRules],
  }
}
