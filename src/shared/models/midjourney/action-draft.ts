/*
 * Builds, checks and stores the draft of a follow-up action. `fromReadback` turns an available
 * discovery into a draft that inherits the source's prompt, `editedPrompt` switches it to a
 * replaced prompt, and `encode` and `decode` carry it to and from the node's text. These paths all
 * pass through `clean`, which ties the fields to one another: the action protocol limits the image
 * protocol, which in turn decides the resolutions, ratios and controls. A failed check throws one
 * shared error code, whereas `preserve` checks nothing but type and length and doesn't throw.
 */
import { codedError } from '#shared/kit/errors.ts'
import {
  boolean,
  exactRecord,
  hex64,
  literal,
  matching,
  oneOf,
  orNull,
  safeInteger,
  text,
  type Fail,
} from '#shared/kit/records.ts'
import type { ImageProtocol, ImageResolution, ParameterValue } from '../inputs/input-profile.ts'
import { numberFits } from '../inputs/parameter-values.ts'
import {
  ACTION_ID_PATTERN,
  ACTION_PROTOCOL_TERMS,
  ACTION_PROTOCOLS,
  ACTIONS,
  promptModesOf,
  PROTOCOL_V1,
  sourceRoleOf,
  type ActionProtocol,
  type ImageAction,
  type PromptMode,
} from './image-actions.ts'
import { controlsOfRun, namesResolution, NUMBER_CONTROLS, ratiosFor } from './image-controls.ts'
import { RESOLUTIONS } from './image-output.ts'

// The action that an image node is about to run, kept in its `mjActionJson`.

export const SCHEMA = 'mj-action-draft-v1'
export const SOURCE_SCHEMA = 'mj-action-source-v1'
export const MAX_BYTES = 8192

export const LABELS: Readonly<Record<ImageAction, string>> = Object.freeze({
  vary_subtle: '轻微变化',
  vary_strong: '大幅变化',
  reroll: '重新生成一组',
  remix_subtle: '重塑 · 轻微',
  remix_strong: '重塑 · 大幅',
})

export interface MjSourceOutput {
  readonly assetId: string
  readonly sha256: string
  readonly role: 'grid' | 'candidate'
  /** Counts from 0. */
  readonly index: number
}

export interface MjActionOrigin extends MjSourceOutput {
  readonly schema: typeof SOURCE_SCHEMA
  readonly accountDigest: string
  readonly appId: string
  readonly taskId: string
  readonly resultDigest: string
}

export interface MjActionDraft {
  readonly schema: typeof SCHEMA
  readonly protocol: ActionProtocol
  readonly action: ImageAction
  readonly origin: MjActionOrigin
  readonly promptMode: PromptMode
  readonly replaceAllowed: boolean
  readonly sourceSnapshotDigest: string
  readonly sourceImageProtocol: ImageProtocol
  readonly sourceModelId: string
  readonly sourceSpecId: string
  readonly sourceParameters: Readonly<Record<string, ParameterValue>>
  readonly sourceReferenceCount: number
  readonly sourceResolution?: ImageResolution
}

/** What a draft is made from: the answer of an action discovery. */
export interface MjActionReadback {
  readonly ok: boolean
  readonly origin?: MjActionOrigin | null
  readonly sourceSnapshotDigest?: string | null
  readonly discovery?: {
    readonly protocol: ActionProtocol
    readonly availability: string
    readonly actions: readonly {
      readonly action: ImageAction
      readonly sourceRole: string
      readonly candidateIndexes: readonly number[]
      readonly promptModes: readonly PromptMode[]
    }[]
    readonly sourceSnapshot: {
      readonly imageProtocol: ImageProtocol
      readonly modelId: string
      readonly specId: string
      readonly parameters: MjActionDraft['sourceParameters']
      readonly referenceCount: number
      readonly resolution?: ImageResolution
      readonly outputs: readonly MjSourceOutput[]
    } | null
  }
}

/**
 * `sourceResolution` is missing here because its presence depends on the protocol; `clean` admits
 * it as an optional key and then decides.
 */
const KEYS = [
  'schema',
  'protocol',
  'action',
  'origin',
  'promptMode',
  'replaceAllowed',
  'sourceSnapshotDigest',
  'sourceImageProtocol',
  'sourceModelId',
  'sourceSpecId',
  'sourceParameters',
  'sourceReferenceCount',
] as const
export const ORIGIN_KEYS = [
  'schema',
  'accountDigest',
  'appId',
  'taskId',
  'resultDigest',
  'assetId',
  'sha256',
  'role',
  'index',
] as const

const fail: Fail = () => {
  throw codedError('MJ_ACTION_DRAFT_INVALID')
}

const id = (value: unknown) => matching(value, ACTION_ID_PATTERN, fail)
const bounded = (value: unknown) => text(value, { maxLength: MAX_BYTES }, fail)

function checkOrigin(value: unknown, isGrid: boolean): void {
  const origin = exactRecord(value, ORIGIN_KEYS, fail)
  literal(origin.schema, SOURCE_SCHEMA, fail)
  literal(origin.role, isGrid ? 'grid' : 'candidate', fail)
  // A grid is a single picture, so its index can only be 0; the four candidates have 0 to 3.
  safeInteger(origin.index, { min: 0, max: isGrid ? 0 : 3 }, fail)
  for (const digest of [origin.accountDigest, origin.resultDigest, origin.sha256]) hex64(digest, fail)
  for (const identity of [origin.appId, origin.taskId, origin.assetId]) id(identity)
}

function checkSourceParameters(value: unknown, protocol: ImageProtocol, referenceCount: number): void {
  // The reference count decides which keys must exist. Under 'mj-imagine-v1' a source without
  // references has `stylize`, `chaos`, `raw` and `seed`; with one or more it must have
  // `imageWeight` too, and a missing or surplus key fails.
  const controls = controlsOfRun(protocol, referenceCount > 0)
  const parameters = exactRecord(value, ['aspectRatio', 'imageCount', ...controls], fail)
  literal(parameters.imageCount, 1, fail)
  oneOf(parameters.aspectRatio, ratiosFor(protocol), fail)
  for (const control of controls) {
    if (control === 'raw') boolean(parameters.raw, fail)
    else if (!numberFits(parameters[control], NUMBER_CONTROLS[control])) fail()
  }
}

/** Gives back the record itself. */
export function clean(value: unknown): MjActionDraft {
  const draft = exactRecord(value, KEYS, fail, ['sourceResolution'])
  literal(draft.schema, SCHEMA, fail)
  const protocol = oneOf(draft.protocol, ACTION_PROTOCOLS, fail)
  const action = oneOf(draft.action, ACTIONS, fail)
  const source = oneOf(draft.sourceImageProtocol, ACTION_PROTOCOL_TERMS[protocol].sourceProtocols, fail)
  // After the first action protocol the resolution is required. An image protocol that names
  // resolutions may give '1K' or '2K', an older one has to say '1K'. Under the first protocol the
  // mere presence of the key fails, even with an undefined value.
  if (protocol !== PROTOCOL_V1) oneOf(draft.sourceResolution, namesResolution(source) ? RESOLUTIONS : ['1K'], fail)
  else if ('sourceResolution' in draft) fail()
  const replaceAllowed = boolean(draft.replaceAllowed, fail)
  // `replaceAllowed` is what the discovery offered, but it can't widen the action's own modes:
  // true passes for the two remix actions and fails for the others.
  if (replaceAllowed && !promptModesOf(action).includes('replace')) fail()
  oneOf(draft.promptMode, replaceAllowed ? ['inherit', 'replace'] : ['inherit'], fail)
  // The role 'batch' isn't a grid, so a reroll under the third or fourth protocol is drafted from
  // a candidate, while under the first two it must point at the grid.
  checkOrigin(draft.origin, sourceRoleOf(protocol, action) === 'grid')
  hex64(draft.sourceSnapshotDigest, fail)
  id(draft.sourceModelId)
  id(draft.sourceSpecId)
  const referenceCount = safeInteger(draft.sourceReferenceCount, { min: 0, max: 4 }, fail)
  checkSourceParameters(draft.sourceParameters, source, referenceCount)
  return draft as MjActionDraft
}

/**
 * The length limit comes before the parse, so an oversized text is refused without being parsed.
 */
export const decode = (json: unknown): MjActionDraft => clean(orNull((): unknown => JSON.parse(bounded(json))))
export const encode = (draft: MjActionDraft): string => bounded(JSON.stringify(clean(draft)))

/** A broken draft stays visibly broken: a node without one would run, and be paid for, as an ordinary generation. */
export function preserve(value: unknown): string | undefined {
  if (value === undefined) return undefined
  return typeof value === 'string' && value.length <= MAX_BYTES ? value : 'invalid-mj-action-draft'
}

/**
 * The draft is decoded even when the prompt is the same, so a broken one throws here. An unchanged
 * prompt returns the very same text. A changed one sets 'replace', which `clean` refuses for a
 * variation or a reroll, and a later edit back to the old wording doesn't restore 'inherit'.
 */
export function editedPrompt(json: string, previousPrompt: string, prompt: string): string {
  const draft = decode(json)
  return prompt === previousPrompt ? json : encode({ ...draft, promptMode: 'replace' })
}

export function fromReadback(readback: MjActionReadback, action: ImageAction): MjActionDraft {
  const { ok, discovery, origin, sourceSnapshotDigest } = readback
  const snapshot = discovery?.sourceSnapshot
  if (!ok || discovery?.availability !== 'available' || !snapshot || !origin) return fail()
  const offer = discovery.actions.find((offered) => offered.action === action)
  const role = sourceRoleOf(discovery.protocol, action)
  // For a grid the picked asset doesn't matter: the snapshot's grid is taken. Otherwise, also for
  // a 'batch', index and asset must both match the origin, so a candidate from another result
  // isn't found.
  const output = snapshot.outputs.find((candidate) =>
    role === 'grid'
      ? candidate.role === 'grid'
      : candidate.role === 'candidate' && candidate.index === origin.index && candidate.assetId === origin.assetId,
  )
  // A missing offer fails as well, since its undefined role differs from the expected one.
  // 'inherit' must be on offer because a new draft starts in that mode.
  if (!output || offer?.sourceRole !== role || !offer.promptModes.includes('inherit')) return fail()
  if (role === 'candidate' && !offer.candidateIndexes.includes(output.index)) fail()
  // The snapshot's output overrides the origin's, which moves a reroll started from candidate 2
  // onto the grid with index 0 under the older protocols. The resolution key is spread in only
  // when there is one, because `clean` tests for its presence.
  return clean({
    schema: SCHEMA,
    protocol: discovery.protocol,
    action,
    origin: { ...origin, assetId: output.assetId, sha256: output.sha256, role: output.role, index: output.index },
    promptMode: 'inherit',
    replaceAllowed: offer.promptModes.includes('replace'),
    sourceSnapshotDigest,
    sourceImageProtocol: snapshot.imageProtocol,
    sourceModelId: snapshot.modelId,
    sourceSpecId: snapshot.specId,
    sourceParameters: snapshot.parameters,
    sourceReferenceCount: snapshot.referenceCount,
    ...(snapshot.resolution && { sourceResolution: snapshot.resolution }),
  })
}
