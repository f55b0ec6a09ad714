/*
 * Shows from a run's events that a question was asked and answered between two model calls, and
 * condenses this into a frozen proof. The events are searched once from front to back for four
 * steps, each beginning after the match of the one before. If one step is missing or out of order,
 * there is no proof.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { RuntimeEvent, RuntimeEventKind } from '../../records/runs/types.ts'
import type { GenerationProof } from '../schema/identity.ts'

/** The four events in their order: a model call ended in a question, it was asked, answered, and the next call began. */
function eventsOfQuestion(
  events: readonly RuntimeEvent[],
  previousModelCallRef: string,
  nextModelCallRef: string,
): readonly [RuntimeEvent, RuntimeEvent, RuntimeEvent, RuntimeEvent] | null {
  let from = 0
  function next(kind: RuntimeEventKind, isWanted: (event: RuntimeEvent) => boolean): RuntimeEvent | undefined {
    const index = events.findIndex((event, at) => at >= from && event.kind === kind && isWanted(event))
    // Matches at 2, 5, 6 and 9 move the start to 3, 6, 7 and 10. A miss moves it to the end, so
    // the later searches find nothing either, and events[-1] gives undefined.
    from = index === -1 ? events.length : index + 1
    return events[index]
  }
  const ofCall = (reference: string) => (event: RuntimeEvent) =>
    event.modelPurpose === 'task' && event.modelCallRef === reference
  const completed = next('model-request-completed', ofCall(previousModelCallRef))
  // The first question after the completed call is the one that counts; if it has no answer, a
  // later question is not tried. Requiring a string id also makes the item id in the proof
  // certain.
  const required = next('clarification-required', ({ itemId }) => typeof itemId === 'string')
  const answered = next('clarification-answered', ({ itemId }) => itemId === required?.itemId)
  const prepared = next('model-request-prepared', ofCall(nextModelCallRef))
  return completed && required && answered && prepared ? [completed, required, answered, prepared] : null
}

/** Lets a run go on in a new model call; null as long as its question is not answered. */
export function generationProofOf(
  scope: RunScope,
  runEvents: readonly RuntimeEvent[],
  previousModelCallRef: string,
  nextModelCallRef: string,
): GenerationProof | null {
  const events = eventsOfQuestion(runEvents, previousModelCallRef, nextModelCallRef)
  if (!events) return null
  const [completed, required, answered, prepared] = events
  // The digest covers the scope and the four events in full, not just their ids, so a change in
  // the content of one of them changes the evidence.
  return Object.freeze({
    previousModelCallRef,
    nextModelCallRef,
    clarificationItemId: required.itemId!,
    completedEventId: completed.eventId,
    requiredEventId: required.eventId,
    answeredEventId: answered.eventId,
    preparedEventId: prepared.eventId,
    evidenceDigest: digest('assistant-provider-process-generation-proof-v1', { scope, events }),
  })
}
