/*
 * Sends signals through a plain emitter instead of the process, under fake timers, and compares
 * the order of `quit` and `exit` calls.
 */
import { EventEmitter } from 'node:events'
import { expect, it, onTestFinished, vi } from 'vitest'
import { QUIT_LIMIT_MS, quitWhenAsked } from './end-requests.ts'

it.each([
  { signals: ['SIGINT', 'SIGINT'], calls: ['quit', 'quit'] },
  { signals: ['SIGINT', 'SIGTERM'], calls: ['quit', 'quit', 'exit'] },
  { signals: ['SIGHUP', 'SIGTERM'], calls: ['quit', 'exit'] },
])('an application that stays open after $signals is told $calls', ({ signals, calls }) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const told: string[] = []
  const system = new EventEmitter()
  quitWhenAsked({ quit: () => told.push('quit'), exit: () => told.push('exit') }, [], system)
  for (const signal of signals) system.emit(signal)
  // Far past the limit, so an `exit` after SIGINT alone, or a second one, would show up.
  vi.advanceTimersByTime(10 * QUIT_LIMIT_MS)
  expect(told).toEqual(calls)
})
