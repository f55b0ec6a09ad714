/*
 * Supplies linked fixtures in which the later ones build on the earlier ones. The imagine profile
 * spreads the image profile, and the action profile spreads the imagine profile, so an edit to the
 * first reaches the others unless they override that member. The request body repeats the ids and
 * the revision of the image profile, and the two have to change together. Tests derive their
 * variants through a deep copy, which leaves the shared constants as they were for the next test.
 */
import type { ReferenceRule } from '../inputs/input-profile.ts'
import type { MjActionDraft } from '../midjourney/action-draft.ts'
import { NUMBER_CONTROLS } from '../midjourney/image-controls.ts'
import { DELIVERY, RUN_IDENTITY } from '../run-terms.ts'
import type { GenerationRunCapability, RunInputProfile } from './run-v2/capability.ts'
import type { RequestBody } from './run-v2/request-body.ts'
import type { ResultRole, ResultRule } from './run-v2/result-rules.ts'

// Small valid records of the run protocol for tests to change.

export const HEX = 'a'.repeat(64)

/** A copy with the member at a dotted path replaced, or removed by undefined. */
export function changed<Value>(value: Value, path: string, member: unknown): Value {
  // The JSON round trip accepts plain data only: members that are undefined vanish, and a Set or
  // Map would come back as an empty object. The copy is also not frozen, so members taken from
  // frozen constants can be replaced in it.
  const copy: Value = JSON.parse(JSON.stringify(value))
  const keys = path.split('.')
  // Taking the last key off first makes the walk below stop at the parent. For
  // 'limits.maxPollRequests' the walk follows 'limits' and the last key is 'maxPollRequests'.
  const last = keys.pop()!
  // Array positions work as keys too, as in 'resultProfile.0.min'. A path of one key leaves
  // nothing to walk, and the holder is the copy itself. A parent that does not exist ends in a
  // TypeError, because Reflect refuses a target that is not an object.
  const holder = keys.reduce((parent, key) => Reflect.get(parent, key), copy as object)
  // Null is stored like any other member; only undefined deletes.
  if (member === undefined) Reflect.deleteProperty(holder, last)
  else Reflect.set(holder, last, member)
  return copy
}

export const IMAGE_REFERENCE: ReferenceRule = {
  role: 'image_reference',
  min: 0,
  max: 2,
  mimeTypes: ['image/png'],
  maxBytes: 1_000_000,
  maxDurationMs: null,
  maxPixels: 16_000_000,
}

/**
 * The count serves as both min and max, so the rule asks for exactly that many images. Without
 * minPixels the spread adds nothing, and the member is absent rather than undefined.
 */
export function imageResult(role: ResultRole, count: number, minPixels?: number): ResultRule {
  const side = { min: 1, max: 4096 }
  const limits = {
    mimeTypes: ['image/png'],
    maxAssetBytes: 1_000_000,
    completeDecode: true,
    width: side,
    height: side,
    maxPixels: 16_000_000,
    aspectRatio: { mode: 'request', tolerancePermille: 10 },
    ...(minPixels && { minPixels }),
  } as const
  return { role, kind: 'image', min: count, max: count, limits }
}

/**
 * The totals follow from the reference rule: two references of at most 1,000,000 bytes give the
 * 2,000,000 in inputLimits.
 */
export const IMAGE_PROFILE: RunInputProfile = {
  id: 'image',
  modelId: 'painter',
  specId: 'standard',
  operation: 'image.generate',
  selection: { mode: 'auto' },
  parameterSchema: {
    aspectRatio: { type: 'enum', values: ['1:1'], default: '1:1' },
    imageCount: { type: 'enum', values: [1], default: 1 },
  },
  referenceRules: [IMAGE_REFERENCE],
  combinations: [],
  capacityPools: [],
  exclusions: [],
  inputLimits: { maxReferences: 2, maxTotalBytes: 2_000_000, allowEmptyPrompt: false, maxPromptUtf8Bytes: 30 },
  resultProfile: [imageResult('main', 1)],
  resultLimits: { maxAssets: 1, maxTotalAssetBytes: 5_000_000, maxTotalTextUtf8Bytes: 0 },
  capabilityRevision: 'r1',
  fundingContexts: ['standalone-generation-v1', 'model-task-v2'],
  limits: { maxCreateRequests: 1, maxPollRequests: 120, queueSeconds: 60, pollDeadlineSeconds: 60 },
  retention: { quoteSeconds: 60, resultSeconds: 600, statusSeconds: 600 },
}

/**
 * The imagine profile takes no references, so the weight for them is left out. Whatever else
 * NUMBER_CONTROLS holds flows into that profile by itself.
 */
const { imageWeight: _imageWeight, ...CONTROLS_WITHOUT_REFERENCES } = NUMBER_CONTROLS

/**
 * The four candidates of 1,000,000 bytes each stay within the inherited total of 5,000,000, so
 * only maxAssets has to rise with the count.
 */
export const IMAGINE_PROFILE: RunInputProfile = {
  ...IMAGE_PROFILE,
  id: 'imagine',
  imageControls: { protocol: 'mj-imagine-v4', resolution: '1K' },
  parameterSchema: {
    ...IMAGE_PROFILE.parameterSchema,
    ...CONTROLS_WITHOUT_REFERENCES,
    raw: { type: 'enum', values: [false, true], default: true },
  },
  referenceRules: [],
  inputLimits: { ...IMAGE_PROFILE.inputLimits, maxReferences: 0, maxTotalBytes: 1 },
  resultProfile: [imageResult('candidate', 4, 900_000)],
  resultLimits: { ...IMAGE_PROFILE.resultLimits, maxAssets: 4 },
}

/**
 * The spread must come first, so that the members after it win. Image controls are deleted in
 * favour of imageActions, and the parameters go back to the two of the image profile, without the
 * number controls and raw.
 */
export const ACTION_PROFILE: RunInputProfile = {
  ...changed(IMAGINE_PROFILE, 'imageControls', undefined),
  id: 'remix',
  imageActions: { protocol: 'mj-actions-v3', action: 'remix_strong', resolution: '1K' },
  parameterSchema: IMAGE_PROFILE.parameterSchema,
  inputLimits: { ...IMAGINE_PROFILE.inputLimits, allowEmptyPrompt: true },
}

export function capabilityOf(...inputProfiles: RunInputProfile[]): GenerationRunCapability {
  return {
    protocol: 'generation-run-v2',
    revision: 'r1',
    identity: RUN_IDENTITY,
    quoteRequired: true,
    delivery: DELIVERY,
    inputProfiles,
  }
}

/**
 * The prompt takes 6 bytes in UTF-8, well under the 30 that the image profile allows, and both
 * parameters use the single value that its schema offers.
 */
export const IMAGE_BODY: RequestBody = {
  protocol: 'generation-run-v2',
  appId: 'app',
  clientRunId: 'run-1',
  modelId: 'painter',
  specId: 'standard',
  profileId: 'image',
  capabilityRevision: 'r1',
  selection: { mode: 'auto' },
  fundingContext: { protocol: 'standalone-generation-v1' },
  input: { prompt: '海边', references: [], parameters: { aspectRatio: '1:1', imageCount: 1 } },
  budget: { currency: 'points', maxUserChargePoints: '1.5', maxCreateRequests: 1 },
}

/**
 * The source differs from the action profile on purpose of contrast: spec 'hd', ratio 3:2 and
 * resolution 2K against 'standard', 1:1 and 1K. A check that mixes up source and target therefore
 * shows. All four digests are the same HEX, so a test that needs them to differ has to change one.
 */
export const ACTION_DRAFT: MjActionDraft = {
  schema: 'mj-action-draft-v1',
  protocol: 'mj-actions-v3',
  action: 'remix_strong',
  origin: {
    schema: 'mj-action-source-v1',
    accountDigest: HEX,
    appId: 'app',
    taskId: 'task',
    resultDigest: HEX,
    assetId: 'second',
    sha256: HEX,
    role: 'candidate',
    index: 1,
  },
  promptMode: 'inherit',
  replaceAllowed: true,
  sourceSnapshotDigest: HEX,
  sourceImageProtocol: 'mj-imagine-v4',
  sourceModelId: 'painter',
  sourceSpecId: 'hd',
  sourceParameters: {
    aspectRatio: '3:2',
    imageCount: 1,
    stylize: 100,
    chaos: 0,
    raw: true,
    seed: -1,
    weird: 0,
    imageWeight: 1.25,
  },
  sourceReferenceCount: 1,
  sourceResolution: '2K',
}
