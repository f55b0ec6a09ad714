/*
 * Tests the action panel through the text it renders, with made-up answers in place of the
 * desktop's. `answer` names the first candidate as the origin while `show` displays the second by
 * default, so the plain case also proves that the origin is moved to the shown picture. The table
 * compares the whole text, and the last test switches pictures after a refusal.
 */
import { act } from 'react'
import { expect, it, vi } from 'vitest'
import type { MidjourneyActionsAnswer } from '#shared/bridge/generation.ts'
import type { ImageCandidate } from '#shared/canvas/presentation/generation-presentations.ts'
import { button, click, render } from '#pages/ui/testing.tsx'
import { MidjourneyActionPanel, type MidjourneyActionPanelProps } from './midjourney-action-panel.tsx'

const TASK = { appId: 'app', accountDigest: 'account', taskId: 'task' }
/**
 * The grid and the first candidate share index 0, so only role, id and hash tell them apart.
 */
const OUTPUTS = [
  { role: 'grid', assetId: 'grid', sha256: 'g', index: 0 },
  { role: 'candidate', assetId: 'first', sha256: 'f', index: 0 },
  { role: 'candidate', assetId: 'second', sha256: 's', index: 1 },
] as const
const CANDIDATES = OUTPUTS.map(({ role, assetId, sha256 }): ImageCandidate => ({
  id: assetId,
  role,
  src: '',
  title: '',
  sourceIdentity: sha256,
  originLocator: { ...TASK, assetId, sha256 },
}))

/**
 * Fields in `discovery` replace the defaults. The cast is needed because only part of the real
 * answer is filled in.
 */
const answer = (discovery?: object, taskId = 'task') =>
  ({
    ok: true,
    origin: { ...TASK, taskId, ...OUTPUTS[1] },
    discovery: {
      availability: 'available',
      sourceSnapshot: { outputs: OUTPUTS },
      actions: [
        { action: 'reroll', sourceRole: 'batch', candidateIndexes: [] },
        { action: 'vary_strong', sourceRole: 'candidate', candidateIndexes: [0] },
        { action: 'vary_subtle', sourceRole: 'candidate', candidateIndexes: [0, 1] },
      ],
      ...discovery,
    },
  }) as unknown as MidjourneyActionsAnswer

async function show(props: Partial<MidjourneyActionPanelProps>) {
  const all = {
    nodeId: 'node',
    assetId: 'second',
    candidates: CANDIDATES,
    independent: false,
    read: async () => answer(),
    onCreate: () => true,
    onClose() {},
    ...props,
  }
  const { container, rerender } = render(<MidjourneyActionPanel {...all} />)
  // Lets the pending read settle and its state reach the DOM before anything is checked.
  await act(async () => {})
  // Disabled buttons are left out, so the placeholders of an unfinished read do not count as
  // offers. The retry button lies inside the paragraph, which is why 重试 follows the message
  // without a separator.
  const offered = () =>
    [...container.querySelectorAll('h3, .ui-menu-item:not(:disabled), p')]
      .map(({ textContent }) => textContent)
      .join('|')
  return {
    offered,
    // Renders into the same mounted panel, so the reading made for the earlier picture is still in
    // its state.
    showAsset: (assetId: string) => act(async () => rerender(<MidjourneyActionPanel {...all} assetId={assetId} />)),
  }
}

// In the first case the shown candidate has index 1: `vary_subtle` lists it, `vary_strong` lists
// only 0 and drops out, and `reroll` applies to the batch.
it.each<[Partial<MidjourneyActionPanelProps>, string]>([
  [{}, '基于候选 2|轻微变化|重新生成一组'],
  [{ assetId: 'grid', independent: true }, '当前组|重新生成原图组'],
  [{ read: async () => answer({}, 'other') }, '此候选图片的原生成来源无法核对，请重新选择。重试'],
  [{ read: async () => answer({ availability: 'unavailable', reasonCode: 'NEW' }) }, '此结果暂不可继续操作。重试'],
  [{ onPrepare: async () => false }, '暂时无法读取操作，请稍后重试。重试'],
  [{ read: () => new Promise(() => {}) }, '正在核对 MJ 操作…'],
])('offers only what is open for the shown image (%#)', async (props, expected) => {
  expect((await show(props)).offered()).toBe(expected)
})

it('reads again for a candidate after the overview was refused, and follows up that candidate', async () => {
  const refusal = { ok: false, errorCode: 'MJ_ACTION_CANDIDATE_REQUIRED', error: '请先切换' } as const
  // Returns false so that the panel stays open and shows its failure message.
  const onCreate = vi.fn(() => false)
  const { offered, showAsset } = await show({
    assetId: 'grid',
    onCreate,
    read: async ({ assetId }) => (assetId === 'grid' ? refusal : answer()),
  })
  await showAsset('second')
  await click(button('轻微变化'))
  expect(onCreate.mock.lastCall).toMatchObject(['node', 'second', 'vary_subtle', { origin: OUTPUTS[2] }])
  expect(offered()).toContain('当前画布或结果已变化，请重新选择操作。')
})
