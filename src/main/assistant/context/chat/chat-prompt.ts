/*
 * Turns the loose fields of a chat request into one prompt for the cloud model, and for a formal
 * task also measures it. The helpers each write one part (contract, procedure, system text,
 * history, facts) and `buildCloudPrompt` hands them to `composeCloudAgentPrompt`, which decides on
 * order and room. The token limit is worked out before the facts are written, because they are
 * clipped to a share of it. Nothing here is sent or kept between calls.
 */
import { ASSISTANT_IDS, type AssistantId } from '#shared/settings/assistant-profile.ts'
import { asList, asRecord, asText, isOneOf, isRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { ACTION_CONTRACT } from '../../records/clarifications/prompt.ts'
import { estimateAssistantContextTokensV1 as tokensOf } from '../token-estimate.ts'
import { composeCloudAgentPrompt, type CloudPrompt } from './cloud-prompt.ts'
import { clipCloudContextText, clipMiddle } from './context-clip.ts'
import {
  CLOUD_RUNTIME_PROMPT_LIMIT,
  contextUsageProjection,
  runtimePromptLimit,
  type PromptUsage,
} from './prompt-usage.ts'

/** How each persona speaks. */
export const STYLE_PACKS: Readonly<Record<AssistantId, { readonly name: string; readonly manner: string }>> = {
  olvenna: { name: 'Olvenna', manner: '说话温和、清楚，先给结论，再给理由。' },
  pirrasel: { name: 'Pirrasel', manner: '说话直接、简短，多给可以马上做的步骤。' },
  tamberlyn: { name: 'Tamberlyn', manner: '说话细致，乐于给出多个创作方向。' },
}
export const STYLE_PACK_VERSION = 1

const MAX_RUNTIME_LINES = 18
/**
 * Used to turn a budget in tokens into a length in text units before clipping.
 */
const MOST_TOKENS_OF_A_UNIT = 3

const linesOf = (value: unknown) =>
  asList(value)
    .map(trimmedText)
    .filter((line) => line !== '')

/**
 * An unknown id gives undefined and not a default persona, so that the history can fall back on
 * the title stored with the message.
 */
export const normalizeAssistantId = (value: unknown): AssistantId | undefined =>
  isOneOf(trimmedText(value), ASSISTANT_IDS) ? (trimmedText(value) as AssistantId) : undefined

/**
 * The result must stay readable for the composer, which looks for `phase=` at the start of a line
 * and for the rest of the line after `allowedActionTypes=`. `{ phase: 'plan', allowedActionTypes:
 * [] }` becomes `phase=plan` and `allowedActionTypes=none`. A contract that is not a record is
 * taken as text already.
 */
function serializedActionContract(contract: unknown): string {
  if (!isRecord(contract)) return asText(contract)
  const { allowedActionTypes, phase, ...rest } = contract
  const types = linesOf(allowedActionTypes)
  const head = [`phase=${asText(phase, 'forbid')}`, `allowedActionTypes=${types.join(',') || 'none'}`]
  const more = Object.entries(rest)
    .filter(([, value]) => value !== undefined && value !== null)
    .map(([key, value]) => `${key}=${typeof value === 'string' ? value : JSON.stringify(value)}`)
  return [...head, ...more].join('\n')
}

/** A model that may change nothing is told so in words. */
function visibleContract(contract: string, toolNames: unknown): string {
  // Just the exact standard text is swapped for words. The words hold no `phase=`, so the original
  // goes along as `actionContractPolicy`; without it the composer would refuse the turn for an
  // unreadable phase.
  if (contract !== ACTION_CONTRACT) return contract
  const tools =
    asList(toolNames).length > 0
      ? '本轮如实际声明了正式工具，只能按这些工具的闭合参数调用，并等待本地真实结果。'
      : '本轮没有声明可执行工具，只能分析和回答。'
  return `旧文本动作块和旧 v2_* 画布动作协议不可用，不能用文字冒充已执行。\n${tools}`
}

/**
 * The first source with content wins: the request's own text, then the runtime's procedure lines,
 * then its general prompt lines.
 */
function skillProcedureOf({ agentRuntime, skillProcedure }: UnknownRecord): string {
  if (typeof skillProcedure === 'string' && skillProcedure !== '') return skillProcedure
  const { promptLines, skillProcedureLines } = asRecord(agentRuntime)
  const lines = linesOf(skillProcedureLines)
  return (lines.length > 0 ? lines : linesOf(promptLines)).join('\n')
}

/**
 * The title decides: without one there is no role section, even if a role, a summary or prompt
 * lines are given.
 */
function roleLines(value: unknown): readonly string[] {
  const { promptLines, role, summary, title } = asRecord(value)
  if (!trimmedText(title)) return []
  const facts = [
    `角色：${trimmedText(title)}`,
    role && `定位：${trimmedText(role)}`,
    summary && `用途：${trimmedText(summary)}`,
  ]
  return ['## 当前专业角色', ...[...facts, ...linesOf(promptLines)].filter(Boolean).map((line) => `- ${asText(line)}`)]
}

function runtimeLines(value: unknown): readonly string[] {
  const lines = linesOf(asRecord(value).promptLines).slice(0, MAX_RUNTIME_LINES)
  return lines.length > 0 ? ['## 角色运行边界', ...lines.map((line) => `- ${line}`)] : []
}

function systemTextOf(request: UnknownRecord, assistantId: AssistantId): string {
  const { manner, name } = STYLE_PACKS[assistantId]
  // The request may rename the assistant, but the manner still comes from the persona's pack.
  const displayName = trimmedText(asRecord(request.coreAssistant).displayName) || name
  return [
    `你是${displayName}，在创作画布旁协助用户完成文字、图片、视频和声音的创作。`,
    manner,
    '只依据本轮提供的事实回答；没有真实结果时，不说已经完成。',
    ...roleLines(request.talentRole),
    ...runtimeLines(request.agentRuntime),
  ].join('\n')
}

function historyOf(recentMessages: unknown, assistantId: AssistantId): string {
  const entries = asList(recentMessages).flatMap((message) => {
    const { assistantId: speakerId, assistantTitle, body, speaker } = asRecord(message)
    // Dropped before the numbering below, so the numbers run on without gaps.
    if (typeof body !== 'string') return []
    if (speaker === 'user') return [`用户：${body}`]
    const id = trimmedText(speakerId)
    // A message without an id counts as this assistant's own. Another assistant's message is
    // marked with its name, so that the model can tell those words from its own.
    if (!id || id === assistantId) return [`助手：${body}`]
    const known = normalizeAssistantId(id)
    const name = known ? STYLE_PACKS[known].name : trimmedText(assistantTitle) || '历史助手'
    return [`助手：历史助手发言（${name}）：\n${body}`]
  })
  return entries.map((entry, index) => `${index + 1}. ${entry}`).join('\n\n') || '暂无历史消息。'
}

/** The facts of this turn, apart from the user's own words. They never fill more than half of the prompt. */
function contextOf({ contextText, safeCanvasSummary }: UnknownRecord, promptTokens: number): string {
  // The canvas summary stands in only when there is no context text.
  const facts = trimmedText(contextText) || trimmedText(asRecord(safeCanvasSummary).summary)
  if (tokensOf(facts) <= promptTokens / 2) return facts
  const clip = /^##\s/m.test(facts) ? clipCloudContextText : clipMiddle
  // With 6000 tokens for the prompt, half is 3000, and at three tokens a unit the facts get 1000
  // units. Clipping here matters because the composer never shortens this section: if it did not
  // fit, the whole turn would be refused.
  return clip(facts, Math.floor(promptTokens / 2 / MOST_TOKENS_OF_A_UNIT))
}

/**
 * Decides whether the prompt is measured. A task that lacks one of these ids or records still gets
 * its prompt, but without projection and digest.
 */
const isFormal = (request: UnknownRecord) =>
  request.modelPurpose === 'task' &&
  isRecord(request.streamScope) &&
  [request.modelCallRef, request.contextCheckpointId].every((id) => typeof id === 'string' && id !== '') &&
  [request.contextModel, request.contextBudget, request.contextCompaction].every(isRecord)

export type PreparedPrompt = CloudPrompt & Partial<PromptUsage>

/** Puts the turn of a chat together as one text, without sending it. */
export function buildCloudPrompt(request: UnknownRecord, assistantId: AssistantId = 'olvenna'): PreparedPrompt {
  const contract = serializedActionContract(request.actionContract)
  const skillProcedure = skillProcedureOf(request)
  // What the model gets as its protected procedure does not stand in the system text too.
  const { agentRuntime: _lines, ...withoutRuntime } = request
  const tools = asList(request.toolDeclarations)
  // No tools must cost 0; the text of an empty list would be counted as tokens too.
  const toolTokens = tools.length > 0 ? tokensOf(JSON.stringify(tools)) : 0
  const limit = runtimePromptLimit(request, toolTokens, CLOUD_RUNTIME_PROMPT_LIMIT)
  const { canonicalGoal, modelEnvelope, requiredContextText, turnStateText, userMessage } = request
  const composed = composeCloudAgentPrompt({
    actionContract: visibleContract(contract, request.toolNames),
    actionContractPolicy: contract,
    canonicalGoal,
    contextText: contextOf(request, limit.prompt),
    historyText: historyOf(request.recentMessages, assistantId),
    legacyActionInstructions: request.actionInstructions,
    modelEnvelope,
    requiredContextText,
    runtimeLimit: limit.prompt,
    skillProcedure,
    systemText: systemTextOf(skillProcedure ? withoutRuntime : request, assistantId),
    turnStateText,
    userMessage,
  })
  // A refusal goes back as it is, since there is no prompt to measure.
  if (!composed.ok || !isFormal(request)) return composed
  return { ...composed, ...contextUsageProjection(request, composed.delivery, composed.prompt, toolTokens, limit) }
}
