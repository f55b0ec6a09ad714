/*
 * Draws the scrolling conversation from entries that `buildTranscript` makes out of the thread and
 * the outbox. One hook holds the view at the end while the content grows, and an observer at the
 * top asks for earlier messages before the user gets there. Two layers of memo keep this cheap
 * while an answer streams: `Entries` skips an unchanged array, and `Entry` compares the parts of
 * an entry, since a rebuilt array may hold new objects with the same content.
 */
import { ArrowDown } from 'lucide-react'
import { memo, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { IconButton } from '#pages/ui/button.tsx'
import { Waiting } from '#pages/ui/progress.tsx'
import { AnswerText } from '../text/answer-text.tsx'
import { buildTranscript, type TranscriptEntry } from '../view/transcript.ts'
import { PresentedPrompts } from './presented-prompts.tsx'
import { RunTurn } from './run-turn.tsx'
import { useMember, useSurface } from './surface.ts'
import { UserMessage } from './user-message.tsx'
import { Welcome } from './welcome.tsx'

/**
 * In pixels. With a content height of 1000 and a view of 400, a `scrollTop` of 576 leaves 24 and
 * still counts as the end; 575 does not.
 */
const END_TOLERANCE = 24

/** Keeps the end in view while the content grows, unless the user has scrolled away from it. */
function useFollowedEnd(threadId: string) {
  const view = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  // A ref, because the observer and the scroll handler need the value of the moment and changing
  // it should not render. `isAway` mirrors it for the button.
  const follows = useRef(true)
  const [isAway, setIsAway] = useState(false)

  const toEnd = useCallback((behavior: ScrollBehavior = 'instant') => {
    follows.current = true
    view.current?.scrollTo({ top: view.current.scrollHeight, behavior })
  }, [])

  // A layout effect runs before the browser paints, so another thread does not first appear at the
  // old position.
  useLayoutEffect(() => toEnd(), [threadId, toEnd])
  useEffect(() => {
    // Both elements matter: the content grows with the text, and the view changes with the size of
    // the panel. Either can push the end out of sight.
    const observer = new ResizeObserver(() => follows.current && toEnd())
    observer.observe(content.current!)
    observer.observe(view.current!)
    return () => observer.disconnect()
  }, [toEnd])

  /** Only the user's own movement lets go of the end; growth alone never does. */
  const lastTop = useRef(0)
  function onScroll(): void {
    const { clientHeight, scrollHeight, scrollTop } = view.current!
    // Moving up beyond the tolerance lets go, moving down short of the end changes nothing. With
    // the end at 600, going from 600 to 500 lets go, and 500 to 550 leaves it so. A smooth scroll
    // to the end therefore keeps following, although it passes positions far from the end.
    const isAtEnd = scrollHeight - clientHeight - scrollTop <= END_TOLERANCE
    if (isAtEnd) follows.current = true
    else if (scrollTop < lastTop.current) follows.current = false
    // Stored after the comparison, which needs the previous position.
    lastTop.current = scrollTop
    setIsAway(!follows.current)
  }
  return { view, content, isAway, onScroll, toEnd }
}

export function Transcript() {
  const { conversation } = useSurface().assistant
  const loadsEarlier = useMember('loadsEarlier')
  const outbox = useMember('outbox')
  const phase = useMember('phase')
  const place = useMember('place')
  const thread = useMember('thread')
  const threadId = useMember('threadId')
  const entries = useMemo(() => buildTranscript(thread, outbox), [thread, outbox])
  const { content, isAway, onScroll, toEnd, view } = useFollowedEnd(threadId)
  const start = useRef<HTMLDivElement>(null)
  const hasEarlier = thread?.hasEarlier === true
  // Changes when earlier messages are put in front, which makes the effect below observe anew. A
  // new observer reports at once whether its target intersects, so loading goes on if the start is
  // still near; the old one would stay silent, as nothing crossed its border.
  const firstId = thread?.messages[0]?.messageId

  // A message being sent brings the view back to the end, even if the user had scrolled away.
  useEffect(() => {
    if (outbox) toEnd()
  }, [outbox, toEnd])
  useEffect(() => {
    if (!hasEarlier) return undefined
    // The margin extends the scroll area upwards by 600 pixels, so loading begins before the start
    // becomes visible.
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && void conversation.loadEarlier(), {
      root: view.current,
      rootMargin: '600px 0px 0px',
    })
    observer.observe(start.current!)
    return () => observer.disconnect()
  }, [conversation, firstId, hasEarlier, view])

  // Without a place nothing is being loaded, so an empty transcript shows the welcome instead of
  // waiting.
  const isLoading = place !== null && phase !== 'ready' && phase !== 'failed'
  return (
    <div className="chat-transcript">
      <div ref={view} className="chat-scroll" tabIndex={0} aria-label="对话内容" onScroll={onScroll}>
        <div ref={content} role="log" aria-live="off">
          <div ref={start}>{loadsEarlier && <Waiting>正在读取更早的消息…</Waiting>}</div>
          {isLoading && <Waiting>正在读取对话…</Waiting>}
          {entries.length === 0 && !isLoading && <Welcome />}
          <Entries entries={entries} />
        </div>
      </div>
      {isAway && (
        <IconButton
          className="chat-to-end"
          variant="secondary"
          icon={ArrowDown}
          label="回到最新内容"
          onClick={() => toEnd('smooth')}
        />
      )}
    </div>
  )
}

const Entries = memo(function Entries({ entries }: { readonly entries: readonly TranscriptEntry[] }) {
  // The kind is part of the key, so entries of different kinds with an equal key stay apart.
  return entries.map((entry) => <Entry key={`${entry.kind}:${entry.key}`} entry={entry} />)
})

const haveSameMembers = (a: readonly unknown[], b: readonly unknown[]) =>
  a.length === b.length && a.every((member, index) => member === b[index])

/**
 * True makes React skip the entry, so a newly drawn field of an entry has to be compared here or
 * its changes will not show. The progress of a run is left out on purpose of this check: `RunTurn`
 * subscribes to its run itself.
 */
const isSameEntry = (a: { readonly entry: TranscriptEntry }, b: { readonly entry: TranscriptEntry }) =>
  a.entry.kind === b.entry.kind &&
  (a.entry.kind === 'run' && b.entry.kind === 'run'
    ? a.entry.answer === b.entry.answer &&
      a.entry.askedAt === b.entry.askedAt &&
      haveSameMembers(a.entry.cards, b.entry.cards)
    : a.entry.kind !== 'run' && b.entry.kind !== 'run' && a.entry.message === b.entry.message) &&
  (a.entry.kind !== 'user' || b.entry.kind !== 'user' || a.entry.fate === b.entry.fate)

const Entry = memo(function Entry({ entry }: { readonly entry: TranscriptEntry }) {
  if (entry.kind === 'run') return <RunTurn entry={entry} />
  if (entry.kind === 'user') return <UserMessage message={entry.message} fate={entry.fate} />
  return (
    <div className="chat-turn">
      {entry.message.body && <AnswerText text={entry.message.body} />}
      <PresentedPrompts of={[entry.message]} />
    </div>
  )
}, isSameEntry)
