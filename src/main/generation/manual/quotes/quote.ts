/*
 * Obtains a quote for a node and keeps what it was based on. A request is read and its model
 * looked up first; then, within the granted root and one at a time for each node, the price bound
 * is found, the quote admitted, the references prepared, the run compiled and recorded, and the
 * service asked. The basis stays in memory under the node, where currentBasis finds it by its
 * offer id, so that compileManualRun can be repeated with the same values.
 */
import { codedError } from '#shared/kit/errors.ts'
import type { NodeQuoteResult } from '#shared/generation/requests/answers.ts'
import type { RunInputProfile } from '#shared/models/protocols/run-v2/capability.ts'
import { category } from '#shared/models/protocols/run-v2/failure-texts.ts'
import type { QuoteTerms } from '#shared/models/protocols/run-v2/replies.ts'
import { asRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import { generationWorkflowScopeKey } from '#main/storage/grants/identity/workflow-identity.ts'
import type { CanvasStorageContext, SenderEvent } from '#main/storage/grants/types.ts'
import { createKeyedLock } from '#shared/kit/waiting.ts'
import type { PreparedReferences } from '../../runs/v2/input/reference-uploads.ts'
import { compileGenerationRunSelection, type SelectionInput } from '../../runs/v2/input/selection.ts'
import type { ManualGenerationTarget } from '../../records/results/section-types.ts'
import { identityTextsOf } from '../../delivery/runs/run-request.ts'
import type { ManualContext } from '../context.ts'
import { fail } from '../failure.ts'
import {
  asksForManualPrice,
  asRunRequest,
  boundPrice,
  type PricedNode,
  readCatalogModel,
  readPricedNode,
} from '../prices/priced-node.ts'
import { openRecordAccess, type RecordAccess } from '../records/record-access.ts'
import type { GrantedCanvasView } from '../saved-node.ts'
import { admitQuote } from './admission.ts'
import { newAttemptId, offerOf } from './quote-terms.ts'
import { createManualGenerationReferences } from './references.ts'

/** What a quote was compiled from besides the node: its approval compiles the saved node with the same. */
export interface QuoteBasis extends Pick<SelectionInput, 'binding' | 'catalogModel'> {
  readonly offerId: string
  readonly target: ManualGenerationTarget
  readonly profile: RunInputProfile
  readonly maxQuotePoints: string
  readonly references: PreparedReferences | undefined
}

export type ManualQuotes = ReturnType<typeof createManualGenerationV2Quote>

/**
 * Leaves out the attempt id, so that successive attempts on one node share a key: they wait for
 * each other, and the newer basis replaces the older.
 */
const nodeKeyOf = ({ storageIdentity, workflowId, nodeId }: ManualGenerationTarget) =>
  [storageIdentity, workflowId, nodeId].join(':')

function targetOf(storage: CanvasStorageContext, node: PricedNode, request: UnknownRecord): ManualGenerationTarget {
  const { workflowScopeKey, inputSignature } = node.preview
  // The page's preview must belong to the canvas that was granted, otherwise the price would be
  // kept for another target.
  if (workflowScopeKey !== generationWorkflowScopeKey(storage)) fail('TARGET_CHANGED')
  return {
    kind: storage.storageKind,
    storageIdentity: storage.storageIdentity,
    workflowId: storage.canvasId,
    workflowFileName: storage.workflowFileName,
    workflowScopeKey,
    nodeId: node.originalNode.id,
    nodeType: node.binding.kind,
    inputSignature,
    generationAttemptId: newAttemptId(),
    executionRequestId: identityTextsOf(request).executionRequestId,
  }
}

export function compileManualRun(
  basis: QuoteBasis,
  { request, originalNode }: Pick<SelectionInput, 'request' | 'originalNode'>,
) {
  // Binding, model, identity, limit and references come from the basis, so a later compile differs
  // from the quoted one only where the request or node does.
  const input = {
    request,
    originalNode,
    binding: basis.binding,
    catalogModel: basis.catalogModel,
    executionIdentity: basis.target,
    pinnedReferences: basis.references?.pinnedReferences ?? [],
    fundingContext: { protocol: 'standalone-generation-v1' },
    maxUserChargePoints: basis.maxQuotePoints,
    sourceAspectPolicy: 'original-metadata',
    transcriptSource: basis.profile.operation === 'audio.transcribe',
  } as const
  return compileGenerationRunSelection(input).prepared
}

async function askService({ runner, observe }: RecordAccess, signal?: AbortSignal): Promise<QuoteTerms> {
  observe({ operation: 'quote', phase: 'started' })
  // A thrown failure is reported with its category and thrown on; an answer that refuses is
  // reported below without one and becomes an error with the answer's code.
  const answer = await runner.quote(signal).catch((failure: unknown) => {
    observe({ operation: 'quote', phase: 'interrupted', category: category(failure, signal) })
    throw failure
  })
  observe({ operation: 'quote', phase: answer.ok ? 'succeeded' : 'interrupted' })
  if (!answer.ok) throw codedError(answer.code)
  return answer.quote
}

/** Gets the service's binding price for exactly one node, input and account, and keeps it in a record. */
export function createManualGenerationV2Quote(context: ManualContext) {
  const { account, priceCatalog, clock } = context
  const prepareReferences = createManualGenerationReferences(context)
  // Written only after the service has answered and the offer is made, so a failed quote leaves
  // the node's earlier entry in place.
  const currentOffers = new Map<string, QuoteBasis & { readonly expiresAt: number }>()
  // A second press must not meet the first one's upload half done.
  const inTurn = createKeyedLock()

  async function quoteTarget(
    view: GrantedCanvasView,
    node: PricedNode,
    target: ManualGenerationTarget,
    owned: UnknownRecord,
    catalogModel: object,
  ): Promise<NodeQuoteResult> {
    const { binding, accountDigest, originalNode, signal } = node
    const request = asRunRequest(owned)
    const { model, profile, policy } = await boundPrice(context, node, request, catalogModel)
    // Comes after the price bound, which can fail before any record is retired, and before the
    // references, so that a blocked node prepares none.
    await admitQuote(context, { view, target, accountDigest })
    const references = await prepareReferences({ view, request, profile, accountDigest, appId: binding.appId, signal })
    const { maxQuotePoints } = policy
    const offerId = `offer-${crypto.randomUUID()}`
    const basis = { offerId, target, binding, catalogModel, profile, maxQuotePoints, references }
    // Compiled from the same basis that is stored below, so what is kept for the approval is what
    // was quoted.
    const prepared = compileManualRun(basis, { request, originalNode })

    const display = { nodeTitle: trimmedText(asRecord(owned.node).title).slice(0, 160), modelTitle: model.title }
    const preview = { offerId, actorDigest: view.actorDigest, maxQuotePoints, display }
    const access = openRecordAccess(context, { view, target, accountDigest, mode: 'preview', signal })
    try {
      // The record has to exist before the service is asked, because the offer is made from the
      // record read back afterwards.
      await access.capture({ prepared, accountDigest, preview })
      const terms = await askService(access, signal)
      const manualGenerationOffer = offerOf(await access.read())
      // The fresh quote also tests the prices shown earlier; if one shown as exact differs, the
      // snapshots are dropped and the quote itself goes on unchanged.
      priceCatalog.reconcile(account.connection(), binding.modelId, profile, terms)
      // Removes expired entries of other nodes too, as nothing else takes them out of the map.
      for (const [key, { expiresAt }] of currentOffers) if (expiresAt <= clock()) currentOffers.delete(key)
      currentOffers.set(nodeKeyOf(target), { ...basis, expiresAt: Date.parse(terms.expiresAt) })
      const { billingMode, quoteKind } = terms
      const price = { costPoints: Number(terms.userChargeLimitPoints), billingMode, quoteKind, unit: 'points' } as const
      return { ok: true, quote: { ...price, modelId: binding.modelId, specId: profile.specId }, manualGenerationOffer }
    } finally {
      access.dispose()
    }
  }

  async function quote(event: SenderEvent, request: UnknownRecord, signal?: AbortSignal) {
    if (!asksForManualPrice(request)) return undefined
    // Decided before the references are read: a dropped file can be read only once, and the first path may need it.
    const node = readPricedNode(context, request, signal)
    const catalogModel = await readCatalogModel(context, node, 'model')
    if (!catalogModel) return undefined
    return await context.storage.withGrantedExecutionRoot(event, request, (owned, storage) => {
      // A new attempt id is made here for each press, before the wait for the lock; the lock
      // itself goes by the node.
      const target = targetOf(storage, node, owned)
      return inTurn(nodeKeyOf(target), () =>
        quoteTarget(context.viewOf(event, storage), node, target, owned, catalogModel),
      )
    })
  }

  /** Nothing once a newer quote has been made for the node, or the process that made this one has ended. */
  function currentBasis(target: ManualGenerationTarget, offerId: string | undefined): QuoteBasis | undefined {
    const basis = currentOffers.get(nodeKeyOf(target))
    // Expiry is not looked at here: an entry can outlive its quote until the next successful one
    // sweeps it.
    return basis?.offerId === offerId ? basis : undefined
  }

  return Object.freeze({ quote, currentBasis, prepareReferences })
}
