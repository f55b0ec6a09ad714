// The small window that is there while the application is not: its files, its switches, and what it says.

export const UPDATE_WINDOW_FILES = Object.freeze({
  page: 'tessary-corvelune-update.html',
  status: 'tessary-corvelune-update-status.json',
  logo: 'tessary-corvelune-update-logo.png',
} as const)

/** Each is followed by "=" and its value. The program shows only this window when it gets the first. */
export const UPDATE_WINDOW_SWITCHES = Object.freeze({
  page: '--tessary-update-window',
  status: '--tessary-update-status',
  preview: '--tessary-update-preview',
} as const)

/** The status file, rewritten by whoever installs. */
export interface UpdateWindowStatus {
  readonly detail: string
  readonly message: string
  readonly phase: 'working' | 'done' | 'failed'
  readonly updatedAt: string
  readonly version: string
}

type Words = Pick<UpdateWindowStatus, 'phase' | 'message' | 'detail'>

const STEPS = {
  preparing: { phase: 'working', message: '准备更新...', detail: '请保持窗口打开，完成后会自动重启。' },
  'backing-up': { phase: 'working', message: '正在备份当前版本…', detail: '画布和设置留在原处，不会改变。' },
  installing: { phase: 'working', message: '正在安装新版本…', detail: '请保持窗口打开，完成后会自动重启。' },
  starting: { phase: 'working', message: '正在启动新版本…', detail: '确认可以正常使用后，这个窗口会自动关闭。' },
  restoring: { phase: 'working', message: '正在恢复原来的版本…', detail: '更新没有完成，画布和设置没有改变。' },
  committed: { phase: 'done', message: '更新完成', detail: '这个窗口会自动关闭。' },
  restored: { phase: 'failed', message: '已恢复原来的版本', detail: '更新没有完成，画布和设置没有改变。' },
} as const satisfies Record<string, Words>

export type UpdateWindowStep = keyof typeof STEPS

export function updateWindowStatus(step: UpdateWindowStep, version: string, now = new Date()): UpdateWindowStatus {
  const { detail, message, phase } = STEPS[step]
  return Object.freeze({ detail, message, phase, updatedAt: now.toISOString(), version })
}
