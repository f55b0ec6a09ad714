import { useEffect } from 'react'
import type { DesktopBridge } from '#shared/bridge/index.ts'

/** An updated version is kept only once this notice is on disk, and a failed write waits for the next one. */
const REPEATED_AFTER_MS = [2000, 6000, 15_000, 40_000]

/** Says that the interface is up, whoever is signed in and whether or not the service answers. */
export function useReadyNotice({ notifyReady }: Pick<DesktopBridge, 'notifyReady'>, page: string): void {
  useEffect(() => {
    notifyReady()
    const timers = REPEATED_AFTER_MS.map((delay) => setTimeout(notifyReady, delay))
    return () => timers.forEach(clearTimeout)
  }, [notifyReady, page])
}
