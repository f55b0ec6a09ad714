/*
 * Builds sample data whose parts agree: a tool source with its digest, a sealed plan around that
 * source, and a canvas change with its receipt. testPlan calls testSource and derives the plan's
 * ids from the digest of the source. testChange works apart from these two: it compares two drafts
 * and uses that one list of changes for the intent, the undo record and the receipt.
 */
import { buildPostStateEvidence } from '#shared/canvas/assistant/post-state.ts'
import { upsertExecutionReceipt } from '#shared/canvas/assistant/receipt-writer.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { unique, type UnknownRecord } from '#shared/kit/values.ts'
import type { CreationContext } from '../formats/creation-context.ts'
import { TOOL_SOURCE_SCHEMA, type ToolSource } from '../formats/tool-source.ts'
import { CHANGES_DOMAIN } from './mutation-proof.ts'
import { createAssistantCanvasMutationUndoV1 } from './mutation-undo.ts'
import { diffMutationObjects } from './object-changes.ts'
import { planIds, sealPlan } from './plan-checks.ts'
import { type MutationIntent, PROJECT_UNDO_POLICY } from './types.ts'

// Fixtures for tests and benchmarks.

export const PORTS = { digest, canonical: canonicalJson }
export const HEX = 'a'.repeat(64)
export const OTHER_HEX = 'b'.repeat(64)
/**
 * Expects a single character; a longer string would make the part after the dash longer than 64.
 */
export const nodeRef = (digit = '1') => `node-${digit.repeat(64)}`

export const testContext = (sceneRevision = 3): CreationContext => ({
  schema: 'assistant-canvas-creation-context-v1',
  scopeDigest: HEX,
  workflowScopeKey: 'k',
  interactionKind: 'idle',
  contentRevision: 1,
  geometryRevision: 1,
  sceneRevision,
  selectionRevision: 1,
  viewportDigest: HEX,
  placementDigest: HEX,
  preservedSceneDigest: HEX,
  nodeConfigurationSnapshotDigest: HEX,
  contextDigest: HEX,
})

export function testSource(toolName: string, args: UnknownRecord, workflowScopeKey = 'k'): ToolSource {
  const call = {
    schema: TOOL_SOURCE_SCHEMA,
    scope: {
      workspaceId: 'w',
      projectId: 'p',
      canvasId: 'c',
      workflowScopeKey,
      threadId: 't',
      runId: 'r',
    },
    localTurnId: 'turn',
    toolCallId: 'call',
    modelToolCallId: 'model-call',
    toolName,
    arguments: args as ToolSource['arguments'],
    goalRevision: 2,
    registryRevision: 'main-canvas-tools-v60',
    requestDigest: HEX,
    completionDigest: HEX,
    resultEventDigest: HEX,
  } as const
  // The digest is taken before it joins the object, so it doesn't cover itself. Other arguments or
  // another workflowScopeKey give another sourceDigest, which testPlan hands to identityOf.
  return { ...call, sourceDigest: digest(TOOL_SOURCE_SCHEMA, call) }
}

/** A sealed plan with the fields that all plans share. */
export function testPlan(
  schema: string,
  call: {
    readonly toolName: string
    readonly args: UnknownRecord
    readonly prefix: string
    readonly workflowScopeKey?: string
  },
  identityOf: (sourceDigest: string) => string,
  fields: UnknownRecord,
) {
  // Has to exist before the plan, since the ids are built from its digest.
  const source = testSource(call.toolName, call.args, call.workflowScopeKey)
  // fields is spread last, so a test can replace a shared value such as undoSnapshotDigest before
  // the plan is sealed.
  return sealPlan(PORTS, {
    schema,
    source,
    binding: testContext(),
    ...planIds(call.prefix, identityOf(source.sourceDigest)),
    undoPolicy: PROJECT_UNDO_POLICY,
    undoSnapshotDigest: HEX,
    ...fields,
  })
}

const undo = createAssistantCanvasMutationUndoV1(PORTS)

/** A planned change of the canvas with the receipt that proves it, under ids that end in `suffix`. */
export function testChange(
  before: CanvasDraft,
  after: CanvasDraft,
  { suffix = '', sceneRevision = 3 } = {},
): { draft: CanvasDraft; intent: MutationIntent } {
  const changes = diffMutationObjects(before, after)
  // actionTypes is fixed, whatever the drafts differ in. undoSnapshotDigest is computed from the
  // same drafts and changes that produce the undo record below, so the two belong together.
  const intent: MutationIntent = {
    actionId: `action${suffix}`,
    executionKey: `key${suffix}`,
    canvasTransactionId: `transaction${suffix}`,
    undoTransactionId: `undo${suffix}`,
    intentDigest: HEX,
    binding: { sceneRevision },
    actionTypes: ['v2_update_node'],
    changes,
    requiresConfirmation: false,
    undoPolicy: 'project-ledger-v1',
    undoSnapshotDigest: undo.snapshotDigest(before, after, changes),
    safeProjection: { summary: '改好了' },
  }
  const { actionId, actionTypes, executionKey } = intent
  const targets = unique(changes.map(({ id }) => id))
  // The receipt below adds two digests to this evidence, the intent's own and one of the changes
  // under CHANGES_DOMAIN, which tie it to this intent.
  const { evidence } = buildPostStateEvidence({ actionTypes, before, after, targetIds: targets })
  // Starts from the ledger of before, not of after. To chain changes, pass the returned draft as
  // the next before and choose another suffix, which keeps actionId and executionKey apart. An
  // object counts as created when its beforeDigest is null.
  const ledger = upsertExecutionReceipt(before.assistantTaskLedger, {
    now: 9,
    status: 'verified',
    proposalId: actionId,
    executionKey,
    expectedActionTypes: actionTypes,
    executedActionTypes: actionTypes,
    summaries: ['改好了'],
    targets,
    mutationUndo: undo.create(before, after, intent),
    verification: {
      status: 'verified',
      verifiedAt: 9,
      mutationCount: 1,
      actionTypes: ['v2_update_node'],
      changedTargets: targets,
      createdTargets: unique(changes.filter(({ beforeDigest }) => beforeDigest === null).map(({ id }) => id)),
      warnings: [],
      evidence: {
        ...evidence,
        assistantMutationIntentDigestV2: intent.intentDigest,
        assistantMutationChangesDigestV2: PORTS.digest(CHANGES_DOMAIN, changes),
      },
    },
  })
  // Copies after with the new ledger in place of its own, so the draft that was passed in keeps
  // its ledger.
  return { intent, draft: { ...after, assistantTaskLedger: ledger } }
}
