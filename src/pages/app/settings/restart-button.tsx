import { useState } from 'react'
import { Button } from '#pages/ui/button.tsx'
import { Dialog } from '#pages/ui/dialog.tsx'
import { userSentence } from '#pages/ui/user-sentence.ts'
import { useApp } from '../app-context.ts'
import { MoveProgress } from './move-progress.tsx'

/** While it works nothing else can be touched: an edit made after the last copy would stay behind in the old place. */
export function RestartButton({ size }: { readonly size?: 'small' }) {
  const { bridge, toasts } = useApp()
  const [restarting, setRestarting] = useState(false)

  async function restart() {
    setRestarting(true)
    const answer = await bridge.restartApp().catch(() => null)
    if (answer?.ok) return
    setRestarting(false)
    toasts.show({ tone: 'failure', text: userSentence(answer, '应用没有重新启动，请重试。') })
  }

  return (
    <>
      <Button variant="primary" size={size} onClick={() => void restart()}>
        立即重启
      </Button>
      {restarting && (
        <Dialog title="正在重新启动" description="保存完成后应用会自动重新打开。">
          <MoveProgress waitingText="正在保存画布…" />
        </Dialog>
      )}
    </>
  )
}
