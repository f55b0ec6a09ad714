/*
 * Builds the evidence that a tool call was really asked for by the model in this run. A read goes
 * through readSource: it loads the run, journal and model turns together, checks run and registry,
 * accepts the stored model result again, replays the journal and compares the two. It then checks
 * that the call stands at the step the chosen mode permits, looks at the run once more, and
 * returns a frozen record with a digest over its content. A failed check throws, so no partial
 * source is returned.
 */
import { canonicalJson, digest, frozenJsonClone, type JsonObject } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord } from '#shared/kit/records.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { TOOL_SOURCE_SCHEMA, type ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { modelCodec } from '#shared/assistant/model/model-codec.ts'
import type { AcceptedTurn, ToolDeclaration } from '#shared/assistant/model/wire-records.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import type { JournalMethods } from '../../records/harness/run-methods.ts'
import { replayHarnessJournal } from '../../records/journal/replay.ts'
import type { HarnessJournalState, HarnessToolCallState } from '../../records/journal/types.ts'
import { harnessModelCallId, projectHarnessModelCalls } from '../../records/model/call-identity.ts'
import type { HarnessModelTurnResult, ModelTurnRecord } from '../../records/model/types.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import { isRejectedWithoutEffect } from '../../records/tools/clean.ts'
import type { HarnessToolDefinition } from '../../records/tools/types.ts'

// A tool acts only on what the model provably asked for in this run. The proof names a source and permits nothing.

export interface ToolSourceKey {
  readonly scope: RunScope
  readonly localTurnId: string
  readonly toolCallId: string
}

export interface HarnessToolSource {
  /** For a call that is to be prepared. */
  readonly read: (key: ToolSourceKey) => Promise<ToolSource>
  /** For a call that has started and has no result. */
  readonly readStarted: (key: ToolSourceKey) => Promise<ToolSource>
  /** Also after the run has stopped or ended. It never permits another execution. */
  readonly readForRecovery: (key: ToolSourceKey) => Promise<ToolSource>
  /**
   * Needs a result in the journal, and like recovery it also works after a stop.
   */
  readonly readOutcome: (key: ToolSourceKey) => Promise<ToolSource>
}

/** The very declarations and checks that the run's model port uses. */
export interface ToolSourceRegistry {
  /**
   * Must equal the revision stored with the model request, or the source is refused.
   */
  readonly revision: string
  readonly declarations: readonly ToolDeclaration[]
  readonly validate: (declaration: ToolDeclaration, args: UnknownRecord) => unknown
}

export function createToolRegistry(revision: string, tools: readonly HarnessToolDefinition[]): ToolSourceRegistry {
  const byName = new Map(tools.map((tool) => [tool.name, tool]))
  const declarations: readonly ToolDeclaration[] = tools.map(({ name, description, parameters }) => ({
    name,
    description,
    inputSchema: parameters,
  }))
  return {
    revision,
    declarations,
    // The check runs on the tool found by name; an unknown name gives undefined instead of
    // throwing.
    validate: ({ name }, args) => byName.get(name)?.validateArguments(args as JsonObject),
  }
}

export interface ToolSourceStore {
  readonly readHarnessToolSourceEvidence: JournalMethods['readHarnessToolSourceEvidence']
  readonly getRun: (input: { readonly scope: RunScope }) => Promise<AssistantRun | null>
}

/**
 * What sets the four reads apart: how strictly the run must still be current, and which state of
 * the call is allowed.
 */
interface Mode {
  /** Looks back, also at an earlier turn and at a run that is no longer active. */
  readonly isHistory: boolean
  readonly permits: (call: HarnessToolCallState | undefined) => boolean
}

/**
 * The modes follow the life of a call. Without any journal entry, or prepared but not started, it
 * fits prepare; once started it fits execute until a result arrives. Recover asks only for the
 * start, so it fits with and without a result.
 */
const MODES = {
  prepare: { isHistory: false, permits: (call) => !call?.started && !call?.result },
  execute: { isHistory: false, permits: (call) => call?.started === true && !call.result },
  recover: { isHistory: true, permits: (call) => call?.started === true },
  outcome: {
    isHistory: true,
    // A result normally needs a start before it. The exception is a call rejected without effect
    // at preparation, which gets its result without ever starting; both entries must then be such
    // rejections.
    permits: (call) =>
      call?.result !== undefined &&
      (call.started || (isRejectedWithoutEffect(call.prepared) && isRejectedWithoutEffect(call.result))),
  },
} as const satisfies Record<string, Mode>

function failSource(reason: string): never {
  throw codedError(`HARNESS_TOOL_SOURCE_${reason}`)
}
const demand = (holds: unknown, reason: string): void => (holds ? undefined : failSource(reason))
const isActive = ({ terminal, stopIntent }: AssistantRun) => !terminal && !stopIntent
/**
 * Compares by canonical JSON, so the order of object keys makes no difference.
 */
const same = (a: unknown, b: unknown) => canonicalJson(a) === canonicalJson(b)

type CompletedRecord = ModelTurnRecord & { readonly completed: HarnessModelTurnResult }

/**
 * Runs the stored result through the model codec again, with the limits and tools of the original
 * request and the digest of its completion. The calls used further on come from this pass and not
 * from the journal. The registry's validator takes part, so arguments that the tools now refuse
 * are not accepted.
 */
function acceptAgain({ request, completed }: CompletedRecord, { validate }: ToolSourceRegistry): AcceptedTurn {
  const { capability, input } = request
  const { turnId, terminalSequence, completionDigest } = completed.status
  return modelCodec(capability).acceptCompletedTurn(completed.result, {
    taskId: input.taskId,
    turnId,
    terminalSequence: terminalSequence!,
    expectedDigest: completionDigest!,
    declarations: input.input.tools,
    reasoningMode: capability.reasoning,
    maxResultBytes: capability.limits.resultJsonBytes,
    maxToolCalls: capability.limits.toolCallsPerTurn,
    maxArgumentsBytes: capability.limits.toolArgumentsBytes,
    validateArguments: validate,
  })
}

/**
 * The model record and the journal are stored separately, and a call counts only if both tell the
 * same. Text and calls are compared, the calls after projection to journal ids.
 */
function assertJournaled(
  state: HarnessJournalState,
  localTurnId: string,
  { toolCalls, result }: AcceptedTurn,
  { isHistory }: Mode,
): void {
  // For preparing and executing, the turn must be the latest one; if turn-2 has begun, a call of
  // turn-1 no longer qualifies. History may look up an older turn by id.
  const turn = isHistory ? state.turns.find(({ id }) => id === localTurnId) : state.turns.at(-1)
  const isCurrent = isHistory || (!state.terminal && !state.stopped)
  const isSame =
    turn?.id === localTurnId &&
    turn.response?.text === result.completion.message.content &&
    same(turn.response.toolCalls, projectHarnessModelCalls(localTurnId, toolCalls))
  demand(isCurrent && isSame, 'JOURNAL_CONFLICT')
}

export function createHarnessToolSource(store: ToolSourceStore, registry: ToolSourceRegistry): HarnessToolSource {
  const operations = [store?.readHarnessToolSourceEvidence, store?.getRun, registry?.validate]
  const isUsable = operations.every((operation) => typeof operation === 'function')
  // Checked at creation, so an unusable store or registry fails here and not at the first tool
  // call.
  demand(isUsable && typeof registry.revision === 'string' && Array.isArray(registry.declarations), 'PORT')

  async function readSource(input: ToolSourceKey, mode: Mode): Promise<ToolSource> {
    // A key with other fields is refused like an unknown call, before anything is loaded.
    const key = exactRecord(input, ['scope', 'localTurnId', 'toolCallId'], () => failSource('CALL_UNAVAILABLE'))
    const scope = runScope(key.scope)
    const { localTurnId, toolCallId } = input
    const { run, journal, modelTurns } = await store.readHarnessToolSourceEvidence({ scope })
    demand(run.runtimeProtocol === MAIN_HARNESS_PROTOCOL && (mode.isHistory || isActive(run)), 'INACTIVE')

    const record = modelTurns.turns.find(({ request }) => request.localTurnId === localTurnId)
    // The turn must have a completed result and belong to this very run by digest. Outside history
    // it must also serve the current goal: a request made for goal revision 1 is void once the run
    // is at revision 2.
    const isConfirmed =
      record?.completed &&
      record.request.runDigest === run.runDigest &&
      (mode.isHistory || record.request.goalRevision === run.goal.revision)
    if (!isConfirmed) return failSource('UNCONFIRMED')
    const turn = record as CompletedRecord
    const { request, completed } = turn
    // The tools are compared as well as the revision, so a changed description or schema under the
    // same revision is noticed.
    const isSameRegistry =
      request.registryRevision === registry.revision && same(request.input.input.tools, registry.declarations)
    demand(isSameRegistry, 'REGISTRY_CHANGED')

    const accepted = acceptAgain(turn, registry)
    const state = replayHarnessJournal(journal, scope.runId)
    assertJournaled(state, localTurnId, accepted, mode)
    // The key carries the journal's id, while accepted calls carry the model's own, so each is
    // derived again for the comparison.
    const call = accepted.toolCalls.find(({ id }) => harnessModelCallId(localTurnId, id) === toolCallId)
    if (!call || !mode.permits(state.toolCalls[toolCallId])) return failSource('CALL_UNAVAILABLE')

    // The run may have been stopped or given a new goal since the evidence was read. This second
    // look catches such a change before the source is returned; history needs just the same run
    // digest.
    const now = await store.getRun({ scope })
    const isUnchanged =
      now?.runDigest === run.runDigest &&
      (mode.isHistory || (isActive(now) && now.goal.revision === request.goalRevision))
    demand(isUnchanged, 'INACTIVE')
    // The digest below covers this whole body, so a field added or changed here changes
    // sourceDigest too.
    const body = {
      schema: TOOL_SOURCE_SCHEMA,
      scope,
      localTurnId,
      toolCallId,
      modelToolCallId: call.id,
      toolName: call.name,
      arguments: call.args,
      goalRevision: request.goalRevision,
      registryRevision: registry.revision,
      requestDigest: request.requestDigest,
      completionDigest: completed.status.completionDigest,
      resultEventDigest: record.resultEventDigest,
    }
    return frozenJsonClone({ ...body, sourceDigest: digest(TOOL_SOURCE_SCHEMA, body) }) as unknown as ToolSource
  }

  return Object.freeze<HarnessToolSource>({
    read: (key) => readSource(key, MODES.prepare),
    readStarted: (key) => readSource(key, MODES.execute),
    readForRecovery: (key) => readSource(key, MODES.recover),
    readOutcome: (key) => readSource(key, MODES.outcome),
  })
}
