/*
 * Binds the functions that change and read the shown canvas to one host, so that callers need to
 * pass only their request. The first table hands prepared work to the gateway's change functions
 * together with the host and the capture function, and takes an action back through the gateway.
 * The second reads bindings, summaries and proof of earlier work. Both use the host and reader
 * they were given, and the draft is fetched anew when proof is read.
 */
import { createMediaCatalogReader } from '#shared/assistant/capabilities/frozen-descriptor.ts'
import { type CreationIdentity, findCreation } from '#shared/assistant/plans/creation-readback.ts'
import { createAssistantCanvasMutationProofV2 } from '#shared/assistant/plans/mutation-proof.ts'
import { DIGEST_PORTS } from '#shared/assistant/plans/plan-checks.ts'
import type { MutationIntent } from '#shared/assistant/plans/types.ts'
import { orNull } from '#shared/kit/records.ts'
import { buildActionCanvasBinding, readActionReceiptEvidence } from '../engine/targets/action-context.ts'
import { buildAssistantCanvasContext, buildCanvasBinding } from '../gateway/capture/canvas-binding.ts'
import type { CanvasReader } from '../gateway/capture/canvas-reader.ts'
import { createCloudCaptures } from '../gateway/capture/cloud-captures.ts'
import { readAssistantCanvasQueryBindingV2 } from '../gateway/capture/query-binding.ts'
import { buildSafeCanvasSummary } from '../gateway/capture/safe-summary.ts'
import { runPreparedAssistantSelectedLayout } from '../gateway/changes/arrange-selection.ts'
import { runPreparedAssistantNodeCreation } from '../gateway/changes/create-node.ts'
import { readAssistantCreationReadbackV2 } from '../gateway/changes/creation-readback.ts'
import { runAssistantMainNodeMutation } from '../gateway/changes/main-mutation.ts'
import {
  runPreparedAssistantMutationPlanV2,
  runPreparedAssistantTableCreationV2,
} from '../gateway/changes/provider-mutation.ts'
import type { AssistantCanvasHost, CanvasRuntimeGateway, UndoTransitionResult } from '../gateway/types.ts'

export interface CanvasAccessNeeds {
  readonly host: AssistantCanvasHost
  readonly gateway: Pick<CanvasRuntimeGateway, 'undoAuthorizedTransition' | 'workflowScopeKey'>
  /**
   * lookAtSaved is not called here, but the whole reader is handed to createCloudCaptures.
   */
  readonly reader: Pick<CanvasReader, 'capture' | 'look' | 'lookAtSaved'>
}

/**
 * The scope key is left out because the change table fills it in from the gateway.
 */
type UndoRequest = Omit<Parameters<CanvasRuntimeGateway['undoAuthorizedTransition']>[0], 'workflowScopeKey'>
type ScopeOfCanvas = { readonly workflowScopeKey: string }

/**
 * Made once when the module loads and shared by all read tables.
 */
const { readDraft } = createAssistantCanvasMutationProofV2(DIGEST_PORTS)

/** What was planned elsewhere is carried out on the shown canvas, and taken back. */
export function createAssistantCanvasChangeTable({ gateway, host, reader: { capture } }: CanvasAccessNeeds) {
  return {
    // The argument is unknown and is passed on as it came; nothing is checked at this level. The
    // same holds for the other run functions.
    runPreparedAssistantNodeCreation: (claimed: unknown) => runPreparedAssistantNodeCreation(host, capture, claimed),
    runPreparedAssistantTableCreationV2: (claimed: unknown) =>
      runPreparedAssistantTableCreationV2(host, capture, claimed),
    runPreparedAssistantMutationPlanV2: (claimed: unknown) =>
      runPreparedAssistantMutationPlanV2(host, capture, claimed),
    runAssistantMainNodeMutation: (plan: unknown) => runAssistantMainNodeMutation(host, capture, plan),
    runPreparedAssistantSelectedLayout: (request: unknown) =>
      runPreparedAssistantSelectedLayout(host, capture, request),
    // The key stands after the spread, so the gateway's own scope wins even if a request carries
    // one at run time.
    undoAssistantCanvasAction: (request: UndoRequest): UndoTransitionResult =>
      gateway.undoAuthorizedTransition({ ...request, workflowScopeKey: gateway.workflowScopeKey }),
  }
}

/** The shown canvas as it is read for a task, and the proof of what was done on it. */
export function createAssistantCanvasReadTable({ host, reader }: Omit<CanvasAccessNeeds, 'gateway'>) {
  const { capture, look } = reader
  // One catalogue reader serves both names of the query binding reader for as long as the table
  // lives.
  const readCatalogue = createMediaCatalogReader()
  // Gives null when the host offers no scope or shows a canvas other than the one asked for, so a
  // late request is not answered from the wrong canvas.
  const shownScope = (workflowScopeKey: string) => {
    const scope = host.getAssistantCanvasScope?.()
    return scope?.workflowScopeKey === workflowScopeKey ? scope : null
  }
  const readQueryBinding = (request: Parameters<typeof readAssistantCanvasQueryBindingV2>[2]) =>
    readAssistantCanvasQueryBindingV2(host, readCatalogue, request)
  // getDraft is called inside the function, so the proof is sought on the canvas as it is at the
  // moment of reading. The same reader is offered under two names below, as are readMutation and
  // readQueryBinding.
  const readCreation = (creation: CreationIdentity) => findCreation(host.getDraft(), creation)
  const readMutation = (plan: MutationIntent) => orNull(() => readDraft(host.getDraft(), plan))

  return {
    readAssistantCanvasActionContext(workflowScopeKey: string) {
      const scope = shownScope(workflowScopeKey)
      // A scope that is not shown comes back as null, without a binding being built.
      return scope && buildActionCanvasBinding(host, scope, {})
    },
    readAssistantCanvasMutationBindingV2(workflowScopeKey: string, withPreservedScene = false) {
      const captured = capture(host, workflowScopeKey)
      // Nothing captured gives undefined here, whereas the action context above gives null;
      // callers have to tell the two apart if they compare strictly.
      return captured ? buildCanvasBinding(captured, withPreservedScene) : undefined
    },
    // The action is wrapped in an object because the evidence reader expects it as a field; here
    // the execution key is what identifies it.
    readAssistantExecutionReceiptEvidence: (action: { readonly executionKey?: string }) =>
      readActionReceiptEvidence(host.getDraft(), { action }),
    captureAssistantCanvasQueryInputV2: createCloudCaptures(reader),
    captureAssistantMainCanvasContext({ workflowScopeKey }: ScopeOfCanvas) {
      // One look serves both results, so the summary and the catalogue facts describe the same
      // state.
      const captured = look(workflowScopeKey)
      const summary = buildSafeCanvasSummary(buildAssistantCanvasContext(captured))
      return { summary, mediaCatalogFacts: captured.mediaCatalogFacts }
    },
    // Returns the look itself without a check for null; a scope that is not shown makes it throw.
    captureAssistantMainCanvasQueryInput: ({ workflowScopeKey }: ScopeOfCanvas) => look(workflowScopeKey),
    readAssistantMainCanvasQueryBinding: readQueryBinding,
    readAssistantCanvasQueryBindingV2: readQueryBinding,
    readAssistantMainMutation: readMutation,
    readAssistantMutationPlanReadbackV2: readMutation,
    readAssistantMainCreationReadback: readCreation,
    readAssistantTableCreationReadbackV2: readCreation,
    readAssistantCreationReadbackV2: (creation: Parameters<typeof readAssistantCreationReadbackV2>[1]) =>
      readAssistantCreationReadbackV2(host, creation),
  }
}
