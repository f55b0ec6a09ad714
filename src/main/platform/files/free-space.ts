/*
 * Reports the space open to unprivileged users, capped at the largest safe integer.
 */
import { statfsSync } from 'node:fs'

export function availableBytesOf(folder: string): number {
  const { bsize, bavail } = statfsSync(folder)
  return Math.min(bsize * bavail, Number.MAX_SAFE_INTEGER)
}
