import {
  CLAIM,
  type ClaimedEnvelope,
  cleanAssistantProviderCanvasResponseV2,
  COMMAND_SCHEMA,
  type OwnerState,
  type ProviderCanvasCommand,
  type ProviderCanvasIdentity,
  type ProviderCanvasResponse,
  RECOVER,
  REPORT,
  REPORT_PROTOCOL,
} from '#shared/assistant/formats/provider-canvas.ts'
import { isOneOf, pickMembers, type UnknownRecord } from '#shared/kit/values.ts'
import { pause, withRetries } from '#shared/kit/waiting.ts'
import {
  type ActionEnd,
  type CanvasTools,
  failureCodeOf,
  type Made,
  makeChange,
  readSaved,
  untilIdle,
} from './canvas-tools.ts'
import { CHANGE_KINDS, readClaimedChange } from './claimed-change.ts'
import { reportFocus } from './focus.ts'
import { createGenerationSteps, type GenerationNeeds } from './generation-steps.ts'

// The actions of the second catalogue of tools, each from its claim to its report. Only "dispatch" lets the page change
// anything; in every other case it says what the saved canvas proves.

export interface VersionedNeeds extends Pick<GenerationNeeds, 'refreshPrices' | 'settleResult'> {
  readonly tools: CanvasTools
  readonly send: (command: ProviderCanvasCommand) => Promise<unknown>
  readonly wait?: (milliseconds: number) => Promise<unknown>
}

const IDENTITY = ['scope', 'actionRef', 'executionKey', 'intentDigest', 'actionGrantDigest'] as const
const MAX_ASKS = 4
const ASK_AGAIN_AFTER = 500
const GENERATION_CLAIMED = 'assistant-provider-canvas-generation-claimed-v2'
const FOCUS_CLAIMED = 'assistant-provider-canvas-focus-claimed-v2'

const isEnvelope = (result: ClaimedEnvelope | OwnerState): result is ClaimedEnvelope => 'claimId' in result

const identityOf = (envelope: ClaimedEnvelope): ProviderCanvasIdentity => {
  const { planDigest: intentDigest, ...given } = envelope
  return pickMembers({ ...given, intentDigest } as unknown as ProviderCanvasIdentity, IDENTITY)
}

export function createVersionedActions({ refreshPrices, send, settleResult, tools, wait = pause }: VersionedNeeds) {
  /** A lost answer is asked for again: the main process answers the same command as before, and nothing happens twice. */
  function ask(command: ProviderCanvasCommand, passing: readonly string[] = []): Promise<ProviderCanvasResponse> {
    return withRetries({
      attempt: async () => cleanAssistantProviderCanvasResponseV2(await send(command), command),
      pauseAfter: (outcome, count) => {
        const isPassing =
          outcome.status === 'rejected' ||
          (!outcome.value.ok && isOneOf(outcome.value.status, ['scope-mismatch', 'unavailable', ...passing]))
        return isPassing && count < MAX_ASKS ? ASK_AGAIN_AFTER : undefined
      },
      wait,
    })
  }

  const commandOn = (identity: ProviderCanvasIdentity) =>
    ({ schema: COMMAND_SCHEMA, ...pickMembers(identity, IDENTITY) }) as const

  function report(envelope: ClaimedEnvelope, inner: object, passing?: readonly string[]) {
    const identity = identityOf(envelope)
    const { actionGrantDigest } = identity
    const given = inner as UnknownRecord & { readonly protocol: string }
    const outer = { protocol: REPORT_PROTOCOL, actionGrantDigest, claimId: envelope.claimId, report: given } as const
    return ask({ ...commandOn(identity), type: REPORT, report: outer }, passing)
  }

  const followGeneration = createGenerationSteps({
    tools,
    refreshPrices,
    settleResult,
    async report(envelope, step) {
      const answer = await report(envelope, step)
      if (!answer.ok) return answer.status === 'recovery-required' ? 'uncertain' : 'refused'
      return isEnvelope(answer.result) ? answer.result : 'settled'
    },
    async look(envelope) {
      const answer = await ask({ ...commandOn(identityOf(envelope)), type: RECOVER })
      return answer.ok && isEnvelope(answer.result) ? answer.result : null
    },
  })

  /** The report of a change, or null while nobody can say what came of it. */
  async function reportOfChange(envelope: ClaimedEnvelope): Promise<object | null> {
    const { protocol, toolOf } = CHANGE_KINDS[envelope.schema]!
    const { executionKey, primitiveIntentDigest: intentDigest, status } = envelope
    const head = { protocol, tool: toolOf(envelope), executionKey, intentDigest }
    const change = readClaimedChange(tools, envelope)
    if (status === 'dispatch') {
      const made: Made = change
        ? await makeChange(tools, change.run)
        : { status: 'refused', reason: 'action-intent-invalid' }
      if (made.status === 'refused') {
        return { ...head, status: 'failed', mutationCount: 0, code: failureCodeOf(made.reason) }
      }
    }
    const proof = change && (await readSaved(tools, change.prove))
    if (proof) return { ...head, ...proof, status: 'verified', mutationCount: 1 }
    // The canvas may hold a change that could not be saved yet. Then the file has the last word, later.
    const isUnsaved = change !== null && change.prove(tools.readDraft()) !== null
    return status === 'reconcile-final' && !isUnsaved
      ? { ...head, status: 'recovery-required', mutationCount: 0 }
      : null
  }

  async function settle(envelope: ClaimedEnvelope): Promise<ActionEnd> {
    if (envelope.schema === GENERATION_CLAIMED) return followGeneration(envelope)
    const isFocus = envelope.schema === FOCUS_CLAIMED
    const inner = isFocus ? await reportFocus(tools, envelope) : await reportOfChange(envelope)
    // Another save may replace the file while the main process looks into it.
    return inner && (await report(envelope, inner, ['recovery-required'])).ok ? 'settled' : 'open'
  }

  /** Of an action that the run has open, or of one whose run has ended without its report. */
  return async function carryOut(reference: ProviderCanvasIdentity, isOpen: boolean): Promise<ActionEnd> {
    if (!(await untilIdle(tools))) return 'open'
    tools.assertCurrent()
    const answer = await ask({ ...commandOn(reference), type: isOpen ? CLAIM : RECOVER })
    if (!answer.ok) return 'open'
    if (isEnvelope(answer.result)) return settle(answer.result)
    return isOneOf(answer.result.status, ['reported', 'recovery-required']) ? 'settled' : 'open'
  }
}
