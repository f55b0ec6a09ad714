/*
 * Checks stored plans that change the text or the prompt of one node. The tool's name selects a
 * profile that fixes the schema, the content field, the operation type, the summary and whether
 * the user is asked; the codec then holds the plan to each of these. Replacing only some words
 * reuses the profile for whole-text replacement, with its own schema, its own arguments and a
 * record of the original text. The value comes back typed only after its content has been tied to
 * the arguments.
 */
import { exactRecord, literal, refuseBare } from '#shared/kit/records.ts'
import { codedError } from '#shared/kit/errors.ts'
import { cleanEffect, MAX_TEXT_LENGTH, SCHEMA as LITERAL_SCHEMA } from './literal-replacement.ts'
import {
  COMMON_PLAN_KEYS,
  assertPlanFrame,
  assertPlannedNode,
  assertSameData,
  assertSingleNodeChange,
  assertSummary,
  contentText,
  targetId,
} from './plan-checks.ts'
import type { DigestPorts, PlanCodec, PlanFrame } from './types.ts'

/**
 * Whole-text replacement is the one profile that asks the user, as it overwrites what was there.
 */
const PROFILES = Object.freeze({
  canvas_replace_text: {
    schema: 'assistant-main-text-replace-plan-v1',
    field: 'text',
    type: 'text-replace',
    summary: '已替换节点文字并保存。',
    requiresConfirmation: true,
  },
  canvas_append_text: {
    schema: 'assistant-main-node-mutation-plan-v1',
    field: 'text',
    type: 'text-append',
    summary: '已追加节点文字并保存。',
    requiresConfirmation: false,
  },
  canvas_write_prompt: {
    schema: 'assistant-main-media-prompt-plan-v1',
    field: 'prompt',
    type: 'media-update',
    summary: '已更新提示词并保存。',
    requiresConfirmation: false,
  },
} as const)

export type TextMutationTool = keyof typeof PROFILES
export type MainMutationProfile = (typeof PROFILES)[TextMutationTool]
export type MutationPlanSchema = MainMutationProfile['schema'] | typeof LITERAL_SCHEMA

/** Changes the text or the prompt of one node. */
export interface MainMutationPlan extends PlanFrame<MutationPlanSchema> {
  readonly nodeId: string
  readonly nodeTitle: string
  readonly nodeRef: string
  readonly queryNodeRef: string
  readonly queryNodeDigest: string
  readonly operation:
    | { readonly type: 'text-replace' | 'text-append'; readonly text: string }
    | { readonly type: 'media-update'; readonly prompt: string }
  /** Only where some words were replaced and not the whole text. */
  readonly replacement?: { readonly originalText: string; readonly matchCount: number }
}

const PLAN_KEYS = [...COMMON_PLAN_KEYS, 'nodeId', 'nodeTitle', 'nodeRef', 'queryNodeRef', 'queryNodeDigest'] as const

const fail = refuseBare('ASSISTANT_MAIN_MUTATION_PLAN_INVALID')

/** Tables use the same ids. */
export const MUTATION_ID_PREFIX = 'main-mutation'
/**
 * Includes the node id, so the same source aimed at another node gets another identity.
 */
export const mutationIdentity = ({ digest }: DigestPorts, sourceDigest: string, nodeId: unknown): string =>
  digest('assistant-main-mutation-identity-v1', { sourceDigest, nodeId })

export function mainMutationProfile(toolName: unknown): MainMutationProfile {
  // `hasOwn` keeps inherited names such as "constructor" from counting as tools.
  if (typeof toolName === 'string' && Object.hasOwn(PROFILES, toolName)) return PROFILES[toolName as TextMutationTool]
  throw codedError('ASSISTANT_MAIN_MUTATION_TOOL_INVALID')
}

export function createMainMutationPlanCodec(
  ports: DigestPorts,
  toolName: unknown = 'canvas_append_text',
  { literalReplacement = false }: { readonly literalReplacement?: boolean } = {},
): PlanCodec<MainMutationPlan> & { readonly schema: MutationPlanSchema } {
  const profile = mainMutationProfile(toolName)
  // Word replacement ends in a text-replace operation and needs that profile's confirmation, so no
  // other tool may be combined with it.
  if (literalReplacement && toolName !== 'canvas_replace_text') throw codedError('ASSISTANT_MAIN_MUTATION_TOOL_INVALID')
  const schema = literalReplacement ? LITERAL_SCHEMA : profile.schema
  const { field } = profile
  // The exact argument keys: the words to find and their replacement, or the complete content
  // under the profile's field.
  const argumentKeys = literalReplacement ? ['nodeRef', 'findText', 'replacementText'] : ['nodeRef', field]

  function clean(value: unknown): MainMutationPlan {
    // `replacement` is required for word replacement and refused otherwise, because the key list
    // must match exactly.
    const plan = exactRecord(value, literalReplacement ? [...PLAN_KEYS, 'replacement'] : PLAN_KEYS, fail)
    const args = exactRecord(
      assertPlanFrame(
        plan,
        {
          ports,
          schema,
          toolNames: [toolName as string],
          idPrefix: MUTATION_ID_PREFIX,
          identity: (sourceDigest) => mutationIdentity(ports, sourceDigest, plan.nodeId),
        },
        fail,
      ),
      argumentKeys,
      fail,
    )
    targetId(plan.nodeId, fail)
    assertPlannedNode(plan, args['nodeRef'], fail)
    // The profile leaves no choice here: an append or a prompt update that claims to need
    // confirmation fails just like a replacement that claims not to.
    literal(plan.requiresConfirmation, profile.requiresConfirmation, fail)
    assertSameData(ports, plan.actionTypes, ['v2_update_node'], fail)

    const operation = exactRecord(plan.operation, ['type', field], fail)
    literal(operation.type, profile.type, fail)
    // For an append this is the added piece and not the node's whole text, since it must equal the
    // argument below.
    const content = contentText(operation[field], MAX_TEXT_LENGTH, fail)
    // With word replacement the arguments do not contain the final text, so it is computed again.
    // Original "red car", find "red", replacement "blue" must give the operation text "blue car"
    // and a count of 1. Otherwise the content has to be the argument itself.
    if (literalReplacement) cleanEffect(plan as unknown as Parameters<typeof cleanEffect>[0])
    else literal(content, args[field], fail)

    assertSingleNodeChange(plan.changes, plan.nodeId, fail)
    assertSummary(plan, profile.summary, fail)
    return value as MainMutationPlan
  }

  return Object.freeze({ schema, clean })
}
