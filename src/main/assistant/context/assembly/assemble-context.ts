/*
 * Turns messages and the canvas into entries with digests and token counts, chooses what fits the
 * model's budget, and lets at most one summary text stand for older messages that do not fit. The
 * result is a deeply frozen, prepared checkpoint along with the texts for the prompt.
 * `finalizeAssistantRuntimeContextV1` takes that result and closes it, and refuses if a planned
 * summary was not reported complete. The last function works on a checkpoint alone and tells
 * whether what was left out calls for a summary of the history.
 */
import type { AssistantModelContextCapability } from '#shared/models/cloud/model-choice.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asList, asRecord, withoutAbsent } from '#shared/kit/values.ts'
import type {
  CheckpointFinalization,
  CheckpointSummary,
  ContextCheckpoint,
  PreparedCheckpoint,
  ThreadMessage,
} from '../../records/threads/types.ts'
import { buildLocalSummary, localSummaryReserveTokens } from '../continuity-excerpt.ts'
import { boundedCanvasContextText } from './canvas-text.ts'
import { contextBudget, type EnvelopeReserves } from './context-budget.ts'
import {
  contextError,
  messageEntries,
  previousSummaryEntry,
  selectSources,
  summaryRangeDigest,
  tokenUpperBound,
  type CarriedSummary,
  type ContextSourceEntry,
} from './context-sources.ts'
import { resolveModelInputPolicy } from './input-policy.ts'

// Decides what a model may see of a conversation and its canvas, and proves the decision before the model is asked.

export interface AssemblyInput {
  readonly scope: RunScope
  readonly goalRevision: number
  readonly checkpointId: string
  readonly previousCheckpoint?: ContextCheckpoint
  /** The oldest first. */
  readonly messages: readonly ThreadMessage[]
  /**
   * Names the message that `recentMessages` leaves out, even when the selection includes it.
   */
  readonly sourceMessageId: string
  readonly userMessage: string
  readonly safeCanvasSummary: unknown
  readonly model: AssistantModelContextCapability
  readonly reserves: EnvelopeReserves
  readonly createdAt: number
}

export interface AssembledContext {
  readonly checkpoint: PreparedCheckpoint
  /** Stands for the older messages that were left out. */
  readonly summaryPlan?: CheckpointSummary
  readonly carriedSummary?: CheckpointSummary
  /** For the prompt: the canvas, and before it what stands for older messages. */
  readonly contextText: string
  readonly recentMessages: readonly { readonly speaker: 'user' | 'assistant'; readonly body: string }[]
  readonly contextUsageHints: {
    /**
     * Counts only the summary or excerpt that stands for older messages, not `recentMessages`; 0
     * without one.
     */
    readonly conversationContextTokens: number
    readonly projectContextTokens: number
  }
}

function canvasEntry(summary: unknown, sequence: number, tokenCeiling: number): ContextSourceEntry {
  const text = boundedCanvasContextText(summary, tokenCeiling)
  const sourceDigest = digest('assistant-context-canvas-v1', text)
  return {
    sourceType: 'canvas-summary',
    sourceId: `canvas-${sourceDigest.slice(0, 24)}`,
    sourceDigest,
    priority: 'high',
    tokenCount: tokenUpperBound(text),
    sequence,
    text,
  }
}

/** Chooses within the limit. A summary that is carried stands in the place of the messages that it covers. */
function choose(
  messages: readonly ContextSourceEntry[],
  canvas: ContextSourceEntry,
  limit: number,
  carried?: CarriedSummary,
) {
  // Drops as many messages from the front as the summary covers, by count and not by id, so the
  // covered ones must be the oldest. Of 10 messages with 6 covered, the entries are the summary,
  // the last 4 and the canvas.
  const open = carried ? messages.slice(carried.coveredSourceIds.length) : messages
  const entries = [...(carried ? [carried] : []), ...open, canvas]
  const selection = selectSources(entries, limit)
  // `selection.sources` must run parallel to `entries`, one decision at each index.
  const isIncluded = (entry: ContextSourceEntry) => selection.sources[entries.indexOf(entry)]!.included
  // Messages alone count as omitted here; a canvas that does not fit leads to no excerpt.
  const omitted = open.filter((entry) => !isIncluded(entry))
  return { selection, omitted, included: entries.filter(isIncluded) }
}

function planSummary(
  omitted: readonly ContextSourceEntry[],
  historyTokens: number,
  focus: string,
): CheckpointSummary | undefined {
  const sources = omitted.map(({ role = '', sequence, text }) => ({ sequence, role, text }))
  const text = buildLocalSummary(sources, { historyTokens }, omitted.length, focus)
  if (text === undefined) return undefined
  // By now there is a text, so `omitted` must hold at least one message. The count is of omitted
  // messages, not of all that lie between the two ends.
  const sourceRange = {
    firstMessageId: omitted[0]!.sourceId,
    lastMessageId: omitted.at(-1)!.sourceId,
    messageCount: omitted.length,
  }
  return { text, sourceRange, sourceDigest: summaryRangeDigest(omitted) }
}

export function assembleAssistantRuntimeContextV1(input: AssemblyInput): AssembledContext {
  const { checkpointId, createdAt, goalRevision, model, previousCheckpoint, scope, sourceMessageId } = input
  const inputPolicy = resolveModelInputPolicy(model, (message) => {
    throw contextError('INPUT_POLICY_INVALID', message)
  })
  const budget = contextBudget(
    model.status === 'reported' ? model.contextTokens : undefined,
    input.reserves,
    inputPolicy,
  )
  const { canvasTokens, historyTokens, memoryTokens } = budget
  const messages = messageEntries(input.messages, sourceMessageId)
  // The three shares form one pool: with 2,000, 6,000 and 2,000 the limit is 10,000, and a canvas
  // that needs only 500 of its share leaves the rest to the other entries. Under an input policy
  // the limit is in effect lifted, for the canvas text too.
  const room = inputPolicy ? Number.MAX_SAFE_INTEGER : memoryTokens + historyTokens + canvasTokens
  const canvas = canvasEntry(input.safeCanvasSummary, messages.length, inputPolicy ? room : canvasTokens)

  const needs = { scope, messages, tokenCeiling: historyTokens, budget }
  const carried = inputPolicy ? undefined : previousSummaryEntry(previousCheckpoint, needs)
  let chosen = choose(messages, canvas, room, carried)
  let summaryPlan: CheckpointSummary | undefined
  // The first choice counts on the carried summary, if there is one, and the full room. If a
  // message still falls out, the choice is made again over all messages, with room set aside for
  // the excerpt: 10,000 less a reserve of 600 leaves 9,400. The floor of 1 keeps the limit
  // positive when the reserve takes everything.
  if (chosen.omitted.length > 0) {
    // One summary covers one older part: a carried one gives way to an excerpt of everything that is left out.
    chosen = choose(messages, canvas, Math.max(1, room - localSummaryReserveTokens(budget)))
    summaryPlan = planSummary(chosen.omitted, historyTokens, input.userMessage)
  }
  // Compared by identity. After the second choice `carried` is no longer among the entries, so a
  // carried summary and a new excerpt never occur together.
  const carriedSummary = chosen.included.some((entry) => entry === carried) ? carried?.summary : undefined
  const past = summaryPlan?.text ?? carriedSummary?.text
  const canvasText = chosen.included.includes(canvas) ? canvas.text : ''
  const { omissionCount, sources } = chosen.selection
  // 'none' also covers the case that messages were left out but no excerpt could be made of them.
  const mode = summaryPlan ? 'local-excerpt' : carriedSummary ? 'carried-summary' : 'none'
  return deepFreeze(
    withoutAbsent<AssembledContext>({
      checkpoint: withoutAbsent<PreparedCheckpoint>({
        schema: 'assistant-context-checkpoint-v1',
        policyVersion: inputPolicy ? 2 : 1,
        inputPolicy,
        scope,
        checkpointId,
        state: 'prepared',
        previousCheckpointId: previousCheckpoint?.checkpointId,
        goalRevision,
        budget,
        sources,
        compaction: { mode, status: 'prepared', omissionCount },
        createdAt,
      }),
      summaryPlan,
      carriedSummary,
      contextText: [past, canvasText].filter(Boolean).join('\n\n'),
      recentMessages: chosen.included
        .filter(({ sourceId, sourceType }) => sourceType === 'thread-message' && sourceId !== sourceMessageId)
        .map(({ role, text: body }) => ({ speaker: role === 'user' ? 'user' : 'assistant', body })),
      contextUsageHints: {
        conversationContextTokens: past ? tokenUpperBound(past) : 0,
        projectContextTokens: canvasText ? canvas.tokenCount : 0,
      },
    }),
  )
}

export function finalizeAssistantRuntimeContextV1(
  { carriedSummary, checkpoint, summaryPlan }: AssembledContext,
  outcome: { readonly status: 'local-completed' } | undefined,
  finalizedAt: number,
): { readonly finalization: CheckpointFinalization } {
  // Without a plan the outcome is not looked at, so it may be undefined then.
  if (summaryPlan && outcome?.status !== 'local-completed') {
    throw contextError('SUMMARY_INCOMPLETE', 'planned history summary was not completed')
  }
  const { mode, omissionCount } = checkpoint.compaction
  const summary = summaryPlan ?? carriedSummary
  const status = summary ? 'completed' : 'not-needed'
  return Object.freeze({
    finalization: Object.freeze(
      withoutAbsent<CheckpointFinalization>({ mode, status, omissionCount, finalizedAt, summary }),
    ),
  })
}

/** Facts of the canvas can be asked for again; a conversation cannot. */
export function assistantContextNeedsHistorySummaryV1(checkpoint: unknown): boolean {
  const { sources } = asRecord(checkpoint)
  // A checkpoint without a list of sources counts as needing a summary; one with an empty list
  // does not.
  if (!Array.isArray(sources)) return true
  return asList(sources)
    .map(asRecord)
    .some(
      ({ included, omissionReason, sourceType }) =>
        included !== true && !(sourceType === 'canvas-summary' && omissionReason === 'budget'),
    )
}
