/*
 * Runs one model request from settings to a result object, with the actual generation passed in as
 * a callback. runDirectModel resolves the configuration, refuses if a setting is missing, and only
 * then calls `generate`; the text of what that throws has the key hidden and is matched against
 * the client's error rows. Such failures thus come back as `ok: false` rather than as a rejection.
 * A task carried by UnfetchedResult is copied into that record, so its id and output survive the
 * failure.
 */
import type { MediaAsset } from '#shared/canvas/types.ts'
import { resolveModelConfigForPoolItem } from '#shared/models/cloud/model-choice.ts'
import type { ResolvedModelConfig } from '#shared/models/cloud/model-pool-types.ts'
import { errorMessage, hideSecret } from '#shared/kit/errors.ts'
import type { NodeExecutionRequest, RequestNode } from '#shared/generation/requests/types.ts'
import { asRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'

// What the runs of all three clients have in common: configuration, refusals and the failure record.

export interface DirectRunRequest extends Partial<
  Pick<NodeExecutionRequest, 'source' | 'referenceAssets' | 'projectFolderPath'>
> {
  readonly node: Partial<Pick<RequestNode, 'input' | 'output'>> & { readonly generationSettings?: unknown }
}

export type DirectConfig = Pick<ResolvedModelConfig, 'provider' | 'model' | 'baseUrl' | 'apiKey'>

export interface DirectOutcome {
  readonly mode: string
  readonly output: string
  readonly assets?: readonly MediaAsset[]
  readonly diagnostic: UnknownRecord
}

/** A paid task whose result is still to be fetched. A node that keeps `output` takes it up at its next run. */
export interface OpenTask {
  readonly taskId: string
  readonly output: string
}

export class UnfetchedResult extends Error {
  readonly task: OpenTask

  constructor(cause: unknown, task: OpenTask) {
    super(errorMessage(cause), { cause })
    this.task = task
  }
}

export type DirectModelResult =
  | (DirectOutcome & { readonly ok: true; readonly provider: string; readonly model: string })
  | (Partial<OpenTask> & { readonly ok: false; readonly error: string })

/** A pattern of a service's failure text, and what the user is told instead. The sentence gets the pattern's groups. */
export type ErrorRow = readonly [RegExp, (text: string, ...groups: string[]) => string]

/**
 * For "No available channel for model m1 under group vip" the groups are m1 and vip, which the
 * error rows receive as `model` and `group`.
 */
export const NO_CHANNEL = /No available channel for model\s+(.+?)\s+under group\s+(.+)/i
/**
 * Matches "This operation was aborted", the text that http.ts gives to a request whose time is up.
 */
export const TIMED_OUT = /aborted|aborterror/i

export interface DirectClient {
  readonly capability: 'image' | 'audio' | 'video'
  readonly noun: string
  readonly errorRows: readonly ErrorRow[]
}

export const settingsOf = ({ node }: DirectRunRequest): UnknownRecord => asRecord(node.generationSettings)
/**
 * Only an empty or absent input gives way to `source`. An input of one space is truthy, so it is
 * trimmed to nothing and requiredPrompt refuses it.
 */
export const promptOf = ({ node, source }: DirectRunRequest): string => trimmedText(node.input || source)
export const joinLines = (...lines: readonly (string | false)[]): string => lines.filter(Boolean).join('\n')

export function requiredPrompt(request: DirectRunRequest, refusal: string): string {
  const prompt = promptOf(request)
  if (prompt === '') throw new Error(refusal)
  return prompt
}

function humanizeError({ noun, errorRows }: DirectClient, failureText: string): string {
  const text = failureText.trim()
  for (const [pattern, sentence] of errorRows) {
    const match = pattern.exec(text)
    if (match) return sentence(text, ...match.slice(1))
  }
  return text || `${noun}生成失败。`
}

/**
 * The texts are returned, not thrown, so they reach the user as they stand, without passing
 * through the error rows.
 */
function missingSetting({ noun }: DirectClient, { apiKey, baseUrl, model }: DirectConfig): string | undefined {
  if (!apiKey) return `请先在模型广场把${noun}模型加入画布。`
  if (!baseUrl) return `${noun}模型缺少接口地址。`
  return model ? undefined : `${noun}模型缺少模型名。`
}

export async function runDirectModel(
  client: DirectClient,
  modelSettings: unknown,
  request: DirectRunRequest,
  generate: (config: DirectConfig) => Promise<DirectOutcome>,
): Promise<DirectModelResult> {
  const itemId = trimmedText(settingsOf(request).modelItemId) || undefined
  const config = resolveModelConfigForPoolItem(modelSettings, client.capability, itemId)
  const refusal = missingSetting(client, config)
  if (refusal) return { ok: false, error: refusal }
  try {
    return { ok: true, provider: config.provider, model: config.model, ...(await generate(config)) }
  } catch (failure) {
    // The key is hidden first because the sentences may quote the failure text in full.
    const error = humanizeError(client, hideSecret(errorMessage(failure), config.apiKey))
    // Spreading `false` adds nothing, so taskId and output appear only for an UnfetchedResult.
    return { ok: false, error, ...(failure instanceof UnfetchedResult && failure.task) }
  }
}
