import type { HistoryMediaAnswer, HistoryMediaRequest } from '#shared/bridge/assistant-runtime.ts'
import { createStore, type ReadableStore, type Store } from '#shared/kit/store.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { AssistantAttentionState } from '#pages/canvas/features/media/attention/attention.ts'
import type { Toasts } from '#pages/ui/toasts.tsx'
import { userSentence } from '#pages/ui/user-sentence.ts'
import {
  type Conversation,
  type ConversationState,
  createConversation,
  settledThreads,
} from './conversation/conversation.ts'
import { createDrafts, type Drafts } from './conversation/drafts.ts'
import type { AssistantPlace, AssistantPort } from './conversation/port.ts'
import { createSending, type Sending } from './conversation/sending.ts'
import { createTasks, type Tasks } from './conversation/tasks.ts'

/** The assistant as the page knows it, without a single element. */
export interface Assistant {
  readonly conversation: Conversation
  readonly drafts: Drafts
  readonly sending: Sending
  readonly tasks: Tasks
  /** For the marks that the canvas puts on nodes in work. */
  readonly attention: ReadableStore<AssistantAttentionState>
  /** A reply or a question came, or a task ended, while the panel was folded away. */
  readonly hasNews: Store<boolean>
  readonly isWatched: Store<boolean>
  /** Brings the records of the shown canvas from the older central store into its own folder. */
  readonly moveOldRecords: () => Promise<void>
  readonly readMedia: (request: HistoryMediaRequest) => Promise<HistoryMediaAnswer>
  /** Before the canvas is left: a task that needs it on the screen stands still until it is back. */
  readonly tellIfTaskWaits: (toasts: Pick<Toasts, 'show'>) => Promise<void>
}

export interface AssistantNeeds {
  readonly port: AssistantPort
  readonly storage: Pick<Storage, 'getItem' | 'setItem'>
  /** Called when a task or a generation of it has ended, which cost points. */
  readonly onSpent?: () => void
}

function attentionOf(state: ConversationState): AssistantAttentionState {
  const { phase, place, runs, thread, threadId } = state
  const scopeKey = place?.scopeKey ?? ''
  const runId = thread?.activeRunId ?? ''
  const targets = runs[runId]?.mainCanvasAttention
  return {
    assistantCanvasAttention: targets ? { workflowScopeKey: scopeKey, threadId, runId, targets } : null,
    conversationSurfaceState: phase,
    conversationSurfaceScopeKey: scopeKey,
    activeConversationThreadId: threadId,
    assistantRuntimeProcess: runId ? { runId } : null,
  }
}

/** A task that holds until the user answers. */
function waitsForUser({ runs, thread }: ConversationState): boolean {
  const run = runs[thread?.activeRunId ?? '']
  return !!run && (run.confirmation !== null || run.clarification !== null)
}

/** How much the shown thread's working task has generated. */
const countResults = ({ runs, thread }: ConversationState): number =>
  runs[thread?.activeRunId ?? '']?.activities.filter(({ phase }) => isOneOf(phase, ['generated', 'transcribed']))
    .length ?? 0

const newestReply = ({ thread }: ConversationState) =>
  thread?.messages.findLast(({ role }) => role === 'assistant')?.messageId

/** They become threads the first time. Later the main process answers that it has them. */
async function importOldConversations({ command, getSnapshot }: Conversation): Promise<void> {
  const source = getSnapshot().place?.readOldConversations?.()
  if (source) await command('import-legacy', { source }).catch(() => {})
}

export function createAssistant({ port, storage, onSpent }: AssistantNeeds): Assistant {
  const conversation = createConversation({ port })
  const drafts = createDrafts(storage)
  const sending = createSending({ conversation, drafts, port })
  const attention = createStore(attentionOf(conversation.getSnapshot()))
  const hasNews = createStore(false)
  const isWatched = createStore(true)

  let offeredPlace: AssistantPlace | null = null
  let importing: Promise<void> | undefined
  let last = conversation.getSnapshot()
  conversation.subscribe(() => {
    const state = conversation.getSnapshot()
    const isSame = state.thread && state.thread.scope.threadId === last.thread?.scope.threadId
    const hasReply = isSame && newestReply(state) !== newestReply(last)
    const hasQuestion = waitsForUser(state) && !waitsForUser(last)
    const hasSettled = state.place === last.place && settledThreads(last, state).length > 0
    if (!isWatched.getSnapshot() && (hasReply || hasQuestion || hasSettled)) hasNews.set(true)
    const hasResult = isSame && countResults(state) > countResults(last)
    last = state
    attention.set(attentionOf(state))
    if (hasSettled || hasResult) onSpent?.()
    if (state.phase === 'ready' && state.place !== offeredPlace) {
      offeredPlace = state.place
      // A task may have gone on while another canvas was shown.
      onSpent?.()
      void sending.refreshModes()
      importing = importOldConversations(conversation)
    }
  })
  isWatched.subscribe(() => {
    if (isWatched.getSnapshot()) hasNews.set(false)
  })

  return Object.freeze<Assistant>({
    conversation,
    drafts,
    sending,
    tasks: createTasks(conversation, () => sending.modes.getSnapshot().assistantMode),
    attention,
    hasNews,
    isWatched,
    async moveOldRecords() {
      const { patch, refresh, threadScope } = conversation
      const { threadId: _thread, ...canvasScope } = threadScope()
      patch({ problem: '' })
      // Records that are just being written cannot be moved.
      await importing
      const answer = await port.startStorageMove({ kind: 'assistant', canvasScope }).catch(() => null)
      if (!answer?.ok) patch({ problem: userSentence(answer, '旧对话没有迁移，仍保留在原来的位置，请重试。') })
      refresh()
    },
    readMedia: (request) => port.readHistoryMedia(request),
    async tellIfTaskWaits(toasts) {
      const runId = conversation.getSnapshot().thread?.activeRunId
      if (!runId) return
      const answer = await port.canContinueInBackground(conversation.runScope(runId)).catch(() => null)
      if (answer?.allowed === false) toasts.show({ text: '助手的任务需要这张画布，再次打开后会继续。' })
    },
  })
}
