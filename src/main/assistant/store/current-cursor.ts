import { errorCode } from '#shared/kit/errors.ts'

/** Repeats a write that another one overtook; any other failure stands. */
export async function atCurrentCursor<Result>(attempts: number, write: () => Promise<Result>): Promise<Result> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await write()
    } catch (error) {
      if (attempt === attempts || !errorCode(error)?.includes('CURSOR_CONFLICT')) throw error
    }
  }
}
