/*
 * Plans the extraction of still frames from one video node and later proves that it happened. A
 * tool call is turned into a frozen plan whose ids and digests follow from its content alone; a
 * stored plan is accepted only if building it again gives the same JSON. Once frames are found,
 * their result is matched against the plan and becomes an execution reference, then the tool's
 * outcome. The last check repeats that whole path from the recorded receipt, so the building steps
 * must stay deterministic.
 */
import { sha256 } from '#primitives'
import type { LocalFrameTarget } from '#shared/bridge/video-frames.ts'
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { VisibleGraphRef } from '#shared/assistant/formats/references.ts'
import { graphObjectRef } from '#shared/assistant/plans/graph-reference.ts'
import { VISIBLE_NODE_REF } from '#shared/assistant/plans/plan-checks.ts'
import { cleanFrameResult, type DerivedFrameResult, frameRecords } from '#shared/canvas/derived/frame-result.ts'
import { cleanOriginalVideoSelection, type OriginalVideoSelection } from '#shared/canvas/derived/media-source.ts'
import { canonicalJson, digest, frozenJsonClone, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { isPlainObject, matches, text } from '#shared/kit/records.ts'
import { type FrameKind, type FrameMode, isFrameMode } from '#shared/media/decoding/jobs.ts'
import { cleanTarget } from '#main/generation/records/video-frames/operation-record.ts'
import type { ExecutionReference } from '../runs/types.ts'
import type { HarnessToolOutcome } from '../tools/types.ts'

// One tool call takes frames of one video at most once: everything about it follows from the call.

export const FRAMES_TOOL = 'canvas_extract_frames'
export const FRAME_PLAN_SCHEMA = 'assistant-main-frame-plan-v1'
const RECEIPT_SCHEMA = 'assistant-frame-receipt-v1'
const MAX_TITLE_LENGTH = 150

export interface FramePlan {
  readonly schema: typeof FRAME_PLAN_SCHEMA
  readonly source: ToolSource
  readonly nodeId: string
  readonly nodeRef: string
  readonly mode: FrameMode
  readonly operationId: string
  readonly sourceSelection: OriginalVideoSelection
  /** The canvas that the frames belong to. */
  readonly target: LocalFrameTarget
  readonly title: string
  /** Null: nothing is brought into view afterwards. */
  readonly userInteractionRevision: number | null
  readonly planDigest: string
}

/** One extracted picture, as the model may name it. */
export interface FrameBinding {
  readonly nodeId: string
  readonly nodeRef: VisibleGraphRef<'node'>
  readonly kind: 'material'
  readonly frameKind: FrameKind
  readonly timeSeconds: number
}

/**
 * The names by which a stored plan is read back in `clean`. A field added to the plan must be
 * added here too.
 */
const KEYS = [
  'schema',
  'source',
  'nodeId',
  'nodeRef',
  'mode',
  'operationId',
  'sourceSelection',
  'target',
  'title',
  'userInteractionRevision',
  'planDigest',
] as const

function fail(): never {
  throw codedError('HARNESS_FRAME_PLAN_INVALID')
}

export const parameters = Object.freeze({
  type: 'object',
  additionalProperties: false,
  required: ['nodeRef', 'mode'],
  properties: {
    nodeRef: { type: 'string', pattern: VISIBLE_NODE_REF.source },
    mode: { type: 'string', enum: ['first', 'last', 'first-last'] },
  },
})

/**
 * Two keys in all plus a check on each of the two names leaves no room for a further argument.
 */
export function valid(value: unknown): boolean {
  if (!isPlainObject(value) || Object.keys(value).length !== 2) return false
  return matches(value.nodeRef, VISIBLE_NODE_REF) && isFrameMode(value.mode)
}

export interface FrameOrder {
  readonly source: ToolSource
  readonly nodeId: string
  readonly selection: OriginalVideoSelection
  readonly target: LocalFrameTarget
  readonly title: unknown
  readonly userInteractionRevision: unknown
}

export function create(order: FrameOrder): FramePlan {
  // The source is copied before anything is read from it, so the arguments checked below are the
  // ones that the plan keeps.
  const source = frozenJsonClone(order.source as never) as unknown as ToolSource
  const { arguments: args, sourceDigest, toolName } = source
  if (toolName !== FRAMES_TOOL || !valid(args)) fail()
  const nodeId = text(order.nodeId, { maxLength: 160 }, fail)
  const mode = args.mode as FrameMode
  const revision = order.userInteractionRevision as number
  // The operation id depends only on the source digest, the node and the mode: repeating a call
  // gives the same id even if the title or the revision differs. Title and revision never make a
  // plan fail. A longer title is cut to 150 UTF-16 units and a title that is no string gets a
  // fixed one; a revision of 0 is kept, while -1, 1.5 or a string becomes null.
  const body = {
    schema: FRAME_PLAN_SCHEMA,
    source,
    nodeId,
    nodeRef: args.nodeRef as string,
    mode,
    operationId: `harness-frame-${digest(FRAME_PLAN_SCHEMA, { source: sourceDigest, nodeId, mode })}`,
    sourceSelection: cleanOriginalVideoSelection(order.selection),
    target: cleanTarget(order.target),
    title: typeof order.title === 'string' ? order.title.slice(0, MAX_TITLE_LENGTH) : '视频',
    userInteractionRevision: Number.isSafeInteger(revision) && revision >= 0 ? revision : null,
  } as const
  // The digest is taken over the body before it is added, since it cannot cover itself.
  return Object.freeze<FramePlan>({ ...body, planDigest: digest(FRAME_PLAN_SCHEMA, body) })
}

export function clean(value: unknown): FramePlan {
  const stored = snapshotExact(value, KEYS) as unknown as FramePlan
  // `create` calls the selection by another name, hence the extra property. It derives the
  // operation id and the digest afresh, so an edited field shows up as a difference. A stored
  // title of 151 units, for instance, would be cut to 150 here and no longer match.
  const plan = create({ ...stored, selection: stored.sourceSelection })
  return canonicalJson(plan) === canonicalJson(stored) ? plan : fail()
}

/** By what the run proves the pictures that a plan has left on the canvas. */
export function receipt(value: FramePlan, found: unknown): ExecutionReference {
  const { mode, nodeId, operationId, planDigest, sourceSelection } = clean(value)
  const result = cleanFrameResult(found)
  // Frame kinds are joined in order, so `first` followed by `last` gives `first-last` and fits
  // that mode. The same two in reverse give `last-first`, which is no mode, and a single `first`
  // fits only the mode `first`.
  const isOwn =
    result.operationId === operationId &&
    result.sourceNodeId === nodeId &&
    canonicalJson(result.sourceSelection) === canonicalJson(sourceSelection) &&
    result.frames.map(({ kind }) => kind).join('-') === mode
  if (!isOwn) fail()
  // Every field comes from the plan and the result, with no clock or random value, so `isRetained`
  // can compute the same reference again later. A new varying field would make recorded
  // extractions fail that comparison.
  return Object.freeze<ExecutionReference>({
    owner: 'local-media-task',
    state: 'verified',
    actionId: `frame-action-${planDigest}`,
    executionKey: operationId,
    receiptId: `frame-result-${digest('assistant-frame-result-v1', { planDigest, result })}`,
    readbackDigest: digest('assistant-frame-saved-v1', { planDigest, result }),
  })
}

export function completed(plan: FramePlan, found: DerivedFrameResult): HarnessToolOutcome {
  // Comes first because it throws when the result belongs to another operation, node, selection or
  // mode; no outcome is then built.
  const reference = receipt(plan, found)
  const result = cleanFrameResult(found)
  const { scope } = plan.source
  const frameBindings = frameRecords(result).map(
    ({ nodeId, kind: frameKind, capturedAtSeconds: timeSeconds }): FrameBinding => ({
      nodeId,
      nodeRef: graphObjectRef(digest, scope, 'node', nodeId),
      kind: 'material',
      frameKind,
      timeSeconds,
    }),
  )
  // The model reads node references only. The plain node ids stay in `frameBindings`, outside
  // `content`.
  const images = frameBindings.map(({ nodeRef, frameKind, timeSeconds }) => ({
    nodeRef,
    kind: 'image',
    frameKind,
    timeSeconds,
  }))
  // The receipt carries the whole result because `isRetained` reads it from here to rebuild the
  // outcome.
  const receiptJson = canonicalJson({ schema: RECEIPT_SCHEMA, planDigest: plan.planDigest, reference, result })
  return frozenJsonClone({
    status: 'completed',
    effects: 'committed',
    receiptRef: reference.receiptId!,
    content: canonicalJson({ state: 'extracted', images }),
    receiptJson,
    receiptSha256: sha256(receiptJson),
    frameBindings: frameBindings as never,
  } as HarnessToolOutcome)
}

/** Whether an extraction that the run recorded was proven then. */
export function isRetained(
  value: unknown,
  result: HarnessToolOutcome | undefined,
  references: readonly ExecutionReference[],
): boolean {
  // A missing outcome, malformed receipt JSON or a plan that `clean` refuses all throw inside this
  // block and count as not proven.
  try {
    const plan = clean(value)
    const { result: found } = JSON.parse(result!.receiptJson as string) as { readonly result: DerivedFrameResult }
    const reference = canonicalJson(receipt(plan, found))
    const isProven = references.some((held) => canonicalJson(held) === reference)
    // A matching reference is not enough: the outcome is rebuilt and compared whole, so a change
    // to its content, hash or bindings is noticed too.
    return isProven && canonicalJson(completed(plan, found)) === canonicalJson(result!)
  } catch {
    return false
  }
}
