/*
 * Checks what a model gets from the canvas query and detail tools, and what the stores keep of it.
 * Each test opens its own reader and either lets ask carry a call to its acknowledgement or drives
 * the product and the store by hand, to interrupt a read between two steps. The list heard records
 * the exchanges with the canvas, so it shows whether a read captured anew or used what was stored.
 * Failures are told apart by their reason code, and a failed read does not end the run.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { createAssistantProviderCanvasQueryProductV2 } from '#main/assistant/cloud-agent/reading/query-product.ts'
import type { ToolQueryStore } from '#main/assistant/cloud-agent/records/queries/query-family.ts'
import type { SealedReference } from '#main/assistant/cloud-agent/records/queries/read-records.ts'
import type { AcceptedToolIdentity } from '#main/assistant/records/tools/accepted-identity.ts'
import type { FolderRuntimeStore } from '#main/assistant/store/types.ts'
import type { NodeDetailPage } from '#shared/assistant/query/node-detail.ts'
import { testEdge, testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { openReader as openCloudReader } from './cloud-reader.ts'

const QUERY = 'tessary_canvas_query_nodes'
const DETAILS = 'tessary_canvas_read_node_details'
/**
 * The limit is the largest that is accepted: 33 is refused as an invalid argument further down.
 */
const ALL = { limit: 32, order: 'canvas-order' }

// Keeps what is written to stderr out of the test output, while the writer is still told that the
// write went through.
beforeEach(() => void vi.spyOn(process.stderr, 'write').mockReturnValue(true))

/**
 * Makes 12,500 characters, 500 more than one page of details carries. Reading the node therefore
 * takes two pages, 0 to 12,000 and 12,000 to 12,500.
 */
const LONG = '海'.repeat(12_500)
/**
 * In canvas order the kinds are text, image, text, so a limit of 2 leaves exactly one text node
 * for a second page.
 */
const DRAFT = {
  nodes: [testNode('text', 'a', { data: { text: LONG } }), testNode('image', 'b', { x: 900 }), testNode('text', 'c')],
  edges: [testEdge('a', 'b')],
}

/**
 * Reads the opening of a query back from the store. The call must have been opened before,
 * otherwise the read rejects.
 */
async function referenceOf(store: ToolQueryStore, identity: AcceptedToolIdentity) {
  const { captureId, openedDigest } = await store.readToolQueryOpenedV2(identity)
  return { identity, captureId, openedDigest }
}

const openReader = (draft: Partial<CanvasDraft> = DRAFT) => openCloudReader(draft)

const failureOf = (reasonCode: string) => ({ status: 'failed', canvasChanged: false, reasonCode })

it('answers queries, further pages and details from one look at the canvas, also after a restart', async () => {
  const reader = await openReader()
  const { ask, heard, product, start } = reader
  const first = await ask(QUERY, { ...ALL, limit: 2 })
  const { descriptors, nextCursor: cursor, snapshotDigest } = first.shown
  expect(descriptors.map(({ kind }) => kind)).toEqual(['text', 'image'])
  // A cursor has to come with the digest of the snapshot it belongs to; without the digest the
  // arguments are refused.
  const further = await ask(QUERY, { ...ALL, limit: 2, snapshotDigest, cursor })
  expect(further.shown).toMatchObject({ complete: true, descriptors: [{ kind: 'text' }] })

  const node = { nodeRef: descriptors[0]!.nodeRef, snapshotDigest }
  const details = await ask(DETAILS, node)
  const { nextDetailCursor, ...page } = details.shown as unknown as NodeDetailPage
  expect(page).toMatchObject({ complete: false, detail: { text: { start: 0, end: 12_000 } } })
  // Three calls lie behind this list. The canvas is captured once, by the first query, and its
  // node is read once; the rest is validation of that capture.
  expect(heard).toEqual(['begin', 'complete', 'validate', 'detail', 'validate'])
  const rest = await ask(DETAILS, { ...node, cursor: nextDetailCursor })
  expect(rest.shown).toMatchObject({ complete: true, detail: { text: { start: 12_000, end: 12_500 } } })
  // Skips the five entries checked above. The second page of details asks for no further detail,
  // since the first call stored the whole text.
  expect(heard.slice(5)).toEqual(['validate'])

  // A request that was already executed gives its stored reference again.
  expect(await product.execute(rest.request)).toEqual(rest.reference)
  const again = (await reader.openStores()).store as unknown as ToolQueryStore
  const {
    protocol: _protocol,
    sealedDigest,
    ...reference
  } = further.reference as SealedReference & { protocol: string }
  // The digest is held back from the lookup and compared afterwards. The reference is that of
  // call-2, yet the capture it leads to belongs to call-1, which took it.
  const captured = await again.readToolQueryCaptureV2(reference)
  expect(captured).toMatchObject({ sealedDigest, bundle: { identity: { toolCallId: 'call-1' } } })
  const { protocol: _details, ...sealed } = rest.reference as SealedReference & { protocol: string }
  // The same holds for details: call-4 answered with the last 500 characters, but its facts are
  // those of call-3 and hold the full text.
  expect(await again.readToolQueryDetailsV2(sealed)).toMatchObject({
    factsReference: { toolCallId: 'call-3' },
    facts: { node: { content: { text: LONG } } },
  })

  const state = await reader.readState()
  const { continuation } = reader
  const predecessor = { input: rest.request, start, state, tool: state.tools.at(-1)!, afterMutationSequence: 0 }
  const { querySource, summary } = await continuation.read(predecessor)
  expect(querySource).toMatchObject({ identity: { toolCallId: 'call-1' }, snapshotDigest })
  expect(summary).toEqual(captured.bundle.safeSummary)
  // The same predecessor that was accepted with a mutation sequence of 0 is refused with 9,
  // because a read from before a mutation no longer describes the canvas.
  await expect(continuation.read({ ...predecessor, afterMutationSequence: 9 })).rejects.toThrow('predates a mutation')
})

describe('a read that cannot be answered', () => {
  const DIGEST = 'a'.repeat(64)
  // Has the form of a node reference, so it passes the argument check and fails for want of a
  // snapshot.
  const NODE = `node-${'a'.repeat(48)}`
  // Each row holds a tool, its arguments and the expected reason. The first five fail on the
  // arguments alone; the last two are well formed but name a snapshot that this run did not
  // capture.
  const REFUSED: readonly (readonly [string, object, string])[] = [
    [QUERY, { ...ALL, limit: 33 }, 'ARGUMENTS_INVALID'],
    [QUERY, { ...ALL, cursor: `cursor-${'a'.repeat(48)}` }, 'ARGUMENTS_INVALID'],
    [QUERY, { ...ALL, kinds: [] }, 'ARGUMENTS_INVALID'],
    [QUERY, { ...ALL, titleOrContentSignal: 'a\tb' }, 'ARGUMENTS_INVALID'],
    [DETAILS, { nodeRef: 'action-1', snapshotDigest: DIGEST }, 'ARGUMENTS_INVALID'],
    [QUERY, { ...ALL, snapshotDigest: DIGEST }, 'CANVAS_QUERY_SOURCE_UNAVAILABLE'],
    [DETAILS, { nodeRef: NODE, snapshotDigest: DIGEST }, 'CANVAS_QUERY_SOURCE_UNAVAILABLE'],
  ]
  it('tells the model why, and leaves the run open for the next', async () => {
    const reader = await openReader()
    const { continuation } = reader
    for (const [name, given, reasonCode] of REFUSED) {
      const { request, shown } = await reader.ask(name, given)
      // The arguments stand on both sides so that a failed expectation shows which row it came
      // from.
      expect({ given, shown }).toMatchObject({ given, shown: failureOf(reasonCode) })
      const tool = (await reader.readState()).tools.at(-1)!
      expect(tool).toMatchObject({ executionState: 'failed', submissionState: 'submitted' })
      expect(await continuation.verifyFailure({ input: request, tool, start: reader.start })).toBe(true)
    }
    // None of the refusals touched the canvas. The valid query after them finds the run still open
    // and gets its three nodes on one page.
    expect(reader.heard).toEqual([])
    expect((await reader.ask(QUERY, ALL)).shown.complete).toBe(true)
  })

  it('is answered also while the clock runs back', async () => {
    const { ask, clock } = await openReader()
    let time = Date.now() + 60_000
    // Starts a minute ahead and loses a millisecond with every reading, so each later step is
    // stamped earlier than the one before. One row of either reason is tried.
    clock.mockImplementation(() => (time -= 1))
    for (const [name, given, reasonCode] of [REFUSED[0]!, REFUSED.at(-1)!]) {
      expect((await ask(name, given)).shown).toMatchObject(failureOf(reasonCode))
    }
  })

  it('is told apart by what became of the canvas meanwhile', async () => {
    const { ask, clock, session } = await openReader()
    const { snapshotDigest, descriptors } = (await ask(QUERY, ALL)).shown
    const node = { nodeRef: descriptors[0]!.nodeRef, snapshotDigest }
    // Edits the node after its snapshot was taken. The digest is then known but outdated, which
    // gives another reason than a digest that was never captured.
    session.patchNodeContent('a', { text: 'new' })
    expect((await ask(DETAILS, node)).shown).toMatchObject(failureOf('CANVAS_SNAPSHOT_STALE'))
    expect((await ask(QUERY, { ...ALL, snapshotDigest })).shown).toMatchObject(failureOf('CANVAS_SNAPSHOT_STALE'))
    // Five minutes on, the reason is still that the snapshot is stale, not that its source is
    // unavailable.
    clock.mockImplementation(() => Date.now() + 300_000)
    expect((await ask(DETAILS, node)).shown).toMatchObject(failureOf('CANVAS_SNAPSHOT_STALE'))
  })
})

describe('a read that was interrupted', () => {
  it('is completed with what was captured, and never with another capture', async () => {
    const { call, owner, product, requestOf, runtimeStore, store } = await openReader()
    const identity = await call(QUERY, ALL)
    // A copy of the owner whose validation can be made to fail, while its other methods still
    // reach the same captures.
    const dying = { ...owner, validateCurrent: vi.fn(owner.validateCurrent) }
    // Seals the query directly in the store, with the opening read back on each attempt as a
    // restarted process would have to.
    const seal = async () => {
      const { captureId, openedDigest } = await store.readToolQueryOpenedV2(identity)
      const input = { ...identity, captureId, openedDigest, now: Date.now() }
      return store.sealToolQueryV2(input, { queryCaptureOwner: dying, runtimeStore })
    }
    const failing = createAssistantProviderCanvasQueryProductV2({
      runtimeStore: {
        ...runtimeStore,
        providerProcessRuns: {
          ...runtimeStore.providerProcessRuns,
          // Without this, the product could record the thrown error as a failure of the call, and
          // there would be nothing left to resume.
          recordToolQueryFailureV2: () => Promise.reject(new Error('the process has ended')),
        },
      },
      queryCaptureOwner: dying,
    })
    // The first validation passes and the second throws, which leaves the query captured but not
    // yet sealed.
    dying.validateCurrent.mockReturnValueOnce(true).mockImplementationOnce(() => {
      throw new Error('the process has ended')
    })
    await expect(failing.execute(requestOf(identity))).rejects.toThrow('the process has ended')
    expect(await product.canResumeExecuting(requestOf(identity))).toBe(true)
    const other = vi.spyOn(dying, 'readCapture')
    const bundle = owner.readCapture(await referenceOf(store, identity))
    // Offers once a bundle that differs in its authority epoch. The seal must refuse it, as the
    // capture was already fixed for this call.
    other.mockReturnValueOnce({ ...bundle, storageBinding: { ...bundle.storageBinding, authorityEpoch: 99 } })
    await expect(seal()).rejects.toThrow('IDENTITY_CONFLICT')
    // With the real bundle the seal goes through, and the conflict before it has done no harm.
    // Sealing once more is a replay and changes nothing.
    expect(await seal()).toMatchObject({ disposition: 'transitioned' })
    expect(await seal()).toMatchObject({ disposition: 'replay' })
    expect(await product.execute(requestOf(identity))).toMatchObject({ protocol: expect.stringContaining('result') })
  })

  it('leaves what it has read of a node to the next', async () => {
    const { ask, call, heard, owner, requestOf, runtimeStore } = await openReader()
    const { descriptors, snapshotDigest } = (await ask(QUERY, ALL)).shown
    const node = { nodeRef: descriptors[0]!.nodeRef, snapshotDigest }
    const leaving = { ...owner, validateCurrent: vi.fn(owner.validateCurrent) }
    // Validation passes once and then fails, so the node has been read when the call is given up.
    // The cast is needed because the method is typed to return true.
    leaving.validateCurrent.mockReturnValueOnce(true).mockReturnValueOnce(false as true)
    const product = createAssistantProviderCanvasQueryProductV2({ runtimeStore, queryCaptureOwner: leaving })
    // An explicit id keeps this call apart from the numbered ones of ask.
    const failed = await product.execute(requestOf(await call(DETAILS, node, 'call-left')))
    expect(failed).toMatchObject({ protocol: 'assistant-provider-canvas-query-failure-reference-v2' })
    // Emptied in place, because the captures go on writing to this same array.
    heard.length = 0
    expect((await ask(DETAILS, node)).shown).toMatchObject({ detail: { text: { start: 0 } } })
    // No detail is heard: the text that the failed call had read is used by this one.
    expect(heard).toEqual(['validate'])
  })

  it('is one read, however many attempts are made at once', async () => {
    const { call, heard, product, requestOf, runtimeStore, store } = await openReader()
    const identity = await call(QUERY, ALL)
    // A call with valid arguments cannot be recorded as rejected, and the vain attempt leaves it
    // free to be executed.
    const rejected = store.recordToolQueryRejectedV2({ ...identity, now: Date.now() }, { runtimeStore })
    await expect(rejected).rejects.toThrow('arguments are valid')
    const request = requestOf(identity)
    const [first, second] = await Promise.all([product.execute(request), product.execute(request)])
    expect(second).toEqual(first)
    // One capture for two simultaneous executions, which both end with the same reference.
    expect(heard).toEqual(['begin', 'complete'])
  })

  it('writes nothing more once the user has stopped the run', async () => {
    const { call, product, requestOf, runtimeStore, scope, store } = await openReader()
    const identity = await call(QUERY, ALL)
    const stop = { stopId: 's', goalRevision: 1, reason: 'user-stop', requestedAt: 2000 } as const
    // The stop is stored after the call was recorded and before the product has opened its query.
    await (runtimeStore as unknown as FolderRuntimeStore).runStore.requestStop({ scope, stop })
    await expect(product.execute(requestOf(identity))).rejects.toThrow('UNAVAILABLE')
    expect(await product.canResumeExecuting(requestOf(identity))).toBe(false)
    // The refused execution has not even written the opening of the query.
    await expect(store.readToolQueryOpenedV2(identity)).rejects.toThrow('never opened')
  })
})
