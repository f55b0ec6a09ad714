import { deepFreeze } from '#shared/kit/canonical-json.ts'
import type { MutationDetail } from '../../plans/mutation-operation.ts'
import { fail, sameCanonical } from '../../schema/fields.ts'
import { misfit } from '../../schema/run-records.ts'
import type { ProviderStartDescriptor } from '../../types.ts'
import { project } from '../queries/details.ts'
import { sealedReferenceOf } from '../queries/pages.ts'
import { isDetailsQuery } from '../queries/preparation.ts'
import {
  type DetailSeal,
  isDetailSeal,
  type OpenedRead,
  readRecordsOf,
  type RunView,
  type SealedReference,
  toolsOf,
} from '../queries/read-records.ts'

/** The node that a change names, in the capture that the change rests on. */
export interface DetailedNode {
  readonly current: RunView
  readonly start: ProviderStartDescriptor | undefined
  readonly sourceReference: SealedReference
  /** Of the change: what was read later was not known to it. */
  readonly requestSequence: number
  readonly nodeRef: unknown
}

interface AnsweredDetails {
  readonly opened: OpenedRead
  readonly sealed: DetailSeal
}

/** The answers that the model has got of the node, as their records say. */
export function answeredDetailsOf(node: Omit<DetailedNode, 'start'>): readonly AnsweredDetails[] {
  const { current, nodeRef, requestSequence, sourceReference } = node
  return toolsOf(current).flatMap((tool) => {
    const { acknowledgement, opened, sealed } = readRecordsOf(tool)
    const isAnswer =
      tool.requestSequence < requestSequence &&
      tool.executionState === 'succeeded' &&
      tool.submissionState === 'submitted' &&
      acknowledgement &&
      opened &&
      isDetailsQuery(opened.preparation) &&
      opened.preparation.request.nodeRef === nodeRef &&
      isDetailSeal(sealed) &&
      sameCanonical(sealed.sourceReference, sourceReference)
    return isAnswer ? [{ opened, sealed }] : []
  })
}

/** What the model knows of a node. Only the parts that it was shown can be changed. */
export function readAssistantMutationDetailEvidenceV2(node: DetailedNode): readonly MutationDetail[] {
  const details = answeredDetailsOf(node).map(({ opened, sealed }): MutationDetail => {
    const { localReferences, page } = project(node.current, opened, node.start)
    if (!sameCanonical(page, sealed.page)) misfit('mutation detail lost its original public page')
    return { reference: { ...sealedReferenceOf(sealed) }, page, localReferences }
  })
  if (details.length === 0) fail('IDENTITY_CONFLICT', 'node update requires acknowledged current node details')
  return deepFreeze(details)
}
