/*
 * Lets the outcome of an unclaimed call be written while the run's local tool execution lease is
 * held, after the facts behind it have been read again there. Inside the lease the order is fixed:
 * an outcome recorded meanwhile, the run itself, the accepted source, the user's refusal if the
 * evidence names one, and last the caller's action. A step that fails throws before the action is
 * reached, so a stale claim writes nothing. The refusal is proved from the run's event history,
 * gathered page by page up to a bound.
 */
import { isOneOf } from '#shared/kit/values.ts'
import type { RuntimeEvent } from '../../../records/runs/types.ts'
import { type PageFault, readPages } from '../../../store/page-cursors.ts'
import type { CoreRunStore, RunLease } from '../../../store/types.ts'
import { getAssistantToolCapabilityV2 } from '../../catalogue/catalogues.ts'
import { CATALOG_V2 } from '../../schema/catalog-binding.ts'
import { fail, type RunStoreFault, sameCanonical } from '../../schema/fields.ts'
import { type AcceptedSourceStore, createAssistantProviderAcceptedSourceReaderV2 } from '../accepted-source.ts'
import { assertOperations, dataPort } from '../plain-ports.ts'
import type { DurableRejection, PreclaimEvidence } from './evidence.ts'

/**
 * The total is tested after a page has been added, so a history of 20,000 events passes and one of
 * 20,001 is refused.
 */
const MAX_EVENTS = 20_000
const REQUIRED = 'confirmation-required'
const REJECTED = 'confirmation-rejected'
/**
 * Puts the prefix before the kind: 'confirmation-rejected' becomes
 * 'provider-canvas-v2-confirmation-rejected', and the event has to carry exactly that as its
 * reason code.
 */
const reasonOf = (kind: string) => `provider-canvas-v2-${kind}`

export interface PreclaimRuntimeStore extends AcceptedSourceStore {
  readonly runStore: Pick<CoreRunStore, 'getRun' | 'readEvents'>
  readonly withProviderLocalToolExecutionLease: RunLease
}

const conflict = (reason: string): never => fail('IDENTITY_CONFLICT', reason)

const PAGE_FAULTS: Readonly<Record<PageFault, readonly [RunStoreFault, string]>> = {
  items: ['INVALID', 'confirmation event page is invalid'],
  cursor: ['TAIL_INVALID', 'confirmation cursor repeated'],
  limit: ['INVALID', 'confirmation event history exceeds bound'],
}
const refusePages = (fault: PageFault): never => fail(...PAGE_FAULTS[fault])

async function readEvents({ runStore }: PreclaimRuntimeStore, scope: PreclaimEvidence['identity']['scope']) {
  const events: RuntimeEvent[] = []
  for await (const page of readPages((place) => runStore.readEvents({ scope, ...place }), refusePages)) {
    events.push(...page)
    if (events.length > MAX_EVENTS) refusePages('limit')
  }
  return events
}

/** The run asked the user about exactly this action, and the user refused it in time and for the goal of now. */
function assertRejected(
  events: readonly RuntimeEvent[],
  { decisionEventId, reference, requiredEventId }: DurableRejection,
  goalRevision: number,
): void {
  // The whole history is filtered instead of stopping at the first hit, so a repeated event id
  // gives a count of two and the proof fails.
  const asked = events.filter(({ eventId }) => eventId === requiredEventId)
  // Approvals are gathered along with rejections. If one summary digest was both approved and
  // rejected, two decisions are found and the refusal does not count.
  const decided = events.filter(
    ({ evidenceDigest, kind }) =>
      isOneOf(kind, ['confirmation-approved', REJECTED]) && evidenceDigest === reference.summaryDigest,
  )
  const [required] = asked
  const [decision] = decided
  // Place in the history is checked as well as time, because times may be equal: a request and a
  // decision both at 100 pass if the decision stands later in the list. The end is exclusive, so
  // with expiresAt 200 a decision at 199 counts and one at 200 does not.
  const isProven =
    required !== undefined &&
    decision !== undefined &&
    asked.length === 1 &&
    decided.length === 1 &&
    required.kind === REQUIRED &&
    sameCanonical(required.actionIntent ?? null, reference) &&
    required.evidenceDigest === reference.summaryDigest &&
    required.reasonCode === reasonOf(REQUIRED) &&
    decision.eventId === decisionEventId &&
    decision.kind === REJECTED &&
    decision.reasonCode === reasonOf(REJECTED) &&
    [decision.goalRevision, required.goalRevision, reference.goalRevision].every((each) => each === goalRevision) &&
    events.indexOf(decision) > events.indexOf(required) &&
    reference.createdAt <= required.at &&
    required.at <= decision.at &&
    decision.at < reference.expiresAt
  if (!isProven) conflict('preclaim lacks original Main user rejection')
}

export interface PreclaimGuard<Result> {
  readonly runtimeStore: unknown
  readonly evidence: PreclaimEvidence
  /** An outcome that was recorded meanwhile. */
  readonly readReplay: () => Promise<Result | null>
  readonly action: () => Promise<Result>
}

function cleanRuntimeStore(value: unknown): PreclaimRuntimeStore {
  const store = dataPort(value, 'runtime store')
  const missing = 'formal preclaim Runtime ports missing'
  assertOperations(store, ['withProviderLocalToolExecutionLease'], 'runtime store', missing)
  assertOperations(dataPort(store.runStore, 'run store'), ['getRun', 'readEvents'], 'run store', missing)
  return store as unknown as PreclaimRuntimeStore
}

/** Records a refusal or wrong arguments while no stop can come between, after all of it was read again. */
export async function withMutationPreclaimGuardV2<Result extends { readonly status: string }>({
  action,
  evidence,
  readReplay,
  runtimeStore: given,
}: PreclaimGuard<Result>): Promise<Result> {
  const store = cleanRuntimeStore(given)
  const { acceptedSource, confirmation, identity, readyEventDigest, readySequence, requestSequence, toolName } =
    evidence
  const { scope } = identity
  const { providerEvents, providerProcessRuns, runStore } = store
  const source = createAssistantProviderAcceptedSourceReaderV2({
    runtimeStore: { providerEvents, providerProcessRuns, runStore },
    expected: { toolName, permission: getAssistantToolCapabilityV2(toolName)!.permission, catalogVersion: CATALOG_V2 },
  })
  const answer = await store.withProviderLocalToolExecutionLease({ scope }, async () => {
    // Has to come before the check of the run. A call whose outcome was recorded meanwhile then
    // still gets its answer, even if the run has stopped since.
    const replay = await readReplay()
    if (replay) return replay
    const run = await runStore.getRun({ scope })
    // A stop intent is enough to refuse, though the run has not reached its end yet.
    const isActive = run?.kind === 'model-task' && !run.terminal && !run.stopIntent && sameCanonical(run.scope, scope)
    if (!isActive) fail('TRANSITION_INVALID', 'mutation preclaim run stopped')
    const accepted = await source.read(identity)
    const { previousDigest, readyEvent } = accepted
    // Evidence without an accepted source is compared as null and so cannot match what was read.
    const isSame =
      accepted.readySequence === readySequence &&
      accepted.requestSequence === requestSequence &&
      accepted.readyEventDigest === readyEventDigest &&
      sameCanonical(acceptedSource ?? null, { readyEvent, previousDigest })
    if (!isSame) conflict('Main preclaim source changed')
    if (confirmation) assertRejected(await readEvents(store, scope), confirmation, run!.goal.revision)
    // Still under the lease, and with no other await between the last check and this call.
    return action()
  })
  // A blocked lease says so in a status that no outcome has.
  return answer.status === 'blocked' ? fail('TRANSITION_INVALID', 'mutation preclaim follows stop') : (answer as Result)
}
