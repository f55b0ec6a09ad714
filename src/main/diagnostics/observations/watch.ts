/*
 * Turns what the generation paths report into observations and hands them to the store. A bound
 * run reports through the function that bind returns; a delivery reports lifecycle events of its
 * lease, which ofLifecycle translates by the tables; a failed price goes under an id made from its
 * node. The account is the one remembered from bind, or else the one signed in now, and without
 * either nothing is recorded. Recording runs inside safely, so that an error there becomes a noted
 * loss and the caller goes on.
 */
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { isMediaKind } from '#shared/canvas/nodes/node-types.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord, isOneOf, trimmedText, type UnknownRecord, withoutAbsent } from '#shared/kit/values.ts'
import { modelAccountDigest } from '#main/account/cloud/model-http/model-account.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import type { DeliveryDiagnostics, EventLease, LifecycleEvent } from '#main/generation/delivery/diagnostics.ts'
import type { ManualDiagnostics, PriceFailure } from '#main/generation/manual/context.ts'
import { CANCELED, PRICE_FAILURE_CODES } from '#main/generation/manual/feedback.ts'
import { sha256 } from '#primitives'
import type { GenerationObservationBinding, GenerationObservationStore, NewObservation } from './store.ts'

export interface WatchNeeds {
  readonly readSettings: () => Pick<DesktopSettings, 'cloud'>
  readonly store: GenerationObservationStore
}

export type GenerationWatch = ReturnType<typeof createGenerationWatch>

/** What the road of a result tells, in the words of an observation. Stages that add nothing are left out. */
const OF_STAGE: Readonly<Record<string, Pick<NewObservation, 'operation' | 'phase'>>> = {
  submitted: { operation: 'submission', phase: 'dispatched' },
  'task-bound': { operation: 'submission', phase: 'succeeded' },
  materialized: { operation: 'materialized', phase: 'succeeded' },
  sealed: { operation: 'sealed', phase: 'succeeded' },
  'commit-ack': { operation: 'commit', phase: 'started' },
  'durable-committed': { operation: 'saved', phase: 'succeeded' },
  recovered: { operation: 'saved', phase: 'succeeded' },
  released: { operation: 'commit', phase: 'rejected' },
  failed: { operation: 'submission', phase: 'interrupted' },
  rejected: { operation: 'submission', phase: 'rejected' },
}

/**
 * Read for failures only. NONE gives undefined, so a failure with it ends as 'unknown', just like
 * a reason that is not listed.
 */
const CATEGORY_OF_REASON: Readonly<Record<string, NewObservation['category']>> = {
  NONE: undefined,
  RELEASED: 'stopped',
  CLOUD_FAILED: 'unavailable',
  EXECUTION_IDENTITY_MISMATCH: 'conflict',
  TASK_IDENTITY_MISMATCH: 'conflict',
  INPUT_IDENTITY_MISMATCH: 'conflict',
  ORDERED_ASSET_IDENTITY_MISMATCH: 'conflict',
  ASSET_MATERIALIZATION_FAILED: 'integrity',
  ASSET_STAGING_FAILED: 'storage',
  LOCAL_STORAGE_REJECTED: 'storage',
  RECOVERY_REQUIRED: 'missing-evidence',
}

/**
 * A code that is not listed gives no blocker, and the failure is recorded without one.
 */
const BLOCKER_OF_CODE: Readonly<Record<string, NewObservation['blockedBy']>> = {
  MANUAL_GENERATION_RECOVERY_REQUIRED: 'unresolved-original',
  MANUAL_GENERATION_NODE_BUSY: 'active-owner',
}

const MAX_REMEMBERED = 64

/**
 * For example, stage failed with status failed and reason ASSET_STAGING_FAILED becomes a
 * submission that was interrupted, with category storage.
 */
function ofLifecycle({ stage, status, reasonCode, ...facts }: LifecycleEvent): NewObservation | undefined {
  const told = OF_STAGE[stage]
  const { assetCount, byteCount, mimeFamily, casConflict, journalState } = facts
  // Every lease ends released; that says something only of a result that was there.
  if (!told || (stage === 'released' && journalState !== 'released')) return undefined
  // Missing evidence outweighs the tables: a sealed stage whose journal says recovery-required is
  // recorded as pending with missing-evidence, not as succeeded.
  const isUnproven = journalState === 'recovery-required'
  // A release counts as a failure whatever its status, so that the reason RELEASED can give
  // 'stopped'.
  const isFailure = isOneOf(status, ['failed', 'rejected']) || stage === 'released'
  const category = isFailure ? (CATEGORY_OF_REASON[reasonCode] ?? 'unknown') : undefined
  // The pending phase has to come after told, whose phase it replaces.
  return withoutAbsent({
    ...told,
    ...(isUnproven && { phase: 'pending' }),
    category: isUnproven ? 'missing-evidence' : category,
    ...({ assetCount, byteCount, mimeFamily, casConflict } as Partial<NewObservation>),
  })
}

/** How a run of the first path has ended. The second run protocol tells more by itself. */
function outcomeOf({ stage, reasonCode }: LifecycleEvent): Partial<NewObservation> {
  // A materialized result shows that the run succeeded, and only CLOUD_FAILED shows that it
  // failed. Other reasons lie on this side of the run, so they give no outcome.
  if (stage === 'materialized') return { executionOutcome: 'succeeded' }
  const isFailure = reasonCode === 'CLOUD_FAILED'
  return isFailure ? { executionOutcome: 'failed', failureReason: 'FAILURE_REASON_UNAVAILABLE' } : {}
}

/** Every poll has a beginning and a plain success; only what it says of the task is worth keeping. */
const isPollNoise = ({ operation, phase, remoteState }: NewObservation): boolean =>
  operation === 'status' && (phase === 'started' || (phase === 'succeeded' && !remoteState))

/** Feeds the store from the paid paths. Whatever goes wrong here is noted as a loss, and never reaches them. */
export function createGenerationWatch({ readSettings, store }: WatchNeeds) {
  /** Of the runs of this process: a result may arrive after its user has signed out. */
  const accounts = new Map<string, string>()

  // Needs both a token and a user id. Reading the settings may throw, so this is called inside
  // safely or through orNull.
  function account(): string | undefined {
    const { baseUrl, appId, user, accessToken } = readSettings().cloud
    return accessToken && user?.id ? modelAccountDigest({ baseUrl, appId, accountId: user.id }) : undefined
  }

  function safely(observe: () => unknown): void {
    try {
      observe()
    } catch {
      // Noting the loss may fail as well, hence a guard of its own.
      ignoringFailure(store.noteRecordFailure)
    }
  }

  function record(binding: Omit<GenerationObservationBinding, 'accountDigest'>, event: NewObservation): void {
    // The bound account goes first: a result that arrives after somebody else has signed in still
    // belongs to the one who started it. Having no account is not a loss, so nothing is noted.
    const accountDigest = accounts.get(binding.generationAttemptId) ?? account()
    if (accountDigest) store.record({ ...binding, accountDigest }, event)
  }

  const recordOfLease = ({ generationAttemptId, nodeType, taskId }: EventLease, event: NewObservation) =>
    record({ generationAttemptId, mediaKind: nodeType, ...(taskId && { taskId }) }, event)

  function bind(attempt: UnknownRecord) {
    const binding = attempt as unknown as GenerationObservationBinding
    // Done before the run reports anything, so that its lifecycle events and file reads find the
    // same account. Past 64 runs the one bound first is forgotten, and its later events go under
    // whoever is signed in then.
    accounts.set(binding.generationAttemptId, binding.accountDigest)
    const [oldest = ''] = accounts.keys()
    if (accounts.size > MAX_REMEMBERED) accounts.delete(oldest)
    return (event: object, taskId?: string) =>
      safely(() => {
        const observed = event as NewObservation
        // A task given with the event replaces that of the binding for this one record; the
        // binding itself stays as it was.
        if (!isPollNoise(observed)) store.record({ ...binding, ...(taskId && { taskId }) }, observed)
      })
  }

  /** Before a run there is no attempt: a node's failed prices stand together under a name of their own. */
  function localFailure(
    operation: 'price-preview' | 'quote',
    request: UnknownRecord,
    { code, errorCode }: PriceFailure,
  ): void {
    const { id: nodeId, kind } = asRecord(request.node)
    // A canceled preview is not recorded, a canceled quote is.
    const isTypedOn = operation === 'price-preview' && errorCode === CANCELED.errorCode
    if (isTypedOn || !isMediaKind(kind)) return
    // An errorCode that is not in PRICE_FAILURE_CODES is left out, and the failure is recorded
    // without it.
    const event = withoutAbsent<NewObservation>({
      operation,
      phase: 'interrupted',
      category: 'preview',
      blockedBy: BLOCKER_OF_CODE[code],
      priceFailureCode: PRICE_FAILURE_CODES.find((known) => known === errorCode),
    })
    // Made from the node alone, so that repeated failures of one node reach the same attempt,
    // where the store can fold them into one event with a count.
    const generationAttemptId = `price-${sha256(trimmedText(nodeId))}`
    safely(() => record({ generationAttemptId, mediaKind: kind }, event))
  }

  function lifecycle(lease: EventLease, event: LifecycleEvent): void {
    const observed = ofLifecycle(event)
    if (!observed) return
    // A bound run tells its outcome through the function from bind, and one added here would tell
    // it a second time. For a run that is not remembered, the stage is all there is to go by.
    recordOfLease(lease, { ...observed, ...(!accounts.has(lease.generationAttemptId) && outcomeOf(event)) })
  }

  return Object.freeze({
    /** Nobody, when no one is signed in or the settings cannot be read. */
    account: () => orNull(account) ?? undefined,
    bind,
    localFailure,
    lifecycle: (lease, event) => safely(() => lifecycle(lease, event)),
    // The phase interrupted makes the store write this at once instead of waiting for its timer.
    targetChange: (lease, ownerChange) =>
      safely(() => recordOfLease(lease, { operation: 'owner', phase: 'interrupted', ownerChange })),
    // A lease without a kind is taken for an image. The store answers false when the attempt is
    // not sealed or its task differs; that is not an error, so no loss is noted.
    resourceRead: ({ generationAttemptId, taskId, nodeType }, facts) =>
      safely(() => {
        const accountDigest = accounts.get(generationAttemptId) ?? account()
        if (accountDigest)
          store.recordResourceRead(accountDigest, generationAttemptId, taskId, nodeType ?? 'image', facts)
      }),
    // The store counts this gap as a loss by itself. With safely around it, a failure here would
    // try to note another.
    resourceReadGap: (reason) => ignoringFailure(() => store.noteResourceReadFailure(reason)),
  } satisfies Partial<DeliveryDiagnostics> & ManualDiagnostics & { account: () => string | undefined })
}
