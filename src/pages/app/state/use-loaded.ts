import { useCallback, useEffect, useState } from 'react'
import { userSentence } from '#pages/ui/user-sentence.ts'
import { useApp } from '../app-context.ts'
import type { App } from '../app.ts'

interface Loaded<Value> {
  /** The last one that was read; it stays while the next is on its way. */
  readonly value?: Value
  readonly error?: string
  readonly round: number
}

/** Reads something when its surface opens and on request. `read` is a function of the module, not made anew in a render. */
export function useLoaded<Value>(read: (app: App) => Promise<Value>, fallback: string) {
  const app = useApp()
  const [round, setRound] = useState(1)
  const [loaded, setLoaded] = useState<Loaded<Value>>({ round: 0 })

  useEffect(() => {
    let wanted = true
    read(app).then(
      (value) => wanted && setLoaded({ value, round }),
      (error: unknown) => wanted && setLoaded(({ value }) => ({ value, round, error: userSentence(error, fallback) })),
    )
    return () => void (wanted = false)
  }, [app, read, fallback, round])

  return {
    value: loaded.value,
    error: loaded.error,
    loading: loaded.round !== round,
    reload: useCallback(() => setRound((last) => last + 1), []),
  }
}
