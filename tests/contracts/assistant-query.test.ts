/*
 * Checks what an assistant may read from a canvas once it has been captured. A draft goes through
 * a test host and is captured into a source, which holds the nodes with their digests, and a
 * reference owner, which maps public references back to private ids. Query sessions page through
 * that source, detail sessions page through one node of it, and the generation compiler compares
 * it with the live draft. The capture must come first, because later edits to the page are used to
 * show which readers keep to the snapshot and which refuse it.
 */
import { describe, expect, it } from 'vitest'
import { createAssistantCanvasDetailReferencesFromQuery } from '#main/assistant/context/detail-references.ts'
import { restoreAssistantCanvasQueryReferencesV2 } from '#main/assistant/context/query-references.ts'
import { cleanAssistantCanvasQuerySourceV2 } from '#main/assistant/context/query-source.ts'
import { testCanvasHost } from '#pages/assistant/gateway/testing.ts'
import { compileCanvasV3AssistantGenerationRequestV2 } from '#shared/assistant/facades/generation.ts'
import { createNodeDetailSession, type NodeDetailRequest } from '#shared/assistant/query/node-detail.ts'
import {
  createCanvasV3AssistantNodeQuerySession,
  restoreCanvasV3AssistantNodeQuerySession,
} from '#shared/assistant/query/query-session.ts'
import type { QueryFilter, QueryPage, QueryRequest } from '#shared/assistant/query/types.ts'
import { createTableData } from '#shared/canvas/table/templates.ts'
import { testEdge, testGroup, testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { catalogModel } from '#shared/generation/requests/testing.ts'
import { captureCanvas, overWire, queryScope } from './canvas-capture.ts'

/**
 * Keeps the live page beside its capture, so a test can edit the page afterwards and still read
 * the snapshot. Where both have a key of the same name, the one from captureCanvas wins.
 */
const capture = (draft: Partial<CanvasDraft>) => {
  const page = testCanvasHost(draft)
  return { ...page, ...captureCanvas(page) }
}
type Captured = ReturnType<typeof capture>

const requestFor = ({ source }: Captured, filter: QueryFilter, limit: number): QueryRequest => ({
  schema: 'assistant-canvas-node-capability-v1',
  scope: queryScope,
  snapshotDigest: source.snapshotDigest,
  limit,
  filter,
  order: 'canvas-order',
})

/** Every page of a query; each comes from a session that was put away and taken up again. */
function readAll(captured: Captured, filter: QueryFilter = {}, limit = 16): QueryPage[] {
  const { references, source } = captured
  const request = requestFor(captured, filter, limit)
  const pages: QueryPage[] = []
  let session = createCanvasV3AssistantNodeQuerySession(source, references)
  // Nothing caps the number of pages. Only a page marked complete ends the loop, so a query that
  // never completes would hang this synchronous code instead of failing an assertion.
  for (;;) {
    // There is no previous page on the first pass, so the cursor is undefined and the spread below
    // adds no cursor key. Later passes change nothing in the request but the cursor.
    const cursor = pages.at(-1)?.nextCursor
    const page = session.read({ ...request, ...(cursor && { cursor }) }, source.binding)
    pages.push(page)
    if (page.complete) return pages
    // Exported after the read, so that the state includes whatever the references gained while
    // this page was built. The session and its references are then rebuilt together for the next
    // pass.
    const state = references.exportPrivateState()
    const restored = restoreAssistantCanvasQueryReferencesV2(overWire(state), state as never)
    session = restoreCanvasV3AssistantNodeQuerySession(overWire(session.exportState()), restored)
  }
}

/**
 * Ids run from prefix-0 upwards, and a different prefix keeps two batches apart in one canvas. The
 * texts depend on the index alone, so both batches contain 第0, 第1 and so on.
 */
const texts = (count: number, prefix = 'text') =>
  Array.from({ length: count }, (_, index) =>
    testNode('text', `${prefix}-${index}`, { x: index * 900, data: { text: `第${index}` } }),
  )

describe('a canvas read by the main process', () => {
  it('names nodes, groups, links and ports by references alone', () => {
    const [a, b] = texts(2) as [ReturnType<typeof testNode>, ReturnType<typeof testNode>]
    // The text holds another node's id, a local path, a web link, a key-like word and a run of 401
    // spaces. The expected signal masks the first four and shrinks the spaces to one.
    const secret = testNode('text', 'secret', {
      data: { text: `见 text-0，/Users/me/a.png 与 https://x.example/?k=1 和 sk-abc ${' '.repeat(400)}尾` },
    })
    const captured = capture({
      nodes: [a, b, secret],
      edges: [testEdge(a.id, b.id)],
      groups: [testGroup('group', [a, b], { title: '一组' })],
    })
    const [page] = readAll(captured)
    expect(page!.descriptors.map(({ title }) => title)).toEqual(['文本1', '文本2', '文本3'])
    expect(page!.descriptors[2]!.contentSignal).toBe('见 [已隐藏]，[已隐藏] 与 http[已隐藏] 和 [已隐藏] 尾')
    expect(page).toMatchObject({
      groups: [{ title: '一组', memberCount: 2 }],
      edges: [{ relationshipState: 'connected' }],
    })
    expect(JSON.stringify(page)).not.toMatch(/text-\d/)
    // The only edge joins the first two nodes, which leaves the third as the single isolated one.
    expect(readAll(captured, { relation: 'isolated' })[0]!.counts.matchedNodeCount).toBe(1)
    expect(readAll(captured, { titleOrContentSignal: '第1' })[0]!.descriptors).toHaveLength(1)
  })

  it('spreads many links and members over pages, and goes on where it stopped', () => {
    const members = texts(70, 'member')
    // One hub and 30 other texts plus 70 members make the 101 nodes expected below. The hub is
    // linked to each member, so a single node owns 70 edges.
    const [hub, ...others] = texts(31)
    const links = members.map(({ id }) => testEdge(hub!.id, id))
    const captured = capture({
      nodes: [hub!, ...others, ...members],
      edges: links,
      groups: [testGroup('group', members)],
    })
    const pages = readAll(captured, { titleOrContentSignal: '' }, 32)
    const flat = <Key extends 'descriptors' | 'edges'>(key: Key) =>
      pages.flatMap((page) => page[key] as readonly unknown[])
    expect(flat('descriptors')).toHaveLength(101)
    expect(new Set(flat('descriptors')).size).toBe(101)
    // The first page takes 32 nodes but only 64 of the 70 edges. The next page therefore brings no
    // new nodes, just the 6 edges left over, and the third still carries the group before further
    // nodes follow.
    expect(
      pages.slice(0, 3).map(({ descriptors, edges, groups }) => [descriptors.length, edges.length, groups.length]),
    ).toEqual([
      [32, 64, 1],
      [0, 6, 1],
      [0, 0, 1],
    ])
  })

  it('is refused when the page shows another canvas than it declared', () => {
    const captured = capture({ nodes: texts(2) })
    const { options, source } = captured
    const [first, second] = source.nodes
    // The first entry keeps its own descriptor but takes the second one's private id, so two
    // entries now claim the same private node.
    const forged = { ...source, nodes: [{ ...first!, privateId: second!.privateId }, second!] }
    const invalid = 'ASSISTANT_CANVAS_QUERY_SOURCE_V2_INVALID'
    expect(() => cleanAssistantCanvasQuerySourceV2(forged, options)).toThrow(invalid)
    // Here the nodes are untouched and only the time of reading differs, which must be refused as
    // well.
    expect(() => cleanAssistantCanvasQuerySourceV2({ ...source, readAt: 1 }, options)).toThrow(invalid)
  })
})

describe('one node of a captured canvas', () => {
  const table = testNode('table', 'table', {
    x: 900,
    data: {
      ...createTableData(
        'blank',
        '表',
        [{ title: 'a', width: 160 }],
        Array.from({ length: 3 }, (_, row) => ({ 'column-1': `${row}` })),
      ),
      updatedAt: 1,
    },
  })
  // Each emoji takes two UTF-16 units, so the string's length is 26,000 while the detail reports
  // 13,000 characters. Offsets that counted units would not match the ranges expected below.
  const long = testNode('text', 'long', { data: { text: '😀'.repeat(13_000) } })

  // Opens a detail session the way a separate reader would: the facts pass through overWire, and
  // the reference owner is built from exported state, not from the live references. The index
  // follows source.nodes, and without a detailLimit the session uses its own page size.
  function readNode(captured: Captured, index: number, detailLimit?: number) {
    const { captures, identity, references, source } = captured
    const { nodeDigest, nodeRef } = source.nodes[index]!.descriptor
    const { facts } = overWire(captures.detail({ ...identity, nodeRef }))
    const owner = createAssistantCanvasDetailReferencesFromQuery(
      { ...identity, source, references: references.exportPrivateState() },
      nodeRef,
    )
    const session = createNodeDetailSession({ querySource: source, referenceOwner: owner, nodeRef, facts })
    const request: NodeDetailRequest = {
      schema: 'assistant-canvas-node-capability-v1',
      scope: queryScope,
      nodeRef,
      snapshotDigest: source.snapshotDigest,
      expectedNodeDigest: nodeDigest,
      ...(detailLimit && { detailLimit }),
    }
    return { owner, session, request }
  }

  it('is read as it was captured, page by page', () => {
    const captured = capture({ nodes: [long, table], edges: [testEdge('long', 'table')] })
    // Edits the live page after the capture. Without this step the test could not tell a read of
    // the snapshot from a read of the current canvas.
    captured.session.patchNodeContents(new Map([['long', { text: 'newer' }]]))
    const { request, session } = readNode(captured, 0)
    const first = session.read(request)
    expect(first).toMatchObject({
      complete: false,
      detail: { text: { start: 0, end: 12_000, totalCharacters: 13_000 } },
    })
    const last = session.read({ ...request, detailCursor: first.nextDetailCursor! })
    // The first page ends at 12,000 and the last one holds the remaining 1,000; joined, they must
    // give the captured text with nothing lost or repeated at the seam.
    expect(first.detail.text!.text + last.detail.text!.text).toBe(long.data.text)
    expect(last.complete).toBe(true)
    // A cursor belongs to the limit it was issued under. This one came from a request without a
    // limit, so sending it with a limit of 5 is refused.
    expect(() => session.read({ ...request, detailLimit: 5, detailCursor: first.nextDetailCursor! })).toThrow(
      'CANVAS_CURSOR_INVALID',
    )
  })

  it('shows rows and columns under references that lead back to them', () => {
    const { owner, request, session } = readNode(capture({ nodes: [long, table] }), 1, 2)
    const { detail, nextDetailCursor } = session.read(request)
    expect(detail).toMatchObject({ rowOffset: 0, totalRows: 3, rows: [{ cells: [{ text: '0' }] }, {}] })
    // The second row has index 1 but the private id row-2, since the row ids count from one.
    expect(owner.resolveLocal(detail.rows![1]!.rowRef)).toEqual({
      kind: 'row',
      nodePrivateId: 'table',
      localPrivateId: 'row-2',
    })
    // With two rows to a page, the first read covers rows 0 and 1, and this one starts at 2 and
    // finishes the three rows.
    expect(session.read({ ...request, detailCursor: nextDetailCursor! })).toMatchObject({
      complete: true,
      detail: { rowOffset: 2 },
    })
  })
})

it('a cloud run generates into a captured node just what the node asks for, while the file still holds it', () => {
  const models = [catalogModel([{ id: 'hd', label: '高清' }], { id: 'painter' })]
  const mediaCatalogFacts = { imageModelOptions: models, videoModelOptions: [], audioModelOptions: [] }
  const settings = { modelId: 'painter', specId: 'hd', resolution: 'hd', aspectRatio: '1:1', prompt: '雨夜' }
  const page = testCanvasHost({ nodes: [testNode('image', 'picture', { data: settings })] }, models)
  const { descriptor, references, source } = captureCanvas(page)
  const { nodeDigest, nodeRef } = source.nodes[0]!.descriptor
  // Reads the draft afresh on each call, while the source, reference and digest stay as captured.
  // That is what lets the edit further down make the same call fail. Changes are spread last and
  // so override the defaults.
  const compile = (changes: object = {}) =>
    compileCanvasV3AssistantGenerationRequestV2({
      draft: overWire(page.session.readDraft()),
      querySource: source,
      descriptor: descriptor as never,
      referenceOwner: references,
      runtimeKey: 'runtime',
      workflowScopeKey: 'k',
      mediaCatalogFacts,
      nodeRef,
      nodeDigest,
      ...changes,
    })
  const compiled = compile()
  expect(compiled).toMatchObject({
    kind: 'image',
    nodeId: 'picture',
    request: {
      source: '雨夜',
      generationCommitBinding: { nodeId: 'picture', nodeType: 'image', workflowScopeKey: 'k' },
    },
    confirmationSummary: { nodeTitle: '图片1', specLabel: '高清', inputSummary: '雨夜' },
  })
  expect(compiled.request).not.toHaveProperty('executionIdentity')
  // A digest that does not match the captured node gives the same error as a node edited since the
  // capture, which the last two lines check.
  expect(() => compile({ nodeDigest: 'b'.repeat(64) })).toThrow('GENERATION_NODE_UNAVAILABLE')
  page.session.patchNodeContent('picture', { prompt: '晴天' } as never)
  expect(() => compile()).toThrow('GENERATION_NODE_UNAVAILABLE')
})
