import { errorMessage } from '#shared/kit/errors.ts'

export const PROJECT_BUSY = '项目正在处理另一项文件操作，请稍后重试。'

/** A failure's own message reaches the user only when it is one of our sentences; the others quote a path or a file. */
export function sentenceOf(error: unknown, fallback: string): string {
  const message = errorMessage(error)
  const isForeign = error instanceof SyntaxError || /^E[A-Z]+: /.test(message)
  return /[\u3400-\u9fff]/.test(message) && !isForeign ? message : fallback
}
