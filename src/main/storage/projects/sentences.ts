import { CANVAS_DISK_REFUSED } from '#shared/bridge/workflow-payload.ts'
import { diskRefusal, errorCode, errorMessage } from '#shared/kit/errors.ts'
import { fileError } from '#main/platform/files/failures.ts'

export const PROJECT_BUSY = '项目正在处理另一项文件操作，请稍后重试。'

const DISK_FULL = '磁盘空间不足，画布没有保存。请清理空间后重试。'
const NOT_WRITABLE = '保存位置只读或没有写入权限，画布没有保存。请检查磁盘和文件夹后重试。'
const DISK_FAILURES = new Map([
  ['ENOSPC', DISK_FULL],
  ['EDQUOT', DISK_FULL],
  ['EROFS', NOT_WRITABLE],
  ['EACCES', NOT_WRITABLE],
  ['EPERM', NOT_WRITABLE],
  ['EBUSY', '画布文件正被其他程序占用，画布没有保存。请稍后重试。'],
])

/** What the user can do about a save that the disk refused; any other failure as it is. */
export function explainSaveFailure(error: unknown): unknown {
  const sentence = DISK_FAILURES.get(errorCode(error) ?? '')
  return sentence === undefined ? error : fileError(CANVAS_DISK_REFUSED, sentence)
}

/** A failure's own message reaches the user only when it is one of our sentences; the others quote a path or a file. */
export function sentenceOf(error: unknown, fallback: string): string {
  const message = errorMessage(error)
  const isForeign = error instanceof SyntaxError || /^E[A-Z]+: /.test(message)
  return /[\u3400-\u9fff]/.test(message) && !isForeign ? message : fallback + diskRefusal(error)
}
