import { lstatSync } from 'node:fs'
import { join, parse } from 'node:path'
import { errorCode } from '#shared/kit/errors.ts'

/** `photo.png`, then `photo (2).png` and so on. A link counts as taken even when it leads nowhere. */
export function uniqueTargetPath(folder: string, fileName: string): string {
  const { name, ext } = parse(fileName)
  let target = join(folder, fileName)
  for (let number = 2; lstatSync(target, { throwIfNoEntry: false }); number += 1) {
    target = join(folder, `${name} (${number})${ext}`)
  }
  return target
}

/** `create` must create its target exclusively: a name that was taken meanwhile leads to the next one. */
export async function createAtUniquePath(
  folder: string,
  fileName: string,
  create: (target: string) => Promise<void>,
): Promise<string> {
  for (;;) {
    const target = uniqueTargetPath(folder, fileName)
    try {
      await create(target)
      return target
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error
    }
  }
}
