/*
 * Registers the handlers through which a page sends commands and subscribes to changes. A command
 * is read and checked, the page is watched and bound to the canvas, and then either the canvas
 * tool owner answers or the command is executed, announced and projected. Failures become an
 * answer with a status and a reason, so the page's call does not reject. Opening a canvas also
 * starts, once for each canvas, a look at work left from before, which runs beside the command.
 * Subscriptions and bindings last until the page's document goes; dispose ends the whole channel.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { ASSISTANT_CHANNELS, ASSISTANT_OWN_CHANNELS } from '#shared/bridge/assistant.ts'
import type { RuntimeAnswer, RuntimeCommandType, RuntimeFailure } from '#shared/bridge/assistant-runtime.ts'
import { createRuntimeCommandReader } from '#shared/bridge/runtime-command-reader.ts'
import { createDisposalStore, type Release } from '#shared/kit/disposal.ts'
import { snapshotExact } from '#shared/kit/canonical-json.ts'
import { type CanvasScope, canvasScope, type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { BindResult, OwnedRuntimeRouter } from '../../store/router-types.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { ModelTaskRuntime } from '../../tasks/model-task-runtime.ts'
import type { ProviderCanvasOwner } from '../actions/provider-canvas.ts'
import type { StartupReconciler } from '../startup-reconciliation.ts'
import {
  bindRuntimeRequest,
  codeOf,
  executeAssistantRuntimeReferenceRequestV1,
  type ReferenceStorage,
  runtimeIpcFailureStatus,
} from './command-binding.ts'
import type { ExecuteCommand, Outcome } from './commands.ts'
import type { ProjectionNotices } from './notices.ts'
import { createProviderCanvasCommands, isProviderCanvasCommand } from './provider-canvas-commands.ts'
import type { ReadProjection } from './projection-reader.ts'
import { beginAssistantSendDiagnostic, type CaptureSend } from './send-diagnostic.ts'

const REQUEST_INVALID = 'ASSISTANT_RUNTIME_IPC_REQUEST_INVALID'
/**
 * Bounds the notices sent after reconciliation; threads further down the list get none.
 */
const MAX_NOTICED_THREADS = 200

export const cleanAssistantRuntimeIpcRequestV1 = createRuntimeCommandReader(REQUEST_INVALID)

/**
 * Accepts an object with canvasScope as its exact content; anything else fails with the same code
 * as a malformed command.
 */
export function cleanAssistantRuntimeIpcSubscriptionV1(value: unknown): CanvasScope {
  const label = 'assistant runtime subscription'
  return canvasScope(snapshotExact(value, ['canvasScope'], { code: REQUEST_INVALID, label }).canvasScope)
}

export interface RuntimeChannelNeeds {
  readonly registrar: Pick<Registrar, 'handle'>
  readonly router: OwnedRuntimeRouter
  readonly canvasStorageRuntime: ReferenceStorage | undefined
  readonly execute: ExecuteCommand
  readonly readProjection: ReadProjection
  readonly notices: ProjectionNotices
  readonly modelTaskRuntime: Pick<ModelTaskRuntime, 'subscribeProgress'> | null
  readonly startupReconciler: StartupReconciler | null
  readonly captureSendDiagnostic?: CaptureSend
  readonly providerCanvas?: ProviderCanvasOwner
  /** After a page has opened a canvas or opened it anew. */
  readonly onBound?: (event: PageEvent, binding: BindResult) => void
}

/** The one way in which a page drives the assistant of the canvas that it shows. */
export function registerAssistantRuntimeIpc(needs: RuntimeChannelNeeds): { readonly dispose: Release } {
  const { registrar, router, execute, readProjection, notices, startupReconciler, onBound } = needs
  const disposals = createDisposalStore()
  /** Pages that this channel has to forget when they go away. */
  const watched = new Set<number>()
  /** Canvases whose earlier work has been looked at in this process, or is. */
  const reconciled = new Set<string>()
  let isDisposed = false
  const providerCanvas = createProviderCanvasCommands(needs.providerCanvas, notices)

  // Listeners are set once for each page id, however many commands it sends, or they would pile up
  // on the sender.
  function watch({ sender }: PageEvent): void {
    if (watched.has(sender.id)) return
    watched.add(sender.id)
    const forget = () => {
      notices.unsubscribe(sender.id)
      router.revokeSender(sender)
    }
    sender.on('navigation', ({ isMainFrame, isSameDocument }) => {
      // Same-document navigation and child frames leave the page's script running, so its
      // subscription and binding stay. A new main document has neither and must open the canvas
      // again.
      if (isMainFrame && !isSameDocument) forget()
    })
    // The id stays in watched after a crash, because the listeners are still on the sender and
    // serve it if it loads again.
    sender.on('crashed', forget)
    sender.on('destroyed', () => {
      forget()
      watched.delete(sender.id)
    })
  }

  async function reconcile(scope: CanvasScope): Promise<void> {
    // An async function runs at once up to its first await. Giving up the turn here keeps the
    // reconciliation out of the command that opened the canvas.
    await nextTurn()
    // The channel may have been disposed during that turn.
    if (isDisposed) return
    const report = ({ scope: run, reason }: { readonly scope: RunScope; readonly reason: string }) =>
      notices.invalidate({
        scope: threadScopeOf(run),
        runId: run.runId,
        reason: reason === 'terminal' ? 'run' : 'recovery',
      })
    await startupReconciler!.reconcileCanvas({ canvasScope: scope, onProgress: report })
    // Read after the reconciliation, so the notices name the runs that are active now and not
    // those from before.
    const { threads } = await router.threadStore.openCanvas({ canvasScope: scope })
    const changed = threads.slice(0, MAX_NOTICED_THREADS).map(({ scope: thread, activeRunId }) => ({
      scope: thread,
      ...(activeRunId && { runId: activeRunId }),
      reason: 'recovery',
    }))
    await notices.emit(scope, changed)
  }

  /** Once for each canvas: this process leaves nothing half done that its runtimes do not know of. */
  function scheduleStartupReconciliation(scope: CanvasScope): void {
    const key = scopeDigest(scope)
    if (!startupReconciler || isDisposed || reconciled.has(key)) return
    // Marked before the work starts, so a second opening during it does not begin another. A
    // failure takes the mark away, and the next opening tries again.
    reconciled.add(key)
    reconcile(scope).catch(() => void reconciled.delete(key))
  }

  async function announce({ thread, run, canvasScope: canvas, isRead }: Outcome): Promise<void> {
    // Reads changed nothing, and an outcome without a thread, such as that of an import, has
    // nothing to name in a notice.
    if (isRead || !thread) return
    const notice = { scope: thread, ...(run && { runId: run.runId }), reason: 'run' }
    // The command is done by now, so a canvas that cannot be opened must not turn it into a
    // failure. The notice then goes the way that needs no stored revision.
    await notices.emit(canvas, [notice]).catch(() => notices.invalidate(notice))
  }

  async function runCommand(event: PageEvent, raw: unknown): Promise<RuntimeAnswer<RuntimeCommandType>> {
    const diagnostic = beginAssistantSendDiagnostic({ capture: needs.captureSendDiagnostic, event })
    try {
      const command = cleanAssistantRuntimeIpcRequestV1(raw)
      diagnostic.prepared(command)
      // Before the binding, so that a page which goes away while it is being bound is already
      // listened to.
      watch(event)
      const [binding] = await bindRuntimeRequest(router, event, command)
      // Only opening a canvas sets off the reconciliation; other commands bind the page as well
      // but leave earlier work alone.
      if (command.type === 'open-canvas' && binding) {
        onBound?.(event, binding)
        scheduleStartupReconciliation(command.canvasScope)
      }
      // A page without a number is none.
      const claimantId = providerCanvas.claimantIdOf(event)
      diagnostic.references()
      // These commands have no entry in the handler table of execute, so they must branch off
      // before it.
      if (isProviderCanvasCommand(command)) {
        const answer = await providerCanvas.execute(event, command, claimantId)
        // ok is set after the owner's fields, so nothing in the answer can override it.
        return Object.freeze({ ...answer, ok: true }) as unknown as RuntimeAnswer<RuntimeCommandType>
      }
      const outcome = await executeAssistantRuntimeReferenceRequestV1({
        canvasStorageRuntime: needs.canvasStorageRuntime,
        event,
        request: command,
        // The context is made by the surrounding call and exists only for this execution; it goes
        // to the handler and not into the outcome.
        execute(context) {
          diagnostic.execution()
          return execute(command, context)
        },
      })
      // Comes before the projection is read. The number given to this notice is then counted in
      // the projection's revision, and the page does not take its own change for a later one.
      await announce(outcome)
      const projection = await readProjection(outcome)
      return Object.freeze({ ok: true, status: outcome.status, projection }) as RuntimeAnswer<RuntimeCommandType>
    } catch (error) {
      diagnostic.failed(error)
      const code = codeOf(error)
      // An error without a code is reported under a general reason; its message is not passed to
      // the page, only to the diagnostic.
      const reasonClass = code || 'assistant-runtime-request-invalid'
      return Object.freeze<RuntimeFailure>({ ok: false, status: runtimeIpcFailureStatus(code), reasonClass })
    }
  }

  disposals.add(registrar.handle(ASSISTANT_OWN_CHANNELS.runtimeCommand, runCommand))
  disposals.add(
    registrar.handle(ASSISTANT_CHANNELS.subscribeAssistantRuntime, (event, subscription) => ({
      ok: notices.subscribe(event, cleanAssistantRuntimeIpcSubscriptionV1(subscription)),
    })),
  )
  disposals.add(
    registrar.handle(ASSISTANT_CHANNELS.unsubscribeAssistantRuntime, ({ sender }) => {
      notices.unsubscribe(sender.id)
      return { ok: true }
    }),
  )
  // A runtime may be missing or offer no progress, and then there is nothing to end. Progress goes
  // through invalidate, which does not open the canvas, since it can come often while a run works.
  const stopListening = needs.modelTaskRuntime?.subscribeProgress?.((progress) => notices.invalidate(progress))
  if (stopListening) disposals.add(stopListening)
  disposals.add(notices.dispose)
  disposals.add(providerCanvas.dispose)
  return Object.freeze({
    dispose() {
      // Set first, so a reconciliation that still waits for its turn stops, and no new one is
      // scheduled.
      isDisposed = true
      disposals.dispose()
    },
  })
}
