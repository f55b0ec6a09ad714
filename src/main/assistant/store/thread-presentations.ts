/*
 * Writes the titles and prompt cards that a model proposes into the thread's journal, and tells
 * whether a given tool call already has such a commit. A write cleans its fields, loads the thread
 * and first looks for a commit under the same action key. Only when there is none does it check
 * the thread's state, its cursor and the run's own events, and then append. A lost cursor race
 * leads to one reload that looks for the same commit again. The two read operations share the path
 * up to the lookup and never write. Nothing is kept here between calls.
 */
import { digest } from '#shared/kit/canonical-json.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { runScope, scopeDigest, type ThreadScope, threadScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { TERMINAL_STATUSES } from '#shared/assistant/runtime/run-terms.ts'
import { isGreetingOnlyBody } from '#shared/assistant/runtime/thread-titles.ts'
import { sameCursor } from '#main/platform/files/journal-records.ts'
import type { AssistantRun, RuntimeEvent } from '../records/runs/types.ts'
import { cleanMessage, messageDigestOf } from '../records/threads/clean-message.ts'
import {
  cleanModelTitle,
  cleanPresentationArtifact,
  cleanPresentationContent,
  cleanPresentationLabel,
  presentationContentDigest,
} from '../records/threads/clean-presentation.ts'
import { threadRulesFor, threadStoreError } from '../records/threads/fields.ts'
import {
  type ModelTitleCommit,
  type PresentationCommit,
  presentationActionKey,
  titleSuggestionActionKey,
} from '../records/threads/thread-fold.ts'
import type { DerivedThreadState } from '../records/threads/types.ts'
import { readAllPages } from './page-cursors.ts'
import type { InputReader } from './store-inputs.ts'
import type { ThreadStates } from './thread-states.ts'
import type { PresentationOperations, PresentationResult, RunProofPort, TitleResult } from './types.ts'

/**
 * The error code tells the caller which rule was broken: a malformed field, a run or model call
 * that is not the current one, or a cursor or content that clashes with what is stored.
 */
const { text, count, fail } = threadRulesFor('RECORD_INVALID')
const bindingInvalid = (reason: string) => threadStoreError('BINDING_INVALID', reason)
const conflict = (reason: string) => threadStoreError('CURSOR_CONFLICT', reason)

/**
 * Both read operations hand out this one object, so it is frozen.
 */
const ABSENT = Object.freeze({ status: 'absent' } as const)

interface Card {
  readonly content: string
  readonly label?: string
}

/**
 * A repeated call counts as the same only if content and label are both equal. A missing label
 * matches only a missing label, so the same content sent once with a label and once without is a
 * different card.
 */
const isSameCard = ({ artifact }: PresentationCommit, { content, label }: Card) =>
  artifact.kind === 'prompt' && artifact.content === content && artifact.label === label

/**
 * The names and prompt cards that a model gives a thread through its tools. Each is committed once for its tool call,
 * and only while that call's model turn is the run's current one.
 */
export function createPresentationOperations(
  states: ThreadStates,
  { read, readWrite }: InputReader,
  runStore: Partial<RunProofPort>,
): PresentationOperations {
  // Collects every page before it answers, because the caller needs the last prepared call and
  // cannot know it from an early page. Filtering keeps the journal's order. A fault in paging
  // refuses the proof as a whole, so a partial list is never judged.
  async function readTaskCalls(
    scope: AssistantRun['scope'],
    readEvents: RunProofPort['readEvents'],
  ): Promise<readonly RuntimeEvent[]> {
    const events = await readAllPages(
      (page) => readEvents({ scope, ...page }),
      (fault) => {
        throw bindingInvalid(
          fault === 'limit'
            ? 'RunStore model-call proof exceeded its bound'
            : 'RunStore model-call proof pagination is invalid',
        )
      },
    )
    return events.filter(({ modelPurpose, modelCallRef }) => modelPurpose === 'task' && modelCallRef)
  }

  // Proves from the run's record and events that the tool call belongs to the model turn now under
  // way. The thread's own record cannot show this: it knows the active run, but not which model
  // call that run has reached.
  async function verifyCurrentTaskModelCall(thread: ThreadScope, runId: string, modelCallRef: string) {
    const { getRun, readEvents } = runStore
    // The ports are optional in the type, so they are checked before the first read. Without them
    // there is no proof, and the write is refused.
    if (!getRun || !readEvents) throw bindingInvalid('RunStore model-call proof ports are unavailable')
    const scope = runScope({ ...thread, runId })
    const run = await getRun({ scope })
    // A run that has been asked to stop is refused as well, even while its status is not yet
    // terminal. A run that was not found ends up in the same refusal below.
    const isWorking = run && !run.terminal && !run.stopIntent && !isOneOf(run.status, TERMINAL_STATUSES)
    if (!isWorking || scopeDigest(run.scope) !== scopeDigest(scope)) {
      throw bindingInvalid('the bound run cannot accept a local model capability')
    }
    const calls = await readTaskCalls(scope, readEvents)
    // The last prepared call is the current one. After prepared A, completed A, prepared B, the
    // latest is B: a tool call of A is refused, and one of B is accepted until B completes or
    // fails.
    const latest = calls.findLast(({ kind }) => kind === 'model-request-prepared')?.modelCallRef
    // Being the latest is not enough, since a finished call stays the latest until the next one is
    // prepared.
    const hasFinished = calls.some(
      (event) =>
        event.modelCallRef === modelCallRef && isOneOf(event.kind, ['model-request-completed', 'model-request-failed']),
    )
    if (latest !== modelCallRef || hasFinished) {
      throw bindingInvalid('local model capability is not bound to the current task model call')
    }
    return run
  }

  // A title needs something to be about. The run's goal must come from a user message in this
  // thread, and that message or an earlier user message must hold more than a greeting.
  function assertSubstantiveTitleSource({ messages }: DerivedThreadState, { goal }: AssistantRun): void {
    const all = messages.slice()
    const source = all.findIndex(({ message }) => message.messageId === goal.sourceMessageId)
    // An unknown source message gives index -1, which reads as undefined and is refused here,
    // before the slice below could use it.
    if (all[source]?.message.role !== 'user') {
      throw bindingInvalid('model title run does not reference a committed user message')
    }
    // The slice includes the source message and leaves out whatever came later. With the source at
    // index 2, messages 0 to 2 are looked at. An attachment counts as a topic even when the text
    // beside it is only a greeting.
    const hasTopic = all
      .slice(0, source + 1)
      .some(
        ({ message: { role, body, attachmentRefs } }) =>
          role === 'user' && (attachmentRefs.length > 0 || !isGreetingOnlyBody(body)),
      )
    if (!hasTopic) {
      throw threadStoreError('LIFECYCLE_CONFLICT', 'thread has no substantive user topic for a model title')
    }
  }

  // A thread that does not exist is refused with the same error as one that is no longer active.
  // Callers go on with the returned state, which can no longer be null.
  function assertActive(state: DerivedThreadState | null, refusal: string): DerivedThreadState {
    if (state?.record.state === 'active') return state
    throw threadStoreError('LIFECYCLE_CONFLICT', refusal)
  }

  /** Another write may have committed the same request first; nothing else is repeated. */
  async function appendOnce<Result>(
    write: () => Promise<Result>,
    scope: ThreadScope,
    findCommit: (state: DerivedThreadState | null) => Result | null,
  ): Promise<Result> {
    // The await must stay inside the try block, or a rejected write would pass by the catch.
    try {
      return await write()
    } catch (error) {
      if (errorCode(error) !== 'THREAD_STORE_CURSOR_CONFLICT') throw error
      // The reload shows what the winning write left behind. If it was the same request, its
      // result is returned as if this call had written it; otherwise the first conflict goes to
      // the caller, who must decide with a fresh cursor.
      const commit = findCommit(await states.load(scope))
      if (commit) return commit
      throw error
    }
  }

  // Takes only the fields that the write and the read have in common, so both clean them alike and
  // arrive at the same key and title. The time is read by the write itself.
  function readTitleAction(
    fields: Readonly<Record<'scope' | 'runId' | 'modelCallRef' | 'toolCallId' | 'title', unknown>>,
  ) {
    const scope = threadScope(fields.scope)
    const runId = text(fields.runId, 128, 'title suggestion run id')
    const modelCallRef = text(fields.modelCallRef, 256, 'title suggestion model call')
    const toolCallId = text(fields.toolCallId, 128, 'title suggestion tool call')
    return { scope, runId, modelCallRef, toolCallId, title: cleanModelTitle(fields.title) }
  }

  function titleResult(state: DerivedThreadState, { receiptId, title }: ModelTitleCommit): TitleResult {
    return Object.freeze({ thread: state.record, receiptId, status: 'accepted', title })
  }

  // Both callers pass an action without the title. A second title from the same tool call
  // therefore finds the first commit and can be refused as a conflict, instead of being stored
  // beside it.
  function titleCommitOf(state: DerivedThreadState | null, action: Parameters<typeof titleSuggestionActionKey>[0]) {
    return state?.titleCommitByAction.get(titleSuggestionActionKey(action)) as ModelTitleCommit | undefined
  }

  type CardKeys = 'scope' | 'sourceRunId' | 'modelCallRef' | 'toolCallId' | 'kind' | 'content'
  function readCardAction(fields: Readonly<Record<CardKeys, unknown> & { readonly label?: unknown }>) {
    const scope = threadScope(fields.scope)
    const sourceRunId = text(fields.sourceRunId, 128, 'presentation source run id')
    const modelCallRef = text(fields.modelCallRef, 256, 'presentation model call')
    const toolCallId = text(fields.toolCallId, 128, 'presentation tool call')
    // Later steps write the kind as a fixed word, so any other kind has to end here.
    if (fields.kind !== 'prompt') fail('presentation kind is not supported')
    const content = cleanPresentationContent(fields.content)
    // An absent label stays absent instead of becoming a key with the value undefined, because
    // this object is later spread into the digested identity and into the artifact.
    const label = fields.label === undefined ? {} : { label: cleanPresentationLabel(fields.label) }
    return { scope, sourceRunId, modelCallRef, toolCallId, card: { content, ...label } as Card }
  }

  function presentationResult(state: DerivedThreadState, commit: PresentationCommit): PresentationResult {
    const { message, messageDigest, artifact, receiptId } = commit
    return Object.freeze({ thread: state.record, message, messageDigest, artifact, receiptId, status: 'accepted' })
  }

  // Finding a commit does not mean that the card is the same. Each caller must still compare the
  // two with isSameCard before it returns the result.
  function cardCommitOf(state: DerivedThreadState | null, action: Parameters<typeof presentationActionKey>[0]) {
    return state?.presentationCommitByAction.get(presentationActionKey(action)) as PresentationCommit | undefined
  }

  type CardAction = ReturnType<typeof readCardAction>
  // Derives each id from the one before: the content digest goes into the artifact id, that into
  // the message id and the receipt id. The same action and card thus give the same ids on each
  // attempt. The time goes only into the message, so a later attempt changes none of the ids.
  function buildCard({ scope, sourceRunId, modelCallRef, toolCallId, card }: CardAction, now: number) {
    const action = { scope, sourceRunId, modelCallRef, toolCallId }
    const { content, ...label } = card
    const contentDigest = presentationContentDigest(content)
    // The label is part of the identity, so two cards with equal content and different labels get
    // different artifact ids, and with them different message and receipt ids.
    const identity = { ...action, kind: 'prompt', contentDigest, ...label }
    const artifactId = `presentation-${digest('assistant-thread-presentation-artifact-v1', identity)}`
    const schema = 'assistant-presentation-artifact-v1'
    const artifact = cleanPresentationArtifact({
      schema,
      artifactId,
      kind: 'prompt',
      content,
      ...label,
      contentDigest,
    })!
    // The scope and artifact id are enough here, since the artifact id already covers the run, the
    // model call and the tool call.
    const messageId = `presentation-message-${digest('assistant-thread-presentation-message-v1', { scope, artifactId })}`
    const message = cleanMessage({
      schema: 'assistant-thread-message-v1',
      scope,
      messageId,
      role: 'assistant',
      body: '',
      source: 'model-presentation',
      sourceRunId,
      presentationArtifacts: [artifact],
      attachmentRefs: [],
      createdAt: now,
    })
    const receiptId = `presentation-${digest('assistant-thread-presentation-receipt-v1', { ...action, artifactId })}`
    return { messageId, artifact, message, messageDigest: messageDigestOf(message), receiptId }
  }

  return {
    async suggestThreadTitle(input) {
      const keys = ['scope', 'runId', 'modelCallRef', 'toolCallId', 'title', 'now'] as const
      const fields = readWrite(input, keys, 'RECORD_INVALID', 'suggestThreadTitle input')
      const { scope, title, ...action } = readTitleAction(fields)
      const now = count(fields.now, 'title suggestion time')
      const state = await states.load(scope)
      const known = titleCommitOf(state, action)
      // The lookup comes before the checks of state, eligibility and cursor. A caller who repeats
      // a committed request gets its result even though that commit has moved the cursor on, or
      // the thread has since left the active state.
      if (state && known) {
        if (known.title === title) return titleResult(state, known)
        throw conflict('title suggestion action already committed different content')
      }
      const thread = assertActive(state, 'thread cannot accept a model title')
      const { titleSource, titleSuggestion, activeRunId, cursor } = thread.record
      // A name given by the user is never replaced by a suggestion, and a suggestion is taken only
      // while the record still says eligible.
      if (titleSource === 'manual' || titleSuggestion.status !== 'eligible') {
        throw threadStoreError('LIFECYCLE_CONFLICT', 'thread title is not eligible for a model suggestion')
      }
      if (activeRunId !== action.runId) throw bindingInvalid('title suggestion run is not active on this thread')
      // Comparing cursors costs nothing, so it goes ahead of the run proof, which may read many
      // pages of events.
      if (!sameCursor(fields.expected, cursor)) throw conflict('expected thread cursor is stale')
      // The thread may change while the run is being read. A cursor conflict that the append then
      // raises is handled by appendOnce.
      const run = await verifyCurrentTaskModelCall(scope, action.runId, action.modelCallRef)
      assertSubstantiveTitleSource(thread, run)
      // The title is part of the receipt and the time is not, so the same suggestion keeps its
      // receipt id when it is tried again later.
      const receipt = digest('assistant-thread-model-title-receipt-v1', { scope, ...action, title })
      const commit: ModelTitleCommit = {
        threadId: scope.threadId,
        title,
        source: 'model',
        ...action,
        receiptId: `thread-title-${receipt}`,
        expectedRevision: fields.expected.sequence,
        now,
      }
      return appendOnce(
        async () =>
          titleResult(
            await states.append(thread, fields.expected, 'thread-model-title-committed', commit, now),
            commit,
          ),
        scope,
        (reloaded) => {
          // After a lost race only a commit of this very action with this very title counts as
          // success. Any other outcome returns null, and appendOnce throws the conflict again.
          const won = titleCommitOf(reloaded, action)
          return reloaded && won?.title === title ? titleResult(reloaded, won) : null
        },
      )
    },

    async readTitleSuggestionCommit(input) {
      const keys = ['scope', 'runId', 'modelCallRef', 'toolCallId', 'title'] as const
      const { scope, title, ...action } = readTitleAction(
        read(input, keys, 'RECORD_INVALID', 'readTitleSuggestionCommit input'),
      )
      const state = await states.load(scope)
      const commit = titleCommitOf(state, action)
      // A thread that does not exist and a thread without this commit give the same answer.
      // Different content under the same action is a conflict instead, so the caller does not take
      // it for a write still to be made.
      if (!state || !commit) return ABSENT
      if (commit.title !== title) throw conflict('title action already committed different content')
      return titleResult(state, commit)
    },

    async appendPresentationArtifact(input) {
      const keys = ['scope', 'sourceRunId', 'modelCallRef', 'toolCallId', 'kind', 'content', 'now'] as const
      const fields = readWrite(input, keys, 'RECORD_INVALID', 'appendPresentationArtifact input', ['label'])
      const action = readCardAction(fields)
      const { scope, sourceRunId, modelCallRef, toolCallId, card } = action
      const now = count(fields.now, 'presentation time')
      const state = await states.load(scope)
      const known = cardCommitOf(state, action)
      // As with titles, a repeated card is answered before the active run and the cursor are
      // checked, because the first commit has already moved the cursor.
      if (state && known) {
        if (isSameCard(known, card)) return presentationResult(state, known)
        throw conflict('presentation action already committed different content')
      }
      const thread = assertActive(state, 'thread cannot accept a presentation artifact')
      // The run must be the thread's active one as well as working by its own record, which the
      // proof further down checks.
      if (thread.record.activeRunId !== sourceRunId) {
        throw bindingInvalid('presentation run is not active on this thread')
      }
      if (!sameCursor(fields.expected, thread.record.cursor)) throw conflict('expected thread cursor is stale')
      await verifyCurrentTaskModelCall(scope, sourceRunId, modelCallRef)
      // The commit carries the whole message with its digest beside the artifact, so a later read
      // can answer from the commit alone and need not build the card again.
      const commit: PresentationCommit = {
        threadId: scope.threadId,
        ...buildCard(action, now),
        sourceRunId,
        modelCallRef,
        toolCallId,
        expectedRevision: fields.expected.sequence,
      }
      const kind = 'thread-presentation-artifact-appended'
      return appendOnce(
        async () => presentationResult(await states.append(thread, fields.expected, kind, commit, now), commit),
        scope,
        (reloaded) => {
          const won = cardCommitOf(reloaded, action)
          // The commit that won may carry an earlier creation time than this attempt. Its own
          // message is returned, not the one built here, so the caller sees what is stored.
          return reloaded && won && isSameCard(won, card) ? presentationResult(reloaded, won) : null
        },
      )
    },

    async readPresentationArtifactCommit(input) {
      const keys = ['scope', 'sourceRunId', 'modelCallRef', 'toolCallId', 'kind', 'content'] as const
      const label = 'readPresentationArtifactCommit input'
      const action = readCardAction(read(input, keys, 'RECORD_INVALID', label, ['label']))
      const state = await states.load(action.scope)
      const commit = cardCommitOf(state, action)
      if (!state || !commit) return ABSENT
      if (!isSameCard(commit, action.card)) throw conflict('presentation action already committed different content')
      return presentationResult(state, commit)
    },
  }
}
