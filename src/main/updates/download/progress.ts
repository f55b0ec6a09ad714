/*
 * Counts the bytes of a download as they pass and turns them into progress events. countBytes
 * keeps the running total, which starts at the held bytes, and returns a generator that counts,
 * checks, reports and then passes on each chunk.
 */
import { AppUpdateDownloadError, MAX_INSTALLER_BYTES } from '#shared/updates/installer-checks.ts'
import type { UpdateDownloadProgress } from '../types.ts'

export interface InstallerProgress extends UpdateDownloadProgress {
  readonly phase: 'downloading'
  readonly stage: 'downloading'
}

export type OnInstallerProgress = (progress: InstallerProgress) => void

export function emitDownloadProgress(
  onProgress: OnInstallerProgress | undefined,
  event: Omit<InstallerProgress, 'phase' | 'stage'>,
): void {
  onProgress?.({ phase: 'downloading', stage: 'downloading', ...event })
}

const PERCENT_STEP = 0.5
const UNSIZED_INTERVAL_MS = 350

interface CountingTerms {
  /** What an earlier download had left. */
  readonly heldBytes: number
  readonly totalBytes: number | undefined
  readonly onProgress: OnInstallerProgress | undefined
}

/** A stage of a body's stream: passes the chunks on, reports how far they are, and ends a body that is too long. */
export function countBytes({ heldBytes, totalBytes, onProgress }: CountingTerms) {
  const limit = Math.min(totalBytes ?? MAX_INSTALLER_BYTES, MAX_INSTALLER_BYTES)
  const resumed = heldBytes > 0
  let transferredBytes = heldBytes
  // Below zero by more than a step, so that even 0 percent is reported.
  let lastPercent = -1
  let lastEventAt = -Infinity

  function report(): void {
    if (totalBytes === undefined) {
      const now = performance.now()
      if (now - lastEventAt <= UNSIZED_INTERVAL_MS) return
      lastEventAt = now
      return emitDownloadProgress(onProgress, { resumed, transferredBytes })
    }
    // Rounded to two decimals: 500,000 of 1,500,000 bytes give 33.33. The next event then needs
    // 33.83, or 100.
    const percent = Math.min(100, Math.round((transferredBytes / totalBytes) * 10_000) / 100)
    if (percent < lastPercent + PERCENT_STEP && percent !== 100) return
    lastPercent = percent
    emitDownloadProgress(onProgress, { percent, resumed, totalBytes, transferredBytes })
  }

  return async function* (chunks: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
    for await (const chunk of chunks) {
      transferredBytes += chunk.length
      // Checked before the chunk is passed on, so the excess does not reach the file.
      if (transferredBytes > limit) {
        const text = '更新包正文超过声明长度，已停止下载。'
        throw new AppUpdateDownloadError('UPDATE_DOWNLOAD_SIZE_MISMATCH', text, { retryable: false })
      }
      report()
      yield chunk
    }
  }
}
