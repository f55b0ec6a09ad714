import type { ModelCodec } from '#shared/assistant/model/codec-types.ts'
import type {
  FundingState,
  Settlement,
  TaskAck,
  TaskLedger,
  TaskStatus,
  TurnAck,
  TurnMediaItem,
  TurnMediaSnapshot,
  TurnStatus,
} from '#shared/assistant/model/wire-records.ts'
import { amountText, type MicroPoints, toMicroPoints } from '../accounts/billing.ts'
import { continuationOf, isRunning, type TaskRow, type TurnRow } from './tasks.ts'

// The rows in the words of each protocol version. What a version does not know is left out.

export const timeText = (time: number): string => new Date(time).toISOString()

export const fundingStateOf = (task: TaskRow, now: number): FundingState => ({
  continuation: continuationOf(task),
  fundingRevision: task.fundingRevision,
  fundingUpdatedAt: timeText(task.fundingUpdatedAt),
  observedAt: timeText(now),
})

export function taskAckOf(task: TaskRow): TaskAck {
  const { protocol, clientTaskId, modelId } = task.create
  return {
    ok: true,
    protocol,
    taskId: task.id,
    clientTaskId,
    modelId,
    state: task.state,
    closeReason: task.closeReason,
    expiresAt: timeText(task.expiresAt),
    ...(protocol === 'model-task-v5' && {
      contextProjection: { policy: 'source-excerpts-v1', fundingRevision: task.fundingRevision },
    }),
  }
}

/** What a task with a ceiling of its own may still spend. */
export function availableOf({ create, spent, reserved, state }: TaskRow): MicroPoints {
  if (!('maxChargePoints' in create.budget) || state === 'closed') return 0
  return toMicroPoints(Number(create.budget.maxChargePoints)) - spent - reserved
}

function ledgerOf(task: TaskRow): TaskLedger {
  const { create, spent, reserved, createdTurns } = task
  const { budget } = create
  const common = {
    currency: 'points',
    spentPoints: amountText(spent),
    reservedPoints: amountText(reserved),
    unresolvedPoints: '0',
    maxTurns: budget.maxTurns,
    createdTurns,
  } as const
  if ('funding' in budget) return { ...common, funding: budget.funding }
  const available = availableOf(task)
  const released = toMicroPoints(Number(budget.maxChargePoints)) - spent - reserved - available
  return {
    ...common,
    authorizedPoints: budget.maxChargePoints,
    availablePoints: amountText(available),
    releasedPoints: amountText(released),
  }
}

export const taskStatusOf = (task: TaskRow, now: number): TaskStatus => ({
  ...taskAckOf(task),
  budget: ledgerOf(task),
  ...(task.create.protocol !== 'model-task-v1' && fundingStateOf(task, now)),
})

export function turnAckOf(turn: TurnRow, { protocol }: Pick<ModelCodec, 'protocol'>): TurnAck {
  const { id: turnId, taskId, clientTurnId, turnIndex, state, contextProjection } = turn
  return {
    ok: true,
    protocol,
    taskId,
    turnId,
    clientTurnId,
    turnIndex,
    state,
    ...(contextProjection && { contextProjection }),
  }
}

export function settlementOf(turn: TurnRow): Settlement {
  if (isRunning(turn)) return { state: 'reserved', chargedPoints: null }
  const { charged = null } = turn
  return charged === null
    ? { state: 'released', chargedPoints: null }
    : { state: 'settled', chargedPoints: amountText(charged) }
}

export function turnStatusOf(turn: TurnRow, task: TaskRow, codec: ModelCodec, now: number): TurnStatus {
  const { terminal, usage, completedAt, state } = turn
  const expiresAt = timeText(task.expiresAt)
  return {
    ...turnAckOf(turn, codec),
    revision: turn.revision,
    phase: isRunning(turn) ? state : 'terminal',
    cancelRequested: turn.cancelRequested,
    terminalSequence: terminal?.sequence ?? null,
    completionDigest: terminal?.payload.completionDigest ?? null,
    code: terminal?.payload.code ?? null,
    completedAt: completedAt === undefined ? null : timeText(completedAt),
    usage: {
      inputTokens: usage?.inputTokens ?? null,
      outputTokens: usage?.outputTokens ?? null,
      authoritative: usage !== undefined,
    },
    settlement: settlementOf(turn),
    resultExpiresAt: state === 'completed' ? expiresAt : null,
    eventsExpiresAt: expiresAt,
    statusExpiresAt: expiresAt,
    ...(codec.isV2 && fundingStateOf(task, now)),
  }
}

export interface MediaPlace {
  readonly source: 'initial' | 'tool'
  readonly toolCallId?: string
  readonly sourceTurnId?: string
}

/** `placeOf` tells where a turn's messages name an asset. */
export function mediaSnapshotOf(
  task: TaskRow,
  turns: readonly TurnRow[],
  { isV2 }: Pick<ModelCodec, 'isV2'>,
  placeOf: (turn: TurnRow, assetId: string) => MediaPlace,
): TurnMediaSnapshot {
  const items = turns.flatMap((turn) =>
    turn.media.map<TurnMediaItem>(({ id, sha256, mode }) => ({
      id,
      sha256,
      mode,
      turnId: turn.id,
      turnIndex: turn.turnIndex,
      ...placeOf(turn, id),
      assetState: 'verified',
      requestState: 'included',
      deliveryState: isRunning(turn) ? 'unknown' : 'explicit_asset_ack',
    })),
  )
  return {
    ok: true,
    protocol: isV2 ? 'model-turn-media-v2' : 'model-turn-media-v1',
    taskId: task.id,
    revision: task.mediaRevision,
    snapshot: true,
    items,
    expiresAt: timeText(task.expiresAt),
  }
}
