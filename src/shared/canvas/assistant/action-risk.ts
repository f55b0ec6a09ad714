/*
 * Grades assistant actions by risk and decides what a mode does with each grade: run it, ask first
 * or refuse. An action's type gives its grade, unless its content shows that it replaces
 * something. The grades of several actions fold into one proposal risk, while
 * `checkModeAllowsRisk` weighs a single grade against a mode's profile.
 */
import type { ActionRiskClass, AssistantCanvasAction, CanvasActionType, ProposalRisk } from './types.ts'

const RISK_OF_TYPE: Readonly<Record<CanvasActionType, ActionRiskClass>> = {
  v2_arrange_canvas: 'low-risk-organize',
  v2_connect_nodes: 'low-risk-organize',
  v2_disconnect_nodes: 'destructive-edit',
  v2_move_node: 'low-risk-organize',
  v2_select_node: 'read-only',
  v2_create_node: 'low-risk-draft',
  v2_duplicate_node: 'low-risk-draft',
  v2_update_node: 'low-risk-draft',
  v2_run_node: 'cost-bearing-generation',
  v2_transfer_node_text: 'low-risk-draft',
  v2_create_table_node: 'low-risk-draft',
  v2_update_table_rows: 'low-risk-draft',
  v2_create_asset_group_from_table_row: 'low-risk-draft',
  v2_update_group_category: 'low-risk-organize',
  v2_import_resource: 'low-risk-draft',
  v2_set_resource_favorite: 'low-risk-organize',
  v2_update_resource_metadata: 'low-risk-organize',
}

/**
 * The type covers every known action, but a name from outside may still miss the table; it then
 * gets the grade that every mode forbids.
 */
export const riskOfActionType = (type: CanvasActionType): ActionRiskClass =>
  RISK_OF_TYPE[type] ?? 'external-or-file-risk'

function replacesContent(action: AssistantCanvasAction): boolean {
  switch (action.type) {
    case 'v2_update_table_rows':
      return action.mode === 'replace-confirmed'
    case 'v2_transfer_node_text':
      return action.mode === 'overwrite_text'
    case 'v2_update_node':
      // An empty string counts as well, since it would blank the field. An update with neither
      // field keeps the table's low-risk grade.
      return action.text !== undefined || action.prompt !== undefined
    default:
      return false
  }
}

export const classifyActionRisk = (action: AssistantCanvasAction): ActionRiskClass =>
  replacesContent(action) ? 'destructive-edit' : riskOfActionType(action.type)

const LOW_RISKS: readonly ActionRiskClass[] = ['low-risk-draft', 'low-risk-organize', 'read-only']

/**
 * One grade outside the low ones makes the whole proposal high. `every` is true for an empty list,
 * so the length check is what turns no actions into "confirm" instead of "low".
 */
export function proposalRiskOf(risks: readonly ActionRiskClass[]): ProposalRisk {
  if (!risks.every((risk) => LOW_RISKS.includes(risk))) return 'high'
  return risks.length > 0 ? 'low' : 'confirm'
}

export interface AssistantModeProfile {
  readonly id: string
  readonly label: string
  readonly allowedRiskLevels: readonly ActionRiskClass[]
  readonly requiresConfirmationFor: readonly ActionRiskClass[]
  readonly forbiddenActions: readonly ActionRiskClass[]
}

const RISKY: readonly ActionRiskClass[] = ['cost-bearing-generation', 'destructive-edit', 'batch-operation']
/**
 * Includes `RISKY`, so a grade added there is also asked about in the step-by-step mode and
 * forbidden in the reading modes.
 */
const WRITING: readonly ActionRiskClass[] = ['low-risk-organize', 'low-risk-draft', ...RISKY]
const ASK_EACH_STEP: AssistantModeProfile = {
  id: 'ask-each-step',
  label: '逐步确认',
  allowedRiskLevels: ['read-only'],
  requiresConfirmationFor: WRITING,
  forbiddenActions: ['external-or-file-risk'],
}
const readingMode = (id: string, label: string): AssistantModeProfile => ({
  id,
  label,
  allowedRiskLevels: ['read-only'],
  requiresConfirmationFor: [],
  forbiddenActions: [...WRITING, 'external-or-file-risk'],
})
const MODE_PROFILES: readonly AssistantModeProfile[] = [
  ASK_EACH_STEP,
  {
    id: 'low-risk-auto',
    label: '低风险自动',
    allowedRiskLevels: LOW_RISKS,
    requiresConfirmationFor: RISKY,
    forbiddenActions: ['external-or-file-risk'],
  },
  readingMode('plan', '只做计划'),
  readingMode('review', '只读审阅'),
]

export interface ModeDecision {
  readonly allowed: boolean
  readonly modeId: string
  readonly reason: string
  readonly requiresConfirmation: boolean
  readonly riskLevel: ActionRiskClass
}

/** An unknown mode asks before every step. */
const profileOf = (modeId: string) => MODE_PROFILES.find(({ id }) => id === modeId) ?? ASK_EACH_STEP

export const assistantModeLabel = (modeId: string): string => profileOf(modeId).label

export function checkModeAllowsRisk(modeId: string, riskLevel: ActionRiskClass): ModeDecision {
  const profile = profileOf(modeId)
  const needsConfirmation = profile.requiresConfirmationFor.includes(riskLevel)
  // A forbidden grade loses even if another list names it, and a grade in no list is refused. In
  // "low-risk-auto", "cost-bearing-generation" is allowed through the confirmation list alone, so
  // `requiresConfirmation` becomes true; in "plan" it is forbidden and both flags are false.
  const allowed =
    !profile.forbiddenActions.includes(riskLevel) &&
    (profile.allowedRiskLevels.includes(riskLevel) || needsConfirmation)
  const requiresConfirmation = allowed && needsConfirmation
  const verdict = requiresConfirmation ? '需要用户确认后才能执行' : allowed ? '允许执行' : '不允许执行'
  // `modeId` is the profile's own id, so an unknown mode comes back as "ask-each-step".
  return {
    allowed,
    modeId: profile.id,
    reason: `${profile.label}${verdict} ${riskLevel} 动作。`,
    requiresConfirmation,
    riskLevel,
  }
}
