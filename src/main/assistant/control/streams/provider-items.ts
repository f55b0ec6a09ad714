/*
 * Turns the events of one model stream, or one whole answer, into stored run items that are
 * started, appended to and completed through a sink. A stream event has its fields, ingress proof,
 * shape, run binding and sequence checked before `take` routes it by type. Text and tool events
 * then open or extend an item, while terminal, error and cancel events complete those still open.
 * The calls share the binding, the next sequence, the closed flag, the last clock reading and the
 * items by key. A call must settle before the next one is made, because this state moves on only
 * after the sink has answered.
 */
import { createProviderStreamV1Event } from '#shared/assistant/provider/stream-events.ts'
import type {
  ProviderStreamPayloads,
  ProviderStreamV1Event,
  ProviderToolPayload,
} from '#shared/assistant/provider/stream-types.ts'
import { digest, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError, errorCode, errorMessage } from '#shared/kit/errors.ts'
import { orNull } from '#shared/kit/records.ts'
import { type RunScope, runScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { codePointChunks, codePointLength, isOneOf, isRecord } from '#shared/kit/values.ts'
import type { FinishReason, ItemSource, TokenUsage } from '#shared/assistant/runtime/run-terms.ts'
import type { RunItem, RunItemStart } from '../../records/runs/types.ts'
import { fieldId } from '../../tasks/task-fields.ts'

// What a cloud run's model says, as items of the run. Each is read back before the next piece is taken, and nothing is
// taken that did not come in through the run's own journal.

const CODE = 'ASSISTANT_PROVIDER_ITEM_ADAPTER'
/**
 * A streamed delta over the first limit is refused, while a whole answer up to the second is cut
 * into pieces no longer than the first. Both count code points, not UTF-16 units.
 */
const MAX_DELTA = 4_000
const MAX_OUTPUT = 100_000

/** What a user must never read: credentials, the service's routing, places on this computer. */
const PRIVATE = [
  /\b(?:api[-_ ]?key|(?:access|admin)[-_ ]?token|cookie|authorization)\s*[:=]/i,
  /\bbearer\s+[\w.~+/=-]{8,}/i,
  /\b(?:provider[-_ ]?id|route[-_ ]?id|base[-_ ]?url|channel[-_ ]?account|internal[-_ ]?cost)\s*[:=]/i,
  /(?:^|[\s("'])(?:[a-z]:[\\/]|\\\\[^\\\s]+\\|\/(?:users|home|var|private|opt|etc)\/)/i,
]

/**
 * Covers only the endings that a terminal event names. The other finish reasons, `failed`,
 * `canceled` and `atomic`, are written directly where those endings are handled.
 */
const FINISH_REASONS = { stop: 'stop', length: 'length', tool_complete: 'tool-complete' } as const

/**
 * Goes with each sink call, so that a write names the run and goal revision it belongs to.
 */
interface OfItem {
  readonly scope: RunScope
  readonly goalRevision: number
}

/**
 * Each call must resolve to the whole item as it stands after the write, not to a bare
 * acknowledgement. The adapter compares that answer with what it expects and keeps it as the base
 * for the next write.
 */
export interface ItemSink {
  readonly start: (input: OfItem & { readonly item: RunItemStart }) => Promise<RunItem>
  readonly append: (
    input: OfItem & {
      readonly itemId: string
      /**
       * Counts from 1 and equals the accepted count after this delta: an item with two accepted
       * deltas gets index 3 next.
       */
      readonly deltaIndex: number
      readonly delta: string
      readonly now: number
    },
  ) => Promise<RunItem>
  readonly complete: (
    input: OfItem & {
      readonly itemId: string
      /**
       * The content digest from the last readback, which ties the completion to the exact text
       * held at that point.
       */
      readonly finalDigest: string
      readonly completion: NonNullable<RunItem['completion']>
    },
  ) => Promise<RunItem>
}

export interface ProviderAdapterOptions {
  readonly clock: () => number
  readonly createId: (kind: RunItem['kind']) => string
  readonly sink: ItemSink
  /**
   * Only a returned `true` counts as proof; other truthy values, or a promise of `true`, refuse
   * the event.
   */
  readonly verifyIngress: (witness: unknown, event: unknown, scope: unknown) => unknown
  readonly labelOfTool: (name: string) => string
}

/**
 * Set once by the first call that reaches `bind`, and frozen. `providerRunId` is left out for a
 * whole answer, which has no event to take it from.
 */
interface Binding extends OfItem {
  readonly digest: string
  readonly requestId: string
  readonly providerRunId?: string
}

/**
 * The last part of the error code: `SEQUENCE_GAP` is thrown as
 * `ASSISTANT_PROVIDER_ITEM_ADAPTER_SEQUENCE_GAP`.
 */
type Fault =
  | 'INVALID'
  | 'SCOPE_MISMATCH'
  | 'INGRESS_INVALID'
  | 'EVENT_INVALID'
  | 'TERMINAL'
  | 'SEQUENCE_GAP'
  | 'DUPLICATE_CONFLICT'
  | 'ITEM_ORDER_INVALID'
  | 'UNSAFE_CONTENT'
  | 'PERSIST_FAILED'

function fail(fault: Fault, text: string, cause?: unknown): never {
  throw codedError(`${CODE}_${fault}`, text, cause === undefined ? undefined : { cause })
}
/**
 * TypeScript does not narrow after a bare call to an arrow without a declared type, so places that
 * rely on narrowing must write `return invalid(...)`.
 */
const invalid = (text: string) => fail('INVALID', text)

/**
 * An error that already carries this adapter's code passes unchanged. Any other becomes `INVALID`
 * with the first error as its cause, so callers meet one family of codes.
 */
function exact<const Key extends string>(input: unknown, keys: readonly Key[], label: string, required = keys) {
  try {
    return snapshotExact(input, keys, { code: `${CODE}_INVALID`, label, requiredKeys: required })
  } catch (error) {
    if (errorCode(error)?.startsWith(CODE)) throw error
    return fail('INVALID', errorMessage(error, `${label} could not be snapshotted`), error)
  }
}

/**
 * Takes whole numbers from 0 to 2^53 - 1; NaN, fractions, negatives and numeric strings fail.
 */
const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0

/**
 * Gives back the text unchanged or throws; nothing is masked or trimmed. Empty text passes, so a
 * caller that needs words has to check for them itself.
 */
function visibleText(value: unknown, label: string, max: number): string {
  if (typeof value !== 'string' || value.includes('\0') || codePointLength(value) > max) {
    return invalid(`${label} is invalid`)
  }
  // The patterns have no `g` flag, so `test` keeps no position between calls and the shared list
  // can be reused.
  return PRIVATE.some((pattern) => pattern.test(value))
    ? fail('UNSAFE_CONTENT', `${label} contains a private sentinel`)
    : value
}

const COUNTS = ['inputTokens', 'outputTokens', 'cachedInputTokens', 'totalTokens'] as const

/**
 * Only `status` is required. `{ status: 'unknown', inputTokens: 0 }` is refused, because a zero is
 * still a count, while `reported` without counts passes.
 */
function cleanUsage(value: unknown): TokenUsage {
  const { status, ...given } = exact(value, ['status', ...COUNTS], 'usage', ['status'])
  if (!isOneOf(status, ['reported', 'unknown'])) return invalid('usage status is invalid')
  const counts = COUNTS.filter((key) => key in given)
  if (status === 'unknown' && counts.length > 0) invalid('unknown usage cannot carry counts')
  for (const key of counts) if (!isCount(given[key])) invalid(`${key} is invalid`)
  return { status, ...given } as TokenUsage
}

/**
 * A missing count is left out, not written as zero, and a total needs both parts: 5 in and 9 out
 * give 14, while 9 out alone gives no total.
 */
function usageOf({ inputTokens, outputTokens }: ProviderStreamPayloads['terminal']): TokenUsage {
  if (inputTokens === undefined && outputTokens === undefined) return { status: 'unknown' }
  return {
    status: 'reported',
    ...(inputTokens !== undefined && { inputTokens }),
    ...(outputTokens !== undefined && { outputTokens }),
    ...(inputTokens !== undefined && outputTokens !== undefined && { totalTokens: inputTokens + outputTokens }),
  }
}

const UNKNOWN: TokenUsage = { status: 'unknown' }

/** One run, one goal, and either one stream or one answer that came whole. */
export function createAssistantRuntimeProviderAdapterV1(options: ProviderAdapterOptions) {
  const { clock, createId, sink, verifyIngress, labelOfTool } = options
  // `sink?.` turns a missing sink into undefined entries, so it is refused with the adapter's own
  // error and not a TypeError.
  const operations = [clock, createId, verifyIngress, labelOfTool, sink?.start, sink?.append, sink?.complete]
  if (!operations.every((operation) => typeof operation === 'function')) invalid('adapter ports are incomplete')
  let binding: Binding | undefined
  // `lastTime` starts below every valid reading, so a clock that begins at 0 is accepted. A stream
  // must begin at sequence 1.
  let [nextSequence, isClosed, lastTime] = [1, false, -1]
  // Keyed by role and not by item id: `answer`, `reasoning:native`, `tool:<call id>`. Answer text
  // before and after a tool call therefore joins one item. Insertion order is the order in which
  // `close` goes through them.
  const items = new Map<string, RunItem>()
  // Remembers the name given at `call_start`, so that `call_ready` can be held to it.
  const toolNames = new Map<string, string>()

  // Equal readings pass, so several steps may share a millisecond; a smaller one is refused.
  function now(): number {
    const time = clock()
    if (!isCount(time)) return invalid('clock is invalid')
    if (time < lastTime) invalid('clock moved backwards')
    return (lastTime = time)
  }

  // The first call fixes run, goal revision and request; later calls are only compared. This comes
  // before the terminal and sequence checks, so an event refused there has still bound the
  // adapter.
  function bind(scope: RunScope, goalRevision: unknown, requestId: unknown, providerRunId?: string): Binding {
    if (!isCount(goalRevision) || goalRevision < 1) return invalid('goal revision is invalid')
    const id = fieldId(requestId, 'request id', invalid, 180)
    const own = { scope, digest: scopeDigest(scope), goalRevision, requestId: id }
    binding ??= Object.freeze({ ...own, ...(providerRunId !== undefined && { providerRunId }) })
    // A whole answer brings no run id, so that part is skipped for it, and after a stream it gets
    // as far as the `TERMINAL` refusal. A stream event after a whole answer fails here, because
    // the bound run id is undefined.
    const isSame =
      binding.digest === own.digest &&
      binding.goalRevision === goalRevision &&
      binding.requestId === id &&
      (providerRunId === undefined || binding.providerRunId === providerRunId)
    return isSame ? binding : fail('SCOPE_MISMATCH', 'provider event belongs to another run or goal revision')
  }

  /** The store must hold exactly what was sent. */
  function readBack({ digest: owner }: Binding, answer: unknown, expected: Partial<RunItem>): RunItem {
    if (!isRecord(answer)) return fail('PERSIST_FAILED', 'item readback is absent')
    const item = answer as unknown as RunItem
    if (orNull(() => scopeDigest(item.scope)) !== owner) fail('PERSIST_FAILED', 'item readback scope is invalid')
    // Computed from the expected content, not from the answer, so the stored digest must agree
    // with the text that was meant.
    const contentDigest = digest('assistant-realtime-item-content-v1', { content: expected.content })
    const fields = Object.entries({ ...expected, contentDigest })
    // Compares with `===`, so `expected` may hold primitives only; an equal but separate object
    // would fail.
    const isSame = fields.every(([name, value]) => item[name as keyof RunItem] === value)
    return isSame ? item : fail('PERSIST_FAILED', 'item readback does not match the accepted event')
  }

  // The fields that must stay the same through an item's whole life; each readback includes them.
  const identityOf = ({ itemId, kind, source }: Pick<RunItem, 'itemId' | 'kind' | 'source'>) => ({
    itemId,
    kind,
    source,
  })

  // Returns an item already held under the key, whatever its state, so repeated text deltas start
  // one item. The map is written after the readback passes, so a failed start leaves no entry.
  async function open(bound: Binding, key: string, kind: RunItem['kind'], source: ItemSource): Promise<RunItem> {
    const known = items.get(key)
    if (known) return known
    const { scope, goalRevision, requestId, providerRunId } = bound
    const startedAt = now()
    const itemId = fieldId(createId(kind), `${kind} item id`, invalid, 128)
    const item: RunItemStart = {
      schema: 'assistant-realtime-item-start-v1',
      scope,
      itemId,
      kind,
      source,
      ...(providerRunId !== undefined && { providerRef: { requestId, providerRunId } }),
      startedAt,
    }
    const answer = await sink.start({ scope, goalRevision, item })
    const expected = { ...identityOf(item), state: 'started', content: '', acceptedDeltaCount: 0 } as const
    const started = readBack(bound, answer, expected)
    items.set(key, started)
    return started
  }

  // Needs an item under the key, so `open` has to come first.
  async function append(bound: Binding, key: string, delta: string): Promise<RunItem> {
    const { scope, goalRevision } = bound
    const item = items.get(key)!
    const { itemId, content, acceptedDeltaCount } = item
    const deltaIndex = acceptedDeltaCount + 1
    const answer = await sink.append({ scope, goalRevision, itemId, deltaIndex, delta, now: now() })
    // An item holding "A sea" after one delta, given " at dawn.", must come back as "A sea at
    // dawn." with a count of 2. A store that applied the delta twice, or had already completed the
    // item, fails the comparison.
    const expected = { state: 'started', content: content + delta, acceptedDeltaCount: deltaIndex } as const
    const appended = readBack(bound, answer, { ...identityOf(item), ...expected })
    items.set(key, appended)
    return appended
  }

  async function complete(bound: Binding, key: string, finishReason: FinishReason, usage: TokenUsage): Promise<void> {
    const item = items.get(key)!
    // Lets `close` pass over tool calls that have already ended, which keep their own finish
    // reason.
    if (item.state === 'completed') return
    const { scope, goalRevision } = bound
    const { itemId, content, acceptedDeltaCount, contentDigest: finalDigest } = item
    const completion = { finishReason, usage, completedAt: now() }
    const answer = await sink.complete({ scope, goalRevision, itemId, finalDigest, completion })
    const expected = { state: 'completed', content, acceptedDeltaCount } as const
    const completed = readBack(bound, answer, { ...identityOf(item), ...expected })
    // The completion holds a nested usage object that `===` would refuse once copied, so both
    // sides are compared by digest.
    const digestOf = (value: unknown) => digest('assistant-realtime-item-completion-v1', value)
    if (!completed.completion || digestOf(completed.completion) !== digestOf(completion)) {
      fail('PERSIST_FAILED', 'item completion readback differs')
    }
    items.set(key, completed)
  }

  async function close(bound: Binding, finishReason: FinishReason, usage: TokenUsage): Promise<void> {
    // Setting an existing key keeps its place in the map, so each item is visited once. If one
    // fails, the adapter stays open, and the same event sent again passes over those already
    // completed.
    for (const key of items.keys()) await complete(bound, key, finishReason, usage)
    isClosed = true
  }

  // A tool item holds just the tool's label, as a single delta. Later phases check the order or
  // complete the item, and do not add arguments or results to its text.
  async function takeTool(bound: Binding, payload: ProviderToolPayload): Promise<string> {
    const { phase, toolCallId } = payload
    const key = `tool:${toolCallId}`
    if (phase === 'call_start') {
      if (items.has(key)) fail('DUPLICATE_CONFLICT', 'provider tool identity already started')
      const { itemId } = await open(bound, key, 'tool', 'provider-tool-request')
      toolNames.set(key, payload.name)
      await append(bound, key, visibleText(labelOfTool(payload.name), 'provider delta', MAX_DELTA))
      return itemId
    }
    const item = items.get(key)
    // Covers both a call that was never started and one that has already ended.
    if (item?.state !== 'started') return fail('ITEM_ORDER_INVALID', 'provider tool phase has no active request')
    if (phase === 'call_ready' && toolNames.get(key) !== payload.name) {
      fail('DUPLICATE_CONFLICT', 'provider tool name changed')
    }
    if (phase === 'result_accepted') await complete(bound, key, 'tool-complete', UNKNOWN)
    if (phase === 'result_rejected') await complete(bound, key, 'failed', UNKNOWN)
    // Phases such as `call_ready` and `arguments_delta` write nothing, yet still count as accepted
    // and use up their sequence number.
    return item.itemId
  }

  async function takeText(bound: Binding, key: string, source: ItemSource, value: string): Promise<string> {
    // Checked before the item is opened, so a refused first delta leaves no empty item behind.
    const text = visibleText(value, 'provider delta', MAX_DELTA)
    await open(bound, key, source === 'provider-answer' ? 'final-answer' : 'reasoning', source)
    return (await append(bound, key, text)).itemId
  }

  async function take(bound: Binding, event: ProviderStreamV1Event) {
    const { sequence } = event
    const accepted = (itemId: string) => ({ status: 'accepted', itemId, sequence }) as const
    switch (event.type) {
      case 'reasoning_delta': {
        const { mode, text } = event.payload
        const source = mode === 'native' ? 'provider-reasoning-content' : 'provider-reasoning-summary'
        return accepted(await takeText(bound, `reasoning:${mode}`, source, text))
      }
      case 'answer_delta':
        return accepted(await takeText(bound, 'answer', 'provider-answer', event.payload.text))
      case 'tool':
        return accepted(await takeTool(bound, event.payload))
      case 'terminal':
        await close(bound, FINISH_REASONS[event.payload.finishReason], usageOf(event.payload))
        return { status: 'completed', sequence } as const
      case 'error':
        await close(bound, 'failed', UNKNOWN)
        return { status: 'failed', reasonCode: event.payload.code, sequence } as const
      case 'cancel':
        await close(bound, 'canceled', UNKNOWN)
        return { status: 'canceled', reasonCode: event.payload.code, sequence } as const
    }
  }

  function assertIngress(witness: unknown, event: unknown, scope: unknown): void {
    if (orNull(() => verifyIngress(witness, event, scope)) !== true) {
      fail('INGRESS_INVALID', 'provider event lacks genuine journal ingress proof')
    }
  }

  function readEvent(value: unknown): ProviderStreamV1Event {
    try {
      return createProviderStreamV1Event(value)
    } catch (cause) {
      return fail('EVENT_INVALID', 'provider event is invalid', cause)
    }
  }

  return Object.freeze({
    async acceptProviderEvent(input: {
      readonly scope: RunScope
      readonly goalRevision: number
      readonly requestId: string
      readonly event: unknown
      readonly witness: unknown
    }) {
      // Some witnesses are known by their identity alone.
      const { witness, event: raw, ...given } = input ?? {}
      // Only these three fields are copied; the witness and event go on as the same objects that
      // came in.
      const fields = exact(given, ['scope', 'goalRevision', 'requestId'], 'provider event input')
      const scope = runScope(fields.scope)
      // Runs before parsing and on the caller's own scope object, so the proof is judged on what
      // was handed in and not on a copy.
      assertIngress(witness, raw, input.scope)
      const event = readEvent(raw)
      const bound = bind(scope, fields.goalRevision, fields.requestId, event.runId)
      if (isClosed) fail('TERMINAL', 'provider adapter is already terminal')
      // With 3 expected, event 4 is a gap and event 2 a duplicate.
      if (event.sequence > nextSequence) fail('SEQUENCE_GAP', 'provider event sequence skipped')
      if (event.sequence < nextSequence) {
        fail('DUPLICATE_CONFLICT', 'provider event sequence was already consumed')
      }
      const result = await take(bound, event)
      // Moves on only after `take` has succeeded, so an event refused for its text or failed in
      // storage leaves its number open.
      nextSequence += 1
      return Object.freeze(result)
    },

    async acceptAtomicResult(input: {
      readonly scope: RunScope
      readonly goalRevision: number
      readonly requestId: string
      readonly output: string
      readonly usage: TokenUsage
    }) {
      const keys = ['scope', 'goalRevision', 'requestId', 'output', 'usage'] as const
      const fields = exact(input, keys, 'atomic result input')
      const bound = bind(runScope(fields.scope), fields.goalRevision, fields.requestId)
      // Needs an unused adapter. The item count also catches a first stream event that opened an
      // item and then failed, which leaves the sequence at 1.
      if (isClosed || nextSequence > 1 || items.size > 0) {
        fail('TERMINAL', 'adapter already consumed a provider route')
      }
      const output = visibleText(fields.output, 'atomic output', MAX_OUTPUT)
      if (output.trim() === '') invalid('atomic output is invalid')
      const usage = cleanUsage(fields.usage)
      const { itemId } = await open(bound, 'answer', 'final-answer', 'provider-answer')
      // 4,001 code points go out as pieces of 4,000 and 1. They are awaited in turn, because each
      // index and expected text builds on the readback before it.
      for (const delta of codePointChunks(output, MAX_DELTA)) await append(bound, 'answer', delta)
      await complete(bound, 'answer', 'atomic', usage)
      isClosed = true
      return Object.freeze({ status: 'completed', itemId })
    },
  })
}
