/*
 * Turns a phase and lists of action ids into a contract, and the contract into the text that tells
 * a model what it may do in one turn. buildTurnActionContract settles the allowed and required
 * ids, picks the rules of the phase and looks up the catalogue entries; formatTurnActionContract
 * prints the outcome without deciding anew what is allowed. The phase sets the detail: no actions
 * for "forbid", one line for each in "plan", and fields, enums, example and verification in
 * "execute".
 */
import { trimmedText, unique, withoutAbsent } from '#shared/kit/values.ts'
import { isCanvasActionType } from '#shared/canvas/assistant/readers.ts'
import type { CanvasActionType } from '#shared/canvas/assistant/types.ts'
import { AGENT_V2_CANVAS_ACTION_CATALOG } from '../facades/portable.ts'
import type { ActionCatalogEntry } from '../facades/types.ts'

// What a model that writes its actions as text may do in one turn, in words that it is given with its prompt.

/** "forbid" may only explain and ask, "plan" may propose, and "execute" returns actions. */
export type TurnPhase = 'forbid' | 'plan' | 'execute'

/**
 * The example is optional because `describe` leaves it out unless the phase is "execute".
 */
export type ContractAction = Omit<ActionCatalogEntry, 'compactExample'> &
  Partial<Pick<ActionCatalogEntry, 'compactExample'>>

export interface TurnActionContract {
  readonly version: 1
  readonly catalogVersion: string
  readonly phase: TurnPhase
  readonly proposalId?: string
  readonly stepId?: string
  /**
   * May hold ids that the catalogue does not know; those have no entry in `actions`.
   */
  readonly allowedActionTypes: readonly string[]
  /** Only while executing. */
  readonly requiredActionTypes: readonly CanvasActionType[]
  readonly coreRules: readonly string[]
  readonly actions: readonly ContractAction[]
}

export interface TurnActionTerms {
  readonly phase: TurnPhase
  /** The whole catalogue unless given. */
  readonly allowedActionTypes?: readonly string[]
  /**
   * Read only while executing. If absent or empty, the allowed canvas action types all become
   * required.
   */
  readonly requiredActionTypes?: readonly string[]
  readonly proposalId?: string
  readonly stepId?: string
}

/**
 * A fixed label, not derived from the catalogue: a change to the entries does not alter it.
 */
const CATALOG_VERSION = 'canvas-actions-v1'
/**
 * These lines reach the model word for word, each behind "- ", so an edit here changes the prompt.
 * The Record type demands a list for each phase.
 */
const CORE_RULES: Readonly<Record<TurnPhase, readonly string[]>> = {
  forbid: [
    '本轮只允许分析、解释或澄清；不得输出 tessary-plan 或 tessary-actions。',
    '不得替换已有计划、追加动作或声称画布已经改变。',
  ],
  plan: [
    '本轮可输出 tessary-plan，但计划 actionTypes 只能来自下列当前动作标识；requiredActionTypes 只能是 actionTypes 的子集。',
    '计划不等于执行授权；本轮不得输出 tessary-actions 或声称画布已经改变。',
    '凡是向用户询问是否开始、继续或确认未来画布工作，必须在正文末尾输出且只输出一个严格 JSON 计划块：<tessary-plan>{"title":"计划标题","confirmationSummary":"确认后先完成什么","steps":[{"id":"step-1","title":"步骤标题","summary":"可验收结果","risk":"confirm","requiresConfirmation":true,"actionTypes":["v2_create_table_node"]}]}</tessary-plan>。actionTypes 必须替换成当前允许的真实动作；不得使用 Markdown 代码围栏。',
    '专业 Skill 决定做什么；动作目录只定义产品允许怎样动手。',
    '这套 Vedore Z3 通用助手受控动作不是导演或任何角色的私有执行器；内部 v2_* 名称仅是兼容 ID，所有角色共用同一动作层。',
    '外显回复不要使用 Markdown 星号、隐藏推理或内部编号。',
    '中风险动作只在用户明确要求时执行；不得在计划阶段暗中运行或断开连线。',
    '用户让你自由发挥时要先补全创作内容，不能把这类元指令原样写进 prompt。',
    '节点和资源优先使用图片1、视频1、资源1这类人能看懂的别名。',
  ],
  execute: [
    '只输出允许列表中的当前 Vedore Z3 兼容动作 ID；不得输出旧版、未知或未批准动作。',
    'requiredActionTypes 中列出的动作类型必须在同一动作块里完整返回；不要先交付半套动作。',
    '动作必须放在一个 <tessary-actions> JSON 块内；单动作可用对象，多动作使用数组。',
    '必须使用下面的规范字段、枚举和值类型；不得把 JSON 放进 Markdown 代码围栏。',
    '不得用正文代替动作，也不得在执行和验证前声称已经创建、写入或完成。',
  ],
}

/**
 * Trims before removing duplicates, or ' a' and 'a' would both stay: [' a', 'a', ' '] gives ['a'].
 */
const idsOf = (ids: readonly string[]) => unique(ids.map(trimmedText)).filter(Boolean)

function describe(entry: ActionCatalogEntry, phase: TurnPhase): ContractAction {
  // While executing, the catalogue's own entry is passed on, not a copy. Otherwise the detail is
  // replaced by empty lists, which keep the shape of the type.
  if (phase === 'execute') return entry
  const { actionId, description, riskLevel } = entry
  return { actionId, description, riskLevel, requiredFields: [], optionalFields: [], enums: {}, verification: [] }
}

export function buildTurnActionContract(terms: TurnActionTerms): TurnActionContract {
  const { phase, requiredActionTypes: required = [] } = terms
  const catalogue = AGENT_V2_CANVAS_ACTION_CATALOG
  // An empty list differs from an absent one: [] allows nothing, while leaving it out allows the
  // whole catalogue.
  const allowed = phase === 'forbid' ? [] : idsOf(terms.allowedActionTypes ?? catalogue.map(({ actionId }) => actionId))
  // Keeps the required ids within the allowed ones, so a turn is not told to return an action that
  // it may not use.
  const isRequired = (id: string): id is CanvasActionType => isCanvasActionType(id) && allowed.includes(id)
  return Object.freeze(
    withoutAbsent<TurnActionContract>({
      version: 1,
      catalogVersion: CATALOG_VERSION,
      phase,
      proposalId: trimmedText(terms.proposalId) || undefined,
      stepId: trimmedText(terms.stepId) || undefined,
      allowedActionTypes: allowed,
      requiredActionTypes:
        phase === 'execute' ? idsOf(required.length > 0 ? required : allowed).filter(isRequired) : [],
      coreRules: CORE_RULES[phase],
      actions: allowed.flatMap((id) => {
        // An id without an entry gives an empty list, which flatMap drops, so `actions` can be
        // shorter than the allowed ids but keeps their order.
        const entry = catalogue.find(({ actionId }) => actionId === id)
        return entry ? [describe(entry, phase)] : []
      }),
    }),
  )
}

/**
 * An empty list is printed as 'none', so the line still states a value.
 */
const orNone = (items: readonly string[], separator: string) => items.join(separator) || 'none'
const fieldsText = (fields: ContractAction['requiredFields']) =>
  orNone(
    fields.map(({ name, type }) => `${name}:${type}`),
    ', ',
  )

function actionLines(action: ContractAction, phase: TurnPhase): readonly string[] {
  const { actionId, compactExample, description, enums, optionalFields, requiredFields, riskLevel, verification } =
    action
  const line = `- ${actionId}；risk=${riskLevel}；用途=${description}`
  // Stops here because `describe` has emptied the remaining fields; printing them would claim
  // 'none' for an action that does have required fields.
  if (phase !== 'execute') return [line]
  // An enum { mode: ['a', 'b'] } is printed as mode:a|b.
  const choices = Object.entries(enums).map(([name, values]) => `${name}:${values.join('|')}`)
  return [
    line,
    `  required=${fieldsText(requiredFields)}`,
    `  optional=${fieldsText(optionalFields)}`,
    `  enums=${orNone(choices, ', ')}`,
    `  example=${JSON.stringify(compactExample)}`,
    `  verification=${verification.join('；')}`,
  ]
}

export function formatTurnActionContract(contract: TurnActionContract): string {
  const { actions, allowedActionTypes, catalogVersion, phase, proposalId, requiredActionTypes, stepId, version } =
    contract
  // The lines for the proposal, the step and the actions are left out when there is nothing to
  // say, while both lists of ids are printed in every phase.
  return [
    '## Vedore Z3 通用助手受控动作',
    '<tessary-turn-action-contract>',
    `version=${version}; catalogVersion=${catalogVersion}; phase=${phase}`,
    ...(proposalId ? [`proposalId=${proposalId}`] : []),
    ...(stepId ? [`stepId=${stepId}`] : []),
    `allowedActionTypes=${orNone(allowedActionTypes, '|')}`,
    `requiredActionTypes=${orNone(requiredActionTypes, '|')}`,
    'rules:',
    ...contract.coreRules.map((rule) => `- ${rule}`),
    ...(actions.length > 0 ? ['actions:', ...actions.flatMap((action) => actionLines(action, phase))] : []),
    '</tessary-turn-action-contract>',
  ].join('\n')
}
