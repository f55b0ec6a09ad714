/*
 * Drives a whole node layer with a fake clock, a texture loader in memory and a hand-run frame
 * queue, and checks what its display objects show. The setup creates an object for every node and
 * group of a draft; the tests then change the view with look, feed node changes through update and
 * step animations with runFrame. Most checks read the texts that are visible, since these tell
 * whether a card is built, simplified, clipped or in a run.
 */
import { Text, Texture, type Container } from 'pixi.js'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import type { RuntimeNode } from '#shared/canvas/scene/types.ts'
import { testAsset, testGroup, testNode, testScene } from '#shared/canvas/testing.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { nextTask } from '#shared/kit/slices.ts'
import { groupInputOf, nodeInputOf } from '../renderer/node-layer-input.ts'
import { createMaterialNodeLayer } from './material-node-layer.ts'
import { RESTING_LIMITS } from './node-residency.ts'

/**
 * Walks down from the object and stops at a hidden one, so a text under a hidden parent does not
 * count. The texts come in drawing order of the children.
 */
function shownTexts(object: Container): string[] {
  if (!object.visible || !object.renderable) return []
  return object instanceof Text ? [object.text] : object.children.flatMap(shownTexts)
}

/**
 * The third argument is a function and not a flag, so that a test can make the layer's question
 * about compatibility fail.
 */
function setUp(draft: Partial<CanvasDraft>, isCalm = false, isCompatibility = () => false) {
  vi.useFakeTimers()
  let scene = testScene(draft)
  const loaded: { url: string; texture: Texture }[] = []
  const reports: string[] = []
  // Stands in for the frame loop: work waits here until runFrame takes it, and the release that
  // the layer gets back removes it again.
  const frameWork = new Set<(now: number) => void>()
  const layer = createMaterialNodeLayer({
    getSnapshot: () => scene,
    // Requests for a redraw go nowhere, so a test has to call look or update itself where the
    // frame loop would.
    markDirty() {},
    scheduleBeforeFrame(work) {
      frameWork.add(work)
      return () => void frameWork.delete(work)
    },
    getReducedMotion: () => false,
    isEndlessMotionCalm: () => isCalm,
    isCompatibility,
    async loadTexture({ sourceUrl: url }) {
      if (url.includes('.tiff')) throw new Error('no picture')
      // push answers the new length, so one less is the index of the entry just added.
      return loaded[loaded.push({ url, texture: new Texture() }) - 1]!.texture
    },
    onProductionTextureStatus: ({ nodeId, status }) => reports.push(`${nodeId} ${status}`),
  })
  onTestFinished(layer.dispose)
  const inputs = [
    ...[...scene.nodesById.values()].map((node) => nodeInputOf(node, scene)),
    ...[...scene.groupsById.values()].map((group) => groupInputOf(group, scene)),
  ]
  const objects = new Map(inputs.map((input) => [input.id, layer.createDisplayObject(input)]))
  const objectOf = (id: string) => objects.get(id)!

  function look(ids: readonly string[], zoom = 1): void {
    // The layer reads the scene through getSnapshot, so the new zoom has to be in it before the
    // layer hears of the view.
    scene = { ...scene, viewport: { ...scene.viewport, zoom } }
    layer.syncViewportVisibility(ids, scene.viewport, objects.size)
  }
  function update(id: string, change: Partial<RuntimeNode> = {}, content?: object): void {
    // Starts from the node in the scene, which stays as it is. Changes of successive calls
    // therefore do not add up: each call has to name all that differs from the draft.
    const node = scene.nodesById.get(id)!
    const next = { ...node, ...change, content: content ? { ...node.content, ...content } : node.content }
    layer.updateDisplayObject(objectOf(id), nodeInputOf(next, scene))
  }
  function runFrame(afterMs: number): boolean {
    vi.advanceTimersByTime(afterMs)
    // The queue is copied and emptied before the work runs, because work may schedule itself
    // again. What is in the queue afterwards is a request for another frame, which is what the
    // answer tells.
    const due = [...frameWork]
    frameWork.clear()
    for (const work of due) work(performance.now())
    return frameWork.size > 0
  }
  const textsOf = (id: string) => shownTexts(objectOf(id))
  return { layer, loaded, reports, objectOf, textsOf, look, update, runFrame, getScene: () => scene }
}

describe('the material node layer', () => {
  it('builds a node when it comes into view, and gives its picture up after many others', async () => {
    const others = Array.from({ length: RESTING_LIMITS.nodes }, (_, index) => testNode('audio', `n${index}`))
    const { layer, loaded, objectOf, textsOf, look } = setUp({
      nodes: [testNode('material', 'a', { x: 7 }), ...others],
    })
    // Nothing is built before the first look, yet the frame is known, because it falls back to the
    // node's input.
    expect([objectOf('a').children, layer.getPresentedFrame('a')?.x]).toEqual([[], 7])
    look(['a'])
    await vi.advanceTimersByTimeAsync(0)
    const otherIds = others.map(({ id }) => id)
    // One look builds a limited number of cards and leaves the rest waiting. The pending count
    // includes them, so the loop ends when all are built.
    do look(otherIds, 0.1)
    while (layer.getPendingTextureCount() > 0)
    await vi.advanceTimersByTimeAsync(10_000)
    expect([textsOf('a'), loaded[0]?.texture.destroyed]).toEqual([['a.png'], false])
    // While the others are in view only the first node rests, which is within the limit. Now they
    // rest too, one more than the limit allows, and the first node has rested longest.
    look([], 0.1)
    await vi.advanceTimersByTimeAsync(10_000)
    expect([objectOf('a').children, loaded[0]?.texture.destroyed]).toEqual([[], true])
    look(['a'])
    expect(textsOf('a')).toEqual(['a.png'])
  })

  it('takes the thumbnail from afar and the file itself once the user has zoomed in', async () => {
    const { layer, loaded, look, update } = setUp({
      nodes: [testNode('material', 'a', { data: { thumbnailPath: '/small.jpg' } })],
    })
    look(['a'], 0.1)
    await vi.advanceTimersByTimeAsync(0)
    // The quality sync only marks the node and answers its id. An update without any change is
    // then enough to paint it again and ask for the larger picture.
    for (const id of layer.syncViewportQuality(2, 1, ['a'], 1)) update(id)
    await vi.advanceTimersByTimeAsync(0)
    expect(loaded.map(({ url }) => url)).toEqual([
      'file:///small.jpg#longer-side=128',
      'file:///media/a.png#longer-side=1024',
    ])
  })

  it('loads and confirms a new result out of view, but no picture that was only panned over', async () => {
    const { loaded, reports, look, update } = setUp({ nodes: [testNode('image', 'a'), testNode('material', 'b')] })
    // The new content makes the layer watch this generation node, so it is painted and its picture
    // requested although nothing is in view yet.
    update('a', {}, { generatedAsset: testAsset('result') })
    look(['a', 'b'])
    // Both pictures are still on their way here. The unwatched one is given up before its load
    // starts, which is why a single texture is loaded.
    look([])
    await vi.advanceTimersByTimeAsync(0)
    expect([reports[0], loaded.length]).toEqual(['a ready', 1])
  })

  it('builds what a pan is about to reach between the frames', async () => {
    const { layer, textsOf, look } = setUp({ nodes: ['a', 'b'].map((id) => testNode('material', id)) })
    look(['a'])
    layer.buildAhead?.(['b'])
    // Building ahead first waits for a later task, so nothing has happened yet when the call
    // returns.
    expect(textsOf('b')).toEqual([])
    await nextTask()
    expect(textsOf('b')).toEqual(['b.png'])
  })

  it('builds the cards behind one that failed when the frame is tried again', () => {
    const failOnce = vi
      .fn(() => false)
      .mockImplementationOnce(() => {
        throw new Error('no memory')
      })
    const { textsOf, look } = setUp({ nodes: ['a', 'b'].map((id) => testNode('material', id)) }, false, failOnce)
    // The failed paint is caught and the error thrown only after the other cards had their turn.
    expect(() => look(['a', 'b'])).toThrow('no memory')
    look(['a', 'b'])
    expect(textsOf('b')).toEqual(['b.png'])
  })

  it('says in the node that its picture cannot be drawn, but not before every attempt has failed', async () => {
    const { layer, textsOf, look } = setUp({
      nodes: [testNode('material', 'a', { data: { filePath: '/media/a.tiff', objectUrl: '' } })],
    })
    look(['a'])
    expect([textsOf('a'), layer.hasFailedTexture('a')]).toEqual([['a.png'], false])
    await vi.advanceTimersByTimeAsync(10_000)
    // Whitespace is removed so that line breaks within the message do not matter.
    expect([textsOf('a').join('').replace(/\s/g, ''), layer.hasFailedTexture('a')]).toEqual([
      expect.stringContaining('这张图片无法显示'),
      true,
    ])
  })

  it('shows a run, asks for frames only while it is in view, and lets it fade when it has its result', () => {
    const { textsOf, look, update, runFrame } = setUp({ nodes: [testNode('audio', 'a')] })
    look(['a'])
    update('a', {}, { runStatus: 'queued' })
    expect(textsOf('a')).toEqual(['排队中', '音频'])
    update('a', {}, { runStatus: 'running', runStage: 'processing', runProgress: 0.5 })
    // The frame runs before the texts are read, because the elements of the array are evaluated in
    // order.
    expect([runFrame(40), textsOf('a')]).toEqual([true, ['46', '%', '正在生成音频', '音频']])
    look([])
    expect(runFrame(40)).toBe(false)
    look(['a'])
    update('a', {}, { runStatus: 'done', generatedAt: 5 })
    expect(textsOf('a')[0]).toBe('100')
    // Twelve frames of 40 ms are 480 ms. By the frame after them the run has faded, and no further
    // one is requested.
    for (let frame = 0; frame < 12; frame += 1) runFrame(40)
    expect([runFrame(40), textsOf('a')]).toEqual([false, ['音频']])
  })

  it('rests between the figures of a run when motion is calm, and still lets it fade', () => {
    const { textsOf, look, update, runFrame } = setUp({ nodes: [testNode('audio', 'a')] }, true)
    look(['a'])
    update('a', {}, { runStatus: 'running', runStage: 'processing', runProgress: 0.5 })
    // No frame is requested although the run goes on, unlike with full motion, where the same step
    // answers true.
    expect([runFrame(40), runFrame(40)]).toEqual([false, false])
    update('a', {}, { runStatus: 'done', generatedAt: 5 })
    expect([runFrame(40), textsOf('a')[0]]).toEqual([true, '100'])
    for (let frame = 0; frame < 12; frame += 1) runFrame(40)
    expect(textsOf('a')).toEqual(['音频'])
  })

  it('follows a move at once and grows into a new shape', () => {
    const { layer, objectOf, look, update } = setUp({
      nodes: [testNode('image', 'a', { data: { aspectRatio: '1:1' } })],
    })
    look(['a'])
    update('a', { frame: { x: 50, y: 0, width: 480, height: 480 } })
    expect(objectOf('a').x).toBe(50)
    // The shape goes from 480 high to 240. After 100 ms it stands at 288, so 192 of the 240 units
    // are already covered; at 500 ms it has arrived.
    const heights = [0, 100, 400].map((milliseconds) => {
      vi.advanceTimersByTime(milliseconds)
      update('a', {}, { aspectRatio: '2:1' })
      return Math.round(layer.getPresentedFrame('a')!.height)
    })
    expect(heights).toEqual([480, 288, 240])
  })

  it('leaves out what an editor lies over, and all text in the far view', () => {
    const nodes = [
      testNode('table', 't', { data: { title: '分镜' } }),
      testNode('text', 'x', { data: { text: '你好' } }),
    ]
    const { layer, textsOf, look, update } = setUp({ nodes, groups: [testGroup('g', nodes)] })
    look(['t', 'x'])
    // Both setters answer the nodes to update. The group below redraws its title without an
    // update.
    for (const id of [...layer.setActiveEditorNodeId('t'), ...layer.setTitleEditingNodeId('x')]) update(id)
    layer.setTitleEditingGroupId('g')
    expect(['t', 'x', 'g'].map(textsOf)).toEqual([['分镜'], ['你好'], []])
    for (const id of layer.setTitleEditingNodeId('')) update(id)
    layer.setTitleEditingGroupId('')
    expect(['x', 'g'].map(textsOf)).toEqual([['你好', '文本'], ['g']])
    look(['t', 'x'], 0.1)
    expect(['t', 'x'].map(textsOf)).toEqual([[], []])
  })

  it('clips a member to its slice and makes it whole again when the group opens', () => {
    const nodes = [testNode('material', 'a'), testNode('material', 'b', { x: 600 })]
    const { layer, objectOf, textsOf, look, update, getScene } = setUp({
      nodes,
      groups: [testGroup('g', nodes, { collapsed: true })],
    })
    const lookOfB = () => [objectOf('b').x, Boolean(objectOf('b').children[0]?.mask), textsOf('b')]
    // The accordion has to know the collapsed group before the first look, or the members would be
    // painted whole at their own places.
    layer.syncGroupAccordion(getScene(), 0)
    look(['a', 'b'])
    expect(lookOfB()).toEqual([96, true, []])
    // The scene without the group opens it, and settling skips the rest of the motion. The update
    // then paints the member whole, at its own x of 600.
    layer.syncGroupAccordion(testScene({ nodes }), 10)
    layer.settleGroupAccordion('g')
    update('b')
    expect(lookOfB()).toEqual([600, false, ['b.png']])
  })
})
