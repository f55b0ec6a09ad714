/*
 * Takes in a message for a thread whose run is still working and stores it as a submission that
 * waits for the user's choice. The input is checked, the current run is looked up, media are
 * handed to the runtime for keeping, and only then does one append write message and submission
 * together. A failed check or failed keeping of media therefore leaves the thread without a new
 * record. The thread is read twice, since time passes while the media are kept.
 */
import { snapshotExact } from '#shared/kit/canonical-json.ts'
import { type ThreadScope, threadScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import { decodeAssistantAttachmentRef } from '#shared/assistant/formats/attachment-ref.ts'
import { cleanChoice, type ExecutionModeChoice } from '#shared/assistant/runtime/execution-modes.ts'
import type { AssistantSubmission, ThreadMessage } from '../../records/threads/types.ts'
import type { RuntimeStore } from '../../store/types.ts'
import type { EphemeralContext, ModelTaskRuntime } from '../model-task-runtime.ts'
import { attachmentList, fieldText } from '../task-fields.ts'

/**
 * Attachments of other kinds do not by themselves call for a copy.
 */
const MEDIA_KINDS = ['image', 'video', 'audio'] as const

export interface ActiveSubmissionNeeds {
  readonly runtimeStore: {
    readonly threadStore: Pick<RuntimeStore['threadStore'], 'getThread' | 'appendActiveSubmission'>
  }
  readonly modelTaskRuntime: Pick<ModelTaskRuntime, 'prepareSubmissionMedia'> | null
  readonly createId: (kind: 'submission') => string
  readonly now: () => number
  /** Throws the caller's own error. */
  readonly fail: (reason: 'INVALID' | 'CONFLICT', text: string) => never
}

export interface ActiveSubmission {
  readonly scope: ThreadScope
  readonly body: string
  readonly attachmentRefs: readonly string[]
  readonly executionMode?: ExecutionModeChoice
}

export type ReceiveActive = (
  input: ActiveSubmission,
  context?: Partial<EphemeralContext>,
) => Promise<{ readonly status: 'waiting-choice'; readonly submission: AssistantSubmission }>

/**
 * A reference that decodes to nothing has no kind and so does not count as a medium.
 */
const isMedium = (ref: string): boolean => isOneOf(decodeAssistantAttachmentRef(ref)?.kind, MEDIA_KINDS)

/** A message sent while a run works is kept with the question what to do with it, in one record. */
export function createActiveSubmissionReceiver(needs: ActiveSubmissionNeeds): {
  readonly receiveActive: ReceiveActive
} {
  const { runtimeStore, modelTaskRuntime, createId, now, fail } = needs
  const { threadStore } = runtimeStore
  // Faulty fields are reported as INVALID; a thread without a current run and media that cannot be
  // kept are reported as CONFLICT.
  const refuse = (text: string) => fail('INVALID', text)

  async function readThread(scope: ThreadScope) {
    const thread = await threadStore.getThread({ scope })
    // One test covers a missing thread, a thread in another state and a thread without a run.
    if (thread?.state !== 'active' || !thread.activeRunId) {
      return fail('CONFLICT', 'active submission requires one current run')
    }
    return { expected: thread.cursor, targetRunId: thread.activeRunId }
  }

  /** The media are copied into the run's own folder: the canvas may lose them before the user has chosen. */
  async function keepMedia(runId: string, message: ThreadMessage, context: Partial<EphemeralContext>) {
    // Reference assets come with the context and do not appear in the message, so they have to be
    // asked about separately.
    const hasMedia = message.attachmentRefs.some(isMedium) || (context.referenceAssets ?? []).length > 0
    if (!hasMedia) return null
    const scope = { ...message.scope, runId }
    const media = await modelTaskRuntime?.prepareSubmissionMedia?.({ scope, message }, context)
    // A missing runtime, a missing method and an empty answer all end here: a message with media
    // is not stored when its media were not kept.
    return media ?? fail('CONFLICT', 'active submission media is unavailable')
  }

  async function receiveActive(input: ActiveSubmission, context: Partial<EphemeralContext> = {}) {
    const fields = snapshotExact(input, ['scope', 'body', 'attachmentRefs', 'executionMode'], {
      code: 'ASSISTANT_RUNTIME_CONTROL_PRODUCT_INVALID',
      label: 'active submission',
      requiredKeys: ['scope', 'body', 'attachmentRefs'],
    })
    const scope = threadScope(fields.scope)
    const body = fieldText(fields.body, 'active submission body', refuse)
    const attachmentRefs = attachmentList(fields.attachmentRefs, 'active submission attachments are invalid', refuse)
    const executionMode = 'executionMode' in fields ? cleanChoice(fields.executionMode) : undefined
    const { targetRunId } = await readThread(scope)
    // The same id names the message and the submission, which ties the two records together.
    const submissionId = createId('submission')
    const createdAt = now()
    const message: ThreadMessage = {
      schema: 'assistant-thread-message-v1',
      scope,
      messageId: submissionId,
      role: 'user',
      body,
      source: 'user-input',
      attachmentRefs,
      createdAt,
    }
    // Has to come before the append, because the kept media are part of what is appended.
    const media = await keepMedia(targetRunId, message, context)
    // The cursor is read only now, as the one from the first read may be out of date after the
    // media were kept. This second read also refuses if the thread has no run any more.
    const { submission } = await threadStore.appendActiveSubmission({
      expected: (await readThread(scope)).expected,
      message,
      submission: {
        schema: 'assistant-submission-v1',
        scope,
        submissionId,
        body,
        classification: 'pending',
        state: 'waiting-choice',
        targetRunId,
        ...(executionMode && { executionMode }),
        createdAt,
        updatedAt: createdAt,
      },
      ...(media && { media }),
    })
    return Object.freeze({ status: 'waiting-choice' as const, submission })
  }

  return Object.freeze({ receiveActive })
}
