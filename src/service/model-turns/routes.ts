/*
 * Serves model tasks and turns over HTTP, under one root for each wire version. A task or turn
 * named by its id is found through `findTask` or `findTurn`, which check the account and the
 * root's protocols and end a task that has expired, so even a read can change rows. A turn takes
 * two requests: `admit` inspects the body and issues an admission tied to its digest, and `start`
 * inspects again, demands that admission, charges, stores and runs. Refusals are thrown from any
 * depth. Creation, start and the cancelling controls can be repeated by a client that missed the
 * answer.
 */
import { exactRecord } from '#shared/kit/records.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { ModelCodec } from '#shared/assistant/model/codec-types.ts'
import { modelCodec } from '#shared/assistant/model/model-codec.ts'
import { projectionDigest } from '#shared/assistant/model/context/contract.ts'
import type {
  CloseReason,
  TaskCreationFenceAck,
  TaskProtocol,
  TurnContextMetadata,
  TurnInput,
} from '#shared/assistant/model/wire-records.ts'
import type { Account } from '../accounts/accounts.ts'
import type { Billing } from '../accounts/billing.ts'
import { assertKnownApp, type Sessions, type SignedInAnswer } from '../accounts/sessions.ts'
import type { Assets } from '../assets/assets.ts'
import { MODELS } from '../catalog/models.ts'
import { type Answer, eventStream, json, type Method, type Route, type ServiceRequest } from '../http/route.ts'
import type { NextId } from '../ids.ts'
import type { Store } from '../store.ts'
import { admissionOf, chargeOfTurn, createAdmissionSeal, TURN_RESERVE } from './admission.ts'
import {
  type MediaPlace,
  mediaSnapshotOf,
  taskAckOf,
  taskStatusOf,
  turnAckOf,
  turnStatusOf,
  availableOf,
} from './answers.ts'
import { codecOf, createTurnInspection, taskIdOf } from './inspection.ts'
import { checked, refuseTurn, refuseWallet } from './refusals.ts'
import { isRunning, type ModelTaskStore, type TaskRow, type TurnRow } from './tasks.ts'
import { contextCapabilityOf, type ModelTerms, turnCapabilityOf } from './terms.ts'
import type { TurnFiles } from './turn-files.ts'
import type { TurnRuns } from './turn-runs.ts'

/**
 * 17,825,792 bytes, for the two routes whose bodies carry a whole conversation. The finer limits
 * of the model's capability are checked by `inspect` once the body is parsed.
 */
const MAX_TURN_BYTES = 17 * 1024 * 1024

/** Each wire version has roots of its own, and serves only its own tasks there. */
const ROOTS = [
  { prefix: '/runtime', protocols: ['model-task-v1'] },
  { prefix: '/runtime/v2', protocols: ['model-task-v2', 'model-task-v3', 'model-task-v4', 'model-task-v5'] },
] as const satisfies readonly { prefix: string; protocols: readonly TaskProtocol[] }[]

type Root = (typeof ROOTS)[number]

/**
 * Keyed by every state of a turn, so a new state does not compile until it has a word here. An
 * incomplete turn is shown as failed.
 */
const DIAGNOSTIC_STATUS: Readonly<Record<TurnRow['state'], string>> = {
  queued: 'queued',
  running: 'active',
  completed: 'completed',
  failed: 'failed',
  cancelled: 'cancelled',
  incomplete: 'failed',
}

export interface ModelTurnNeeds {
  readonly sessions: Sessions
  readonly store: Store
  readonly rows: ModelTaskStore
  readonly files: TurnFiles
  readonly runs: TurnRuns
  readonly billing: Billing
  readonly assets: Pick<Assets, 'ownedBy'>
  readonly nextId: NextId
  readonly now: () => number
  readonly terms: () => ModelTerms
}

function readBody({ headers, body }: ServiceRequest): unknown {
  // A missing content type and malformed JSON end in the same refusal, since `checked` turns
  // whatever is thrown into it. A type with a charset behind it passes.
  return checked(() => {
    if (!headers['content-type']?.startsWith('application/json')) throw new Error('not declared as JSON')
    return JSON.parse(body.toString('utf8')) as unknown
  })
}

const takesTurns = (modelId: string) => MODELS.some((model) => model.id === modelId && model.takesModelTurns)

export function modelTurnRoutes(needs: ModelTurnNeeds): Route[] {
  const { rows, files, runs, billing, nextId, now } = needs
  const inspect = createTurnInspection(needs)
  const admissions = createAdmissionSeal(needs.store, now)

  /** Ends a task. With a turn at work it closes only when that has let go. */
  function endTask(task: TaskRow, closeReason: CloseReason): TaskRow {
    // Makes ending repeatable: a task that is stopping or closed comes back as it is and keeps its
    // first reason.
    if (task.state !== 'open') return task
    const running = rows.turnsOf(task.id).find(isRunning)
    if (!running) return rows.changeTask(task.id, { state: 'closed', closeReason })
    // Both rows change together, so a task is not left stopping while its turn knows nothing of
    // the request.
    const stopping = rows.transaction(() => {
      rows.changeTurn(running.id, { cancelRequested: true })
      return rows.changeTask(task.id, { state: 'stopping', closeReason })
    })
    // The run is told only after the rows record the request. What is returned is the row as it
    // stood in the transaction, so a caller that needs the latest state must read it again.
    runs.cancel(running)
    return stopping
  }

  // Expiry takes effect when a task is looked at. A task whose `expiresAt` equals the present
  // moment has already expired.
  const current = (task: TaskRow): TaskRow => (task.expiresAt <= now() ? endTask(task, 'expired') : task)

  function findTask(root: Root, account: Account, id: string): TaskRow {
    const task = rows.task(id)
    const isServed = task?.accountId === account.id && root.protocols.some((name) => name === task.create.protocol)
    // An unknown id, a task of another account and one of another root get the same refusal, so
    // the answer does not tell which it was.
    return isServed ? current(task) : refuseTurn('MODEL_TASK_NOT_FOUND')
  }

  function findTurn(root: Root, account: Account, id: string) {
    const turn = rows.turn(id)
    const task = turn && rows.task(turn.taskId)
    // The account is checked here too, so that a foreign turn is reported as a missing turn and
    // not as a missing task.
    if (!turn || !task || task.accountId !== account.id) return refuseTurn('MODEL_TURN_NOT_FOUND')
    const codec = codecOf(findTask(root, account, task.id))
    // Looking for the task may just have ended it, and the turn with it.
    return { turn: rows.turn(id)!, task: rows.task(task.id)!, codec }
  }

  function create(root: Root, request: ServiceRequest, account: Account): Answer {
    const body = readBody(request)
    const { protocol, modelId } = asRecord(body)
    // The protocol is settled before the body is cleaned, because the codec that cleans it depends
    // on the protocol.
    const known = root.protocols.find((name) => name === protocol) ?? refuseTurn('MODEL_TURN_INPUT_INVALID')
    // Stored with the task below. Its later turns are judged by these terms, whatever is set in
    // the meantime.
    const terms = needs.terms()
    const codec = modelCodec(turnCapabilityOf(known, String(modelId), terms))
    const creation = checked(() => codec.cleanCreateTask(body))
    assertKnownApp(creation.appId)
    const { clientTaskId } = creation
    const existing = rows.taskByClientId(account.id, clientTaskId)
    // A repeated creation gets the task it made the first time, without the status 201. The same
    // client id with other contents is a conflict.
    if (existing) {
      const isSame = digest('creation', existing.create) === digest('creation', creation)
      return isSame ? json(taskAckOf(current(existing))) : refuseTurn('MODEL_TASK_CONFLICT')
    }
    // Asked only after the search for an existing task: a task made before the fence is still
    // acknowledged, and only a new one is barred.
    if (rows.fence(account.id, clientTaskId)) refuseTurn('MODEL_TASK_CREATION_FENCED')
    if (!takesTurns(creation.modelId)) refuseTurn('MODEL_UNAVAILABLE')
    const task = rows.addTask({
      id: nextId('model-task'),
      accountId: account.id,
      create: creation,
      terms,
      state: 'open',
      closeReason: null,
      expiresAt: now() + codec.capability.retention.taskLifetimeSeconds * 1000,
      createdTurns: 0,
      spent: 0,
      reserved: 0,
    })
    return json(taskAckOf(task), 201)
  }

  /** Bars every later creation under this client id, and stops the task that was created before. */
  function fence(root: Root, request: ServiceRequest, account: Account): Answer {
    const clientTaskId = request.parameter('id')
    const fail = () => refuseTurn('MODEL_TURN_INPUT_INVALID')
    const body = exactRecord(readBody(request), ['appId', 'clientCancelId'], fail, ['protocol'])
    assertKnownApp(body.appId)
    const existing = rows.taskByClientId(account.id, clientTaskId)
    const clientCancelId = String(body.clientCancelId)
    const held = rows.fence(account.id, clientTaskId)
    // The same cancel id may come again and gets the task id recorded with the fence. Another
    // cancel id for the same client id is a conflict.
    if (held && held.clientCancelId !== clientCancelId) refuseTurn('MODEL_TASK_CONFLICT')
    // Records null when no task existed yet. The fence then still bars the creation that may
    // arrive late.
    const { taskId } = held ?? rows.setFence(account.id, clientTaskId, { clientCancelId, taskId: existing?.id ?? null })
    if (existing) endTask(current(existing), 'cancelled')
    // Without a task and without a protocol in the body, the root's first one is named:
    // `model-task-v1` under `/runtime`, `model-task-v2` under `/runtime/v2`.
    const protocol = existing?.create.protocol ?? (body.protocol as TaskProtocol | undefined) ?? root.protocols[0]
    return json({
      ok: true,
      protocol,
      clientTaskId,
      clientCancelId,
      taskId,
      creationFenced: true,
    } satisfies TaskCreationFenceAck)
  }

  // The client's id is only echoed in the answer and not stored, so `cancel` and `close` do not
  // compare it with an earlier one.
  function controlId(request: ServiceRequest, name: 'clientCancelId' | 'clientCloseId'): string {
    const body = exactRecord(readBody(request), ['appId', name], () => refuseTurn('MODEL_TURN_INPUT_INVALID'))
    assertKnownApp(body.appId)
    return String(body[name])
  }

  function cancel(root: Root, request: ServiceRequest, account: Account): Answer {
    const clientCancelId = controlId(request, 'clientCancelId')
    const { id: taskId } = endTask(findTask(root, account, request.parameter('id')), 'cancelled')
    // Read after `endTask`, so a turn that was just asked to stop already carries the flag and is
    // named in the answer. The sequence stays null until that turn has its terminal event.
    const last = rows.turnsOf(taskId).at(-1)
    return json({
      ok: true,
      accepted: true,
      taskId,
      clientCancelId,
      ...(last?.cancelRequested && { turnId: last.id }),
      terminalSequence: last?.terminal?.sequence ?? null,
    })
  }

  function close(root: Root, request: ServiceRequest, account: Account): Answer {
    const clientCloseId = controlId(request, 'clientCloseId')
    const task = findTask(root, account, request.parameter('id'))
    // Unlike `cancel`, closing does not interrupt a turn at work. This check also keeps `endTask`
    // from answering with a task that is merely stopping.
    if (rows.turnsOf(task.id).some(isRunning)) refuseTurn('MODEL_TASK_CONFLICT')
    // A task that had already ended reports its earlier reason, such as `expired`, and not
    // `completed`.
    const { closeReason, create: creation, expiresAt } = endTask(task, 'completed')
    return json({
      ok: true,
      protocol: creation.protocol,
      taskId: task.id,
      clientCloseId,
      state: 'closed',
      closeReason,
      expiresAt: new Date(expiresAt).toISOString(),
    })
  }

  /** An asset that a tool's answer brought names that call. */
  function placeOf(turn: TurnRow, assetId: string): MediaPlace {
    // Searched from the end, so an asset that several tool answers brought is credited to the
    // latest one.
    const bringer = files
      .input(turn.id)
      .input.messages.findLast((message) => message.role === 'tool' && message.mediaAssetIds.includes(assetId))
    // Covers an asset that no tool message names. The test of the role, which the search has
    // already made, narrows the type for the line below.
    if (bringer?.role !== 'tool') return { source: 'initial' }
    return { source: 'tool', toolCallId: bringer.toolCallId, sourceTurnId: bringer.sourceTurnId! }
  }

  function media(root: Root, request: ServiceRequest, account: Account): Answer {
    const task = findTask(root, account, request.parameter('id'))
    // Compared as text. Without the parameter `get` gives null, which equals no revision, so the
    // full snapshot is sent.
    if (request.query.get('afterRevision') === String(task.mediaRevision)) {
      return { status: 304, headers: { 'cache-control': 'no-store' }, body: new Uint8Array() }
    }
    return json(mediaSnapshotOf(task, rows.turnsOf(task.id), codecOf(task), placeOf))
  }

  function openTask(root: Root, account: Account, body: unknown): TaskRow {
    const task = findTask(root, account, taskIdOf(body))
    // `findTask` may just have ended an expired task, which is then refused here.
    return task.state === 'open' ? task : refuseTurn('MODEL_TASK_CLOSED')
  }

  function admit(root: Root, request: ServiceRequest, account: Account): Answer {
    const body = readBody(request)
    const turn = inspect(openTask(root, account, body), body)
    // Adds no turn and charges nothing. The balance is only read for the answer, so `start` has to
    // check it again.
    return json(admissionOf(turn, billing.balance(account.id), admissions.seal, now()))
  }

  // Undefined for an input without a projection. The turn's index serves as the revision, which
  // therefore grows by one with each turn.
  const contextOf = (input: TurnInput): TurnContextMetadata | undefined =>
    input.contextProjection && {
      protocol: 'model-context-projection-v1',
      id: input.contextProjection.id,
      revision: input.turnIndex,
      sourceDigest: input.contextProjection.sourceDigest,
      projectionDigest: projectionDigest(input),
    }

  function startAgain(turn: TurnRow, codec: ModelCodec, body: unknown): Answer {
    // A repeated start returns the first turn without a second charge, but only for the same
    // contents. A body that cannot be digested is refused as invalid input.
    const isSame = turn.requestDigest === checked(() => codec.requestDigest(body as TurnInput))
    return isSame ? json(turnAckOf(turn, codec)) : refuseTurn('MODEL_TURN_CONFLICT')
  }

  function start(root: Root, request: ServiceRequest, account: Account): Answer {
    const body = readBody(request)
    // Not `openTask`: a client that repeats its start must find its turn even if the task has
    // ended since.
    const known = findTask(root, account, taskIdOf(body))
    const sent = rows.turnsOf(known.id).find(({ clientTurnId }) => clientTurnId === asRecord(body).clientTurnId)
    if (sent) return startAgain(sent, codecOf(known), body)

    // From here on the turn is new, so the task must be open and the whole body is inspected, just
    // as for the admission.
    const inspected = inspect(openTask(root, account, body), body)
    const { task, codec, input, requestDigest, question, textTokens, mediaTokens } = inspected
    // Node gives header names in lower case, hence the conversion of the codec's name.
    const admissionId = String(request.headers[codec.admissionHeader.toLowerCase()] ?? '')
    // The admission must belong to this digest, so a body that was changed after `admit` is
    // refused.
    if (!admissions.isValid(admissionId, requestDigest)) refuseTurn('MODEL_TURN_ADMISSION_STALE')
    // A budget with `funding` draws on the account's balance alone. Any other task must also have
    // a whole reserve left in its own budget, and both shortages then carry the same code.
    const isWallet = 'funding' in task.create.budget
    if (billing.balance(account.id) < TURN_RESERVE) return isWallet ? refuseWallet() : refuseTurn('MODEL_TASK_UNFUNDED')
    if (!isWallet && availableOf(task) < TURN_RESERVE) refuseTurn('MODEL_TASK_UNFUNDED')

    // Found for certain: `create` takes only models from this list, and `inspect` has compared the
    // input's model with the task's.
    const model = MODELS.find(({ id }) => id === input.modelId)!
    const turnId = nextId('model-turn')
    // Written before the rows. If the transaction fails, an unused file remains; in the other
    // order a turn could exist whose input the next turn's history check cannot read.
    files.saveInput(turnId, inspected.inputJson)
    // The charge, the task's counters and the turn belong together, and the charge comes first
    // because the turn keeps its row id.
    const turn = rows.transaction(() => {
      const { id: billingRowId } = billing.charge(account.id, chargeOfTurn(model, 'assistant.turn'))
      // The new counts build on the row that `inspect` returned. That holds because nothing in
      // `start` awaits, so no other request comes between. The media revision rises by one for a
      // turn with media, be it one asset or three, which is what ends the 304 answers of `media`.
      rows.changeTask(task.id, {
        createdTurns: task.createdTurns + 1,
        reserved: task.reserved + TURN_RESERVE,
        mediaRevision: task.mediaRevision + (inspected.media.length > 0 ? 1 : 0),
      })
      return rows.addTurn({
        id: turnId,
        taskId: task.id,
        clientTurnId: input.clientTurnId,
        requestDigest,
        turnIndex: input.turnIndex,
        state: 'queued',
        revision: 1,
        cancelRequested: false,
        createdAt: now(),
        media: inspected.media,
        reserve: TURN_RESERVE,
        billingRowId,
        contextProjection: contextOf(input),
        fault: request.taskFault,
      })
    })
    // Runs only once the rows exist. The model gets the projected question, while the stored file
    // holds the full input.
    runs.start(turn, question, textTokens + mediaTokens)
    return json(turnAckOf(turn, codec), 201)
  }

  function turnByClientId(root: Root, request: ServiceRequest, account: Account): Answer {
    const task = findTask(root, account, request.parameter('id'))
    const turn = rows.turnsOf(task.id).find(({ clientTurnId }) => clientTurnId === request.parameter('turnId'))
    return turn ? json(turnAckOf(turn, codecOf(task))) : refuseTurn('MODEL_TURN_NOT_FOUND')
  }

  function result(root: Root, request: ServiceRequest, account: Account): Answer {
    const { turn, codec } = findTurn(root, account, request.parameter('id'))
    // A completed turn gives its stored result and one still at work gives 202 with its state.
    // Every other end has no result to give.
    if (turn.state === 'completed') return json(files.result(turn.id))
    if (!isRunning(turn)) return refuseTurn('MODEL_TURN_RESULT_UNAVAILABLE')
    const { taskId, id: turnId, state } = turn
    return json({ ok: true, protocol: codec.protocol, taskId, turnId, state }, 202)
  }

  async function* asEvents(lines: AsyncIterable<string>): AsyncGenerator<string> {
    // The empty line ends an event, so a stored line must not contain line breaks itself.
    for await (const line of lines) yield `data: ${line}\n\n`
  }

  function events(root: Root, request: ServiceRequest, account: Account): Answer {
    const { turn } = findTurn(root, account, request.parameter('id'))
    const after = Number(request.query.get('afterSequence') ?? 0)
    // A missing parameter counts as 0 and asks for everything. Negative numbers, fractions and
    // text that is no number are refused here, before the stream begins.
    if (!Number.isSafeInteger(after) || after < 0) refuseTurn('MODEL_TURN_INPUT_INVALID')
    return eventStream(asEvents(runs.follow(turn.id, after)))
  }

  type RootedAnswer = (root: Root, ...signedIn: Parameters<SignedInAnswer>) => Answer

  function routesUnder(root: Root): Route[] {
    // Binds a handler to its root, so that one set of handlers serves both versions and the
    // account comes from the session.
    const route = (method: Method, path: string, answer: RootedAnswer, maxBodyBytes?: number): Route => ({
      method,
      path: root.prefix + path,
      maxBodyBytes,
      answer: needs.sessions.signedIn((request, account) => answer(root, request, account)),
    })
    return [
      route('POST', '/model-tasks', create),
      route('GET', '/model-tasks/by-client-id/:id', (_, request, account) => {
        const task = rows.taskByClientId(account.id, request.parameter('id'))
        // Searches again by id, because `findTask` also checks the root's protocols and applies
        // the expiry.
        return json(taskAckOf(findTask(root, account, task?.id ?? '')))
      }),
      route('POST', '/model-tasks/by-client-id/:id/cancel', fence),
      route('GET', '/model-tasks/:id', (_, request, account) =>
        json(taskStatusOf(findTask(root, account, request.parameter('id')), now())),
      ),
      route('POST', '/model-tasks/:id/cancel', cancel),
      route('POST', '/model-tasks/:id/close', close),
      route('GET', '/model-tasks/:id/media', media),
      route('GET', '/model-tasks/:id/turns/by-client-id/:turnId', turnByClientId),
      route('POST', '/model-turns/input-tokens', admit, MAX_TURN_BYTES),
      route('POST', '/model-turns', start, MAX_TURN_BYTES),
      route('GET', '/model-turns/:id', (_, request, account) => {
        const { turn, task, codec } = findTurn(root, account, request.parameter('id'))
        return json(turnStatusOf(turn, task, codec, now()))
      }),
      route('GET', '/model-turns/:id/result', result),
      route('GET', '/model-turns/:id/events', events),
    ]
  }

  const contextCapability: SignedInAnswer = ({ query }) => {
    const modelId = query.get('modelId') ?? ''
    return takesTurns(modelId) ? json(contextCapabilityOf(modelId, needs.terms())) : refuseTurn('MODEL_UNAVAILABLE')
  }

  /** For the user's own diagnostics: words and counts, and nothing that was said. */
  const diagnostic: SignedInAnswer = (request, account) => {
    // Looks under the second root only, so a turn of a `model-task-v1` task is not found here.
    const { turn } = findTurn(ROOTS[1], account, request.parameter('id'))
    // A turn that has not ended has no terminal event, and the empty object then leaves both
    // values undefined.
    const { finishReason, code } = turn.terminal?.payload ?? {}
    // Spreading an undefined value adds nothing, so details that are not known yet are left out of
    // the answer instead of being null.
    return json({
      ok: true,
      diagnostic: {
        status: DIAGNOSTIC_STATUS[turn.state],
        ...(finishReason && { finishReason }),
        ...(code && { code }),
        ...turn.usage,
        ...(turn.terminal && { eventCount: turn.terminal.sequence }),
      },
    })
  }

  // The last two paths exist once, under version 2, and are therefore not built for each root.
  return [
    ...ROOTS.flatMap(routesUnder),
    { method: 'GET', path: '/runtime/v2/model-turns/:id/diagnostics', answer: needs.sessions.signedIn(diagnostic) },
    {
      method: 'GET',
      path: '/runtime/v2/model-context-capability',
      answer: needs.sessions.signedIn(contextCapability),
    },
  ]
}
