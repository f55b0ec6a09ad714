/*
 * Fills the elements already in the dialog's document with a sign, two texts and one button per
 * label. The outcome goes back over the transport, either as `chosen` with the button's index in
 * `view.buttons` or as `cancel` on Escape.
 */
import type { PageTransport } from '#shared/bridge/transport.ts'
import type { MessageDialogView } from './dialog-contract.ts'

export function showMessageDialog(transport: PageTransport, view: MessageDialogView): void {
  const SIGNS = { info: 'i', question: '?', warning: '!', error: '!' }
  const element = (id: string) => document.getElementById(id)!

  element('sign').textContent = SIGNS[view.kind]
  element('sign').className = view.kind
  element('message').textContent = view.message
  element('detail').textContent = view.detail
  for (const [index, label] of view.buttons.entries()) {
    const button = element('buttons').appendChild(document.createElement('button'))
    button.textContent = label
    button.onclick = () => transport.send('chosen', index)
    // Focus goes to the default button alone, so Enter chooses it at once.
    if (index !== view.defaultButton) continue
    button.className = 'primary'
    button.focus()
  }
  addEventListener('keydown', (event) => event.key === 'Escape' && transport.send('cancel'))
}
