/*
 * Turns the envelope of a claimed canvas action into a pair of functions, one that makes the
 * change and one that proves it from a draft. readClaimedChange first compares the intent's digest
 * with the one named by the envelope, then picks a reader by schema. The reader closes over the
 * intent, so both functions speak of the same action. Nothing is written while reading; the canvas
 * changes only when run is called.
 */
import {
  CANVAS_EXECUTION_INTENT,
  canvasExecutionIntentCoreV1,
  type ClaimedEnvelope,
  type ProviderCallIdentity,
} from '#shared/assistant/formats/provider-canvas.ts'
import {
  buildAssistantCanvasMutationVerifiedReportV2,
  createAssistantCanvasMutationProofV2,
} from '#shared/assistant/plans/mutation-proof.ts'
import { DIGEST_PORTS } from '#shared/assistant/plans/plan-checks.ts'
import { readProviderMutationIntent } from '#shared/assistant/provider/mutation-intent.ts'
import { readProviderTableCreateIntent } from '#shared/assistant/provider/table-intent.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { literal, orNull, refuseBare } from '#shared/kit/records.ts'
import { asRecord, asText, pickMembers, type UnknownRecord } from '#shared/kit/values.ts'
import { type CanvasTools, type Made, madeOf } from './canvas-tools.ts'
import { type CreationIntent, proveCreation } from './creation-proof.ts'

/** A change that this page has claimed: how it is made, and what proves that it was made. */
export interface ClaimedChange {
  /**
   * "busy" means the change is still to be made and run may be called again, as makeChange does
   * with a function of this shape.
   */
  readonly run: () => Made | 'busy'
  /** What a verified report says beside its head. */
  readonly prove: (draft: CanvasDraft) => UnknownRecord | null
}

/**
 * These members tie an intent to one provider call: they go into the digest that readNewNode
 * recomputes.
 */
const CALL = ['requestId', 'providerRunId', 'modelCallRef', 'toolCallId'] as const
const fail = refuseBare('CANVAS_ACTION_INTENT_INVALID')
const { readDraft, verifyReadback } = createAssistantCanvasMutationProofV2(DIGEST_PORTS)

/** What could not be built or placed was not written either. */
export function createNode(
  { facade, readDraft: readCanvas }: CanvasTools,
  intent: CreationIntent,
  given: unknown,
): Made | 'busy' {
  const { configuration, content, kind, title } = asRecord(given)
  // The four members taken from the arguments come after the spread, so they win over members of
  // the same name in the intent.
  const request = { ...intent, configuration, content, kind, title, authorization: 'consumed' }
  try {
    return madeOf(facade.runPreparedAssistantNodeCreation(request))
  } catch (error) {
    // "refused" promises that nothing was written. If the node is on the canvas despite the error,
    // that would be untrue, so the error is passed on instead.
    if (readCanvas().nodes.some(({ id }) => id === intent.nodeIdentity)) throw error
    return { status: 'refused', reason: errorMessage(error, 'assistant-create-node-failed') }
  }
}

function readNewNode(tools: CanvasTools, envelope: ClaimedEnvelope): ClaimedChange {
  const given = asRecord(asRecord(envelope.execution).intent)
  // The digest cannot cover itself, and safeProjection is kept out of it too; everything else in
  // the intent goes into the recomputation.
  const { intentDigest, safeProjection: _words, ...core } = given
  const call = pickMembers(envelope as unknown as ProviderCallIdentity, CALL)
  literal(intentDigest, digest(CANVAS_EXECUTION_INTENT, canvasExecutionIntentCoreV1(core, call)), fail)
  const intent = given as unknown as CreationIntent
  return {
    run: () => createNode(tools, intent, given.arguments),
    prove: (draft) => proveCreation(draft, intent, 'create'),
  }
}

function readTable({ facade }: CanvasTools, envelope: ClaimedEnvelope): ClaimedChange {
  // The parsed intent serves the proof, while run hands the facade the intent as it came in the
  // envelope.
  const intent = readProviderTableCreateIntent(envelope.intent)
  return {
    run: () =>
      madeOf(facade.runPreparedAssistantTableCreationV2({ intent: envelope.intent, authorization: 'consumed' })),
    prove: (draft) => proveCreation(draft, intent, 'table'),
  }
}

function readMutation({ facade }: CanvasTools, envelope: ClaimedEnvelope): ClaimedChange {
  const intent = readProviderMutationIntent(envelope.intent)
  return {
    run: () =>
      madeOf(facade.runPreparedAssistantMutationPlanV2({ intent: envelope.intent, authorization: 'consumed' })),
    // A readback that fails to verify throws; orNull turns that into null, the same "no proof"
    // that the creations return.
    prove: (draft) =>
      orNull(() => ({
        ...buildAssistantCanvasMutationVerifiedReportV2(intent, verifyReadback(readDraft(draft, intent), intent)),
      })),
  }
}

interface ChangeKind {
  readonly protocol: string
  readonly toolOf: (envelope: ClaimedEnvelope) => string
  readonly read: (tools: CanvasTools, envelope: ClaimedEnvelope) => ClaimedChange
}

const CREATE_TOOL = 'tessary_canvas_create_node'

/** By the schema of the claimed envelope. */
export const CHANGE_KINDS: Readonly<Record<string, ChangeKind>> = {
  'assistant-provider-canvas-basic-claimed-v2': {
    protocol: 'assistant-provider-canvas-create-report-v2',
    toolOf: () => CREATE_TOOL,
    read: readNewNode,
  },
  'assistant-provider-canvas-table-claimed-v2': {
    protocol: 'assistant-provider-canvas-table-report-v2',
    toolOf: () => CREATE_TOOL,
    read: readTable,
  },
  'assistant-provider-canvas-mutation-claimed-v2': {
    protocol: 'assistant-provider-canvas-mutation-report-v2',
    // Unlike the two creations, a mutation names its tool in the intent itself.
    toolOf: ({ intent }) => asText(asRecord(intent).toolName),
    read: readMutation,
  },
}

/** Null for an intent that is not the one that was permitted. */
export const readClaimedChange = (tools: CanvasTools, envelope: ClaimedEnvelope): ClaimedChange | null =>
  orNull(() => {
    // The basic creation carries its intent inside execution, where readNewNode looks for it; the
    // table and mutation readers take it from the top of the envelope.
    const intent = asRecord(envelope.intent ?? asRecord(envelope.execution).intent)
    literal(intent.intentDigest, envelope.primitiveIntentDigest, fail)
    // A schema without an entry makes this call throw inside orNull, so the assertion does not
    // stand for an earlier check.
    return CHANGE_KINDS[envelope.schema]!.read(tools, envelope)
  })
