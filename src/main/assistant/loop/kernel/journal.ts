/*
 * Guards a raw journal port by replaying a task's events before and after each write. An append
 * proves the event legal in memory, writes it at the loaded version, then loads again and
 * compares. Appends through one journal object run in turn, while a competing writer shows up as a
 * duplicate or a failed read-back, and both throw.
 */
import { frozenJsonClone, sameJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { createQueue } from '#shared/kit/waiting.ts'
import { replayHarnessJournal } from '../../records/journal/replay.ts'
import type {
  HarnessEventPayloads,
  HarnessEventType,
  HarnessJournalEvent,
  HarnessJournalPort,
  HarnessJournalState,
} from '../../records/journal/types.ts'

const failJournal = (reason: string) => codedError(`HARNESS_JOURNAL_${reason}`)

export interface HarnessJournal {
  readonly read: () => Promise<HarnessJournalState>
  /** Writes one event, reads it back and answers what the journal then adds up to. One at a time. */
  readonly append: <Type extends HarnessEventType>(
    type: Type,
    payload: HarnessEventPayloads[Type],
  ) => Promise<HarnessJournalState>
}

/**
 * Freezes a JSON copy, so later changes to the caller's payload cannot alter what is written or
 * compared. The original error is kept as the cause.
 */
function frozenEvent(event: object): HarnessJournalEvent {
  try {
    return frozenJsonClone(event) as HarnessJournalEvent
  } catch (cause) {
    throw Object.assign(failJournal('INVALID'), { cause })
  }
}

/**
 * The queue belongs to this object. Two journals made for the same task do not wait for each
 * other, so writers that should take turns have to share one.
 */
export function createHarnessJournal(port: HarnessJournalPort, taskId: string): HarnessJournal {
  if (typeof port?.load !== 'function' || typeof port.append !== 'function') throw failJournal('PORT')
  const inTurn = createQueue()

  async function append(type: HarnessEventType, payload: object): Promise<HarnessJournalState> {
    const before = await port.load(taskId)
    replayHarnessJournal(before, taskId)
    const event = frozenEvent({ taskId, type, payload })
    const version = before.version + 1
    // The event is tried on a copy first. One that does not fit the history throws here, before
    // anything is stored.
    replayHarnessJournal({ ...before, version, events: [...before.events, event] }, taskId)
    // Another writer may have taken this very step: then it is not ours to act on.
    if ((await port.append(taskId, before.version, event)).duplicate) throw failJournal('ALREADY_RECORDED')
    const after = await port.load(taskId)
    const last = after.events.at(-1)
    // Starting at version 5, the journal must come back at 6 with this event last. A version of 7
    // means that another event followed, so the state is no longer the one this append produced.
    if (after.version !== version || !sameJson(last, event)) throw failJournal('READBACK')
    return replayHarnessJournal(after, taskId)
  }

  return Object.freeze<HarnessJournal>({
    read: async () => replayHarnessJournal(await port.load(taskId), taskId),
    append: (type, payload) => inTurn(() => append(type, payload)),
  })
}
