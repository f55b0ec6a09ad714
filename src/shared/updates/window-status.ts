// The small window that is there while the application is not: its files, its switches, and what it says.

export const UPDATE_WINDOW_FILES = Object.freeze({
  page: 'tessary-corvelune-update.html',
  status: 'tessary-corvelune-update-status.json',
  logo: 'tessary-corvelune-update-logo.png',
} as const)

/** Each is followed by "=" and its value. Given the first, the program shows this window and nothing else. */
export const UPDATE_WINDOW_SWITCHES = Object.freeze({
  page: '--tessary-update-window',
  status: '--tessary-update-status',
  preview: '--tessary-update-preview',
} as const)

const TEXTS = {
  working: { message: '准备更新...', detail: '请保持窗口打开，完成后会自动重启。' },
  installing: { message: '正在安装新版本…', detail: '请保持窗口打开，完成后会自动重启。' },
  starting: { message: '正在启动新版本…', detail: '马上就好。' },
  rolling_back: { message: '正在恢复原来的版本…', detail: '新版本没有安装成功，你的作品没有改动。' },
} as const

export type UpdateWindowPhase = keyof typeof TEXTS

/** The status file, rewritten by whoever installs. */
export interface UpdateWindowStatus {
  readonly detail: string
  readonly message: string
  readonly phase: UpdateWindowPhase
  readonly updatedAt: string
  readonly version: string
}

export const updateWindowStatus = (phase: UpdateWindowPhase, version: string): UpdateWindowStatus =>
  Object.freeze({ ...TEXTS[phase], phase, updatedAt: new Date().toISOString(), version })
