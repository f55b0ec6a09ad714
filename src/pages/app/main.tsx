import '#pages/ui/base.css'
import { createRoot } from 'react-dom/client'
import { isEndlessMotionCalm } from '#pages/ui/endless-motion.ts'
import { desktop } from '#pages/bridge/desktop.ts'
import { AppContext } from './app-context.ts'
import { createApp } from './app.ts'
import { Root, StartFailure } from './root.tsx'

const root = createRoot(document.getElementById('root')!)

async function start(): Promise<void> {
  const bridge = desktop()
  try {
    const { settings } = await bridge.getSettings()
    root.render(
      <AppContext value={createApp(bridge, localStorage, settings)}>
        <Root />
      </AppContext>,
    )
  } catch (error) {
    root.render(<StartFailure bridge={bridge} error={error} onRetry={() => void start()} />)
  }
}

void start()
// Style sheets read its answer from the root element.
requestIdleCallback(isEndlessMotionCalm)
