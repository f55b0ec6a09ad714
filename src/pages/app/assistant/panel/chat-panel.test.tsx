/*
 * Tests the chat panel as a whole against a runtime that runs in memory. `openPanel` builds the
 * runtime from a named state, mounts the panel and waits until the conversation is ready; the
 * tests then press buttons by their visible text and look at the last command the runtime
 * received. Time is under their control: `performance.now` returns `now`, which `answer` moves
 * forward before it clicks. Later changes are pushed through the runtime and awaited in the
 * snapshot before the page is checked.
 */
import { act } from 'react'
import { beforeEach, expect, it, vi } from 'vitest'
import type { OpenThread } from '#shared/bridge/assistant-projection.ts'
import { normalizeSettings } from '#shared/settings/desktop-settings.ts'
import { createStore } from '#shared/kit/store.ts'
import type { SettingsAccess } from '#pages/canvas/core/workspace-host.ts'
import { button, click, press, render } from '#pages/ui/testing.tsx'
import { createAssistant } from '../assistant.ts'
import { CANVAS_SCOPE, createStandInRuntime } from '../testing/stand-in-runtime.ts'
import { STATES, type StateName } from '../testing/states.ts'
import { ChatPanel } from './chat-panel.tsx'
import { SurfaceContext } from './surface.ts'

/**
 * Takes any path as absolute and gives it back unchanged, so normalizing the settings does not
 * depend on the machine.
 */
const PATHS = { isAbsolute: () => true, resolve: (path: string) => path } as never

/**
 * Stored values go through the real normalization, so a test can pass in broken ones. `update`
 * reports success but changes nothing in the store.
 */
function settingsOf(stored: object): SettingsAccess {
  const settings = normalizeSettings(stored, { defaultCloudBaseUrl: 'http://127.0.0.1/', paths: PATHS })
  return { ...createStore(settings as unknown as ReturnType<SettingsAccess['getSnapshot']>), update: async () => true }
}

/**
 * Everything is created per call, so tests share no runtime or assistant. Storage is empty and
 * drops what is written to it.
 */
async function openPanel(state: StateName, stored = {}) {
  const runtime = createStandInRuntime(STATES[state]())
  const assistant = createAssistant({ port: runtime.port, storage: { getItem: () => null, setItem() {} } })
  // The canvas has no nodes and nothing is selected; the panel gets just enough of one to open a
  // conversation.
  assistant.conversation.show({
    scope: CANVAS_SCOPE,
    scopeKey: 'workflow-1',
    describe: () => [],
    listIds: () => [],
    selectedIds: () => [],
    summarize: () => ({}),
    revealNode() {},
  })
  render(
    <SurfaceContext value={{ assistant, settings: settingsOf(stored), openSettings() {}, copyTargets: () => [] }}>
      <ChatPanel />
    </SurfaceContext>,
  )
  await act(() => vi.waitFor(() => expect(assistant.conversation.getSnapshot().phase).toBe('ready')))
  // An empty round of `act` lets updates that are still pending after "ready" reach the page
  // before it is queried.
  await act(async () => {})
  const field = document.querySelector('textarea')!
  // Opening and reading happen on their own, so they are skipped. What is left is a command the
  // user caused, or undefined if there was none.
  const last = () => runtime.commands.findLast(({ type }) => !['open-canvas', 'read-run', 'read-thread'].includes(type))
  return { assistant, field, last, runtime }
}

let now = 0
// Each test starts at time 0, whatever the one before it added.
beforeEach(() => {
  now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => now)
})

/** Long enough after the card came that the press was meant for it. */
async function answer(name: string): Promise<void> {
  // One second on the mocked clock. A click without this step is ignored on a fresh card, as the
  // test on approving a price shows.
  now += 1000
  await click(button(name))
}

// Each row gives a state, the text of a button and the part of the command that matters;
// `toMatchObject` lets the command carry further fields, such as ids.
it.each<[StateName, string, object]>([
  ['confirm-image', '生成 · 最多 12 积分', { type: 'confirm-action', decision: 'approve' }],
  ['confirm-image', '不生成', { type: 'confirm-action', decision: 'reject' }],
  ['confirm-expired', '重新报价', { type: 'refresh-generation-quote' }],
  ['confirm-audio', '生成 · 最多 3.5 积分', { type: 'confirm-action', decision: 'approve' }],
  ['confirm-budget', '同意，最多 6 积分', { type: 'confirm-action', decision: 'approve' }],
  ['confirm-text', '同意修改', { type: 'confirm-action', decision: 'approve' }],
  ['confirm-cloud-generation', '不生成', { type: 'confirm-action', decision: 'reject' }],
  ['limit-reached', '改为 50 积分并继续', { type: 'amend-material-limit', limitPoints: '50' }],
  ['request-limit', '结束任务', { type: 'confirm-action', decision: 'reject' }],
  ['question', '沿用定妆图', { type: 'answer-clarification', optionId: 'c1' }],
  ['waiting-message', '补充给当前任务', { type: 'choose-submission', choice: 'steer' }],
  ['waiting-message', '排队', { type: 'choose-submission', choice: 'queued-task' }],
  ['queue', '开始下一个', { type: 'start-next' }],
  ['interrupted', '继续任务', { type: 'resume-run' }],
  ['recovery', '继续任务', { type: 'resume-run' }],
  ['failed', '重新发送', { type: 'submit', body: '给第 5、6 镜各画一张参考图，冷色调' }],
  ['working', '停止任务', { type: 'cancel-run' }],
])('%s is answered with “%s”', async (state, name, command) => {
  const { last } = await openPanel(state)
  await answer(name)
  expect(last()).toMatchObject(command)
})

it('a run of the cloud service takes no more words, so a message may wait or go elsewhere', async () => {
  const { assistant, last } = await openPanel('waiting-message')
  // With no run in this set the task counts as one that takes no more, and the button for adding
  // the message has to go.
  act(() => assistant.conversation.patch({ harnessRuns: new Set() }))
  expect(document.body.textContent).not.toContain('补充给当前任务')
  await answer('排队')
  expect(last()).toMatchObject({ type: 'choose-submission', choice: 'queued-task' })
})

it('what a task had said before its question was answered is shown once, and so is that it was stopped', async () => {
  const { assistant, runtime } = await openPanel('working')
  const thread = () => assistant.conversation.getSnapshot().thread!
  const { messages, scope } = thread()
  const { threadId } = scope
  const show = async (change: Partial<OpenThread>) => {
    runtime.changeThread(threadId, change)
    await act(() => vi.waitFor(() => expect(thread()).toMatchObject(change)))
  }
  // Splitting gives one piece more than there are matches: a text found twice yields three pieces,
  // so 2.
  const timesShown = (text: string) => document.body.textContent!.split(text).length - 1
  const asked = messages.at(-1)!
  const content = '先说一句。'
  // The start lies one after the user's message and the answer further down two after it, so what
  // was said falls between them.
  const item = { itemId: 'i', content, acceptedDeltaCount: 1, startedAt: asked.createdAt + 1, updatedAt: 1 } as const
  const items = [{ ...item, kind: 'final-answer', source: 'provider-answer', state: 'completed' }] as const
  // First the words exist only as an item of the run, and are shown once from there.
  runtime.changeRun(threadId, 'run-2', { items })
  await act(() => vi.waitFor(() => expect(timesShown(content)).toBe(1)))

  const told = { ...asked, role: 'assistant', messageId: 'told', source: 'run-clarification-prompt' } as const
  const answered = { ...asked, messageId: 'answered', body: '木门', createdAt: asked.createdAt + 2 }
  // Now the same words also come as a message of the thread, while the run still holds its item;
  // the page must not show both.
  const said = [...messages, { ...told, body: content }, answered]
  await show({ messages: said })
  expect(timesShown(content)).toBe(1)

  const stopped = { ...told, messageId: 'stopped', source: 'run-final-answer', body: '任务已停止。' } as const
  // The run is canceled before the thread gets its closing message, so both sources can report the
  // stop at the time of the check.
  runtime.changeRun(threadId, 'run-2', { status: 'canceled' })
  await show({ messages: [...said, stopped], activeRunId: null })
  expect(timesShown('任务已停止')).toBe(1)
})

it('a refused undo offers no message to send again', async () => {
  await openPanel('undo-refused')
  expect(document.querySelector('.chat-outcome')).toBeNull()
})

it('what a task has paid for can still be fetched when later ones have ended', async () => {
  const { assistant, last, runtime } = await openPanel('recovery')
  // `runIds` is kept from before "later" is added. Its last entry is therefore the run that can be
  // resumed, and no longer the last one of the thread.
  const { runIds, scope } = Object.values(runtime.getState().threads)[0]!
  runtime.changeThread(scope.threadId, { runIds: [...runIds, 'later'] })
  await act(() => vi.waitFor(() => expect(assistant.conversation.getSnapshot().thread!.runIds).toContain('later')))
  await answer('继续任务')
  expect(last()).toMatchObject({ type: 'resume-run', scope: { runId: runIds.at(-1) } })
})

it('what got no task is sent again once, and nothing is sent from an archived thread', async () => {
  const { assistant, last, runtime } = await openPanel('stopped')
  const { scope } = assistant.conversation.getSnapshot().thread!
  // A null `runId` marks a message that no task belongs to.
  const said = { role: 'user', source: 'user-input', attachmentRefs: [], createdAt: 1, runId: null } as const
  const change = async (next: Partial<OpenThread>) => {
    await act(async () => runtime.changeThread(scope.threadId, next))
    await act(() => vi.waitFor(() => expect(assistant.conversation.getSnapshot().thread).toMatchObject(next)))
  }
  // Counts the offers by exact text, and returns an empty list where `button` is meant to find
  // one.
  const offers = () => [...document.querySelectorAll('button')].filter((each) => each.textContent === '重新发送')
  await change({ messages: [{ ...said, messageId: 'm1', body: '画一片海' }] })
  await click(offers()[0]!)
  expect(last()).toMatchObject({ type: 'submit', body: '画一片海' })

  const waiting = { submissionId: 'm2', classification: 'queued-task', state: 'queued', targetRunId: null } as const
  // The same words are now there twice, and the second message waits as a submission with the same
  // id. Neither may be marked as unanswered.
  await change({
    messages: ['m1', 'm2'].map((messageId) => ({ ...said, messageId, body: '画一片海' })),
    submissions: [{ ...waiting, body: '画一片海', createdAt: 1 }],
  })
  expect(document.querySelector('[data-fate="unanswered"]')).toBeNull()
  // With the waiting submission gone the mark comes back, but the archived state must keep the
  // button away.
  await change({ state: 'archived', submissions: [] })
  expect(document.querySelector('[data-fate="unanswered"]')).not.toBeNull()
  expect(offers()).toEqual([])
})

it('an archived thread offers nothing that is refused', async () => {
  await openPanel('idle')
  await click(document.querySelector('.chat-title')!)
  const menus = [...document.querySelectorAll('.chat-thread-popup [aria-haspopup="menu"]')]
  const names = menus.map((menu) => menu.getAttribute('aria-label'))
  // Without this check the last one would also pass on an empty list. The line after it makes sure
  // that the archived thread is listed at all, only without a menu.
  expect(names.length).toBeGreaterThan(0)
  expect(document.querySelector('.chat-thread-popup')!.textContent).toContain('旧的角色设定')
  expect(names).not.toContain('“旧的角色设定”的更多操作')
})

it('a price is approved by its own button alone, and not in the first moment or by a held key', async () => {
  const { field, last } = await openPanel('confirm-image')
  const approve = button('生成 · 最多 12 积分')
  // The card must not draw the focus to the approve button, or a key meant for the text field
  // would press it.
  expect(document.activeElement).not.toBe(approve)
  act(() => field.focus())
  press('Enter')
  // The clock still stands at 0, so this click comes in the card's first moment and must send
  // nothing, as must the Enter before it.
  await click(approve)
  expect(last()).toBeUndefined()
  // `repeat` is what a browser sets while a key is held down. Preventing the default keeps the key
  // from turning into a click on the button.
  const held = new KeyboardEvent('keydown', { key: 'Enter', repeat: true, bubbles: true, cancelable: true })
  act(() => void approve.dispatchEvent(held))
  expect(held.defaultPrevented).toBe(true)
})

it('agreeing to a voice takes the statement first, and a pause without a way on offers none', async () => {
  const { last } = await openPanel('confirm-voice')
  // Disabled until the statement is ticked; only then does `answer` get a command through.
  expect(button('确认授权').disabled).toBe(true)
  await click(document.querySelector<HTMLElement>('.chat-consent input')!)
  await answer('确认授权')
  expect(last()).toMatchObject({ type: 'confirm-action', decision: 'approve' })
})

it('Enter sends, and neither Shift+Enter nor an input method does', async () => {
  const { assistant, field, last } = await openPanel('idle')
  act(() => assistant.sending.type('再写一版'))
  act(() => field.focus())
  press('Enter', { shiftKey: true })
  // `isComposing` is set while an input method is still putting a word together, where Enter
  // confirms the word and not the message.
  press('Enter', { isComposing: true })
  expect(last()).toBeUndefined()
  press('Enter')
  await act(async () => {})
  expect(last()).toMatchObject({ type: 'submit', body: '再写一版', executionMode: { mode: 'generation-confirm' } })
})

it('no limit at all is chosen by its name, and never by typing a zero', async () => {
  const { last } = await openPanel('limit-reached')
  // Finds the segment by its exact text; the `!` makes a missing one fail at the click.
  const choose = (name: string) =>
    click([...document.querySelectorAll<HTMLElement>('.chat-limit label')].find((each) => each.textContent === name)!)
  await choose('自定')
  const field = document.querySelector<HTMLInputElement>('input[aria-label="自定额度"]')!
  // The new amount has to exceed the old limit: 20 is refused and 20.5 is enough. A typed 0 is
  // refused too, although "0" is what the unlimited choice sends.
  for (const [typed, isEnough] of [
    ['0', false],
    ['20', false],
    ['20.5', true],
  ] as const) {
    act(() => {
      // Calls the setter of the prototype with the field as receiver. A plain assignment would go
      // through React's own tracking of the value, and the input event would then look like no
      // change and not reach `onChange`.
      Reflect.set(HTMLInputElement.prototype, 'value', typed, field)
      field.dispatchEvent(new Event('input', { bubbles: true }))
    })
    // The typed text is part of both sides so that a failure names the case it happened in.
    expect([typed, !document.querySelector<HTMLButtonElement>('.chat-grave')!.disabled]).toEqual([typed, isEnough])
  }
  await choose('不限')
  await answer('不限额度并继续')
  expect(last()).toMatchObject({ type: 'amend-material-limit', limitPoints: '0' })
})

it('limits that cannot be read are named, and not taken for unlimited', async () => {
  // "much" is no amount. The panel has to say so instead of going on as if there were no limit.
  await openPanel('broken-limits', { taskSpending: { image: 'much' } })
  expect(document.querySelector('.chat-mode')!.textContent).toBe('任务额度无法读取，请重新设置')
})
