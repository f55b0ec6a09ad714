import type { CloudInputCapabilities } from '#shared/models/cloud/model-binding.ts'
import type { CatalogCapability, CatalogProtocols } from '#shared/models/cloud/model-catalog.ts'
import type { CloudModelSpec } from '#shared/models/cloud/model-specs.ts'
import type { GenerationRunCapability, RunInputProfile } from '#shared/models/protocols/run-v2/capability.ts'

export interface Spec extends CloudModelSpec {
  readonly billingMode: 'fixed' | 'duration' | 'character' | 'token'
  /** Not published. Pictures: the side of a square of their area. Video: the shorter side. */
  readonly side?: number
}

export interface Line {
  readonly id: string
  readonly name: string
  readonly specs: readonly Spec[]
}

export interface InputSlot {
  readonly id: string
  readonly accepts: readonly ('image' | 'video' | 'audio')[]
  readonly maxAssets: number
  readonly required?: true
  readonly requiresPublicUrl: true
}

export interface CapabilityProfile {
  readonly inputSlots: readonly InputSlot[]
  readonly features?: readonly string[]
  readonly constraints?: readonly { readonly type: 'mutually_exclusive'; readonly features: readonly string[] }[]
}

/** The first line and the first spec are the defaults. */
export interface Model {
  readonly id: string
  readonly title: string
  readonly description: string
  readonly capability: CatalogCapability
  readonly badges?: readonly string[]
  readonly taskTypes: readonly string[]
  /** A model has either specs of its own, or lines among which the user chooses. */
  readonly specs?: readonly Spec[]
  readonly lines?: readonly Line[]
  readonly capabilityProfile?: CapabilityProfile
  readonly inputCapabilities?: CloudInputCapabilities
  readonly contextTokens?: number
  /** Also answers the turns of an assistant task. */
  readonly takesModelTurns?: true
  /** Answers a run with four candidates and their grid. */
  readonly makesGrid?: true
  /** Also takes media runs of protocol v1. The canvas runs such a model on the first path. */
  readonly takesMediaRuns?: true
  /** Also takes image runs, of both versions. */
  readonly takesImageRuns?: true
  /** What a model of run protocol v2 accepts and delivers. */
  readonly inputProfiles?: readonly RunInputProfile[]
  /**
   * The capability of a model that does not run on the first path. A client whose protocols
   * get `undefined` here is not shown the model.
   */
  readonly generationRun?: (protocols: CatalogProtocols) => GenerationRunCapability | undefined
}

export const slot = (id: string, kind: InputSlot['accepts'][number], maxAssets: number): InputSlot => ({
  id,
  accepts: [kind],
  maxAssets,
  requiresPublicUrl: true,
})

export const FRAME_AND_REFERENCE_SLOTS: readonly InputSlot[] = [
  slot('first_frame', 'image', 1),
  slot('last_frame', 'image', 1),
  slot('image_reference', 'image', 4),
  slot('video_reference', 'video', 1),
  slot('audio_reference', 'audio', 1),
]

/** The editor asks for two pictures in the mode of first and last frame, so a lone first frame is a model's only slot. */
export const FIRST_FRAME_ALONE: CapabilityProfile = {
  features: ['audio_output'],
  inputSlots: [{ ...slot('first_frame', 'image', 1), required: true }],
}
