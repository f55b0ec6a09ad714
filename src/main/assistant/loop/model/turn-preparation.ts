/*
 * Decides what a turn will send and saves it before it is sent. A turn with a saved record gets
 * that record back; otherwise a first body is built from the run's messages, or a later one from
 * the previous turn and the journal. Media preparation may add to a body but not change its
 * messages. The finished body is either sealed together with its context or saved directly,
 * depending on the codec. The run is checked as active again after slow steps, because it may have
 * ended while they were awaited.
 */
import type { TurnInput, TurnMessage } from '#shared/assistant/model/wire-records.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { harnessClientTurnId } from '../../records/model/call-identity.ts'
import type { ModelRequest } from '../../records/model/port.ts'
import type { HarnessModelSession, HarnessModelTurnRequest, ModelTurnRecord } from '../../records/model/types.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import { finishSavedContext, sealContextRequest } from './context-owner.ts'
import { buildHarnessContinuation } from './continuation.ts'
import type { PortContext } from './port-context.ts'
import type { PortTask } from './port-task.ts'
import { failPort } from './port-state.ts'
import type { ModelPortReadback } from './readback.ts'

export interface PreparedTurn {
  readonly record: ModelTurnRecord
  /** The session, when how the task is paid was read just now. */
  readonly funded?: HarnessModelSession
}

export type PrepareTurn = (input: ModelRequest) => Promise<PreparedTurn>

/**
 * User messages name media in their content parts and tool messages in their asset ids; a message
 * of any other role counts as naming none.
 */
const namesMedia = (message: TurnMessage): boolean =>
  message.role === 'user'
    ? message.content.some(({ type }) => type === 'media')
    : message.role === 'tool' && message.mediaAssetIds.length > 0

/**
 * Drops the two fields that media preparation is free to set, so that everything else can be
 * compared.
 */
function withoutMedia({ referenceAssets: _, inputMediaProtocol: __, ...input }: TurnInput): unknown {
  return input
}

/** Saves what a turn will send, before anything is sent. A saved request is never made anew. */
export function createPrepareTurn(context: PortContext, task: PortTask, readback: ModelPortReadback): PrepareTurn {
  const { options, state, codec, notify } = context
  const { appId, modelId, registry, mediaInput } = options
  const { scope } = state
  // A codec may keep a request in another form than its source. Where it has no such conversion,
  // the saved input is itself the source.
  const sourceOf = (input: TurnInput): TurnInput => codec.sourceInput?.(input) ?? input
  const clean = codec.cleanSourceTurnInput ?? codec.cleanTurnInput

  // The tools offered must equal the registry's declarations, order included, once parameters is
  // renamed to inputSchema. The same two tools in reverse order fail, since canonical JSON keeps
  // the order of arrays.
  function assertTools(tools: ModelRequest['tools']): void {
    const offered = Array.isArray(tools)
      ? tools.map(({ name, description, parameters }) => ({ name, description, inputSchema: parameters }))
      : failPort('REGISTRY')
    if (canonicalJson(offered) !== canonicalJson(registry.declarations)) failPort('REGISTRY')
  }

  // Returns undefined when no media input is connected, which callers take as nothing to prepare.
  // The earlier inputs are converted back to source form once, for comparison by the preparer.
  function mediaPreparation(saved: readonly ModelTurnRecord[], signal: AbortSignal) {
    if (!mediaInput) return undefined
    const earlier = saved.map(({ request }) => sourceOf(request.input))
    return async (raw: TurnInput): Promise<TurnInput> => {
      const prepared = await mediaInput.prepare(raw, earlier, signal)
      // Preparation may fill in reference assets and the media protocol. If it touches anything
      // else, such as a message text or the turn index, the turn fails before it is saved.
      const isSame = canonicalJson(withoutMedia(prepared)) === canonicalJson(withoutMedia(raw))
      return isSame ? prepared : failPort('MEDIA_REWROTE_MESSAGES')
    }
  }

  // Builds turn 1, which has no previous turn. The task must already be acknowledged, since its id
  // goes into the body; prepare checks this before calling.
  async function firstBody(
    { turnId, signal }: ModelRequest,
    run: AssistantRun,
    { ack }: HarnessModelSession,
  ): Promise<TurnInput> {
    const messages = await options.buildInitialMessages({ scope, run, signal })
    // Without media input nothing could supply the media that a message names, so the turn stops
    // here.
    if (!mediaInput && messages.some(namesMedia)) failPort('MEDIA_NOT_CONNECTED')
    const raw: TurnInput = {
      protocol: codec.isTaskV5 ? 'model-turn-input-v2' : codec.inputProtocol,
      appId,
      taskId: ack!.taskId,
      modelId,
      clientTurnId: harnessClientTurnId(run.runDigest, turnId),
      turnIndex: 1,
      previousTurnId: null,
      input: { messages, tools: registry.declarations },
      referenceAssets: [],
    }
    const prepare = mediaPreparation([], signal)
    return clean(prepare ? await prepare(raw) : raw)
  }

  // Builds a later turn on the last saved one. The saved list must not be empty, which prepare
  // ensures by choosing firstBody for an empty list.
  async function nextBody(
    { turnId, signal }: ModelRequest,
    run: AssistantRun,
    modelSession: HarnessModelSession,
    saved: readonly ModelTurnRecord[],
  ): Promise<TurnInput> {
    const previous = saved.at(-1)!
    const { runStore } = options.runtimeStore
    const { resolveGoalInput, nameSettings, verifyToolOutcome } = options
    // The goal has changed since the previous turn was saved, for example from revision 1 to 2.
    // Goal inputs and generations are read and passed on in that case alone.
    const isSteered = run.goal.revision !== previous.request.goalRevision
    const { body } = await buildHarnessContinuation({
      scope,
      run,
      previous,
      journal: await state.journal(),
      nextLocalTurnId: turnId,
      verifyToolOutcome,
      modelSession,
      prepareMediaInput: mediaPreparation(saved, signal),
      validateToolMedia: mediaInput?.validateToolMedia,
      prepareToolMedia:
        mediaInput?.prepareToolMedia && ((callId, outcome) => mediaInput.prepareToolMedia!(callId, outcome, signal)),
      resolveGoalInput: resolveGoalInput && ((message) => resolveGoalInput(message, signal)),
      nameSettings,
      ...(isSteered && {
        goalInputs: (await state.owned(() => runStore.readHarnessGoalInputs({ scope }))).state,
        generations: (await state.owned(() => runStore.readHarnessGenerations({ scope }))).state,
      }),
    })
    return body
  }

  return async function prepare(input) {
    const { turnId: localTurnId, tools, signal } = input
    assertTools(tools)
    await state.active(signal)
    // The session is replaced below by a fresher one for some codecs, and makeRequest reads
    // whichever is current when it runs.
    let session = await task.obtain(signal)
    if (session.ack?.state !== 'open') return failPort('TASK_CLOSED')

    const saved = (await state.records()).turns
    // A turn that was saved before, perhaps in a call that then failed, keeps its exact request
    // and digest. What may still be open is its saved context, which is finished first.
    const own = saved.find(({ request }) => request.localTurnId === localTurnId)
    if (own) {
      if (codec.isTaskV5) await finishSavedContext(state, own.request, notify)
      return { record: own }
    }
    // Funding can change between turns, so it is read anew before a new body is built. Anything
    // but 'allowed', a missing value included, closes the way.
    if (codec.isTaskV5) session = await readback.taskStatusSnapshot(signal)
    const run = await state.active(signal)
    if (codec.isTaskV5 && session.funding?.continuation !== 'allowed') return failPort('TASK_CLOSED')

    const body = await (saved.length > 0 ? nextBody(input, run, session, saved) : firstBody(input, run, session))
    // A function and not a value, because sealing a context may settle on an input other than the
    // body. The digest is computed from the input handed in, so the two agree.
    const makeRequest = (sent: TurnInput): HarnessModelTurnRequest => ({
      localTurnId,
      runDigest: run.runDigest,
      goalRevision: run.goal.revision,
      registryRevision: registry.revision,
      taskBinding: session.ack!,
      capability: codec.capability,
      input: sent,
      requestDigest: codec.requestDigest(sent),
    })
    if (codec.isTaskV5) {
      const previous = saved.at(-1)?.request.input ?? null
      const { capability } = codec
      const source = { state, source: body, capability, previous, localTurnId, signal, notify, makeRequest }
      return { record: await sealContextRequest(source), funded: session }
    }
    // Building the body awaited other work, so the run is checked once more right before the
    // request is saved.
    await state.active(signal)
    return { record: await state.saveRequest(makeRequest(body)) }
  }
}
