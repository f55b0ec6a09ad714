import { readdirSync, readFileSync } from 'node:fs'

/** The processes whose command line names this folder (Linux only). */
export function processesUsing(folder: string): { pid: number; command: string }[] {
  if (process.platform !== 'linux') return []
  return readdirSync('/proc').flatMap((name) => {
    try {
      const command = readFileSync(`/proc/${name}/cmdline`, 'utf8')
      return /^\d+$/.test(name) && command.includes(folder) ? [{ pid: Number(name), command }] : []
    } catch {
      return []
    }
  })
}
