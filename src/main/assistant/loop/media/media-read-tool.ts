/*
 * Wraps a tool so that some of its calls answer with an original medium while the rest pass
 * through unchanged. Preparation reads the call's source, finds or captures the medium and returns
 * its id, reference and receipt. Execution and recovery look the medium up again and compare it
 * with those values before making the outcome. `MediaReadForm` supplies what differs between
 * tools, and `withArgumentForm` extends the parameter schema to match.
 */
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { canonicalJson, type JsonObject } from '#shared/kit/canonical-json.ts'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { MediaSourceMethods } from '../../records/harness/media-methods.ts'
import type { HarnessMediaSource, ToolMediaSource } from '../../records/media/types.ts'
import { toolRulesOf } from '../../records/media/media-sources.ts'
import type {
  HarnessPrepareInput,
  HarnessToolDefinition,
  HarnessToolInput,
  HarnessToolOutcome,
  HarnessToolPreparation,
} from '../../records/tools/types.ts'
import type { HarnessToolSource } from '../kernel/tool-source.ts'

// A reading tool may answer with an original instead of its description. The original is taken while the call is
// prepared; the call itself only names it, so a call that is repeated never reads another one.

export interface MediaReadForm {
  /** Whether a call asks for an original. All others are the tool's own. */
  readonly asks: (args: JsonObject) => boolean
  readonly isValid: (args: JsonObject) => boolean
  readonly find: (source: ToolSource) => Promise<ToolMediaSource | undefined>
  /**
   * Runs when `find` has nothing. The medium must be where `find` sees it afterwards, because
   * execution looks there and refuses the call without it.
   */
  readonly capture: (source: ToolSource, input: HarnessPrepareInput) => Promise<ToolMediaSource>
  /**
   * Awaited before the outcome is returned, but a rejected promise is ignored and the outcome
   * stays the same.
   */
  readonly present?: (source: ToolSource, medium: ToolMediaSource) => Promise<unknown>
  /** What the model is told instead. */
  readonly explain: (reason: string) => string
  /** Before the reasons of its failures. */
  readonly code: string
}

export interface MediaReadNeeds {
  readonly scope: RunScope
  readonly sourceReader: Pick<HarnessToolSource, 'read' | 'readStarted' | 'readForRecovery'>
}

/**
 * Decides which reasons may leave as they are: `HARNESS_X` passes, while `ECONNRESET` is replaced
 * by the form's code with `_UNAVAILABLE`.
 */
const PUBLIC_CODE = /^(?:HARNESS|CANVAS|ASSISTANT)_[A-Z0-9_]+$/
const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

/** What a call has already taken. */
export function createMediaReadFinder({
  runStore,
}: {
  readonly runStore: Pick<MediaSourceMethods, 'readHarnessMediaSources'>
}): MediaReadForm['find'] {
  // Turn, call and source digest must all agree, so a call id that recurs in another turn does not
  // bring up that turn's medium.
  return async ({ scope, localTurnId, toolCallId, sourceDigest }) => {
    const { sources } = (await runStore.readHarnessMediaSources({ scope })).state
    const isOfCall = ({ origin }: HarnessMediaSource) =>
      origin.kind === 'tool' &&
      origin.localTurnId === localTurnId &&
      origin.toolCallId === toolCallId &&
      origin.sourceDigest === sourceDigest
    return Object.values(sources).find(isOfCall) as ToolMediaSource | undefined
  }
}

/** Adds one property, and the form of arguments that it belongs to, beside the forms that the tool has. */
export function withArgumentForm(
  parameters: JsonObject,
  name: string,
  property: JsonObject,
  form: JsonObject,
): JsonObject {
  // The tool's `oneOf` is taken out of the rest because it moves into the branch of its own forms.
  const { oneOf, properties, ...rest } = parameters
  // Arguments with the new property fail this branch and those without it fail `form`, as long as
  // `form` requires the property. That keeps exactly one branch open, which `oneOf` demands.
  const own = { not: { required: [name] }, ...(oneOf !== undefined && { oneOf }) }
  return { ...rest, properties: { ...asRecord(properties), [name]: property }, oneOf: [form, own] } as JsonObject
}

export function withMediaReads<Tool extends HarnessToolDefinition>(
  tool: Tool,
  declaration: Pick<HarnessToolDefinition, 'description' | 'parameters'>,
  form: MediaReadForm,
  { scope, sourceReader }: MediaReadNeeds,
): Tool {
  const fail = (reason: string): never => {
    throw new Error(`${form.code}_${reason}`)
  }

  // Turns a failure into a rejected preparation. `explain` gets the original reason even where the
  // reason code is replaced.
  function reject(failure: unknown): HarnessToolPreparation {
    const reason = errorCode(failure) ?? errorMessage(failure)
    const reasonCode = PUBLIC_CODE.test(reason) ? reason : `${form.code}_UNAVAILABLE`
    return { status: 'rejected', effects: 'none', content: form.explain(reason), reasonCode }
  }

  async function prepareRead(input: HarnessPrepareInput): Promise<HarnessToolPreparation> {
    const { call, state, signal } = input
    if (!form.isValid(call.args)) fail('ARGUMENTS')
    // The call belongs to the latest turn; without a turn there is nothing to read a source for.
    const localTurnId = state.turns.at(-1)?.id ?? fail('ARGUMENTS')
    const source = await sourceReader.read({ scope, localTurnId, toolCallId: call.id })
    // Finding comes first, so preparing the same call again returns the medium already taken
    // instead of capturing another.
    const medium = (await form.find(source)) ?? (await form.capture(source, input))
    // Checked after the capture too, so a stop that came during it rejects the call; the capture
    // itself is not undone.
    if (signal.aborted) fail('STOPPED')
    // `confirm` later turns this back into canonical JSON and compares the text, so
    // `readReceiptJson` has to be canonical itself.
    const nativeReadReceipt = JSON.parse(medium.readReceiptJson) as JsonObject
    const { sourceId: nativeSourceId, origin } = medium
    return { status: 'ready', executionRef: origin.readReceiptRef, nativeSourceId, nativeReadReceipt }
  }

  /** The very medium that the call was prepared with. */
  async function confirm(source: ToolSource, { taskId, call, prepared }: HarnessToolInput): Promise<ToolMediaSource> {
    // Looked up afresh rather than taken from the input. A difference in run, tool name,
    // arguments, source id, reference or receipt fails the call.
    const medium = await form.find(source)
    const isPrepared =
      medium &&
      taskId === scope.runId &&
      call.name === tool.name &&
      same(call.args, source.arguments) &&
      prepared.nativeSourceId === medium.sourceId &&
      prepared.executionRef === medium.origin.readReceiptRef &&
      canonicalJson(prepared.nativeReadReceipt) === medium.readReceiptJson
    return isPrepared ? medium : fail('PREPARED_CHANGED')
  }

  const outcomeOf = (medium: ToolMediaSource): HarnessToolOutcome => toolRulesOf(medium.schema)!.outcome(medium)

  // The turn id comes from the receipt made at preparation, so the key stays right after later
  // turns have begun.
  const keyOf = ({ call, prepared }: HarnessToolInput) => {
    const { source } = prepared.nativeReadReceipt as unknown as { readonly source: ToolSource }
    return { scope, localTurnId: source.localTurnId, toolCallId: call.id }
  }

  return Object.freeze<Tool>({
    ...tool,
    ...declaration,
    validateArguments: (args) => (form.asks(args) ? form.isValid(args) : tool.validateArguments(args)),
    // Failures of a media read become rejections here; those of the tool's own `prepare` reach the
    // caller as they are.
    prepare: (input) => (form.asks(input.call.args) ? prepareRead(input).catch(reject) : tool.prepare(input)),
    async execute(input) {
      // The prepared source id decides, not the arguments, so execution follows the path that
      // preparation took.
      if (!input.prepared.nativeSourceId) return tool.execute(input)
      const source = await sourceReader.readStarted(keyOf(input))
      const medium = await confirm(source, input)
      await form.present?.(source, medium).catch(() => undefined)
      return outcomeOf(medium)
    },
    // Differs from `execute` in reading the source for recovery and in leaving out `present`; the
    // medium is confirmed just as strictly.
    async recover(input) {
      if (!input.prepared.nativeSourceId) return tool.recover(input)
      return outcomeOf(await confirm(await sourceReader.readForRecovery(keyOf(input)), input))
    },
  })
}
