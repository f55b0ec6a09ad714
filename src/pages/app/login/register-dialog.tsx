/*
 * Shows the registration form in a modal inside the login page. RegisterDialog holds the fields
 * and hands them to register through useWork, whose busy flag and error lock the inputs and fill
 * the notice; Modal looks after focus, Tab and Escape.
 */
import { X } from 'lucide-react'
import { type ChangeEvent, type KeyboardEvent, type ReactNode, type SubmitEvent, useRef, useState } from 'react'
import { Button, IconButton } from '#pages/ui/button.tsx'
import { TextField } from '#pages/ui/field.tsx'
import { keepTabInside, useFocusWhileOpen } from '#pages/ui/focus.ts'
import { Notice } from '#pages/ui/notice.tsx'
import { useWork } from '../state/use-work.ts'

/**
 * Also the source of the field names: register and bound take their types from it.
 */
const NO_FIELDS = { username: '', password: '', inviteCode: '', displayName: '' }

interface RegisterDialogProps {
  readonly open: boolean
  readonly onClose: () => void
  readonly register: (fields: typeof NO_FIELDS) => Promise<void>
}

/** Stays mounted while closed, so that what was typed is still there when it opens again. */
export function RegisterDialog({ open, onClose, register }: RegisterDialogProps) {
  const [fields, setFields] = useState(NO_FIELDS)
  const { busy, error, run } = useWork('注册没有成功，请检查网络后重试。')
  // Has to stay below the hooks, since React needs the same ones in each render. Modal, by
  // contrast, is mounted anew at each opening, so its focus handling starts afresh.
  if (!open) return null

  // Ties an input to one entry: bound('username') reads fields.username, and typing replaces that
  // key while the others are copied.
  const bound = (name: keyof typeof NO_FIELDS) => ({
    value: fields[name],
    readOnly: busy,
    onChange: (event: ChangeEvent<HTMLInputElement>) => setFields({ ...fields, [name]: event.target.value }),
  })

  function submit(event: SubmitEvent) {
    event.preventDefault()
    run(() => register(fields))
  }

  return (
    <Modal onClose={onClose}>
      <header>
        <h2>注册 Nimbrel 账号</h2>
        <IconButton className="login-icon-button" icon={X} label="关闭注册窗口" size="small" onClick={onClose} />
      </header>
      <form onSubmit={submit}>
        <TextField label="用户名" data-autofocus {...bound('username')} />
        <TextField label="设置密码" type="password" {...bound('password')} />
        <TextField label="邀请码" hint="请向邀请你的人或服务的管理员索取。" {...bound('inviteCode')} />
        <TextField label="昵称（可不填）" {...bound('displayName')} />
        {error && <Notice tone="failure">{error}</Notice>}
        <Button type="submit" variant="primary" size="large" busy={busy}>
          注册并登录
        </Button>
      </form>
    </Modal>
  )
}

// Not the common dialog: the decoration script looks for these classes inside the login page.
function Modal({ onClose, children }: { readonly onClose: () => void; readonly children: ReactNode }) {
  const panel = useRef<HTMLDivElement>(null)
  useFocusWhileOpen(panel)

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    // While an input method is composing, Escape belongs to it and must not close the dialog.
    if (event.key === 'Escape' && !event.nativeEvent.isComposing) onClose()
    keepTabInside(event)
  }

  // tabIndex -1 lets scripts focus the panel without making it a Tab stop. The key handler sits on
  // the panel, so it hears keys only while focus is within it.
  return (
    <div className="login-modal-backdrop ui-dialog-backdrop">
      <div
        ref={panel}
        className="login-register-dialog ui-dialog"
        role="dialog"
        aria-modal
        aria-label="注册账号"
        tabIndex={-1}
        onKeyDown={onKeyDown}
      >
        {children}
      </div>
    </div>
  )
}
