import { exactRecord, list, matching, oneOf, refuse, text } from '#shared/kit/records.ts'
import type { SquareKind, SquareReadyMessage } from '#shared/bridge/squares.ts'
import { asRecord } from '#shared/kit/values.ts'

const ANNOUNCE_EVERY_MS = 200
const WAIT_LIMIT_MS = 5000
/** The main page is a local file, whose origin has two spellings, or comes from a development server. */
const PARENT_ORIGIN = /^(?:null|file:\/\/|http:\/\/(?:localhost|127\.0\.0\.1|\[::1\])(?::\d+)?)$/

const fail = refuse('SQUARE_PREFERENCE_INVALID')

/** Each square's keys in its local storage, with a check that throws on a value it does not accept. */
const PREFERENCES: Record<SquareKind, Record<string, (value: string) => unknown>> = {
  model: { 'model-store:scope': (value) => oneOf(value, ['store', 'selected'], fail) },
  skill: {
    'skill-store:ui': (value) => {
      const { mode, scope } = exactRecord(JSON.parse(value), ['mode', 'scope'], fail)
      return [oneOf(mode, ['list', 'focus'], fail), oneOf(scope, ['store', 'mine'], fail)]
    },
    'skill-store:favs': (value) =>
      list(JSON.parse(value), { max: 256 }, (id) => matching(id, /^[A-Za-z0-9_-]{1,128}$/, fail), fail),
  },
}

/** A square's entry waits for this before it does anything else. From then on it hears only its parent. */
export function squarePageBootstrap(kind: SquareKind, frame: Window = window): Promise<void> {
  let parentOrigin: string | null = null
  frame.addEventListener(
    'message',
    (event) => {
      const isParent = event.source === frame.parent && (parentOrigin === null || event.origin === parentOrigin)
      if (!isParent) event.stopImmediatePropagation()
    },
    { capture: true },
  )
  if (frame.parent === frame) return Promise.resolve()

  return new Promise((resolve) => {
    const ready: SquareReadyMessage = { type: 'square-bootstrap-ready', kind }
    const announce = (): void => frame.parent.postMessage(ready, '*')
    const announcing = setInterval(announce, ANNOUNCE_EVERY_MS)
    const limit = setTimeout(finish, WAIT_LIMIT_MS)

    function finish(): void {
      clearInterval(announcing)
      clearTimeout(limit)
      frame.removeEventListener('message', receiveState)
      resolve()
    }

    function receiveState({ data, origin }: MessageEvent): void {
      const state = asRecord(data)
      if (state['type'] !== 'square-bootstrap-state' || state['kind'] !== kind || !PARENT_ORIGIN.test(origin)) return
      parentOrigin = origin
      adoptPreferences(frame, kind, state['preferences'])
      finish()
    }

    frame.addEventListener('message', receiveState)
    announce()
  })
}

function adoptPreferences(frame: Window, kind: SquareKind, preferences: unknown): void {
  for (const [key, check] of Object.entries(PREFERENCES[kind])) {
    try {
      const value = text(asRecord(preferences)[key], { maxLength: 16_384 }, fail)
      check(value)
      if (frame.localStorage.getItem(key) === null) frame.localStorage.setItem(key, value)
    } catch {
      // A refused value or an unusable storage costs this one preference.
    }
  }
}
