/*
 * Runs the driver against the in-memory main process and checks that a change is made at most once
 * and reported as verified only when the saved file holds it. A plan builds an intent from an open
 * page and wraps it in the payload that the main process hands out on a claim. Mishaps, failing
 * saves and a second page then interrupt the path from claim to save to report, and the tests
 * compare the file's texts with the recorded reports. Views are tested apart, since they change
 * nothing in the file.
 */
import { describe, expect, it, vi } from 'vitest'
import { findCreation } from '#shared/assistant/plans/creation-readback.ts'
import { createAssistantCanvasMutationProofV2 } from '#shared/assistant/plans/mutation-proof.ts'
import { DIGEST_PORTS } from '#shared/assistant/plans/plan-checks.ts'
import type { MutationIntent } from '#shared/assistant/plans/types.ts'
import { testNode } from '#shared/canvas/testing.ts'
import { canonicalJson, digest } from '#shared/kit/canonical-json.ts'
import { asRecord, type UnknownRecord } from '#shared/kit/values.ts'
import { nodeIntent, rewriteIntent, tableIntent } from '../gateway/changes/testing.ts'
import { openMain, type StoredAction } from './testing.ts'

type Main = ReturnType<typeof openMain>
type Page = ReturnType<Main['openPage']>
type Plan = (page: Page) => StoredAction

/**
 * Used on the main process's side to work out the facts from the file again, independently of the
 * page's report.
 */
const proof = createAssistantCanvasMutationProofV2(DIGEST_PORTS)

/** The saved node is the one that the report describes. */
const isCreated: NonNullable<StoredAction['isSaved']> = (file, report) => {
  // The report's receipt id leads to the receipt in the file, and its proposal and execution key
  // lead to the created node. The digest is then computed afresh from that node, so a report
  // cannot pass on its own figures.
  const { createdNodeEvidence: evidence, receiptId, undoRecovery } = report as Record<string, UnknownRecord>
  const nodeIdentity = evidence!.nodeIdentity as string
  const receipt = file.assistantTaskLedger!.executionReceipts!.find(({ id }) => id === (receiptId as unknown))!
  const { node } = findCreation(file, {
    actionId: receipt.proposalId,
    executionKey: receipt.executionKey,
    nodeIdentity,
  })!
  const { data, id, position, style, type } = node
  // A missing style counts as null, so the digest's input has the same members with or without
  // one.
  const nodeDigest = digest('assistant-canvas-created-node-v1', { data, id, position, style: style ?? null, type })
  return evidence!.nodeDigest === nodeDigest && undoRecovery!.postStateDigest === nodeDigest
}

const newNode: Plan = (page) => {
  const intent = nodeIntent(page)
  // Here the intent lies inside `execution`; the table and text payloads carry it directly.
  const payload = { schema: 'assistant-provider-canvas-basic-claimed-v2', reference: {}, execution: { intent } }
  return { payload, primitiveIntentDigest: intent.intentDigest, isSaved: isCreated }
}
const newTable: Plan = (page) => {
  const intent = tableIntent(page, { title: '镜头', columns: [{ label: '画面' }], rows: [['海']] })
  const payload = { schema: 'assistant-provider-canvas-table-claimed-v2', intent }
  return { payload, primitiveIntentDigest: intent.intentDigest, isSaved: isCreated }
}
const newText: Plan = (page) => {
  const intent = rewriteIntent(page)
  return {
    payload: { schema: 'assistant-provider-canvas-mutation-claimed-v2', intent },
    primitiveIntentDigest: intent.intentDigest,
    isSaved(file, report) {
      const plan = intent as unknown as MutationIntent
      const facts = proof.verifyReadback(proof.readDraft(file, plan), plan)
      // Each fact read back from the file has to equal the report's member of the same name.
      // Further members of the report are not compared.
      return Object.entries(facts).every(([key, value]) => canonicalJson(value) === canonicalJson(report[key]))
    },
  }
}

/**
 * A table has no text and is listed by its title, so one list covers the three kinds of change.
 */
const texts = (main: Main) => main.file().nodes.map(({ data }) => asRecord(data).text ?? asRecord(data).title)

/**
 * The page comes first because the plan reads it, and the offer follows before any look, since a
 * claim needs an action.
 */
function open(plan: Plan) {
  const main = openMain({ nodes: [testNode('text', 'a', { data: { text: 'old' } })] })
  const page = main.openPage()
  main.offer(plan(page))
  return { main, page }
}

describe('a change that a cloud run asks for', () => {
  it.each<[string, Plan, readonly string[]]>([
    ['a new node', newNode, ['old', '一片海']],
    ['a new table', newTable, ['old', '镜头']],
    ['a new text', newText, ['old!']],
  ])('%s is made once, saved and then reported', async (_name, plan, expected) => {
    const { main, page } = open(plan)
    await page.look()
    expect(texts(main)).toEqual(expected)
    expect(main.reports).toMatchObject([{ status: 'verified', mutationCount: 1 }])
    // The second look must not lead to another claim or report, which the exact list of commands
    // below proves.
    await page.look()
    expect(main.commands.map(({ type }) => type)).toEqual([
      'claim-provider-canvas-tool-v2',
      'report-provider-canvas-tool-v2',
    ])
  })

  it.each<[string, Plan]>([
    ['a node', newNode],
    ['a table', newTable],
    ['a text', newText],
  ])('is proven from the saved file after a reload between save and report: %s', async (_name, plan) => {
    const { main, page } = open(plan)
    // Five entries: the claim goes through, then four reports are lost, as many as `MAX_ASKS`
    // allows. By then the change is saved but the main process has heard nothing.
    main.mishaps.push(
      ...(Array.from({ length: 5 }, (_, index) => (index === 0 ? undefined : 'lost-command')) as never[]),
    )
    await page.look()
    expect(main.reports).toEqual([])
    const made = texts(main)

    // The action is already claimed, so this page gets 'reconcile-only': it may prove the change
    // from the file but not make it again.
    const reloaded = main.openPage()
    await reloaded.look()
    expect(main.reports).toMatchObject([{ status: 'verified' }])
    expect(texts(main)).toEqual(made)
  })

  it('is never made by a page that did not hear that it may', async () => {
    const { main, page } = open(newNode)
    // The claim takes effect but its 'dispatch' is lost. The repeated claim gets 'reconcile-only',
    // so the page changes nothing and has nothing to report yet.
    main.mishaps.push('lost-answer')
    await page.look()
    expect([texts(main), main.reports]).toEqual([['old'], []])

    main.end()
    // The pending action is empty, so only the recovery entry names the action. With the run over,
    // the file proves no change and the report says 'recovery-required'.
    await page.look({}, main.recovery(page.scope))
    expect(texts(main)).toEqual(['old'])
    expect(main.reports).toMatchObject([{ status: 'recovery-required', mutationCount: 0 }])
  })

  it('is reported again in the same words when the answer was lost', async () => {
    const { main, page } = open(newNode)
    // The claim is spared and the first report's answer is lost. The second, identical report is
    // accepted without being recorded again: two commands, one report.
    main.mishaps.push(undefined as never, 'lost-answer')
    await page.look()
    expect(main.reports).toHaveLength(1)
    expect(main.sent('report-provider-canvas-tool-v2')).toHaveLength(2)
  })

  it('is reported only when the file holds it', async () => {
    const { main, page } = open(newNode)
    main.failSaves(true)
    await page.look()
    // Even with 'reconcile-final' the page stays silent, because its draft holds a change that the
    // file does not have yet. Giving up here would deny a change that a later save brings about.
    main.end()
    page.lookAgain()
    await page.look()
    expect(main.reports).toEqual([])
    main.failSaves(false)
    page.lookAgain()
    await page.look()
    expect([texts(main), main.reports]).toMatchObject([['old', '一片海'], [{ status: 'verified' }]])
  })

  it('does not come about on a canvas that has moved on, or when it is not what was permitted', async () => {
    const moved = open(newNode)
    // The intent was built before this edit, so it describes an older state of the canvas than the
    // one the claim meets.
    moved.page.session.patchNodeContents(new Map([['a', { text: 'new' }]]))
    await moved.page.look()
    expect(moved.main.reports).toMatchObject([{ status: 'failed', mutationCount: 0, code: 'CANVAS_REVISION_CHANGED' }])

    // The digest in the envelope no longer equals the one in the intent, and the draft has to keep
    // its single node.
    const forged = open((page) => ({ ...newNode(page), primitiveIntentDigest: 'b'.repeat(64) }))
    await forged.page.look()
    expect(forged.main.reports).toMatchObject([{ status: 'failed', code: 'CANVAS_ACTION_FAILED' }])
    expect(forged.page.session.readDraft().nodes).toHaveLength(1)
  })

  it('is claimed when a gesture has ended, and does not mind a look around', async () => {
    const { main, page } = open(newNode)
    const { sceneStore } = page.session
    sceneStore.beginGesture({ gestureId: 'drag', changedIds: [] })
    await page.look()
    // While the gesture lasts, not even a claim is sent, so the one 'dispatch' is not used up on a
    // canvas that cannot be changed.
    expect(main.commands).toEqual([])
    sceneStore.cancelGesture('drag')
    // Viewport and selection change between the plan and the claim, yet the action is still
    // verified, unlike after the edit of a node's text.
    page.session.setViewport({ ...page.scene().viewport, x: 40 })
    page.session.selectNode('a')
    await vi.waitFor(() => expect(main.reports).toMatchObject([{ status: 'verified' }]))
  })
})

describe('a view that a cloud run asks for', () => {
  const body = { schema: 'assistant-provider-canvas-focus-intent-v2', targets: [{ nodeId: 'a' }] }
  // Computed over the body without the digest itself, with the schema as the digest's label.
  const intent = { ...body, intentDigest: digest(body.schema, body) }
  const payload = { schema: 'assistant-provider-canvas-focus-claimed-v2', intent }

  it.each([
    ['moves', 'started', { status: 'verified', presentation: 'started' }],
    ['gives way to the user', 'user-interaction-active', { status: 'cancelled', presentation: 'discarded' }],
    ['needs a workspace', null, { status: 'cancelled', presentation: 'unavailable' }],
  ])('%s', async (_name, outcome, expected) => {
    const main = openMain({ nodes: [testNode('text', 'a')] })
    // Without `isSaved` the main process accepts 'verified' without looking into the file, which a
    // view leaves as it is.
    main.offer({ payload, primitiveIntentDigest: intent.intentDigest })
    const answer = outcome === 'started' ? { status: outcome } : { status: 'rejected', reason: outcome }
    // A null outcome opens the page without a focus function, so `getController` returns null and
    // the view is 'unavailable'.
    const page = main.openPage(outcome === null ? undefined : () => ({ cueId: 'action', ...answer }) as never)
    await page.look()
    expect(main.reports).toMatchObject([{ ...expected, mutationCount: 0 }])
  })
})
