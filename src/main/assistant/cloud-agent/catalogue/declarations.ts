/*
 * Turns unknown data into tool declarations written in a small, bounded subset of JSON Schema, or
 * throws a coded error. A list is cleaned one declaration at a time, and each schema node goes
 * through a table of readers that recurses into properties and items. When the module loads, both
 * catalogues pass through the same cleaning into maps keyed by name. Declarations are handed out
 * from these maps, and a stored one is recognised by cleaning it and comparing its JSON text with
 * the map's.
 */
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, finiteNumber, list, matches, orNull, plainRecord, text, type Fail } from '#shared/kit/records.ts'
import { compareCodeUnits, type UnknownRecord } from '#shared/kit/values.ts'
import { isPrivateKey, publicText } from '#shared/assistant/formats/public-data.ts'
import { listAssistantToolCapabilitiesV1, listAssistantToolCapabilitiesV2 } from './catalogues.ts'
import type { AssistantToolCapability, ObjectSchema, ToolDeclaration, ToolSchema } from './types.ts'

// A declaration travels to the service and comes back from a journal, which sorts its keys. Cleaning writes them in one
// order, so that a request built again has the same bytes.

const MAX_TOOLS = 16
/**
 * Both sizes count the UTF-8 bytes of the JSON text, where a Chinese character takes three. Two
 * declarations of full size already exceed the list's limit: twice 32768 is 65536, and the
 * brackets and comma come on top.
 */
const MAX_DECLARATION_BYTES = 32_768
const MAX_LIST_BYTES = 65_536
/**
 * The root has depth 0 and each step into properties or items adds one, so nine levels pass and a
 * tenth is refused.
 */
const MAX_DEPTH = 8
const MAX_PROPERTIES = 32
const MAX_CHOICES = 32
const MAX_BOUND = 1_000_000
const TOOL_NAME = /^[A-Za-z0-9_-]{1,64}$/
/** A prefix and one class of characters: matching takes no longer than the text is long. */
const PATTERN = /^\^(?:[a-z]+-)?\[[A-Za-z0-9._:-]+\]\{\d{1,4}(?:,\d{1,4})?\}\$$/

export function failToolContract(message: string): never {
  throw codedError('ASSISTANT_PROVIDER_TOOL_CONTRACT_INVALID', message)
}

const badSchema: Fail = () => failToolContract('provider tool input schema is invalid')
const badDeclaration: Fail = () => failToolContract('provider tool declaration has unknown or missing fields')

const bound = (value: unknown) => finiteNumber(value, { min: -MAX_BOUND, max: MAX_BOUND }, badSchema)
const word = (value: unknown) => text(value, { maxCodePoints: 128 }, badSchema)
const words = (value: unknown) => list(value, { max: MAX_CHOICES, distinct: true }, word, badSchema)

/**
 * Sorts the keys by code unit, so properties given as b, a and as a, b come out as the same bytes.
 * An empty object passes.
 */
function cleanProperties(value: unknown, depth: number): ObjectSchema['properties'] {
  const properties = plainRecord(value, badSchema)
  const keys = Object.keys(properties).sort(compareCodeUnits)
  // `__proto__` fits the name pattern, so it has to be refused by name.
  if (keys.length > MAX_PROPERTIES || !keys.every((key) => TOOL_NAME.test(key) && key !== '__proto__')) badSchema()
  return Object.fromEntries(keys.map((key) => [key, cleanSchema(properties[key], depth + 1)]))
}

type Reader = (value: unknown, depth: number) => unknown
const BOUNDS = { minimum: bound, maximum: bound }
/**
 * Lists the keywords that each type may carry, with the reader that checks each value. The order
 * of the entries is also the order in which a cleaned schema is written, so moving one changes the
 * bytes of the declarations.
 */
const KEYWORDS: Readonly<Record<string, Readonly<Record<string, Reader>>>> = {
  object: {
    properties: cleanProperties,
    required: words,
    additionalProperties: (value) => (value === false ? value : badSchema()),
  },
  array: { items: (value, depth) => cleanSchema(value, depth + 1), minItems: bound, maxItems: bound },
  string: {
    minLength: bound,
    maxLength: bound,
    // Accepts for example `^node-[a-z0-9]{8,32}$`; a group, an alternative or an open repeat such
    // as `{8,}` is refused. Arguments from the model are later matched against this pattern.
    pattern: (value) => (matches(value, PATTERN) ? value : badSchema()),
    enum: words,
  },
  integer: BOUNDS,
  number: BOUNDS,
  boolean: {},
}
/**
 * Keywords that must be present beside `type`. The others in the table are optional, and the
 * scalar types need none.
 */
const NEEDED: Readonly<Record<string, readonly string[]>> = {
  object: ['properties', 'additionalProperties'],
  array: ['items'],
}

/**
 * Rebuilds a node from its checked members and shares no object with the input that it has not
 * read through. A keyword that was left out stays out; no default is filled in.
 */
function cleanSchema(value: unknown, depth = 0): ToolSchema {
  const { type } = plainRecord(value, badSchema)
  // The own-property test keeps a type such as 'toString' from being found on the table's
  // prototype. The depth is checked before any reader runs, which ends the recursion on deeply
  // nested input.
  if (depth > MAX_DEPTH || typeof type !== 'string' || !Object.hasOwn(KEYWORDS, type)) return badSchema()
  const readers = KEYWORDS[type]!
  const node: UnknownRecord = exactRecord(value, ['type', ...(NEEDED[type] ?? [])], badSchema, Object.keys(readers))
  // Walks the table and not the node, so `{maxLength, type, minLength}` is written as type,
  // minLength, maxLength.
  const members = Object.entries(readers).filter(([key]) => Object.hasOwn(node, key))
  return Object.fromEntries([
    ['type', type],
    ...members.map(([key, read]) => [key, read(node[key], depth)]),
  ]) as unknown as ToolSchema
}

function cleanDescription(value: unknown): string {
  const bounds = { maxCodePoints: 512, maxBytes: 2048, trimmed: true }
  const description = text(value, bounds, () => failToolContract('provider tool description is invalid'))
  // A text that `publicText` would alter in any way is refused, not stored in its altered form.
  // The pattern before it catches a NUL and anything like a scheme followed by `://`.
  const isPublic =
    !/\0|\w:\/\//.test(description) && !isPrivateKey(description) && publicText(description, 512) === description
  return isPublic ? description : failToolContract('provider tool description contains private implementation data')
}

const bytesOf = (value: unknown) => Buffer.byteLength(JSON.stringify(value))

function cleanDeclaration(value: unknown): ToolDeclaration {
  const given = exactRecord(value, ['name', 'description', 'inputSchema'], badDeclaration)
  const { name } = given
  if (!matches(name, TOOL_NAME)) return failToolContract('provider tool names must be valid and unique')
  const description = cleanDescription(given.description)
  const inputSchema = cleanSchema(given.inputSchema)
  if (inputSchema.type !== 'object') return failToolContract('provider tool input schema root must be an object')
  const declaration = { name, description, inputSchema }
  // Measured after cleaning, on the form that is handed on. Spaces between the members of the
  // input therefore do not count.
  return bytesOf(declaration) <= MAX_DECLARATION_BYTES
    ? declaration
    : failToolContract('provider tool declaration is too large')
}

/** Both catalogues speak the same grammar. */
export function cleanAssistantProviderToolDeclarationsV1(value?: unknown): readonly ToolDeclaration[] {
  // Absent declarations mean no tools. Just undefined counts as absent; null goes on to the list
  // check.
  if (value === undefined) return Object.freeze([])
  const declarations = list(value, { max: MAX_TOOLS }, cleanDeclaration, () =>
    failToolContract('provider tool declarations must be a bounded plain list'),
  )
  // Names a, b, a give a set of two against a list of three.
  if (new Set(declarations.map(({ name }) => name)).size < declarations.length) {
    failToolContract('provider tool names must be valid and unique')
  }
  if (bytesOf(declarations) > MAX_LIST_BYTES) failToolContract('provider tool declarations are too large')
  return deepFreeze(declarations)
}
export const cleanAssistantProviderToolDeclarationsV2 = cleanAssistantProviderToolDeclarationsV1

/**
 * Runs while the module loads, so a catalogue that breaks the grammar or a size limit stops the
 * import instead of a later request.
 */
const knownDeclarations = (capabilities: readonly AssistantToolCapability[]) =>
  new Map(
    cleanAssistantProviderToolDeclarationsV1(
      capabilities.map(({ toolName, description, inputSchema }) => ({ name: toolName, description, inputSchema })),
    ).map((declaration) => [declaration.name, declaration]),
  )

const KNOWN_V1 = knownDeclarations(listAssistantToolCapabilitiesV1())
const KNOWN_V2 = knownDeclarations(listAssistantToolCapabilitiesV2())

/** As the model is told of tools of a catalogue. */
export const declarationsV1 = (tools: readonly AssistantToolCapability[]): readonly ToolDeclaration[] =>
  tools.map(({ toolName }) => KNOWN_V1.get(toolName)!)
/**
 * The tools must come from the second catalogue. The lookup goes by name alone, and what is
 * returned is the cleaned declaration in the map, not the text of the entry passed in.
 */
export const declarationsV2 = (tools: readonly AssistantToolCapability[]): readonly ToolDeclaration[] =>
  tools.map(({ toolName }) => KNOWN_V2.get(toolName)!)

const isKnownAmong =
  (known: ReadonlyMap<string, ToolDeclaration>) =>
  (name: string, value: unknown): boolean => {
    // An unknown name ends here without any cleaning. A value that cannot be cleaned becomes null,
    // so the answer is false and not an exception.
    const declaration = known.get(name)
    const cleaned = declaration && orNull(() => cleanAssistantProviderToolDeclarationsV1([value]))
    // Both sides went through the same cleaning, so a different key order still matches, while one
    // changed character in a description does not.
    return !!cleaned && JSON.stringify(cleaned[0]) === JSON.stringify(declaration)
  }

/** Whether a stored or transported declaration is still that of the catalogue. */
export const isAssistantProviderKnownDeclarationV1 = isKnownAmong(KNOWN_V1)
export const isAssistantProviderKnownDeclarationV2 = isKnownAmong(KNOWN_V2)
