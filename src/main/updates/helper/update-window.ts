import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import type { UpdateAttempt } from './attempt.ts'
import { endMarked, type StartedProgram, startDetached } from './system.ts'

const PAGE_FILE = 'tessary-corvelune-update.html'
const STATUS_FILE = 'tessary-corvelune-update-status.json'

const TEXTS = {
  installing: { message: '正在安装新版本…', detail: '请保持窗口打开，完成后会自动重启。' },
  starting: { message: '正在启动新版本…', detail: '马上就好。' },
  rolling_back: { message: '正在恢复原来的版本…', detail: '新版没有安装成功。你的作品没有改动。' },
} as const

/** What the user sees while no version runs. Nothing depends on it: each of its failures is passed over. */
export interface UpdateWindow {
  readonly tell: (phase: Phase) => void
  readonly end: () => Promise<void>
}

type Phase = keyof typeof TEXTS

function tellIn(attempt: UpdateAttempt, phase: Phase): void {
  const status = { ...TEXTS[phase], phase, updatedAt: new Date().toISOString(), version: attempt.manifest.toVersion }
  ignoringFailure(() => writeFileSync(join(attempt.folder, STATUS_FILE), JSON.stringify(status)))
}

const pageSwitch = (attempt: UpdateAttempt): string => `--tessary-update-window=${join(attempt.folder, PAGE_FILE)}`

/** The window runs from the backup of the program, where it holds nothing that the installer replaces. */
export function createUpdateWindow(attempt: UpdateAttempt): UpdateWindow & { readonly start: () => void } {
  const { backup, targetExeName } = attempt.manifest
  let program: StartedProgram | undefined
  return Object.freeze({
    start() {
      if (!existsSync(join(attempt.folder, PAGE_FILE))) return
      const statusSwitch = `--tessary-update-status=${join(attempt.folder, STATUS_FILE)}`
      program = startDetached(join(backup.path, targetExeName), [pageSwitch(attempt), statusSwitch])
    },
    tell: (phase: Phase) => tellIn(attempt, phase),
    end: async () => program?.end(),
  })
}

/** The window that a helper has left behind. */
export const adoptUpdateWindow = (attempt: UpdateAttempt): UpdateWindow =>
  Object.freeze({
    tell: (phase: Phase) => tellIn(attempt, phase),
    end: () => endMarked([pageSwitch(attempt)]),
  })
