/*
 * Takes a canvas tool from its intent to the page's report and checks what the page changed.
 * `openAction` sets up the nodes, the intent and a command handler; the tests then let a page look
 * at the reference and read the collected `reports`. The shared `state.status` decides whether the
 * page is told to carry the action out or only to reconcile it, and tests set it between looks.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { cleanAssistantProviderCanvasToolReportV1 } from '#main/assistant/cloud-agent/plans/canvas-tool-report.ts'
import {
  createAssistantProviderCanvasExecutionIntentV1,
  expectedMutationCount,
  type ProviderCanvasExecutionIntent,
} from '#main/assistant/cloud-agent/plans/canvas-tool-intent.ts'
import { openMain } from '#pages/assistant/cloud-actions/testing.ts'
import { buildAssistantCanvasContext } from '#pages/assistant/gateway/capture/canvas-binding.ts'
import { buildSafeCanvasSummary } from '#pages/assistant/gateway/capture/safe-summary.ts'
import { testNode } from '#shared/canvas/testing.ts'
import { pickMembers, type UnknownRecord } from '#shared/kit/values.ts'

// The first tools of cloud runs: the main process plans, the page makes the change, the main process reads its report.

beforeEach(() => void vi.spyOn(process.stderr, 'write').mockReturnValue(true))

/**
 * Schemas that change their name in the copy for the page; an intent whose schema is not listed
 * keeps its own.
 */
const SAFE_SCHEMAS: Readonly<Record<string, string>> = {
  'assistant-provider-canvas-move-intent-v1': 'assistant-provider-canvas-safe-move-intent-v1',
  'assistant-provider-canvas-arrange-intent-v1': 'assistant-provider-canvas-safe-arrange-intent-v1',
}

function openAction(tool: string, given: object, selected: readonly string[]) {
  const nodes = [testNode('text', 'a', { x: 10.25 }), testNode('text', 'b', { x: 700, y: 40 }), testNode('image', 'c')]
  const main = openMain({ nodes: nodes.map((node) => ({ ...node, selected: selected.includes(node.id) })) })
  const page = main.openPage()
  const scope = page.scope
  // The intent is planned on a capture of this very page, so its revisions fit the canvas until a
  // test changes something.
  const safeCanvasSummary = buildSafeCanvasSummary(buildAssistantCanvasContext(page.take()!))
  const intent = createAssistantProviderCanvasExecutionIntentV1({
    scope,
    requestId: 'request',
    providerRunId: 'provider-run',
    modelCallRef: 'model-call',
    toolCallId: 'tool-call',
    toolName: `tessary_canvas_${tool}`,
    argumentsText: JSON.stringify(given),
    safeCanvasSummary,
    assistantModeId: 'low-risk-auto',
  })
  // These four ids are taken out only to be left out of `shown`. The digest stays that of the full
  // intent, and reports are checked against the full intent as well.
  const { modelCallRef: _call, providerRunId: _run, requestId: _request, toolCallId: _tool, ...shown } = intent
  const execution = {
    intentDigest: intent.intentDigest,
    intent: { ...shown, schema: SAFE_SCHEMAS[intent.schema] ?? intent.schema },
  }
  const reports: ReturnType<typeof cleanAssistantProviderCanvasToolReportV1>[] = []
  // An object, so that a test can still change the status after the handler below is installed.
  const state = { status: 'dispatch' }
  main.onCommand(({ report, type }) => {
    if (type === 'report-provider-canvas-tool') {
      reports.push(cleanAssistantProviderCanvasToolReportV1(report, { intent }))
      return { ok: true, status: 'reported' }
    }
    // The status is read before it is replaced: the first request gets `dispatch`, later ones
    // `reconcile-only` until a test sets another. A report leaves it as it is.
    const { status } = state
    state.status = 'reconcile-only'
    // Each answer is a copy of its own, so a page cannot alter what the next one receives.
    return { ok: true, status, execution: structuredClone(execution) }
  })
  const reference = {
    schema: 'assistant-provider-canvas-tool-reference-v1',
    actionRef: intent.actionId,
    ...pickMembers(intent, ['executionKey', 'intentDigest']),
  }
  return { main, page, intent, reference, reports, state }
}

/** What the next call of the run is planned on follows from the change alone. */
function expectOneStep(intent: ProviderCanvasExecutionIntent, after: UnknownRecord, isNewNode: boolean) {
  // From content 3, geometry 5 and scene 7, a new node must lead to 4, 6 and 8, and a move or an
  // arrangement to 3, 6 and 8.
  const before = intent.binding
  expect(after).toMatchObject({
    workflowScopeKey: before.workflowScopeKey,
    selectionRevision: before.selectionRevision,
    contentRevision: before.contentRevision + (isNewNode ? 1 : 0),
    geometryRevision: before.geometryRevision + 1,
    sceneRevision: before.sceneRevision + 1,
  })
}

it.each<[string, object, readonly string[]]>([
  ['create_node', { kind: 'text', title: '海', content: '一片海' }, []],
  ['move_selected', { direction: 'right', distance: 40 }, ['a']],
  ['arrange_selected', { layout: 'horizontal', gap: 40 }, ['a', 'b', 'c']],
])('%s is carried out once and proven, also by a page that was loaded anew', async (tool, given, selected) => {
  const { intent, main, page, reference, reports, state } = openAction(tool, given, selected)
  await page.look(reference)
  expect(reports).toMatchObject([{ status: 'verified', mutationCount: expectedMutationCount(intent) }])
  expectOneStep(intent, { ...reports[0]!.continuationContext }, tool === 'create_node')
  const { nodes } = main.file()

  // The second page opens on the canvas as already changed. It has to reach the same proof and the
  // same `undoRecovery` from what it finds there, and the nodes must equal those kept before it
  // looked.
  state.status = 'reconcile-final'
  await main.openPage().look(reference)
  expect(reports[1]).toMatchObject({ status: 'verified', undoRecovery: reports[0]!.undoRecovery })
  expect(main.file().nodes).toEqual(nodes)
})

it('a move fits only the canvas that the model has seen, and a page that leaves gives up its claim', async () => {
  const { main, page, reference, reports } = openAction('move_selected', { direction: 'up', distance: 10 }, ['a'])
  // Shifting the viewport is enough to make the canvas differ from the one planned on, even though
  // no node moved; the report then counts no mutation.
  page.session.setViewport({ ...page.scene().viewport, x: 3 })
  await page.look(reference)
  expect(reports).toMatchObject([{ status: 'failed', mutationCount: 0, code: 'CANVAS_REVISION_CHANGED' }])

  const other = openAction('move_selected', { direction: 'up', distance: 10 }, ['a'])
  // Set before the first look, so this page is never told to dispatch. It reports nothing, and
  // disposing its driver is what sends the release.
  other.state.status = 'reconcile-only'
  await other.page.look(other.reference)
  other.page.driver.dispose()
  await vi.waitFor(() => expect(other.main.sent('release-provider-canvas-tool-claim')).toHaveLength(1))
  // `main` belongs to the first action, whose page did report; it has sent no release.
  expect([other.reports, main.sent('release-provider-canvas-tool-claim')]).toEqual([[], []])
})
