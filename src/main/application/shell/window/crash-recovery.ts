/*
 * Decides what happens to a window after its page crashes, and asks or tells the user through
 * message boxes. reloadAfterCrash keeps the recent crash times of one window and turns to
 * askToReopen once there are too many.
 */
import type { HostDialogs, HostWindow } from '#desktop/host.ts'
import { PRODUCT_TITLE } from '../launch/launch.ts'

type Dialogs = Pick<HostDialogs, 'showMessage'>

const SILENT_RELOADS = 2
const CRASH_MEMORY_MS = 60_000

/** A page that crashes is loaded again; one that keeps crashing is loaded only when the user wants it. */
export function reloadAfterCrash(window: HostWindow, dialogs: Dialogs): void {
  let crashTimes: number[] = []

  async function recover(): Promise<void> {
    // Crashes at 0, 10 and 20 s leave three times, above the limit of 2, so the user is asked.
    // Crashes at 0 and 70 s leave one, so the reload stays silent.
    crashTimes = [...crashTimes.filter((time) => Date.now() - time < CRASH_MEMORY_MS), Date.now()]
    const reload = crashTimes.length <= SILENT_RELOADS || (await askToReopen(dialogs, '页面多次意外停止', window))
    if (reload) window.page.reload()
    else window.destroy()
  }

  window.page.on('crashed', () => void recover())
}

export async function askToReopen(dialogs: Dialogs, message: string, parent?: HostWindow): Promise<boolean> {
  const detail = '已经保存的内容不受影响。要重新打开吗？'
  const question = { parent, title: PRODUCT_TITLE, message, detail, buttons: ['重新打开', '关闭'], cancelButton: 1 }
  // A dialog that fails counts as button 1, so the window closes.
  return (await dialogs.showMessage({ kind: 'error', ...question }).catch(() => 1)) === 0
}

export function tellFailedStart(dialogs: Dialogs, detail: string): Promise<unknown> {
  const message = `${PRODUCT_TITLE} 无法启动`
  return dialogs.showMessage({ kind: 'error', title: PRODUCT_TITLE, message, detail, buttons: ['关闭'] })
}
