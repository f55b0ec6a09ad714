import type { OpenThread, RunProjection } from '#shared/bridge/assistant-projection.ts'
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { ActionResult, RuntimeCommand, RuntimeCommandType } from '#shared/bridge/assistant-runtime.ts'
import { TERMINAL_STATUSES } from '#shared/assistant/runtime/run-terms.ts'
import {
  ACTION_REFERENCE_SCHEMA,
  type ProviderCanvasActionReference,
} from '#shared/assistant/undo/canvas-action-references.ts'
import type { DeterministicMoveIntent, ProviderCanvasToolReference } from '#shared/assistant/undo/types.ts'
import type { RunScope, ThreadScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord, isOneOf, pickMembers, type UnknownRecord } from '#shared/kit/values.ts'
import { type Deferred, defer, pause, withRetries } from '#shared/kit/waiting.ts'
import { type ActionEnd, type CanvasTools, untilIdle } from './canvas-tools.ts'
import { carryOutExactMove } from './exact-move.ts'
import { reportFirstVersion } from './first-version.ts'
import type { GenerationNeeds } from './generation-steps.ts'
import { createVersionedActions } from './versioned-actions.ts'

export interface ActionDriverNeeds extends Pick<GenerationNeeds, 'refreshPrices' | 'settleResult'> {
  readonly tools: CanvasTools
  readonly bridge: Pick<DesktopBridge, 'assistantRuntimeCommand' | 'runAssistantProviderCanvasCommandV2'>
  readonly wait?: (milliseconds: number) => Promise<unknown>
}

/** What the main process tells of a thread. */
export interface ActionSource {
  readonly scope: ThreadScope
  readonly runs: readonly Pick<RunProjection, 'pendingAction' | 'runId' | 'status'>[]
  readonly recoveries: Pick<OpenThread, 'providerCanvasRecoveries' | 'terminalCanvasRecoveries'> | null
}

export interface ActionDriver {
  /** Takes up whatever is new. May be called as often as something has changed. */
  readonly look: (source: ActionSource) => void
  /** The page has left the canvas. */
  readonly dispose: () => void
}

const MAX_ASKS = 4
const ASK_AGAIN_AFTER = 500
const FIRST_LOOK_AGAIN = 3000
/** From three seconds to some six minutes. After that the action waits until the canvas is opened again. */
const MAX_LOOKS = 8
const UNPROVEN = '画布上的修改没有核对成功，请检查画布。'

/** `isOpen` as long as the run waits for the action. */
type Work = (isOpen: boolean) => Promise<ActionEnd>

interface TakenAction {
  readonly changed: Deferred<void>
  isOpen: boolean
  isFollowed: boolean
}

/** Carries out on the shown canvas what cloud runs ask for: each action once, one at a time for each run. */
export function createActionDriver(needs: ActionDriverNeeds): ActionDriver {
  const { bridge, refreshPrices, settleResult, tools, wait = pause } = needs
  const carryOutVersioned = createVersionedActions({
    tools,
    refreshPrices,
    settleResult,
    wait,
    send: bridge.runAssistantProviderCanvasCommandV2,
  })
  const taken = new Map<string, TakenAction>()
  /** Claims of the first version, which the main process keeps for this page until it is told otherwise. */
  const held = new Map<string, { readonly scope: RunScope; readonly actionRef: string }>()
  const moves = new Map<string, ActionResult>()
  let isDisposed = false

  /** The same command again after a lost answer: the main process answers as before. */
  const command = <Type extends RuntimeCommandType>(given: RuntimeCommand<Type>) =>
    withRetries({
      attempt: () =>
        bridge.assistantRuntimeCommand(given as never) as Promise<UnknownRecord & { readonly ok: boolean }>,
      pauseAfter: (outcome, count) => {
        const isPassing =
          outcome.status === 'rejected' ||
          (!outcome.value.ok && isOneOf(outcome.value.status, ['conflict', 'scope-mismatch', 'unavailable']))
        return isPassing && count < MAX_ASKS ? ASK_AGAIN_AFTER : undefined
      },
      wait,
    })

  async function settleFirst(scope: RunScope, reference: ProviderCanvasToolReference, isOpen: boolean) {
    const { actionRef } = reference
    const identity = { scope, ...pickMembers(reference, ['actionRef', 'executionKey', 'intentDigest']) }
    if (!(await untilIdle(tools))) return 'open'
    tools.assertCurrent()
    const type = isOpen ? 'claim-provider-canvas-tool' : 'recover-provider-canvas-tool'
    const answer = await command({ type, ...identity } as RuntimeCommand<typeof type>)
    if (!answer.ok) return 'open'
    if (answer.status === 'reported') return 'settled'
    // "reproject": no page has claimed it, and its run no longer waits.
    if (answer.status === 'reproject') return 'open'
    held.set(actionRef, { scope, actionRef })
    const isOwn = asRecord(answer.execution).intentDigest === reference.intentDigest
    const report = isOwn ? await reportFirstVersion(tools, answer.execution, answer.status as string) : null
    if (!report) return 'open'
    const { ok } = await command<'report-provider-canvas-tool'>({
      type: 'report-provider-canvas-tool',
      ...identity,
      report,
    })
    if (ok) held.delete(actionRef)
    return ok ? 'settled' : 'open'
  }

  /** A move has no claim that would keep it from being made again, so only its report is repeated. */
  async function settleMove(scope: RunScope, intent: DeterministicMoveIntent): Promise<ActionEnd> {
    const { actionId, confirmationId: authorizationId } = intent
    const result = moves.get(actionId) ?? (await carryOutExactMove(tools, intent))
    moves.set(actionId, result)
    const report = (given: ActionResult) =>
      command<'report-action-result'>({ type: 'report-action-result', scope, authorizationId, result: given })
    if ((await report(result)).ok) return 'settled'
    if (result.status !== 'verified') return 'open'
    // The thread must not stay at work for a proof that nobody accepts.
    const { ok } = await report({ status: 'recovery-required', mutationCount: 1, summary: UNPROVEN })
    return ok ? 'settled' : 'open'
  }

  function workOf(scope: RunScope, action: object): [string, Work] | null {
    switch (asRecord(action).schema) {
      case ACTION_REFERENCE_SCHEMA: {
        const reference = action as ProviderCanvasActionReference
        return [reference.actionRef, (isOpen) => carryOutVersioned(reference, isOpen)]
      }
      case 'assistant-provider-canvas-tool-reference-v1': {
        const reference = action as ProviderCanvasToolReference
        return [reference.actionRef, (isOpen) => settleFirst(scope, reference, isOpen)]
      }
      case 'assistant-deterministic-move-intent-v1': {
        const intent = action as DeterministicMoveIntent
        return [intent.actionId, () => settleMove(scope, intent)]
      }
      default:
        return null
    }
  }

  async function follow(entry: TakenAction, work: Work): Promise<void> {
    let lookAgainAfter = FIRST_LOOK_AGAIN
    for (let looks = 1; looks <= MAX_LOOKS && !isDisposed; looks += 1) {
      const { isOpen } = entry
      const end = await work(isOpen).catch((): ActionEnd => 'open')
      if (end === 'settled') break
      // With the end of its run, what the main process wants to know of an action changes.
      if (entry.isOpen !== isOpen) continue
      await Promise.race([wait(lookAgainAfter), entry.changed.promise])
      lookAgainAfter *= 2
    }
    entry.isFollowed = false
  }

  function take(scope: RunScope, action: object, isOpen: boolean): void {
    const [name, work] = workOf(scope, action) ?? []
    if (!work || isDisposed) return
    const key = `${scope.runId}:${name}`
    const entry = taken.get(key) ?? { isOpen, isFollowed: false, changed: defer() }
    const isNews = !taken.has(key) || (entry.isOpen && !isOpen)
    if (!isNews) return
    taken.set(key, entry)
    entry.isOpen = isOpen
    if (entry.isFollowed) return entry.changed.resolve()
    entry.isFollowed = true
    void follow(entry, work)
  }

  return Object.freeze<ActionDriver>({
    look({ recoveries, runs, scope }) {
      for (const { pendingAction, runId, status } of runs) {
        if (pendingAction && !isOneOf(status, TERMINAL_STATUSES)) take({ ...scope, runId }, pendingAction, true)
      }
      const { providerCanvasRecoveries = [], terminalCanvasRecoveries = [] } = recoveries ?? {}
      for (const { availability, reference, runId } of [...providerCanvasRecoveries, ...terminalCanvasRecoveries]) {
        if (availability === 'ready-to-reconcile') take({ ...scope, runId }, asRecord(reference), false)
      }
    },
    dispose() {
      isDisposed = true
      for (const claim of held.values()) {
        void bridge.assistantRuntimeCommand({ type: 'release-provider-canvas-tool-claim', ...claim }).catch(() => {})
      }
      held.clear()
    },
  })
}
