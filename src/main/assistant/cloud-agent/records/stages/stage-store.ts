/*
 * Keeps how far the paid generation of one tool call has come, as stage records appended to the
 * run, and answers views of it. Each operation reads the bound owner inside a turn on the current
 * run. Recording then leaves the turn to ask for a candidate, enters a new one, checks that
 * nothing moved meanwhile, appends, and reads its own record back. Active stages need an execution
 * lease and a running run as well; the others are written without either, so that a stop does not
 * keep them out.
 */
import { exact, fail, safeTime, sameCanonical } from '../../schema/fields.ts'
import type {
  ProcessStoreOperation,
  ProcessStorePorts,
  RecordFamily,
  RoutedRun,
  ToolOwnerIdentity,
} from '../../types.ts'
import { createOwnerReader } from '../owners/bound-owner.ts'
import { createAssistantProviderProcessToolV2Schema, type OwnerSchema } from '../owners/owner-schema.ts'
import { executionOf } from '../owners/owner-types.ts'
import { portsOf, type ReadRuntimeStore, refuseStep } from '../queries/read-turns.ts'
import { cleanStageCandidate, generationActionOf, type GenerationStageName, isStageName } from './stage-candidate.ts'
import {
  assertTransition,
  createStageFold,
  type FoldedStage,
  isActiveStage,
  makeStageRecord,
  STAGE_KIND,
  type StageRecord,
  type StageView,
  viewOf,
} from './stage-chain.ts'

/**
 * Handed over with a recording, not with the ports. A replay is answered before they are looked
 * at, so a caller who merely repeats a stage may leave them out.
 */
export interface StageHooks {
  /** Answers the candidate for exactly this identity and stage. */
  readonly generationOwner: {
    readonly readStageCandidate: (identity: ToolOwnerIdentity, stage: GenerationStageName) => unknown
  }
  readonly runtimeStore: ReadRuntimeStore
}

/** The paid request may leave only when "submitted" was written by its own call: everybody else is told "replay". */
export function createAssistantProviderProcessGenerationStageStoreV2(ports: ProcessStorePorts, schema: OwnerSchema) {
  const { appendCurrent, appendGuardedCurrent, clock = Date.now, withCurrent } = ports
  const { readBoundOwner } = createOwnerReader(ports, schema)

  // Needs a routed run, so it belongs inside a turn. `previous` is undefined before the first
  // stage, and `claim` may be missing, which is why the writer tests both.
  async function inspect(routed: RoutedRun, identity: ToolOwnerIdentity) {
    const { current, preparation, tool } = await readBoundOwner(routed, identity)
    // The answer is dropped: a preparation that this call throws on ends a read or a recording
    // before any stage is looked at.
    generationActionOf(preparation)
    const { claim, generationStage } = executionOf(tool)!
    const previous = generationStage as FoldedStage | undefined
    return { current, preparation, claim, previous, isClaimed: tool.owner.state === 'claimed' }
  }

  const inTurn = <Result>(
    identity: ToolOwnerIdentity,
    work: (owner: Awaited<ReturnType<typeof inspect>>, routed: RoutedRun) => Result | Promise<Result>,
  ): Promise<Result> =>
    withCurrent(identity.scope, identity.requestId, async (routed) => work(await inspect(routed, identity), routed))

  // A missing run, an ended or stopped one, another kind and another scope are all refused in the
  // same way.
  async function assertRunning({ runStore }: ReadRuntimeStore, { scope }: ToolOwnerIdentity): Promise<void> {
    const run = await runStore.getRun({ scope })
    const isRunning = run?.kind === 'model-task' && !run.terminal && !run.stopIntent && sameCanonical(run.scope, scope)
    if (!isRunning) refuseStep('the run begins nothing new')
  }

  return Object.freeze({
    async readGenerationStageV2(input: unknown): Promise<StageView> {
      const identity = schema.cleanIdentity(exact(input, ['identity'], [], 'read generation stage').identity)
      return inTurn(identity, ({ previous }) => viewOf(previous))
    },

    async recordGenerationStageV2(input: unknown, hooks?: object): Promise<StageView> {
      const given = exact(input, ['identity', 'stage', 'now'], [], 'record generation stage')
      const identity = schema.cleanIdentity(given.identity)
      const now = safeTime(given.now)
      const { stage } = given
      // Searches the whole history, not just the last stage: with "verified" reached, a repeated
      // "submitted" is answered with the view of "verified", marked as a replay.
      const replayOf = (previous: FoldedStage | undefined) =>
        previous?.history.includes(stage as GenerationStageName) ? viewOf(previous, 'replay') : null

      // The stage name is judged after the owner was read, so a wrong identity is reported ahead
      // of an unknown stage.
      const known = await inTurn(identity, ({ previous }) =>
        isStageName(stage) ? replayOf(previous) : fail('INVALID', 'generation stage is unknown'),
      )
      if (known || !isStageName(stage)) return known!
      const { generationOwner, runtimeStore } = portsOf<StageHooks>(hooks, { generationOwner: ['readStageCandidate'] })
      const isActive = isActiveStage(stage)

      async function record(): Promise<StageView> {
        // Time may have passed while waiting for the lease, so a replay is looked for again before
        // the owner is asked for a candidate.
        const before = await inTurn(identity, (owner) => owner)
        const replay = replayOf(before.previous)
        if (replay) return replay
        // Whoever gives the candidate may read the run in turns of its own.
        const value = await generationOwner.readStageCandidate(identity, stage as GenerationStageName)
        const candidate = cleanStageCandidate(value, before.preparation, schema)
        if (candidate.stage !== stage) fail('IDENTITY_CONFLICT', 'generation owner has answered another stage')

        // The candidate was fetched between turns, so another call may have written. If it wrote
        // this very stage, that is a replay; if the last digest differs or the owner is no longer
        // claimed, the candidate rests on an old state and is refused.
        return inTurn(identity, async ({ claim, current, isClaimed, preparation, previous }, routed) => {
          const meanwhile = replayOf(previous)
          if (meanwhile) return meanwhile
          if (previous?.stageDigest !== before.previous?.stageDigest || !isClaimed || !claim) {
            return refuseStep('generation has moved on meanwhile')
          }
          if (isActive) await assertRunning(runtimeStore, identity)
          const context = { previous, preparation, claimedAt: claim.claimedAt, current }
          // Handed to the append while still empty in the active case; `guard` fills it in, so the
          // same object must be used in both places.
          const payload: { stage?: StageRecord } = {}
          // The latest time wins: with `now` 1000, a clock at 5000 and a previous stage at 7000,
          // the record is dated 7000 and never precedes the one it follows. Before the first
          // stage, the time of the claim is the lower bound.
          function guard(): number {
            // A clock that was set back must not lose what was paid for.
            const time = Math.max(now, safeTime(clock()), previous?.recordedAt ?? claim!.claimedAt)
            assertTransition(context, candidate, time)
            payload.stage = makeStageRecord(candidate, previous, time)
            return time
          }
          if (isActive) await appendGuardedCurrent(routed, STAGE_KIND, payload, guard)
          else {
            const time = guard()
            await appendCurrent(routed, STAGE_KIND, payload, time)
          }
          // Read again within the same turn: "transitioned" is answered only if the last stage
          // carries the digest that was just made.
          const written = (await inspect(routed, identity)).previous
          return written?.stageDigest === payload.stage?.stageDigest
            ? viewOf(written, 'transitioned')
            : fail('TAIL_INVALID', 'generation stage failed readback')
        })
      }

      if (!isActive) return record()
      // An answer without `stage` did not come from `record`, so nothing may be reported as
      // written.
      const answer = await runtimeStore.withProviderLocalToolExecutionLease({ scope: identity.scope }, record)
      return 'stage' in answer ? answer : refuseStep('the run begins nothing new')
    },
  })
}

export type GenerationStageStore = ReturnType<typeof createAssistantProviderProcessGenerationStageStoreV2>

/** How far the paid generations of a run have come. */
export function createStageFamily(schema: OwnerSchema = createAssistantProviderProcessToolV2Schema({})): RecordFamily {
  // One schema serves the fold and the operations, so both judge identities by the same rules.
  return Object.freeze<RecordFamily>({
    foldRecord: createStageFold(schema),
    operations: (ports) =>
      createAssistantProviderProcessGenerationStageStoreV2(ports, schema) as Readonly<
        Record<string, ProcessStoreOperation>
      >,
  })
}

export const stageFamily = createStageFamily()
