import { refitMovedNodeGroups } from '#shared/canvas/layout/groups.ts'
import { createEnvelope } from '#shared/canvas/scene/adapter/envelope.ts'
import { sceneFromDraft } from '#shared/canvas/scene/adapter/from-draft.ts'
import { projectDraft } from '#shared/canvas/scene/adapter/to-draft.ts'
import { equalValues } from '#shared/canvas/scene/freeze.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { compareTexts, unique } from '#shared/kit/values.ts'
import { createAssistantCanvasMutationUndoV1, objectsOf } from './mutation-undo.ts'
import { DIGEST_PORTS, keyOf, MUTATION_KINDS } from './plan-checks.ts'
import type { CanvasObject, MutationChange } from './types.ts'

const { hash } = createAssistantCanvasMutationUndoV1(DIGEST_PORTS)

/** Every object that differs between two drafts, with the digests by which a plan and its outcome are compared. */
export function diffMutationObjects(before: CanvasDraft, after: CanvasDraft): MutationChange[] {
  const changes = MUTATION_KINDS.flatMap((kind) => {
    const [old, next] = [before, after].map((draft) => new Map(objectsOf(draft, kind).map((each) => [each.id, each])))
    const digestOf = (object: CanvasObject | undefined) => hash(kind, object ?? null)
    return unique([...old!.keys(), ...next!.keys()])
      .filter((id) => !equalValues(old!.get(id), next!.get(id)))
      .map((id) => ({ kind, id, beforeDigest: digestOf(old!.get(id)), afterDigest: digestOf(next!.get(id)) }))
  })
  return changes.sort((a, b) => compareTexts(keyOf(a), keyOf(b)))
}

/**
 * The planned draft with what the canvas adds to it: a group is framed anew when a member changes its size. Undo records
 * are made from this one, since they must know everything that touches a changed object.
 */
export function draftAsCommitted(before: CanvasDraft, planned: CanvasDraft, keepActiveMember = false): CanvasDraft {
  const scene = sceneFromDraft(planned)
  const refitted = refitMovedNodeGroups(sceneFromDraft(before), scene, keepActiveMember)
  return refitted && refitted !== scene ? projectDraft(createEnvelope(planned), refitted) : planned
}
