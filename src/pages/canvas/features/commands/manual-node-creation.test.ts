/*
 * Runs node creation and kind switching against a real scene session, with a test catalog and
 * guards that are open unless a test closes them. Most checks read the result back from the
 * flushed draft or the scene, so they cover planning, the transaction and the undo history
 * together. The first group covers placing, linking, naming and remembered settings; the second
 * covers which nodes may change their kind and what survives the change.
 */
import { describe, expect, it } from 'vitest'
import { visibleNodeFrame } from '#shared/canvas/layout/node-frames.ts'
import { columnGap } from '#shared/canvas/layout/spacing.ts'
import { normalizeDraftNode } from '#shared/canvas/draft/draft-nodes.ts'
import { testEdge, testNode, testSession } from '#shared/canvas/testing.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import type { ManualNodePreference } from '#shared/settings/manual-node-preferences.ts'
import { TEST_CATALOG } from '../../testing.ts'
import { isBlankNode } from './blank-node.ts'
import { createManualNodeCreation, type ManualNodeCreationNeeds } from './manual-node-creation.ts'

const ORIGIN = { x: 0, y: 0 }
/**
 * The link leaves an existing node's output, so the node to be made becomes its target.
 */
const fromOutput = (sourceNodeId: string) =>
  ({ sourceNodeId, sourcePortId: 'v2-output', sourceRole: 'source', releaseWorld: ORIGIN }) as const
/**
 * The reverse: the node to be made has to supply the existing one.
 */
const fromInput = (sourceNodeId: string) =>
  ({ sourceNodeId, sourcePortId: 'v2-input', sourceRole: 'target', releaseWorld: ORIGIN }) as const

/**
 * `needs` is spread last and replaces the defaults whole. A test that passes its own preferences
 * therefore makes `selections` ineffective.
 */
function setUp(
  draft: Partial<CanvasDraft> = {},
  needs: Partial<ManualNodeCreationNeeds> = {},
  selections: ManualNodePreference['selections'] = {},
) {
  const { session } = testSession(draft)
  const [notices, remembered] = [[] as string[], [] as string[]]
  const creation = createManualNodeCreation({
    session,
    getCatalog: () => TEST_CATALOG,
    preferences: {
      getSnapshot: () => ({ lastKind: 'image', selections }),
      remember: ({ kind }) => remembered.push(kind),
    },
    canCreate: () => true,
    canEditNode: () => true,
    hasDraftContent: () => false,
    prepareInteraction: () => true,
    activate() {},
    onNotice: (text) => notices.push(text),
    ...needs,
  })
  const scene = session.sceneStore.getSnapshot
  // Flushes first, then takes the last node of the draft. For a switched node this works because
  // the tests put it last.
  const newest = () => session.flushDraft().nodes.at(-1)!
  const frameOf = (id: string) => visibleNodeFrame(scene().nodesById.get(id)!)
  const undo = () => session.sceneStore.undo({ transactionId: session.nextTransactionId('undo') })
  return { ...creation, session, scene, notices, remembered, newest, frameOf, undo }
}

describe('creating', () => {
  it('puts a linked node beside its source, and one undo removes node and link', () => {
    const canvas = setUp({ nodes: [testNode('material', 'photo')] })
    expect(canvas.createFromConnection(fromOutput('photo'))).toBe(true)
    const [photo, made] = [canvas.frameOf('photo'), canvas.frameOf(canvas.newest().id)]
    expect(made.x).toBe(photo.width + columnGap)
    // With 0 digits, toBeCloseTo allows a difference below 0.5, which leaves room for rounded
    // positions.
    expect(made.y + made.height / 2).toBeCloseTo(photo.height / 2, 0)
    expect(canvas.session.flushDraft().edges).toMatchObject([{ source: 'photo', target: canvas.newest().id }])
    // Only an explicit choice of kind is remembered; here the link decided it.
    expect(canvas.remembered).toEqual([])
    canvas.undo()
    // Only the photo is left, which shows that insertion and link were one transaction.
    expect([canvas.scene().nodesById.size, canvas.scene().edgesById.size]).toEqual([1, 0])
  })

  it('takes the first kind that accepts the link, or says that none does', () => {
    const canvas = setUp({ nodes: [testNode('document', 'script'), testNode('audio', 'voice', { y: 900 })] })
    canvas.createFromConnection(fromOutput('script'))
    expect(canvas.newest().data.kind).toBe('text')
    // The link runs into the audio node, and none of the candidate kinds can feed it. The next
    // line asks for one particular kind instead, hence the two different notices.
    expect(canvas.createFromConnection(fromInput('voice'))).toBe(false)
    expect(canvas.create('table', ORIGIN, fromInput(canvas.newest().id))).toBe(false)
    expect(canvas.notices).toEqual(['没有能接收这份素材的节点类型。', '当前素材无法接入这个类型，请选择兼容的节点。'])
  })

  // After 'text' or 'audio' the candidates are image, then video; after 'video' that order is
  // reversed. The first one is accepted each time.
  it.each([
    ['text', 'image'],
    ['audio', 'image'],
    ['video', 'video'],
  ] as const)('makes a picture or a video from a row of a table, after a %s too', (lastKind, kind) => {
    const table = testNode('table', 'shots', { data: { rowOutputHandlesEnabled: true } })
    const preferences = { getSnapshot: () => ({ lastKind, selections: {} }), remember() {} }
    const canvas = setUp({ nodes: [table] }, { preferences })
    // The port names a single row, and the stored edge must keep it as its sourceHandle.
    const sourcePortId = `v2-table-row-output:${table.data.rows[0]!.id}`
    expect(canvas.createFromConnection({ ...fromOutput('shots'), sourcePortId })).toBe(true)
    expect(canvas.newest().data.kind).toBe(kind)
    expect(canvas.session.flushDraft().edges).toMatchObject([{ sourceHandle: sourcePortId }])
  })

  it('numbers nodes, keeps them apart and leaves room for the toolbar under the top edge', () => {
    const canvas = setUp()
    // The view needs a size here because the expected top position depends on the visible area.
    canvas.session.setViewportMetrics({ width: 1000, height: 600, deviceScaleFactor: 1 })
    canvas.createRemembered(ORIGIN)
    const first = canvas.frameOf(canvas.newest().id)
    canvas.createRemembered(ORIGIN)
    const second = canvas.frameOf(canvas.newest().id)
    expect(first.y).toBe(88)
    // Both nodes were asked for at the same point. Being apart by more than a frame on one axis is
    // enough to rule out an overlap.
    expect(Math.abs(first.x - second.x) > first.width || Math.abs(first.y - second.y) > first.height).toBe(true)
    expect(canvas.newest().data).toMatchObject({ displayName: '图片 2' })
  })

  // The first choice is offered in full and is kept, its specId becoming the resolution. In the
  // second the model is gone, in the third the model exists but not its '8k'; both fall back to
  // model 'first' at '1k' instead of keeping half a choice.
  it.each([
    [
      { modelId: 'second', specId: '4k', aspectRatio: '16:9' },
      { modelId: 'second', resolution: '4k', aspectRatio: '16:9' },
    ],
    [
      { modelId: 'withdrawn', specId: '4k' },
      { modelId: 'first', resolution: '1k' },
    ],
    [
      { modelId: 'second', specId: '8k' },
      { modelId: 'first', resolution: '1k' },
    ],
  ])('starts from the remembered choice %j while it is offered', (image, data) => {
    const canvas = setUp({}, {}, { image })
    canvas.create('image', ORIGIN)
    expect(canvas.newest().data).toMatchObject(data)
  })

  it('asks its guards again after preparing', () => {
    let locked = false
    // The assignment evaluates to true, so preparing succeeds and locks at the same time. The
    // first check passes and the second refuses, before any plan is tried, so no notice appears.
    const canvas = setUp({}, { canCreate: () => !locked, prepareInteraction: () => (locked = true) })
    expect(canvas.create('text', ORIGIN)).toBe(false)
    expect(canvas.notices).toEqual([])
  })
})

describe('switching the kind', () => {
  // switchType demands a selected node and the current revision. The revision is read after
  // selecting, in case the selection moves it.
  const switchTo = (canvas: ReturnType<typeof setUp>, id: string, kind: 'text' | 'image' | 'audio') => {
    canvas.session.selectNode(id)
    return canvas.switchType(id, kind, canvas.scene().sceneRevision)
  }

  it('keeps id, links, centre, top edge and a given name, and can be undone', () => {
    // The name is the user's and sits in `title`; after the switch to an image it is expected in
    // `displayName`.
    const nodes = [testNode('material', 'photo'), testNode('text', 'note', { x: 800, data: { title: '封面' } })]
    const canvas = setUp({ nodes, edges: [testEdge('photo', 'note')] })
    const before = canvas.frameOf('note')
    expect(switchTo(canvas, 'note', 'image').status).toBe('success')
    const after = canvas.frameOf('note')
    expect([after.x + after.width / 2, after.y]).toEqual([before.x + before.width / 2, before.y])
    expect(canvas.newest()).toMatchObject({ id: 'note', type: 'tessary-v2-basic-image', data: { displayName: '封面' } })
    expect(canvas.session.flushDraft().edges).toMatchObject([testEdge('photo', 'note')])
    canvas.undo()
    expect(canvas.newest()).toMatchObject({ type: 'tessary-v2-basic-text', data: nodes[1]!.data })
  })

  // The name given at creation is known as automatic, so the switch may exchange it for one that
  // fits the new kind.
  it('replaces an automatic name', () => {
    const canvas = setUp()
    canvas.create('image', ORIGIN)
    switchTo(canvas, canvas.newest().id, 'audio')
    expect(canvas.newest().data).toMatchObject({ kind: 'audio', displayName: '音频 1' })
  })

  it('disables the kinds that would lose a link, and cancels a stale choice', () => {
    const nodes = [testNode('video', 'clip'), testNode('text', 'note', { x: 800 })]
    const canvas = setUp({ nodes, edges: [testEdge('clip', 'note')] })
    // Six characters are enough to tell the reasons apart. The first entry is the node's own kind,
    // and image has its own text because a video feeds the node.
    expect(canvas.typeChoices('note').map(({ reason }) => reason.slice(0, 6))).toEqual([
      '',
      '图片节点不接',
      '这个类型无法',
      '这个类型无法',
    ])
    expect(switchTo(canvas, 'note', 'image')).toEqual({
      status: 'error',
      message: '节点已有内容，或当前连线不支持这个类型。',
    })
    // No revision matches -1. The node is a text already, so this also shows that staleness is
    // checked before the shortcut for an unchanged kind.
    expect(canvas.switchType('note', 'text', -1)).toEqual({
      status: 'canceled',
      message: '当前选择已变化，本次切换已取消。',
    })
  })

  it.each(['text', 'image', 'video', 'audio'] as const)(
    'counts a new %s node as blank, also after it was stored',
    (kind) => {
      const canvas = setUp()
      canvas.create(kind, ORIGIN)
      // The second check passes the node through normalizeDraftNode, so defaults filled in there
      // must not count as content.
      expect([isBlankNode(canvas.newest()), isBlankNode(normalizeDraftNode(canvas.newest())!)]).toEqual([true, true])
    },
  )

  // The seeded text equals the whole prompt in the first row below; the added line in the second
  // makes the prompt the user's own.
  const seeded = { referencePromptSeededText: { photo: '主角：红衣' } }
  it.each([
    ['a prompt of seeded lines only', testNode('image', 'n', { data: { ...seeded, prompt: '主角：红衣' } }), true],
    ['one word more', testNode('image', 'n', { data: { ...seeded, prompt: '主角：红衣\n跑' } }), false],
    ['a setting of its own', testNode('image', 'n', { data: { seed: 7 } }), false],
    ['typed text', testNode('text', 'n', { data: { text: '字' } }), false],
    ['a lock', testNode('text', 'n', { data: { locked: true } }), false],
    ['an authorised voice', testNode('audio', 'n', { data: { authorizedVoiceClone: true } }), false],
    ['a material', testNode('material', 'n'), false],
  ])('with %s', (_, node, blank) => {
    // The guards are open and no editor holds a draft, so an empty list can only come from the
    // blank check.
    expect(setUp({ nodes: [node] }).typeChoices('n').length > 0).toBe(blank)
  })
})
