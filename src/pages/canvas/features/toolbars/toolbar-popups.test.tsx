/*
 * Renders the toolbar popups and the request hook on their own and checks what they hand back for
 * keys and clicks. The menu tests share a helper that builds a trigger inside a workspace box and
 * replaces the callbacks with spies. The node popup test runs against a real editing session
 * instead, so it can read the changed content. The last test holds its answers back and settles
 * them in an order of its own.
 */
import { act } from 'react'
import { expect, it, onTestFinished, vi } from 'vitest'
import { button, click, press, render } from '#pages/ui/testing.tsx'
import { testNode } from '#shared/canvas/testing.ts'
import { createStore } from '#shared/kit/store.ts'
import { WorkspaceContext } from '../../core/workspace-context.ts'
import type { WorkspaceCore } from '../../core/workspace-core.ts'
import { testEditing } from '../editing/testing.ts'
import { anchorAt } from '../menus/popup-anchor.ts'
import { boxedElement } from '../../testing.ts'
import type { BatchResult } from './commands/downloads.ts'
import { useToolbarRequests } from './frame/use-toolbar-requests.ts'
import type { NodeToolbarModel } from './node/node-toolbar-model.ts'
import { NodeToolbarPopup } from './node/node-toolbar-popups.tsx'
import { VideoFrameMenu } from './node/video-frame-menu.tsx'
import { GroupArrangeMenu, GroupColorMenu } from './selection/group-menus.tsx'

const popup = () => document.querySelector<HTMLElement>('[role="menu"]')!

/**
 * The trigger carries the side of its toolbar in data-placement, which is where the popup's side
 * comes from. Both elements leave the document when the test finishes, so one test's workspace is
 * not there for the next.
 */
function menuProps(toolbarSide = 'above') {
  const workspace = boxedElement('canvas-v3-workspace', 0, 0, 1000, 600)
  const trigger = boxedElement('', 500, 300, 32, 32)
  trigger.dataset.placement = toolbarSide
  workspace.append(trigger)
  document.body.append(workspace)
  onTestFinished(() => workspace.remove())
  // The spy replaces the onClose that anchorAt made, so a test sees the argument of each close
  // while the anchor keeps its real position.
  const anchor = { ...anchorAt(trigger, () => {}), onClose: vi.fn() }
  return { anchor, onChoose: vi.fn(), onCanvasShortcut: vi.fn() }
}

it.each(['above', 'below'])('opens a popup %s a toolbar that lies on that side', (side) => {
  render(<GroupArrangeMenu {...menuProps(side)} />)
  // The dataset is spread into a plain object so that its entries can be matched like ordinary
  // properties.
  expect({ ...popup().dataset }).toMatchObject({ positioned: 'true', side })
})

// Each row gives the key, its modifiers, whether closing asks for focus back, and the shortcuts
// passed to the canvas. Escape and Tab return focus and pass nothing on. Undo, redo and space do
// the reverse, because the canvas takes over from there.
it.each<[string, KeyboardEventInit, boolean, string[]]>([
  ['Escape', {}, true, []],
  ['Tab', { shiftKey: true }, true, []],
  ['z', { ctrlKey: true }, false, ['history-undo']],
  ['y', { metaKey: true }, false, ['history-redo']],
  [' ', { code: 'Space' }, false, ['space-pan']],
])('closes a group menu on "%s" %o', (key, modifiers, restoresFocus, handedBack) => {
  const props = menuProps()
  render(<GroupArrangeMenu {...props} />)
  press(key, modifiers)
  // Comparing the whole list of calls also proves that the menu closes just once.
  expect(props.anchor.onClose.mock.calls).toEqual([[restoresFocus]])
  expect(props.onCanvasShortcut.mock.calls.flat()).toEqual(handedBack)
})

it('starts on the current colour, wraps round the palette, and passes none for the default', async () => {
  const props = menuProps()
  render(<GroupColorMenu {...props} colorId="red" />)
  expect(document.activeElement).toBe(button('红色，当前颜色'))
  // End goes to the last colour, and ArrowRight from there wraps to the first. That one is the
  // default, so choosing it passes null and not a colour id.
  press('End')
  press('ArrowRight')
  await click(document.activeElement as HTMLElement)
  expect(props.onChoose.mock.calls).toEqual([[null]])
})

it('offers only to stop a running extraction, and keeps the keyboard when that ends', () => {
  const props = { anchor: menuProps().anchor, hasPending: true, onSelect: vi.fn() }
  const { rerender } = render(<VideoFrameMenu {...props} busy />)
  // The text of the whole menu is compared, so a second entry beside the stop button would fail
  // here.
  expect(popup().textContent).toBe('停止抽帧')
  press('ArrowDown')
  // The stop button goes away with this render. ArrowUp can reach another entry only if the menu
  // still receives keys afterwards.
  rerender(<VideoFrameMenu {...props} busy={false} />)
  press('ArrowUp')
  expect(document.activeElement).toBe(button('接回上次结果'))
})

// Each row names the popup, the node it is opened for, the button to press and the content field
// that has to change.
it.each([
  ['table-display', 'shots', '大', 'textSize'],
  ['text-size', 'script', '大', 'textLayout'],
] as const)('changes what %s shows, also after another node has moved on', async (actionId, nodeId, choice, field) => {
  const nodes = [
    testNode('table', 'shots'),
    testNode('text', 'script', { y: 900 }),
    testNode('image', 'other', { y: 1800 }),
  ]
  const editing = testEditing({ nodes })
  editing.session.selectNode(nodeId)
  const idle = { controller: createStore({ pending: [] }), isAvailable: () => false }
  const toolbars = { node: { getCurrentSceneRevision: editing.revision } }
  // The casts let the workspace and the model hold just the parts that these popups read.
  const workspace = { ...editing.core, editing, toolbars, frameCapture: idle } as unknown as WorkspaceCore
  const model = { nodeId, tableEditorSession: editing.table.commandStore.getSnapshot() } as unknown as NodeToolbarModel
  render(
    <WorkspaceContext value={workspace}>
      <NodeToolbarPopup actionId={actionId} model={model} anchor={menuProps().anchor} />
    </WorkspaceContext>,
  )
  // The other node changes after the popup was rendered, which moves the scene on. A choice still
  // bound to the scene as first rendered would leave the field as it was.
  editing.session.patchNodeContent('other', { runStatus: 'done' })
  // Read after the patch, so that the click alone can account for a difference.
  const before = editing.nodeOf(nodeId).content[field]
  await click(button(choice))
  expect(editing.nodeOf(nodeId).content[field]).not.toEqual(before)
})

it('runs one action at a time, and drops the result that was meant for the selection before', async () => {
  // Each started download leaves its resolve function here, and the test decides when and in which
  // order they are answered.
  const answers: ((result: BatchResult) => void)[] = []
  function Toolbar({ subject }: { readonly subject: string }) {
    const { run, message } = useToolbarRequests(subject)
    const download = () => run('download', () => new Promise((resolve) => answers.push(resolve)))
    return (
      <button aria-label="下载" onClick={download}>
        {message && `${message.tone} ${message.text}`}
      </button>
    )
  }
  const { container, rerender } = render(<Toolbar subject="first" />)
  await click(button('下载'))
  await click(button('下载'))
  // Same component, new subject: the hook keeps its state and must itself notice the change. The
  // second click was ignored because the first request was running, while the third starts, which
  // makes two requests and not three.
  rerender(<Toolbar subject="second" />)
  await click(button('下载'))
  expect(answers).toHaveLength(2)
  await act(async () => answers[1]!({ status: 'partial', message: '失败 1 个' }))
  // The older request is answered last. Its success belongs to the first subject, so the partial
  // message of the second has to stay.
  await act(async () => answers[0]!({ status: 'success', message: '已下载 2 个' }))
  expect(container.textContent).toBe('partial 失败 1 个')
})
