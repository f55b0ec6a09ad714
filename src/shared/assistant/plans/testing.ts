import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { CreationContext } from '../formats/creation-context.ts'
import { TOOL_SOURCE_SCHEMA, type ToolSource } from '../formats/tool-source.ts'
import { planIds, sealPlan } from './plan-checks.ts'
import { PROJECT_UNDO_POLICY } from './types.ts'

// Fixtures for tests and benchmarks.

export const PORTS = { digest, canonical: canonicalJson }
export const HEX = 'a'.repeat(64)
export const OTHER_HEX = 'b'.repeat(64)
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

export function testSource(toolName: string, args: UnknownRecord): ToolSource {
  const call = {
    schema: TOOL_SOURCE_SCHEMA,
    scope: {
      workspaceId: 'w',
      projectId: 'p',
      canvasId: 'c',
      workflowScopeKey: 'k',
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
  return { ...call, sourceDigest: digest(TOOL_SOURCE_SCHEMA, call) }
}

/** A sealed plan with the fields that all plans share. */
export function testPlan(
  schema: string,
  { toolName, args, prefix }: { readonly toolName: string; readonly args: UnknownRecord; readonly prefix: string },
  identityOf: (sourceDigest: string) => string,
  fields: UnknownRecord,
) {
  const source = testSource(toolName, args)
  return sealPlan(PORTS, {
    schema,
    source,
    binding: testContext(),
    ...planIds(prefix, identityOf(source.sourceDigest)),
    undoPolicy: PROJECT_UNDO_POLICY,
    undoSnapshotDigest: HEX,
    ...fields,
  })
}
