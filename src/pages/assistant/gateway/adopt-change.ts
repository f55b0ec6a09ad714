/*
 * Joins a committed scene transaction to the assistant's own records. One part turns the
 * transaction's receipt into a reference and writes it on the matching execution receipt in the
 * ledger; the other hands the planned draft to the session, together with the list of changed
 * objects whose planned records may be taken as they are.
 */
import type { DraftFact } from '#shared/canvas/scene/adapter/draft-adapter.ts'
import { equalApartFromPlace } from '#shared/canvas/scene/adapter/draft-adapter.ts'
import { sceneFromDraft } from '#shared/canvas/scene/adapter/from-draft.ts'
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import { recordsOf, SCENE_COLLECTIONS } from '#shared/canvas/scene/snapshot.ts'
import type { CommittedResult, TransactionReceipt } from '#shared/canvas/scene/types.ts'
import type { CanvasTransactionRef } from '#shared/canvas/assistant/types.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { patchedIds, type ScenePatch } from './scene-patch.ts'

export const canvasTransactionOf = (receipt: TransactionReceipt, executionKey: string): CanvasTransactionRef => ({
  transactionId: receipt.transactionId,
  executionKey,
  baseRevision: receipt.baseRevision,
  nextRevision: receipt.nextRevision,
})

/** Tells the verified receipt of a change by which transaction the change was made. */
export function bindReceipt(
  draft: CanvasDraft,
  proposalId: string,
  { executionKey, ...transaction }: CanvasTransactionRef,
): CanvasDraft {
  const ledger = draft.assistantTaskLedger
  // A ledger without receipts gives back the very same draft object.
  if (!ledger?.executionReceipts) return draft
  // The key, the proposal and the verified status must all match; other receipts keep their
  // identity.
  const executionReceipts = ledger.executionReceipts.map((receipt) =>
    receipt.executionKey === executionKey && receipt.proposalId === proposalId && receipt.status === 'verified'
      ? { ...receipt, canvasTransaction: { executionKey, ...transaction } }
      : receipt,
  )
  return { ...draft, assistantTaskLedger: { ...ledger, executionReceipts } }
}

/**
 * Takes the ledger and all else outside the scene from the planned draft, and the changed objects' records exactly as
 * planned: the saved file is compared with the plan.
 */
export function adoptPlannedDraft(
  session: Pick<CanvasSceneSession, 'adoptDraftEnvelope' | 'syncDraft'>,
  planned: CanvasDraft,
  patch: ScenePatch,
  { snapshot }: CommittedResult,
): CanvasDraft {
  // The plan is turned into a scene so that its records can be compared with the committed ones.
  const scene = sceneFromDraft(planned)
  const facts = SCENE_COLLECTIONS.flatMap((collection): DraftFact[] => {
    const [records, committed] = [recordsOf(scene, collection), recordsOf(snapshot, collection)]
    // An object that the patch removed is not in the planned scene and yields no fact. One that
    // was committed with other content yields none either, while a difference in place alone does
    // not exclude it.
    return [...patchedIds(patch, collection)]
      .filter((id) => records.has(id) && equalApartFromPlace(records.get(id), committed.get(id)))
      .map((id) => ({ kind: collection.kind, id }))
  })
  // The envelope goes in first, so that the draft returned by the sync is read after the adoption.
  session.adoptDraftEnvelope(planned, facts)
  return session.syncDraft()
}
