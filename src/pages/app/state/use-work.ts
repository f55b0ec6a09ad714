import { useState } from 'react'
import { userSentence } from '#pages/ui/user-sentence.ts'

/** One request at a time under a form or dialog: whether it runs, and the sentence of its failure. */
export function useWork(fallback: string) {
  const [{ busy, error }, setState] = useState({ busy: false, error: '' })

  function run(work: () => Promise<unknown>): void {
    if (busy) return
    setState({ busy: true, error: '' })
    work().then(
      () => setState({ busy: false, error: '' }),
      (failure: unknown) => setState({ busy: false, error: userSentence(failure, fallback) }),
    )
  }

  return { busy, error, run }
}
