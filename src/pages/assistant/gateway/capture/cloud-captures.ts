/*
 * Answers the phases of a cloud run's capture. Beginning looks at the saved canvas and keeps the
 * picture under the capture's id; complete and detail answer from what was kept, validate compares
 * it with the canvas now shown, and release drops it. The phases share the map of held captures
 * and the query captures, so every phase but release fails unless a begin with the same id
 * succeeded before.
 */
import type { CaptureEvent, CaptureResponse } from '#shared/assistant/formats/capture-events.ts'
import type { CreationContext } from '#shared/assistant/formats/creation-context.ts'
import type { QueryScope } from '#shared/assistant/formats/main-canvas.ts'
import type { SafeCanvasSummary } from '#shared/assistant/formats/safe-canvas-summary.ts'
import type { QueryCaptureAnswers } from '#shared/assistant/query/capture-answers.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { asRecord, pickMembers, withoutAbsent, type UnknownRecord } from '#shared/kit/values.ts'
import type { AssistantCanvasCapture } from '../types.ts'
import type { CanvasReader } from './canvas-reader.ts'
import { createQueryCaptures } from './query-captures.ts'

interface CloudCapture {
  readonly captured: AssistantCanvasCapture
  readonly summary: SafeCanvasSummary
  readonly scope: RunScope
  readonly expiresAt: number
}

/**
 * Copied from the request into the inventory unchanged, so the caller can match the answer to its
 * question.
 */
const ECHOED = ['identity', 'captureId', 'scope', 'readAt', 'expiresAt'] as const

/** Lets a cloud run read the shown canvas: every answer about a capture is of the moment at which it began. */
export function createCloudCaptures({ look, lookAtSaved }: Pick<CanvasReader, 'look' | 'lookAtSaved'>) {
  const queries = createQueryCaptures(() => undefined)
  const held = new Map<string, CloudCapture>()

  // Throws for an id that never began, was released or was cleared out as expired; the handler
  // below turns that into ok: false.
  function heldFor(captureId: string): CloudCapture {
    const found = held.get(captureId)
    if (!found) throw new Error('no such capture')
    return found
  }
  /** One capture belongs to one call, so its own id serves as the mark of its source. */
  const named = ({ scope }: Pick<CloudCapture, 'scope'>, captureId: string) => ({
    scope,
    sourceDigest: captureId,
    captureId,
  })

  async function begin(captureId: string, payload: UnknownRecord): Promise<UnknownRecord> {
    const { descriptor, expiresAt, identity, readAt, scope: queryScope, workflowScopeKey } = payload
    const scope = asRecord(identity).scope as RunScope
    // This saves first and may wait for a gesture to end, so the begin phase is asynchronous while
    // the others are not.
    const captured = await lookAtSaved(workflowScopeKey as string)
    const times = { readAt: readAt as number, expiresAt: expiresAt as number }
    const begun = queries.begin(captured, {
      ...named({ scope }, captureId),
      queryScope: queryScope as QueryScope,
      ...times,
    })
    // The binding's values come from the capture just taken, not from the payload.
    const { canvasRevision, catalogRevision, descriptorDigest } = begun.binding
    // The run knows the models that it was started with, and no others.
    if (descriptorDigest !== asRecord(descriptor).descriptorDigest) throw new Error('the catalogue has changed')
    // Each successful begin clears out captures whose time is up; one that ends at this very
    // millisecond already counts as expired.
    for (const [id, { expiresAt: end }] of held) if (end <= Date.now()) held.delete(id)
    // Held only after the descriptor check, so a begin that was refused leaves nothing for later
    // phases to find.
    held.set(captureId, { captured, summary: begun.summary, scope, expiresAt: times.expiresAt })
    return {
      schema: 'assistant-canvas-query-inventory-v2',
      ...pickMembers(payload, ECHOED),
      catalogRevision,
      descriptorDigest,
      canvasRevision,
      entries: begun.entries,
    }
  }

  function complete(captureId: string, { identity, references }: UnknownRecord): UnknownRecord {
    const capture = heldFor(captureId)
    // Must carry the same scope and ids as at the beginning, so both are rebuilt from the held
    // capture and not read from the payload.
    const request = { ...named(capture, captureId), references: references as never }
    const { mediaCatalogFacts, source }: QueryCaptureAnswers['complete'] = queries.complete(request)
    const { summary } = capture
    const creationContext: CreationContext | undefined = summary.creationContext
    return withoutAbsent({
      schema: 'assistant-canvas-query-capture-v2',
      identity,
      captureId,
      source,
      safeSummary: summary,
      creationContext,
      mediaCatalogFacts,
    })
  }

  /** Where the user looks and what is selected may have changed since. */
  function validate(captureId: string, { identity }: UnknownRecord): UnknownRecord {
    const { captured } = heldFor(captureId)
    // Fails by itself when another canvas is shown, since look throws then.
    const shown = look(captured.workflowScopeKey)
    // The viewport and selection revisions are left out on purpose. If the host offers no context
    // source, both runtime keys are undefined and equal, and the two revisions decide.
    const isCurrent =
      shown.source?.runtimeKey === captured.source?.runtimeKey &&
      shown.projection.contentRevision === captured.projection.contentRevision &&
      shown.projection.geometryRevision === captured.projection.geometryRevision
    if (!isCurrent) throw new Error('the canvas has changed')
    return { identity, captureId, current: true }
  }

  function detail(captureId: string, payload: UnknownRecord): UnknownRecord {
    const nodeRef = payload.nodeRef as string
    // The facts are spread last in the answer, after the members echoed from the request.
    const { facts } = queries.detail({ ...named(heldFor(captureId), captureId), nodeRef })
    const asked = pickMembers(payload, ['identity', 'captureId', 'detailId', 'nodeRef'])
    return { schema: 'assistant-canvas-node-detail-facts-v2', ...asked, ...facts }
  }

  const answers = { begin, complete, validate, detail }

  /** Null for an event that wants no answer. */
  return async ({ captureId, payload, phase }: CaptureEvent): Promise<CaptureResponse | null> => {
    // Releasing an unknown id does nothing, so a repeated release does no harm. The query captures
    // are told first, because that needs the scope of the held entry.
    if (phase === 'release') {
      const capture = held.get(captureId)
      if (capture) queries.release(named(capture, captureId))
      held.delete(captureId)
      return null
    }
    try {
      // The await has to stand inside the try: without it, a rejected begin would escape the
      // catch.
      return { phase, captureId, ok: true, payload: await answers[phase](captureId, payload) }
    } catch {
      // The reason for a failure is not passed on; the run learns only that this phase failed.
      return { phase, captureId, ok: false }
    }
  }
}
