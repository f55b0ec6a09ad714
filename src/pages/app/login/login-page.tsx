/*
 * Shows the sign-in form beside the brand, and passes what was typed to the account, directly for
 * signing in and through RegisterDialog for registering. The fields start from the saved cloud
 * settings and then live in this component's state. useWork runs the sign-in and supplies the busy
 * flag that locks the inputs and the error shown above the button.
 */
import { type SubmitEvent, useState } from 'react'
import { Button } from '#pages/ui/button.tsx'
import { Switch, TextField } from '#pages/ui/field.tsx'
import { Notice } from '#pages/ui/notice.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import { useWork } from '../state/use-work.ts'
import { BrandGhost } from './brand-ghost.tsx'
import { RegisterDialog } from './register-dialog.tsx'
import './login.css'

// The decoration script adds the intro and the card's heading, and owns the inline style of shell and card.
export function LoginPage() {
  const { account, settings } = useApp()
  // Read once per render without subscribing, as the settings only seed the fields; a later change
  // to them does not overwrite what is being typed.
  const { cloud } = settings.getSnapshot()
  const { notice } = useStore(account)
  const [name, setName] = useState(cloud.rememberedAccount)
  const [password, setPassword] = useState('')
  const [baseUrl, setBaseUrl] = useState(cloud.baseUrl)
  const [rememberAccountEnabled, setRememberAccount] = useState(cloud.rememberAccountEnabled)
  const [autoLoginEnabled, setAutoLogin] = useState(cloud.autoLoginEnabled)
  const [registering, setRegistering] = useState(false)
  const { busy, error, run } = useWork('登录没有成功，请检查网络后重试。')
  // Shared by sign-in and registration, so both use the address from the connection settings,
  // without surrounding spaces, and the state of the two switches.
  const choices = { baseUrl: baseUrl.trim(), rememberAccountEnabled, autoLoginEnabled }

  function signIn(event: SubmitEvent) {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault()
    run(() => account.signIn({ ...choices, account: name, password }))
  }

  // React leaves out an attribute whose value is null or undefined, so data-skip-intro is absent
  // until the account has a notice. A failed sign-in takes the notice's place, as the error is
  // checked first. The dialog is rendered even while closed, with open deciding what it shows.
  return (
    <div className="login-shell" data-skip-intro={notice && ''}>
      <div className="login-brand">
        <BrandGhost data-approved-brand-ghost />
        <p className="login-wordmark">TESSARY</p>
        <p>
          从剧本、分镜到画面与声音，
          <br />
          都在一张无边的画布上。
        </p>
      </div>
      <form className="login-panel" onSubmit={signIn}>
        <p className="login-lead">登录 Nimbrel 账号，继续你的创作。</p>
        <TextField
          label="账号"
          autoComplete="username"
          value={name}
          readOnly={busy}
          onChange={(event) => setName(event.target.value)}
        />
        <TextField
          label="密码"
          type="password"
          value={password}
          readOnly={busy}
          onChange={(event) => setPassword(event.target.value)}
        />
        <div className="login-switches">
          <Switch
            label="记住账号"
            showLabel
            value={rememberAccountEnabled}
            disabled={busy}
            onChange={setRememberAccount}
          />
          <Switch label="自动登录" showLabel value={autoLoginEnabled} disabled={busy} onChange={setAutoLogin} />
        </div>
        {error ? <Notice tone="failure">{error}</Notice> : notice && <Notice>{notice}</Notice>}
        <Button type="submit" variant="primary" size="large" busy={busy}>
          {busy ? '正在登录' : '登录'}
        </Button>
        <p className="login-register">
          还没有账号？
          <button type="button" disabled={busy} onClick={() => setRegistering(true)}>
            注册账号
          </button>
        </p>
        <details className="login-connection">
          <summary>连接设置</summary>
          <TextField
            label="服务地址"
            value={baseUrl}
            readOnly={busy}
            onChange={(event) => setBaseUrl(event.target.value)}
          />
        </details>
      </form>
      <RegisterDialog
        open={registering}
        onClose={() => setRegistering(false)}
        register={(fields) => account.register({ ...choices, ...fields })}
      />
    </div>
  )
}
