/*
 * Keeps snapshots of the canvas in memory and answers a multi-step read from them. A capture is
 * stored under its id at the start, completion adds the map from public refs to private ids, and
 * the later questions look their objects up in that map. Each of those steps first passes the same
 * check of id, source digest and expiry. The draft and runtime come from the snapshot throughout,
 * while the user's interaction revision is read afresh for the answers that carry it.
 */
import { readAssistantNodeCapabilityDescriptorV2 } from '#shared/assistant/capabilities/descriptor.ts'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { REVISIONS, type CanvasRevision } from '#shared/assistant/formats/creation-context.ts'
import type { QueryCaptureRequest } from '#shared/assistant/formats/query-capture.ts'
import type { SafeCanvasSummary } from '#shared/assistant/formats/safe-canvas-summary.ts'
import { graphObjectFactsDigest } from '#shared/assistant/plans/graph-reference.ts'
import { canonicalForm } from '#shared/assistant/plans/canonical-form.ts'
import { createAssistantCanvasMutationUndoV1 } from '#shared/assistant/plans/mutation-undo.ts'
import { DIGEST_PORTS } from '#shared/assistant/plans/plan-checks.ts'
import { buildQuerySource, nodeFactsOf } from '#shared/assistant/query/build-source.ts'
import type { QueryCaptureAnswers } from '#shared/assistant/query/capture-answers.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { refuse } from '#shared/kit/records.ts'
import { asRecord, asText, pickMembers, withoutAbsent } from '#shared/kit/values.ts'
import { listQueryReferences } from '../requests/query-projection.ts'
import type { AssistantCanvasCapture } from '../types.ts'
import { buildAssistantCanvasContext } from './canvas-binding.ts'
import { buildSafeCanvasSummary } from './safe-summary.ts'

type Phase = keyof QueryCaptureAnswers
/**
 * Picks the request type of one phase out of the union, so each method below accepts only the
 * request of its own phase.
 */
type Request<Name extends Phase> = Extract<QueryCaptureRequest, { readonly phase: Name }>['request']

interface HeldCapture {
  readonly captured: AssistantCanvasCapture
  readonly request: Request<'begin'>
  readonly binding: QueryCaptureAnswers['begin']['binding']
  /** Set once the main process has named the objects. */
  readonly objects?: ReadonlyMap<string, { readonly kind: string; readonly privateId: string }>
}

/**
 * Bounds the memory spent on captures that are never released; each one holds on to a whole canvas
 * capture.
 */
const MAX_HELD = 8
const fail = refuse('CANVAS_QUERY_CAPTURE_INVALID')
const { fact } = createAssistantCanvasMutationUndoV1(DIGEST_PORTS)

/** Holds what the main process is reading of the canvas, so that all phases of a capture see one moment of it. */
export function createQueryCaptures(getInteractionRevision: () => number | null | undefined) {
  const held = new Map<string, HeldCapture>()
  // Has at most one entry, the digest of the catalogue revision seen last. It spares working out
  // the descriptor again while the catalogue stays the same.
  const descriptorDigests = new Map<string, string>()

  /** As the main process will read it from the same summary. A catalogue revision stands for one digest. */
  function descriptorOf(summary: SafeCanvasSummary) {
    const catalogRevision = asText(asRecord(summary.nodeCapabilityDescriptorV1).catalogRevision)
    const known = descriptorDigests.get(catalogRevision)
    if (known) return { catalogRevision, descriptorDigest: known }
    const descriptor = readAssistantNodeCapabilityDescriptorV2(cleanAssistantSafeCanvasSummaryV1(summary))
    // Emptied before the new entry goes in, so old revisions do not pile up.
    descriptorDigests.clear()
    descriptorDigests.set(descriptor.catalogRevision, descriptor.descriptorDigest)
    return pickMembers(descriptor, ['catalogRevision', 'descriptorDigest'])
  }

  // The digest must match as well as the id, and the expiry is exclusive: with expiresAt 1000, a
  // call at 999 is answered and one at 1000 is refused. An expired capture is only refused here;
  // it is removed by a later begin or by release.
  function heldFor({ captureId, sourceDigest }: Request<'release'>): HeldCapture {
    const capture = held.get(captureId)
    const isLive = capture?.request.sourceDigest === sourceDigest && Date.now() < capture.request.expiresAt
    return isLive ? capture : fail('no such capture')
  }

  const interaction = () => ({ userInteractionRevision: getInteractionRevision() ?? undefined })

  // Refuses while objects is unset, which makes complete a precondition of detail and graph-facts.
  // A ref that exists under another kind is refused just like an unknown one.
  function objectOf({ objects }: HeldCapture, ref: string, kind: string): string {
    const object = objects?.get(ref)
    return object?.kind === kind ? object.privateId : fail('no such object')
  }

  return Object.freeze({
    begin(captured: AssistantCanvasCapture, request: Request<'begin'>): QueryCaptureAnswers['begin'] {
      const { projection, source } = captured
      const summary = buildSafeCanvasSummary(buildAssistantCanvasContext(captured))
      // The selection is spread last, so its value wins where both objects have a member of the
      // same name.
      const canvasRevision: CanvasRevision = pickMembers({ ...projection, ...projection.selection }, REVISIONS)
      // A capture without a runtime key fails here, before anything has been stored or evicted.
      const binding = { runtimeKey: source?.runtimeKey ?? fail('no runtime'), canvasRevision, ...descriptorOf(summary) }
      const entries = listQueryReferences(captured)
      // Expired captures go first, so that a live one is not pushed out while dead ones still take
      // up room. Deleting entries from a Map during its own iteration is well defined.
      for (const [captureId, { request: old }] of held) if (old.expiresAt <= Date.now()) held.delete(captureId)
      // A Map iterates in insertion order, so the first key is the capture begun earliest. With
      // eight live captures held, a ninth drops the first and leaves eight.
      const oldest = held.keys().next().value
      if (held.size >= MAX_HELD && oldest !== undefined) held.delete(oldest)
      held.set(request.captureId, { captured, request, binding })
      return { ...request, binding, entries, summary }
    },

    complete({ references, ...identity }: Request<'complete'>): QueryCaptureAnswers['complete'] {
      const capture = heldFor(identity)
      const { binding, captured, request } = capture
      const { draft, mediaCatalogFacts, runtime } = captured
      const { canvasRevision, catalogRevision, descriptorDigest } = binding
      const { expiresAt, queryScope, readAt } = request
      // Revisions, times and scope are those fixed at begin, not current ones, so the source
      // agrees with the binding already handed out.
      const source = buildQuerySource({
        draft,
        scene: runtime,
        references,
        scope: queryScope,
        canvasRevision,
        catalogRevision,
        descriptorDigest,
        readAt,
        expiresAt,
      })
      const objects = new Map(references.map(({ kind, privateId, ref }) => [ref, { kind, privateId }]))
      // Replaces the entry with a copy that has the objects. Setting an existing key keeps its
      // place in the Map, so completing a capture does not delay its eviction.
      held.set(identity.captureId, { ...capture, objects })
      return withoutAbsent({ source, mediaCatalogFacts, ...interaction() })
    },

    detail({ nodeRef, ...identity }: Request<'detail'>): QueryCaptureAnswers['detail'] {
      const capture = heldFor(identity)
      const { runtime } = capture.captured
      const node = runtime.nodesById.get(objectOf(capture, nodeRef, 'node')) ?? fail('no such node')
      const facts = { node: nodeFactsOf(node), selected: runtime.selection.nodeIds.has(node.id) }
      return withoutAbsent({ facts, ...interaction() })
    },

    'graph-facts'({ targets, ...identity }: Request<'graph-facts'>): QueryCaptureAnswers['graph-facts'] {
      const capture = heldFor(identity)
      const facts = targets.map(({ kind, queryRef }) => {
        // Resolving with the target's own kind means that an edge cannot be asked for under a
        // node's ref. One bad target refuses the whole request.
        const object = fact(capture.captured.draft, kind, objectOf(capture, queryRef, kind))
        return { kind, queryRef, factsDigest: graphObjectFactsDigest(digest, kind, canonicalForm(object, fail)) }
      })
      return { facts }
    },

    release({ captureId, sourceDigest }: Request<'release'>): null {
      // Expiry is not looked at, and an unknown id or another digest is passed over without an
      // error, so releasing twice does no harm.
      if (held.get(captureId)?.request.sourceDigest === sourceDigest) held.delete(captureId)
      return null
    },
  })
}
