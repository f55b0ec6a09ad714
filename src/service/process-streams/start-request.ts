/*
 * Turns the JSON body of a request into a checked `StartRequest`, and measures whether a question
 * fits the input budget of its model. `readStartRequest` goes from the application and the run id
 * to the exact shape and then to the model, and the first check that fails decides the answer.
 * `admissionOf` only measures and never throws a refusal of its own; callers pass its numbers to
 * `refuseTooLong` or act on them themselves, as the runs do when a tool result makes the question
 * longer.
 */
import type { ToolDeclaration } from '#shared/assistant/model/wire-records.ts'
import {
  type ProviderStreamFailureCode,
  providerProcessPublicErrorV1,
} from '#shared/assistant/provider/stream-failures.ts'
import { PROVIDER_STREAM_PROTOCOL, TOOL_CALL_ID_PATTERN } from '#shared/assistant/provider/stream-events.ts'
import { canonical } from '#shared/kit/plain-json.ts'
import { exactRecord, list, literal, matching, plainRecord, text } from '#shared/kit/records.ts'
import { assertKnownApp } from '../accounts/sessions.ts'
import { MODELS } from '../catalog/models.ts'
import type { Model } from '../catalog/model.ts'
import { invalidRequest as fail, jsonBody, refusal, type ServiceRequest } from '../http/route.ts'
import { tokensIn } from '../media/texts.ts'
import type { TurnQuestion } from '../model-turns/driver.ts'
import { type ModelTerms, tokenBudgetOf } from '../model-turns/terms.ts'

/** What begins a run, and what is counted before it begins: both take the very same body. */
export interface StartRequest {
  readonly clientRunId: string
  readonly model: Model
  readonly question: TurnQuestion
}

const BODY_KEYS = [
  'appId',
  'capability',
  'taskType',
  'modelId',
  'input',
  'stream',
  'streamProtocol',
  'clientRunId',
] as const

/**
 * The return type `never` lets callers write `return refuseRun(...)`, after which the compiler
 * knows that `model` is there.
 */
export function refuseRun(status: number, code: ProviderStreamFailureCode, details?: object): never {
  throw refusal(status, code, providerProcessPublicErrorV1(code), details)
}

/**
 * The schema is only checked to be a plain record; what is inside it is passed on unread.
 */
const readTool = (value: unknown): ToolDeclaration => {
  const tool = exactRecord(value, ['name', 'description', 'inputSchema'], fail)
  text(tool.name, { maxLength: 64 }, fail)
  text(tool.description, {}, fail)
  plainRecord(tool.inputSchema, fail)
  return tool as unknown as ToolDeclaration
}

export function readStartRequest(request: ServiceRequest): StartRequest {
  const given = plainRecord(jsonBody(request), fail)
  assertKnownApp(given.appId)
  // This comes before the check of the whole shape, so that a missing id gets its own code and not
  // the general one for invalid requests.
  if (!given.clientRunId) refuseRun(400, 'PROVIDER_STREAM_CLIENT_RUN_ID_REQUIRED')
  const body = exactRecord(given, BODY_KEYS, fail)
  literal(body.capability, 'assistant', fail)
  literal(body.stream, true, fail)
  // `tools` may be left out and then counts as an empty list.
  const { prompt, tools = [] } = exactRecord(body.input, ['prompt'], fail, ['tools'])
  const model = MODELS.find(({ id }) => id === body.modelId)
  // An unknown model id leaves `model` undefined and ends in the same 409 as a wrong protocol or
  // task type.
  const isServed = model?.takesModelTurns && body.streamProtocol === PROVIDER_STREAM_PROTOCOL
  if (!isServed || !model.taskTypes.includes(String(body.taskType))) {
    return refuseRun(409, 'PROVIDER_STREAM_CAPABILITY_UNAVAILABLE')
  }
  return {
    clientRunId: matching(body.clientRunId, TOOL_CALL_ID_PATTERN, fail),
    model,
    question: {
      messages: [{ role: 'user', content: [{ type: 'text', text: text(prompt, {}, fail) }] }],
      tools: list(tools, { max: 32 }, readTool, fail),
    },
  }
}

/** Whether the model can take what it would be told. */
export function admissionOf(question: TurnQuestion, terms: ModelTerms) {
  const { maxInputTokens } = tokenBudgetOf(terms)
  // The whole question is counted as canonical JSON, so tool declarations and field names use up
  // budget too. A question exactly at the limit fits: with a limit of 1000, 1000 tokens pass and
  // 1001 do not.
  const admissionTokens = tokensIn(canonical(question))
  return { admissionTokens, maxInputTokens, fits: admissionTokens <= maxInputTokens }
}

export type InputAdmission = ReturnType<typeof admissionOf>

/**
 * Both numbers go into the details, so the client can see by how much it was over.
 */
export const refuseTooLong = ({ admissionTokens, maxInputTokens }: InputAdmission): never =>
  refuseRun(413, 'PROVIDER_STREAM_INPUT_TOKEN_LIMIT_EXCEEDED', { retryable: false, admissionTokens, maxInputTokens })
