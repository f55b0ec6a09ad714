/*
 * Plays the main process and the canvas file in memory, so that the real action driver can be run
 * against them. A command from a page passes a possible mishap, is cleaned and recorded, and is
 * then answered from the action's status, which goes from prepared to claimed to reported. File,
 * status and reports belong to `openMain` and are shared by the pages it opens, so a second page
 * stands for a reload. The usual order is to open a page, offer an action that may be built from
 * it, and then let the page look.
 */
import { vi } from 'vitest'
import type { OpenThread, RunProjection } from '#shared/bridge/assistant-projection.ts'
import type { RuntimeCommand } from '#shared/bridge/assistant-runtime.ts'
import { createRuntimeCommandReader } from '#shared/bridge/runtime-command-reader.ts'
import {
  cleanAssistantProviderCanvasCommandV2,
  type ProviderCanvasCommand,
  type ProviderReportEnvelope,
} from '#shared/assistant/formats/provider-canvas.ts'
import { ACTION_REFERENCE_SCHEMA } from '#shared/assistant/undo/canvas-action-references.ts'
import { normalizeCanvasDraft } from '#shared/canvas/draft/canvas-draft.ts'
import { testDraft } from '#shared/canvas/testing.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { AssistantFocusCueController } from '#pages/canvas/core/focus/focus-cue-controller.ts'
import { createAssistantCanvasFacade } from '../facade/canvas-facade.ts'
import { createCanvasReader } from '../gateway/capture/canvas-reader.ts'
import { testCanvasHost } from '../gateway/testing.ts'
import { type ActionDriverNeeds, createActionDriver } from './driver.ts'

// A main process in memory that hands out one action, and pages that come and go beside it.

const HEX = 'a'.repeat(64)
const CALL = {
  requestId: 'request',
  providerRunId: 'provider-run',
  modelCallRef: 'model-call',
  toolCallId: 'tool-call',
  requestSequence: 1,
}

/** What a command does instead of being answered: its answer is lost after it has taken effect, or before. */
type Mishap = 'lost-answer' | 'lost-command'

export interface StoredAction {
  /** Of the envelope, what is of its own kind. */
  readonly payload: UnknownRecord & { readonly schema: string }
  readonly primitiveIntentDigest: string
  /** Whether the saved file bears a verified report out. */
  readonly isSaved?: (file: CanvasDraft, report: UnknownRecord) => boolean
  /** Of a generation: the next phase, or nothing after the last. */
  readonly step?: (report: UnknownRecord, file: CanvasDraft) => UnknownRecord | 'refused' | undefined
}

/** The canvas's file and the main process, which outlive the page. */
export function openMain(draft: Partial<CanvasDraft>) {
  // The round trip through JSON makes a separate copy and drops undefined members, as writing a
  // file would.
  let file = JSON.parse(JSON.stringify(testDraft(draft))) as CanvasDraft
  // Set by `offer` alone, which has to come before a page claims: `envelope` reads the digest and
  // the payload from it without a check.
  let action!: StoredAction
  let status: 'prepared' | 'claimed' | 'reported' = 'prepared'
  // Laid over the action's own payload in an envelope, so a later phase replaces the members it
  // names and leaves the others.
  let payload: UnknownRecord = {}
  let [isOver, savesFail] = [false, false]
  // A bridge call takes one entry from the front, and undefined means an ordinary answer:
  // `[undefined, 'lost-answer']` spares the first command and loses the answer to the second.
  const mishaps: Mishap[] = []
  const reports: UnknownRecord[] = []
  // Holds commands that arrived and were cleaned. One that met 'lost-command' leaves no trace
  // here.
  const commands: (UnknownRecord & { readonly type: string })[] = []
  const readCommand = createRuntimeCommandReader('REQUEST_INVALID')

  const failure = (reason: string) => ({ ok: false, status: reason, reasonClass: `canvas-v2-${reason}` })
  function envelope(command: ProviderCanvasCommand, isFirst = false) {
    const { actionGrantDigest, actionRef, executionKey, intentDigest: planDigest, scope } = command
    // Only the first claim gets 'dispatch', the one status under which a page may make the change.
    // Later envelopes ask what the file proves, and `isOver` decides whether the page may also
    // report that nothing can be proven.
    const envelopeStatus = isFirst ? 'dispatch' : isOver ? 'reconcile-final' : 'reconcile-only'
    return {
      ok: true,
      result: {
        status: envelopeStatus,
        ...CALL,
        scope,
        actionRef,
        executionKey,
        actionGrantDigest,
        planDigest,
        claimId: 'claim-1',
        primitiveIntentDigest: action.primitiveIntentDigest,
        ...action.payload,
        ...payload,
      },
    }
  }
  function stateOf({ actionGrantDigest, actionRef, executionKey, intentDigest, scope }: ProviderCanvasCommand) {
    const reference = { scope, actionRef, executionKey, intentDigest, actionGrantDigest }
    if (status === 'prepared') return { ok: true, result: { status, reference } }
    // There is a last report here: `answer` sends an envelope while the action is claimed, and
    // `take` records a report before it sets 'reported'.
    const last = reports.at(-1)!
    const isUncertain = last.status === 'recovery-required'
    const result = { status: 'failed', mutationCount: 0, summary: '' }
    return { ok: true, result: { status: isUncertain ? 'recovery-required' : 'reported', reference, result } }
  }
  function take({ report }: ProviderReportEnvelope, command: ProviderCanvasCommand) {
    if (action.step) {
      // With `step`, a report is recorded even when it is then refused, and the action stays
      // claimed until `step` returns nothing.
      reports.push(report)
      const next = action.step(report, file)
      if (next === 'refused') return failure('recovery-required')
      if (next) {
        payload = next
        return envelope(command)
      }
      status = 'reported'
      return stateOf(command)
    }
    // Once a report has been accepted, only the same one passes again. The comparison is of JSON
    // text, so even another order of keys is a conflict.
    if (status === 'reported' && JSON.stringify(reports.at(-1)) !== JSON.stringify(report)) return failure('conflict')
    // Comes before the recording, so a report that the file does not bear out changes nothing here
    // and can be sent again after a save. An action without `isSaved` passes.
    if (report.status === 'verified' && action.isSaved?.(file, report) === false) return failure('recovery-required')
    if (status !== 'reported') reports.push(report)
    status = 'reported'
    return stateOf(command)
  }
  function answer(command: ProviderCanvasCommand) {
    if (command.type === 'report-provider-canvas-tool-v2') return take(command.report, command)
    // The order of these checks keeps permission single: a second claim finds 'claimed' and gets
    // an envelope to reconcile, and a recovery of an unclaimed action hears its state without
    // claiming it.
    if (status === 'reported') return stateOf(command)
    if (status === 'claimed') return envelope(command)
    if (command.type === 'recover-provider-canvas-tool-v2') return stateOf(command)
    status = 'claimed'
    return envelope(command, true)
  }
  async function withMishaps<Answer>(effect: () => Answer): Promise<Answer> {
    await Promise.resolve()
    const mishap = mishaps.shift()
    if (mishap === 'lost-command') throw new Error('lost')
    // From here on the command has taken effect, so a lost answer leaves the main process one step
    // ahead of the page.
    const answered = effect()
    if (mishap === 'lost-answer') throw new Error('lost')
    return answered
  }

  const bridge: ActionDriverNeeds['bridge'] = {
    runAssistantProviderCanvasCommandV2: (given: ProviderCanvasCommand) =>
      withMishaps(() => {
        // The clone keeps the two sides from sharing objects, so a later change in the page cannot
        // alter what was recorded.
        const command = cleanAssistantProviderCanvasCommandV2(structuredClone(given))
        commands.push(command as never)
        return answer(command)
      }) as never,
    /** Answers what `onCommand` says, as the owner of the first tools would. */
    assistantRuntimeCommand: ((given: RuntimeCommand) =>
      withMishaps(() => {
        const command = readCommand(structuredClone(given)) as unknown as UnknownRecord & { readonly type: string }
        commands.push(command)
        return onCommand(command)
      })) as ActionDriverNeeds['bridge']['assistantRuntimeCommand'],
  }
  let onCommand: (command: UnknownRecord & { readonly type: string }) => unknown = () => ({ ok: true })

  /** A page that shows the file as it is now. */
  function openPage(focus?: AssistantFocusCueController['focusVerifiedTargets']) {
    // The page edits its own copy; its changes reach the file only through `save`.
    const page = testCanvasHost(normalizeCanvasDraft(structuredClone(file)))
    const { gateway, host, session } = page
    const save = vi.fn(async () => {
      // A failed save leaves the file as it was while the page's draft keeps the change.
      if (savesFail) return false
      file = JSON.parse(JSON.stringify(session.flushDraft())) as CanvasDraft
      return true
    })
    const saving = { assertCurrent: () => {}, readDraft: session.readDraft, save }
    const controller = { workflowScopeKey: 'view', getUserInteractionRevision: () => 1, focusVerifiedTargets: focus }
    const getController = () => (focus ? (controller as unknown as AssistantFocusCueController) : null)
    const reader = createCanvasReader({ gateway, host, getController, ...saving })
    const facade = createAssistantCanvasFacade({ gateway, host, reader })
    const settleResult = vi.fn(async () => {})
    const refreshPrices = vi.fn(async () => true)
    // Waits of a second or more stay here until `lookAgain` ends them; shorter ones, such as the
    // 500 ms between two asks, end at once.
    const looksAgain: (() => void)[] = []
    const driver = createActionDriver({
      bridge,
      refreshPrices,
      settleResult,
      tools: { ...saving, facade, gateway, host, getController, settleBeforeWrite: gateway.waitForGenerationIdle },
      // Short pauses lie between two tries of one command.
      wait: (milliseconds) =>
        milliseconds < 1000 ? Promise.resolve() : new Promise<void>((resolve) => looksAgain.push(resolve)),
    })
    const scope: RunScope = { ...page.scope, threadId: 'thread', runId: 'run' }
    /** Shows the driver the run's action, until it has nothing more to do for now. */
    async function look(pendingAction: object = reference(scope), recoveries: Partial<OpenThread> = {}) {
      const run = { runId: 'run', status: 'executing', pendingAction } as unknown as RunProjection
      const left = { providerCanvasRecoveries: [], terminalCanvasRecoveries: [], ...recoveries }
      driver.look({ scope, runs: [run], recoveries: left })
      // The callback does not throw, so this is a single real pause of 20 ms in which the driver's
      // promises can run.
      await vi.waitFor(() => new Promise((resolve) => setTimeout(resolve, 20)))
    }
    return {
      ...page,
      driver,
      look,
      lookAgain: () => looksAgain.splice(0).forEach((each) => each()),
      save,
      refreshPrices,
      settleResult,
      scope,
    }
  }

  const reference = (scope: RunScope) => ({
    schema: ACTION_REFERENCE_SCHEMA,
    scope,
    actionRef: 'action',
    executionKey: 'key',
    intentDigest: HEX,
    actionGrantDigest: HEX,
  })

  return {
    openPage,
    mishaps,
    reports,
    commands,
    // A function, because a save replaces the object and a value handed out once would go stale.
    file: () => file,
    offer: (offered: StoredAction) => void (action = offered),
    onCommand: (react: typeof onCommand) => void (onCommand = react),
    // Turns the later envelopes from 'reconcile-only' into 'reconcile-final'.
    end: () => void (isOver = true),
    /** The action goes on without a report. */
    become: (next: UnknownRecord) => void (payload = next),
    failSaves: (fail: boolean) => void (savesFail = fail),
    sent: (type: string) => commands.filter((command) => command.type === type),
    recovery: (scope: RunScope) => ({
      providerCanvasRecoveries: [
        { runId: 'run', reference: reference(scope), availability: 'ready-to-reconcile' } as never,
      ],
    }),
  }
}
