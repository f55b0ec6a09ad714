/*
 * Reads and appends the generation events of a run, with answers always passed through the same
 * projection. An append loads the owned state, settles repeats and version conflicts, takes in any
 * original drafts, tries the event on a copy and then writes it.
 */
import { snapshotExact } from '#shared/kit/canonical-json.ts'
import {
  applyGeneration,
  failState,
  GENERATION_KIND,
  NO_GENERATIONS,
} from '../../records/generation/apply-generation.ts'
import { projectMainGenerationV2 } from '../../records/generation/submission/submission-events.ts'
import { harnessRuns } from '../../records/harness/owned-run.ts'
import type { GenerationMethods } from '../../records/harness/run-methods.ts'
import { snapshotOf } from '../../records/harness/snapshot.ts'
import type { DerivedRunState } from '../../records/runs/types.ts'
import { holdOriginalDrafts } from '../../store/original-drafts.ts'
import type { RunStorePorts } from '../../store/types.ts'

export const generationsOf = ({ mainGenerations = NO_GENERATIONS }: Pick<DerivedRunState, 'mainGenerations'>) =>
  projectMainGenerationV2(mainGenerations)

/** The run store's operations on the task's paid generations. */
export function createGenerationMethods({
  ownedRoot,
  load,
  appendMutation,
}: Pick<RunStorePorts, 'ownedRoot' | 'load' | 'appendMutation'>): GenerationMethods {
  const owned = harnessRuns(load, failState)
  return Object.freeze<GenerationMethods>({
    readHarnessGenerations: async (input) =>
      snapshotOf(generationsOf(await owned(snapshotExact(input, ['scope']).scope))),

    async appendHarnessGeneration(input) {
      // Drafts are taken out first, because the exact snapshot is given just the four remaining
      // keys.
      const { drafts, ...given } = input
      const fields = snapshotExact(given, ['scope', 'expectedVersion', 'eventJson', 'now']) as unknown as typeof given
      const { scope, expectedVersion, eventJson, now } = fields
      const found = await owned(scope)
      // The version and the events come from the stored state, not from its projection, as the
      // caller's event text is compared with them.
      const { version, events } = found.mainGenerations ?? NO_GENERATIONS
      // With version 5, expecting 4 and sending the text of `events[4]` again counts as a repeat
      // and writes nothing.
      if (expectedVersion < version && events[expectedVersion] === eventJson) {
        return snapshotOf(generationsOf(found), { duplicate: true })
      }
      if (expectedVersion !== version) return failState()
      // Done after the version checks, so a repeated or stale append doesn't take in its drafts.
      const state = drafts ? holdOriginalDrafts(ownedRoot, found, drafts) : found
      const { cursor } = state.record
      const frame = { version: version + 1, eventJson, now }
      // A trial on a shallow copy, with the same frame and cursor as the append, so that a refusal
      // comes before the write.
      applyGeneration({ ...state }, frame, cursor)
      const appended = await appendMutation(state, cursor, GENERATION_KIND, frame, now)
      return snapshotOf(generationsOf(appended.state), { duplicate: false })
    },
  })
}
