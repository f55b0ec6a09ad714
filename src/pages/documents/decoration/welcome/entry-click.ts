/**
 * Holds back a click on an entry button, has the window maximized, and after two frames clicks the
 * button again. Two flags carry the state: preparing swallows further clicks meanwhile, and
 * replaying lets the handler's own click pass.
 */
const ENTRY_BUTTON = '.app-shell.welcome-view .welcome-shell :is(.welcome-actions, .welcome-recent-list) button'

const nextFrame = () => new Promise(requestAnimationFrame)

/** A way into a canvas first maximizes the window; the interface sees the click once, after that. */
export function createEntryClickHandler(maximizeWindow: () => Promise<unknown>): (event: MouseEvent) => void {
  let preparing = false
  let replaying = false

  async function prepareAndReplay(button: HTMLButtonElement): Promise<void> {
    preparing = true
    button.setAttribute('aria-busy', 'true')
    // A refused maximize must not cost the user the click.
    await maximizeWindow().catch(() => {})
    await nextFrame()
    await nextFrame()
    preparing = false
    button.removeAttribute('aria-busy')
    // click() runs its listeners before it returns, so the flag covers just the replay.
    replaying = true
    if (button.isConnected) button.click()
    replaying = false
  }

  return (event) => {
    const button = event.target instanceof Element ? event.target.closest<HTMLButtonElement>(ENTRY_BUTTON) : null
    if (!button || button.disabled || replaying) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (!preparing) void prepareAndReplay(button)
  }
}
