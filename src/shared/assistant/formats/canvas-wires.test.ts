/*
 * Feeds records to the cleaners of the messages about a canvas and pins which come back unchanged
 * and which are refused, and with what error code. Simple messages go through one helper that
 * alters a valid base record, so a refusal can be traced to the fields a case names. Captures and
 * provider answers have runners of their own, because a capture is wrapped in a request and an
 * answer is judged against the command it replies to. The fixtures are shared and spread into new
 * records, so a changed fixture reaches many groups at once.
 */
import { describe, expect, it, test } from 'vitest'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { clean as cleanAttention } from './canvas-attention.ts'
import { CANVAS_OPERATION_KINDS, operationKindOf, wireOperationOf } from './canvas-operations.ts'
import {
  cleanAssistantCanvasQueryCaptureEventV2 as cleanCaptureEvent,
  cleanAssistantCanvasQueryCaptureResponseV2 as cleanCaptureAnswer,
} from './capture-events.ts'
import { cleanMainCanvasClaim, cleanMainCanvasRequest, cleanMainCanvasResponse } from './main-canvas-wire.ts'
import {
  cleanAssistantCanvasMutationPlanReadbackRequestV2 as cleanPlanReadback,
  cleanAssistantCanvasMutationReadbackRequestV2 as cleanReadback,
} from './mutation-readback.ts'
import { cleanCanvasNavigationSaveRequest, cleanCanvasNavigationSaveResponse } from './navigation-save.ts'
import {
  canvasScopeBindingIdentityV1,
  cleanAssistantProviderCanvasCommandV2 as cleanCommand,
  cleanAssistantProviderCanvasResponseV2 as cleanAnswer,
  COMMAND_SCHEMA,
} from './provider-canvas.ts'
import { copyAssistantCanvasWireData } from './wire-data.ts'

const HEX = 'a'.repeat(64)
/**
 * Builds a reference of the form kind, hyphen and 48 digits; another digit gives a second valid
 * reference of the same kind.
 */
const ref = (kind: string, digit = 'a') => `${kind}-${digit.repeat(48)}`
const CANVAS = { workspaceId: 'w', projectId: 'p', canvasId: 'c', workflowScopeKey: 'k' }
/**
 * The canvas scope plus thread and run. Cases below rely on the difference: some messages want the
 * wide scope and refuse the narrow one, or the reverse.
 */
const RUN = { ...CANVAS, threadId: 't', runId: 'r' }

/** Each case is a record with some fields changed; `undefined` takes a field away. */
function table(
  clean: (value: unknown) => unknown,
  code: string,
  base: UnknownRecord,
  cases: [UnknownRecord, boolean][],
) {
  it.each(cases)('%j', (fields, isValid) => {
    // A field set to `undefined` would still be a key of the record, so it is filtered out to test
    // a field that is truly absent.
    const changed = Object.entries({ ...base, ...fields }).filter(([, value]) => value !== undefined)
    const record = Object.fromEntries(changed)
    // The pattern is anchored at both ends, so an error with a longer message or another code does
    // not count as the expected refusal.
    if (isValid) expect(clean(record)).toEqual(record)
    else expect(() => clean(record)).toThrow(new RegExp(`^${code}$`))
  })
}

// The suffix is what sets writing operations apart on the wire: "create" travels as
// "create-commit", so the bare name "create" leads back to no kind. The count of six has to change
// whenever a writing kind is added.
test('every writing operation travels under a name of its own', () => {
  const names = CANVAS_OPERATION_KINDS.map(wireOperationOf)
  expect(names.filter((name) => name.endsWith('-commit'))).toHaveLength(6)
  expect(names.map(operationKindOf)).toEqual(CANVAS_OPERATION_KINDS)
  expect(operationKindOf('create')).toBeUndefined()
})

test('the wire carries 20,000 items and 24 levels, and no more', () => {
  // nested(24) is 24 lists around a 1, so nested(25) goes exactly one level over the limit.
  const nested = (depth: number): unknown => (depth === 0 ? 1 : [nested(depth - 1)])
  expect(copyAssistantCanvasWireData(nested(24))).toEqual(nested(24))
  // One value too deep, one with 20,001 items and one text of 8 MiB: each breaks a different
  // bound, and all end in the same code.
  const refused = [nested(25), Array.from({ length: 20_001 }, () => 1), 'x'.repeat(8 * 1024 * 1024)]
  for (const value of refused) {
    expect(() => copyAssistantCanvasWireData(value)).toThrow(/^ASSISTANT_CANVAS_QUERY_CAPTURE_WIRE_V2_INVALID$/)
  }
})

describe('a request to the page', () => {
  // A valid "context" request, which carries a null payload. The cases show that the payload
  // depends on the operation: "save" with this null is refused, and "create" fails because only
  // its "-commit" name may travel.
  const request = { requestId: 'r', operation: 'context', scope: RUN, sourceDigest: HEX, payload: null }
  table(cleanMainCanvasRequest, 'ASSISTANT_MAIN_CANVAS_WIRE_INVALID', request, [
    [{}, true],
    [{ operation: 'create-commit', payload: { kind: 'text' } }, true],
    [{ operation: 'create', payload: {} }, false],
    [{ operation: 'save' }, false],
    [{ scope: { ...RUN, runId: 'a/b' } }, false],
    [{ scope: { ...RUN, runId: 'x'.repeat(129) } }, false],
    [{ sourceDigest: HEX.toUpperCase() }, false],
    [{ extra: 1 }, false],
  ])
})

describe('the page’s answer', () => {
  // A successful answer must have a payload, even if it is null, and a failed one must have none.
  // A failure may give a reason, but not just any text: "WRITE_CLAIM_REJECTED" passes and "OTHER"
  // does not.
  const answer = { schema: 'assistant-main-canvas-response-v1', requestId: 'r', ok: true, payload: null }
  table(cleanMainCanvasResponse, 'ASSISTANT_MAIN_CANVAS_WIRE_INVALID', answer, [
    [{}, true],
    [{ payload: undefined }, false],
    [{ ok: false }, false],
    [{ ok: false, payload: undefined }, true],
    [{ ok: false, payload: undefined, reasonCode: 'WRITE_CLAIM_REJECTED' }, true],
    [{ ok: false, payload: undefined, reasonCode: 'OTHER' }, false],
  ])
  // The flag is accepted as true and refused as false, so a sender that does not want it cannot
  // spell that out.
  table(cleanMainCanvasClaim, 'ASSISTANT_MAIN_CANVAS_WIRE_INVALID', { requestId: 'r', sourceDigest: HEX }, [
    [{ verifyOnly: true }, true],
    [{ verifyOnly: false }, false],
  ])
})

// The scope, digest and capture id recur in the payload of each phase, next to those of the
// request around it.
describe('a query capture', () => {
  const identity = { scope: RUN, sourceDigest: HEX, captureId: 'c' }
  // Wraps the payload in a valid request, so that it is checked on the path real requests take,
  // and hands back only the payload. The request around it stays the same for every case, which
  // leaves the payload as the one cause of a refusal.
  const clean = (payload: unknown) =>
    cleanMainCanvasRequest({ requestId: 'r', operation: 'query-capture', scope: RUN, sourceDigest: HEX, payload })
      .payload
  const queryScope = {
    workspaceRef: ref('workspace'),
    projectRef: ref('project'),
    canvasRef: ref('canvas'),
    threadRef: ref('thread'),
    runRef: ref('run'),
  }
  // Lives exactly 300,000 after it was read, the longest that passes: 300,005 is accepted and
  // 300,006 refused. An expiry equal to `readAt` is refused as well.
  const begin = { ...identity, queryScope, readAt: 5, expiresAt: 300_005 }
  const node = { kind: 'node', privateId: 'n', ref: ref('node') }
  // The private id of a port has two parts with a NUL character between them; the case that cuts
  // it down to "n" is refused.
  const port = { kind: 'port', privateId: 'n\0out', ref: ref('port') }
  // One target more than allowed. `slice(1)` leaves 256, which pass, while all 257 fail. The
  // padded index makes every reference different, so the refusal is due to the count and not to
  // duplicates.
  const targets = Array.from({ length: 257 }, (_, index) => ({
    kind: 'node',
    queryRef: `node-${String(index).padStart(48, '0')}`,
  }))

  // The "complete" cases with two nodes show that private ids and references pair up one to one:
  // neither one reference for "n" and "m" nor two references for "n" is accepted. In the "detail"
  // case with another run, the scope no longer equals that of the request around it.
  it.each<[string, object, boolean]>([
    ['begin', begin, true],
    ['begin', { ...begin, expiresAt: 300_006 }, false],
    ['begin', { ...begin, expiresAt: 5 }, false],
    ['complete', { ...identity, references: [node, port] }, true],
    ['complete', { ...identity, references: [{ ...port, privateId: 'n' }] }, false],
    ['complete', { ...identity, references: [node, { ...node, privateId: 'm' }] }, false],
    ['complete', { ...identity, references: [node, { ...node, ref: ref('node', 'b') }] }, false],
    ['detail', { ...identity, nodeRef: ref('node') }, true],
    ['detail', { ...identity, nodeRef: ref('node'), scope: { ...RUN, runId: 'other' } }, false],
    ['graph-facts', { ...identity, targets: targets.slice(1) }, true],
    ['graph-facts', { ...identity, targets }, false],
    ['release', identity, true],
  ])('%s %#', (phase, request, isValid) => {
    // A bad payload has a code of its own, different from the one for a bad request around it.
    if (isValid) expect(clean({ phase, request })).toEqual({ phase, request })
    else expect(() => clean({ phase, request })).toThrow(/^ASSISTANT_MAIN_QUERY_WIRE_INVALID$/)
  })
})

describe('the capture for a cloud run', () => {
  const code = 'ASSISTANT_CANVAS_QUERY_CAPTURE_WIRE_V2_INVALID'
  // The capture id stands both outside and inside the payload, and the two must agree: changing
  // only the outer one to "other" is refused. A release passes with a null payload and fails with
  // this record.
  const validate = { phase: 'validate', captureId: 'c', payload: { identity: {}, captureId: 'c' } }
  table(cleanCaptureEvent, code, validate, [
    [{}, true],
    [{ captureId: 'other' }, false],
    [{ phase: 'release' }, false],
    [{ phase: 'release', payload: null }, true],
  ])
  // The inner values are empty records on purpose, because the cleaner looks at the keys of the
  // payload and at its capture id, not into the rest.
  const facts = { schema: 's', identity: {}, captureId: 'c', source: {}, safeSummary: {}, creationContext: {} }
  // The media facts are the one extra key that "complete" tolerates. A "validate" answer cannot
  // say `current: false`; it says no with `ok: false` and no payload. Nothing answers a release,
  // so that phase is refused here even as a failure.
  table(cleanCaptureAnswer, code, { phase: 'complete', captureId: 'c', ok: true, payload: facts }, [
    [{ payload: { ...facts, mediaCatalogFacts: {} } }, true],
    [{ payload: { ...facts, more: {} } }, false],
    [{ phase: 'validate', payload: { identity: {}, captureId: 'c', current: false } }, false],
    [{ phase: 'validate', ok: false, payload: undefined }, true],
    [{ phase: 'release', ok: false, payload: undefined }, false],
  ])
})

// The time limit is a whole number: 30,000 passes, while 99 and 100.5 do not. The scope is that of
// the canvas with an optional workflow, so one that also names a thread and a run is refused.
describe('saving before the user leaves', () => {
  table(
    cleanCanvasNavigationSaveRequest,
    'CANVAS_NAVIGATION_SAVE_WIRE_INVALID',
    { requestId: 'r', scope: CANVAS, timeoutMs: 100 },
    [
      [{ scope: { ...CANVAS, workflowId: 'f' }, timeoutMs: 30_000 }, true],
      [{ timeoutMs: 99 }, false],
      [{ timeoutMs: 100.5 }, false],
      [{ scope: RUN }, false],
    ],
  )
  // The flag must be a real boolean; the text "true" is not converted.
  table(cleanCanvasNavigationSaveResponse, 'CANVAS_NAVIGATION_SAVE_WIRE_INVALID', { requestId: 'r', saved: true }, [
    [{}, true],
    [{ saved: 'true' }, false],
  ])
})

describe('a readback', () => {
  // Serves both readbacks, which differ in one field: the one for a plan refuses `nodeIdentity`,
  // and the other cannot do without it.
  const request = {
    scope: RUN,
    actionRef: 'a',
    executionKey: 'e',
    intentDigest: HEX,
    actionGrantDigest: HEX,
    receiptId: 'r',
    canvasTransactionId: 't',
  }
  const code = 'ASSISTANT_CANVAS_MUTATION_READBACK_V2_INVALID'
  // The character in the first case takes two UTF-16 units and four UTF-8 bytes, so 128 of them
  // are 256 units and 512 bytes. That they pass shows that the limit on an id counts code points.
  // White space at the end of an id is refused, not trimmed.
  table(cleanPlanReadback, code, request, [
    [{ scope: { ...RUN, runId: '𠀀'.repeat(128) } }, true],
    [{ scope: { ...RUN, runId: 'r ' } }, false],
    [{ nodeIdentity: 'n' }, false],
  ])
  table(cleanReadback, code, request, [
    [{ nodeIdentity: 'n' }, true],
    [{}, false],
  ])
})

// "adding-rows" is a phase of writing, so the row passes as "writing" and fails as "reading".
// Without any activities the same row has nothing to stand on and is refused.
test('attention goes to the nodes of current activities, each once', () => {
  const activityId = `main-activity-${'a'.repeat(32)}`
  const row = { activityId, nodeId: 'n', kind: 'writing', userInteractionRevision: null }
  const activities = [{ id: activityId, phase: 'adding-rows' }]
  expect(cleanAttention([row], activities)).toEqual([row])
  const refused = [[row, row], [{ ...row, kind: 'reading' }], [{ ...row, userInteractionRevision: -1 }]]
  for (const rows of refused) expect(() => cleanAttention(rows, activities)).toThrow('MAIN_CANVAS_ATTENTION_INVALID')
  expect(() => cleanAttention([row], [])).toThrow('MAIN_CANVAS_ATTENTION_INVALID')
})

describe('a change that a cloud run planned', () => {
  const identity = { scope: RUN, actionRef: 'a', executionKey: 'e', intentDigest: HEX, actionGrantDigest: HEX }
  const command = (type: string, more = {}) => ({ schema: COMMAND_SCHEMA, type, ...identity, ...more })
  // Claim and recovery carry the identity and nothing else; only a report brings a `report` along.
  const [claim, recover] = ['claim-provider-canvas-tool-v2', 'recover-provider-canvas-tool-v2'].map((type) =>
    command(type),
  )
  const inner = { protocol: 'assistant-provider-canvas-generation-control-v2' }
  // Repeats the grant digest of the command, and the two must be equal.
  const envelope = { protocol: 'assistant-provider-canvas-tool-report-v2', actionGrantDigest: HEX, claimId: 'c' }
  const report = command('report-provider-canvas-tool-v2', { report: { ...envelope, report: inner } })
  // What the command calls `intentDigest` comes back in a claimed record as `planDigest`, so the
  // digest is renamed here and the rest of the identity is kept.
  const { intentDigest: planDigest, ...named } = identity
  // The intent holds 300,000 characters, which pass under this schema. The case "a small record
  // with much text" changes just the schema to that of a focus, and the same content is refused.
  const claimed = {
    schema: 'assistant-provider-canvas-mutation-claimed-v2',
    status: 'dispatch',
    ...named,
    planDigest,
    requestId: 'q',
    providerRunId: 'p',
    modelCallRef: 'm',
    toolCallId: 't',
    requestSequence: 1,
    claimId: 'c',
    primitiveIntentDigest: HEX,
    intent: { text: 'x'.repeat(300_000) },
  }
  // Without a result the key is left out entirely, not set to `undefined`.
  const state = (status: string, result?: object) => ({ status, reference: identity, ...(result && { result }) })
  // A verified result with no changes passes with this summary; with "好了" in its place it is
  // refused.
  const focused = { status: 'verified', mutationCount: 0, summary: '已发起节点定位，未修改画布内容' }

  it('is asked for with exactly what its command needs', () => {
    expect(cleanCommand(report)).toEqual(report)
    const { report: _report, ...unreported } = report as UnknownRecord
    // Valid in itself, but its envelope names another grant than the command does.
    const foreign = { ...report, report: { ...envelope, actionGrantDigest: 'b'.repeat(64), report: inner } }
    for (const wrong of [unreported, { ...claim, report: {} }, foreign]) {
      expect(() => cleanCommand(wrong)).toThrow('ASSISTANT_PROVIDER_CANVAS_COMMAND_V2_INVALID')
    }
  })

  // Each answer is judged together with the command it replies to. The same dispatch passes for a
  // claim and fails for a recovery, and a plan digest other than the intent digest of the command
  // fails too. For a failure, status and reason class have to match: "conflict" goes with
  // "canvas-v2-conflict" and not with "canvas-v2-invalid".
  it.each<[string, object, unknown, boolean]>([
    ['a dispatch for a claim', { ok: true, result: claimed }, claim, true],
    ['a dispatch for a recovery', { ok: true, result: claimed }, recover, false],
    ['another plan', { ok: true, result: { ...claimed, planDigest: 'b'.repeat(64) } }, claim, false],
    [
      'a small record with much text',
      { ok: true, result: { ...claimed, schema: 'assistant-provider-canvas-focus-claimed-v2' } },
      claim,
      false,
    ],
    ['a failure', { ok: false, status: 'conflict', reasonClass: 'canvas-v2-conflict' }, claim, true],
    ['a failure of two minds', { ok: false, status: 'conflict', reasonClass: 'canvas-v2-invalid' }, claim, false],
    ['a focus that changed nothing', { ok: true, result: state('reported', focused) }, report, true],
    ['an empty change', { ok: true, result: state('reported', { ...focused, summary: '好了' }) }, report, false],
    ['a verified doubt', { ok: true, result: state('recovery-required', focused) }, report, false],
    ['an open state for a report', { ok: true, result: state('prepared') }, report, false],
  ])('is answered: %s', (_, answer, asked, isValid) => {
    if (isValid) expect(cleanAnswer(answer, asked)).toEqual(answer)
    else expect(() => cleanAnswer(answer, asked)).toThrow(/^ASSISTANT_PROVIDER_CANVAS_COMMAND_V2_INVALID$/)
  })

  // Thread and run drop out, so two runs on one canvas get the same identity. A missing workflow
  // becomes an explicit null.
  it('is bound to its canvas and not to its run', () => {
    expect(canvasScopeBindingIdentityV1(RUN)).toEqual({ ...CANVAS, workflowId: null })
  })
})
