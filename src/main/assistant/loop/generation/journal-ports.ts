/*
 * Gives generation submissions, reference preparations and voice consents their own view of one
 * run journal. The shared journal reads the state, lets a check refuse it, and appends against the
 * version just read; the three ports wrap their events with the call id and pick their row out of
 * the returned state. A row is found by call id, but is handed out only if its stored plan has the
 * same source. The capture and offer methods can be repeated: equal content returns the row
 * already stored, while different content is refused.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import { codedError } from '#shared/kit/errors.ts'
import { cleanManifest } from '#main/generation/records/references/reference-manifest.ts'
import { offer as offerConsent } from '#main/generation/runs/v2/input/voice-consent.ts'
import { fenced } from '../../records/generation/submission/preparation-revision.ts'
import { cleanIntent } from '../../records/generation/submission/intent.ts'
import { expected, review } from '../../records/generation/submission/voice-binding.ts'
import { storeDrafts } from '../../records/generation/stored-drafts.ts'
import type { GenerationEvent, MainGenerationState } from '../../records/generation/types.ts'
import type { GenerationMethods } from '../../records/harness/run-methods.ts'
import type { GenerationJournalPort, ReferenceJournalPort, VoiceConsentPort } from './run-v2-ports.ts'

// Everything that a generation does is first written to its run's journal. No port repeats a write that was overtaken.

export interface JournalNeeds {
  readonly runStore: GenerationMethods
  readonly clock: () => number
}

export type GenerationJournal = ReturnType<typeof createGenerationJournal>

function fail(reason: string): never {
  throw codedError(`GENERATION_RUN_V2_${reason}`)
}
/**
 * Returns a function instead of throwing at once, so a port can name its own duplicate error in
 * advance and the journal raises it only when needed.
 */
const refusing = (reason: string) => () => fail(reason)
const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

/** Reads and appends for one run after another; `isCurrent` may refuse what was read. */
export function createGenerationJournal({ runStore, clock }: JournalNeeds) {
  const read = async ({ scope }: Pick<ToolSource, 'scope'>): Promise<MainGenerationState> =>
    (await runStore.readHarnessGenerations({ scope })).state

  // A duplicate answer is not treated as success: refuseDuplicate has to throw, as its never type
  // says, so a caller that gets a state back knows that its own event was stored.
  async function append(
    { scope }: Pick<ToolSource, 'scope'>,
    event: GenerationEvent,
    refuseDuplicate: () => never,
    check: (state: MainGenerationState) => void = () => {},
  ): Promise<MainGenerationState> {
    const held = await read({ scope })
    // The check sees the very state whose version is sent as expectedVersion. Reading again
    // between the two would let a change slip in that the check had not seen.
    check(held)
    const stored = storeDrafts(event)
    const input = { scope, expectedVersion: held.version, now: clock(), ...stored }
    const answer = await runStore.appendHarnessGeneration(input)
    return answer.duplicate ? refuseDuplicate() : answer.state
  }
  return Object.freeze({ read, append, clock })
}

export function createMainGenerationV2Port(journal: GenerationJournal): GenerationJournalPort {
  async function read(source: ToolSource) {
    const row = (await journal.read(source)).submissions?.[source.toolCallId]
    // The stored intent is cleaned before its source is compared, so a damaged record fails here
    // instead of being returned.
    if (row && !same(cleanIntent(row.intent).plan.source, source)) fail('INTENT_SOURCE')
    return row ?? null
  }

  async function append(source: ToolSource, event: { readonly type: string }, expectedVersion?: number) {
    const callId = source.toolCallId
    const outer = { type: 'generation-v2', callId, event } as GenerationEvent
    const state = await journal.append(source, outer, refusing('CLAIM_DUPLICATE'), ({ submissions }) => {
      // Without an expected version only the journal's own version counts. With one, the row must
      // match it: a caller holding 3 while the submission stands at 4 gets JOURNAL_CONFLICT before
      // anything is appended, and so does a caller whose row does not exist.
      const isExpected = expectedVersion === undefined || submissions?.[callId]?.submission.version === expectedVersion
      if (!isExpected) fail('JOURNAL_CONFLICT')
    })
    return state.submissions![callId]!
  }

  return Object.freeze<GenerationJournalPort>({
    read,
    async capture(given) {
      const intent = cleanIntent(given)
      const { source } = intent.plan
      const row = await read(source)
      // Three cases follow in order: no row starts a preparation, a fenced row takes the new
      // intent in place of the old, and for any other row the intent must be equal. The fenced
      // case has to come before the comparison, or a changed intent would be refused there too.
      if (!row) return append(source, { type: 'prepared', intent } as never)
      if (fenced(row)) return append(source, { type: 'reprepared', intent } as never)
      return same(row.intent, intent) ? row : fail('INTENT_CHANGED')
    },
    beginReprepare: (source, error) => append(source, { type: 'reprepare-requested', error } as never),
    statePort: (source) => ({
      read: async () => ((await read(source)) ?? fail('INTENT_MISSING')).submission,
      // The version passed here is the submission's own, not that of the whole journal, so events
      // of other calls do not make it stale.
      append: async (version, event) => (await append(source, event, version)).submission,
    }),
  })
}

export function createReferencePort(journal: GenerationJournal): ReferenceJournalPort {
  async function read(source: ToolSource) {
    const row = (await journal.read(source)).referencePreparations?.[source.toolCallId]
    // A missing row is returned as undefined; only a row that belongs to another source is an
    // error.
    return row && !same(row.plan.source, source) ? fail('REFERENCE_OWNER') : row
  }

  return Object.freeze<ReferenceJournalPort>({
    read,
    statePort(plan) {
      const { source } = plan
      const callId = source.toolCallId
      async function append(event: Extract<GenerationEvent, { readonly type: 'generation-reference' }>['event']) {
        const outer = { type: 'generation-reference', callId, event } as const
        const state = await journal.append(source, outer, refusing('REFERENCE_DUPLICATE'))
        return state.referencePreparations![callId]!.preparation
      }
      return {
        async capture(given) {
          const manifest = cleanManifest(given)
          const row = await read(source)
          if (!row) return append({ type: 'captured', plan, manifest })
          // Both the plan and the cleaned manifest must match. The same references under a changed
          // plan are refused as well, so a preparation cannot be carried over to another plan.
          const isSame = same(row.plan, plan) && same(row.preparation.manifest, manifest)
          return isSame ? row.preparation : fail('REFERENCE_CHANGED')
        },
        // The version travels inside the event and is not compared in this port, unlike the
        // submission port, which checks it before appending.
        append: (version, event) => append({ type: 'advanced', version, event }),
      }
    },
  })
}

export function createVoicePort(journal: GenerationJournal): VoiceConsentPort {
  async function read(source: ToolSource) {
    const row = (await journal.read(source)).voiceConsents?.[source.toolCallId]
    return row && !same(row.plan.source, source) ? fail('VOICE_CONSENT_OWNER') : (row ?? null)
  }

  async function append(
    source: ToolSource,
    event: Extract<GenerationEvent, { readonly type: 'voice-consent' }>['event'],
  ) {
    const callId = source.toolCallId
    const outer = { type: 'voice-consent', callId, event } as const
    const state = await journal.append(source, outer, refusing('VOICE_CONSENT_OWNER'))
    return state.voiceConsents![callId]!
  }

  return Object.freeze<VoiceConsentPort>({
    read,
    async offer(plan, modelBinding, catalogModel, manifest) {
      // The binding is worked out again from the current plan, model and manifest on each call. An
      // earlier offer, decided or not, is returned only while it still fits; otherwise
      // VOICE_CONSENT_CHANGED stops it from covering something else.
      const binding = expected(plan, modelBinding, catalogModel, manifest)
      const row = await read(plan.source)
      if (row) return same(row.record.binding, binding) ? row : fail('VOICE_CONSENT_CHANGED')
      const record = offerConsent({ binding, ...review(plan), now: journal.clock() })
      return append(plan.source, { type: 'offered', plan, modelBinding, catalogModel, record })
    },
    decide: (source, consentId, decision, accountDigest) =>
      append(source, { type: 'decided', consentId, decision, accountDigest, at: journal.clock() }),
  })
}
