/*
 * Exercises the image editor as a user would, and several controls and audio or Midjourney helpers
 * on their own. The editor tests share an opener that mounts it over a small canvas and hands back
 * the prompt element, the session and a reader of the stored node. That lets a test compare what
 * is on screen with what has been written, which differ while text is pending. Run, account and
 * price tests drive the same editor through button clicks, sign-ins and, for prices, fake timers.
 */
import { act } from 'react'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { testNode } from '#shared/canvas/testing.ts'
import type { ImageNodeData } from '#shared/canvas/types.ts'
import { catalogModel } from '#shared/generation/requests/testing.ts'
import { NUMBER_CONTROLS } from '#shared/models/midjourney/image-controls.ts'
import { encode } from '#shared/models/midjourney/action-draft.ts'
import { ACTION_DRAFT, IMAGINE_PROFILE } from '#shared/models/protocols/testing.ts'
import { button, click, press, render } from '#pages/ui/testing.tsx'
import { audioModelPatch, audioRoutePatch } from './audio/audio-plan.ts'
import { ProductionActionButton } from './controls/action-button.tsx'
import { NumericParameterInput } from './controls/numeric-parameter-input.tsx'
import { ImageGenerationControls } from './image/image-generation-controls.tsx'
import { readMjActionComposerState } from './image/mj-action.tsx'
import { PREVIEW_DELAY_MS } from '../quotes/quote-owner.ts'
import { testImageEditor } from './testing.tsx'
import { VideoDurationSlider } from './video/duration-slider.tsx'

/**
 * Sets the value through the prototype's setter with the input as receiver. React tracks values
 * set on the element itself, so a plain assignment followed by an input event would look like no
 * change and call no handler.
 */
function setInput(selector: string, value: string) {
  const input = document.querySelector(selector)!
  act(() => {
    Reflect.set(HTMLInputElement.prototype, 'value', value, input)
    input.dispatchEvent(new Event('input', { bubbles: true }))
  })
  return input
}

describe('the image editor', () => {
  // Sets up one node to refer to and one image node to edit. The given data goes over the default
  // model and spec, and the optional quotes argument replaces the price answers.
  function open(data: Partial<ImageNodeData> = {}, quotes?: Parameters<typeof testImageEditor>[2]) {
    const nodes = [
      testNode('material', 'cat'),
      testNode('image', 'target', { data: { modelId: 'model', specId: '1k', ...data } }),
    ]
    const { element, workspace, session, signIn } = testImageEditor({ nodes }, 'target', quotes)
    onTestFinished(workspace.owned.dispose)
    const view = render(element)
    const prompt = document.querySelector<HTMLElement>('[role="textbox"]')!
    // A plain Event has no clipboardData, so it is attached by hand. Only text/plain gives the
    // text, and the empty file list keeps this from being a paste of files.
    function paste(text: string) {
      const clipboardData = { getData: (type: string) => (type === 'text/plain' ? text : ''), files: [] }
      act(() => void prompt.dispatchEvent(Object.assign(new Event('paste', { bubbles: true }), { clipboardData })))
    }
    // The stored data is read through a function, as a value taken here would miss every later
    // write.
    return { ...view, prompt, paste, session, signIn, stored: () => workspace.generation.image.getNode('target')!.data }
  }

  it('keeps unwritten text through a change of the node and writes it when it closes', () => {
    const { paste, prompt, session, stored, unmount } = open()
    paste('一只猫')
    // Changing another field renews the node while the pasted text is still unwritten. The stored
    // prompt stays empty, the screen keeps the text and the ratio label follows the patch.
    act(() => void session.patchNodeContent('target', { aspectRatio: '16:9' }))
    expect([stored().prompt, prompt.textContent, button('图片规格和比例').textContent]).toEqual([
      '',
      '一只猫',
      '16:9 · 1K',
    ])
    // Closing the editor is what writes the text here; no blur or run comes before it.
    unmount()
    expect(stored().prompt).toBe('一只猫')
  })

  it('links the material of a mention, and leaves its token as text when the link goes', async () => {
    const { paste, prompt, session, stored } = open()
    paste('画 @ca')
    // The letters after the @ match the material, and Enter takes it. This writes the prompt at
    // once, with the token and a space after it, and adds one edge.
    press('Enter', {}, prompt)
    expect([stored().prompt, session.readDraft().edges.length]).toEqual(['画 @「cat.png」 ', 1])
    expect(prompt.querySelector('.prompt-capsule')?.textContent).toBe('cat.png')
    // Removing the reference takes away the capsule only. The text, token included, stays as it
    // was.
    await click(button('删除参考项cat'))
    expect([prompt.querySelector('.prompt-capsule'), prompt.textContent]).toEqual([null, '画 @「cat.png」 '])
  })

  it('asks before a paid result is given up, and before points may be spent twice', async () => {
    // An attempt that failed. With a task id its result can still be fetched without a new charge;
    // without one, only another paid run is left.
    const attempt = { runStatus: 'error', runExecutionKey: 'attempt', runInputSignature: 'input' } as const
    const { stored, session } = open({ ...attempt, prompt: '猫', runAsyncTaskId: 'task' })
    expect(button('继续获取上次的结果，不会再次计费').disabled).toBe(false)
    await click(button('放弃上次结果'))
    // Declining the question must leave the task id in place, since it is the way back to the paid
    // result.
    await click(button('取消'))
    expect(stored().runAsyncTaskId).toBe('task')
    await click(button('放弃上次结果'))
    await click(button('放弃结果'))
    // Giving up resets the status and keeps the prompt. toMatchObject ignores extra fields, so the
    // missing task id needs a check of its own.
    expect(stored()).toMatchObject({ runStatus: 'idle', prompt: '猫' })
    expect(stored()).not.toHaveProperty('runAsyncTaskId')

    act(() => void session.patchNodeContent('target', attempt))
    await click(button('再次付费生成，上次的点数可能已经扣除'))
    // The first click only opens the question. The status stays at error until the second button
    // confirms the new charge.
    expect(stored().runStatus).toBe('error')
    await click(button('再次付费生成'))
    expect(stored().runStatus).toBe('queued')
  })

  it('runs with a text copied from a document, and says when a text is too long to be sent', async () => {
    const { paste, prompt, stored } = open()
    // A vertical tab, as a copied document can hold for a line break, becomes a newline, and the
    // null character is dropped.
    paste('第一行\u000b第二行\u0000')
    await click(button('生成图片'))
    expect([stored().prompt, stored().runStatus]).toEqual(['第一行\n第二行', 'queued'])
    await click(button('取消图片生成准备'))
    paste('长'.repeat(32_769))
    expect(prompt.closest('section')!.textContent).toContain('提示词超过当前模型支持的长度')
  })

  // What counts is the user, not the credentials: the same user with new ones keeps the queued
  // run, while another user clears the status altogether instead of setting it to idle.
  it('goes on preparing when the credentials are renewed, and stops for another account', async () => {
    const { stored, signIn } = open({ prompt: '猫' })
    await click(button('生成图片'))
    act(() => signIn('user', 'renewed'))
    expect(stored().runStatus).toBe('queued')
    act(() => signIn('other', 'another'))
    expect(stored().runStatus).toBeUndefined()
  })

  it('asks for the price again once credentials that were refused are renewed', async () => {
    // The fake clock has to be in place before the editor opens, or the delay before its first
    // price request would run on real time.
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    // The async form also lets promises settle between timers, so the answer has arrived when the
    // step ends.
    const untilPriced = () => act(() => vi.advanceTimersByTimeAsync(PREVIEW_DELAY_MS))
    let credentials = 'session'
    const { signIn, container } = open({ prompt: '猫' }, ({ requestId }) =>
      Promise.resolve(
        credentials === 'session'
          ? { ok: false, error: '', errorCode: 'CLIENT_GENERATION_AUTH_REQUIRED', requestId }
          : { ok: true, quote: { costPoints: 8, quoteKind: 'exact' }, requestId },
      ),
    )
    await untilPriced()
    expect(container.textContent).toContain('请重新登录')
    // The assignment is evaluated before signIn is called, so a request caused by the sign-in
    // already meets the renewed credentials and gets a price of 8.
    act(() => signIn('user', (credentials = 'renewed')))
    await untilPriced()
    expect(container.textContent).toContain('8 点')
  })

  // The run is started by patching the node from outside, so the open editor has to notice the new
  // status and lock the prompt, the model, the references and the button.
  it('takes no edits during a run', () => {
    const { prompt, session } = open({ prompt: '猫' })
    act(() => void session.patchNodeContent('target', { runStatus: 'running' }))
    expect(prompt.getAttribute('contenteditable')).toBe('false')
    expect(['图片模型', '添加参考素材', '图片生成中'].map((name) => button(name).disabled)).toEqual([true, true, true])
  })
})

it('never runs on Enter', () => {
  render(<ProductionActionButton kind="image" state="idle" onInvoke={() => {}} />)
  const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true })
  // dispatchEvent returns false only if a handler prevented the event, which also needs cancelable
  // to be true. Preventing the keydown keeps Enter from clicking a focused button.
  expect(button('生成图片').dispatchEvent(enter)).toBe(false)
})

it('keeps an invalid number from its caller', () => {
  const [onChange, onValidity] = [vi.fn<() => void>(), vi.fn<() => void>()]
  render(<NumericParameterInput name="多样性" value={1} rule={NUMBER_CONTROLS.chaos} {...{ onChange, onValidity }} />)
  // 2.5 lies between 0 and 100 but is not a whole number, so it is reported as invalid and kept
  // from onChange. The calls checked below therefore hold 25 alone.
  setInput('input', '2.5')
  expect([document.body.textContent, onValidity.mock.lastCall]).toEqual(['请输入 0–100', [false]])
  setInput('input', '25')
  expect([onChange.mock.calls, onValidity.mock.lastCall]).toEqual([[[25]], [true]])
})

// Zero is a real seed, not a missing one: with undefined there is neither input nor warning, with
// 0 there are both.
it('starts a fixed seed at 0 and warns of it beside weirdness', async () => {
  const onChange = vi.fn<() => void>()
  const controls = (seed?: number) => (
    <ImageGenerationControls
      profile={IMAGINE_PROFILE}
      values={{ weird: 250, seed }}
      onChange={onChange}
      onValidityChange={() => {}}
    />
  )
  const { container, rerender } = render(controls())
  const shown = () => [
    container.querySelector('[aria-label="种子"]')?.getAttribute('min'),
    container.textContent.includes('复现'),
  ]
  expect(shown()).toEqual([undefined, false])
  await click(container.querySelector('[type="radio"]:not(:checked)')!)
  // The values come from the caller, so the click only reports a seed of 0. The input appears once
  // the controls are rendered with it.
  rerender(controls(0))
  expect([onChange.mock.calls, shown()]).toEqual([[[{ seed: 0 }]], ['0', true]])
})

// The action counts as present in all three cases, even when its record cannot be parsed. A
// readable one is refused only when references were added, and an empty error means it can run.
it.each([
  ['{', false, '此动作的来源记录无法读取，请重新从原结果选择操作。'],
  [encode(ACTION_DRAFT), true, '此操作继承原图，不支持新增参考素材。'],
  [encode(ACTION_DRAFT), false, ''],
])('says why a follow-up action cannot run (%#)', (json, hasReferences, error) => {
  expect(readMjActionComposerState(json, '猫', hasReferences)).toMatchObject({ present: true, error })
})

// The input holds an index into the options: 1 is 6s and 2 is 8s. Between pointerdown and
// pointerup the moves report nothing, so the drag gives 8s once; a change without a pointer is
// reported at once.
it('selects a dragged duration once, and a keyed one at once', () => {
  const onSelect = vi.fn<() => void>()
  const options = ['4s', '6s', '8s'].map((value) => ({ value, label: value }))
  render(<VideoDurationSlider options={options} selected="4s" onSelect={onSelect} />)
  const pointer = (type: string) =>
    act(() => void document.querySelector('input')!.dispatchEvent(new Event(type, { bubbles: true })))
  pointer('pointerdown')
  setInput('input', '1')
  setInput('input', '2')
  pointer('pointerup')
  setInput('input', '1')
  expect(onSelect.mock.calls).toEqual([['8s'], ['6s']])
})

it('keeps only the audio settings of the chosen purpose, and none across models', () => {
  const model = catalogModel(['speech', 'transcribe', 'voice-clone'].map((id) => ({ id, label: id })))
  const data = { audioVoice: 'a', audioLanguage: 'ZH-cn', authorizedVoiceClone: true, voiceDescription: '低沉' }
  const common = { modelId: 'model', authorizedVoiceClone: false }
  // Each purpose keeps its own fields out of the same data. The language is reduced from ZH-cn to
  // zh, and the voice permission falls back to false except for voice cloning.
  expect(model.specs.map(({ id }) => audioRoutePatch(model, data, { specId: id }))).toEqual([
    { ...common, specId: 'speech', audioVoice: 'a' },
    { ...common, specId: 'transcribe', audioLanguage: 'zh' },
    { ...common, specId: 'voice-clone', authorizedVoiceClone: true },
  ])
  // toEqual treats undefined as absent. The old voice, language and description can vanish from
  // the merged object only because the patch sets them to undefined, and the first spec is chosen.
  expect({ ...data, ...audioModelPatch([model], 'model') }).toEqual({ ...common, specId: 'speech' })
})
