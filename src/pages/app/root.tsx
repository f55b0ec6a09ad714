import { CircleAlert } from 'lucide-react'
import { useEffect } from 'react'
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { Button } from '#pages/ui/button.tsx'
import { EmptyState } from '#pages/ui/notice.tsx'
import { ToastStack } from '#pages/ui/toasts.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { userSentence } from '#pages/ui/user-sentence.ts'
import { useApp } from './app-context.ts'
import { CloseSaveOverlay } from './dialogs/close-save-overlay.tsx'
import { LoginPage } from './login/login-page.tsx'
import { Shell } from './shell/shell.tsx'
import { BareTitlebar, Titlebar } from './shell/titlebar.tsx'
import { useReadyNotice } from './updates/ready-notice.ts'
import { UpdateHold } from './updates/update-hold.tsx'

export function Root() {
  const { account, bridge, toasts } = useApp()
  const signedOut = useStore(account).phase === 'signed-out'
  useReadyNotice(bridge, signedOut ? 'sign-in' : 'interface')
  return (
    <>
      {signedOut ? <BareTitlebar bridge={bridge} /> : <Titlebar />}
      {signedOut ? <LoginPage /> : <Shell />}
      <CloseSaveOverlay />
      <UpdateHold />
      <ToastStack toasts={toasts} />
    </>
  )
}

interface StartFailureProps {
  readonly bridge: DesktopBridge
  readonly error: unknown
  readonly onRetry: () => void
}

export function StartFailure({ bridge, error, onRetry }: StartFailureProps) {
  // Nothing is open, so nothing needs saving before the window closes.
  useEffect(
    () => bridge.onCloseSaveRequest(({ requestId }) => bridge.completeCloseSave({ requestId, ok: true })),
    [bridge],
  )
  return (
    <>
      <BareTitlebar bridge={bridge} />
      <EmptyState
        icon={CircleAlert}
        title="暂时无法读取设置"
        hint={userSentence(error, '你的画布没有受到影响，请稍后重试。')}
      >
        <Button variant="primary" onClick={onRetry}>
          重试
        </Button>
      </EmptyState>
    </>
  )
}
