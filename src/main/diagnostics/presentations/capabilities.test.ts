/*
 * Drives the table of presentation tokens with a hand-set clock, pages that are plain objects and
 * a recorder that collects events or throws. pageWithToken makes a page with one token and hands
 * out the state through which a case moves time, ends the page or breaks the recorder. send leaves
 * the clock where it put it, so the order of calls within a case matters. The last cases cover the
 * limits on tokens and the leases that get none.
 */
import { describe, expect, it } from 'vitest'
import { createGenerationPresentationDiagnostics, type PresentationIssue } from './capabilities.ts'

const DIGEST = 'ab'.repeat(32)
const APPLIED = { stage: 'runtime-applied', contentChanged: true }
const CONFIRMED = { stage: 'presentation-confirmed', sourceIdentityMatched: true }
const FAILED = { stage: 'presentation-failed' }

/**
 * A sound project lease for page 7: ownerId must be the page's id as text, and a project needs a
 * rootIdentity and an empty canvasIdentity. The capitals of the digest must be lowered, and the
 * blank at the end of rootPath must survive.
 */
const lease = (fields: object = {}): PresentationIssue => ({
  authorityEpochAtIssue: 1,
  canvasIdentity: '',
  commitLeaseId: 'lease',
  executionRequestId: 'request',
  generationAttemptId: 'attempt',
  kind: 'project',
  locatorKey: 'project:/p:a',
  nodeId: 'node',
  ownerId: '7',
  primaryAssetDigest: DIGEST.toUpperCase(),
  rootIdentity: '1:2',
  rootPath: '/p ',
  storageIdentity: '1:2',
  taskId: 'task',
  workflowIdentity: { fileName: 'a', workflowId: 'w' },
  workflowScopeKey: 'scope',
  ...fields,
})

function pageWithToken() {
  const events: unknown[] = []
  const state = { time: 0, isCurrent: true, recorderFails: false, isDestroyed: false }
  const sender = (id: number) => ({ id, on: () => () => {}, isDestroyed: () => state.isDestroyed })
  const page = sender(7)
  const table = createGenerationPresentationDiagnostics({
    now: () => state.time,
    isAuthorityCurrent: () => state.isCurrent,
    recordGenerationEvent(_binding, event) {
      // Thrown before the push, so a refused report leaves nothing in events.
      if (state.recorderFails) throw new Error('full')
      events.push(event)
    },
  })
  const { presentationToken: token } = table.issue(page, lease())
  // A time given here stays for later sends. The blanks around the token show that report trims
  // it.
  const send = (report: object, time = state.time) => {
    state.time = time
    const answer = table.report(page, ` ${token} `, report)
    return answer.ok ? answer : answer.errorCode.replace('PRESENTATION_', '')
  }
  return { table, page, sender, token, state, events, send }
}

describe('a page reports a delivered picture', () => {
  it('as applied and then as shown, each once', () => {
    const { send, events, table, page, token } = pageWithToken()
    expect(table.bindingFor(page, token)).toMatchObject({
      primaryAssetDigest: DIGEST,
      rootPath: '/p ',
      expectedSourceIdentity: `8:verified|64:${DIGEST}|16:image-preview-v1`,
    })
    // Applied at 5, the window of 30 000 ms ends at 30 005. The repeat at 6 must give the very
    // same object, not an end counted from 6.
    const receipt = send(APPLIED, 5)
    expect(receipt).toEqual({ ok: true, presentationWindowExpiresAt: 30_005, stage: 'runtime-applied' })
    expect(send(APPLIED, 6)).toBe(receipt)
    expect(send({ stage: 'runtime-applied', contentChanged: false })).toBe('REPORT_CONFLICT')
    expect(send({ stage: 'runtime-rejected' })).toBe('STAGE_OUT_OF_ORDER')
    // Exactly 30 005 is still in time. After that a new stage is refused, but a repeated one still
    // gets its old receipt, because repeats are looked up first.
    expect(send(CONFIRMED, 30_005)).toEqual({ ok: true, stage: 'presentation-confirmed' })
    expect([send(FAILED), send(APPLIED)]).toEqual(['ALREADY_TERMINAL', receipt])
    expect(events).toEqual([
      { stage: 'runtime-applied', status: 'succeeded', reasonCode: 'RUNTIME_APPLIED', contentChanged: true },
      {
        stage: 'presentation-confirmed',
        status: 'succeeded',
        reasonCode: 'PRESENTATION_CONFIRMED',
        sourceIdentityMatched: true,
      },
    ])
  })

  // The first row is well formed and fails on order alone; the others are turned down by
  // readReport before the order is looked at.
  it.each<[object, string]>([
    [CONFIRMED, 'STAGE_OUT_OF_ORDER'],
    [{ stage: 'presentation-confirmed' }, 'SOURCE_IDENTITY_MISMATCH'],
    [{ stage: 'painted' }, 'REPORT_INVALID'],
    [{ ...APPLIED, prompt: '' }, 'REPORT_INVALID'],
    [{ ...APPLIED, contentChanged: 1 }, 'REPORT_INVALID'],
    [{ ...APPLIED, sourceIdentityMatched: true }, 'REPORT_INVALID'],
    [{ ...FAILED, contentChanged: true }, 'REPORT_INVALID'],
  ])('but %j at first is refused', (report, code) => {
    const { send, events } = pageWithToken()
    expect([send(report), events]).toEqual([code, []])
  })

  it('in time', () => {
    const { send, table } = pageWithToken()
    send(APPLIED)
    // The window ends at 30 000, so 30 001 is too late. At 600 000 the token itself is over: the
    // first send removes it, and the second finds nothing.
    expect(send(CONFIRMED, 30_001)).toBe('WINDOW_EXPIRED')
    expect([send(APPLIED, 600_000), send(APPLIED), table.size()]).toEqual([
      'CAPABILITY_EXPIRED',
      'CAPABILITY_INVALID',
      0,
    ])
  })

  it('again after a report that could not be kept', () => {
    const { send, state } = pageWithToken()
    state.recorderFails = true
    expect(send(APPLIED)).toBe('DIAGNOSTICS_UNAVAILABLE')
    state.recorderFails = false
    expect(send(APPLIED)).toMatchObject({ ok: true })
    // Authority is asked before stored receipts are looked up, so even a repeat of an accepted
    // report is refused.
    state.isCurrent = false
    expect(send(APPLIED)).toBe('AUTHORITY_STALE')
  })

  it('of its own, while it lives', () => {
    const { table, page, sender, token, state, send } = pageWithToken()
    expect(table.report(sender(8), token, APPLIED)).toEqual({
      errorCode: 'PRESENTATION_CAPABILITY_OWNER_MISMATCH',
      ok: false,
    })
    expect(table.bindingFor(sender(8), token)).toBeUndefined()
    // With a second token, size 0 shows that a report from a destroyed page removes every token of
    // that page.
    table.issue(page, lease())
    state.isDestroyed = true
    expect([send(APPLIED), table.size()]).toEqual(['CAPABILITY_INVALID', 0])
  })
})

it('issues at most 64 tokens to a page and 512 in all, not counting those that have expired', () => {
  const { table, page, sender, state } = pageWithToken()
  const fill = (id: number) => {
    for (let count = 0; count < 64; count += 1) table.issue(sender(id), lease({ ownerId: String(id) }))
  }
  // pageWithToken has issued one, so counting from 1 brings the page to 64. Pages 8 to 14 add 7 ×
  // 64 = 448, which makes 512, and page 20 then fails on the total though it holds none.
  for (let count = 1; count < 64; count += 1) table.issue(page, lease())
  expect(() => table.issue(page, lease())).toThrow('capacity is exhausted')
  for (let id = 8; id < 15; id += 1) fill(id)
  expect(() => table.issue(sender(20), lease({ ownerId: '20' }))).toThrow('capacity is exhausted')
  // The 512 tokens were issued at 0 and are over now; the next issue sweeps them before it counts,
  // which leaves one.
  state.time = 600_000
  table.issue(page, lease())
  expect([table.size(), table.revokeSender(page), table.size()]).toEqual([1, 1, 0])
})

// Each row spoils one thing in a sound lease. An unsupported field is refused by its name, even
// when its value is empty.
it.each<[string, object, string]>([
  ['a project with a personal canvas', { canvasIdentity: 'c' }, 'incomplete or inconsistent'],
  ['another page', { ownerId: '8' }, 'incomplete or inconsistent'],
  ['half a digest', { primaryAssetDigest: 'ab' }, 'incomplete or inconsistent'],
  ['no task', { taskId: ' ' }, 'incomplete or inconsistent'],
  ['a prompt', { prompt: '' }, 'unsupported field'],
  [
    'a place with more fields',
    { workflowIdentity: { fileName: 'a', workflowId: 'w', title: '' } },
    'unsupported field',
  ],
])('issues no token for %s', (_what, fields, failure) => {
  const { table, page } = pageWithToken()
  expect(() => table.issue(page, lease(fields))).toThrow(failure)
})
