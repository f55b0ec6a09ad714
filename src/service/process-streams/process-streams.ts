/*
 * Puts process runs behind signed-in routes that count tokens, start a run, stream its events,
 * take tool results and cancel. Starting a run first looks for an earlier one with the same client
 * id, then checks that the question fits, books the charge with the run row, and sets the run
 * going before its events are streamed. The runs themselves get a driver that notes each question
 * before passing it to the model.
 */
import { PROCESS_STREAMS_PATH, PROVIDER_RUN_ID_HEADER } from '#shared/assistant/provider/stream-routes.ts'
import { serializeProviderStreamV1SseEvent } from '#shared/assistant/provider/stream-frames.ts'
import { PROVIDER_STREAM_V1_LIMITS } from '#shared/assistant/provider/stream-types.ts'
import { exactRecord, safeInteger, text } from '#shared/kit/records.ts'
import type { Account } from '../accounts/accounts.ts'
import type { Billing } from '../accounts/billing.ts'
import type { Sessions, SignedInAnswer } from '../accounts/sessions.ts'
import {
  type Answer,
  eventStream,
  invalidRequest as fail,
  json,
  jsonBody,
  type Method,
  type Route,
  type ServiceRequest,
} from '../http/route.ts'
import { type NextId, sha256Hex } from '../ids.ts'
import { chargeOfTurn } from '../model-turns/admission.ts'
import type { ModelDriver, TurnQuestion } from '../model-turns/driver.ts'
import { contextTokensOf, type ModelTerms, tokenBudgetOf } from '../model-turns/terms.ts'
import { createRuns, type RunRow, type RunsNeeds } from './runs.ts'
import { admissionOf, readStartRequest, refuseRun, refuseTooLong } from './start-request.ts'

/**
 * Allows 16,777,216 bytes for the two routes whose body carries a whole question.
 */
const MAX_START_BYTES = 16 * 1024 * 1024

export interface ProcessStreamsNeeds extends Omit<RunsNeeds, 'driver'> {
  readonly sessions: Sessions
  readonly billing: Billing
  readonly nextId: NextId
  readonly terms: () => ModelTerms
  readonly scriptedOr: (otherwise: ModelDriver) => ModelDriver
}

export interface ProcessStreamControl {
  /** What the model was told in these runs since the service started, turn by turn. */
  readonly runTurns: () => readonly TurnQuestion[]
}

export interface ProcessStreams {
  readonly routes: readonly Route[]
  readonly control: ProcessStreamControl
  readonly resume: () => void
}

/** The rehearsal model knows the tools of other tasks only. */
const wordsOnly: ModelDriver = async function* () {
  yield {
    type: 'answer',
    text: '我是本机服务的演练模型，不是真正的语言模型。在由云端执行的任务里，我只用文字回答，不会查看或更改画布。',
  }
}

/**
 * Followed lines are JSON texts, so each is parsed and written anew as a server-sent event frame.
 */
async function* framesOf(lines: AsyncIterable<string>): AsyncGenerator<string> {
  for await (const line of lines) yield Buffer.from(serializeProviderStreamV1SseEvent(JSON.parse(line))).toString()
}

export function createProcessStreams(needs: ProcessStreamsNeeds): ProcessStreams {
  const { sessions, billing, store, nextId, now, terms } = needs
  // The control returns this very array and not a copy, so whoever holds it sees later turns
  // appear.
  const told: TurnQuestion[] = []
  const answer = needs.scriptedOr(wordsOnly)
  const driver: ModelDriver = (question, signal) => {
    // Noted as soon as the driver is called, before its first piece is asked for, so a turn that
    // then fails is listed as well.
    told.push(question)
    return answer(question, signal)
  }
  const runs = createRuns({ ...needs, driver })

  const orNotFound = (run: RunRow | undefined): RunRow => run ?? refuseRun(404, 'PROVIDER_STREAM_RUN_NOT_FOUND')

  // The search is bound to the account, so another account's run gives the same 404 as one that
  // does not exist.
  const named = ({ parameter }: ServiceRequest, account: Account): RunRow =>
    orNotFound(runs.find(account.id, ({ id }) => id === parameter('id')))

  // With the default of 0 the stream begins at the first event, which is what a start gets, a
  // repeated one included. The header tells the client the run id before an event arrives.
  function streamOf({ id }: RunRow, after = 0): Answer {
    const { headers, ...answer } = eventStream(framesOf(runs.follow(id, after)))
    return { ...answer, headers: { ...headers, [PROVIDER_RUN_ID_HEADER]: id } }
  }

  // Reports the admission whether or not the question fits; the same question would be refused by
  // a start if it is too long.
  const countTokens: SignedInAnswer = (request) => {
    const inputTokenBudget = tokenBudgetOf(terms())
    return json({
      ok: true,
      protocol: inputTokenBudget.protocol,
      contextTokens: contextTokensOf(terms()),
      ...admissionOf(readStartRequest(request).question, terms()),
      inputTokenBudget,
    })
  }

  const start: SignedInAnswer = (request, account) => {
    const { clientRunId, model, question } = readStartRequest(request)
    // Taken over the body as sent, so the same JSON with different spacing counts as another
    // request.
    const bodyDigest = sha256Hex(request.body)
    // Looked up before admission and charge, so a repeated request joins the run it already has
    // and is not billed twice. The same client id with a different body is refused with 409.
    const sent = runs.find(account.id, (run) => run.clientRunId === clientRunId)
    if (sent)
      return sent.bodyDigest === bodyDigest
        ? streamOf(sent)
        : refuseRun(409, 'PROVIDER_STREAM_REQUEST_IDENTITY_CONFLICT')
    const admission = admissionOf(question, terms())
    if (!admission.fits) refuseTooLong(admission)
    // Charge and run row are made together, so a failure while adding the run does not leave a
    // charge without one. The row keeps the billing id and the terms of this moment.
    const run = store.transaction(() => {
      const { id: billingRowId } = billing.charge(account.id, chargeOfTurn(model, 'assistant.chat'))
      return runs.add({
        id: nextId('process-run'),
        accountId: account.id,
        clientRunId,
        bodyDigest,
        terms: terms(),
        billingRowId,
        createdAt: now(),
        isRunning: true,
        fault: request.taskFault,
      })
    })
    // Comes after the transaction, so the stored row exists before the model takes its first turn.
    runs.start(run, question)
    return streamOf(run)
  }

  const lookUp: SignedInAnswer = ({ parameter }, account) => {
    const run = runs.find(account.id, ({ clientRunId }) => clientRunId === parameter('id'))
    return json({ ok: true, runId: orNotFound(run).id })
  }

  const events: SignedInAnswer = (request, account) => {
    // A missing parameter counts as 0 and asks for the whole stream; 12 asks for what follows the
    // twelfth event.
    const after = Number(request.query.get('afterSequence') ?? 0)
    return streamOf(named(request, account), safeInteger(after, { min: 0 }, fail))
  }

  const takeResult: SignedInAnswer = (request, account) => {
    const run = named(request, account)
    const { resultText } = exactRecord(jsonBody(request), ['resultText'], fail)
    const result = text(resultText, { maxBytes: PROVIDER_STREAM_V1_LIMITS.toolResultBytes }, fail)
    // Three outcomes are told apart: a taken result is confirmed, an unexpected one gets 409, and
    // what remains is an admission that goes to the refusal for length.
    const answer = runs.takeResult(run, request.parameter('callId'), result)
    if (answer === 'taken') return json({ ok: true })
    return answer === 'unexpected' ? refuseRun(409, 'PROVIDER_STREAM_TOOL_INVALID') : refuseTooLong(answer)
  }

  const cancel: SignedInAnswer = (request, account) => {
    runs.cancel(named(request, account).id)
    return json({ ok: true })
  }

  // Each handler is wrapped in the sign-in here, which is where its account argument comes from.
  const route = (method: Method, path: string, answer: SignedInAnswer, maxBodyBytes?: number): Route => ({
    method,
    path,
    maxBodyBytes,
    answer: sessions.signedIn(answer),
  })

  return Object.freeze<ProcessStreams>({
    routes: [
      route('POST', '/runtime/input-tokens', countTokens, MAX_START_BYTES),
      route('POST', PROCESS_STREAMS_PATH, start, MAX_START_BYTES),
      route('GET', `${PROCESS_STREAMS_PATH}/by-client-id/:id`, lookUp),
      route('GET', `${PROCESS_STREAMS_PATH}/:id/events`, events),
      route('POST', `${PROCESS_STREAMS_PATH}/:id/tools/:callId/result`, takeResult),
      route('POST', `${PROCESS_STREAMS_PATH}/:id/cancel`, cancel),
    ],
    control: { runTurns: () => told },
    resume: runs.recover,
  })
}
