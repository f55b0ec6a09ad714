/*
 * Chooses what fills the window: Root shows the login page or the shell by the account's phase,
 * and StartFailure stands in when starting the application threw. StartFailure offers another try
 * and, for unreadable secrets, a way on without them.
 */
import { CircleAlert } from 'lucide-react'
import { useEffect } from 'react'
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { UNREADABLE_SECRETS } from '#shared/bridge/settings.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'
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
  // Any phase other than signed-out shows the shell. The overlays and toasts stand outside this
  // choice and are there in both cases.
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

/**
 * Rendered without the app context, because no app may exist yet; that is why the bridge comes in
 * as a prop and the bare title bar is used.
 */
export function StartFailure({ bridge, error, onRetry }: StartFailureProps) {
  // Nothing is open, so nothing needs saving before the window closes.
  useEffect(
    () => bridge.onCloseSaveRequest(({ requestId }) => bridge.completeCloseSave({ requestId, ok: true })),
    [bridge],
  )
  // Signing in again is offered only for these error codes, since it sets the stored secrets
  // aside; after other failures that would cost the user their keys for nothing.
  const isLost = isOneOf(errorCode(error), UNREADABLE_SECRETS)
  const sentence = userSentence(error, '你的画布没有受到影响，请稍后重试。')
  // Whether that worked shows at the next try.
  const goOnWithout = () =>
    void bridge
      .setAsideSecrets()
      .catch(() => {})
      .then(onRetry)
  return (
    <>
      <BareTitlebar bridge={bridge} />
      <EmptyState
        icon={CircleAlert}
        title="暂时无法读取设置"
        hint={isLost ? `${sentence}也可以重新登录，自己的 API Key 需要再填一次。` : sentence}
      >
        <Button variant="primary" onClick={onRetry}>
          重试
        </Button>
        {isLost && <Button onClick={goOnWithout}>重新登录</Button>}
      </EmptyState>
    </>
  )
}
