import type { ExecutionModeChoice, ExecutionModeOffer } from '#shared/assistant/runtime/execution-modes.ts'
import { choiceForOffer, MODES } from '#shared/assistant/runtime/execution-modes.ts'
import type { AssistantRuntimeMode } from '#shared/assistant/runtime/risk-policy.ts'
import { MAX_MESSAGE_CODE_POINTS } from '#shared/assistant/runtime/thread-terms.ts'
import { equalValues } from '#shared/canvas/scene/freeze.ts'
import { cleanInputText } from '#shared/generation/manual/manual-input.ts'
import type { ThreadScope } from '#shared/kit/runtime-scopes.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { codePointLength } from '#shared/kit/values.ts'
import { pause } from '#shared/kit/waiting.ts'
import { type Attachment, addAttachment, referenceAssetsOf, sentAttachments } from './attachments.ts'
import type { Conversation, SentMessage } from './conversation.ts'
import { createDraftKey } from './draft-key.ts'
import { type Drafts, EMPTY_DRAFT, joinDrafts, type MessageDraft } from './drafts.ts'
import type { AssistantPort } from './port.ts'
import { awaitsChoice } from './projection-state.ts'
import { CHOOSE_FIRST, failureSentence, isPassing, TOO_LONG, unsentSentence } from './sentences.ts'

export type ExecutionMode = (typeof MODES)[number]

export interface ExecutionModes {
  /** Whether a change of the canvas asks first. Only runs of the cloud service heed it. */
  readonly assistantMode: AssistantRuntimeMode
  /** Null where new tasks have no choice of their spending. */
  readonly offer: ExecutionModeOffer | null
  readonly mode: ExecutionMode
}

export interface Sending {
  readonly modes: ReadableStore<ExecutionModes>
  readonly setMode: (mode: ExecutionMode) => void
  readonly setAssistantMode: (mode: AssistantRuntimeMode) => void
  readonly refreshModes: () => Promise<void>
  readonly draftKey: () => string
  readonly type: (text: string) => void
  /** Answers why something could not be attached, or "". */
  readonly attach: (ids: readonly string[]) => string
  readonly detach: (id: string) => void
  /** While a message is on its way, the next one waits in the field and follows it. */
  readonly send: () => Promise<void>
  /** The thread whose draft goes out next, or "". */
  readonly nextThreadId: ReadableStore<string>
  /** A stored message that no task answered, once more. */
  readonly sendAgain: (message: Pick<SentMessage, 'body' | 'attachmentRefs'>) => Promise<void>
}

export interface SendingNeeds {
  readonly conversation: Conversation
  readonly drafts: Drafts
  readonly port: Pick<AssistantPort, 'readExecutionModes'>
  readonly newId?: () => string
  readonly now?: () => number
}

const MOST_REPEATS = 3
const REPEAT_AFTER_MS = 300
const MOST_WAITS = 10

interface Delivery {
  /** A message that stands in the thread without a task can be sent again there; one that is nowhere goes back. */
  readonly place: 'taken' | 'thread' | 'nowhere'
  readonly problem: string
}

const NOT_SENT: Delivery = Object.freeze({ place: 'nowhere', problem: unsentSentence(null) })

const namesOf = (attached: readonly { readonly title: string }[]) =>
  attached.map(({ title }) => `「${title}」`).join('')

export function createSending(needs: SendingNeeds): Sending {
  const { conversation, drafts, port, newId = () => crypto.randomUUID(), now = Date.now } = needs
  const modes = createStore<ExecutionModes>({
    assistantMode: 'low-risk-auto',
    offer: null,
    mode: 'generation-confirm',
  })

  const draftKey = createDraftKey(conversation, drafts)
  const nextThreadId = createStore('')

  /** A message that did not arrive comes back into the field, where both are the user's to look at. */
  conversation.subscribe(() => {
    const waiting = nextThreadId.getSnapshot()
    const { outbox, problem, threadId } = conversation.getSnapshot()
    if (!waiting || outbox) return
    nextThreadId.set('')
    if (waiting === threadId && !problem) void send()
  })

  async function refreshModes(): Promise<void> {
    const offer = await port.readExecutionModes().catch(() => null)
    modes.set({ ...modes.getSnapshot(), offer })
  }

  function choice(): { readonly executionMode?: ExecutionModeChoice } {
    const { mode, offer } = modes.getSnapshot()
    return offer ? { executionMode: choiceForOffer(mode, offer) } : {}
  }

  /** What became of a message whose answer was lost, or tells of a failure half way. */
  async function findSent(scope: ThreadScope, messageId: string): Promise<Delivery['place']> {
    const answer = await conversation.command('read-thread', { scope }).catch(() => null)
    const thread = answer?.ok && !answer.projection.readFailed ? answer.projection.thread : undefined
    const message = thread?.messages.find((each) => each.messageId === messageId)
    if (message?.runId || thread?.submissions.some((each) => each.submissionId === messageId)) return 'taken'
    return message ? 'thread' : 'nowhere'
  }

  /**
   * A task that has said its last word, or was stopped, is still at work until its records are written. What the user
   * says then is the next task, and no question about this one.
   */
  async function untilClosed(): Promise<void> {
    for (let attempt = 0; attempt < MOST_WAITS; attempt += 1) {
      const { runs, thread } = conversation.getSnapshot()
      const { mainPublicReply: reply, stopRequested } = runs[thread?.activeRunId ?? ''] ?? {}
      if (!stopRequested && (!reply || reply.current)) return
      conversation.refresh()
      await pause(REPEAT_AFTER_MS)
    }
  }

  /** A working task takes one message at a time that waits for the user's choice. */
  function isHeldUp(): boolean {
    const { thread } = conversation.getSnapshot()
    const isHeld = !!thread?.activeRunId && thread.submissions.some(awaitsChoice)
    if (isHeld) conversation.patch({ problem: CHOOSE_FIRST })
    return isHeld
  }

  async function submit(message: SentMessage, attachments: readonly Attachment[]): Promise<Delivery> {
    const place = conversation.getSnapshot().place!
    const referenceAssets = referenceAssetsOf(attachments, place.describe)
    const { messageId, body, attachmentRefs } = message
    const scope = conversation.threadScope()
    // The user may have changed his limits since they were read.
    await refreshModes()
    const safeCanvasSummary = await conversation.summarizeCanvas(place)
    const fields = {
      scope,
      sourceMessageId: messageId,
      body,
      attachmentRefs,
      safeCanvasSummary,
      assistantModeId: modes.getSnapshot().assistantMode,
      ...(referenceAssets.length > 0 && { referenceAssets }),
      ...choice(),
    }
    await untilClosed()
    const send = () => conversation.command('submit', fields).catch(() => null)
    let answer = await send()
    // The task before it may just be writing its last words, or a save may hold the folder. The same message starts one
    // task, however often it is sent.
    for (let attempt = 0; attempt < MOST_REPEATS && isPassing(answer); attempt += 1) {
      await pause(REPEAT_AFTER_MS)
      if ((await findSent(scope, messageId)) === 'taken') break
      answer = await send()
    }
    const found = answer?.ok ? 'taken' : await findSent(scope, messageId)
    if (found !== 'nowhere') conversation.refresh()
    if (found === 'taken') return { place: found, problem: '' }
    // The offer may have been made under other limits or for another account.
    void refreshModes()
    return { place: found, problem: found === 'thread' ? failureSentence(answer) : unsentSentence(answer) }
  }

  let refused: { readonly threadId: string; readonly message: SentMessage } | null = null

  /** Of a refused message a line may have been written all the same: the same words again are the same message. */
  function idOf(body: string, attachmentRefs: readonly string[]): string {
    const isSame =
      refused?.threadId === conversation.getSnapshot().threadId &&
      equalValues([refused.message.body, refused.message.attachmentRefs], [body, attachmentRefs])
    return isSame ? refused!.message.messageId : newId()
  }

  async function deliver(message: SentMessage, unsent: MessageDraft, key: string): Promise<void> {
    const { place, threadId } = conversation.getSnapshot()
    conversation.patch({ outbox: message, problem: '' })
    const { place: found, problem } = await submit(message, unsent.attachments).catch(() => NOT_SENT)
    const state = conversation.getSnapshot()
    const isShown = state.place === place && state.threadId === threadId
    refused = found === 'nowhere' ? { threadId, message } : null
    if (found === 'nowhere') {
      const current = isShown ? draftKey() : key
      drafts.change(current, joinDrafts(unsent, drafts.get(current)))
    }
    if (problem && isShown) conversation.patch({ outbox: null, problem })
  }

  function deliverDraft(draft: MessageDraft, key: string): Promise<void> {
    const attachmentRefs = draft.attachments.map(({ id }) => id)
    const messageId = idOf(draft.text, attachmentRefs)
    return deliver({ messageId, body: draft.text, attachmentRefs, createdAt: now() }, draft, key)
  }

  async function send(): Promise<void> {
    const { outbox, phase, place, threadId } = conversation.getSnapshot()
    const key = draftKey()
    const draft = drafts.get(key)
    const body = cleanInputText(draft.text).trim()
    if (!place || phase !== 'ready' || body === '') return
    if (codePointLength(body) > MAX_MESSAGE_CODE_POINTS) return conversation.patch({ problem: TOO_LONG })
    if (outbox) return nextThreadId.set(threadId)
    if (isHeldUp()) return
    const present = new Set(place.describe(draft.attachments.map(({ targetId }) => targetId)).map(({ id }) => id))
    const gone = draft.attachments.filter(({ targetId }) => !present.has(targetId))
    if (gone.length > 0) return conversation.patch({ problem: `${namesOf(gone)}已经不在画布上，请移除后再发送。` })
    drafts.change(key, EMPTY_DRAFT)
    await deliverDraft({ ...draft, text: body }, key)
  }

  return Object.freeze<Sending>({
    modes,
    setMode: (mode) => modes.set({ ...modes.getSnapshot(), mode }),
    setAssistantMode: (assistantMode) => modes.set({ ...modes.getSnapshot(), assistantMode }),
    refreshModes,
    draftKey,
    type(text) {
      // Whoever types on has not finished it.
      nextThreadId.set('')
      drafts.change(draftKey(), { text })
    },
    attach(ids) {
      const { place, thread } = conversation.getSnapshot()
      if (!place) return ''
      // An archived thread has no field.
      if (thread && thread.state !== 'active') conversation.newThread()
      const key = draftKey()
      let { attachments } = drafts.get(key)
      let refusal = ''
      for (const id of ids) {
        const outcome = addAttachment(attachments, place.describe([id])[0], now())
        attachments = outcome.attachments
        refusal ||= outcome.refusal
      }
      drafts.change(key, { attachments })
      conversation.patch({ problem: refusal })
      return refusal
    },
    detach(id) {
      const key = draftKey()
      drafts.change(key, { attachments: drafts.get(key).attachments.filter((each) => each.id !== id) })
    },
    send,
    nextThreadId,
    async sendAgain({ body, attachmentRefs }) {
      const { outbox, place } = conversation.getSnapshot()
      if (!place || outbox || isHeldUp()) return
      const key = draftKey()
      const sent = sentAttachments(attachmentRefs)
      let attachments: readonly Attachment[] = []
      for (const { targetId } of sent) {
        attachments = addAttachment(attachments, place.describe([targetId])[0], now()).attachments
      }
      const draft = { text: body, attachments }
      const gone = sent.filter(({ targetId }) => !attachments.some((each) => each.targetId === targetId))
      if (gone.length === 0) return deliverDraft(draft, key)
      // A task without what it was to look at may cost points for nothing.
      drafts.change(key, joinDrafts(draft, drafts.get(key)))
      conversation.patch({ problem: `${namesOf(gone)}已经不在画布上。消息已放回输入框，请确认后再发送。` })
    },
  })
}
