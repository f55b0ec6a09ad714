/*
 * Sets out what the reference rules read from a model and which questions they leave to the model
 * selection rules, which are passed in as functions. It also gathers the fields of a model option
 * that decide its reference policy.
 */
import { resolveModelReferencePolicy, type ModelReferencePolicy } from '#shared/models/references/reference-policy.ts'
import type { CloudModelSpec } from '#shared/models/cloud/model-specs.ts'
import type { NodeModelOption } from '../nodes/model-options.ts'
import type { ReferenceItem } from '../resources/reference-items.ts'
import type { MediaKind } from '../types.ts'

/** What the reference rules themselves read of a model option. */
export interface ReferenceModel extends NodeModelOption {
  /**
   * Typed as unknown, so whoever reads the hints has to check their shape first.
   */
  readonly generationInputHints?: unknown
  readonly inputCapabilities?: unknown
}

export interface VideoReferenceSelection {
  readonly generateAudio?: boolean
  readonly inputMode?: string
  readonly lineId?: string
  readonly referenceMode?: string
  readonly specId?: string
}

/** What the reference rules ask of the model selection rules. */
export interface ReferenceModelNeeds<Model extends ReferenceModel> {
  /** Nothing when the hints cannot be read. */
  readonly findUniqueImageReferenceCount: (
    hints: unknown,
    specId: string,
    lineId: string | undefined,
  ) => number | null | undefined
  /**
   * The model may be undefined, so an implementation has to answer for a missing selection too.
   */
  readonly checkVideoReferenceAdmission: (request: {
    readonly model: Model | undefined
    readonly referenceItems: readonly ReferenceItem[]
    readonly selection: VideoReferenceSelection
  }) => { readonly status: 'allowed' | 'rejected'; readonly reason?: string }
}

export function referencePolicyOf(
  capability: MediaKind,
  { capabilityProfile, inputCapabilities }: ReferenceModel,
  selectedSpec: CloudModelSpec | undefined,
  inputMode?: string,
): ModelReferencePolicy {
  // The spec and input mode come from the caller, so one model can get different policies for
  // different selections.
  return resolveModelReferencePolicy({ capability, capabilityProfile, inputCapabilities, inputMode, selectedSpec })
}
