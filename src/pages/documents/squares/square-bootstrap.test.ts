/*
 * Runs the square's bootstrap against a fake frame, an `EventTarget` with a stubbed parent and
 * storage, and checks which preferences get stored and when the wait ends. `send` plays the
 * parent's answer with a chosen origin and source.
 */
import { expect, it, vi } from 'vitest'
import { squarePageBootstrap } from './square-bootstrap.ts'

function startSquare(stored: Record<string, string> = {}) {
  // Must come before the bootstrap, which sets its interval and timeout at once.
  vi.useFakeTimers()
  const parent = { postMessage: vi.fn() }
  const localStorage = {
    getItem: (key: string) => stored[key] ?? null,
    setItem: (key: string, value: string) => (stored[key] = value),
  }
  const frame = Object.assign(new EventTarget(), { parent, localStorage })
  const started = squarePageBootstrap('skill', frame as unknown as Window)
  const send = (preferences: object, origin: string, source: object = parent) => {
    const data = { type: 'square-bootstrap-state', kind: 'skill', preferences }
    frame.dispatchEvent(Object.assign(new Event('message'), { data, origin, source }))
  }
  return { stored, parent, started, send }
}

const UI = '{"mode":"list","scope":"mine"}'

it('takes valid preferences that it has not stored itself', async () => {
  const { stored, started, send } = startSquare({ 'skill-store:favs': '["own"]' })
  send({ 'skill-store:ui': UI, 'skill-store:favs': '["other"]', 'model-store:scope': 'store' }, 'null')
  await started
  expect(stored).toEqual({ 'skill-store:ui': UI, 'skill-store:favs': '["own"]' })

  // The first value lacks `scope` and the second has an id with a space, so neither is stored, yet
  // the start goes on.
  const invalid = startSquare()
  invalid.send({ 'skill-store:ui': '{"mode":"list"}', 'skill-store:favs': '["a b"]' }, 'http://localhost:5174')
  await invalid.started
  expect(invalid.stored).toEqual({})
})

it('ignores strangers, keeps announcing itself, and starts without state in the end', async () => {
  const { stored, parent, started, send } = startSquare()
  send({ 'skill-store:ui': UI }, 'https://example.com')
  send({ 'skill-store:ui': UI }, 'null', {})
  vi.advanceTimersByTime(400)
  // One announcement at once, then one each at 200 and 400 ms.
  expect(parent.postMessage).toHaveBeenCalledTimes(3)
  // Reaches the limit of 5000 ms; a timer count of zero then proves that the interval was cleared
  // too.
  vi.advanceTimersByTime(4600)
  await started
  expect([stored, vi.getTimerCount()]).toEqual([{}, 0])
})
