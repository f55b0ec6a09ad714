/*
 * Tests the decoration of the login and welcome pages through what a user or the page could
 * observe: positions, attributes, focus and clicks. Each DOM test writes a small piece of markup,
 * starts the decoration on it and moves a fake clock forward. Two decorations are disposed of when
 * their test finishes, so that their listeners do not reach the next one.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { createRandom } from './drawing/animation.ts'
import { starCount } from './drawing/starfield.ts'
import { type Pointer, sampleParticles, updateParticles } from './drawing/wordmark-particles.ts'
import { LOGIN_WORDMARK } from './drawing/wordmark-profiles.ts'
import { startLoginExperience } from './login/experience.ts'
import { mountGhost } from './login/liquid-ghost.ts'
import { decorateAssistantTray } from './welcome/assistant-tray.ts'
import { createEntryClickHandler } from './welcome/entry-click.ts'
import { syncSidebarPolish } from './welcome/sidebar-width.ts'

beforeEach(() => void vi.useFakeTimers())

/**
 * The async form also lets promise callbacks run between timers, which the awaited steps of the
 * decorations need.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const find = (selector: string) => document.querySelector<HTMLElement>(selector)!

it('seeds its pictures the same way everywhere', () => {
  // Multiplying by 2 ** 32 turns the fraction back into a whole number, so the sequence is pinned
  // exactly and not to a rounding.
  expect(createRandom(2 ** 32 + 1)() * 2 ** 32).toBe(1015568748)
  expect([1, 1.12, 1.04].map((density) => starCount({ width: 1500, height: 920 }, density))).toEqual([418, 468, 435])
})

it('the word gives way to the pointer and comes to rest when it has left', () => {
  // 8 by 8 pixels of 4 bytes make the 256 bytes. All are 255, so the whole area is opaque.
  const particles = sampleParticles(
    { width: 8, height: 8, data: new Uint8ClampedArray(256).fill(255) },
    { left: 0, right: 8, top: 0, bottom: 8 },
    LOGIN_WORDMARK,
  )
  // The pointer stands 10 to the left of the area, so giving way means moving right, to a larger x
  // than home.
  const pointer: Pointer = { active: true, x: -10, y: 4, velocityX: 0, velocityY: 0 }
  // Runs the steps in a row on the same particles and returns the last result, which is true once
  // they are at rest.
  const run = (steps: number) =>
    Array.from({ length: steps }, () =>
      updateParticles(particles, { now: 0, delta: 1, motionAmount: 0, pointer, radius: 82 }, LOGIN_WORDMARK.motion),
    ).at(-1)
  expect(run(30)).toBe(false)
  expect(particles.every(({ x, homeX }) => x > homeX + 1)).toBe(true)
  pointer.active = false
  expect(run(200)).toBe(true)
})

describe('the login page', () => {
  // The markup must be in place before the start. The control is read from the window, where the
  // experience publishes it.
  function decorated() {
    document.body.innerHTML =
      '<div class="login-shell"><div class="login-brand"><i data-approved-brand-ghost></i></div><form class="login-panel"><input autocomplete="username"></form></div>'

    onTestFinished(startLoginExperience().dispose)
    return { control: window.__TESSARY_LOGIN_EXPERIENCE__! }
  }
  const pointer = (type: string, clientY: number) =>
    find('#tle-intro').dispatchEvent(new PointerEvent(type, { clientY, bubbles: true, button: 0 }))

  it.each<[string, () => unknown]>([
    ['the cue', () => find('.tle-enter-cue').click()],
    ['a key', () => dispatchEvent(new KeyboardEvent('keydown', { key: 'PageDown' }))],
    ['the wheel', () => dispatchEvent(new WheelEvent('wheel', { deltaY: 40 }))],
    ['a drag', () => [pointer('pointerdown', 500), pointer('pointermove', 100), pointer('pointerup', 100)]],
  ])('is reached by %s, with the focus in the user name, also without a GPU', async (_, gesture) => {
    const { control } = decorated()
    // Until a gesture comes, the login form is hidden from assistive technology and inert, and the
    // fallback shows in place of the GPU drawing.
    expect([
      control.progress,
      find('.login-shell').getAttribute('aria-hidden'),
      find('.login-shell').hasAttribute('inert'),
      find('.tle-intro-fallback').hidden,
    ]).toEqual([0, 'true', true, false])
    gesture()
    // Leaves the transition time to finish, as progress 1 and the focus are expected at its end.
    await pass(1000)
    expect([control.progress, document.activeElement]).toEqual([1, find('input')])
  })

  it('stays under an open dialog, and is left as it was when it goes', async () => {
    const { control } = decorated()
    const shell = find('.login-shell')
    control.showLogin()
    shell.insertAdjacentHTML('beforeend', '<div class="login-modal-backdrop"></div>')
    // With a dialog open this request must have no effect, so progress is still 1 a second later.
    control.showIntro()
    await pass(1000)
    expect(control.progress).toBe(1)
    // Taking the shell out of the page is what ends the experience. The reference is kept to check
    // that the detached shell lost its added styles, classes and labels too.
    shell.remove()
    await pass(100)
    expect([control.progress, document.body.innerHTML, document.body.className, shell.style.opacity]).toEqual([
      null,
      '',
      '',
      '',
    ])
    expect(shell.querySelector('.tle-auth-card, [aria-labelledby], h1')).toBeNull()
  })
})

it('a way in reaches the interface once, after the window is maximized', async () => {
  document.body.innerHTML =
    '<div class="app-shell welcome-view"><div class="welcome-shell"><div class="welcome-actions"><button></button></div></div></div>'
  const seen = vi.fn()
  // Registered for the capture phase, so it runs before the button's own listener and can hold the
  // click back. The promise rejects after 200 ms, which shows that a failed maximize still lets
  // the user in.
  find('.app-shell').addEventListener(
    'click',
    createEntryClickHandler(() => new Promise((_, reject) => setTimeout(reject, 200))),
    true,
  )
  find('button').addEventListener('click', seen)
  find('button').click()
  // The second click comes while the first is waiting and must not lead to a second call.
  find('button').click()
  await pass(100)
  expect([seen.mock.calls.length, find('button').getAttribute('aria-busy')]).toEqual([0, 'true'])
  // Now 300 ms have passed, beyond the 200 ms of the promise.
  await pass(200)
  expect([seen.mock.calls.length, find('button').getAttribute('aria-busy')]).toEqual([1, null])
})

it("the tray's ghost follows its classes without waking itself", async () => {
  document.body.innerHTML = '<button class="agent-chat-tray replying attention"></button>'
  window.__tessaryLiquidGhostFactory = { mount: mountGhost }
  onTestFinished(decorateAssistantTray(find('button')).destroy)
  expect(find('button').dataset['tooltip']).toBe('Tessary助手有新回复，点击查看')
  // Replaces the whole class list, as the interface would, and so drops the class that the
  // decoration had added. The decoration has to put it back and change the mood.
  find('button').className = 'agent-chat-tray replying'
  await pass(50)
  expect([find('.tle-ghost-wrap').dataset['tleMood'], find('button').className]).toEqual([
    'thinking',
    'agent-chat-tray replying tle-assistant-ghost-tray',
  ])
})

// The name of 400 gets less than its own width in both smaller windows, and less at 1000 than at
// 1100.
it.each([
  [1280, 200, '310px'],
  [1100, 400, '356px'],
  [1000, 400, '288px'],
])('in a window of %i a name of %i makes the sidebar %s wide', (windowWidth, nameWidth, expected) => {
  document.body.innerHTML =
    '<div class="app-shell"><nav class="sidebar"><div class="project-folder-row"><button><span>短片</span></button></div></nav></div>'
  vi.stubGlobal('innerWidth', windowWidth)
  // Stands in for the text measurement and counts its calls.
  const measure = vi.fn(() => nameWidth)
  syncSidebarPolish(find('.sidebar'), measure)
  // Repeated with nothing changed: the single expected measurement shows that the first result is
  // reused.
  syncSidebarPolish(find('.sidebar'), measure)
  expect([find('.app-shell').style.getPropertyValue('--shell-left-overlay-width'), measure.mock.calls.length]).toEqual([
    expected,
    1,
  ])
})
