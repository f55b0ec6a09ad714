/*
 * Drives provider streams to their end and keeps each one as a file of JSON lines beside a row in
 * the store. `start` builds a live run, and `drive` hands what the course yields to `tell`, which
 * numbers it, appends it to the file, settles the charge at the end and then shows the line to
 * followers. While a run is in `live`, its events come from memory, afterwards from its file. Tool
 * results enter through `takeResult`. `recover` has to run before any new start, because it takes
 * every row still marked as running for a broken one.
 */
import { once } from 'node:events'
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { createProviderStreamV1Event, isStreamEnd } from '#shared/assistant/provider/stream-events.ts'
import { orNull } from '#shared/kit/records.ts'
import type { Billing, ChargeOutcome } from '../accounts/billing.ts'
import type { TaskFault } from '../http/route.ts'
import { replaceFile, type Store } from '../store.ts'
import { priceOfTurn, TURN_RESERVE } from '../model-turns/admission.ts'
import type { ModelDriver, TurnQuestion } from '../model-turns/driver.ts'
import { appendLine, createLiveLines, followLines, type LiveLines, storedLines } from '../model-turns/event-lines.ts'
import type { ModelTerms } from '../model-turns/terms.ts'
import {
  CANCELLED,
  completed,
  type Course,
  createCourse,
  createStreamRoom,
  FAILED,
  failure,
  type Told,
} from './course.ts'
import { admissionOf, type InputAdmission } from './start-request.ts'

// The runs that the service drives itself. They go on whether or not somebody reads their events.

const KEPT_MS = 24 * 60 * 60_000

export interface RunRow {
  readonly id: string
  readonly accountId: string
  readonly clientRunId: string
  readonly bodyDigest: string
  readonly terms: ModelTerms
  readonly billingRowId: string
  readonly createdAt: number
  readonly isRunning: boolean
  readonly fault?: TaskFault
}

interface LiveRun {
  readonly stop: AbortController
  readonly course: Course
  readonly events: LiveLines
  /** Writes one event and tells whether the run has ended by it. */
  readonly tell: (told: Told) => boolean
}

export type ResultAnswer = 'taken' | 'unexpected' | InputAdmission

export interface RunsNeeds {
  readonly dataFolder: string
  readonly store: Store
  readonly billing: Pick<Billing, 'settle'>
  readonly driver: ModelDriver
  readonly now: () => number
  readonly released: () => Promise<void>
  readonly stopped: AbortSignal
}

/**
 * Types of event that are missing here are settled as 'failed'.
 */
const OUTCOMES: Partial<Record<Told['type'], ChargeOutcome>> = { terminal: 'succeeded', cancel: 'canceled' }

export function createRuns(needs: RunsNeeds) {
  const { billing, driver, now, released, stopped, store } = needs
  const rows = store.table<RunRow>('processRuns')
  const folder = join(needs.dataFolder, 'process-streams')
  mkdirSync(folder, { recursive: true })
  const live = new Map<string, LiveRun>()
  const fileOf = (runId: string) => join(folder, `${runId}.jsonl`)

  // When this gives null, `tell` writes a failure in place of the event.
  function eventOf(runId: string, sequence: number, told: Told): string | null {
    const event = { version: 'provider-stream-v1', runId, sequence, ...told }
    return orNull(() => JSON.stringify(createProviderStreamV1Event(event)))
  }

  // The charge and the row change in one transaction, so no row can stay running with its charge
  // already settled. The cost is capped at the reserve, however many tokens were used. Without
  // usage, as in `endBroken`, zero tokens are priced.
  function settle(run: RunRow, end: Told['type'], usage = { inputTokens: 0, outputTokens: 0 }): void {
    const cost = Math.min(TURN_RESERVE, priceOfTurn(usage))
    store.transaction(() => {
      billing.settle(run.billingRowId, OUTCOMES[end] ?? 'failed', { ...usage, cost })
      rows.put(run.id, { ...run, isRunning: false })
    })
  }

  function begin(run: RunRow, question: TurnQuestion): LiveRun {
    const stop = new AbortController()
    const course = createCourse(run.id, question, driver, stop.signal)
    const events = createLiveLines()
    const hasRoomFor = createStreamRoom()

    function tell(told: Told): boolean {
      // Numbers start at 1 and have no gaps: with three lines kept, the next event is number 4. An
      // event that is replaced below leaves its number to the replacement, since no line was added
      // for it.
      const sequence = events.lines.length + 1
      const line = eventOf(run.id, sequence, told)
      // The model may write arguments that are no JSON object.
      if (line === null) return tell(failure('PROVIDER_STREAM_TOOL_INVALID'))
      const isEnd = isStreamEnd(told.type)
      // Ends and accepted results are written even when the room is used up. A run could not be
      // closed otherwise, and `wasTaken` could not find a result that the course already has.
      const isKept = isEnd || (told.type === 'tool' && told.payload.phase === 'result_accepted')
      if (!isKept && !hasRoomFor(told, sequence, Buffer.byteLength(line)))
        return tell(completed('length', course.usage()))
      // The line goes to the file before it goes to memory, so a follower is shown nothing that a
      // later reader of the file would miss.
      appendLine(fileOf(run.id), line)
      // Whoever sees the end sees what it cost, too.
      if (isEnd) settle(run, told.type, course.usage())
      events.add(line)
      return isEnd
    }

    return { stop, course, events, tell }
  }

  async function drive(run: RunRow, { stop, course, tell }: LiveRun): Promise<void> {
    // A held run waits for the release or for its own abort, so it can still be cancelled while it
    // is held.
    if (run.fault === 'hold-task') await Promise.race([released(), once(stop.signal, 'abort')])
    if (run.fault === 'fail-task') return void tell(FAILED)
    // When the service stops, the loop is left without an end event. The row stays running, and
    // `recover` closes it at the next start.
    for await (const told of course.events()) if (stopped.aborted || tell(told)) return
  }

  function start(run: RunRow, question: TurnQuestion): void {
    const begun = begin(run, question)
    // The run is entered before `drive` is called, because `drive` works synchronously up to its
    // first await and with 'fail-task' writes the end within that call.
    live.set(run.id, begun)
    void drive(run, begun)
      .catch((error: unknown) => {
        console.error(error)
        if (!stopped.aborted) begun.tell(FAILED)
      })
      .finally(() => {
        // The run is taken out before the wake, so that a follower that looks again finds it gone
        // from `live`.
        live.delete(run.id)
        begun.events.wake()
      })
  }

  // The answer comes from the file, so it also holds for runs that have ended or were started
  // before a restart.
  const wasTaken = (runId: string, toolCallId: string): boolean =>
    storedLines(fileOf(runId)).some((line) => {
      const { type, payload } = JSON.parse(line) as Told
      return type === 'tool' && payload.phase === 'result_accepted' && payload.toolCallId === toolCallId
    })

  function endBroken(run: RunRow): void {
    const lines = storedLines(fileOf(run.id))
    const hasEnded = isStreamEnd((JSON.parse(lines.at(-1) ?? '{}') as Partial<Told>).type)
    // With three stored lines, the last of them no end, the failure becomes event 4. A run without
    // any line gets it as event 1.
    const end = hasEnded ? [] : [eventOf(run.id, lines.length + 1, FAILED)]
    replaceFile(fileOf(run.id), [...lines, ...end, ''].join('\n'))
    settle(run, 'error')
  }

  return Object.freeze({
    find: (accountId: string, isMeant: (run: RunRow) => boolean) =>
      rows.rows().find((run) => run.accountId === accountId && isMeant(run)),
    // Only stores the row, and joins a transaction that is already open. Nothing runs until
    // `start`.
    add: (run: RunRow) => rows.put(run.id, run),
    start,
    /** The stream ends once the model has let go. */
    cancel: (runId: string) => live.get(runId)?.stop.abort(CANCELLED),
    /** A result is taken once. Sent again, it changes nothing. */
    takeResult(run: RunRow, toolCallId: string, resultText: string): ResultAnswer {
      const waiting = live.get(run.id)
      const round = waiting?.course.roundOf(toolCallId)
      // Without a live run, without a round for this call or after an abort, the file decides
      // whether this is a repeat or a result nobody asked for.
      if (!waiting || round === undefined || waiting.stop.signal.aborted) {
        return wasTaken(run.id, toolCallId) ? 'taken' : 'unexpected'
      }
      const { course, stop, tell } = waiting
      // The question is counted with the result in it before anything is written, so a result that
      // is too long leaves no trace of acceptance.
      const admission = admissionOf(course.questionWith(toolCallId, resultText), run.terms)
      if (!admission.fits) {
        stop.abort(failure('PROVIDER_STREAM_INPUT_TOKEN_LIMIT_EXCEEDED'))
        return admission
      }
      // The acceptance is written before the course gets the result, so it stands ahead of every
      // event that the model makes from it.
      tell({ type: 'tool', payload: { phase: 'result_accepted', round, toolCallId } })
      course.takeResult(toolCallId, resultText)
      return 'taken'
    },
    follow: (runId: string, after: number) =>
      followLines({ live: () => live.get(runId)?.events, stored: () => storedLines(fileOf(runId)), stopped }, after),
    /** Ends what the last stop of the service broke off, and forgets what is old. */
    recover(): void {
      // `rows()` gives a fresh array, so rows can be removed during the loop. A broken run is
      // ended before its age is looked at, so its charge is settled even when the row is then
      // removed.
      for (const run of rows.rows()) {
        if (run.isRunning) endBroken(run)
        // A row that is exactly 24 hours old is still kept.
        if (run.createdAt + KEPT_MS >= now()) continue
        rows.remove(run.id)
        rmSync(fileOf(run.id), { force: true })
      }
    },
  })
}

export type Runs = ReturnType<typeof createRuns>
