/*
 * Builds the start descriptor of one run out of a fresh capability snapshot. Snapshot and
 * descriptor get the same scope, summary and mode, so the grant digest in the descriptor belongs
 * to the declarations and permissions that lie beside it.
 */
import { createAssistantProviderCapabilitySnapshotV2 } from '#main/assistant/cloud-agent/catalogue/tool-grants.ts'
import { cleanStartDescriptor } from '#main/assistant/cloud-agent/schema/start-descriptor.ts'
import type { ProviderStartDescriptor } from '#main/assistant/cloud-agent/types.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'

/** What a run on the cloud service is started with, given a page's summary that describes its nodes. */
export function startOf(scope: RunScope, safeCanvasSummary: unknown): ProviderStartDescriptor {
  const assistantModeId = 'low-risk-auto'
  // The descriptor holds declarations and grantDigest as toolDeclarations and toolGrantDigest, so
  // they are taken out here; what is left in binding goes in under its own names.
  const { actionPermissions, declarations, grantDigest, toolNames, ...binding } =
    createAssistantProviderCapabilitySnapshotV2({
      scope,
      safeCanvasSummary,
      assistantModeId,
      presentationEnabled: true,
    })
  const start = {
    ...binding,
    appId: 'app',
    modelId: 'model',
    taskType: 'assistant.chat',
    prompt: '画海',
    actionContract: '',
    toolDeclarations: declarations,
    toolNames,
    actionPermissions,
    safeCanvasSummary,
    assistantModeId,
    toolGrantDigest: grantDigest,
    modelCallRef: 'model-call',
  }
  return cleanStartDescriptor(start, scope)
}
