import { createRoot } from 'react-dom/client'
import { desktop } from '../bridge/desktop.ts'

const bridge = desktop()
bridge.onCloseSaveRequest(({ requestId }) => bridge.completeCloseSave({ requestId, ok: true }))

const info = await bridge.getAppInfo()
createRoot(document.getElementById('root')!).render(
  <main style={{ font: '14px system-ui', textAlign: 'center', marginTop: '40vh' }}>
    <h1>{info.appName}</h1>
    <p>版本 {info.version}</p>
  </main>,
)
