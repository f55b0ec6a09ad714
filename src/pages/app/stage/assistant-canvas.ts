/*
 * Connects one shown canvas to the assistant and builds the parts that read it, change it, undo
 * and answer requests. A request of the main process passes from `listen` to the handler and its
 * operations, and the result goes back over the bridge; capture queries take a similar way through
 * the reader. Camera, editors and image reports are registered later and kept in three variables,
 * which the parts reach through closures at the moment of use. Drafts meant for saving are read
 * only after the open editors have handed over their text.
 */
import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { UndoAction } from '#shared/assistant/undo/types.ts'
import { expectedScope } from '#shared/assistant/scopes/canvas-scope.ts'
import { CANVAS_KEYS, type RunScope } from '#shared/kit/runtime-scopes.ts'
import { type CanvasReader, createCanvasReader, settleCanvas } from '#pages/assistant/gateway/capture/canvas-reader.ts'
import { createCloudCaptures } from '#pages/assistant/gateway/capture/cloud-captures.ts'
import { createGenerationDeliveryRunner } from '#pages/assistant/gateway/generation/delivery-runner.ts'
import { createCanvasRuntimeGateway } from '#pages/assistant/gateway/gateway.ts'
import { createCanvasOperations } from '#pages/assistant/gateway/requests/canvas-operations.ts'
import { createMainCanvasRequestHandler } from '#pages/assistant/gateway/requests/request-handler.ts'
import type { SaveContext } from '#pages/assistant/gateway/requests/save-steps.ts'
import type { AssistantCanvasHost, CanvasRuntimeGateway } from '#pages/assistant/gateway/types.ts'
import { createUndoRunner, type UndoOutcome } from '#pages/assistant/gateway/undo/run-undo.ts'
import type { AssistantFocusCueController } from '#pages/canvas/core/focus/focus-cue-controller.ts'
import type { ModelCatalog } from '#pages/canvas/core/model-catalog.ts'
import type { EditorFlushes, WorkspaceHost } from '#pages/canvas/core/workspace-host.ts'
import type { ImageReports } from '#pages/canvas/document/presentation-confirmation.ts'
import type { ShownCanvas } from './shown-canvas.ts'

export interface AssistantCanvasNeeds {
  readonly bridge: Pick<
    DesktopBridge,
    | 'onAssistantMainCanvasRequest'
    | 'answerAssistantMainCanvasRequest'
    | 'claimAssistantMainCanvasRequest'
    | 'onAssistantCanvasQueryCaptureV2'
    | 'answerAssistantCanvasQueryCaptureV2'
  >
  readonly canvas: Pick<
    ShownCanvas,
    'autosave' | 'identity' | 'mountKey' | 'registerDraftFlush' | 'scopeKey' | 'session'
  >
  /** The `identityKey` of the canvas's project. */
  readonly getProjectKey: () => string
  /**
   * Asked again at each check, because the canvas can be left while a request is still waiting for
   * something.
   */
  readonly isShown: () => boolean
  /** The models that nodes can use. */
  readonly getModels: () => ModelCatalog
}

/**
 * Carries the same current check, draft reading and save that the undo runner and the request
 * operations receive, so a change made through it follows the same path to disk.
 */
export interface CanvasAccess extends SaveContext {
  readonly reader: CanvasReader
  /**
   * Null while no controller is registered.
   */
  readonly getController: () => AssistantFocusCueController | null
  /** Waits until the user is through with a gesture. */
  readonly settleBeforeWrite: () => ReturnType<CanvasRuntimeGateway['waitForGenerationIdle']>
}

/** One shown canvas as the assistant reaches it. The workspace lends it its camera and its editors. */
export interface AssistantCanvas extends Pick<WorkspaceHost, 'registerDraftFlush'> {
  readonly gateway: CanvasRuntimeGateway
  /** The canvas as a capture reads it. */
  readonly host: AssistantCanvasHost
  readonly undo: (action: UndoAction) => Promise<UndoOutcome>
  /** For whoever changes the canvas in the name of a run. */
  readonly access: CanvasAccess
  readonly registerAttention: (controller: AssistantFocusCueController) => () => void
  readonly registerImageReports: (reports: ImageReports) => () => void
  /** Takes requests of the main process until the answered function is called. */
  readonly listen: () => () => void
}

/**
 * Frozen because every canvas without a controller hands out this same object.
 */
const NO_INSETS = Object.freeze({ top: 0, right: 0, bottom: 0, left: 0 })

export function createAssistantCanvas(needs: AssistantCanvasNeeds): AssistantCanvas {
  const { bridge, canvas, getModels, getProjectKey, isShown } = needs
  const { autosave, identity, mountKey, scopeKey, session } = canvas
  let attention: AssistantFocusCueController | null = null
  let editors: EditorFlushes | null = null
  let imageReports: ImageReports | null = null
  // Without registered editors there is nothing to hand over, and the answer is an empty list.
  const flushCurrentDraft = () => editors?.writeBeside() ?? []

  // Put together at each call, so a different answer from `getProjectKey` counts at once.
  const getScope = () =>
    expectedScope({
      storageKind: identity.storageKind,
      canvasId: identity.canvasId,
      workflowScopeKey: scopeKey,
      projectIdentityKey: getProjectKey(),
    })
  // A key that the scope leaves undefined fits any canvas, while a key it names must equal the
  // shown one. One differing key is enough to refuse, and a canvas that is not shown refuses every
  // scope.
  const isCurrent = (scope: RunScope) => {
    const shown = getScope()
    return isShown() && CANVAS_KEYS.every((key) => scope[key] === undefined || scope[key] === shown[key])
  }
  // The flush has to come first: read the other way round, the draft would miss text that still
  // sits in an open editor.
  const prepareDraft = () => {
    flushCurrentDraft()
    return session.readDraft()
  }

  const delivery = createGenerationDeliveryRunner({
    bridge: session,
    flushCurrentDraft,
    workflowScopeKey: scopeKey,
    // Looks up the reports when the attempt happens. Attempts made while none are registered are
    // dropped here.
    onImageAttempt: (...attempt) => void imageReports?.beginAttempt(...attempt),
    onImageRuntimeApplied: (applied) => void imageReports?.trackRuntimeApplied(applied),
  })
  const gateway = createCanvasRuntimeGateway({
    bridge: session,
    delivery,
    flushCurrentDraft,
    runtimeKey: mountKey,
    workflowScopeKey: scopeKey,
  })
  // Size, insets and model lists are getters, so the frozen object still gives their present
  // values. Spreading it into another object would fix them at that moment. The freeze is shallow:
  // `current` of the clarification ref can still be set.
  const host = Object.freeze<AssistantCanvasHost>({
    getDraft: session.readDraft,
    prepareDraft,
    pendingTargetClarificationRef: { current: null },
    getCurrentCanvasTargetIds: () => [...session.sceneStore.getSnapshot().selection.nodeIds],
    getAssistantCanvasScope: () => (isShown() ? getScope() : null),
    getAssistantContextSource: gateway.captureContextSource,
    getAssistantContextProjection: gateway.captureContextProjection,
    getAssistantContextBinding: gateway.getCurrentContextBinding,
    // The scope key stands after the spread, so it replaces whatever key the request brings along.
    commitAuthorizedSceneDraft: (request) =>
      gateway.commitAuthorizedTransition({ ...request, workflowScopeKey: scopeKey }),
    get canvasSize() {
      const { height, width } = session.sceneStore.getSnapshot().viewport
      return { height, width }
    },
    get focusInsets() {
      return attention?.getFocusInsets() ?? NO_INSETS
    },
    getInsertionPoint: () => attention?.getVisibleInsertionPoint() ?? undefined,
    getViewport: () => session.readDraft().viewport,
    get audioModelOptions() {
      return getModels().audioModelOptions
    },
    get imageModelOptions() {
      return getModels().imageModelOptions
    },
    get videoModelOptions() {
      return getModels().videoModelOptions
    },
  })
  // A function instead of the value: `attention` is still null while these parts are being built.
  const getController = () => attention
  const settleBeforeWrite = () => settleCanvas({ gateway, getController })
  const saving = {
    // Asks only whether the canvas is still shown; comparing a request's scope is left to
    // `isCurrent`.
    assertCurrent() {
      if (!isShown()) throw new Error('the canvas has been left')
    },
    readDraft: prepareDraft,
    save: autosave.save,
  }
  const reading = { gateway, host, getController, ...saving }
  const reader = createCanvasReader(reading)
  const answerCapture = createCloudCaptures(reader)
  const handler = createMainCanvasRequestHandler({
    isCurrent,
    claim: bridge.claimAssistantMainCanvasRequest,
    settleBeforeWrite,
    operations: createCanvasOperations({ ...reading, isCurrent }),
  })

  return Object.freeze<AssistantCanvas>({
    gateway,
    host,
    undo: createUndoRunner({ gateway, settleBeforeWrite, ...saving }),
    access: Object.freeze({ reader, getController, settleBeforeWrite, ...saving }),
    // The flushes go to two places: the local variable serves the assistant's own reads, and
    // `canvas.registerDraftFlush` receives the same object. The release undoes both.
    registerDraftFlush(flushes) {
      editors = flushes
      const release = canvas.registerDraftFlush(flushes)
      return () => {
        // If editor B registers before A is released, the variable already holds B's flushes, and
        // A's late release must leave them there.
        if (editors === flushes) editors = null
        release()
      }
    },
    registerAttention(controller) {
      attention = controller
      return () => {
        // As with the editors, a late release must not remove a controller that has since taken
        // its place.
        if (attention === controller) attention = null
      }
    },
    registerImageReports(reports) {
      imageReports = reports
      return () => {
        if (imageReports === reports) imageReports = null
      }
    },
    listen() {
      // A capture without an answer sends nothing back, and a failure ends here instead of
      // becoming an unhandled rejection.
      const stopCaptures = bridge.onAssistantCanvasQueryCaptureV2((event) => {
        void answerCapture(event)
          .then((answer) => answer && bridge.answerAssistantCanvasQueryCaptureV2(answer))
          .catch(() => {})
      })
      const stop = bridge.onAssistantMainCanvasRequest((request) => {
        // An answer that does not arrive counts as none: the main process looks into the file.
        void handler
          .handle(request)
          .then(bridge.answerAssistantMainCanvasRequest)
          .catch(() => {})
      })
      // Both listeners go before the gateway is disposed, so no new event reaches a gateway that
      // has ended. Afterwards the gateway has no context binding.
      return () => {
        stop()
        stopCaptures()
        gateway.dispose()
      }
    },
  })
}
