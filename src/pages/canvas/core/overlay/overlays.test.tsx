/*
 * Renders two canvas overlays on their own. The failure message is checked against a page layout
 * with fixed boxes, and the candidate bar with a registry that does nothing, so only its keyboard
 * and message behaviour is tested.
 */
import { expect, it } from 'vitest'
import { testAsset, testNode, testScene } from '#shared/canvas/testing.ts'
import { button, click, press, render } from '#pages/ui/testing.tsx'
import { boxedElement } from '../../testing.ts'
import { ImageCandidateControls } from './image-candidate-controls.tsx'
import { RendererFailureOverlay } from './renderer-failure-overlay.tsx'

it('shows a display failure in the part of the canvas that the panels leave free', () => {
  const [shell, root] = [boxedElement('app-shell', 0, 0, 1000, 600), boxedElement('', 0, 0, 1000, 600)]
  shell.append(root, boxedElement('agent-chat-panel', 500, 0, 500, 600))
  document.body.append(shell)
  const { container } = render(
    <RendererFailureOverlay rootRef={{ current: root }} failure={{ phase: 'initialize' }} onRetry={() => {}} />,
  )
  shell.remove()
  // The panel leaves 500 free, and the measured region is 24 narrower; the overlay takes over that
  // width unchanged.
  expect(container.querySelector('div')?.style.width).toBe('476px')
  expect(container.textContent).toContain('画布显示未能启动')
})

it('steps round the candidates by keyboard, and says when a split came too late', async () => {
  const generatedAssets = ['a', 'b', 'c'].map((id) => testAsset(id))
  const scene = testScene({
    nodes: [testNode('image', 'n', { data: { generatedAssets, generatedAsset: generatedAssets[0] } })],
  })
  const chosen: string[] = []
  const { container } = render(
    <ImageCandidateControls
      node={scene.nodesById.get('n')!}
      domRegistry={{ registerNodeElement: () => () => {}, subscribeViewport: () => () => {} }}
      onSelect={(_, id) => chosen.push(id)}
      onSplit={() => false}
      onInteract={() => {}}
    />,
  )
  // Left from the first candidate wraps to the last. Focus moves there although the node still has
  // the first one as its current asset.
  press('ArrowLeft', {}, button('切换到候选 1'))
  expect([chosen, document.activeElement]).toEqual([['c'], button('切换到候选 3')])
  // The refused split brings up the message, which is the only text in the bar, as the dots carry
  // just labels.
  await click(button('拆分全部'))
  expect(container.textContent).toBe('图片已变化，请重新选择。')
})
