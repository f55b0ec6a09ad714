/*
 * Gives an existing tool one more `kind`, `attachment`, whose calls bring back the original of an
 * attachment from an earlier message. The wrapper from `withMediaReads` first looks for a medium
 * that the call has already taken; failing that, `capture` locates the reference in the thread and
 * has the store record the original. Calls of other kinds go to the tool itself.
 */
import type { MediaKind } from '#shared/canvas/types.ts'
import { canonicalJson, type JsonObject } from '#shared/kit/canonical-json.ts'
import { asList, asRecord } from '#shared/kit/values.ts'
import type { MediaHistoryMethods, MediaSourceMethods } from '../../records/harness/media-methods.ts'
import { type CatalogEntry, entries } from '../../records/media/history-references.ts'
import { valid } from '../../records/media/history-reads.ts'
import type { ToolMediaSource } from '../../records/media/types.ts'
import type { AssistantRun } from '../../records/runs/types.ts'
import type { HarnessToolDefinition } from '../../records/tools/types.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { RuntimeStore } from '../../store/types.ts'
import { withRunCursor } from '../kernel/journal-port.ts'
import { createMediaReadFinder, type MediaReadNeeds, withArgumentForm, withMediaReads } from './media-read-tool.ts'

export interface HistoryAttachmentOptions extends MediaReadNeeds {
  readonly tool: HarnessToolDefinition
  /** What a tool may show the run's model. */
  readonly nativeMediaTypes: readonly MediaKind[]
  readonly runtimeStore: {
    readonly runStore: Pick<MediaSourceMethods, 'readHarnessMediaSources'> &
      Pick<MediaHistoryMethods, 'captureHarnessHistoricalMediaSource'> & {
        readonly getRun: (input: { readonly scope: MediaReadNeeds['scope'] }) => Promise<AssistantRun | null>
      }
    readonly threadStore: Pick<RuntimeStore['threadStore'], 'readMessages'>
  }
  readonly clock: () => number
}

/**
 * Sets the size of one page, not the reach of the search: `locate` goes on until no cursor is
 * left.
 */
const PAGE_SIZE = 500
const GUIDE = 'kind=attachment读取历史附件目录中的原件，须传该目录给出的reference；原件会作为本工具结果供当前模型理解。'
const UNKNOWN = '这个历史附件引用不在当前任务的目录中，本次没有读取任何原件。请使用目录中给出的reference。'
const MISSING = '这份历史附件的原件已无法读取。可依据原有文字继续，或请用户重新提供。'

/**
 * The prefix lets the message through as a public reason code in `withMediaReads`, and its ending
 * selects the text in `explain`. Changing either changes what the model is told.
 */
function fail(reason: 'REFERENCE_UNKNOWN' | 'ORIGINAL_UNAVAILABLE'): never {
  throw new Error(`HARNESS_HISTORY_ATTACHMENT_${reason}`)
}

/** `canvas_read_graph` brings the original of an earlier message's attachment when the model asks for it. */
export function withHistoryAttachment(options: HistoryAttachmentOptions): HarnessToolDefinition {
  const { tool, scope, runtimeStore, nativeMediaTypes, clock } = options
  const { runStore, threadStore } = runtimeStore

  /** References are made of what they name, so the entry is found by making them again. */
  async function locate(reference: unknown): Promise<CatalogEntry> {
    // The run's digest goes into every rebuilt entry, so a missing run fails as an unknown
    // reference before a page is read.
    const { runDigest } = (await runStore.getRun({ scope })) ?? fail('REFERENCE_UNKNOWN')
    let before: string | undefined
    do {
      // `before` is left out of the first question and afterwards carries the cursor of the page
      // just read.
      const question = { scope: threadScopeOf(scope), limit: PAGE_SIZE, ...(before !== undefined && { before }) }
      const { items, nextCursor } = await threadStore.readMessages(question)
      const offers = items.flatMap((message) => entries(message, runDigest, nativeMediaTypes))
      const entry = offers.find(({ item }) => item.reference === reference)
      if (entry) return entry
      before = nextCursor
    } while (before !== undefined)
    return fail('REFERENCE_UNKNOWN')
  }

  const { properties } = tool.parameters
  const { kind } = asRecord(properties)
  // The tool's own kinds keep their places and the new one comes last: `[a, b]` becomes `[a, b,
  // attachment]`.
  const kinds = { ...asRecord(kind), enum: [...asList(asRecord(kind).enum), 'attachment'] }
  // The new form admits `kind` and `reference` and nothing beside them, so an attachment call
  // cannot carry options of the other kinds.
  const parameters = withArgumentForm(
    { ...tool.parameters, properties: { ...asRecord(properties), kind: kinds } } as JsonObject,
    'reference',
    { type: 'string', pattern: '^history-media-[a-f0-9]{64}$' },
    { required: ['kind', 'reference'], maxProperties: 2, properties: { kind: { enum: ['attachment'] } } },
  )

  return withMediaReads(
    tool,
    { description: `${tool.description}${GUIDE}`, parameters },
    {
      code: 'HARNESS_HISTORY_ATTACHMENT',
      asks: valid,
      isValid: valid,
      find: createMediaReadFinder({ runStore }),
      // All other reasons share the second text, a stop or a failed store call included.
      explain: (reason) => (reason.endsWith('REFERENCE_UNKNOWN') ? UNKNOWN : MISSING),
      async capture(source, { call }) {
        // The message id and digest come from the entry that was found; the call's own arguments
        // serve just to find it.
        const { messageId, attachmentRefDigest } = (await locate(call.args.reference)).origin
        const question = { scope, messageId, attachmentRefDigest, toolSourceJson: canonicalJson(source) }
        // The clock is read inside the callback, so the time is that of the capture and not of the
        // wait before it.
        const capture = () => runStore.captureHarnessHistoricalMediaSource({ ...question, now: clock() })
        const answer = await withRunCursor(capture)
        return answer.found ? (JSON.parse(answer.sourceJson) as ToolMediaSource) : fail('ORIGINAL_UNAVAILABLE')
      },
    },
    options,
  )
}
