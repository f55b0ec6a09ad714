/*
 * Tests the press gesture, the context menu, the quick-create menu and the placement of popups.
 * The first three work on a pointer menu store: the tests open it, act through gestures or clicks,
 * and read its snapshot, the rendered text or the recorded calls. The placement tests pass plain
 * rectangles or boxed elements and compare the numbers.
 */
import { act } from 'react'
import { describe, expect, it, onTestFinished } from 'vitest'
import { button, click, press, render } from '#pages/ui/testing.tsx'
import type { PointerTarget } from '../../engine/ports.ts'
import { actionError, CANCELED, SUCCESS, type ActionResult } from '../../core/action-result.ts'
import { boxedElement } from '../../testing.ts'
import { CanvasContextMenu } from './canvas-context-menu.tsx'
import { createContextPressGesture } from './context-press.ts'
import { fitMenuBounds, measureMenuBoundary, placeMenuBesideTrigger } from '#pages/ui/menu-placement.ts'
import { createPointerMenuStore } from '../../core/pointer-menu-store.ts'
import { QuickCreateMenu } from './quick-create-menu.tsx'

const ORIGIN = { boundary: { width: 800, height: 600 }, originLocal: { x: 10, y: 10 }, originWorld: { x: 5, y: 5 } }
const NODE: PointerTarget = { kind: 'node', id: 'n' }

// The path lists x positions, with the start at x 10: 12 is 2 px away and within the limit of 5,
// while 40 is 30 px away and spoils the press even after the return to 10.
it.each<[string, PointerTarget, number[], string]>([
  ['a short press opens the menu where it began', NODE, [12], 'context'],
  ['a press that strays and returns opens nothing', NODE, [40, 10], 'closed'],
  ['a press on a group opens nothing', { kind: 'group', id: 'g' }, [10], 'closed'],
])('%s', (_, target, path, mode) => {
  const store = createPointerMenuStore()
  const gesture = createContextPressGesture({ store })
  gesture.begin({ ...ORIGIN, pointerId: 1, target })
  // The first press holds the gesture, so a second pointer can neither begin nor finish one.
  expect([gesture.begin({ ...ORIGIN, pointerId: 2, target }), gesture.finish(2, 10, 10).kind]).toEqual([
    false,
    'ignored',
  ])
  for (const x of path) gesture.update(1, x, 10)
  gesture.finish(1, path.at(-1)!, 10)
  expect(store.getSnapshot()).toMatchObject(mode === 'context' ? { mode, ...ORIGIN } : { mode, revision: 0 })
})

describe('the context menu', () => {
  function open(onAction: () => Promise<ActionResult>) {
    const store = createPointerMenuStore()
    const focusRequests: true[] = []
    const getActions = () => [{ id: 'rename', label: '重命名', group: 'edit' }]
    store.openContext({ ...ORIGIN, target: NODE })
    const { container } = render(
      <CanvasContextMenu {...{ store, getActions, onAction }} onRequestCanvasFocus={() => focusRequests.push(true)} />,
    )
    return { store, state: () => [container.textContent, focusRequests.length] }
  }

  // The expected pairs are the text left on screen and the number of focus requests; an empty text
  // means that the menu has closed.
  it.each<[string, () => Promise<ActionResult>, unknown[]]>([
    ['leaves the focus to an entry that takes it', async () => SUCCESS, ['', 0]],
    ['gives the focus back when cancelled', async () => CANCELED, ['', 1]],
    ['stays open with an error', async () => actionError('没有保存'), ['重命名没有保存', 0]],
    ['shows no raw failure', () => Promise.reject(new Error('EPERM')), ['重命名操作失败，请重试', 0]],
  ])('%s', async (_, onAction, expected) => {
    const menu = open(onAction)
    await click(button('重命名'))
    expect(menu.state()).toEqual(expected)
  })

  it('ignores the answer to an earlier opening', async () => {
    let answer = (_result: ActionResult) => {}
    const menu = open(() => new Promise((resolve) => (answer = resolve)))
    await click(button('重命名'))
    await act(async () => {
      // The menu opens again before the first answer arrives, so that answer belongs to an older
      // revision and must leave the new menu open.
      menu.store.openContext({ ...ORIGIN, target: NODE })
      answer(SUCCESS)
    })
    expect(menu.state()).toEqual(['重命名', 0])
    press('Escape')
    expect(menu.state()).toEqual(['', 1])
  })
})

it('creates the chosen kind with the pending link, which only a released link may bring', async () => {
  const store = createPointerMenuStore()
  const pendingConnection = { sourceNodeId: 'n', sourcePortId: 'v2-output', sourceRole: 'source' } as const
  // Both are refused: a released link without its connection, and a dock opening that brings one.
  expect([
    store.openQuickCreate({ ...ORIGIN, entry: 'connection-release' }),
    store.openQuickCreate({ ...ORIGIN, entry: 'dock', pendingConnection }),
  ]).toEqual([false, false])
  store.openQuickCreate({ ...ORIGIN, entry: 'connection-release', pendingConnection, disabledKinds: ['audio'] })
  const created: unknown[] = []
  render(
    <QuickCreateMenu store={store} onCreate={(...values) => created.push(values)} onRequestCanvasFocus={() => {}} />,
  )
  // Audio is disabled here, so this click has to create nothing; only the video click is recorded.
  await click(button('音频'))
  await click(button('视频'))
  expect(created).toEqual([['video', ORIGIN.originWorld, pendingConnection]])
})

describe('a popup', () => {
  const boundary = { left: 0, top: 0, width: 400, height: 300 }

  // Above the button the top is 200 - 100 - 8 = 92; below it, 50 + 20 + 8 = 78. A height of 200
  // fits on neither side of a button at 140, so the top is held at 8.
  it.each([
    [200, 100, { left: 8, top: 92, side: 'above' }],
    [50, 100, { left: 8, top: 78, side: 'below' }],
    [140, 200, { left: 8, top: 8, side: 'above' }],
  ])('from a button at %i, %i high, lies at %j', (top, height, placement) => {
    const trigger = { left: 10, top, width: 20, height: 20 }
    expect(
      placeMenuBesideTrigger({ boundary, trigger, menuSize: { width: 120, height }, preferredSide: 'above' }),
    ).toEqual(placement)
  })

  // Margins of 8 on both sides use up 16 px, so a width of 17 leaves 1.
  it('needs more room than its margins', () => {
    expect(
      [16, 17].map((width) => fitMenuBounds({ boundary: { ...boundary, width }, preferredWidth: 200 })?.width),
    ).toEqual([undefined, 1])
  })

  // With both panels open the left edge is 300 + 8 and the right inset 400 + 8, which leaves a
  // width of 1000 - 308 - 408 = 284.
  it.each([
    ['', 308, 408],
    ['sidebar-collapsed', 0, 408],
    ['welcome-view', 0, 0],
  ])('keeps clear of the sidebar and the chat of a shell "%s"', (state, left, right) => {
    const [shell, workspace] = [boxedElement(`app-shell ${state}`, 0, 0, 1000, 600), boxedElement('', 0, 0, 1000, 600)]
    shell.append(workspace, boxedElement('sidebar', 0, 0, 300, 600), boxedElement('agent-chat-panel', 600, 0, 400, 600))
    document.body.append(shell)
    onTestFinished(() => shell.remove())
    expect(measureMenuBoundary(workspace)).toMatchObject({ left, width: 1000 - left - right })
  })
})
