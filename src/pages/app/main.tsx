import '#pages/ui/base.css'
import { createRoot } from 'react-dom/client'
import { isEndlessMotionCalm } from '#pages/ui/endless-motion.ts'
import { desktop } from '#pages/bridge/desktop.ts'
import { AppContext } from './app-context.ts'
import { createApp } from './app.ts'
import { watchPageErrors } from './diagnostics/developer-records.ts'
import { Root, StartFailure } from './root.tsx'

// What an error boundary hides from the user is reported like any other error.
const root = createRoot(document.getElementById('root')!, { onCaughtError: (error) => reportError(error) })

async function start(): Promise<void> {
  const bridge = desktop()
  // Whoever quits before the application stands has nothing to save, and is not kept waiting for it.
  const stopAnswering = bridge.onCloseSaveRequest(({ requestId }) => bridge.completeCloseSave({ requestId, ok: true }))
  try {
    const { settings } = await bridge.getSettings()
    const app = createApp(bridge, localStorage, settings)
    stopAnswering()
    watchPageErrors(app.developerRecords)
    root.render(
      <AppContext value={app}>
        <Root />
      </AppContext>,
    )
  } catch (error) {
    const retry = () => {
      stopAnswering()
      void start()
    }
    root.render(<StartFailure bridge={bridge} error={error} onRetry={retry} />)
  }
}

/** A self-test has the page for itself, and shows nothing. */
async function startSelfTest(mode: 'local' | 'model'): Promise<void> {
  const { runSelfTest } = await import('./self-test/self-test.ts')
  const bridge = desktop()
  await bridge.finishSelfTest(await runSelfTest(bridge, localStorage, mode))
}

const selfTest = new URLSearchParams(location.search).get('selfTest')
void (selfTest === 'local' || selfTest === 'model' ? startSelfTest(selfTest) : start())
// Style sheets read its answer from the root element.
requestIdleCallback(isEndlessMotionCalm)
