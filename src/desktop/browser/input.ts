/*
 * Translates one host input into one command of the browser's debugging protocol, sent on the
 * given session. Modifiers become a bit mask first, since the key, wheel and mouse commands share
 * it.
 */
import type { InjectedInput, KeyModifier, MouseButton } from '../host.ts'
import type { Session } from './connection.ts'

const MODIFIER_BITS: Record<KeyModifier, number> = { alt: 1, control: 2, meta: 4, shift: 8 }
const BUTTON_BITS: Record<MouseButton, number> = { left: 1, right: 2, middle: 4 }
const MOUSE_TYPES = { 'mouse-down': 'mousePressed', 'mouse-up': 'mouseReleased', 'mouse-move': 'mouseMoved' }

// The browser edits text by these codes, not by a key's name.
const KEY_CODES: Readonly<Record<string, number>> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Escape: 27,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Delete: 46,
}

export function injectInput(session: Session, input: InjectedInput): Promise<unknown> {
  // Control with shift gives 2 | 8 = 10; no modifiers give 0.
  const modifiers = (input.modifiers ?? []).reduce((bits, modifier) => bits | MODIFIER_BITS[modifier], 0)
  switch (input.type) {
    case 'text':
      return session.send('Input.insertText', { text: input.text })
    case 'wheel':
      // `type` and `modifiers` must follow the spread, as they replace the host's own values of
      // those names.
      return session.send('Input.dispatchMouseEvent', { ...input, type: 'mouseWheel', modifiers })
    case 'key-down':
    case 'key-up': {
      const { key, code } = input
      const isCharacter = key.length === 1
      // Shift alone still writes text, but control, alt or meta make the key a shortcut: for
      // control with shift, 10 without the shift bit leaves 2, so no text is sent.
      const writes = input.type === 'key-down' && (modifiers & ~MODIFIER_BITS.shift) === 0
      // The key "a" gets the code of "A", 65, and "Enter" gets 13 from the table. A key found in
      // neither way is sent without a code.
      return session.send('Input.dispatchKeyEvent', {
        type: input.type === 'key-down' ? 'keyDown' : 'keyUp',
        windowsVirtualKeyCode: /^[\w ]$/.test(key) ? key.toUpperCase().charCodeAt(0) : KEY_CODES[key],
        text: writes && isCharacter ? key : writes && key === 'Enter' ? '\r' : undefined,
        key,
        code,
        modifiers,
      })
    }
    default: {
      const moves = input.type === 'mouse-move'
      // A press or release without a named button means the left one, while a move means none.
      // `buttons` tells what is held after the event: pressing right gives 2, releasing it 0, and
      // dragging with left 1.
      const button = input.button ?? (moves ? undefined : 'left')
      return session.send('Input.dispatchMouseEvent', {
        type: MOUSE_TYPES[input.type],
        x: input.x,
        y: input.y,
        button,
        buttons: button && input.type !== 'mouse-up' ? BUTTON_BITS[button] : 0,
        clickCount: input.clickCount ?? (moves ? 0 : 1),
        modifiers,
      })
    }
  }
}
