/*
 * Both readers take the scope from the strictly read plan, have `readSavedCanvas` open the
 * matching file, and let `outcomeFacade` judge the draft while that file is held open. A refused
 * draft, an unreadable plan and a file that moved all end as null, so a caller cannot tell these
 * cases apart. Nothing is kept between calls: each question goes to the file again.
 */
import { outcomeFacade } from '#shared/assistant/facades/outcome.ts'
import type { GenerationActionPlan } from '#shared/assistant/facades/types.ts'
import type { AssistantGenerationSavedExpectation, AssistantRunIdentity } from '#shared/assistant/generation/types.ts'
import { deepFreeze, digest } from '#shared/kit/canonical-json.ts'
import { orNull, refuseBare } from '#shared/kit/records.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { SenderEvent } from '#main/storage/grants/types.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { canvasOf, readSavedCanvas, type CanvasFileStorage } from './read-canvas.ts'

// What the saved canvas proves of a paid run: that its node is reserved, and that its result is on it.

const PROOF_SCHEMA = 'assistant-provider-canvas-generation-reservation-proof-v2'

export type ScopedGenerationPlan = GenerationActionPlan & { readonly scope: RunScope; readonly planDigest: string }

export interface GenerationReservationProof extends AssistantRunIdentity {
  readonly schema: typeof PROOF_SCHEMA
  readonly status: 'reserved'
  readonly planDigest: string
  readonly generationPlanDigest: string
  readonly nodeId: string
  readonly kind: MediaKind
  readonly workflowScopeKey: string
  readonly inputSignatureDigest: string
  /** Of the file that was read; it changes with each save, the reservation does not. */
  readonly savedDigest: string
}

const fail = refuseBare('ASSISTANT_SAVED_GENERATION_UNKNOWN')

/** `readPlan` reads a stored plan strictly. */
export function createAssistantCanvasGenerationStorageV2(
  storage: CanvasFileStorage,
  readPlan: (plan: unknown) => ScopedGenerationPlan,
) {
  return Object.freeze({
    // The outer `orNull` is there for `readPlan`, which runs before `readSavedCanvas` can apply
    // its own guard.
    readAssistantGenerationReservationV2: (page: SenderEvent, given: unknown) =>
      orNull((): GenerationReservationProof | null => {
        const actionPlan = readPlan(given)
        const { generationPlan, inputSignature, workflowScopeKey } = actionPlan.primitiveIntent
        const { executionRequestId, generationAttemptId } = generationPlan.executionIdentity
        // The proof is built inside the callback but gets out only after the file has been
        // verified again. A save during the check drops it.
        return readSavedCanvas(storage, page, actionPlan.scope, (canvas) => {
          const draft = canvasOf(canvas)
          if (!outcomeFacade.verifyCanvasV3AssistantGenerationReservedSavedV2({ draft, actionPlan })) return fail()
          // Two plans are named here: `planDigest` is that of the whole action plan,
          // `generationPlanDigest` that of the generation plan nested in its intent. The input
          // signature goes in as a digest only.
          return deepFreeze<GenerationReservationProof>({
            schema: PROOF_SCHEMA,
            status: 'reserved',
            planDigest: actionPlan.planDigest,
            generationPlanDigest: generationPlan.planDigest,
            nodeId: generationPlan.nodeId,
            kind: generationPlan.kind,
            workflowScopeKey,
            inputSignatureDigest: digest('assistant-generation-input-signature-v2', { inputSignature }),
            executionRequestId,
            generationAttemptId,
            savedDigest: canvas.fileDigest,
          })
        })
      }),
    // The draft is judged against the caller's `expected`; the plan serves only to give the scope,
    // so nothing here compares the two with each other.
    readAssistantGenerationOutcomeV2: (
      page: SenderEvent,
      given: unknown,
      expected: AssistantGenerationSavedExpectation,
    ) =>
      orNull(() =>
        readSavedCanvas(storage, page, readPlan(given).scope, (canvas) => {
          const draft = canvasOf(canvas)
          if (!outcomeFacade.verifyCanvasV3AssistantGenerationSavedOutcomeV2({ draft, expected })) return fail()
          // Digest and root path come from the same located file, so they belong together.
          return Object.freeze({ savedDigest: canvas.fileDigest, rootPath: canvas.context.rootPath })
        }),
      ),
  })
}
