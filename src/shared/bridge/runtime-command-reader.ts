/*
 * Builds a reader that turns an unknown value into a frozen runtime command or throws. Small field
 * readers are combined into a form for each command type; the returned function picks the form by
 * `type`, and `exact` then checks the keys and runs each field's reader. What a field reader
 * returns goes into the command, so readers may normalize or copy as well as check. The forms are
 * built once for each error code and keep no state between reads.
 */
import { cleanAssistantProviderCanvasCreationContextRecordV1 } from '#shared/assistant/formats/creation-context.ts'
import { cleanChoice } from '#shared/assistant/runtime/execution-modes.ts'
import { normalizeAssistantRuntimeModeV1 } from '#shared/assistant/runtime/risk-policy.ts'
import { MAX_ATTACHMENTS } from '#shared/assistant/runtime/thread-terms.ts'
import { cleanAssistantRuntimeUndoRecoveryProofV1 } from '#shared/assistant/undo/recovery-proofs.ts'
import { frozenJsonClone, plainObjectKeys, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { HEX64_PATTERN } from '#shared/kit/records.ts'
import { canvasScope, runScope, threadScope } from '#shared/kit/runtime-scopes.ts'
import { codePointLength, isOneOf, type UnknownRecord } from '#shared/kit/values.ts'
import { utf8Length } from '#primitives'
import type { AllCommands, RuntimeCommand, RuntimeCommandType } from './assistant-runtime.ts'

// One reader for both sides of the bridge. The page stops a bad command before it is sent; the main process reads it
// again, because it trusts no page.

const MAX_SUMMARY_BYTES = 131_072
/**
 * The limits on the summary and the assets count UTF-8 bytes of their JSON, whereas the body limit
 * counts code points. A body of 100,000 Chinese characters fits, although it takes 300,000 bytes.
 */
const MAX_ASSETS_BYTES = 64_000
const MAX_ASSETS = 4
const MAX_BODY = 100_000
const MAX_PAGE = 200
const MAX_MUTATIONS = 6

/**
 * Returns the value to keep, which may differ from the one given, or throws. A reader that only
 * checks must still return its value, or the field would become undefined.
 */
type Read = (value: unknown) => unknown
type Fields = Readonly<Record<string, Read>>

interface CommandForm {
  readonly required: Fields
  readonly optional?: Fields
}

/** The same reader under another code. */
export function createRuntimeCommandReader(code: string) {
  // Its type `never` lets it stand as the last branch of a conditional, where the other branch
  // gives the value.
  const fail = (text: string): never => {
    throw codedError(code, text)
  }

  // Reads one object level. `snapshotExact` comes first and refuses unknown or missing keys, which
  // is why `fields[key]` can be taken as present. The readers then run over the snapshot's
  // entries, not over the caller's object. Only this level is frozen here; nested values are as
  // their own readers return them.
  function exact({ required, optional = {} }: CommandForm, value: unknown, label: string): UnknownRecord {
    const requiredKeys = Object.keys(required)
    const record = snapshotExact(value, [...requiredKeys, ...Object.keys(optional)], { code, label, requiredKeys })
    const fields = { ...required, ...optional }
    return Object.freeze(Object.fromEntries(Object.entries(record).map(([key, member]) => [key, fields[key]!(member)])))
  }

  // Returns the text untouched: trimming only tests for blankness, so " 画海 " keeps its spaces.
  // `allowEmpty` admits blank text, but never a NUL character or a value that is not a string.
  const text =
    (label: string, max = 160, allowEmpty = false): Read =>
    (value) => {
      const isText = typeof value === 'string' && (allowEmpty || value.trim() !== '') && !value.includes('\0')
      return isText && codePointLength(value) <= max ? value : fail(`${label} is invalid or too long`)
    }
  const hex = (label: string): Read => {
    // The text reader runs first, so a value that is no string or is over 64 long fails as
    // "invalid or too long", and only then does the pattern decide. Capital digits are refused: 64
    // times "A" passes the first check and fails the second.
    const read = text(label, 64)
    return (value) => (HEX64_PATTERN.test(read(value) as string) ? value : fail(`${label} is invalid`))
  }
  // Unlike `text` and `hex`, this and `count` take the whole error message, not a label to build
  // one from.
  const choice =
    (choices: readonly unknown[], text_: string): Read =>
    (value) =>
      isOneOf(value, choices) ? value : fail(text_)
  // Takes whole numbers from 0 to `max`, both included. Numbers written as strings, fractions and
  // NaN are refused.
  const count =
    (max: number, text_: string): Read =>
    (value) =>
      Number.isSafeInteger(value) && (value as number) >= 0 && (value as number) <= max ? value : fail(text_)

  function safeCanvasSummary(value: unknown): unknown {
    // Wrapped in an object with one key so that `snapshotExact` can check a value of any kind.
    // This has to precede `JSON.stringify`: a cycle would make that throw an error without the
    // reader's code, and NaN would silently become null.
    const { summary } = snapshotExact({ summary: value }, ['summary'], { code, label: 'safe Canvas summary' })
    return utf8Length(JSON.stringify(summary)) <= MAX_SUMMARY_BYTES ? summary : fail('safe Canvas summary is too large')
  }

  function referenceAssets(value: unknown): unknown {
    // The number of assets is checked before cloning, so an overlong array costs no copy. The byte
    // limit is measured on the clone, the very value that is passed on.
    if (!Array.isArray(value) || value.length > MAX_ASSETS) return fail('reference assets are invalid')
    const assets = frozenJsonClone(value, code)
    return utf8Length(JSON.stringify(assets)) <= MAX_ASSETS_BYTES ? assets : fail('reference assets are too large')
  }

  function attachmentRefs(value: unknown): unknown {
    if (!Array.isArray(value) || value.length > MAX_ATTACHMENTS) return fail('attachment refs are invalid')
    // `text` is called once and gives one reader for all entries; `map` also passes an index,
    // which that reader ignores.
    return Object.freeze(value.map(text('attachment reference', 512)))
  }

  const json: Read = (value) => frozenJsonClone(value, code)
  // Hands over `fail`, so that a refusal there carries this reader's code.
  const undoRecovery: Read = (value) => cleanAssistantRuntimeUndoRecoveryProofV1(value, fail)
  // Each entry is a field map to be spread into a form. The scopes are not interchangeable: a
  // scope with `runId` is refused where a thread scope is due.
  const scope = { canvas: { scope: canvasScope }, thread: { scope: threadScope }, run: { scope: runScope } }
  const work: Fields = { safeCanvasSummary }
  // Optional, but not merely checked: null is replaced by the default mode, so the command may
  // differ from what was sent.
  const mode: Fields = { assistantModeId: normalizeAssistantRuntimeModeV1 }

  // The part that action and undo results share. `summary` must be present but may be empty,
  // whereas the optional summary of a provider report must not be blank.
  const outcome: Fields = {
    status: text('result status', 96),
    mutationCount: count(Number.MAX_SAFE_INTEGER, 'result mutation count is invalid'),
    summary: text('result summary', 2_000, true),
  }
  const outcomeProof: Fields = {
    executionKey: text('result execution key', 180),
    readbackDigest: hex('result readback digest'),
  }
  const actionResult: Read = (value) =>
    exact(
      {
        required: outcome,
        optional: {
          ...outcomeProof,
          actionId: text('result action id', 180),
          receiptId: text('result receipt id', 180),
          canvasTransactionId: text('result transaction id', 180),
          undoTransactionId: text('result undo transaction id', 180),
          undoRecovery,
        },
      },
      value,
      'action result',
    )
  const undoResult: Read = (value) => exact({ required: outcome, optional: outcomeProof }, value, 'undo result')

  // Shared by protocol, tool, status and mutation count, so the message does not tell which of
  // them was wrong. A count of 6 passes and 7 gives this text.
  const REPORT_INVALID = 'provider Canvas tool report is invalid'
  const providerReport: Read = (value) =>
    exact(
      {
        required: {
          protocol: choice(['assistant-provider-canvas-tool-report-v1'], REPORT_INVALID),
          tool: choice(
            ['tessary_canvas_move_selected', 'tessary_canvas_arrange_selected', 'tessary_canvas_create_node'],
            REPORT_INVALID,
          ),
          status: choice(
            ['verified', 'already-arranged', 'failed', 'rejected', 'cancelled', 'recovery-required'],
            REPORT_INVALID,
          ),
          executionKey: text('provider Canvas execution key', 180),
          intentDigest: hex('provider Canvas intent digest'),
          mutationCount: count(MAX_MUTATIONS, REPORT_INVALID),
        },
        optional: {
          summary: text('provider Canvas result summary', 240),
          readbackDigest: hex('provider Canvas readback digest'),
          receiptId: text('provider Canvas receipt id', 180),
          canvasTransactionId: text('provider Canvas transaction id', 180),
          undoTransactionId: text('provider Canvas undo transaction id', 180),
          undoRecovery,
          continuationContext: cleanAssistantProviderCanvasCreationContextRecordV1,
          code: text('provider Canvas result code', 96),
        },
      },
      value,
      'provider Canvas tool report',
    )

  // Serves as a whole form's required fields and as a base: `confirm-action` spreads it and adds
  // the decision.
  const confirmation: Fields = { ...scope.run, confirmationId: text('confirmation id', 180) }
  const providerAction: Fields = {
    ...scope.run,
    actionRef: text('action reference', 180),
    executionKey: text('execution key', 180),
    intentDigest: hex('intent digest'),
  }
  const thread: CommandForm = { required: scope.thread }
  const run: CommandForm = { required: scope.run }

  // The mapped type demands a form for each command type and admits no others, so a new type fails
  // to compile until it has one. No form lists `type`, because `readRuntimeCommand` adds it.
  const FORMS: { readonly [Type in RuntimeCommandType]: CommandForm } = {
    submit: {
      required: {
        ...scope.thread,
        ...work,
        sourceMessageId: text('source message id'),
        body: text('message body', MAX_BODY),
        attachmentRefs,
      },
      optional: {
        ...mode,
        referenceAssets,
        rootGrantId: text('root grant id', 256),
        executionMode: cleanChoice,
      },
    },
    'choose-submission': {
      required: {
        ...scope.thread,
        ...work,
        submissionId: text('submission id'),
        choice: choice(['steer', 'queued-task', 'new-thread'], 'submission choice is invalid'),
      },
      optional: mode,
    },
    'update-queue': {
      required: {
        ...scope.thread,
        submissionId: text('submission id'),
        command: choice(['cancel', 'move-up', 'move-down'], 'queue command is invalid'),
      },
    },
    'start-next': { required: { ...scope.thread, ...work }, optional: mode },
    'answer-clarification': {
      required: { ...scope.run, ...work, clarificationId: text('clarification id') },
      optional: { ...mode, optionId: text('clarification option id'), text: text('clarification answer', 1_200) },
    },
    'cancel-run': run,
    'resume-run': run,
    'amend-generation': {
      required: confirmation,
      optional: { supplement: text('generation supplement', MAX_BODY), selection: json },
    },
    'refresh-generation-quote': { required: confirmation },
    'amend-material-limit': {
      required: { ...scope.run, pauseId: text('pause id', 180), limitPoints: text('material limit', 32) },
    },
    'confirm-action': {
      required: { ...confirmation, decision: choice(['approve', 'reject'], 'confirmation decision is invalid') },
    },
    'report-action-result': {
      required: { ...scope.run, authorizationId: text('authorization id', 180), result: actionResult },
    },
    'request-undo': run,
    'report-undo-result': {
      required: { ...scope.run, undoTransactionId: text('undo transaction id', 180), result: undoResult },
    },
    'copy-thread': {
      required: { sourceScope: threadScope, targetCanvasScope: canvasScope },
      optional: { throughMessageId: text('message id') },
    },
    'import-legacy': { required: { source: json } },
    'read-run': {
      required: {
        ...scope.run,
        // `count` accepts 0, so zero is refused beforehand with the same message. That leaves 1 to
        // 200.
        limit: (value) =>
          value === 0 ? fail('page limit is invalid') : count(MAX_PAGE, 'page limit is invalid')(value),
      },
      optional: { before: text('page cursor', 1_024) },
    },
    'open-canvas': { required: { canvasScope }, optional: { threadId: text('thread id', 128) } },
    'read-thread': { required: scope.thread, optional: { beforeMessageId: text('message id') } },
    'rename-thread': { required: { ...scope.thread, title: text('thread title', 1_000) } },
    'archive-thread': thread,
    'delete-thread': thread,
    'claim-provider-canvas-tool': { required: providerAction },
    'recover-provider-canvas-tool': { required: providerAction },
    'report-provider-canvas-tool': { required: { ...providerAction, report: providerReport } },
    'release-provider-canvas-tool-claim': {
      required: { ...scope.run, actionRef: text('action reference', 180) },
    },
  }

  return function readRuntimeCommand(value: unknown): RuntimeCommand {
    const label = 'assistant runtime request'
    // Has to come before `type` is read, since reading a property of null or undefined would throw
    // an error without the reader's code.
    plainObjectKeys(value, code, label)
    const { type } = value as UnknownRecord
    // `Object.hasOwn` keeps inherited names out: a plain lookup of "toString" would find a
    // function and take it for a form.
    if (typeof type !== 'string' || !Object.hasOwn(FORMS, type)) return fail('command type is invalid')
    const { required, optional } = FORMS[type as keyof AllCommands]
    // `type` has been checked already, so its reader just returns it, but it must be in the form
    // or `exact` would refuse it as an unknown key. A form without optional fields leaves that key
    // out, and `exact` falls back to an empty map.
    const form = { required: { type: (kind: unknown) => kind, ...required }, ...(optional && { optional }) }
    return exact(form, value, label) as RuntimeCommand
  }
}
