import { runProgram } from './programs.ts'

/**
 * Whether no move to the recycle bin can be under way outside this process. On Windows and macOS a helper program
 * does the move, and outlives an application that is killed. False when that cannot be found out.
 */
export async function isRecycleBinIdle(): Promise<boolean> {
  try {
    if (process.platform === 'darwin') return (await runProgram('pgrep', ['-x', 'macos-trash'])).status === 1
    if (process.platform !== 'win32') return true
    const helper = 'windows-trash.exe'
    const { status, output } = await runProgram('tasklist.exe', ['/NH', '/FI', `IMAGENAME eq ${helper}`], {
      windowsHide: true,
    })
    return status === 0 && !output.includes(helper)
  } catch {
    return false
  }
}
