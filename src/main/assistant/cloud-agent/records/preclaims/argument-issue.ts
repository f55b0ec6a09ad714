/*
 * Walks a tool call's JSON arguments alongside the declared input schema and reports the first
 * mismatch as a path, a rule and the expected value. deriveArgumentIssueV1 parses the text, picks
 * the one matching declaration and lets findIssue recurse through it. The result then passes
 * through cleanArgumentIssueV1, which is also the check for an issue that arrives inside evidence.
 * Arguments that are too large, unreadable or too deep to describe lead to null instead of an
 * error.
 */
import { utf8Length } from '#primitives'
import { canonicalJson, deepFreeze, digest, snapshotExact } from '#shared/kit/canonical-json.ts'
import { hex64, isPlainObject, list, literal, matches, oneOf, orNull, refuseBare, text } from '#shared/kit/records.ts'
import { codePointLength, type UnknownRecord } from '#shared/kit/values.ts'
import { cleanAssistantProviderToolDeclarationsV2 } from '../../catalogue/declarations.ts'
import type { ToolSchema } from '../../catalogue/types.ts'
import type { ProviderStartDescriptor } from '../../types.ts'

// Tells the model where its arguments first broke the declaration that it was given. It explains a refusal and never makes
// one, and it repeats nothing that the model wrote.

const SCHEMA = 'assistant-tool-argument-issue-v1'
const CODE = 'ASSISTANT_TOOL_ARGUMENT_ISSUE_INVALID'
const KEYS = ['schema', 'schemaDigest', 'path', 'rule', 'expected'] as const
const MAX_ARGUMENT_BYTES = 65_536
const MAX_ISSUE_BYTES = 8192
const MAX_VISITS = 10_000
const MAX_INDEX = 99
const MAX_BOUND = 1_000_000_000
const TYPES = ['object', 'array', 'string', 'number', 'integer', 'boolean'] as const
const LISTS = ['enum', 'additionalProperties'] as const
const BOUNDS = ['minItems', 'maxItems', 'minLength', 'maxLength', 'minimum', 'maximum'] as const
const RULES = ['type', 'required', 'pattern', ...LISTS, ...BOUNDS] as const

type Path = readonly (string | number)[]
type Rule = (typeof RULES)[number]

interface Found {
  readonly path: Path
  readonly rule: Rule
  readonly expected: unknown
}

export interface ArgumentIssue extends Found {
  readonly schema: typeof SCHEMA
  readonly schemaDigest: string
}

const fail = refuseBare(CODE)

function assertStep(step: unknown): void {
  // A step is an array index from 0 to 99 or a name of 1 to 64 plain characters. A mismatch at
  // item 100 therefore has no valid path, and deriveArgumentIssueV1 answers null for it.
  const isIndex = Number.isSafeInteger(step) && (step as number) >= 0 && (step as number) <= MAX_INDEX
  if (!isIndex && !matches(step, /^[A-Za-z0-9_-]{1,64}$/)) fail()
}

function assertExpected(rule: Rule, expected: unknown): void {
  switch (rule) {
    case 'type':
      return void oneOf(expected, TYPES, fail)
    case 'required':
      return void literal(expected, true, fail)
    case 'pattern':
      return void text(expected, { maxLength: 128 }, fail)
    case 'enum':
    case 'additionalProperties':
      return void list(expected, { max: 32 }, (each) => text(each, { maxCodePoints: 128 }, fail), fail)
    default:
      // Number.isFinite does not coerce, so a numeric string such as "5" fails here as well as
      // NaN.
      if (!Number.isFinite(expected) || Math.abs(expected as number) > MAX_BOUND) fail()
  }
}

export function cleanArgumentIssueV1(value: unknown): ArgumentIssue {
  const issue = snapshotExact(value, KEYS, { code: CODE, label: 'argument issue' })
  // The limits on single fields do not keep the whole small: 32 entries of 128 code points at four
  // bytes each are 16,384 bytes, twice what is allowed here.
  if (utf8Length(canonicalJson(issue)) > MAX_ISSUE_BYTES) fail()
  literal(issue.schema, SCHEMA, fail)
  hex64(issue.schemaDigest, fail)
  list(issue.path, { max: 6 }, assertStep, fail)
  // The rule is settled first because it decides which shape the expected value must have.
  assertExpected(oneOf(issue.rule, RULES, fail), issue.expected)
  return deepFreeze(issue) as unknown as ArgumentIssue
}

/**
 * An integer must also be exact: 2 ** 53 passes as a number but not as an integer. The text 1.0
 * parses to 1 and passes as both.
 */
const isOfType: Readonly<Record<ToolSchema['type'], (value: unknown) => boolean>> = {
  object: isPlainObject,
  array: Array.isArray,
  string: (value) => typeof value === 'string',
  boolean: (value) => typeof value === 'boolean',
  number: Number.isFinite,
  integer: Number.isSafeInteger,
}

/** The first bound of the node that the measure breaks. */
function brokenBound(
  schema: Readonly<Partial<Record<Rule, unknown>>>,
  measure: number,
  [least, most]: readonly [Rule, Rule],
  path: Path,
): Found | null {
  // Both bounds are inclusive and an absent one is skipped. With minItems 1, an empty array
  // measures 0 and gives rule minItems, expected 1.
  const { [least]: min, [most]: max } = schema as Readonly<Record<Rule, number | undefined>>
  if (min !== undefined && measure < min) return { path, rule: least, expected: min }
  return max !== undefined && measure > max ? { path, rule: most, expected: max } : null
}

function findIssue(root: ToolSchema, given: unknown): Found | null {
  let visits = 0

  function visit(schema: ToolSchema, value: unknown, path: Path): Found | null {
    // The count is shared by the whole recursion, so it limits the total work and not the depth.
    visits += 1
    if (visits > MAX_VISITS) return null
    // The casts in the branches below rely on this check having passed.
    if (!isOfType[schema.type](value)) return { path, rule: 'type', expected: schema.type }
    switch (schema.type) {
      case 'object':
        return visitMembers(schema, value as UnknownRecord, path)
      case 'array':
        // The length is judged before the items, so an array that is too long is reported itself
        // and its items are not visited.
        return (
          brokenBound(schema, (value as unknown[]).length, ['minItems', 'maxItems'], path) ??
          first((value as unknown[]).entries(), ([index, item]) => visit(schema.items, item, [...path, index]))
        )
      case 'string':
        return textIssue(schema, value as string, path)
      case 'boolean':
        return null
      default:
        return brokenBound(schema, value as number, ['minimum', 'maximum'], path)
    }
  }

  function visitMembers(
    { properties, required = [] }: Extract<ToolSchema, { type: 'object' }>,
    value: UnknownRecord,
    path: Path,
  ): Found | null {
    // Own members count, so an inherited name such as toString does not satisfy a required one.
    // The path ends in the missing name although the value has nothing there.
    const missing = required.find((name) => !Object.hasOwn(value, name))
    if (missing !== undefined) return { path: [...path, missing], rule: 'required', expected: true }
    // Members are visited in the order of the declaration, whatever order the model wrote them in.
    const inside = first(Object.entries(properties), ([name, schema]) =>
      Object.hasOwn(value, name) ? visit(schema, value[name], [...path, name]) : null,
    )
    // Undeclared names come last. The path stops at the object and the declared names are listed,
    // so the stray name itself is not repeated.
    const isClosed = Object.keys(value).every((name) => Object.hasOwn(properties, name))
    return inside ?? (isClosed ? null : { path, rule: 'additionalProperties', expected: Object.keys(properties) })
  }

  const found = visit(root, given, [])
  // Past the limit a visit returns null, which its callers read as a match. An outer object could
  // still report something after that, so whatever was found is dropped.
  return visits > MAX_VISITS ? null : found
}

function first<Item>(items: Iterable<Item>, find: (item: Item) => Found | null): Found | null {
  for (const item of items) {
    const found = find(item)
    if (found) return found
  }
  return null
}

function textIssue(schema: Extract<ToolSchema, { type: 'string' }>, value: string, path: Path): Found | null {
  const { enum: choices, pattern } = schema
  // The order is enum, length, pattern. Length counts code points, so an emoji outside the basic
  // plane measures 1 where value.length would say 2.
  if (choices && !choices.includes(value)) return { path, rule: 'enum', expected: choices }
  const isLong = brokenBound(schema, codePointLength(value), ['minLength', 'maxLength'], path)
  if (isLong || pattern === undefined) return isLong
  return new RegExp(pattern, 'u').test(value) ? null : { path, rule: 'pattern', expected: pattern }
}

/** Null when nothing can be said; that never means that the arguments are right. */
export function deriveArgumentIssueV1(
  { toolDeclarations }: Pick<ProviderStartDescriptor, 'toolDeclarations'>,
  toolName: string,
  argumentsText: string,
): ArgumentIssue | null {
  if (typeof argumentsText !== 'string' || utf8Length(argumentsText) > MAX_ARGUMENT_BYTES) return null
  // The wrapper object tells a failed parse from arguments that are themselves null, false or 0.
  const given = orNull(() => ({ value: JSON.parse(argumentsText) as unknown }))
  // Two declarations of the same name leave it open which one the model followed, so nothing is
  // said.
  const [declared, ...others] = toolDeclarations.filter(({ name }) => name === toolName)
  if (!given || !declared || others.length > 0) return null
  const { inputSchema } = cleanAssistantProviderToolDeclarationsV2([declared])[0]!
  const found = findIssue(inputSchema, given.value)
  const schemaDigest = digest('assistant-tool-argument-schema-v1', inputSchema)
  // An issue that breaks the limits, such as a path of seven steps, becomes null here instead of
  // failing the caller.
  return found && orNull(() => cleanArgumentIssueV1({ schema: SCHEMA, schemaDigest, ...found }))
}
