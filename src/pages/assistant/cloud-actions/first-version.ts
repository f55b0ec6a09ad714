/*
 * Carries out a claimed move, arrangement or node creation and builds the report on it. The
 * intent's schema picks a reader, which turns the intent into a FirstChange: how to run it, how to
 * prove it from a draft, and how many mutations to report. With status dispatch the change is run
 * first; with any other status only the proof is sought, so a repeated look does not change the
 * canvas again. A proof in the saved canvas gives a verified report, and without one the status
 * and the live draft decide between an end and null.
 */
import type { ProviderCanvasReport } from '#shared/bridge/assistant-runtime.ts'
import { CONFIGURATION_SNAPSHOT_CHANGED_SUMMARY } from '#shared/assistant/provider/report-texts.ts'
import type { CreationContext } from '#shared/assistant/formats/creation-context.ts'
import type { UndoRecovery } from '#shared/assistant/undo/types.ts'
import type { ExecutionReceipt } from '#shared/canvas/assistant/types.ts'
import type { NodeMove } from '#shared/canvas/layout/selected-layout.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { asList, asRecord, pickMembers, type UnknownRecord, withoutAbsent } from '#shared/kit/values.ts'
import { type CanvasTools, failureCodeOf, type Made, madeOf, makeChange, readSaved } from './canvas-tools.ts'
import { createNode } from './claimed-change.ts'
import { type CreationIntent, readCreation } from './creation-proof.ts'
import { readbackDigestOf, readMoved } from './exact-move.ts'
import { readArranged } from './moved-nodes.ts'

// The three tools of the first catalogue. The main process works out what the canvas is like after a change from the
// change alone, so a move must land on exactly the canvas that the model has seen.

/** Of an execution as the main process lets the page see it. */
interface FirstIntent extends CreationIntent {
  /**
   * Selects the entry in READERS. With an unknown schema there is no change to run, and a dispatch
   * fails as action-intent-invalid.
   */
  readonly schema: string
  readonly toolName: ProviderCanvasReport['tool']
  readonly binding: UnknownRecord
}

interface Proof {
  readonly receipt: ExecutionReceipt
  readonly undoRecovery: UndoRecovery
}

/**
 * Running and proving are apart so that an execution from before a reload can be proven without
 * being run again.
 */
interface FirstChange {
  readonly run: () => Made | 'busy'
  readonly prove: (draft: CanvasDraft) => Proof | null
  readonly mutationCount: number
}

type Reader = (tools: CanvasTools, intent: FirstIntent & UnknownRecord) => FirstChange

/**
 * Counts the moves that shift something: of (40, 0), (0, 0) and (0, -5) it counts two.
 */
const changing = (moves: unknown) =>
  asList(moves).filter((move) => asRecord(move).deltaX !== 0 || asRecord(move).deltaY !== 0).length

const readMove: Reader = ({ facade }, intent) => {
  const { binding, deltaX, deltaY, targetNodeId: node } = intent
  const action = { type: 'v2_move_node', node, deltaX, deltaY } as never
  // Shared by run and prove. The scene revision is added just for the run, as the proof goes by
  // the finished action.
  const request = { ...pickMembers(intent, ['actionId', 'canvasTransactionId', 'executionKey']), action }
  return {
    mutationCount: changing(intent.moves),
    run() {
      const { mutationCount, outcome, reason } = facade.runPreparedAssistantCanvasAction({
        ...request,
        sceneRevision: binding.sceneRevision as number,
      })
      // A verified outcome counts as changed even with no new mutation, and so does a mutation
      // with another outcome; the proof settles both.
      if (outcome === 'verified' || mutationCount > 0) return { status: 'changed' }
      // A gesture in progress is no refusal. makeChange takes in the busy answer and hands back a
      // Made, so it does not end as a failed report.
      return reason === 'active-gesture' ? 'busy' : { status: 'refused', reason: reason ?? 'action-not-applied' }
    },
    prove: (draft) => readMoved(draft, request),
  }
}

const readArrangement: Reader = ({ facade }, intent) => {
  const { binding } = intent
  const revisions = ['sceneRevision', 'contentRevision', 'geometryRevision', 'selectionRevision'] as const
  // The facade has its own names for some members: canvasScopeDigest goes in as scopeDigest,
  // layout as layoutMode and gap as gapWorld.
  const request = {
    ...pickMembers(intent, ['actionId', 'canvasTransactionId', 'executionKey', 'selectedNodeIds', 'moves']),
    ...pickMembers(binding as Record<(typeof revisions)[number] | 'contextDigest', unknown>, [
      ...revisions,
      'contextDigest',
    ]),
    scopeDigest: binding.canvasScopeDigest,
    layoutMode: intent.layout,
    gapWorld: intent.gap,
  }
  const arranged = { ...intent, moves: intent.moves as readonly NodeMove[] }
  return {
    mutationCount: changing(intent.moves),
    run: () => madeOf(facade.runPreparedAssistantSelectedLayout(request)),
    prove: (draft) => readArranged(draft, arranged),
  }
}

const readNewNode: Reader = (tools, intent) => ({
  mutationCount: 1,
  run: () => createNode(tools, intent, intent.arguments),
  prove: (draft) => readCreation(draft, intent),
})

const READERS: Readonly<Record<string, Reader>> = {
  'assistant-provider-canvas-safe-move-intent-v1': readMove,
  'assistant-provider-canvas-safe-arrange-intent-v1': readArrangement,
  'assistant-provider-canvas-create-node-intent-v1': readNewNode,
}

/** What the page reports of a claimed execution; null while nobody can say what came of it. */
export async function reportFirstVersion(
  tools: CanvasTools,
  execution: unknown,
  status: string,
): Promise<ProviderCanvasReport | null> {
  const intent = asRecord(asRecord(execution).intent) as FirstIntent & UnknownRecord
  const { executionKey, intentDigest, schema, toolName: tool } = intent
  // The reader is called for every status, which is harmless because it just prepares closures;
  // the canvas changes when run is called.
  const change = READERS[schema]?.(tools, intent)
  const head = { protocol: 'assistant-provider-canvas-tool-report-v1', tool, executionKey, intentDigest } as const
  const readContext = (): CreationContext | undefined => {
    const key = tools.host.getAssistantCanvasScope?.()?.workflowScopeKey ?? ''
    return tools.facade.readAssistantCanvasMutationBindingV2(key)?.creationContext
  }

  // Stays undefined unless a dispatch runs here. A proof found later then takes the context of the
  // canvas as it is at that time.
  let continuationContext: CreationContext | undefined
  if (status === 'dispatch') {
    const made: Made = change
      ? await makeChange(tools, () => {
          const result = change.run()
          // Before the user can pan: the next call is planned on exactly this canvas.
          continuationContext = readContext()
          return result
        })
      : { status: 'refused', reason: 'action-intent-invalid' }
    if (made.status === 'refused') {
      // A stale configuration gets its own summary, as the reason lies in the catalogue and not in
      // the canvas.
      const isOldCatalogue = made.reason === 'assistant-create-node-configuration-stale'
      const summary = isOldCatalogue ? CONFIGURATION_SNAPSHOT_CHANGED_SUMMARY : '没有修改画布。'
      return { ...head, status: 'failed', mutationCount: 0, summary, code: failureCodeOf(made.reason) }
    }
    // Nothing was changed, so no receipt is looked for; the digest of the context takes its place,
    // or that of the intent when no context can be read.
    if (made.status === 'unchanged') {
      const readbackDigest = continuationContext?.contextDigest ?? intentDigest
      return {
        ...head,
        status: 'already-arranged',
        mutationCount: 0,
        summary: '当前选择已经符合目标排列。',
        readbackDigest,
      }
    }
  }
  // Reached after a change and for every status other than dispatch. An unknown schema leaves
  // proof undefined.
  const proof = change && (await readSaved(tools, change.prove))
  if (proof) {
    const { receipt, undoRecovery } = proof
    return withoutAbsent({
      ...head,
      ...pickMembers(intent, ['canvasTransactionId', 'undoTransactionId']),
      status: 'verified',
      mutationCount: change.mutationCount,
      summary: '已核对画布变更。',
      receiptId: receipt.id,
      readbackDigest: readbackDigestOf(receipt),
      undoRecovery,
      continuationContext: continuationContext ?? readContext(),
    })
  }
  // The live draft may hold the change although the saved canvas did not prove it. Null then keeps
  // the execution open, even at reconcile-final, instead of reporting zero mutations for a change
  // that is there.
  const isUnsaved = change !== undefined && change.prove(tools.readDraft()) !== null
  return status === 'reconcile-final' && !isUnsaved
    ? { ...head, status: 'recovery-required', mutationCount: 0, summary: '画布执行结果需要核对。' }
    : null
}
