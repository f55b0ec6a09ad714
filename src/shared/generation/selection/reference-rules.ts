import type { ReferenceModel } from '#shared/canvas/connections/model-needs.ts'
import { createReferenceRules } from '#shared/canvas/connections/reference-rules.ts'
import { checkVideoReferenceAdmission } from '../capabilities/video-references.ts'
import { findUniqueImageReferenceCount } from './image-selection.ts'

/** The canvas's rules for links into generation nodes, judged by what the models accept. */
export const referenceRules = createReferenceRules<ReferenceModel>({
  checkVideoReferenceAdmission,
  findUniqueImageReferenceCount,
})
