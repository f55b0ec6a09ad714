import { codedError } from '#shared/kit/errors.ts'
import { isOneOf, isRecord } from '#shared/kit/values.ts'
import type { VisibleGraphRef } from '../formats/references.ts'
import { MUTATION_KINDS, without } from './plan-checks.ts'
import type { DigestPorts, MutationKind } from './types.ts'

export { V2_INPUT_HANDLE_ID, V2_OUTPUT_HANDLE_ID } from '#shared/canvas/constants.ts'

type Digest = DigestPorts['digest']

/**
 * The name under which a run shows an object to the model. It is the same for one scope and one id, differs between
 * runs and does not show the id.
 */
export function graphObjectRef<Kind extends MutationKind>(
  digest: Digest,
  scope: unknown,
  kind: Kind,
  id: string,
): VisibleGraphRef<Kind> {
  if (!isOneOf(kind, MUTATION_KINDS)) throw codedError('MAIN_GRAPH_REFERENCE_KIND')
  const named = kind === 'node' ? { scope, nodeId: id } : { scope, id }
  return `${kind}-${digest(`assistant-main-visible-${kind}-ref-v1`, named)}`
}

/** Changes with every saved field of an object; selecting it changes nothing. */
export function graphObjectFactsDigest(digest: Digest, kind: MutationKind, facts: unknown): string {
  if (!isOneOf(kind, MUTATION_KINDS) || !isRecord(facts)) throw codedError('MAIN_GRAPH_FACTS_INVALID')
  return digest('assistant-main-graph-object-facts-v1', { kind, facts: without(facts, 'selected') })
}
