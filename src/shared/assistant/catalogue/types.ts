/*
 * Describes the two sides of the catalogue and the exchange between them. The snapshot holds
 * public models and specs under choice ids, while the bundle pairs that snapshot with private
 * models that keep the raw data behind the same ids. A request comes back with such ids and the
 * digest of its snapshot, and the answer is either a patch for the node or a reason for refusal.
 */
import type { PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import type { AudioResolution } from '#shared/generation/selection/audio-selection.ts'
import type { ImageResolution } from '#shared/generation/selection/image-selection.ts'
import type { VideoResolution } from '#shared/generation/selection/video-selection.ts'
import type { CloudModelSpec } from '#shared/models/cloud/model-specs.ts'
import type { ImageControls, ParameterDescriptor } from '#shared/models/inputs/input-profile.ts'
import type { ControlField } from '#shared/models/midjourney/image-controls.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'

// The models that the assistant may choose from. It sees only the snapshot, whose choice ids name no model or route.

export const MEDIA_SNAPSHOT_SCHEMA = 'assistant-safe-node-configuration-capabilities-v1'

interface PublicChoice {
  readonly choiceId: string
  readonly label: string
}

/** The image parameters that a spec offers, each with its fixed rule. */
export interface AssistantImageControls extends ImageControls {
  /**
   * Keyed by control, with each key optional: a parameter that is missing is one that the spec
   * does not offer.
   */
  readonly parameters: { readonly [Field in ControlField]?: ParameterDescriptor }
}

export interface PublicImageSpec extends PublicChoice {
  readonly aspectRatios: readonly string[]
  /**
   * Left out, not empty, when the model's hints give no controls for the spec.
   */
  readonly imageControls?: AssistantImageControls
}

export interface PublicVideoSpec extends PublicChoice {
  readonly aspectRatios: readonly string[]
  readonly durationIds: readonly string[]
  /**
   * Also true for specs that always have sound, so it does not promise that sound can be turned
   * off.
   */
  readonly canGenerateAudio: boolean
}

export interface AudioRange {
  readonly defaultValue: number
  readonly max: number
  readonly min: number
  readonly step?: number
}

export type AudioLanguage = 'auto' | 'zh' | 'en'
/**
 * The names equal the keys of the request, because the audio resolver uses them to index it.
 */
export type AudioField =
  | 'language'
  | 'voiceDescription'
  | 'voiceChoiceId'
  | 'formatChoiceId'
  | 'speed'
  | 'pitch'
  | 'volume'
export type AudioCapabilityKind = 'generate' | 'speech' | 'transcribe' | 'voice-clone' | 'voice-design'

/**
 * Merged beneath the request, so each value applies only where the request is silent. A voice
 * description has no default and can come only from the request.
 */
export interface AudioDefaults {
  readonly language?: AudioLanguage
  readonly voiceChoiceId?: string
  readonly formatChoiceId?: string
  readonly speed?: number
  readonly pitch?: number
  readonly volume?: number
}

export interface PublicAudioSpec extends PublicChoice {
  readonly capabilityKind: AudioCapabilityKind
  /**
   * A request that sets an audio field missing from this list is refused, even if its value would
   * be valid.
   */
  readonly fields: readonly AudioField[]
  readonly defaults: AudioDefaults
  readonly voices?: readonly PublicChoice[]
  readonly formats?: readonly PublicChoice[]
  readonly languages?: readonly AudioLanguage[]
  /**
   * Tells the assistant the limits. The check of a requested value uses the ranges in the private
   * `controls` instead, so the two must agree.
   */
  readonly ranges?: { readonly [Name in 'pitch' | 'speed' | 'volume']?: AudioRange }
}

export interface PublicModel<Spec> extends PublicChoice {
  /** Absent only for an audio model whose spec must always be named. */
  readonly defaultSpecChoiceId?: string
  readonly defaultSpecPolicy?: 'explicit-spec-v1'
  readonly specs: readonly Spec[]
}

/**
 * The two ids belong together, since a spec is looked up only within its model.
 */
interface ModelSelection {
  readonly modelChoiceId: string
  readonly specChoiceId: string
}
export interface ImageDefaultSelection extends ModelSelection {
  readonly aspectRatio: string
}
export interface VideoDefaultSelection extends ImageDefaultSelection {
  readonly durationId: string
  readonly generateAudio: boolean
}
export type AudioDefaultSelection = ModelSelection & AudioDefaults

export interface PublicKind<Spec, Selection> {
  readonly models: readonly PublicModel<Spec>[]
  /**
   * Absent when the preferred model is not among those offered. Each request must then name its
   * model.
   */
  readonly defaultSelection?: Selection
}

export interface AvailableMediaCatalog {
  readonly schema: typeof MEDIA_SNAPSHOT_SCHEMA
  /**
   * The literal flag tells the two catalogues apart; testing it is what lets the compiler reach
   * `kinds.image` and the others.
   */
  readonly available: true
  readonly kinds: {
    readonly image: PublicKind<PublicImageSpec, ImageDefaultSelection>
    readonly video: PublicKind<PublicVideoSpec, VideoDefaultSelection>
    readonly audio: PublicKind<PublicAudioSpec, AudioDefaultSelection>
  }
  readonly snapshotDigest: string
}

export interface UnavailableMediaCatalog {
  readonly schema: typeof MEDIA_SNAPSHOT_SCHEMA
  readonly available: false
  /**
   * Has no keys, so code that reads a kind without first testing `available` does not compile.
   */
  readonly kinds: Readonly<Record<never, never>>
  readonly reason: 'catalog-unavailable' | 'no-safe-default-route' | 'safe-summary-limit'
  /**
   * Present here too, but a request with this very digest is still refused, because availability
   * is tested first.
   */
  readonly snapshotDigest: string
}

export type SafeMediaCatalogSnapshot = AvailableMediaCatalog | UnavailableMediaCatalog

/** The lists of models that a page offers, from which both sides derive the same bundle. */
export interface MediaCatalogFacts {
  /**
   * The three names follow one pattern of kind plus `ModelOptions`, from which the default
   * configuration composes its key.
   */
  readonly imageModelOptions: readonly PageCatalogModel[]
  readonly videoModelOptions: readonly PageCatalogModel[]
  readonly audioModelOptions: readonly PageCatalogModel[]
}

export interface PrivateModel<Spec> {
  readonly choiceId: string
  readonly defaultSpecChoiceId?: string
  readonly defaultSpecPolicy?: 'explicit-spec-v1'
  /**
   * The line that was settled on when the model was built. Choice ids are derived from it together
   * with the model id, so it must stay the one with which they were made.
   */
  readonly lineId?: string
  /**
   * The same object as in the page's options, not a copy. Models are compared by identity, which a
   * clone would break.
   */
  readonly rawModel: PageCatalogModel
  readonly specs: readonly Spec[]
}

export interface PrivatePictureSpec<PublicSpec, Resolution> {
  readonly publicSpec: PublicSpec
  readonly rawSpecId: string
  readonly rawSpec: CloudModelSpec
  /**
   * The outcome of trying this spec from the starting values. Its selection fills in what a
   * request leaves out.
   */
  readonly resolved: Resolution
}

export interface PrivateAudioSpec {
  readonly publicSpec: PublicAudioSpec
  readonly rawSpec: CloudModelSpec
  readonly resolved: AudioResolution
  /**
   * Holds the raw voice and format options whose ids are matched against a request, and the ranges
   * for speed, pitch and volume.
   */
  readonly controls: AudioResolution['controls']
}

/** Never leaves its process. */
export interface MediaConfigurationBundle {
  readonly snapshot: SafeMediaCatalogSnapshot
  readonly imageModels: readonly PrivateModel<PrivatePictureSpec<PublicImageSpec, ImageResolution>>[]
  readonly videoModels: readonly PrivateModel<PrivatePictureSpec<PublicVideoSpec, VideoResolution>>[]
  readonly audioModels: readonly PrivateModel<PrivateAudioSpec>[]
}

/** The assistant's choice for a media node, by the choice ids of one snapshot. */
export interface NodeConfigurationRequest {
  /**
   * Must equal the digest of the snapshot built from the current lists, or the request is refused
   * before any id is looked up.
   */
  readonly snapshotDigest: string
  /**
   * Model and spec may each be left out. A spec named without a model is sought in the default
   * model.
   */
  readonly modelChoiceId?: string
  readonly specChoiceId?: string
  readonly aspectRatio?: string
  readonly durationId?: string
  readonly generateAudio?: boolean
  readonly voiceChoiceId?: string
  readonly formatChoiceId?: string
  /**
   * A plain string, since it is input not yet checked; the resolver accepts it only if the spec
   * lists it.
   */
  readonly language?: string
  readonly speed?: number
  readonly pitch?: number
  readonly volume?: number
  readonly voiceDescription?: string
  /**
   * This and the fields below it are image controls, checked together against those that the
   * chosen spec offers.
   */
  readonly imageWeight?: number
  readonly stylize?: number
  readonly chaos?: number
  readonly raw?: boolean
  readonly seed?: number
  readonly weird?: number
}

export interface ResolvedNodeConfiguration {
  readonly configurationDigest: string
  readonly kind: MediaKind
  /**
   * Raw fields for the node's data, already without absent values and frozen at the top level.
   */
  readonly patch: UnknownRecord
}

export type NodeConfigurationResolution =
  | {
      readonly status: 'resolved'
      readonly snapshot: SafeMediaCatalogSnapshot
      /**
       * Absent for a text node, and for a media node when no request was made and no default could
       * run.
       */
      readonly configuration?: ResolvedNodeConfiguration
    }
  | { readonly status: 'rejected'; readonly reason: string; readonly snapshot: SafeMediaCatalogSnapshot }
