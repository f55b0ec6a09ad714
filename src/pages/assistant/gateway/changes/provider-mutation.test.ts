/*
 * Runs the two runners for prepared intents on a test canvas with one text node and compares the
 * reason or status they give. Each test sends intents that must be refused before the good one, so
 * the canvas is still untouched when that one commits, and then sends the same intent again to see
 * it go stale.
 */
import { describe, expect, it } from 'vitest'
import { HEX } from '#shared/assistant/plans/testing.ts'
import { testNode } from '#shared/canvas/testing.ts'
import { testCanvasHost } from '../testing.ts'
import { readAssistantCreationReadbackV2 } from './creation-readback.ts'
import { runPreparedAssistantMutationPlanV2, runPreparedAssistantTableCreationV2 } from './provider-mutation.ts'
import { rewriteIntent, tableIntent } from './testing.ts'

function openCanvas() {
  const page = testCanvasHost({ nodes: [testNode('text', 'a', { data: { text: 'old' } })] })
  // Folds a result into one string, the reason where there is one and otherwise the status, so
  // refusals and commits are compared alike.
  const run = (name: 'mutate' | 'create', intent: object, authorization = 'consumed') => {
    const runner = name === 'mutate' ? runPreparedAssistantMutationPlanV2 : runPreparedAssistantTableCreationV2
    const result = runner(page.host, page.capture, { intent, authorization })
    return 'reason' in result ? result.reason : result.status
  }
  return { ...page, run }
}

describe('a change that a cloud run has planned', () => {
  it('lands once, and only as it was planned and authorised', () => {
    const page = openCanvas()
    const intent = rewriteIntent(page)
    const invalid = 'assistant-mutation-binding-invalid'
    // The id is replaced after sealing, so `intentDigest` still belongs to the old body.
    expect(page.run('mutate', { ...intent, actionId: 'other' })).toBe(invalid)
    expect(page.run('mutate', intent, 'granted')).toBe(invalid)
    // This field goes in before the seal, so the digest fits and the field itself is what gets
    // refused.
    expect(page.run('mutate', rewriteIntent(page, { undoSnapshotDigest: HEX }))).toBe(invalid)
    // The declared changes still lead to "old!", while the operation planned again here leads to
    // "old?".
    const other = rewriteIntent(page, { operation: { type: 'text-append', text: '?' } })
    expect(page.run('mutate', other)).toBe('assistant-mutation-plan-changed')
    expect(page.run('mutate', intent)).toBe('committed')
    expect(page.session.readDraft().nodes[0]!.data).toMatchObject({ text: 'old!' })
    expect(page.run('mutate', intent)).toBe('assistant-mutation-context-stale')
  })
})

describe('a table that a cloud run has planned', () => {
  it('is made to the last cell, and proven as long as it stands', () => {
    const page = openCanvas()
    const given = { title: '镜头', columns: [{ label: '画面' }, { label: '时长', width: 200 }], rows: [['海', '3 秒']] }
    // `textSize` is laid over the built table, so the data no longer follows from the arguments.
    expect(page.run('create', tableIntent(page, given, { textSize: 'large' }))).toBe(
      'assistant-table-create-binding-invalid',
    )
    const intent = tableIntent(page, given)
    expect(page.run('create', intent)).toBe('committed')
    const reference = {
      workflowScopeKey: page.scope.workflowScopeKey,
      actionId: 'action',
      executionKey: 'key',
      nodeIdentity: 'made',
    }
    expect(readAssistantCreationReadbackV2(page.host, reference)).toMatchObject({
      node: { data: { title: '镜头', columns: [{ title: '画面' }, { title: '时长', width: 200 }] } },
    })
    // The node "made" now exists, which is enough to refuse a second run.
    expect(page.run('create', intent)).toBe('assistant-table-create-context-stale')
    page.undo()
    expect(readAssistantCreationReadbackV2(page.host, reference)).toBeNull()
  })
})
