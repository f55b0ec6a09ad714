/*
 * Takes a model turn from its start to its settled end. The driver's pieces go through a
 * collector, and each resulting event is written to the turn's file and then shown to live
 * followers. The end stores a completed result, then settles the bill and updates task and turn in
 * one transaction, with the terminal event kept on the turn row. Turns that a shutdown left
 * running are later closed through the same ending step.
 */
import { canonical } from '#shared/kit/plain-json.ts'
import type { ModelCodec } from '#shared/assistant/model/codec-types.ts'
import type { TurnFailureCode } from '#shared/assistant/model/error-codes.ts'
import type {
  AssistantMessage,
  CompletedTurn,
  TerminalEvent,
  TerminalState,
  TurnTerminal,
} from '#shared/assistant/model/wire-records.ts'
import type { Billing } from '../accounts/billing.ts'
import { tokensIn } from '../media/texts.ts'
import { priceOfTurn } from './admission.ts'
import { fundingStateOf, settlementOf, timeText } from './answers.ts'
import { createAnswer } from './collected-answer.ts'
import type { ModelDriver, TurnQuestion } from './driver.ts'
import { createLiveLines, followLines, type LiveLines } from './event-lines.ts'
import { codecOf } from './inspection.ts'
import { isRunning, type ModelTaskStore, type TaskRow, type TurnRow } from './tasks.ts'
import type { TurnFiles } from './turn-files.ts'

// One turn from its start to its end: the driver's pieces become events, and the last of them says how it was paid.

interface Ending {
  readonly state: TerminalState
  readonly code: TurnFailureCode | null
}

const COMPLETED: Ending = { state: 'completed', code: null }
const BROKEN: Readonly<Record<'failed' | 'incomplete', Ending>> = {
  failed: { state: 'failed', code: 'MODEL_TURN_UNAVAILABLE' },
  incomplete: { state: 'incomplete', code: 'MODEL_TURN_OUTPUT_LIMIT' },
}

interface LiveTurn {
  readonly stop: AbortController
  readonly events: LiveLines
}

export interface TurnRunsNeeds {
  readonly rows: ModelTaskStore
  readonly files: TurnFiles
  readonly billing: Pick<Billing, 'settle'>
  readonly driver: ModelDriver
  readonly now: () => number
  readonly released: () => Promise<void>
  readonly stopped: AbortSignal
}

export interface TurnRuns {
  readonly start: (turn: TurnRow, question: TurnQuestion, inputTokens: number) => void
  /** The turn ends once its model has let go. */
  readonly cancel: (turn: TurnRow) => void
  /** Event texts after the first `after` ones, until the turn has ended. */
  readonly follow: (turnId: string, after: number) => AsyncIterable<string>
  /** Ends what the last stop of the service broke off. */
  readonly recover: (turns: readonly TurnRow[]) => void
}

export function createTurnRuns(needs: TurnRunsNeeds): TurnRuns {
  const { rows, files, billing, now, stopped } = needs
  // Holds a turn from its start until its ending is stored. Cancelling looks here, so it does
  // nothing for a turn that is not live.
  const live = new Map<string, LiveTurn>()

  /** Settles first: the event that ends a turn says what it cost. */
  function end(turnId: string, ending: Ending, sequence: number, message: AssistantMessage, inputTokens: number): void {
    const turn = rows.turn(turnId)!
    const task = rows.task(turn.taskId)!
    const codec = codecOf(task)
    const { state, code } = ending
    const finishReason = message.toolCalls.length > 0 ? 'tool_calls' : 'stop'
    const identity = { taskId: task.id, turnId, completion: { message, finishReason } } as const
    // Only a completed turn gets a digest, and only with a digest is a result stored. An
    // incomplete turn is charged but leaves no result file.
    const completionDigest = state === 'completed' ? codec.completionDigest(identity) : null
    if (completionDigest) {
      // Written before the transaction, so a turn whose row says completed already has its result
      // on file.
      files.saveResult(turnId, {
        ok: true,
        protocol: codec.protocol,
        ...identity,
        state: 'completed',
        terminalSequence: sequence,
        completionDigest,
        expiresAt: timeText(task.expiresAt),
      } satisfies CompletedTurn)
    }
    // Output is counted over the canonical JSON of the whole message, so reasoning and tool calls
    // count as well as the content.
    const usage = { inputTokens, outputTokens: tokensIn(canonical(message)) }
    const isCharged = state === 'completed' || state === 'incomplete'
    // The reserve caps the charge: with a reserve of 50 and a price of 70 the turn costs 50.
    // Failed and cancelled turns keep null here, which is booked as a cost of 0.
    const charged = isCharged ? Math.min(turn.reserve, priceOfTurn(usage)) : null
    rows.transaction(() => {
      billing.settle(turn.billingRowId, isCharged ? 'succeeded' : state === 'cancelled' ? 'canceled' : 'failed', {
        ...usage,
        cost: charged ?? 0,
      })
      // Releases the whole reserve and adds only the real charge. With 120 reserved, 30 spent, a
      // turn reserve of 50 and a charge of 20, the task ends at 70 reserved and 50 spent. A
      // stopping task closes at this point.
      const settled = rows.changeTask(task.id, {
        reserved: task.reserved - turn.reserve,
        spent: task.spent + (charged ?? 0),
        state: task.state === 'stopping' ? 'closed' : task.state,
        mediaRevision: task.mediaRevision + (turn.media.length > 0 ? 1 : 0),
      })
      // Built from the task as just changed, so the funding it reports already includes this
      // settlement. The turn row is not written yet, so its new state and charge are laid over the
      // old row.
      const terminal = terminalOf({ ...turn, state, charged }, settled, codec, sequence, {
        state,
        finishReason: state === 'completed' ? finishReason : state === 'incomplete' ? 'length' : null,
        completionDigest,
        code,
      })
      rows.changeTurn(turnId, { state, terminal, completedAt: now(), usage, charged })
    })
  }

  // The turn passed in still carries the revision it was read with, and the observation names the
  // next one: a turn read at revision 3 reports 4.
  function terminalOf(
    turn: TurnRow,
    task: TaskRow,
    { protocol, capability }: ModelCodec,
    sequence: number,
    payload: TurnTerminal,
  ): TerminalEvent {
    // Codecs without this kind of observation send the bare payload, because spreading false adds
    // no member.
    const isObserved = capability.admission?.fundingObservation === 'terminal-snapshot-v1'
    const observation = {
      protocol: 'model-turn-funding-observation-v1',
      taskId: task.id,
      turnId: turn.id,
      terminalSequence: sequence,
      completionDigest: payload.completionDigest,
      turnRevision: turn.revision + 1,
      ...fundingStateOf(task, now()),
      taskExpiresAt: timeText(task.expiresAt),
      settlement: settlementOf(turn),
    } as const
    const observed = { ...payload, ...(isObserved && { fundingObservation: observation }) }
    return { version: protocol, turnId: turn.id, sequence, type: 'turn_terminal', payload: observed }
  }

  // The ending starts as completed and is replaced by a broken piece or a thrown error. A cancel
  // is applied last, so it wins over both.
  async function answer(turn: TurnRow, liveTurn: LiveTurn, question: TurnQuestion, inputTokens: number): Promise<void> {
    const { signal } = liveTurn.stop
    const { protocol } = codecOf(rows.task(turn.taskId)!)
    const collected = createAnswer(turn.id)
    let ending = COMPLETED
    rows.changeTurn(turn.id, { state: 'running' })
    try {
      if (turn.fault === 'fail-task') ending = BROKEN.failed
      else {
        for await (const piece of needs.driver(question, signal)) {
          // Leaving here skips the ending, so the row stays running with its events on file, and
          // recover closes it as SERVER_SHUTDOWN.
          if (stopped.aborted) return
          if (piece.type === 'broken') ending = BROKEN[piece.state]
          for (const { type, payload } of collected.add(piece)) {
            // Numbers start at 1 without gaps: after three lines the next event is 4. The terminal
            // event takes the number after the last line.
            const sequence = liveTurn.events.lines.length + 1
            const line = canonical({ version: protocol, turnId: turn.id, sequence, type, payload })
            // The file comes before the live lines. Recovery numbers its terminal event by the
            // stored lines, so an event shown but not stored could have its number given out
            // twice.
            files.addEvent(turn.id, line)
            liveTurn.events.add(line)
          }
        }
      }
    } catch (failure) {
      // An error after a cancel is taken as its consequence and not logged; the ending set below
      // is then replaced by the cancelled one.
      if (!signal.aborted) console.error(failure)
      ending = BROKEN.failed
    }
    if (stopped.aborted) return
    if (signal.aborted) ending = { state: 'cancelled', code: 'CLIENT_CANCELLED' }
    end(turn.id, ending, liveTurn.events.lines.length + 1, collected.message(), inputTokens)
  }

  function start(turn: TurnRow, question: TurnQuestion, inputTokens: number): void {
    const stop = new AbortController()
    const liveTurn: LiveTurn = { stop, events: createLiveLines() }
    live.set(turn.id, liveTurn)
    // Lets a cancel break the hold. The answer then runs with an aborted signal, so the turn still
    // gets its ending and its settlement.
    const letGo = new Promise<void>((resolve) => stop.signal.addEventListener('abort', () => resolve(), { once: true }))
    const held = turn.fault === 'hold-task' ? Promise.race([needs.released(), letGo]) : Promise.resolve()
    void held
      .then(() => answer(turn, liveTurn, question, inputTokens))
      .catch((failure: unknown) => console.error(failure))
      .finally(() => {
        // By now the terminal event is on the row. The entry goes before the wake, so a woken
        // follower finds no live lines and can turn to the stored ones.
        live.delete(turn.id)
        liveTurn.events.wake()
      })
  }

  const follow = (turnId: string, after: number) =>
    followLines({ live: () => live.get(turnId)?.events, stored: () => eventsOf(turnId), stopped }, after)

  // The terminal event lives on the row and not in the file, so it is appended here once there is
  // one.
  function eventsOf(turnId: string): readonly string[] {
    const { terminal } = rows.turn(turnId)!
    return terminal ? [...files.events(turnId), canonical(terminal)] : files.events(turnId)
  }

  function recover(turns: readonly TurnRow[]): void {
    const silence: AssistantMessage = { role: 'assistant', content: '', reasoning: null, toolCalls: [] }
    for (const turn of turns.filter(isRunning)) {
      // A failed ending charges nothing, so the empty message and zero input tokens affect only
      // the usage that is recorded. With seven stored lines the terminal event becomes number 8.
      end(turn.id, { state: 'failed', code: 'SERVER_SHUTDOWN' }, files.events(turn.id).length + 1, silence, 0)
    }
  }

  return Object.freeze<TurnRuns>({
    start,
    cancel: (turn) => live.get(turn.id)?.stop.abort(),
    follow,
    recover,
  })
}
