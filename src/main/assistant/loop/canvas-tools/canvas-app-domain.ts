/*
 * Serves one run's canvas through the broker: reads its context, has a node created, saves it,
 * shows it and finds it again in the file. `run` remembers the receipt id and interaction revision
 * from the answer under the command's execution key; `persist` needs the first and
 * `presentVerified` the second, so both depend on an earlier `run` of the same instance.
 * `readCreated` relies on the file alone and works without that memory. Methods that are handed a
 * scope or a plan refuse one that belongs to another run.
 */
import { readAssistantNodeCapabilityDescriptorV2 } from '#shared/assistant/capabilities/descriptor.ts'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { rebuildCanvasV3AssistantConfigurationBundleV2 } from '#shared/assistant/catalogue/bundle.ts'
import type { MediaCatalogFacts } from '#shared/assistant/catalogue/types.ts'
import type { ExecutionReceipt } from '#shared/canvas/assistant/types.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { matches } from '#shared/kit/records.ts'
import { type RunScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { asList, asRecord } from '#shared/kit/values.ts'
import { cleanCanvasDraftPlan } from '../../records/canvas-plans/create-draft-plan.ts'
import type { CanvasDraftPlan } from '../../records/canvas-plans/draft-plan.ts'
import type { CanvasBroker } from './broker.ts'
import type { CanvasAppDomain } from './types.ts'

/**
 * A receipt id that does not match is not remembered, and a later `persist` for that command then
 * fails with RECEIPT_MISSING.
 */
const RECEIPT_ID = /^[A-Za-z0-9._:-]{1,160}$/

function fail(reason: 'SCOPE' | 'RECEIPT_MISSING'): never {
  throw codedError(`HARNESS_CANVAS_DOMAIN_${reason}`)
}

type DomainBroker = Pick<CanvasBroker, 'request' | 'ensureOriginalFile' | 'readOriginal' | 'hasRoom'>

/** How one run reads its canvas, has a node created there, and finds it in the saved file. */
export function createHarnessCanvasAppDomain({
  scope,
  broker,
}: {
  readonly scope: RunScope
  readonly broker: DomainBroker
}): CanvasAppDomain {
  /** Of creations in this process: without them a node is still found, but neither saved anew nor shown. */
  const receiptIds = new Map<string, string>()
  const revisions = new Map<string, number>()

  // Compared as canonical JSON, so an equal copy of the scope passes and need not be the same
  // object.
  const assertScope = (actual: RunScope) => {
    if (canonicalJson(actual) !== canonicalJson(scope)) fail('SCOPE')
  }
  function planOf(value: CanvasDraftPlan): CanvasDraftPlan {
    const plan = cleanCanvasDraftPlan(value)
    assertScope(plan.source.scope)
    return plan
  }

  return Object.freeze<CanvasAppDomain>({
    async readOverview(actual, source) {
      assertScope(actual)
      return cleanAssistantSafeCanvasSummaryV1((await broker.request(source, 'context', undefined)).summary)
    },

    async readContext(actual, source, signal) {
      assertScope(actual)
      const { summary: given, mediaCatalogFacts } = await broker.request(source, 'context', undefined, signal)
      const summary = cleanAssistantSafeCanvasSummaryV1(given)
      const context = { scopeKey: scopeDigest(scope), summary, mediaCatalogFacts }
      // An interaction in progress means busy unless the summary carries a creation context. The
      // busy result returns before the configuration check below.
      if (summary.interactionKind !== 'idle' && !summary.creationContext) return { ...context, readiness: 'busy' }
      // Nothing of the rebuilt bundle is returned; the calls matter because a throw in either one
      // keeps the context from being handed out.
      const { mediaConfiguration } = readAssistantNodeCapabilityDescriptorV2(summary)
      rebuildCanvasV3AssistantConfigurationBundleV2(
        mediaCatalogFacts as unknown as MediaCatalogFacts,
        mediaConfiguration,
      )
      return context
    },

    async hasRoom(source) {
      // Has to come first: it makes sure of the readback handle for the file that `hasRoom` asks
      // about.
      await broker.ensureOriginalFile(source)
      return broker.hasRoom(scope)
    },

    async run(command, actual, signal, source) {
      assertScope(actual)
      const answer = await broker.request(source, 'create', command, signal)
      const { receiptId, userInteractionRevision } = answer
      if (matches(receiptId, RECEIPT_ID)) receiptIds.set(command.executionKey, receiptId)
      // Zero is a valid revision and is kept; -1, 1.5 or a missing value is not, and the node is
      // then not focused later.
      if (Number.isSafeInteger(userInteractionRevision) && userInteractionRevision! >= 0) {
        revisions.set(command.executionKey, userInteractionRevision!)
      }
      return answer
    },

    async persist(value, actual) {
      assertScope(actual)
      const { source, command } = planOf(value)
      const { executionKey, canvasTransactionId } = command
      const receiptId = receiptIds.get(executionKey) ?? fail('RECEIPT_MISSING')
      const { status } = await broker.request(source, 'save', { executionKey, receiptId, canvasTransactionId })
      // Any status other than these two, also an unknown one, counts as failed.
      return status === 'saved' || status === 'stale' ? status : 'failed'
    },

    async presentVerified(value) {
      const { source, command, planDigest } = planOf(value)
      const { executionKey, nodeIdentity, kind, content = '' } = command
      const userInteractionRevision = revisions.get(executionKey)
      // Removed before the request, so a creation is shown at most once, even if the focus command
      // fails.
      revisions.delete(executionKey)
      if (userInteractionRevision === undefined) return
      await broker.request(source, 'focus', {
        cueId: `main-focus-${planDigest}`,
        targetNodeIds: [nodeIdentity],
        userInteractionRevision,
        presentation: kind !== 'text' && content.trim() !== '' ? 'edit-prompt' : 'inspect',
      })
    },

    async readCreated(value) {
      const { source, command } = planOf(value)
      await broker.ensureOriginalFile(source)
      // Read with no await after the file was ensured, since a save could begin in between.
      const draft = asRecord(broker.readOriginal(scope).draft).v2Canvas as CanvasDraft | undefined
      if (!draft) return null
      const nodes = draft.nodes.filter(({ id }) => id === command.nodeIdentity)
      const ledger = asList(asRecord(draft.assistantTaskLedger).executionReceipts) as readonly ExecutionReceipt[]
      const receipts = ledger.filter(
        ({ executionKey, proposalId }) => executionKey === command.executionKey || proposalId === command.actionId,
      )
      const [[node], [receipt]] = [nodes, receipts]
      if (!node || !receipt || nodes.length > 1 || receipts.length > 1) return null
      const { verification } = receipt
      // A verification without a warnings field gets an empty list on a copy, so the draft read
      // from the file stays as it was. A receipt with no verification passes unchanged.
      const isBare = verification && !Object.hasOwn(verification, 'warnings')
      return {
        node,
        draft,
        receipt: isBare ? { ...receipt, verification: { ...verification, warnings: [] } } : receipt,
      }
    },
  })
}
