/*
 * Turns tool calls that a reply carries into the same raw actions that an actions block would
 * give. `parseToolCallBlocks` finds the blocks and hands each one to four readers, one for edges
 * and three for the notations, and joins what they return. A reader yields nothing for a notation
 * that it does not know, so none has to be detected beforehand. Edges become `connect_nodes`
 * actions, while other arguments pass through `toolAction`, which coerces them by name.
 */
import { asList, asRecord, isRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { findTagBlocks, withoutBlocks } from '../words/reply-blocks.ts'
import { parsePayload } from './payload.ts'

// Some models write tool calls of their own in place of the actions block that they were asked for.

/** As the model wrote it; nothing but the type has been looked at. */
export type RawAction = UnknownRecord & { readonly type: string }

export interface ReplyActions {
  readonly actions: readonly RawAction[]
  /** What is left for the user. */
  readonly visibleBody: string
  /**
   * True as soon as a block was found, even if no action could be read from it.
   * `parseReplyActions` decides by it whether to use this result or the plain reply.
   */
  readonly hasToolCall?: boolean
}

const YES = ['true', 'yes', '1', '是']
const NO = ['false', 'no', '0', '否']

/** Arguments arrive as text, or as JSON of any kind. */
function argumentText(value: unknown): string {
  // `JSON.stringify` returns undefined for undefined, hence the fallback. A list turns into JSON
  // text here and is parsed again for `nodeIds`.
  const text = typeof value === 'string' ? value.trim() : (JSON.stringify(value) ?? '')
  // Quotes are taken off only if there are none in between: `"雨夜"` loses them, `"a" and "b"` stays
  // whole.
  return /^"[^"]*"$/.test(text) ? text.slice(1, -1).trim() : text
}

export function coerceToolCallArgument(
  name: string,
  value: unknown,
): number | boolean | string | readonly string[] | undefined {
  const text = argumentText(value)
  if (name === 'durationSeconds') {
    // `Number('')` is 0, so without this test a blank argument would pass as a duration of zero
    // seconds.
    const seconds = text === '' ? Number.NaN : Number(text)
    return Number.isFinite(seconds) ? seconds : undefined
  }
  if (name === 'includeStart' || name === 'onlyPending') {
    const word = text.toLowerCase()
    // An unknown word gives undefined, not false, so that `toolAction` leaves the argument out
    // instead of setting it.
    return YES.includes(word) ? true : NO.includes(word) ? false : undefined
  }
  if (name !== 'nodeIds') return text
  const parsed = parsePayload(text)
  // Plain text is split at commas of either script, at `、` and at blanks: `a，b、c d` gives four
  // ids.
  if (parsed === undefined) return text.split(/[,，、\s]+/).filter(Boolean)
  return Array.isArray(parsed) ? parsed.filter((id): id is string => typeof id === 'string') : text
}

type Arguments = readonly (readonly [name: string, value: unknown])[]

/**
 * Without a name, or without one usable argument, there is no action. `type` is spread last, so an
 * argument called `type` cannot replace the name of the tool; of two arguments with the same name
 * the later one counts.
 */
function toolAction(tool: string, values: Arguments): RawAction[] {
  const type = tool.trim()
  if (!type) return []
  const named = values
    .map(([name, value]) => [name.trim(), coerceToolCallArgument(name.trim(), value)] as const)
    .filter(([name, value]) => name !== '' && value !== undefined)
  return named.length > 0 ? [{ ...Object.fromEntries(named), type }] : []
}

/** Each piece of the text that follows a mark, up to its end mark. */
const pieces = (text: string, mark: string, endMark: string): string[] =>
  text
    .split(mark)
    .slice(1)
    .flatMap((piece) => {
      // Because the text is split first, the search stays within one piece. A piece that is not
      // closed before the next mark is dropped and cannot borrow the end mark of a later one.
      const end = piece.indexOf(endMark)
      return end < 0 ? [] : piece.slice(0, end)
    })

const EDGES = 'edges'

/** `<function=name><parameter=key>value</parameter></function>` */
function readParameterTags(block: string): RawAction[] {
  return pieces(block, '<function=', '</function>').flatMap((call) => {
    const values = pieces(call, '<parameter=', '</parameter>').map((piece) => {
      // Without a `>` the index is -1 and the name becomes empty, which `toolAction` then filters
      // out. `Math.max` keeps `slice` from counting back from the end.
      const nameEnd = piece.indexOf('>')
      return [piece.slice(0, Math.max(0, nameEnd)), piece.slice(nameEnd + 1)] as const
    })
    return toolAction(
      call.slice(0, Math.max(0, call.indexOf('>'))),
      values.filter(([name]) => name !== EDGES),
    )
  })
}

/** `name <arg_key>key</arg_key><arg_value>value</arg_value>` */
function readArgumentTags(block: string): RawAction[] {
  // What precedes the first key holds the name of the tool, still behind the opening tag. A block
  // in another notation has no pairs, so all of it lands in `head`, but without values no action
  // comes of it.
  const [head = '', ...pairs] = block.split('<arg_key>')
  const values = pairs.flatMap((pair): Arguments => {
    const keyEnd = pair.indexOf('</arg_key>')
    const [value] = pieces(pair, '<arg_value>', '</arg_value>')
    return keyEnd < 0 || value === undefined ? [] : [[pair.slice(0, keyEnd), value]]
  })
  const tool = head.replace(/^<tool_call\s*>/i, '')
  return toolAction(
    tool,
    values.filter(([name]) => name.trim() !== EDGES),
  )
}

/** `{"name": …, "arguments": {…}}`, or a list of them. */
function readJsonCalls(inner: string): RawAction[] {
  const parsed = parsePayload(inner)
  return asList(Array.isArray(parsed) ? parsed : [parsed]).flatMap((call) => {
    // `parameters` wins over `arguments` if both are given. Either may be a record or JSON text of
    // one.
    const { arguments: given, name, parameters = given } = asRecord(call)
    const values = typeof parameters === 'string' ? parsePayload(parameters) : parameters
    return toolAction(
      trimmedText(name),
      Object.entries(asRecord(values)).filter(([key]) => key !== EDGES),
    )
  })
}

/** The outermost list or record behind a place in the text. */
function payloadFrom(text: string, start: number): unknown {
  const opening = text.slice(start).search(/[[{]/)
  if (opening < 0) return undefined
  const from = start + opening
  // Reads from the first bracket to the last one that closes its kind, so tags around the JSON do
  // no harm: `edges</arg_key><arg_value>[…]</arg_value>` yields just the list.
  return parsePayload(text.slice(from, text.lastIndexOf(text.charAt(from) === '[' ? ']' : '}') + 1))
}

/**
 * Looks for edges beside the name of the call first, then inside its arguments. If neither has
 * them, as in the tag notations, it takes the first list or record that follows the word `edges`
 * in the block.
 */
function edgesIn(block: string): readonly unknown[] {
  const record = asRecord(payloadFrom(block, 0))
  const given = record.arguments ?? record.parameters
  const inner = asRecord(typeof given === 'string' ? parsePayload(given) : given)
  const listed = record.edges ?? inner.edges
  if (listed !== undefined) return asList(listed)
  const named = block.indexOf(EDGES)
  const value = named < 0 ? undefined : payloadFrom(block, named)
  return asList(isRecord(value) ? value.edges : value)
}

const textOf = (...values: unknown[]): string => values.find((value) => typeof value === 'string') ?? ''

export const readToolCallEdges = (block: string): RawAction[] =>
  edgesIn(block).flatMap((value) => {
    const edge = asRecord(value)
    // `from_node` and `to_node` come before the short names. An empty string counts as found, so
    // it is not replaced by the short name, and the edge is dropped below.
    const [from, to] = [textOf(edge.from_node, edge.from), textOf(edge.to_node, edge.to)]
    return from && to ? [{ type: 'connect_nodes', from, to }] : []
  })

export function parseToolCallBlocks(reply: string): ReplyActions {
  const blocks = findTagBlocks(reply, 'tool_call')
  if (blocks.length === 0) return { actions: [], hasToolCall: false, visibleBody: reply.trim() }
  const actions = blocks.flatMap(({ content, end, start }) => {
    // The edge and tag readers get the block with its own tags, the JSON reader only what lies
    // between them.
    const block = reply.slice(start, end)
    return [
      ...readToolCallEdges(block),
      ...readParameterTags(block),
      ...readArgumentTags(block),
      ...readJsonCalls(content.trim()),
    ]
  })
  const rest = withoutBlocks(reply, blocks).trim()
  // Empty text is fine when there are actions to carry out. The stock sentence is for a reply that
  // would otherwise leave the user with nothing.
  const visibleBody = rest || actions.length > 0 ? rest : '我想动手，但这个动作格式暂时不支持。'
  return { actions, hasToolCall: true, visibleBody }
}
