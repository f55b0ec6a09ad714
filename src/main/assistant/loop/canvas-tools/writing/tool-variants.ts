/*
 * Gives a writing tool its description, parameter schema, argument check, failure texts and a way
 * to resolve its target. Graph tools bring their own profile and share one set of texts; the
 * others are looked up by name in the tables here. The registry policy decides which forms of a
 * tool are offered, and the same flags shape both the schema and the check. Node references in the
 * arguments are turned into ids or table references through the resolvers.
 */
import { NAME as LAYOUT_TOOL, validLayoutArguments } from '#shared/assistant/plans/layout-plan.ts'
import {
  parameters as literalParameters,
  validArguments as isLiteral,
} from '#shared/assistant/plans/literal-replacement.ts'
import {
  cleanArguments as cleanSettings,
  NAME as SETTINGS_TOOL,
  parametersFor as settingsParameters,
} from '#shared/assistant/plans/node-settings-plan.ts'
import { contentText } from '#shared/assistant/plans/plan-checks.ts'
import {
  argumentReferences,
  cleanArguments as cleanTable,
  parameters as tableParameters,
  TOOL as TABLE_TOOL,
} from '#shared/assistant/plans/table-arguments.ts'
import { isGraphTool } from '#shared/assistant/plans/graph-arguments.ts'
import { frozenJsonClone, type JsonObject } from '#shared/kit/canonical-json.ts'
import { exactRecord, matching, orNull, refuseBare } from '#shared/kit/records.ts'
import { asList, asRecord, asText } from '#shared/kit/values.ts'
import type { HarnessJournalState } from '#main/assistant/records/journal/types.ts'
import type { RegistryPolicy } from '#main/assistant/records/registry/revisions.ts'
import type { ReferenceResolvers } from '../reading/types.ts'
import { createGraphToolProfile } from './graph-tools.ts'
import { imageControlsOf } from './settings-plan.ts'
import type { MutationTarget } from './types.ts'

// How the writing tools differ: in their arguments, in what they act on, and in what the model hears when they fail.

export interface VariantTexts {
  readonly invalid: string
  /**
   * These texts also tell the model that nothing has been changed, so it can read again and retry.
   */
  readonly unplanned: string
  /** The page found another canvas than the one that was planned for. */
  readonly changed: string
}

export interface ToolVariant {
  readonly description: string
  readonly parameters: JsonObject
  readonly texts: VariantTexts
  /**
   * Takes raw input from the model, so it must answer false for a wrong shape.
   */
  readonly valid: (args: unknown) => boolean
  /**
   * The shape of the result depends on the tool: one id, a list of ids, table references or graph
   * targets.
   */
  readonly targetOf: (state: HarnessJournalState, args: JsonObject) => Promise<MutationTarget>
}

/**
 * The schema and isWritten share this pattern, so a reference that the schema admits also passes
 * the check: 'node-' and 64 lowercase hex digits, 69 characters in all.
 */
const NODE_REF = '^node-[a-f0-9]{64}$'
/**
 * Used both as maxLength in the schema and as the limit given to contentText.
 */
const MAX_LENGTH = 16_000
const fail = refuseBare('MAIN_MUTATION_ARGUMENTS_INVALID')

const GRAPH_TEXTS: VariantTexts = {
  invalid: '画布操作参数无效。',
  unplanned: '本次画布操作未能准备，目标可能已变化、被锁定或关系不兼容。请重新读取相关对象；尚未修改画布。',
  changed: '画布对象已变化，本次没有修改。请重新读取相关对象。',
}
/**
 * The satisfies clause checks the shape yet keeps the exact keys. Their union types DESCRIPTIONS
 * and checksOf, so a tool added here has to be added there too.
 */
const TEXTS = {
  [SETTINGS_TOOL]: {
    invalid: '节点设置参数无效。',
    unplanned: '当前节点设置不可修改，可能已变化、正在生成、被锁定或规格不支持。尚未修改节点。',
    changed: '节点或模型设置已变化，本次没有修改。请重新读取节点。',
  },
  [TABLE_TOOL]: {
    invalid: '表格修改参数无效。',
    unplanned: '表格当前不可修改，可能已变化、被锁定，或目标包含受保护的素材引用。请重新读取；本次没有写入。',
    changed: '表格状态已变化，本次没有修改。请重新读取表格。',
  },
  [LAYOUT_TOOL]: {
    invalid: '布局参数无效。',
    unplanned: '节点当前不可整理，可能已变化、被锁定或尚未保存。尚未移动节点。',
    changed: '节点状态已变化，本次没有整理。请重新读取节点。',
  },
  canvas_write_prompt: {
    invalid: '提示词参数无效。',
    unplanned: '节点当前不可修改，可能正在生成、已变化、被锁定或尚未保存。尚未修改提示词。',
    changed: '节点状态已变化，本次没有修改提示词。请重新读取节点。',
  },
  canvas_replace_text: {
    invalid: '替换文字参数无效。',
    unplanned: '节点当前不可替换，可能已变化、被锁定或尚未保存。原文字未修改。',
    changed: '原文字已变化，本次没有替换。请重新读取节点。',
  },
  canvas_append_text: {
    invalid: '追加文字参数无效。',
    unplanned: '节点当前不可追加，可能已变化、被锁定或尚未保存。尚未修改节点。',
    changed: '节点状态已变化，本次没有追加。请重新读取节点。',
  },
} as const satisfies Readonly<Record<string, VariantTexts>>

const DESCRIPTIONS: Readonly<Record<keyof typeof TEXTS, string>> = {
  [SETTINGS_TOOL]:
    '修改已有节点的显示方式或生成设置并保存，不改变内容，也不生成素材。mode切换文字/表格显示；configuration按界面显示的名称选择模型、规格与参数，未填的保持原样。',
  [TABLE_TOOL]: '编辑已读取过的表格并保存。一次调用完成一项改动；行列引用只取自最近一次读取的结果。',
  [LAYOUT_TOOL]:
    '移动或整理本任务已返回的节点并保存。move按方向和距离平移；grid、horizontal、vertical按间距排列；auto自动整理。其它节点不动。',
  canvas_write_prompt: '修改已有图片、视频或音频节点的提示词并保存，不生成素材。',
  canvas_replace_text: '替换已有文字节点的内容并保存。text替换全文；findText与replacementText替换其中的指定文字。',
  canvas_append_text: '在已有文字节点末尾追加文字并保存。',
}

/** A node's reference with the new text. */
function writtenParameters(field: 'text' | 'prompt') {
  return {
    type: 'object',
    additionalProperties: false,
    required: ['nodeRef', field],
    properties: {
      nodeRef: { type: 'string', pattern: NODE_REF },
      [field]: { type: 'string', minLength: 1, maxLength: MAX_LENGTH },
    },
  }
}

function isWritten(value: unknown, field: 'text' | 'prompt'): boolean {
  // The value is cloned and frozen before it is looked at, so the checks all read the same
  // snapshot. A refusal ends as null, and so as false.
  const read = () => {
    const args = exactRecord(frozenJsonClone(value), ['nodeRef', field], fail)
    matching(args.nodeRef, new RegExp(NODE_REF), fail)
    return contentText(args[field], MAX_LENGTH, fail)
  }
  return orNull(read) !== null
}

type Checks = Pick<ToolVariant, 'parameters' | 'valid'>
const declared = (parameters: object, valid: ToolVariant['valid']): Checks => ({
  parameters: parameters as JsonObject,
  valid,
})

/**
 * Flags that a policy leaves out count as off, so an older kind of policy offers the narrower
 * forms.
 */
function checksOf(name: keyof typeof TEXTS, policy: RegistryPolicy): Checks {
  const { automaticLayout = false, literalTextReplacement, mjActions = false } = policy
  switch (name) {
    case SETTINGS_TOOL: {
      // The narrower image control is also on whenever the full one is, hence first || all in both
      // the schema and the check.
      const { all, first } = imageControlsOf(policy)
      const isValid = (args: unknown) => orNull(() => cleanSettings(args, first || all, all, mjActions)) !== null
      return declared(settingsParameters(first || all, all, mjActions), isValid)
    }
    case TABLE_TOOL:
      return declared(tableParameters, (args) => orNull(() => cleanTable(args)) !== null)
    case LAYOUT_TOOL:
      return declared(layoutParameters(automaticLayout), (args) => validLayoutArguments(args, automaticLayout))
    case 'canvas_write_prompt':
      return declared(writtenParameters('prompt'), (args) => isWritten(args, 'prompt'))
    case 'canvas_append_text':
      return declared(writtenParameters('text'), (args) => isWritten(args, 'text'))
    // Replacing the whole text is accepted under both policies. The form with findText is added to
    // the schema and to the check together, and createMainNodeMutationPlan tests the same flag
    // again.
    case 'canvas_replace_text': {
      const whole = writtenParameters('text')
      return literalTextReplacement
        ? declared(literalParameters(whole), (args) => isWritten(args, 'text') || isLiteral(args))
        : declared(whole, (args) => isWritten(args, 'text'))
    }
  }
}

/**
 * Builds the schema for the layout tool as one broad object narrowed by oneOf. With automatic on,
 * 'auto' joins the layouts and the outer limit on references rises from 32 to 256.
 */
function layoutParameters(automatic: boolean) {
  const nodeRefs = (minItems: number, maxItems: number) => ({
    type: 'array',
    minItems,
    maxItems,
    uniqueItems: true,
    items: { type: 'string', pattern: NODE_REF },
  })
  // Each key in others becomes both allowed and required, and the form is closed to further keys.
  // The move form therefore needs direction and distance, and refuses gap.
  const form = (refs: object, layout: object, others: object = {}) => ({
    type: 'object',
    additionalProperties: false,
    required: ['nodeRefs', 'layout', ...Object.keys(others)],
    properties: { nodeRefs: refs, layout, ...others },
  })
  // Whole numbers from 16 to 160, both included. Only the grid, horizontal and vertical form takes
  // a gap.
  const gap = { type: 'integer', minimum: 16, maximum: 160 }
  const direction = { type: 'string', enum: ['left', 'right', 'up', 'down'] }
  const distance = { type: 'integer', minimum: 1, maximum: 240 }
  const arrangements = ['grid', 'horizontal', 'vertical']
  // The properties written after the spread replace those of the form, while its required list
  // stays. They must name gap, direction and distance, because additionalProperties is false on
  // this outer object and would otherwise refuse them before oneOf could help. For example, 'grid'
  // with two references and a gap of 16 matches the second branch; with one reference it matches
  // none, as that branch needs at least two. With automatic on, 100 references fit only 'auto'.
  return {
    ...form(nodeRefs(1, automatic ? 256 : 32), {
      type: 'string',
      enum: ['move', ...arrangements, ...(automatic ? ['auto'] : [])],
    }),
    properties: {
      nodeRefs: nodeRefs(1, automatic ? 256 : 32),
      layout: { type: 'string', enum: ['move', ...arrangements, ...(automatic ? ['auto'] : [])] },
      gap,
      direction,
      distance,
    },
    oneOf: [
      form(nodeRefs(1, 32), { type: 'string', const: 'move' }, { direction, distance }),
      form(nodeRefs(2, 32), { type: 'string', enum: arrangements }, { gap }),
      ...(automatic ? [form(nodeRefs(1, 256), { type: 'string', const: 'auto' })] : []),
    ],
  }
}

/**
 * Graph tools are settled first, since their names have no entry in TEXTS or DESCRIPTIONS.
 */
export function toolVariant(name: string, policy: RegistryPolicy, resolvers: ReferenceResolvers): ToolVariant {
  if (isGraphTool(name)) {
    // The profile's targets function is renamed to targetOf; the rest of the profile is passed on
    // as it is.
    const { targets, ...profile } = createGraphToolProfile(name, resolvers)
    return { ...profile, texts: GRAPH_TEXTS, targetOf: targets }
  }
  // The cast checks nothing at run time: a name that is not a graph tool has to be a key of TEXTS.
  const known = name as keyof typeof TEXTS
  const nodeIdOf = async (state: HarnessJournalState, ref: unknown) =>
    (await resolvers.resolveNode(state, asText(ref))).nodeId
  async function targetOf(state: HarnessJournalState, args: JsonObject): Promise<MutationTarget> {
    // A table needs its row and column references resolved along with the node, so it does not
    // stop at a node id.
    if (name === TABLE_TOOL) return resolvers.resolveTable(state, asText(args.nodeRef), argumentReferences(args))
    if (name !== LAYOUT_TOOL) return nodeIdOf(state, args.nodeRef)
    const nodeIds: string[] = []
    // References are resolved one after another, so the ids keep the order of the arguments, and a
    // failed one ends the loop with its error.
    for (const ref of asList(args.nodeRefs)) nodeIds.push(await nodeIdOf(state, ref))
    return nodeIds
  }
  return { description: DESCRIPTIONS[known], texts: TEXTS[known], ...checksOf(known, policy), targetOf }
}

/** The node whose picture a follow-up action starts from. */
export const mjSourceRefOf = (args: JsonObject): string | undefined =>
  'midjourneyAction' in args ? asText(asRecord(args.midjourneyAction).sourceNodeRef) : undefined
