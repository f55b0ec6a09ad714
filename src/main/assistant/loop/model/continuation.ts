/*
 * Builds the input of the next model turn from the previous turn's record, the journal and the
 * user's later messages. buildHarnessContinuation first checks that the run is active and has
 * something new to tell, then gathers confirmed tool results and goal messages, appends them to
 * the old conversation, and lets the codec clean the body and check that history only grew. The
 * body is returned with its JSON and digest and is not saved here. Each refusal goes through
 * failContinuation with its own reason.
 */
import type { TurnInput, UserPart } from '#shared/assistant/model/wire-records.ts'
import { sourceLimits } from '#shared/assistant/model/wallet/task-v5-input.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { NameSettings } from '../../records/generation/amendments.ts'
import type { MainGenerationState } from '../../records/generation/types.ts'
import type { GoalInputs } from '../../records/goals/types.ts'
import { replayHarnessJournal } from '../../records/journal/replay.ts'
import type { HarnessJournalSnapshot } from '../../records/journal/types.ts'
import { harnessClientTurnId } from '../../records/model/call-identity.ts'
import { codecOf } from '../../records/model/codecs.ts'
import type { HarnessModelSession, ModelTurnRecord } from '../../records/model/types.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import { harnessIdentifier } from '../../records/tools/clean.ts'
import type { HarnessToolOutcome } from '../../records/tools/types.ts'
import {
  type AppliedMessage,
  appliedMessages,
  resolveGoalContinuationMessages,
} from '../goals/continuation-messages.ts'
import type { ToolMediaOutcome } from './port-context.ts'
import { failContinuation, type MaterializedResult, materializeHarnessToolResults } from './tool-results.ts'

// Every turn after the first tells the model the whole conversation again, and only adds to it: its own answer as it
// gave it, what its tools did, and what the user said meanwhile.

export interface ContinuationInput {
  readonly scope: RunScope
  readonly run: AssistantRun
  readonly previous: ModelTurnRecord
  /**
   * Must belong to the same run as scope: it is replayed under scope.runId, and the tool results
   * are taken from it.
   */
  readonly journal: HarnessJournalSnapshot
  readonly nextLocalTurnId: string
  /** Exactly true: the recorded outcome is the tool's own. */
  readonly verifyToolOutcome: (scope: RunScope, callId: string, outcome: HarnessToolOutcome) => Promise<unknown>
  /** Adds media to the input, and changes nothing else. */
  readonly prepareMediaInput?: (input: TurnInput) => Promise<TurnInput>
  /** Gives the asset ids of the media that an outcome names. */
  readonly prepareToolMedia?: (callId: string, outcome: HarnessToolOutcome) => Promise<readonly string[]>
  readonly validateToolMedia?: (outcomes: readonly ToolMediaOutcome[]) => unknown
  /** Needed when the user has steered the run since the last turn. */
  readonly goalInputs?: GoalInputs
  readonly generations?: MainGenerationState
  readonly modelSession: HarnessModelSession
  readonly resolveGoalInput?: (message: AppliedMessage) => Promise<readonly UserPart[]>
  readonly nameSettings?: NameSettings
}

export interface Continuation {
  readonly body: TurnInput
  readonly bodyJson: string
  readonly requestDigest: string
  /** The journal version from which it was built. */
  readonly sourceVersion: number
}

/**
 * Ties the previous turn to this run by digest and compares the scope by content, so that records
 * of two runs cannot be mixed.
 */
function assertActive({ run, scope, previous, verifyToolOutcome }: ContinuationInput): void {
  const isActive =
    run.runtimeProtocol === MAIN_HARNESS_PROTOCOL &&
    run.runDigest === previous.request.runDigest &&
    !run.stopIntent &&
    !run.terminal &&
    canonicalJson(run.scope) === canonicalJson(scope) &&
    typeof verifyToolOutcome === 'function'
  if (!isActive) failContinuation('INACTIVE')
}

/** Nothing is uploaded for a result that its tool does not confirm. */
async function toolResults(input: ContinuationInput): Promise<readonly MaterializedResult[]> {
  const { scope, previous, journal, verifyToolOutcome, prepareMediaInput, prepareToolMedia, validateToolMedia } = input
  const results = materializeHarnessToolResults({
    taskId: scope.runId,
    previous,
    journal,
    allowMedia: prepareMediaInput !== undefined,
    deferSourceMedia: prepareToolMedia !== undefined,
  })
  // A loop of its own, finished before any media is prepared: if the third of three results is not
  // confirmed, nothing was prepared for the first two either.
  for (const { localId, outcome } of results) {
    // Compared with true itself, because the callback returns unknown and a merely truthy answer
    // must not pass.
    if ((await verifyToolOutcome(scope, localId, outcome)) !== true) failContinuation('RESULT_UNVERIFIED')
  }
  // Sees all outcomes at once, so a rule about their sum can refuse before the first one is
  // prepared.
  await validateToolMedia?.(results.map(({ localId: callId, outcome }) => ({ callId, outcome })))
  const withMedia: MaterializedResult[] = []
  for (const result of results) {
    const { localId, outcome, message } = result
    // An outcome that names media sources gets its asset ids from the callback; otherwise those
    // already in the message stay.
    const mediaAssetIds =
      prepareToolMedia && outcome.mediaSourceIds !== undefined
        ? await prepareToolMedia(localId, outcome)
        : message.mediaAssetIds
    // Copies the result instead of changing it, and keeps the order in which the results came.
    withMedia.push({ ...result, message: { ...message, mediaAssetIds } })
  }
  return withMedia
}

export async function buildHarnessContinuation(input: ContinuationInput): Promise<Continuation> {
  const { scope, run, previous, journal, modelSession, generations, goalInputs, prepareMediaInput, nameSettings } =
    input
  const { request, completed } = previous
  const codec = codecOf(request.capability)
  const nextLocalTurnId = harnessIdentifier(input.nextLocalTurnId)
  assertActive(input)

  // The journal is replayed to learn whether the kernel has stopped or ended; the run record
  // checked above does not tell that.
  const kernel = replayHarnessJournal(journal, scope.runId)
  const goal = {
    record: run,
    session: modelSession,
    inputs: goalInputs,
    previous: request,
    kernel,
    generations,
    nameSettings,
  }
  // Something new is a tool call in the last answer or a message that the user added since.
  // Without either, the model would be asked to go on from its own last words. A turn that is not
  // completed has no news at all.
  const hasNews = completed && (completed.calls.length > 0 || appliedMessages(goal).length > 0)
  const isReady = !kernel.stopped && !kernel.terminal && hasNews && nextLocalTurnId !== request.localTurnId
  if (!isReady) return failContinuation('NOT_READY')
  const { inputMediaProtocol, referenceAssets } = request.input
  // A conversation that already holds media cannot be continued without the callback, as
  // referenceAssets is emptied below and nothing would fill it again.
  if (!prepareMediaInput && (inputMediaProtocol || referenceAssets.length > 0)) failContinuation('MEDIA_NOT_CONNECTED')

  const results = await toolResults(input)
  const goalMessages = await resolveGoalContinuationMessages(goal, input.resolveGoalInput)
  // Where the codec has a source form, the history is taken from that and not from the request as
  // it was sent, which may carry a shortening plan.
  const source = codec.sourceInput?.(request.input) ?? request.input
  const { result } = completed
  // The order matters: old messages first and unchanged, then the answer, then the results of its
  // calls, then the user's words. With 3 old messages, 2 results and 1 user message the new list
  // has 3 + 1 + 2 + 1 = 7.
  const messages = [
    ...source.input.messages,
    result.completion.message,
    ...results.map(({ message }) => message),
    ...goalMessages,
  ]
  // Links the turn to the one before it: index 4 becomes 5, and previousTurnId is the id from the
  // last result. The client turn id follows from the run digest and the local id, so building the
  // same turn again gives the same one.
  const raw: TurnInput = {
    ...source,
    clientTurnId: harnessClientTurnId(run.runDigest, nextLocalTurnId),
    turnIndex: source.turnIndex + 1,
    previousTurnId: result.turnId,
    input: { ...source.input, messages },
    referenceAssets: [],
  }
  const clean = codec.cleanSourceTurnInput ?? codec.cleanTurnInput
  // Cleaned after the media were added, so that what the callback returned is checked as well.
  const body = clean(prepareMediaInput ? await prepareMediaInput(raw) : raw)
  const assertAppends = codec.assertSourceAppendOnlyHistory ?? codec.assertAppendOnlyHistory
  // Compares the final body with the previous request and its result, which also covers a callback
  // that altered older messages.
  assertAppends(request.input, result, body)

  const bodyJson = canonicalJson(body)
  // Both limits are inclusive. The size is counted in UTF-8 bytes, not characters: an 'é' takes
  // two.
  const isWithin =
    Buffer.byteLength(bodyJson) <= request.capability.limits.requestJsonBytes &&
    messages.length <= sourceLimits(request.capability).sourceMessages
  if (!isWithin) failContinuation('INPUT_LIMIT')
  return Object.freeze({ body, bodyJson, requestDigest: codec.requestDigest(body), sourceVersion: journal.version })
}
