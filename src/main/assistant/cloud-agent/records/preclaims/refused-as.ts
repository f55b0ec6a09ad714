import { errorCode } from '#shared/kit/errors.ts'

/** Whether the reader refuses with exactly this code. Any other failure says nothing of the model's arguments. */
export function isRefusedAs(code: string, read: () => unknown): boolean {
  try {
    read()
    return false
  } catch (error) {
    if (errorCode(error) !== code) throw error
    return true
  }
}
