import type { QuerySource } from '#shared/assistant/query/types.ts'
import { graphObjectRef } from '#shared/assistant/plans/graph-reference.ts'
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import {
  type CanvasQueryReferences,
  restoreAssistantCanvasQueryReferencesV2,
} from '#main/assistant/context/query-references.ts'
import { cleanAssistantCanvasQuerySourceV2 } from '#main/assistant/context/query-source.ts'
import type { HarnessQueryCapture } from './types.ts'

export type PagedCapture = Pick<HarnessQueryCapture, 'descriptor' | 'references' | 'source'> & {
  readonly inventory: Omit<HarnessQueryCapture['inventory'], 'entries'>
}

export interface ReboundCapture {
  readonly source: QuerySource
  readonly references: CanvasQueryReferences
}

export function failPage(): never {
  throw codedError('HARNESS_QUERY_PAGE_UNCONFIRMED')
}

/** How tools name a node to the model. */
export const nodeRef = (scope: RunScope, nodeId: string): string => graphObjectRef(digest, scope, 'node', nodeId)

/** Checking a large canvas again costs more than reading it. Captures are immutable. */
const sources = new WeakMap<PagedCapture['source'], QuerySource>()

/** Of a capture that was checked when it was taken. */
export const keepCheckedSource = (source: QuerySource): void => void sources.set(source, source)

/** A capture as its run may read it, also one that the journal kept. */
export function rebindCapture(
  { descriptor, inventory, references: state, source }: PagedCapture,
  scope: RunScope,
): ReboundCapture {
  if (canonicalJson(inventory.scope) !== canonicalJson(scope)) failPage()
  const { captureId, queryScope, readAt, expiresAt } = inventory
  const { recordDigest } = state
  const references = restoreAssistantCanvasQueryReferencesV2(state, { scope, captureId, recordDigest })
  const options = { descriptor, references, scope: queryScope, readAt, expiresAt }
  const known = sources.get(source) ?? cleanAssistantCanvasQuerySourceV2(source, options)
  sources.set(source, known)
  return { source: known, references }
}
