/*
 * Turns a provider's token count for one model call into a single run event and appends it under
 * the run's cursor. A commit cleans its input once, then reads the run and its events, finds the
 * matching context assembly, and builds the event that should exist. If the call already has such
 * an event, the two are compared and nothing is written; otherwise the new one is appended. A
 * cursor conflict repeats everything from reading the run onwards, within the limit of attempts.
 */
import { canonicalJson, deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { trimmedText } from '#shared/kit/values.ts'
import { createCloudInputTokenBudgetDigest } from '#shared/models/cloud/assistant-context.ts'
import {
  ADMISSION_SCHEMA,
  cleanAssistantInputAdmissionSnapshotV1,
  ESTIMATE_SCHEMA,
  type InputAdmission,
  projectAssistantContextUsageV2,
} from '../../records/runs/context-usage.ts'
import type { RuntimeEvent } from '../../records/runs/types.ts'
import { atCurrentCursor } from '../../store/current-cursor.ts'
import { type PageFault, readAllPages } from '../../store/page-cursors.ts'
import type { CoreRunStore } from '../../store/types.ts'
import type { InputAdmissionSnapshot } from '../schema/identity.ts'

// What the service has counted for a request is written into the run, beside the estimate that was made here.

const ATTEMPTS = 2
/**
 * The type asks for a text for every PageFault, so a new kind of fault does not compile until it
 * has one here.
 */
const PAGE_FAULTS: Readonly<Record<PageFault, string>> = {
  items: 'run event page is invalid',
  cursor: 'run event page cursor repeated',
  limit: 'run event page limit exceeded',
}

type Fault = 'INVALID' | 'RUN_MISSING' | 'READBACK_INVALID' | 'ASSEMBLY_INVALID' | 'IDENTITY_CONFLICT' | 'TERMINAL'
type AdmissionEvent = RuntimeEvent<'input-admission-checked'>

/**
 * Returns never, so a call can stand after ?? or || where a value is expected.
 */
function fail(fault: Fault, text: string): never {
  throw codedError(`ASSISTANT_PROVIDER_INPUT_ADMISSION_EVENT_${fault}`, text)
}

export interface AdmissionCommit {
  readonly scope: RunScope
  readonly modelCallRef: string
  readonly modelId: string
  readonly contextCheckpointId?: string
  readonly snapshot: InputAdmissionSnapshot
}

export type CommittedAdmission =
  | { readonly status: 'not-applicable' }
  | { readonly status: 'recorded' | 'already-recorded'; readonly event: AdmissionEvent }

/**
 * The incoming schema is taken out because the rest is spread last: left in, it would overwrite
 * ADMISSION_SCHEMA.
 */
function cleanAdmission({ schema: _schema, ...snapshot }: InputAdmissionSnapshot, modelId: string): InputAdmission {
  const { contextTokens, inputTokenBudget } = snapshot
  const budgetDigest = createCloudInputTokenBudgetDigest(modelId, contextTokens, inputTokenBudget) ?? ''
  return cleanAssistantInputAdmissionSnapshotV1({ schema: ADMISSION_SCHEMA, modelId, budgetDigest, ...snapshot })
}

/** The one context that was put together for this model call. */
function assemblyOf(ofCall: readonly RuntimeEvent[], modelId: string, checkpointId: string) {
  // Two assemblies are refused just like none, since nothing here could tell which of them the
  // count belongs to.
  const [assembly, ...others] = ofCall.filter(({ kind }) => kind === 'context-assembly-finalized')
  if (!assembly || others.length > 0) {
    return fail('ASSEMBLY_INVALID', 'input admission requires one matching context assembly event')
  }
  const { contextCheckpointId, contextUsage } = assembly
  // A commit that names no checkpoint is matched by model alone and takes over the checkpoint id
  // of the assembly. The assembly itself must have one in either case.
  const isOfRequest =
    contextUsage?.schema === ESTIMATE_SCHEMA &&
    contextUsage.modelId === modelId &&
    contextCheckpointId &&
    (checkpointId === '' || checkpointId === contextCheckpointId)
  return isOfRequest
    ? { contextCheckpointId, categories: contextUsage.categories }
    : fail('ASSEMBLY_INVALID', 'context assembly does not match the provider request')
}

export function createAssistantProviderProcessInputAdmissionEventV1({
  runtimeStore,
}: {
  readonly runtimeStore: { readonly runStore: Pick<CoreRunStore, 'appendEvent' | 'getRun' | 'readEvents'> }
}) {
  const runStore = runtimeStore?.runStore
  // The functions are only inspected here. Later calls go through runStore, so they keep it as
  // their receiver.
  const operations = [runStore?.appendEvent, runStore?.getRun, runStore?.readEvents]
  if (!operations.every((operation) => typeof operation === 'function')) {
    fail('INVALID', 'runtime run store ports are incomplete')
  }

  return Object.freeze({
    /** One event for each request of a model call, however often it is committed. */
    async commit(input: AdmissionCommit): Promise<CommittedAdmission> {
      const scope = runScope(input.scope)
      const modelCallRef = trimmedText(input.modelCallRef)
      // Without a model call there is nothing to attach the count to, so this ends before the
      // model id and snapshot are checked or the store is read.
      if (modelCallRef === '') return Object.freeze({ status: 'not-applicable' })
      const modelId = trimmedText(input.modelId) || fail('INVALID', 'model id is unavailable')
      const inputAdmission = cleanAdmission(input.snapshot, modelId)
      // The event takes its time from the check itself, not from a clock. A repeated commit
      // therefore builds an identical event, which the comparison below depends on.
      const { checkedAt: at, requestDigest } = inputAdmission

      return atCurrentCursor(ATTEMPTS, async () => {
        // The run is read before its events. If something is appended in between, run.cursor is
        // already out of date and the append is refused, so no decision rests on an incomplete
        // list.
        const run = (await runStore.getRun({ scope })) ?? fail('RUN_MISSING', 'formal run is unavailable')
        const refusePage = (fault: PageFault) => fail('READBACK_INVALID', PAGE_FAULTS[fault])
        const events = await readAllPages((place) => runStore.readEvents({ scope, ...place }), refusePage)
        const goalRevision = run.goal.revision
        // Events of an earlier goal revision or of another purpose do not count, even if they
        // carry the same model call reference.
        const ofCall = events.filter(
          (event) =>
            event.goalRevision === goalRevision && event.modelCallRef === modelCallRef && event.modelPurpose === 'task',
        )
        const { categories, contextCheckpointId } = assemblyOf(ofCall, modelId, trimmedText(input.contextCheckpointId))
        // The counts are left out of the name: the same request with 2,002 instead of 2,001 tokens
        // gets the same event id and shows up as a conflict, not as a second event.
        const named = { scope, goalRevision, modelCallRef, requestDigest }
        const nameDigest = digest('assistant-provider-input-admission-event-v1', named)
        const event = deepFreeze<AdmissionEvent>({
          eventId: `input-admission-checked-${nameDigest.slice(0, 40)}`,
          scope,
          goalRevision,
          kind: 'input-admission-checked',
          at,
          contextCheckpointId,
          modelCallRef,
          modelPurpose: 'task',
          contextUsage: projectAssistantContextUsageV2(inputAdmission, categories),
          inputAdmission,
          evidenceDigest: requestDigest,
        })
        // The search goes by kind, not by event id, so a stored event of this call has to match in
        // full. Another request digest conflicts just as another count does.
        const [known, ...others] = ofCall.filter(({ kind }) => kind === 'input-admission-checked')
        if (known) {
          const isSame = others.length === 0 && canonicalJson(known) === canonicalJson(event)
          if (!isSame) fail('IDENTITY_CONFLICT', 'input admission event identity conflicts')
          return Object.freeze({ status: 'already-recorded', event: known as AdmissionEvent })
        }
        // This comes after the search for a stored event, so a repeat still succeeds on a run that
        // has ended; only a new write is refused.
        if (run.terminal) fail('TERMINAL', 'terminal run is missing its input admission event')
        await runStore.appendEvent({ expected: run.cursor, event })
        return Object.freeze({ status: 'recorded', event })
      })
    },
  })
}
