/*
 * Checks an unknown value as the start descriptor of a provider run and returns it deeply frozen,
 * or fails. cleanStartDescriptor first settles which keys may be present, then hands each part to
 * a cleaner of its own: texts, id lists, JSON objects, the token budget and the tool catalogue
 * binding. The scope is used only to make sure that the binding was made for this run.
 */
import { canonicalJson, deepFreeze } from '#shared/kit/canonical-json.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { list, text, type Fail, type TextBounds } from '#shared/kit/records.ts'
import { type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import {
  cloudInputTokenBudgetMatchesContextTokens,
  normalizeCloudInputTokenBudget,
  normalizeCloudModelContextTokens,
} from '#shared/models/cloud/assistant-context.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { ProviderStartDescriptor } from '../types.ts'
import { BINDING_FIELDS, cleanAssistantProviderToolCatalogBinding } from './catalog-binding.ts'
import { DIGEST, exact, fail, LOCAL_ID, safeId } from './fields.ts'
import { cleanJsonObject } from './tool-owner.ts'

/**
 * The limits count different things. The prompt limit is a text length, those named BYTES apply to
 * the UTF-8 size of canonical JSON, and MAX_TOOLS bounds the entries of declarations, names and
 * permissions alike.
 */
const MAX_PROMPT_LENGTH = 4_000_000
const MAX_SUMMARY_BYTES = 131_072
const MAX_TOOLS = 64
const MAX_DECLARATIONS_BYTES = 262_144
/**
 * Three to 96 characters, beginning with a lower-case letter: 'canvas-move' passes, 'ab' is too
 * short and 'Canvas-move' has a capital.
 */
const PERMISSION = /^[a-z][a-z0-9-]{2,95}$/
const TOOL_NAME = /^[A-Za-z0-9_-]{1,64}$/
const BUDGET_KEYS = ['contextTokens', 'inputTokenBudget', 'requestBodyDigest'] as const

/**
 * Hands back the failure as a function, because the record helpers call it only when a check does
 * not pass. Calling fail directly in the argument would throw for good values too.
 */
const refusing =
  (label: string): Fail =>
  () =>
    fail('INVALID', `${label} is invalid`)

function safeStringArray(value: unknown, pattern: RegExp, maximum: number, label: string): readonly string[] {
  const texts = list(value, { max: maximum }, (each) => safeId(each, pattern, label), refusing(label))
  // A Set drops repeats, so three texts with one pair of equals give a size of 2 against a length
  // of 3. The list is refused rather than shortened, since a shortened list would no longer match
  // the digest taken over the input.
  return new Set(texts).size === texts.length ? texts : fail('INVALID', `${label} contains duplicates`)
}

const boundedText = (value: unknown, label: string, bounds: TextBounds) => text(value, bounds, refusing(label))

/** An empty text is kept: the descriptor's digest is taken over it. */
const emptyOr = (value: unknown, pattern: RegExp, label: string) => (value === '' ? '' : safeId(value, pattern, label))

function cleanBinding(descriptor: UnknownRecord, scope: RunScope) {
  let binding
  try {
    binding = cleanAssistantProviderToolCatalogBinding(descriptor)
  } catch (error) {
    // Whatever the catalogue cleaner throws becomes the same INVALID failure as other faults of
    // the descriptor, with the original error handed on.
    return fail('INVALID', `provider start descriptor tool catalog is invalid (${errorMessage(error)})`, error)
  }
  const { nodeCapabilityScopeDigest } = binding
  // A binding without a scope digest passes for any scope. One that has it must match the scope of
  // this run, or a binding made for one run could start another.
  if (nodeCapabilityScopeDigest !== undefined && nodeCapabilityScopeDigest !== scopeDigest(scope)) {
    fail('INVALID', 'provider start descriptor belongs to another run')
  }
  return binding
}

/** A run whose model has a budget carries all three, any other none. */
function cleanBudget(descriptor: Partial<Record<(typeof BUDGET_KEYS)[number], unknown>>) {
  // A key set to undefined counts as absent. One present key is enough to have all three checked:
  // with contextTokens alone, the other two go into their checks as undefined instead of being
  // skipped.
  const present = BUDGET_KEYS.filter((key) => descriptor[key] !== undefined)
  if (present.length === 0) return {}
  const contextTokens = normalizeCloudModelContextTokens(descriptor.contextTokens)
  const inputTokenBudget = normalizeCloudInputTokenBudget(descriptor.inputTokenBudget)
  // Two numbers that are valid one by one may still not belong together, so the pair is checked as
  // well.
  if (!cloudInputTokenBudgetMatchesContextTokens(contextTokens, inputTokenBudget)) {
    fail('INVALID', 'provider start descriptor input budget is invalid')
  }
  const requestBodyDigest = safeId(descriptor.requestBodyDigest, DIGEST, 'provider request body digest')
  return { contextTokens, inputTokenBudget, requestBodyDigest }
}

function cleanDeclarations(value: unknown): readonly UnknownRecord[] {
  const label = 'provider tool declarations'
  const clean = (each: unknown) => cleanJsonObject(each, 'provider tool declaration')
  // Two bounds apply: the default of cleanJsonObject, 65,536 bytes, to each declaration, and
  // 262,144 bytes to the whole list. Five declarations of 60,000 bytes each pass singly but are
  // refused together.
  const declarations = list(value, { max: MAX_TOOLS }, clean, refusing(label))
  const fits = Buffer.byteLength(canonicalJson(declarations)) <= MAX_DECLARATIONS_BYTES
  return fits ? declarations : fail('INVALID', `${label} is invalid or too large`)
}

/** What goes in comes out unchanged: grants, plans and proofs are bound to the descriptor's digest. */
export function cleanStartDescriptor(value: unknown, scope: RunScope): ProviderStartDescriptor {
  const given = exact(
    value,
    [
      'appId',
      'modelId',
      'taskType',
      'prompt',
      'actionContract',
      'toolDeclarations',
      'toolNames',
      'actionPermissions',
      'safeCanvasSummary',
    ],
    [...BINDING_FIELDS, 'assistantModeId', 'toolGrantDigest', ...BUDGET_KEYS, 'modelCallRef', 'finalItemId'],
    'provider start descriptor',
  )
  const { assistantModeId, toolGrantDigest, modelCallRef, finalItemId } = given
  const id = { maxCodePoints: 180, trimmed: true, noControls: true }
  // The action contract shares the length limit of the prompt, but only the contract is given the
  // allowance to be empty.
  const contract = { maxLength: MAX_PROMPT_LENGTH, allowEmpty: true }
  if (given.taskType !== 'assistant.chat') fail('INVALID', 'provider start task type is invalid')
  // An optional field that was not given leaves no key at all, rather than a key holding
  // undefined. The binding is spread first, so a field named below it would win if both had the
  // same name.
  return deepFreeze({
    ...cleanBinding(given, scope),
    appId: boundedText(given.appId, 'provider application id', id),
    modelId: boundedText(given.modelId, 'provider model id', id),
    taskType: 'assistant.chat',
    prompt: boundedText(given.prompt, 'provider prompt', { maxLength: MAX_PROMPT_LENGTH }),
    actionContract: boundedText(given.actionContract, 'provider action contract', contract),
    toolDeclarations: cleanDeclarations(given.toolDeclarations),
    toolNames: safeStringArray(given.toolNames, TOOL_NAME, MAX_TOOLS, 'provider tool names'),
    actionPermissions: safeStringArray(given.actionPermissions, PERMISSION, MAX_TOOLS, 'provider action permissions'),
    safeCanvasSummary: cleanJsonObject(given.safeCanvasSummary, 'provider safe canvas summary', MAX_SUMMARY_BYTES),
    ...(assistantModeId !== undefined && {
      assistantModeId: emptyOr(assistantModeId, LOCAL_ID, 'assistant mode id'),
    }),
    ...(toolGrantDigest !== undefined && {
      toolGrantDigest: emptyOr(toolGrantDigest, DIGEST, 'provider tool grant digest'),
    }),
    ...cleanBudget(given),
    ...(modelCallRef !== undefined && {
      modelCallRef: emptyOr(modelCallRef, LOCAL_ID, 'model call reference'),
    }),
    ...(finalItemId !== undefined && { finalItemId: emptyOr(finalItemId, LOCAL_ID, 'final item id') }),
  }) as ProviderStartDescriptor
}
