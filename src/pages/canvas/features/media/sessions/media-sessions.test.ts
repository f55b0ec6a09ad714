/*
 * Checks the registry alone, on a clock that stands still, and then the store together with its
 * pool, timers and fullscreen on DOM elements. The test page loads no real media, so the tests
 * play the browser's part: mediaPage catches the elements that the store creates, and load gives
 * them a length and sends their events. A typical test shows a presentation, loads the element or
 * lets it fail, and then compares the public state and the element in use.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import type { MediaPresentation } from '#shared/canvas/presentation/media-presentations.ts'
import { createResidencyGrants } from '../hosts/residency-grants.ts'
import { createPlayerCommands } from '../players/player-commands.ts'
import { testPresentation } from '../testing.ts'
import { MediaSessionRegistry } from './media-session-registry.ts'
import { createMediaSessionStore } from './media-session-store.ts'
import { SOURCE_HANDOFF_TIMEOUT_MS } from './source-handoff-timers.ts'

describe('the registry', () => {
  function registryWith(...resourceIds: string[]) {
    // The clock stays at 0, so each `now` in the tests is also the time since the last
    // presentation.
    const registry = new MediaSessionRegistry({ now: () => 0 })
    // Called again for a resource and node that are already known, this returns the existing
    // session and its new Audio goes unused.
    const ensure = (resourceId: string, nodeId = 'a') =>
      registry.ensureSession({ ...testPresentation(nodeId, { resourceId }), generation: 0, elementHandle: new Audio() })
    return { registry, ensure, ids: resourceIds.map((id) => ensure(id).sessionId) }
  }

  // The first row matches two reasons and must give the stronger one. The others step over the
  // default grace of 30 000, where 29 999 is still inside.
  it.each([
    [{ state: 'playing', scrubbing: true }, 99_000, true, 'playing'],
    [{ fullscreenIntent: true }, 99_000, true, 'fullscreen'],
    [{}, 29_999, true, 'grace'],
    [{}, 30_000, false, 'poster-not-ready'],
    [{}, 30_000, true, undefined],
  ] as const)('protects an element in use (%j at %d)', (patch, now, posterReady, reason) => {
    const {
      registry,
      ids: [sessionId = ''],
    } = registryWith('result')
    registry.updatePlayback({ sessionId, ...patch })
    expect(registry.requestElementRelease({ sessionId, now, posterReady })).toEqual(
      reason ? { status: 'protected', reason, sessionId } : { status: 'released', sessionId },
    )
  })

  it('promotes a session only over a free session of the same node', () => {
    const {
      registry,
      ensure,
      ids: [old = '', next = ''],
    } = registryWith('result', 'next', 'third')
    const promote = (promotedSessionId: string, resourceId = 'result') =>
      registry.promoteSessionIdentity({
        promotedSessionId,
        replacedSessionId: old,
        identity: testPresentation('a', { resourceId }),
      }).status
    const lease = { sessionId: old, surfaceLeaseId: 'surface' }
    // The position shows later whose playback survived, and the volume of 1.5 must be stored as 1.
    registry.updatePlayback({ sessionId: old, currentTime: 7, volume: 1.5 })
    registry.attachPresentation(lease)
    // One refusal for each check, in the order in which the registry makes them: a third session
    // holds the identity, the promoted session belongs to node 'b', and the replaced one is still
    // attached.
    expect([promote(next, 'third'), promote(ensure('result', 'b').sessionId), promote(next)]).toEqual([
      'identity-conflict',
      'identity-mismatch',
      'presentation-attached',
    ])
    // The lease was the last obstacle, so the same call now succeeds.
    registry.detachPresentation(lease)
    expect([promote(next), registry.getSession(old)]).toEqual(['promoted', null])
    // The old identity now leads to the promoted session, with the position of the replaced one.
    // Generations 0 and 0 became 1, hence the -1 at the end of the token.
    expect(ensure('result')).toMatchObject({
      sessionId: next,
      currentTime: 7,
      volume: 1,
      recoveryToken: `media-recovery-${next}-1`,
    })
  })
})

function mediaPage() {
  // The spy still creates real elements and only records them. It has to be in place before the
  // store makes its first one.
  const made = vi.spyOn(document, 'createElement')
  const store = createMediaSessionStore({
    audioWaveformPreviewStore: { ensure: () => null, get: () => null, subscribe: () => () => {} },
  })
  const host = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => {
    store.dispose()
    made.mockRestore()
    vi.useRealTimers()
  })
  // The last element created, whatever its tag. If a call to show creates none, the previous one
  // comes back, which is how the tests see that nothing was loaded twice.
  const newest = () => made.mock.results.at(-1)!.value as HTMLVideoElement
  return {
    store,
    host,
    newest,
    show(presentation: MediaPresentation) {
      store.update(presentation, host)
      store.retain([presentation])
      return newest()
    },
    load(element: HTMLMediaElement) {
      // Set before the events are sent, because the listeners read these properties.
      Object.defineProperties(element, { readyState: { value: 4 }, duration: { value: 60 } })
      for (const type of ['loadedmetadata', 'canplay']) element.dispatchEvent(new Event(type))
      return element
    },
  }
}

describe('a new source of a playing video', () => {
  function playing() {
    const page = mediaPage()
    const old = page.load(page.show(testPresentation('a')))
    // None of these is a default, so a value found on the next element must have been carried
    // over.
    Object.assign(old, { currentTime: 12, volume: 0.4, muted: true, playbackRate: 2 })
    page.store.togglePlayback('a')
    const answers = { onSourceReady: vi.fn(), onSourceError: vi.fn() }
    const next = testPresentation('a', { sourceIdentity: 'second', sourceHandoffToken: 'token', ...answers })
    return { ...page, ...answers, old, next }
  }

  it('takes over once it can play, where the old one stood', () => {
    const { store, host, show, load, old, next, onSourceReady } = playing()
    const candidate = show(next)
    // Until the candidate can play, the old element stays in the host, and showing the same source
    // again creates no second candidate.
    expect([host.firstChild, show({ ...next })]).toEqual([old, candidate])
    load(candidate)
    // A fresh object with the same token, shown after the takeover, must not report the source as
    // ready a second time.
    show({ ...next })
    expect(host.firstChild).toBe(candidate)
    expect(old.hasAttribute('src')).toBe(false)
    expect(store.getPublicState('a')).toMatchObject({
      playing: true,
      currentTime: 12,
      volume: 0.4,
      muted: true,
      playbackRate: 2,
    })
    expect(onSourceReady).toHaveBeenCalledOnce()
  })

  it.each([
    ['error', (candidate: Element) => candidate.dispatchEvent(new Event('error'))],
    [
      'timeout',
      () => {
        // The user's clock is set back meanwhile.
        vi.setSystemTime(0)
        // The deadline runs on performance.now, so setting the date back neither shortens nor
        // lengthens the wait.
        vi.advanceTimersByTime(SOURCE_HANDOFF_TIMEOUT_MS)
      },
    ],
  ])('leaves the old one playing after its %s, and is not loaded again', (reason, fail) => {
    // The fake timers must be on before the new source is shown, or its deadline would run on the
    // real ones.
    vi.useFakeTimers()
    const { store, show, old, next, onSourceError } = playing()
    const candidate = show(next)
    fail(candidate)
    // Still the failed candidate: no further element was created for a source that has already
    // failed.
    expect(show({ ...next })).toBe(candidate)
    expect(store.getMediaElement('a')).toBe(old)
    expect(store.getPublicState('a')!.playing).toBe(true)
    expect(onSourceError.mock.calls).toEqual([[expect.objectContaining({ reason, token: 'token' })]])
  })

  it('waits for fullscreen to end, of which only the last request counts', async () => {
    const { store, show, load, old, next } = playing()
    // Resolves without setting document.fullscreenElement, so the fullscreenchange sent below
    // reads as leaving.
    old.requestFullscreen = async () => {}
    // Both calls raise the epoch before either resumes. The first then finds 2 where it had noted
    // 1 and answers false.
    expect(await Promise.all([store.requestFullscreen('a'), store.requestFullscreen('a')])).toEqual([false, true])
    // Ready to play, but the old element is in fullscreen and must not be swapped out under the
    // user.
    const candidate = load(show(next))
    expect(store.getMediaElement('a')).toBe(old)
    old.dispatchEvent(new Event('fullscreenchange'))
    expect(store.getMediaElement('a')).toBe(candidate)
  })
})

it('resumes where an unloaded element stopped, also after one that never loaded', () => {
  const { store, show, load } = mediaPage()
  const sound = testPresentation('a', { kind: 'audio' })
  load(show(sound)).currentTime = 9
  store.retain([])
  // There is no preview here, so the 60 comes from the session that outlived the element.
  expect(store.getAudioDisplayState(sound)).toMatchObject({ currentTime: 9, duration: 60, ready: true })
  expect(store.getAudioDisplayState({ ...sound, sourceIdentity: 'other' })).toMatchObject({
    currentTime: 0,
    ready: false,
  })
  show(sound)
  // This second element goes before any metadata has arrived; its own position of 0 must not
  // overwrite the remembered 9.
  store.retain([])
  expect(load(show(sound)).currentTime).toBe(9)
})

it('offers a refused status again, and a taken one never', () => {
  const { show, load } = mediaPage()
  // The first offer is turned down and later ones are accepted, so two calls are expected however
  // many events follow.
  const onPresentationStatus = vi.fn(() => true).mockReturnValueOnce(false)
  const element = load(show(testPresentation('a', { onPresentationStatus })))
  for (const _time of [1, 2]) element.dispatchEvent(new Event('canplay'))
  expect(onPresentationStatus).toHaveBeenCalledTimes(2)
})

it.each([
  [1, true],
  [2, false],
])('%d presses of play on a sound without element: plays %s once it has loaded', (presses, playing) => {
  const { store, show, load } = mediaPage()
  const [sound, grants] = [testPresentation('a', { kind: 'audio' }), createResidencyGrants()]
  const { send } = createPlayerCommands(store, sound, grants.request)
  // There is no element to play yet, so a press is kept as a grant, and a second press takes it
  // back.
  for (let press = 0; press < presses; press += 1) send({ kind: 'play' })
  expect(grants.getSnapshot().has('a')).toBe(playing)
  load(show(sound))
  // Once the sound has loaded, the grant is used up in the first case and was already gone in the
  // second.
  expect([store.getPublicState('a')!.playing, grants.getSnapshot().size]).toEqual([playing, 0])
})
