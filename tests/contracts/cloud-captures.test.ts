/*
 * Checks how long a captured picture of a canvas may be read, and what ends it early. openRun
 * shows a canvas of two nodes, digests its summary as the start descriptor, and gives the capture
 * owner in-memory records that agree with that digest. The tests then address the owner with
 * identities and references built from the same tool call ids. What the page side is asked for
 * collects in `heard`, as begin, complete and release. Lines written to stderr collect in
 * `reported`, which the tests share and which is not emptied between them.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { OpenedQuery, QueryCaptureNeeds } from '#main/assistant/context/cloud-captures/capture-owner.ts'
import { captureLifetimeForPreparation } from '#main/assistant/context/cloud-captures/capture-rules.ts'
import { restoreAssistantCanvasQueryInventoryReferencesV2 } from '#main/assistant/context/cloud-captures/capture-inventory.ts'
import { createAssistantCanvasDetailReferencesV2 } from '#main/assistant/context/detail-references.ts'
import { buildAssistantCanvasContext } from '#pages/assistant/gateway/capture/canvas-binding.ts'
import { buildSafeCanvasSummary } from '#pages/assistant/gateway/capture/safe-summary.ts'
import { readAssistantNodeCapabilityDescriptorV2 } from '#shared/assistant/capabilities/descriptor.ts'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { ASSISTANT_CHANNELS } from '#shared/bridge/assistant.ts'
import { testEdge, testNode } from '#shared/canvas/testing.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { atOnce } from '#shared/kit/steps.ts'
import { overWire } from './canvas-capture.ts'
import { connectCaptures } from './cloud-canvas.ts'
import { showCanvas } from './shown-canvas.ts'

const reported: string[] = []
// push returns the new length, which is at least 1, so the mock answers true as a successful write
// does.
beforeEach(() => void vi.spyOn(process.stderr, 'write').mockImplementation((line) => reported.push(String(line)) > 0))
const START_DOMAIN = 'assistant-provider-start-descriptor-v2'
/**
 * code('STALE') gives ASSISTANT_CANVAS_QUERY_CAPTURE_V2_STALE. toThrow with a string looks for it
 * anywhere in the message.
 */
const code = (reason: string) => `ASSISTANT_CANVAS_QUERY_CAPTURE_V2_${reason}`

/** A cloud run that reads a shown canvas. `answers` off stands for a page that hangs. */
async function openRun({ answers = true, ...needs }: Partial<QueryCaptureNeeds> & { readonly answers?: boolean } = {}) {
  const nodes = [testNode('text', 'a', { data: { text: 'old' } }), testNode('image', 'b', { x: 900 })]
  const page = await showCanvas({ nodes, edges: [testEdge('a', 'b')] })
  const { save, thread } = page
  // The same summary value is digested as the start descriptor and read for the capability
  // descriptor. Built from two different takes, the two could disagree.
  const safeCanvasSummary = overWire(buildSafeCanvasSummary(buildAssistantCanvasContext(page.take()!)))
  const start = { safeCanvasSummary }
  const descriptor = readAssistantNodeCapabilityDescriptorV2(cleanAssistantSafeCanvasSummaryV1(safeCanvasSummary))
  const openedAt = Date.now()
  // The capture id follows from the tool call id, so call '1' belongs to capture-1 and `reference`
  // can name it without a lookup. The queries of one run share a single openedAt, taken from the
  // real clock before any capture.
  const opened = (id: string): OpenedQuery => ({
    captureId: `capture-${id}`,
    openedDigest: 'opened',
    openedAt,
    preparation: {
      captureLifetimePolicy: 'model-turn-5m-v1',
      startDescriptorDigest: digest(START_DOMAIN, start),
      catalogBinding: {
        nodeCapabilityDescriptorDigest: descriptor.descriptorDigest,
        nodeCapabilityCatalogRevision: descriptor.catalogRevision,
      },
    },
  })
  const records = {
    readOpened: async ({ toolCallId }: { readonly toolCallId: string }) => opened(toolCallId),
    validatePreparation: async () => {},
    readStartDescriptor: async () => start,
  }
  const { heard, owner } = connectCaptures(page, { records, ...needs }, answers)
  const scope = { ...thread, runId: 'run' }
  const call = (toolCallId: string) => ({
    scope,
    requestId: 'request',
    providerRunId: 'cloud-run',
    modelCallRef: 'model-call',
    toolCallId,
  })
  // Must spell captureId and openedDigest exactly as `opened` does. A reference with another
  // digest counts as stale, which the first test uses on purpose.
  const reference = (id: string) => ({ identity: call(id), captureId: `capture-${id}`, openedDigest: 'opened' })
  return { ...page, owner, call, reference, heard, save }
}

it('gives a cloud run one frozen picture of the canvas, with details and file, until the canvas changes', async () => {
  const { call, heard, owner, reference, save, scene, session } = await openRun()
  // Both calls carry the same tool call id and start before either has ended. They must share one
  // bundle, and the page is asked to begin and complete just once.
  const [bundle, again] = await Promise.all([owner.capture(call('1')), owner.capture(call('1'))])
  expect(again).toBe(bundle)
  expect(heard).toEqual(['begin', 'complete'])
  expect(bundle.source.nodes.map(({ privateId }) => privateId)).toEqual(['a', 'b'])

  const { inventory, references } = bundle
  // The binding is what remains of the inventory without its schema, revision and entries.
  const { schema: _schema, canvasRevision: _revision, entries, ...binding } = inventory
  const restored = atOnce(
    restoreAssistantCanvasQueryInventoryReferencesV2(inventory, binding, references, references.recordDigest),
  )
  expect(restored.completion.references).toHaveLength(entries.length)
  expect(atOnce(restored.validateSource(bundle.source, bundle.descriptor))).toEqual(bundle.source)
  // The nodes are the same and only their order differs, yet the source is refused: order is part
  // of what the inventory holds fast.
  const reordered = { ...bundle.source, nodes: bundle.source.nodes.toReversed() }
  expect(() => atOnce(restored.validateSource(reordered, bundle.descriptor))).toThrow(
    'ASSISTANT_CANVAS_QUERY_INVENTORY_V2_INVALID',
  )

  // A moved view and a new save leave the nodes as they were, so details and file can still be
  // read from the picture taken before.
  session.setViewport({ ...scene().viewport, x: 40 })
  await save()
  const detailId = `capture-${'0'.repeat(36)}`
  const { nodeRef } = bundle.source.nodes[0]!.descriptor
  expect(await owner.readNodeDetailFacts(reference('1'), detailId, nodeRef)).toMatchObject({
    node: {},
    selected: false,
  })
  expect(createAssistantCanvasDetailReferencesV2(bundle, nodeRef).resolve(nodeRef)).toMatchObject({ privateId: 'a' })
  expect((await owner.readSavedWorkflow(reference('1'))).raw).toContain('"old"')
  expect(() => owner.readCapture({ ...reference('1'), openedDigest: 'other' })).toThrow(code('STALE'))

  // Nothing is saved after this patch. The change in the shown draft is enough to make the picture
  // stale, and the page is then told to release it.
  session.patchNodeContent('a', { text: 'new' })
  await expect(owner.validateCaptureCurrent(reference('1'))).rejects.toThrow(code('STALE'))
  expect(() => owner.readCapture(reference('1'))).toThrow(code('STALE'))
  expect(heard.at(-1)).toBe('release')
})

it('holds four pictures, and gives none up that still holds', async () => {
  const { call, owner, save, session } = await openRun()
  for (const id of ['1', '2', '3', '4']) await owner.capture(call(id))
  // Four pictures still hold, so the fifth call is refused instead of pushing out the oldest.
  // After the patch below those four are out of date, and the same call succeeds.
  await expect(owner.capture(call('5'))).rejects.toThrow(code('LIMIT'))
  session.patchNodeContent('a', { text: 'new' })
  await save()
  expect(await owner.capture(call('5'))).toMatchObject({ captureId: 'capture-5' })
})

it('ends with the lifetime of its query, and with the document that showed the canvas', async () => {
  const clock = vi.fn(Date.now)
  const { call, owner, reference, tab } = await openRun({ clock })
  const { expiresAt } = await owner.capture(call('1'))
  // The end is exclusive: at expiresAt - 1 the picture is still good, at expiresAt itself it is
  // stale.
  clock.mockReturnValue(expiresAt - 1)
  expect(owner.validateCurrent(reference('1'))).toBe(true)
  clock.mockReturnValue(expiresAt)
  expect(() => owner.validateCurrent(reference('1'))).toThrow(code('STALE'))
  // Back in real time, the same call is captured again. Otherwise the reload below would have no
  // live picture to end.
  clock.mockImplementation(Date.now)
  await owner.capture(call('1'))
  tab.reload()
  expect(() => owner.readCapture(reference('1'))).toThrow(code('STALE'))
  await expect(owner.capture(call('2'))).rejects.toThrow(code('SCOPE_UNAVAILABLE'))
})

it('does not wait for ever', async () => {
  // The page never answers, so the limit of 300 ms has to end the wait. A release follows even
  // though the begin was never completed.
  const { call, heard, owner } = await openRun({ answers: false, timeoutMs: 300 })
  await expect(owner.capture(call('1'))).rejects.toThrow(code('TIMEOUT'))
  expect(JSON.parse(reported.at(-1)!)).toMatchObject({ phase: 'begin', reason: 'TIMEOUT' })
  expect(heard).toEqual(['begin', 'release'])
})

it('does not take the answer of another page', async () => {
  const { call, heard, owner, project } = await openRun({ answers: false })
  const waiting = owner.capture(call('1'))
  // The foreign answer must come while the owner is waiting for its own page, so the test holds
  // back until begin has been heard.
  await vi.waitFor(() => expect(heard).toEqual(['begin']))
  const answer = { phase: 'begin', captureId: 'capture-1', ok: false }
  // This answer names the right phase and capture id and differs in the page that sends it. It is
  // turned down with ok false, and the waiting capture ends as stale.
  const stranger = project.openPage().request(ASSISTANT_CHANNELS.answerAssistantCanvasQueryCaptureV2, answer)
  await expect(waiting).rejects.toThrow(code('STALE'))
  expect(await stranger).toEqual({ ok: false })
})

// Without a policy a picture lasts 30 seconds. The policy that openRun uses gives 5 × 60 × 1000 =
// 300,000 ms.
it.each([
  [undefined, 30_000],
  ['model-turn-5m-v1', 300_000],
])('keeps a picture under the policy %s for %i ms', (captureLifetimePolicy, lifetime) => {
  expect(captureLifetimeForPreparation({ captureLifetimePolicy })).toBe(lifetime)
})
