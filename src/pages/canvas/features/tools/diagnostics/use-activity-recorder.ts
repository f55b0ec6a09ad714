import { useLayoutEffect, useState } from 'react'
import { desktop } from '#pages/bridge/desktop.ts'
import type { Workspace } from '../../use-workspace.ts'
import { type ActivityRecorder, attachDiagnosticActivityRecorder } from './activity-recorder.ts'

/** Follows one canvas after the other. Its callback stays the same. */
function createSeat() {
  let recorder: ActivityRecorder | null = null
  const onRendererFailure: ActivityRecorder['onRendererFailure'] = (failure) => recorder?.onRendererFailure(failure)
  return {
    onRendererFailure,
    follow({ session }: Pick<Workspace, 'session'>) {
      const attached = attachDiagnosticActivityRecorder({ bridge: desktop(), scene: session.sceneStore, page: window })
      recorder = attached
      return () => {
        recorder = null
        attached.stop()
      }
    },
  }
}

/** Tells the main process what happens on the shown canvas. Answers what hears of failures to draw. */
export function useActivityRecorder(workspace: Pick<Workspace, 'session'>): ActivityRecorder['onRendererFailure'] {
  const [seat] = useState(createSeat)
  useLayoutEffect(() => seat.follow(workspace), [seat, workspace])
  return seat.onRendererFailure
}
