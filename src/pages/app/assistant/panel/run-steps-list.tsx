/*
 * Shows the progress of one run as a single line that unfolds into its list of steps. `runSteps`
 * derives the steps from the projection, and the line takes its icon and text from whether the run
 * is working, waits for the user or is over. The steps draw their references as chips, and a chip
 * opens a preview whose request names the thread's scope, the run and the reference.
 */
import { AudioLines, Check, ChevronRight, Film, Image, Minus, X } from 'lucide-react'
import { useState } from 'react'
import type { RunProjection } from '#shared/bridge/assistant-projection.ts'
import type { ActivityReference } from '#shared/assistant/presentation/activity-references.ts'
import { Spinner } from '#pages/ui/progress.tsx'
import { hasEnded } from '../conversation/projection-state.ts'
import { currentDoing, type RunStep, runSteps } from '../view/run-steps.ts'
import { MediaPreview } from './media-preview.tsx'
import { useSurface } from './surface.ts'

const STATE_ICONS = { completed: Check, failed: X, stopped: Minus }
const KIND_ICONS = { image: Image, video: Film, audio: AudioLines }

/** What the task does: one line, and every step on request. */
export function RunSteps({ run }: { readonly run: RunProjection }) {
  const steps = runSteps(run)
  // An interrupted run counts as not working even if it has not ended, so it gets the step count
  // instead of a spinner.
  const isWorking = !hasEnded(run) && !run.interrupted
  const [isOpen, setIsOpen] = useState(false)
  // A run that is over and left no steps draws nothing. A working one without steps keeps its
  // line, with the button disabled because there is nothing to unfold.
  if (steps.length === 0 && !isWorking) return null
  const waits = run.status === 'waiting-confirmation' || run.status === 'waiting-clarification'
  // The last step that has a thought, which need not be the last step: thoughts of "a", "b" and ""
  // pick "b". Under the folded line it is shown only while that same step is running, so a
  // completed "b" leaves the place empty.
  const current = isWorking ? steps.findLast(({ thought }) => thought !== '') : undefined
  return (
    <div className="run-steps" data-working={isWorking || undefined}>
      <button type="button" aria-expanded={isOpen} disabled={steps.length === 0} onClick={() => setIsOpen(!isOpen)}>
        {!isWorking ? <ChevronRight aria-hidden /> : waits ? <i className="run-steps-waits" /> : <Spinner />}
        <span className="ui-ellipsis" role={isWorking ? 'status' : undefined}>
          {isWorking ? (waits ? '等待你的回答' : currentDoing(run, steps)) : `查看过程 · ${steps.length} 步`}
        </span>
        {isWorking && steps.length > 0 && <ChevronRight aria-hidden className="run-steps-more" />}
      </button>
      {!isOpen && current?.state === 'running' && <p className="run-thought">{current.thought}</p>}
      {isOpen && (
        <ol>
          {steps.map((step) => (
            <Step key={step.id} step={step} runId={run.runId} />
          ))}
        </ol>
      )}
    </div>
  )
}

function Step({ step, runId }: { readonly step: RunStep; readonly runId: string }) {
  // `STATE_ICONS` has no entry for `running`. Sorting it out first narrows the state to the keys
  // of the table, and the null selects the spinner below.
  const Icon = step.state === 'running' ? null : STATE_ICONS[step.state]
  return (
    <li data-state={step.state}>
      {Icon ? <Icon aria-hidden /> : <Spinner />}
      <div>
        <strong>{step.title}</strong>
        {step.summary && <span>{step.summary}</span>}
        {step.note && <p>{step.note}</p>}
        {step.thought && <p className="run-thought">{step.thought}</p>}
        {step.references.length > 0 && (
          <div className="chat-chips">
            {step.references.map((reference) => (
              <Reference key={reference.id} reference={reference} runId={runId} />
            ))}
          </div>
        )}
      </div>
    </li>
  )
}

function Reference({ reference, runId }: { readonly reference: ActivityReference; readonly runId: string }) {
  const { conversation } = useSurface().assistant
  const [isOpen, setIsOpen] = useState(false)
  const { id, kind, nodeId, title } = reference
  const Icon = KIND_ICONS[kind]
  // `||` and not `??`, so that an empty title is replaced as well.
  const name = title || '素材'
  return (
    <>
      <button type="button" className="chat-chip" title={`预览「${name}」`} onClick={() => setIsOpen(true)}>
        <Icon aria-hidden />
        <span className="ui-ellipsis">{name}</span>
      </button>
      {isOpen && (
        <MediaPreview
          title={name}
          nodeId={nodeId}
          request={() => ({ scope: conversation.threadScope(), runId, activityRef: id })}
          onClose={() => setIsOpen(false)}
        />
      )}
    </>
  )
}
