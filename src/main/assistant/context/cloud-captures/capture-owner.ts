/*
 * Keeps captures of a canvas in memory by capture id until they expire, go stale or are released.
 * A call needs a durably opened record, then joins a capture already held or starts a build, which
 * asks the page for its inventory and then for the content under the references made from it.
 * Answers come in through an IPC handler that passes them to the exchange waiting on the capture.
 * The map and its byte count are shared state that only release reduces, and the state is checked
 * again after waits because any of them can outlive a capture.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { utf8Length } from '#primitives'
import { readAssistantNodeCapabilityDescriptorV2 } from '#shared/assistant/capabilities/descriptor.ts'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import type { CapabilityDescriptor } from '#shared/assistant/facades/types.ts'
import {
  cleanAssistantCanvasQueryCaptureResponseV2,
  type CapturePhase,
} from '#shared/assistant/formats/capture-events.ts'
import type { ExportedQueryReferences } from '#shared/assistant/query/types.ts'
import { ASSISTANT_CHANNELS } from '#shared/bridge/assistant.ts'
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { exactRecord, matches, orNull } from '#shared/kit/records.ts'
import { givingWay } from '#shared/kit/steps.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import {
  cleanAssistantProviderAcceptedToolIdentityV2,
  type AcceptedToolIdentity,
} from '../../records/tools/accepted-identity.ts'
import type { OwnedRuntimeRouter } from '../../store/router-types.ts'
import { canvasScopeOf } from '../../store/thread-of-run.ts'
import { readSavedCanvas, type CanvasFileStorage } from '../saved-canvas/read-canvas.ts'
import {
  assistantCanvasQueryStorageBindingCurrentV2,
  canvasFactsDigestOf,
  createAssistantCanvasQueryStorageReaderV2,
  queryStorageBindingOf,
  type QueryStorageBinding,
} from '../saved-canvas/storage-binding.ts'
import { createAssistantCanvasQueryInventoryReferencesV2, type CaptureInventory } from './capture-inventory.ts'
import {
  captureLifetimeForPreparation,
  cleanAssistantCanvasQueryCaptureResultV2,
  copyAssistantCanvasQueryDataV2,
  MAX_CAPTURE_BYTES,
  publicScopeOf,
  refuseCapture,
  type CaptureRequest,
  type CaptureResult,
} from './capture-rules.ts'
import { askPage, sendToPage, type AskingCapture } from './page-exchange.ts'
import { createPageLeases, type PageLease } from './page-leases.ts'

// A cloud run reads a canvas as the page shows it: one frozen picture for each query that was durably opened. It is
// private evidence of the run's records, never a result that the model gets.

const MAX_HELD = 4
const MAX_REFERENCE_BYTES = 8192
const BUNDLE_SCHEMA = 'assistant-canvas-query-captured-bundle-v2'

export interface QueryPreparation {
  readonly captureLifetimePolicy?: unknown
  readonly startDescriptorDigest: string
  readonly catalogBinding: {
    readonly nodeCapabilityDescriptorDigest: string
    readonly nodeCapabilityCatalogRevision: string
  }
}

export interface OpenedQuery {
  readonly captureId: string
  readonly openedDigest: string
  /**
   * This becomes the capture's readAt, so its lifetime runs from the durable opening and not from
   * the moment the page answers.
   */
  readonly openedAt: number
  readonly preparation: QueryPreparation
}

/** The durable records of cloud runs. */
export interface QueryRecords {
  readonly readOpened: (identity: AcceptedToolIdentity) => Promise<OpenedQuery | null>
  /** Derives the preparation anew from the accepted call, and fails when the stored one differs. */
  readonly validatePreparation: (preparation: QueryPreparation) => Promise<unknown>
  readonly readStartDescriptor: (identity: AcceptedToolIdentity) => Promise<UnknownRecord | null>
}

export interface QueryCaptureNeeds {
  readonly registrar: Pick<Registrar, 'handle'>
  readonly router: Pick<OwnedRuntimeRouter, 'hasSenderBinding'>
  readonly storage: CanvasFileStorage
  readonly records: QueryRecords
  readonly clock?: () => number
  readonly timeoutMs?: number
}

/** By which callers name a capture. */
export interface CaptureReference {
  readonly identity: AcceptedToolIdentity
  readonly captureId: string
  readonly openedDigest: string
}

export interface CapturedBundle extends CaptureReference, Omit<CaptureResult, 'schema'> {
  readonly schema: typeof BUNDLE_SCHEMA
  readonly readAt: number
  readonly expiresAt: number
  readonly descriptor: CapabilityDescriptor
  readonly inventory: CaptureInventory
  readonly references: ExportedQueryReferences
  readonly storageBinding: QueryStorageBinding
}

/**
 * Until the build succeeds, bundle is null and bytes is 0, so a release in between subtracts
 * nothing from the shared count. Callers that arrive meanwhile share building. A validation,
 * detail or exchange that is not null means the page still owes an answer.
 */
interface HeldCapture extends AskingCapture, CaptureReference {
  readonly readAt: number
  readonly lease: PageLease
  readonly storageBinding: QueryStorageBinding
  building: Promise<CapturedBundle>
  bundle: CapturedBundle | null
  bytes: number
  validation: Promise<true> | null
  detail: { readonly key: string; readonly facts: Promise<UnknownRecord> } | null
  timer: NodeJS.Timeout | undefined
}

/**
 * Undefined and null count as equal, and the order of keys does not matter.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a ?? null) === canonicalJson(b ?? null)

export function registerAssistantCanvasQueryCaptureIpcV2({
  clock = Date.now,
  records,
  registrar,
  router,
  storage,
  timeoutMs = 12_000,
}: QueryCaptureNeeds) {
  const held = new Map<string, HeldCapture>()
  let heldBytes = 0
  let sweep: Promise<unknown> | null = null
  let isDisposed = false
  const bindings = createAssistantCanvasQueryStorageReaderV2(storage)
  // Several captures may rest on one lease, and they all go with it. A Map allows entries to be
  // deleted while it is iterated.
  const leases = createPageLeases(router, (lease) => {
    for (const capture of held.values()) if (capture.lease === lease) release(capture.captureId, capture)
  })

  // Late callers such as a timer or a failed build pass expected, so they cannot remove a newer
  // capture held under the same id. A second call finds nothing and returns before the bytes are
  // subtracted again.
  function release(captureId: string, expected?: HeldCapture): void {
    const capture = held.get(captureId)
    if (!capture || (expected && capture !== expected)) return
    held.delete(captureId)
    heldBytes -= capture.bytes
    clearTimeout(capture.timer)
    // A question still open is failed now, so its waiter does not have to sit out the timeout.
    capture.exchange?.fail('STALE')
    sendToPage(capture, { phase: 'release', captureId, payload: null })
  }

  /** Asked before and after every wait. A capture that no longer holds is let go at once. */
  function assertCurrent(capture: HeldCapture): QueryStorageBinding {
    const { captureId, expiresAt, identity, lease, readAt, storageBinding } = capture
    // The start is included and the end is not: with readAt 1000 and expiresAt 5000, a capture
    // holds at 1000 and 4999 but not at 999 or 5000. A clock set back to before the opening
    // therefore ends it too.
    const now = clock()
    const isLive =
      !isDisposed && held.get(captureId) === capture && leases.isCurrent(lease) && now >= readAt && now < expiresAt
    // The storage binding is read afresh and compared with the one taken when the capture was
    // first held, so a canvas file that no longer agrees with it makes the capture stale.
    const binding = isLive ? bindings.read({ sender: lease.page }, identity.scope) : null
    if (binding && assistantCanvasQueryStorageBindingCurrentV2(storageBinding, binding)) return binding
    release(captureId, capture)
    return refuseCapture('STALE')
  }

  async function ask(capture: HeldCapture, phase: CapturePhase, payload: object): Promise<UnknownRecord> {
    // The user may have saved since.
    await bindings.readAhead({ sender: capture.lease.page }, capture.identity.scope)
    // This check is synchronous and directly precedes the question, so the capture cannot lapse
    // between the two. Moving it above the wait would lose that.
    assertCurrent(capture)
    return askPage(capture, phase, payload, { clock, timeoutMs })
  }

  function expireLater(capture: HeldCapture): void {
    // A timer may fire while the clock still shows an earlier time, for instance after the clock
    // was set back. It is then set again for the rest. Being unreferenced, the timer does not keep
    // the process running.
    const expire = () => (clock() < capture.expiresAt ? expireLater(capture) : release(capture.captureId, capture))
    capture.timer = setTimeout(expire, Math.max(0, capture.expiresAt - clock())).unref()
  }

  // The order is fixed: the answer to begin yields the inventory, its references go out with
  // complete, and the content that returns is checked against them. The capture gets its bundle
  // only in the last synchronous stretch, so a failure before that leaves just the entry in the
  // map, which hold releases.
  async function build(capture: HeldCapture, preparation: QueryPreparation): Promise<CapturedBundle> {
    const { captureId, expiresAt, identity, openedDigest, readAt, storageBinding } = capture
    const { catalogBinding, startDescriptorDigest } = preparation
    // Validating the preparation is itself a wait during which the capture can expire or be
    // released, hence a check on either side of it.
    async function confirm(): Promise<void> {
      assertCurrent(capture)
      await records.validatePreparation(preparation)
      assertCurrent(capture)
    }

    const start = await records.readStartDescriptor(identity)
    // The descriptor comes from the recorded start of the run. Its digest has to match the
    // preparation before anything in it is used or the page is asked.
    if (!start || digest('assistant-provider-start-descriptor-v2', start) !== startDescriptorDigest)
      return refuseCapture('CONFLICT')
    const summary = cleanAssistantSafeCanvasSummaryV1(start.safeCanvasSummary)
    const descriptor = readAssistantNodeCapabilityDescriptorV2(summary) as unknown as CapabilityDescriptor
    const { catalogRevision, descriptorDigest } = descriptor as { catalogRevision: string; descriptorDigest: string }
    // The summary must yield the very descriptor and catalog revision that the preparation was
    // bound to; if either differs, the capture is a conflict.
    const isFrozen =
      descriptorDigest === catalogBinding.nodeCapabilityDescriptorDigest &&
      catalogRevision === catalogBinding.nodeCapabilityCatalogRevision
    if (!isFrozen) return refuseCapture('CONFLICT')

    const scope = publicScopeOf(identity.scope)
    const { workflowScopeKey } = identity.scope
    const request: CaptureRequest = { identity, captureId, workflowScopeKey, scope, readAt, expiresAt, descriptor }
    const listed = await ask(capture, 'begin', request)
    await confirm()
    // The expected binding is made from the values held here, so a list that the page made for
    // another capture, time span or descriptor is refused.
    const inventoryOwner = createAssistantCanvasQueryInventoryReferencesV2(listed, {
      identity,
      captureId,
      scope,
      readAt,
      expiresAt,
      catalogRevision,
      descriptorDigest,
    })
    // Gives other work of the main process a turn between long synchronous steps. The capture can
    // go stale in that gap, which the next ask or the final check notices.
    await nextTurn()
    const shown = await ask(capture, 'complete', inventoryOwner.completion)
    await confirm()
    const summaryScopeDigest = summary.scopeDigest
    await nextTurn()
    const rules = { request, inventoryOwner, summaryScopeDigest }
    const result = await givingWay(cleanAssistantCanvasQueryCaptureResultV2(shown, rules))
    await nextTurn()
    const bundle = copyAssistantCanvasQueryDataV2<CapturedBundle>({
      ...result,
      schema: BUNDLE_SCHEMA,
      openedDigest,
      readAt,
      expiresAt,
      descriptor,
      inventory: inventoryOwner.inventory,
      references: inventoryOwner.references.exportPrivateState(),
      storageBinding,
    })
    await nextTurn()
    const bytes = utf8Length(JSON.stringify(bundle))
    // Nothing waits from here to the return, so check, limit and addition act as one step. Two
    // builds that finish together cannot both claim the same free room.
    assertCurrent(capture)
    // The limit is on the sum of all captures that are built. With a refusal here, bytes is still
    // 0, so the release that follows leaves the count right.
    if (heldBytes + bytes > MAX_CAPTURE_BYTES) return refuseCapture('LIMIT')
    capture.bundle = bundle
    capture.bytes = bytes
    heldBytes += bytes
    return bundle
  }

  function validate(capture: HeldCapture): Promise<true> {
    const { captureId, identity } = capture
    const confirm = async (): Promise<true> => {
      const answer = await ask(capture, 'validate', { identity, captureId })
      // The whole answer is compared, so one with an extra field or another identity is as stale
      // as one that says false.
      if (!same(answer, { identity, captureId, current: true })) return refuseCapture('STALE')
      assertCurrent(capture)
      return true
    }
    // Callers that come while a check is under way share it. It is cleared once settled, whether
    // it succeeded or failed, so the next call asks the page anew.
    capture.validation ??= confirm().finally(() => (capture.validation = null))
    return capture.validation
  }

  /** Makes room by what no longer holds. A capture is never given up for being old or for a page that is slow. */
  function releaseStale(): Promise<unknown> {
    const isBusy = ({ bundle, detail, exchange, validation }: HeldCapture) =>
      !bundle || !!exchange || !!validation || !!detail
    // One busy capture exempts every capture of its page from being asked. Of two captures on a
    // page, with one still being built, neither is validated in this sweep.
    const busyPages = [...held.values()].filter(isBusy).map(({ lease }) => lease.page)
    async function check(capture: HeldCapture): Promise<void> {
      // The order of the two tests matters: assertCurrent releases an expired or outdated capture
      // even when its page is busy and will not be asked.
      if (!orNull(() => assertCurrent(capture)) || busyPages.includes(capture.lease.page)) return
      await validate(capture).catch((error: unknown) => {
        // Only an error that ends in _STALE gives the slot back here. After another failure the
        // capture stays held, and the sweep still completes because the error goes no further.
        if (String((error as Error).message).endsWith('_STALE')) release(capture.captureId, capture)
      })
    }
    sweep ??= Promise.all([...held.values()].map(check)).finally(() => (sweep = null))
    return sweep
  }

  // Null means that nothing is held under the id. The same id with another identity or digest is a
  // conflict and not a miss, so the held capture is not replaced. The promise returned may still
  // be pending.
  function findHeld(identity: AcceptedToolIdentity, opened: OpenedQuery): Promise<CapturedBundle> | null {
    const capture = held.get(opened.captureId)
    if (!capture) return null
    if (!same(capture.identity, identity) || capture.openedDigest !== opened.openedDigest)
      return refuseCapture('CONFLICT')
    assertCurrent(capture)
    return capture.building
  }

  function hold(identity: AcceptedToolIdentity, opened: OpenedQuery): Promise<CapturedBundle> {
    // Captures still being built take a slot as well. There is no wait between this test and
    // held.set, so callers running side by side cannot exceed four.
    if (held.size >= MAX_HELD) return refuseCapture('LIMIT')
    const { captureId, openedAt: readAt, openedDigest, preparation } = opened
    const lease = leases.find(canvasScopeOf(identity.scope)) ?? refuseCapture('SCOPE_UNAVAILABLE')
    const storageBinding = bindings.read({ sender: lease.page }, identity.scope) ?? refuseCapture('SCOPE_UNAVAILABLE')
    const expiresAt = readAt + captureLifetimeForPreparation(preparation)
    // Refused before anything is held, because a time that is not a safe integer would also spoil
    // expiresAt and with it the timer and the range check.
    if (!Number.isSafeInteger(readAt)) return refuseCapture('CONFLICT')
    const own = { identity, captureId, openedDigest, readAt, expiresAt, lease, storageBinding }
    const unbuilt = { bundle: null, bytes: 0, validation: null, detail: null, exchange: null, timer: undefined }
    // The real building promise is set below within the same synchronous stretch, so findHeld
    // cannot hand out the undefined.
    const capture: HeldCapture = { ...own, ...unbuilt, building: undefined as never }
    // Held before the first wait, so that whoever asks meanwhile shares it.
    held.set(captureId, capture)
    expireLater(capture)
    // A failed build frees its slot at once, and the error still reaches everyone who shares the
    // promise. A later call can then start afresh.
    capture.building = build(capture, preparation).catch((error: unknown) => {
      release(captureId, capture)
      throw error
    })
    // Its caller may have gone away.
    capture.building.catch(() => {})
    return capture.building
  }

  function heldFor(reference: CaptureReference): { readonly capture: HeldCapture; readonly bundle: CapturedBundle } {
    // The reference is treated as plain data: it is copied under a size limit, must have exactly
    // the three keys, and has its identity cleaned before it is compared.
    const copied = copyAssistantCanvasQueryDataV2(reference, MAX_REFERENCE_BYTES)
    const invalid = () => refuseCapture('INVALID')
    const { captureId, identity, openedDigest } = exactRecord(
      copied,
      ['identity', 'captureId', 'openedDigest'],
      invalid,
    )
    const cleaned = cleanAssistantProviderAcceptedToolIdentityV2(identity)
    const capture = held.get(captureId as string)
    const isOwn = capture?.bundle && same(capture.identity, cleaned) && capture.openedDigest === openedDigest
    // An unknown id, a capture not yet built and one with another identity or digest are all
    // answered alike.
    if (!isOwn) return refuseCapture('STALE')
    assertCurrent(capture)
    return { capture, bundle: capture.bundle! }
  }

  async function validateCaptureCurrent(reference: CaptureReference): Promise<true> {
    const { capture } = heldFor(reference)
    try {
      return await validate(capture)
    } catch (error) {
      // Any failure releases the capture here, whereas the sweep lets it stay after errors other
      // than stale ones.
      release(capture.captureId, capture)
      throw error
    }
  }

  function takeAnswer({ frame, sender }: PageEvent, value: unknown): boolean {
    const response = orNull(() => cleanAssistantCanvasQueryCaptureResponseV2(value))
    if (!response) return false
    const capture = held.get(response.captureId)
    const exchange = capture?.exchange
    if (!exchange) return false
    const { lease } = capture
    // The sender and its frame must be those of the lease, and the frame must still be the page's
    // main frame at this moment.
    const isFromPage = sender === lease.page && frame === lease.frame && frame === sender.mainFrame()
    // A wrong phase or origin does more than get the answer rejected: it also ends the question
    // that was open.
    if (exchange.phase !== response.phase || !isFromPage) {
      exchange.fail('STALE')
      return false
    }
    // When this check fails, it has already released the capture and failed the exchange, so only
    // the page's reply is left to give.
    if (!orNull(() => assertCurrent(capture))) return false
    // A page that declines a validation makes the capture stale, which lets a sweep free its slot.
    // Declining another phase only means that the data could not be had.
    if (response.ok) exchange.succeed(response.payload)
    else exchange.fail(response.phase === 'validate' ? 'STALE' : 'UNAVAILABLE')
    return true
  }
  const removeHandler = registrar.handle(ASSISTANT_CHANNELS.answerAssistantCanvasQueryCaptureV2, (event, response) => ({
    ok: takeAnswer(event, response),
  }))

  return Object.freeze({
    /** A canvas can be read once the page that shows it is attached for it. */
    attach: leases.attach,
    revoke: ({ id }: Pick<PageEvent['sender'], 'id'>): void => leases.revoke(id),
    revokeSenderId: leases.revoke,
    async capture(value: AcceptedToolIdentity): Promise<CapturedBundle> {
      const identity = cleanAssistantProviderAcceptedToolIdentityV2(value)
      // Expired captures are cleared by the clock before the first wait, without relying on their
      // timers having fired.
      for (const capture of held.values()) if (capture.expiresAt <= clock()) release(capture.captureId, capture)
      const opened = (await records.readOpened(identity)) ?? refuseCapture('UNAVAILABLE')
      await records.validatePreparation(opened.preparation)
      const known = findHeld(identity, opened)
      if (known) return known
      const lease = leases.find(canvasScopeOf(identity.scope))
      if (lease) await bindings.readAhead({ sender: lease.page }, identity.scope)
      // The sweep runs whenever anything is held, not just when all four slots are taken.
      if (held.size > 0) await releaseStale()
      // Looked up again because another call may have started the same capture during the waits
      // above. A wait between this lookup and hold would let two calls build it twice.
      return findHeld(identity, opened) ?? hold(identity, opened)
    },
    readCapture: (reference: CaptureReference): CapturedBundle => heldFor(reference).bundle,
    /** Without asking the page. */
    validateCurrent: (reference: CaptureReference): true => !!heldFor(reference) as true,
    validateCaptureCurrent,
    async readNodeDetailFacts(reference: CaptureReference, detailId: string, nodeRef: string): Promise<UnknownRecord> {
      const { bundle, capture } = heldFor(reference)
      // The node must appear in the captured source itself, so details can be asked only for what
      // the capture shows.
      const isNode = bundle.source.nodes.some(({ descriptor }) => descriptor.nodeRef === nodeRef)
      if (!matches(detailId, /^capture-[0-9a-f-]{36}$/) || !isNode) return refuseCapture('INVALID')
      const key = `${detailId}:${nodeRef}`
      // A capture has one detail under way at a time. The same id and node share its promise, and
      // a different pair is refused instead of queued.
      if (capture.detail) return capture.detail.key === key ? capture.detail.facts : refuseCapture('CONFLICT')
      const { captureId, identity } = capture
      const read = async () => {
        const facts = await ask(capture, 'detail', { identity, captureId, detailId, nodeRef })
        // Called for its checks alone: it throws when the capture was released or outdated while
        // the page was answering.
        heldFor(reference)
        return copyAssistantCanvasQueryDataV2(facts)
      }
      // The reset runs only after read has settled, hence after this assignment, so a read that
      // fails early cannot leave the entry behind.
      capture.detail = { key, facts: read().finally(() => (capture.detail = null)) }
      return capture.detail.facts
    },
    /** The file that the capture rests on, once page and file still agree with it. */
    async readSavedWorkflow(reference: CaptureReference) {
      await validateCaptureCurrent(reference)
      // The validation above waited, so the capture is looked up again before its page and scope
      // are used.
      const { capture } = heldFor(reference)
      const { scope } = capture.identity
      // Text, digest and binding are taken from the same canvas inside one callback, so the text
      // returned is the one that the binding was computed for.
      const saved = readSavedCanvas(storage, { sender: capture.lease.page }, scope, (canvas) => {
        const { fileDigest, raw } = canvas
        const storageBinding = queryStorageBindingOf(scope, canvas, canvasFactsDigestOf(canvas))
        return Object.freeze({ raw, fileDigest, storageBinding })
      })
      const isCurrent =
        saved && assistantCanvasQueryStorageBindingCurrentV2(capture.storageBinding, saved.storageBinding)
      return isCurrent ? saved : refuseCapture('STALE')
    },
    release: (captureId: string): void => release(captureId),
    dispose(): void {
      // Set first, so that a build still waiting fails at its next check and cannot store a bundle
      // after the map was emptied.
      isDisposed = true
      leases.revokeAll()
      for (const captureId of held.keys()) release(captureId)
      removeHandler()
    },
  })
}
