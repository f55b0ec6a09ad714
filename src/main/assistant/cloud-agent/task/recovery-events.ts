/*
 * Appends the model call events of a recovery so that repeating the recovery does not repeat them.
 * Each append reads the whole event history and the run, looks for an earlier copy, and writes
 * against the cursor of the run it has just read. Contradictions in the stored history are raised
 * as READBACK_INVALID faults.
 */
import { canonicalJson, deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { AssistantRun, CallerEventKind, RuntimeEvent } from '../../records/runs/types.ts'
import { atCurrentCursor } from '../../store/current-cursor.ts'
import { type PageFault, readAllPages } from '../../store/page-cursors.ts'
import { type CoordinatorPorts, failCoordinator } from './coordinator-ports.ts'

const ATTEMPTS = 3
const PAGE_FAULTS: Readonly<Record<PageFault, string>> = {
  items: 'coordinator page is invalid',
  cursor: 'coordinator page cursor repeated',
  limit: 'coordinator page limit exceeded',
}

export const refusePage = (fault: PageFault): never => failCoordinator('READBACK_INVALID', PAGE_FAULTS[fault])

export type EventExtras = Partial<Omit<RuntimeEvent, 'eventId' | 'scope' | 'goalRevision' | 'kind' | 'at'>>

export type AppendRecoveryEvent = (
  scope: RunScope,
  kind: CallerEventKind,
  modelCallRef: string,
  extras?: EventExtras,
) => Promise<AssistantRun | null>

/** Each kind once for a model call, whoever wrote it: the task while the run was live, or a recovery. */
export function createRecoveryEvents({ now, runtimeStore }: CoordinatorPorts): AppendRecoveryEvent {
  const { runStore } = runtimeStore

  /** The usage of a call is one fact: a second opinion is a fault. */
  function isWritten(events: readonly RuntimeEvent[], kind: CallerEventKind, call: string, usage: unknown): boolean {
    // Events of the same call with another purpose are left out and do not count as duplicates.
    const ofCall = events.filter(
      (event) => event.kind === kind && event.modelCallRef === call && event.modelPurpose === 'task',
    )
    const [written, ...others] = ofCall
    if (others.length > 0) failCoordinator('READBACK_INVALID', `provider recovery has duplicate ${kind} events`)
    // Usage is compared for completed events alone. Absent usage becomes null on both sides, so
    // two events without usage agree.
    const isOther =
      written && kind === 'model-request-completed' && canonicalJson(written.usage ?? null) !== canonicalJson(usage)
    if (isOther) failCoordinator('READBACK_INVALID', 'provider recovery model usage conflicts')
    return written !== undefined
  }

  return (scope, kind, modelCallRef, extras = {}) =>
    atCurrentCursor(ATTEMPTS, async () => {
      // The id follows from scope, kind and call, so a second recovery arrives at the same id and
      // finds its own earlier event. The time is left out, as it would make each id new.
      const hash = digest('assistant-provider-recovery-event-v1', { scope, kind, modelCallRef })
      const eventId = `${kind}-${hash.slice(0, 24)}`
      const events = await readAllPages((place) => runStore.readEvents({ scope, ...place }), refusePage)
      const run = await runStore.getRun({ scope })
      // These two kinds are looked up by kind and call, which also finds events stored under
      // another id. Other kinds are recognised by the derived id.
      const isUnique = isOneOf(kind, ['model-request-accepted', 'model-request-completed'])
      if (isUnique && isWritten(events, kind, modelCallRef, extras.usage ?? null)) return run
      const same = events.find((event) => event.eventId === eventId)
      if (same && (same.kind !== kind || same.modelCallRef !== modelCallRef)) {
        failCoordinator('READBACK_INVALID', 'provider recovery event identity conflicts')
      }
      // Nothing is added to a missing or ended run; the caller gets the run as it was read, or
      // null.
      if (same || !run || run.terminal) return run
      const event = { eventId, scope, goalRevision: run.goal.revision, kind, at: now(), modelCallRef } as const
      // The extras are spread last, so a modelPurpose or modelCallRef among them would replace the
      // value set here.
      return runStore.appendEvent({
        expected: run.cursor,
        event: deepFreeze({ ...event, modelPurpose: 'task', ...extras }),
      })
    })
}
