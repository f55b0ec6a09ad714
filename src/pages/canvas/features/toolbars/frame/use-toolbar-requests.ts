/*
 * Runs a toolbar's asynchronous actions one at a time and keeps the busy id and the closing
 * message for display. The rendered state is tied to a subject, while a ref holds a token for the
 * running request. A result is accepted only as long as its token is still in the ref.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { actionError } from '#pages/canvas/core/action-result.ts'
import type { BatchResult } from '../commands/downloads.ts'

export interface ToolbarMessage {
  readonly text: string
  readonly tone: 'error' | 'partial' | 'neutral'
}

export interface ToolbarRequests {
  readonly busyId: string
  readonly message: ToolbarMessage | null
  /** Ignored while another action is busy. `isLatest` tells whether the toolbar still stands for the same thing. */
  readonly run: (actionId: string, work: (isLatest: () => boolean) => Promise<BatchResult>, failure?: string) => void
}

type State = Pick<ToolbarRequests, 'busyId' | 'message'> & { readonly subject: string }

const SHOWN_MS = { error: 4200, partial: 2600, neutral: 2600 }

function messageOf({ status, message }: BatchResult): ToolbarMessage | null {
  // Success is toned neutral, while error and partial keep their own tone. A canceled action says
  // nothing, even if it carries a message.
  return status === 'canceled' || !message ? null : { text: message, tone: status === 'success' ? 'neutral' : status }
}

/** One action at a time and its message. When the subject changes, both are forgotten and a late result is dropped. */
export function useToolbarRequests(subject: string): ToolbarRequests {
  const [state, setState] = useState<State>({ subject, busyId: '', message: null })
  // A ref changes at once, whereas state waits for a render; two clicks before the next render
  // would otherwise both start.
  const running = useRef<object | null>(null)
  // Setting state during render makes React render again before it commits, so the old subject's
  // busy mark and message never appear under the new one.
  if (state.subject !== subject) setState({ subject, busyId: '', message: null })

  // The cleanup runs on a change of subject and on unmounting. It drops the token, which frees the
  // toolbar for a new action without stopping the old work.
  useLayoutEffect(() => () => void (running.current = null), [subject])
  useEffect(() => {
    if (!state.message) return
    const timer = setTimeout(() => setState({ ...state, message: null }), SHOWN_MS[state.message.tone])
    // Any new state cancels the timer, so an old timer cannot wipe out a newer message.
    return () => clearTimeout(timer)
  }, [state])

  const run: ToolbarRequests['run'] = (busyId, work, failure) => {
    if (running.current) return
    // A fresh object is equal only to itself, so even two runs of the same action can be told
    // apart.
    const request = (running.current = {})
    const isLatest = () => running.current === request
    setState({ subject, busyId, message: null })
    void work(isLatest)
      .catch((error: unknown) => actionError(error, failure))
      .then((result) => {
        if (!isLatest()) return
        running.current = null
        setState({ subject, busyId: '', message: messageOf(result) })
      })
  }
  return { busyId: state.busyId, message: state.message, run }
}
