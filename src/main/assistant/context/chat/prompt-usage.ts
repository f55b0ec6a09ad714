/*
 * Settles how many tokens a prompt may take and reports what it took. runtimePromptLimit derives
 * the total and the share of the text from the request; contextUsageProjection takes the finished
 * prompt with its section sizes and splits the estimate into system, tools, conversation and
 * project. A digest over the prompt, tool grants, media evidence and capability goes with the
 * estimate and also feeds its snapshot id. Request fields are unknown data here, so a count that
 * is not a safe integer of at least 0 gives way to a fallback.
 */
import { createHash } from 'node:crypto'
import { createCloudInputTokenBudgetDigest } from '#shared/models/cloud/assistant-context.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { asList, asRecord, asText, trimmedText, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import { cleanAssistantContextUsageV1, ESTIMATE_SCHEMA, percentOf } from '../../records/runs/context-usage.ts'
import type { ContextUsageEstimate } from '../../records/runs/context-usage.ts'
import { estimateAssistantContextTokensV1 as tokensOf } from '../token-estimate.ts'
import type { PromptDelivery } from './cloud-prompt.ts'

// How large a prompt may be, and what it took. Of the prompt, its tools and its media only digests leave this module.

export const CLOUD_RUNTIME_PROMPT_LIMIT = 128_000
const CLOUD_RUNTIME_PROMPT_MAX = 480_000
const MIN_TOTAL = 512
const MAX_ASSETS = 4

export interface PromptLimit {
  readonly total: number
  /** For the text alone. */
  readonly prompt: number
  readonly mediaTokens: number
  /** The service itself counts what goes in; nothing is cut here. */
  readonly providerAdmission: boolean
}

const countOr = <Fallback>(value: unknown, fallback: Fallback): number | Fallback =>
  Number.isSafeInteger(value) && (value as number) >= 0 ? (value as number) : fallback

function isAdmittedByProvider({ contextInputPolicy, contextModel }: UnknownRecord): boolean {
  const { budgetDigest, contextTokens, inputTokenBudget, maxInputTokens, mode, policyVersion } =
    asRecord(contextInputPolicy)
  // The digest is computed anew from the model id, context size and budget, so a policy whose
  // stored digest belongs to other values is not admitted. The test for undefined is needed
  // because a digest that could not be computed would otherwise equal a policy that has none.
  const expected = createCloudInputTokenBudgetDigest(asRecord(contextModel).modelId, contextTokens, inputTokenBudget)
  return (
    policyVersion === 2 &&
    mode === 'provider-input-admission' &&
    countOr(maxInputTokens, 0) >= 2048 &&
    maxInputTokens === asRecord(inputTokenBudget).maxInputTokens &&
    expected !== undefined &&
    expected === budgetDigest
  )
}

export function runtimePromptLimit(request: UnknownRecord, toolTokens: number, fallback: number): PromptLimit {
  const providerAdmission = isAdmittedByProvider(request)
  const given = countOr(asRecord(request.contextBudget).totalTokens, 0)
  // A total below 512 counts as not given, and the fallback is used without the cap. A given
  // 600000 becomes 480000, but stays 600000 when the provider admits the input.
  const total = given < MIN_TOTAL ? fallback : providerAdmission ? given : Math.min(given, CLOUD_RUNTIME_PROMPT_MAX)
  const mediaTokens = countOr(request.mediaContextTokens, 0)
  // The text keeps at least 1 token even when tools and media use up the total. 128000 less 6000
  // for tools and 1536 for media leaves 120464.
  const prompt = providerAdmission ? Number.MAX_SAFE_INTEGER : Math.max(1, total - toolTokens - mediaTokens)
  return { total, prompt, mediaTokens, providerAdmission }
}

const IDENTITY_KEYS = [
  'id',
  'referenceLabel',
  'sourceNodeId',
  'filename',
  'path',
  'sourcePath',
  'thumbnailPath',
  'url',
  'cloudUrl',
  'dataUrl',
]

/**
 * The zero byte ends the domain, which contains none itself, so no domain and value can run
 * together into the input of another pair.
 */
const privateDigest = (domain: string, value: string | number | Uint8Array) =>
  createHash('sha256')
    .update(`${domain}\0`)
    .update(value instanceof Uint8Array ? value : String(value))
    .digest('hex')

function evidenceOf(value: unknown, index: number) {
  const asset = asRecord(value)
  // The keys come in a fixed order and a missing one is marked as absent, so the same value under
  // another key gives another identity. Each part is hashed before the join, so a separator inside
  // a path cannot shift the parts.
  const identity = IDENTITY_KEYS.map((key) => {
    const part = asset[key]
    const isNamed = typeof part === 'string' || typeof part === 'number'
    return `${key}:${isNamed ? privateDigest(`assistant-context-reference-${key}-v1`, part) : 'absent'}`
  })
  // The content digest exists only when the bytes are at hand as a Uint8Array; otherwise the field
  // is dropped and the evidence rests on identity, type and size.
  const bytes = asset.__mainOwnedBytes
  return withoutAbsent({
    index,
    type: asText(asset.type, 'unknown'),
    sizeBytes: countOr(asset.sizeBytes, 0),
    identityDigest: privateDigest('assistant-context-reference-identity-v1', identity.join('|')),
    contentDigest:
      bytes instanceof Uint8Array ? privateDigest('assistant-context-reference-bytes-v1', bytes) : undefined,
  })
}

function promptDigestOf(request: UnknownRecord, prompt: string): string {
  return digest('assistant-context-provider-input-v1', {
    promptContentDigest: digest('assistant-context-provider-prompt-v1', prompt),
    toolGrantDigest: digest('assistant-context-tool-grant-v1', {
      declarations: asList(request.toolDeclarations),
      toolNames: asList(request.toolNames),
      actionPermissions: asList(request.actionPermissions),
    }),
    mediaEvidence: asList(request.referenceAssets).slice(0, MAX_ASSETS).map(evidenceOf),
    capability: asRecord(request.capability),
  })
}

function categoriesOf(
  request: UnknownRecord,
  sections: PromptDelivery['sectionCharacters'],
  { mediaTokens, toolTokens, usedTokens }: Readonly<Record<'mediaTokens' | 'toolTokens' | 'usedTokens', number>>,
) {
  const sizeOf = (id: string) => countOr(sections[id], 0)
  const hints = asRecord(request.contextUsageHints)
  const pack = sizeOf('contextText')
  // The hints divide the context text, conversation first, each share capped by what is left. With
  // a pack of 1000 and hints of 300 and 500, said is 300 and known 500, and the other 200 fall to
  // system below. Without a project hint, all that follows said counts as project.
  const said = Math.min(pack, countOr(hints.conversationContextTokens, 0))
  const known = Math.min(pack - said, countOr(hints.projectContextTokens, pack))
  const project = known + sizeOf('requiredContextText') + mediaTokens
  const conversation = said + sizeOf('historyText') + sizeOf('userMessage')
  // System is the remainder, so the four categories add up to usedTokens unless the others already
  // exceed it, when it stops at 0.
  const system = Math.max(0, usedTokens - project - conversation - toolTokens)
  return { system, tools: toolTokens, conversation, project }
}

export interface PromptUsage {
  readonly projection: ContextUsageEstimate
  readonly promptDigest: string
}

export function contextUsageProjection(
  request: UnknownRecord,
  { sectionCharacters }: Pick<PromptDelivery, 'sectionCharacters'>,
  prompt: string,
  toolTokens: number,
  { mediaTokens, total }: Pick<PromptLimit, 'mediaTokens' | 'total'>,
): PromptUsage {
  const { contextCompaction, contextModel, modelCallRef, streamScope: scope, contextCheckpointId } = request
  const usedTokens = tokensOf(prompt) + toolTokens + mediaTokens
  const model = asRecord(contextModel)
  const modelId = trimmedText(model.modelId) || 'unknown-model'
  const promptDigest = promptDigestOf(request, prompt)
  // The call and checkpoint take part beside the prompt digest, so the same prompt sent in another
  // call gets another snapshot id.
  const assembly = withoutAbsent({ scope, modelCallRef, contextCheckpointId, modelId, promptDigest })
  // Under policy version 2 the model's capacity is not reported, and the safety budget rises to
  // what was used: a total of 4000 with 4600 used is shown as 4600. In the reported case, percent
  // is measured against total and not against capacityTokens.
  const isOfProvider = asRecord(request.contextInputPolicy).policyVersion === 2
  const isReported = model.status === 'reported' && Number.isSafeInteger(model.contextTokens) && !isOfProvider
  const compaction = asRecord(contextCompaction)
  const projection = cleanAssistantContextUsageV1({
    schema: ESTIMATE_SCHEMA,
    snapshotId: `context-assembly-${digest('assistant-context-assembly-v1', assembly).slice(0, 24)}`,
    modelId,
    capacityStatus: isReported ? 'reported' : 'unknown',
    ...(isReported && { capacityTokens: model.contextTokens, percent: percentOf(usedTokens, total) }),
    safetyBudgetTokens: isOfProvider ? Math.max(total, usedTokens) : total,
    usedTokens,
    measurement: 'conservative-estimate',
    categories: categoriesOf(request, sectionCharacters, { mediaTokens, toolTokens, usedTokens }),
    reserves: { continuation: countOr(asRecord(request.contextBudget).reserveOutputTokens, 0) },
    compaction: {
      mode: asText(compaction.mode, 'none'),
      status: asText(compaction.status, 'not-needed'),
      omissionCount: countOr(compaction.omissionCount, 0),
    },
  })
  return { projection, promptDigest }
}
