/*
 * Drives the canvas input controller with DOM events and checks the scene, the selection and the
 * draft writes that follow. `setUp` wires it to a test session, a spatial index and frames that
 * are stepped by hand. The root lies at 0,0, so client points equal world points until the view
 * moves. A pointer move is previewed at the next `step`, while a release takes effect at once;
 * wheel runs also need the fake timers to advance. Each call of `setUp` registers its own
 * disposal.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { rejectTransaction } from '#shared/canvas/scene/transaction.ts'
import type { SceneStore } from '#shared/canvas/scene/types.ts'
import { screenToWorld } from '#shared/canvas/scene/viewport.ts'
import { CANVAS_ATTRIBUTES } from '../constants.ts'
import { releaseAll } from '#pages/ui/listeners.ts'
import { sceneEntries } from '../frame/scene-entries.ts'
import { createSpatialIndex } from '../frame/spatial-index.ts'
import { createInteractionController } from '../interaction/interaction-controller.ts'
import { createViewportDraftSyncOwner } from '../interaction/viewport-draft-sync.ts'
import { manualFrames, testEdge, testGroup, testMaterialLayer, testNode, testSession } from '../testing.ts'
import { createCanvasInputController, type CanvasInputNeeds } from './canvas-input-controller.ts'

beforeEach(() => void vi.useFakeTimers())

/** Nodes a and b form group g; c stands alone and is linked from b. */
function setUp(needs: Partial<CanvasInputNeeds> = {}, { refuseCommits = false, collapsed = false } = {}) {
  const [a, b, c] = [testNode('a', 100, 100), testNode('b', 500, 100), testNode('c', 100, 550)]
  const session = testSession({
    nodes: [a, b, c],
    groups: [{ ...testGroup('g', [a, b]), collapsed }],
    edges: [testEdge('b', 'c')],
  })
  const { nextTransactionId } = session
  const scene = session.sceneStore.getSnapshot
  const refusal: SceneStore['commitGesture'] = ({ transaction }) =>
    rejectTransaction(scene(), transaction, 'command-failed')
  // Only the commit is swapped. Beginning and previewing a gesture still reach the real store, so
  // a refused gesture has something to put back.
  const sceneStore = refuseCommits ? { ...session.sceneStore, commitGesture: refusal } : session.sceneStore
  const root = document.body.appendChild(document.createElement('div'))
  root.getBoundingClientRect = () => new DOMRect(0, 0, 1000, 800)
  const { scheduler, markDirty, step } = manualFrames()
  // Both controllers need the same store, index and id source, so that the next hit test finds
  // what a gesture has committed.
  const shared = { sceneStore, spatialIndex: createSpatialIndex(sceneEntries(scene())), nextTransactionId, markDirty }
  const viewportDraftSyncOwner = createViewportDraftSyncOwner(session)
  viewportDraftSyncOwner.bindInputBoundaries(root, window)
  // A test's own needs are spread last and so replace the defaults given here.
  const input = createCanvasInputController({
    ...shared,
    root,
    dispatchIntent: createInteractionController({ ...shared, viewportDraftSyncOwner }).dispatchIntent,
    scheduleBeforeFrame: scheduler.scheduleBeforeFrame,
    presented: testMaterialLayer(),
    resolveFrameOverride: () => null,
    edgeHitTest: () => null,
    ...needs,
  })
  // Runs after a failed test too, so listeners on the window do not reach the next one.
  onTestFinished(releaseAll(input.dispose, viewportDraftSyncOwner.dispose))

  // `init` is spread last, so a test can change the pointer id or the button. Events bubble, so
  // one fired at an overlay still reaches the root.
  function fire(
    type: 'down' | 'move' | 'up',
    [clientX, clientY]: number[],
    init: PointerEventInit = {},
    target: Element = root,
  ): void {
    target.dispatchEvent(
      new PointerEvent(`pointer${type}`, { bubbles: true, pointerId: 1, button: 0, clientX, clientY, ...init }),
    )
  }

  // A path of one point is a click. A frame is stepped after each move but not after the release,
  // and `target` receives only the press; moves and release go to the root.
  function drag(path: number[][], init: PointerEventInit = {}, target?: Element): void {
    fire('down', path[0]!, init, target)
    for (const point of path.slice(1)) {
      fire('move', point, init)
      step()
    }
    fire('up', path.at(-1)!, init)
  }

  // A plain event with the wheel fields assigned to it. Each field the handlers may read has a
  // number by default, with the pointer at 0,0.
  function wheel(facts: Partial<WheelEvent>): void {
    const defaults = { deltaX: 0, deltaY: 0, deltaMode: 0, clientX: 0, clientY: 0 }
    root.dispatchEvent(Object.assign(new Event('wheel'), defaults, facts))
  }

  function overlay(attribute: string, value = ''): Element {
    const element = root.appendChild(document.createElement('div'))
    element.setAttribute(attribute, value)
    return element
  }

  // Ids of nodes, groups and links in one sorted list, which is why a link can stand between two
  // nodes, as in "a,b>c,c".
  const selected = () =>
    [...scene().selection.nodeIds, ...scene().selection.groupIds, ...scene().selection.edgeIds].sort().join()
  const xOf = (id: string) => (scene().nodesById.get(id) ?? scene().groupsById.get(id))?.frame.x
  return { ...session, ...shared, scene, input, step, fire, drag, wheel, overlay, selected, xOf }
}

describe('dragging', () => {
  it('previews the last move of a frame, saves once at release, and undoes node and group in one step', () => {
    const { fire, step, input, xOf, draftSyncs, sceneStore, spatialIndex } = setUp()
    const groupX = xOf('g')!
    fire('down', [110, 110])
    fire('move', [20, 110])
    // Replaces the move to 20 before a frame has shown it.
    fire('move', [70, 110])
    // Comes from a second pointer and must not disturb the drag of the first.
    fire('move', [900, 110], { pointerId: 2 })
    expect(xOf('a')).toBe(100)
    step()
    // 70 - 110 is -40, so node a goes from 100 to 60 and its group moves along. This is only a
    // preview: no draft write and nothing to undo yet.
    expect([xOf('a'), xOf('g'), draftSyncs.length, sceneStore.canUndo()]).toEqual([60, groupX - 40, 0, false])
    // The release brings its own position and needs no frame: 60 - 110 is -50, so the node ends at
    // 50, not at the previewed 60.
    fire('up', [60, 110])
    expect([xOf('a'), spatialIndex.get('a')?.minX, draftSyncs]).toEqual([50, 50, ['draft']])
    input.undo()
    expect([xOf('a'), xOf('g'), spatialIndex.get('a')?.minX, sceneStore.canUndo()]).toEqual([100, groupX, 100, false])
  })

  it('leaves no history entry when it returns to its start or is dismissed', () => {
    const { drag, fire, step, input, xOf, sceneStore } = setUp()
    drag([
      [110, 110],
      [300, 110],
      [110, 110],
    ])
    // The point lies on the group but on neither of its nodes, so both members move, here by 10.
    fire('down', [480, 70])
    fire('move', [490, 70])
    step()
    expect([xOf('a'), xOf('b')]).toEqual([110, 510])
    // The second call finds nothing in progress and says so. The release that follows must not
    // revive the drag.
    expect([input.dismissTransientInteractions(), input.dismissTransientInteractions()]).toEqual([true, false])
    fire('up', [490, 70])
    expect([xOf('a'), xOf('b'), sceneStore.canUndo(), sceneStore.hasActiveGesture()]).toEqual([100, 500, false, false])
  })

  // Three ways to reach a refused commit: a drag with the main button, a pan with the middle one,
  // and a navigation of no duration, which has to be over without a stepped frame.
  it.each<[string, (canvas: ReturnType<typeof setUp>) => unknown]>([
    [
      'a node drag',
      ({ drag }) =>
        drag([
          [110, 110],
          [150, 110],
        ]),
    ],
    [
      'a pointer pan',
      ({ drag }) =>
        drag(
          [
            [110, 110],
            [150, 110],
          ],
          { button: 1 },
        ),
    ],
    ['a navigation', ({ input }) => input.navigateViewportTo({ x: 40, y: 0, zoom: 1 }, 0)],
  ])('ends %s whose commit is refused, with everything put back', (_, act) => {
    const canvas = setUp({}, { refuseCommits: true })
    act(canvas)
    const { interaction, viewport } = canvas.scene()
    expect([interaction.kind, canvas.sceneStore.hasActiveGesture(), canvas.xOf('a'), viewport.x]).toEqual([
      'idle',
      false,
      100,
      0,
    ])
  })
})

describe('selecting', () => {
  it('follows clicks, modifiers and the marquee', () => {
    const onNodePrimaryAction = vi.fn<(id: string) => void>()
    // The box test also answers an id that is not in the scene, which must not reach the
    // selection.
    const { drag, selected, overlay } = setUp({ onNodePrimaryAction, edgeBoxHitTest: () => ['b>c', 'gone'] })
    // Each row holds a path, its modifiers and the ids selected afterwards, and builds on the row
    // before. A plain click on one of several selected nodes keeps them all, a Shift click takes
    // it out, and a click on blank canvas clears the selection unless Shift is held.
    const steps: [number[][], PointerEventInit, string][] = [
      [[[110, 110]], {}, 'a'],
      [[[510, 110]], { shiftKey: true }, 'a,b'],
      [[[110, 110]], {}, 'a,b'],
      [[[110, 110]], { shiftKey: true }, 'b'],
      [[[990, 790]], { shiftKey: true }, 'b'],
      [[[990, 790]], {}, ''],
      [[[480, 70]], {}, 'g'],
      [
        [
          [5, 5],
          [120, 790],
        ],
        {},
        'a,b>c,c',
      ],
    ]
    for (const [path, init, expected] of steps) {
      drag(path, init)
      expect(selected()).toBe(expected)
    }
    // The point is over node b, but the overlay keeps the press from the canvas, so the selection
    // stays and b is not reported.
    drag([[510, 110]], {}, overlay(CANVAS_ATTRIBUTES.ignoreGesture))
    expect([selected(), onNodePrimaryAction.mock.calls]).toEqual(['a,b>c,c', [['a']]])
  })

  it('lets go of a text that is selected beside the canvas, which would be copied in place of nodes', () => {
    const { fire } = setUp()
    const text = document.body.appendChild(document.createElement('p'))
    text.textContent = '第一场'
    getSelection()!.selectAllChildren(text)
    // Pressing on the canvas has to empty the document's own text selection.
    fire('down', [150, 150])
    expect(String(getSelection())).toBe('')
    text.remove()
  })

  it('deletes a group without its members, a node with its links, and lone links through the workspace', () => {
    // The callback only agrees and removes nothing, which is why one link is still counted after
    // `deleteEdge`.
    const onRemoveReferenceEdges = vi.fn<(ids: readonly string[]) => boolean>(() => true)
    const { drag, input, scene } = setUp({ onRemoveReferenceEdges })
    const sizes = () => [scene().nodesById.size, scene().groupsById.size, scene().edgesById.size]
    // Nothing is selected yet, so the first call has nothing to delete and answers false.
    expect([input.deleteSelection(), input.deleteEdge('b>c')]).toEqual([false, true])
    expect(onRemoveReferenceEdges).toHaveBeenCalledWith(['b>c'])
    // A click on the group outside its nodes selects the group alone, so deleting it leaves three
    // nodes and the link.
    drag([[480, 70]])
    input.deleteSelection()
    expect(sizes()).toEqual([3, 0, 1])
    // Node c is an end of the only link, so both go together, and one undo brings both back.
    input.activateNodeFromKeyboard('c', false)
    input.deleteSelection()
    expect(sizes()).toEqual([2, 0, 0])
    input.undo()
    expect(sizes()).toEqual([3, 0, 1])
  })

  it('activates a member of a collapsed group by click or Enter, and drags the whole group by it', () => {
    const onActivateCollapsedMember = vi.fn<(groupId: string, nodeId: string) => void>()
    const { drag, input, xOf, selected } = setUp({ onActivateCollapsedMember }, { collapsed: true })
    // Enter on a member is reported to the workspace and leaves the selection empty.
    input.activateNodeFromKeyboard('b', false)
    expect(selected()).toBe('')
    drag([[110, 110]])
    drag([
      [110, 110],
      [130, 110],
    ])
    // The keyboard and the click account for the two calls; the drag adds none. It starts on a,
    // yet b moves by the same 20, from 500 to 520.
    expect([onActivateCollapsedMember.mock.calls, xOf('b')]).toEqual([
      [
        ['g', 'b'],
        ['g', 'a'],
      ],
      520,
    ])
  })

  it('hovers a node and its margin, then the link, and nothing under an overlay or with Space armed', () => {
    // The link test hits everywhere, so a node id in the answer proves that nodes are asked first.
    const { fire, step, input, overlay } = setUp({ edgeHitTest: () => 'b>c' })
    const hoverAt = (x: number, target?: Element) => {
      fire('move', [x, 560], {}, target)
      step()
      return input.hover.getHoveredNodeId() || input.hover.getHoveredEdgeId()
    }
    // Node c begins at x 100. 110 is inside it, 90 is within its margin, and 20 is beyond that,
    // where only the link is left.
    expect([hoverAt(110), hoverAt(90), hoverAt(20), hoverAt(110, overlay(CANVAS_ATTRIBUTES.ignoreGesture))]).toEqual([
      'c',
      'c',
      'b>c',
      '',
    ])
    // Neither node nor link may answer now, although both would be hit at this point.
    input.setSpacePanActive(true)
    expect(hoverAt(110)).toBe('')
  })
})

describe('connecting', () => {
  // Each row gives the release point and the calls it must cause. Moving one unit from the press
  // at 100,150 still counts as a click on the port.
  it.each([
    ['an allowed target', [110, 560], ['link c v2-output a v2-input']],
    ['a rejected target', [510, 110], []],
    ['blank canvas', [950, 750], ['blank a target']],
    ['the port itself', [101, 151], ['click a target']],
  ])('from a target port, released on %s', (_, point, expected) => {
    const calls: string[] = []
    const { drag, overlay, input, sceneStore } = setUp({
      connections: {
        // Takes the topmost entry under the pointer and allows only node c. Over blank canvas
        // there is no hit, and undefined is answered.
        findConnectionTarget({ spatialIndex, pointerWorld }) {
          const [hit] = spatialIndex.queryPoint(pointerWorld)
          return hit && { nodeId: hit.id, role: 'source', status: hit.id === 'c' ? 'allowed' : 'rejected' }
        },
        isPointerOverNode: () => false,
        // Records the link only if the store has no gesture running, so the expected call also
        // proves that the drag had ended before the commit. `push` answers the new length, which
        // makes the result true.
        commitConnection: (...ends) => !sceneStore.hasActiveGesture() && calls.push(`link ${ends.join(' ')}`) > 0,
        onReleaseOnBlank: ({ sourceNodeId, sourceRole }) => calls.push(`blank ${sourceNodeId} ${sourceRole}`),
        onPortClick: ({ sourceNodeId, sourceRole }) => calls.push(`click ${sourceNodeId} ${sourceRole}`),
      },
    })
    const port = overlay(CANVAS_ATTRIBUTES.connectionNodeId, 'a')
    // The drag starts at an input, so the link has to run from c's output to a, against the
    // direction of the drag.
    port.setAttribute(CANVAS_ATTRIBUTES.connectionRole, 'target')
    drag([[100, 150], point], {}, port)
    expect([calls, input.getConnectionPreview(), sceneStore.hasActiveGesture()]).toEqual([expected, null, false])
  })
})

describe('moving the view', () => {
  it('zooms around the pointer, and writes a burst to the draft once, after Space is released', async () => {
    const { wheel, scene, draftSyncs } = setUp()
    window.dispatchEvent(new KeyboardEvent('keydown', { code: 'Space' }))
    wheel({ deltaY: 30 })
    wheel({ deltaY: -100, ctrlKey: true, clientX: 300, clientY: 200 })
    // Long enough for the wheel run to end, but with Space still held the draft must not be
    // written.
    await vi.advanceTimersByTimeAsync(2000)
    expect(scene().viewport.zoom).toBeGreaterThan(1)
    // The pan of 30 brought the world point 300,230 under the pointer, and the zoom has to keep it
    // there.
    expect(screenToWorld({ x: 300, y: 200 }, scene().viewport)).toEqual({
      x: expect.closeTo(300),
      y: expect.closeTo(230),
    })
    expect(draftSyncs).toEqual([])
    window.dispatchEvent(new KeyboardEvent('keyup', { code: 'Space' }))
    await vi.advanceTimersByTimeAsync(2000)
    // The pan and the zoom belong to one burst and lead to a single write.
    expect(draftSyncs).toEqual(['viewport'])
  })

  it('stands still while the canvas is locked', () => {
    const { wheel, drag, step, scene } = setUp({ getViewportLocked: () => true })
    wheel({ deltaY: 30 })
    step()
    drag(
      [
        [5, 5],
        [50, 50],
      ],
      { button: 1 },
    )
    expect(scene().viewport).toMatchObject({ x: 0, y: 0 })
  })

  // The numbers are the final zoom and the count of interruptions. Left alone, the navigation
  // reaches 2; settled, it keeps the 1.875 it had; dismissed, it returns to 1. The minimap goes on
  // from 1.875 and ends near 1.61.
  it.each<[string, (canvas: ReturnType<typeof setUp>) => unknown, number, number]>([
    ['left alone', ({ step }) => step(performance.now() + 240), 2, 0],
    ['settled', ({ input }) => input.settleAssistantViewportNavigation(), 1.875, 1],
    ['dismissed', ({ input }) => input.dismissTransientInteractions(), 1, 1],
    ['taken over by the minimap', ({ input }) => input.zoomFromMap(100), 1.875 * Math.exp(-0.15), 1],
  ])("ends the assistant's navigation rightly when it is %s halfway", (_, act, zoom, interruptions) => {
    const canvas = setUp()
    const onInterrupted = vi.fn<() => void>()
    canvas.input.navigateViewportTo({ x: -300, y: 80, zoom: 2 }, 240, { owner: 'assistant', onInterrupted })
    canvas.step(performance.now() + 120)
    // After half the time the easing has covered 0.875 of the way: -300 gives -262.5, 80 gives 70,
    // and the zoom between 1 and 2 stands at 1.875.
    expect(canvas.scene().viewport).toMatchObject({ x: expect.closeTo(-262.5), y: expect.closeTo(70) })
    act(canvas)
    vi.advanceTimersByTime(140)
    // A frame long after the end, which would show if a stopped navigation still moved the view.
    canvas.step(performance.now() + 1000)
    expect(canvas.scene().viewport.zoom).toBeCloseTo(zoom)
    expect([onInterrupted.mock.calls.length, canvas.sceneStore.hasActiveGesture()]).toEqual([interruptions, false])
  })
})
