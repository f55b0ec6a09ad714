import { useEffect, useState } from 'react'
import type { ExtensionSession } from '#shared/extensions/messages.ts'

const MINUTE_MS = 60_000
const LONG_WARNING_MINUTES = 30
const SHORT_WARNING_MINUTES = 5

/** A session ends even while it is used; what is not saved by then cannot be saved any more. */
export function timeLeftText({ hostApi, expiresAt }: ExtensionSession, now: number): string {
  const minutes = Math.ceil((expiresAt - now) / MINUTE_MS)
  if (minutes <= 0) return '编辑时间已到，请关闭后重新打开'
  const warnsFrom = hostApi === 1 ? SHORT_WARNING_MINUTES : LONG_WARNING_MINUTES
  return minutes <= warnsFrom ? `${minutes}分钟后编辑结束，请及时保存` : ''
}

export function useTimeLeft(session: ExtensionSession): string {
  const [text, setText] = useState(() => timeLeftText(session, Date.now()))
  useEffect(() => {
    const timer = setInterval(() => setText(timeLeftText(session, Date.now())), MINUTE_MS / 4)
    return () => clearInterval(timer)
  }, [session])
  return text
}
