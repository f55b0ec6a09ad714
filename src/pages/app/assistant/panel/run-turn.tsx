/*
 * Draws one run of the conversation: its steps, its text, the prompts it presents, and how it
 * ended with the remedies on offer. The projection is looked up by id in the conversation's
 * snapshot; a missing one is requested when the turn scrolls into view, and the store's update
 * then redraws the turn. Until there is an answer the text comes from the streamed reply. A remedy
 * button carries out its one action through the tasks, the sending or the conversation.
 */
import { MessageSquarePlus, Play, RotateCcw, Square, Undo2 } from 'lucide-react'
import { useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import type { RunProjection } from '#shared/bridge/assistant-projection.ts'
import { removeRepeatedPresentationContentV1 } from '#shared/assistant/presentation/repeated-prompts.ts'
import { Button } from '#pages/ui/button.tsx'
import { Notice } from '#pages/ui/notice.tsx'
import { AnswerText, CopyButton } from '../text/answer-text.tsx'
import { type RunRemedy, runOutcome } from '../view/run-outcome.ts'
import { streamedReply } from '../view/run-steps.ts'
import type { RunEntry } from '../view/transcript.ts'
import { PresentedPrompts, presentedPrompts } from './presented-prompts.tsx'
import { RememberButton } from './remember-button.tsx'
import { RunSteps } from './run-steps-list.tsx'
import { useMember, useSurface } from './surface.ts'

const REMEDIES = {
  resume: { label: '继续任务', icon: Play },
  stop: { label: '停止任务', icon: Square },
  'send-again': { label: '重新发送', icon: RotateCcw },
  'new-thread': { label: '新建对话', icon: MessageSquarePlus },
  undo: { label: '撤销画布改动', icon: Undo2 },
} as const

/**
 * Follows a single run. React compares the returned object by identity, so updates to other runs
 * cause no render here, and a changed run has to be a new object to be noticed.
 */
function useRun(runId: string): RunProjection | undefined {
  const { conversation } = useSurface().assistant
  return useSyncExternalStore(
    conversation.subscribe,
    useCallback(() => conversation.getSnapshot().runs[runId], [conversation, runId]),
  )
}

/** One task: its steps, its answer as it is written, and how it ended. An older one is read when it comes into view. */
export function RunTurn({ entry }: { readonly entry: RunEntry }) {
  const { answer, askedAt, cards, runId } = entry
  const { conversation } = useSurface().assistant
  const run = useRun(runId)
  const element = useRef<HTMLDivElement>(null)
  const isMissing = run === undefined
  // Asks for the run whenever the turn comes into view while the run is missing. Once it has
  // arrived, `isMissing` turns false and the cleanup disconnects the observer. The inner `entry`
  // is the intersection record, not the prop.
  useEffect(() => {
    if (!isMissing || !element.current) return undefined
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && conversation.loadRun(runId))
    observer.observe(element.current)
    return () => observer.disconnect()
  }, [conversation, isMissing, runId])

  const reply = run ? streamedReply(run, askedAt) : null
  // A present answer takes precedence over the streamed text. It is processed together with the
  // prompts of the cards, which are drawn on their own below it; the copy button still takes the
  // unprocessed `answer.body`. The memo depends on the reply's text alone, so a new reply object
  // with equal text does not repeat the work.
  const body = useMemo(() => {
    if (!answer) return reply?.text ?? ''
    return removeRepeatedPresentationContentV1(answer.body, presentedPrompts(cards))
  }, [answer, cards, reply?.text])
  return (
    <div ref={element} className="chat-turn" data-run={runId}>
      {run && <RunSteps run={run} />}
      {body && <AnswerText text={body} isGrowing={!answer && reply?.isGrowing === true} />}
      <PresentedPrompts of={cards} />
      {run && <Outcome run={run} hasLastWords={answer !== null} />}
      {answer && (
        <footer>
          <CopyButton text={answer.body} label="复制回答" />
          <RememberButton message={answer} />
          {run?.status === 'succeeded' && run.undo === 'available' && <UndoSucceeded run={run} />}
        </footer>
      )}
    </div>
  )
}

function UndoSucceeded({ run }: { readonly run: RunProjection }) {
  const place = useMember('place')
  const thread = useMember('thread')
  // The same two conditions that `Outcome` sets for its undo remedy.
  return place?.undo && thread?.state === 'active' ? <Remedy remedy="undo" run={run} quiet /> : null
}

interface OutcomeProps {
  readonly run: RunProjection
  /** Of a task that was stopped, they say so. */
  readonly hasLastWords: boolean
}

function Outcome({ hasLastWords, run }: OutcomeProps) {
  const { harnessRuns, place } = useSurface().assistant.conversation.getSnapshot()
  const thread = useMember('thread')
  const outcome = runOutcome(run, harnessRuns.has(run.runId))
  if (!outcome) return null
  // When the conversation has gone on, what the task did can still be taken back, and what it paid for still fetched.
  const isLatest = thread?.runIds.at(-1) === run.runId || thread?.activeRunId === run.runId
  const isOpen = isLatest || run.status === 'recovery-required'
  // An archived thread takes no new message and no new run.
  const isWritable = thread?.state === 'active'
  // Undo depends on the thread and the place, not on how recent the run is. The other remedies
  // need an open run, and of these only sending again needs a writable thread too. So an older run
  // in an active thread, offered `undo` and `send-again`, keeps just `undo`, provided the place
  // can undo.
  const canDo = (remedy: RunRemedy) =>
    remedy === 'undo' ? isWritable && !!place?.undo : isOpen && (isWritable || remedy !== 'send-again')
  const remedies = outcome.remedies.filter(canDo)
  return (
    <div className="chat-outcome">
      {!(hasLastWords && run.status === 'canceled') && <Notice tone={outcome.tone}>{outcome.text}</Notice>}
      <div>
        {remedies.map((remedy) => (
          <Remedy key={remedy} remedy={remedy} run={run} />
        ))}
      </div>
    </div>
  )
}

function Remedy({
  remedy,
  run,
  quiet = false,
}: {
  readonly remedy: RunRemedy
  readonly run: RunProjection
  readonly quiet?: boolean
}) {
  const { conversation, sending, tasks } = useSurface().assistant
  const [busy, setBusy] = useState(false)

  // Being async, it turns a synchronous throw into a rejection too, so the `finally` of the click
  // handler clears `busy` in that case as well.
  async function act(): Promise<unknown> {
    switch (remedy) {
      case 'resume':
        return tasks.resume(run.runId)
      case 'stop':
        return tasks.stop(run.runId)
      case 'undo':
        return tasks.undo(run.runId)
      case 'new-thread':
        return conversation.newThread()
      case 'send-again': {
        const messages = conversation.getSnapshot().thread?.messages ?? []
        // The last user message that carries this run's id. If the loaded messages hold none,
        // nothing is sent.
        const message = messages.findLast(({ role, runId }) => role === 'user' && runId === run.runId)
        return message && sending.sendAgain(message)
      }
    }
  }

  const { icon, label } = REMEDIES[remedy]
  return (
    <Button
      size="small"
      variant={quiet ? 'quiet' : 'secondary'}
      icon={icon}
      busy={busy}
      onClick={() => {
        setBusy(true)
        void act().finally(() => setBusy(false))
      }}
    >
      {label}
    </Button>
  )
}
