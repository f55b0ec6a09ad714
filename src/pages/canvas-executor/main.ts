/*
 * Runs one handshake through the bridge global: takes the bootstrap, reads the settings, opens the
 * canvas and reports ready, or reports failed as soon as a step throws.
 */
import type { BackgroundBootstrap } from '#shared/bridge/background-canvas.ts'
import type { Result } from '#shared/bridge/channel.ts'
import type { PageGlobals } from '#pages/bridge/page-bridge.ts'
import { desktop } from '#pages/bridge/desktop.ts'
import { openBackgroundCanvas } from './background-canvas.ts'

// The page of a canvas that nobody sees. It shows nothing, and ends with its window.

async function start(control: NonNullable<PageGlobals['tessaryBackgroundCanvas']>): Promise<void> {
  try {
    const answer = (await control.bootstrap()) as Result<{ readonly bootstrap: BackgroundBootstrap }>
    if (!answer.ok) throw new Error('no canvas was handed over')
    const bridge = desktop()
    const { settings } = await bridge.getSettings()
    await openBackgroundCanvas(bridge, answer.bootstrap, settings)
    // Stands inside the try as well, so a ready() that rejects is also answered with failed().
    await control.ready()
  } catch {
    await control.failed()
  }
}

const { tessaryBackgroundCanvas } = globalThis as unknown as PageGlobals
if (tessaryBackgroundCanvas) void start(tessaryBackgroundCanvas)
