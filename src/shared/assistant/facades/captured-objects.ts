import { asRecord, asText, isOneOf } from '#shared/kit/values.ts'
import type { GraphBinding } from '../planners/graph-change-plan.ts'
import { objectsOf } from '../plans/mutation-undo.ts'
import { MUTATION_KINDS } from '../plans/plan-checks.ts'
import type { CapturedCanvas } from './types.ts'

type Captured = Pick<CapturedCanvas, 'draft' | 'querySource' | 'referenceOwner'>

/** The object of a key such as "node:" and its id, as the capture named it and as the file holds it. */
export function bindingOf({ draft, querySource, referenceOwner }: Captured, key: string): GraphBinding | null {
  const kind = key.slice(0, key.indexOf(':'))
  const id = key.slice(kind.length + 1)
  if (!isOneOf(kind, MUTATION_KINDS)) return null
  const entries: readonly { readonly privateId: string; readonly descriptor: object }[] = querySource[`${kind}s`]
  const descriptor = asRecord(entries.find(({ privateId }) => privateId === id)?.descriptor)
  const [queryRef, queryDigest] = [asText(descriptor[`${kind}Ref`]), asText(descriptor[`${kind}Digest`])]
  const expected = objectsOf(draft, kind).find((object) => object.id === id)
  if (!expected || !queryRef || referenceOwner.ref(kind, id) !== queryRef) return null
  return { kind, id, expected, queryRef, queryDigest }
}

/** The node that a model means; null when the capture holds it otherwise. */
export function bindingOfNode(
  captured: Captured & { readonly nodeRef: string; readonly nodeDigest: string },
): GraphBinding | null {
  const { nodeDigest, nodeRef, querySource } = captured
  const entry = querySource.nodes.find(({ descriptor }) => descriptor.nodeRef === nodeRef)
  return entry?.descriptor.nodeDigest === nodeDigest ? bindingOf(captured, `node:${entry.privateId}`) : null
}
