/*
 * Follows a started model turn until its response can be handed back. A pass listens to the turn's
 * event stream first and then looks at the turn's status; a terminal status is turned into the
 * response by the readback. Passes are bounded both by a count and by a deadline, with growing
 * pauses in between, and running out of either ends in RESULT_PENDING. The registry revision
 * decides whether a broken stream is tolerated here or passed to the caller.
 */
import type { ModelCodec } from '#shared/assistant/model/codec-types.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { clamp, isOneOf } from '#shared/kit/values.ts'
import { pause } from '#shared/kit/waiting.ts'
import type { HarnessModelResponse } from '../../records/model/port.ts'
import { isTerminalSnapshot } from '../../records/model/terminal-evidence.ts'
import type { TerminalEvidence } from '../../records/model/types.ts'
import { harnessUsesModelWaitRecovery } from '../../records/registry/revisions.ts'
import type { ModelService } from './model-service.ts'
import { failPort, type ModelPortState } from './port-state.ts'
import type { ModelPortReadback } from './readback.ts'
import { streamTurn, type TurnEventNotice } from './turn-stream.ts'

const MAX_WAIT_MS = 360_000
const MAX_PASSES = 6
const FIRST_PAUSE_MS = 100
const MAX_PAUSE_MS = 1_000

/** Only the stream is lost; the turn may well go on. */
const LOST_STREAM = ['MODEL_TURN_HTTP_UNCONFIRMED', 'MODEL_TURN_HTTP_ABORTED', 'MODEL_TURN_HTTP_TRUNCATED'] as const

export interface FollowNeeds {
  readonly state: ModelPortState
  readonly service: Pick<ModelService, 'events'>
  readonly codec: ModelCodec
  readonly readback: ModelPortReadback
  readonly registryRevision: string
  readonly notify: (notice: TurnEventNotice) => void
}

export interface FollowMode {
  /** One look: no stream, no waiting. */
  readonly isReadOnly?: boolean
  /** The turn was started earlier, perhaps by another port. */
  readonly isRecovery?: boolean
}

export type FollowTurn = (localTurnId: string, signal: AbortSignal, mode?: FollowMode) => Promise<HarnessModelResponse>

/** Waits for a started turn to end: by its event stream, and by reading it back where that breaks. */
export function createFollowTurn(needs: FollowNeeds): FollowTurn {
  const { state, service, codec, readback, notify } = needs
  const recoversWaits = harnessUsesModelWaitRecovery(needs.registryRevision)

  // Reads what the session holds already, without asking the readback.
  const heldStatus = async (localTurnId: string): Promise<TerminalEvidence | undefined> =>
    (await state.session()).turns[localTurnId]?.status

  const responseTo = async (localTurnId: string, status: TerminalEvidence | undefined, signal: AbortSignal) =>
    status?.phase === 'terminal' ? readback.result(localTurnId, status, signal) : null

  // Returns at once for a turn whose bound record is terminal, so the caller goes straight on to
  // the status.
  async function stream(localTurnId: string, signal: AbortSignal, timeoutMs: number): Promise<void> {
    const { record, turn } = await readback.bindOriginal(localTurnId, signal)
    if (turn.terminal) return
    const needs = { state, service, notify, readStatus: readback.status }
    await streamTurn(needs, { request: record.request, turn }, signal, timeoutMs)
  }

  // With wait recovery on, no stream failure is swallowed: it leaves follow as a rejection. An
  // aborted signal also rules out a further pass.
  const isLostStream = (failure: unknown, signal: AbortSignal): boolean =>
    !recoversWaits && !signal.aborted && isOneOf(errorCode(failure), LOST_STREAM)

  return async function follow(localTurnId, signal, { isReadOnly = false, isRecovery = false } = {}) {
    if (!(await state.turn(localTurnId))) failPort('REQUEST_MISSING')
    // The record is fetched again below, so a change made during this read still counts in the
    // check for completion.
    if (isRecovery && codec.isV2) await readback.status(localTurnId, signal)
    const record = (await state.turn(localTurnId))!
    if (record.completed) return readback.accepted(record)
    if (recoversWaits) {
      // A terminal status already held answers without opening a stream. A read-only look goes no
      // further than this under wait recovery.
      const response = await responseTo(localTurnId, await heldStatus(localTurnId), signal)
      if (response) return response
      if (isReadOnly) return failPort('RESULT_PENDING')
    }

    // A held terminal snapshot spares the readback, but a recovery asks anew in each pass.
    async function currentStatus(): Promise<TerminalEvidence> {
      const held = await heldStatus(localTurnId)
      const standsForStatus = codec.isV2 && !isRecovery && held && isTerminalSnapshot(held)
      return standsForStatus ? held : readback.status(localTurnId, signal)
    }

    const lifetimeMs = 1_000 * codec.capability.retention.turnLifetimeSeconds
    // The shorter span wins: a lifetime of 60 seconds gives 60_000 ms, well below the cap of
    // 360_000.
    const deadline = state.clock() + Math.min(MAX_WAIT_MS, lifetimeMs)
    for (let pass = 0; pass < MAX_PASSES; pass += 1) {
      if (signal.aborted) failPort('INACTIVE')
      if (!isReadOnly) {
        // Rounded up and kept at 1 or more, so a deadline passed by 5 ms still yields a timeout of
        // 1.
        const remainingMs = clamp(Math.ceil(deadline - state.clock()), 1, MAX_WAIT_MS)
        await stream(localTurnId, signal, remainingMs).catch((failure: unknown) => {
          if (!isLostStream(failure, signal)) throw failure
        })
      }
      const response = await responseTo(localTurnId, await currentStatus(), signal)
      if (response) return response
      if (isReadOnly || state.clock() >= deadline) break
      // Pauses run 100, 200, 400, 800 and then 1_000 ms. A pause that rejects is reported as
      // INACTIVE, as an abort at the top of a pass is.
      await pause(Math.min(MAX_PAUSE_MS, FIRST_PAUSE_MS * 2 ** pass), signal).catch(() => failPort('INACTIVE'))
    }
    return failPort('RESULT_PENDING')
  }
}
