/*
 * Finds the name of the tool behind an accepted call. The call's identity is cleaned and matched
 * against the stored process run, then its one tool record is matched by digest against the names
 * in the run's start descriptor. A foreign run gives SCOPE_MISMATCH; a missing or ambiguous match
 * gives INVALID.
 */
import {
  type AcceptedToolIdentity,
  cleanAssistantProviderAcceptedToolIdentityV2,
} from '../../records/tools/accepted-identity.ts'
import { getAssistantToolCapabilityV2 } from '../catalogue/catalogues.ts'
import type { AcceptedCallReads } from '../records/accepted-source.ts'
import { toolNameDigest } from '../records/tool-families.ts'
import { CATALOG_V2 } from '../schema/catalog-binding.ts'
import { sameCanonical } from '../schema/fields.ts'

const fail = (reason: 'SCOPE_MISMATCH' | 'INVALID'): never => {
  throw new Error(`ASSISTANT_PROVIDER_TOOL_DISPATCH_V2_${reason}`)
}

/** Which tool a call is for, from what the run accepted; the caller never says it. It grants nothing. */
export async function readAssistantProviderAcceptedDispatchV2(
  { providerProcessRuns }: { readonly providerProcessRuns: AcceptedCallReads },
  value: unknown,
): Promise<string> {
  const call: AcceptedToolIdentity = cleanAssistantProviderAcceptedToolIdentityV2(value)
  const { modelCallRef, providerRunId, requestId, scope, toolCallId } = call
  const run = await providerProcessRuns.read({ scope, requestId })
  if (run.status !== 'ok') return fail('SCOPE_MISMATCH')
  const { identity, tools, providerRunId: boundTo } = run.state
  // The read used only scope and requestId, so the model call and the provider run still have to
  // be compared.
  const isOwn =
    sameCanonical(identity.scope, scope) &&
    identity.requestId === requestId &&
    identity.modelCallRef === modelCallRef &&
    boundTo === providerRunId
  if (!isOwn) fail('SCOPE_MISMATCH')
  const start = await providerProcessRuns.readStartDescriptor({ scope, requestId })
  // Exactly one record may carry the id; none or two are refused.
  const [tool, ...otherTools] = tools.filter((each) => each.toolCallId === toolCallId)
  if (!tool || otherTools.length > 0 || start.status !== 'ok') return fail('INVALID')
  const { toolCatalogVersion, toolNames, modelCallRef: startedFor } = start.descriptor
  if (toolCatalogVersion !== CATALOG_V2 || startedFor !== modelCallRef) fail('INVALID')
  // The record holds only a digest of the name. The offered names are therefore digested in turn,
  // and just one that the catalogue knows may match.
  const [name, ...others] = toolNames.filter(
    (each) => getAssistantToolCapabilityV2(each) && toolNameDigest(each) === tool.nameDigest,
  )
  return name !== undefined && others.length === 0 ? name : fail('INVALID')
}
