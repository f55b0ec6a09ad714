/*
 * Decides which tools the model is offered for one run, and from which of the two catalogues. A
 * new run is judged by its canvas summary alone, a continued one by the start descriptor stored
 * for its scope. That descriptor is read before anything is built, and it can only take the title
 * and prompt tools away. The settled facts then go to the matching builder in tool-grants.ts.
 */
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord } from '#shared/kit/values.ts'
import { CATALOG_V2 } from '../schema/catalog-binding.ts'
import type { ProviderStartDescriptor } from '../types.ts'
import {
  type CapabilitySnapshot,
  createAssistantProviderCapabilitySnapshotV2,
  createAssistantProviderLocalCapabilityGrantV1,
  type ToolGrant,
} from './tool-grants.ts'
import { PRESENT_PROMPT_TOOL_NAME, THREAD_TITLE_TOOL_NAME } from './tool-names.ts'

type StartDescriptorRead =
  | { readonly status: 'ok'; readonly descriptor: Pick<ProviderStartDescriptor, 'toolCatalogVersion' | 'toolNames'> }
  | { readonly status: 'missing' | 'corrupt' }

export interface ModelToolGrantInput {
  readonly scope: RunScope
  /** As the main process has cleaned it. */
  readonly safeCanvasSummary: unknown
  readonly assistantModeId: string
  readonly titleEligible: boolean
  readonly presentationEnabled: boolean
  readonly lifecycle: { readonly mode: string }
  readonly runtimeStore: {
    readonly providerProcessRuns?: {
      readonly readStartDescriptor?: (input: { readonly scope: RunScope }) => Promise<StartDescriptorRead>
    }
  }
}

/** A run that goes on keeps its catalogue, and gains no tool that its first call did not have. */
export async function selectAssistantModelToolGrantV2(
  input: ModelToolGrantInput,
): Promise<ToolGrant | CapabilitySnapshot> {
  const { assistantModeId, lifecycle, runtimeStore, safeCanvasSummary, scope } = input
  let { presentationEnabled, titleEligible } = input
  // Only the presence of the descriptor counts here; what it holds is read when the snapshot is
  // built.
  let isSecond = Boolean(asRecord(safeCanvasSummary).nodeCapabilityDescriptorV2)
  if (lifecycle.mode === 'continue') {
    // A store without a reader counts as 'missing', which leads to the first catalogue with both
    // flags as given.
    const started = (await runtimeStore.providerProcessRuns?.readStartDescriptor?.({ scope })) ?? { status: 'missing' }
    if (started.status === 'corrupt') throw new Error('ASSISTANT_MODEL_TOOL_CATALOG_UNAVAILABLE')
    // Replaces the answer taken from the summary: a run begun with the first catalogue stays there
    // even if its page now sends a V2 descriptor.
    isSecond = started.status === 'ok' && started.descriptor.toolCatalogVersion === CATALOG_V2
    if (started.status === 'ok') {
      const { toolNames } = started.descriptor
      // An eligible run whose stored names lack the title tool ends with false; one that is not
      // eligible stays false even if the name is listed.
      titleEligible &&= toolNames.includes(THREAD_TITLE_TOOL_NAME)
      presentationEnabled &&= toolNames.includes(PRESENT_PROMPT_TOOL_NAME)
    }
  }
  const facts = { safeCanvasSummary, assistantModeId, titleEligible, presentationEnabled }
  return isSecond
    ? createAssistantProviderCapabilitySnapshotV2({ scope, ...facts })
    : createAssistantProviderLocalCapabilityGrantV1(facts)
}
