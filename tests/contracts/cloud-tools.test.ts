/*
 * Follows the tools of a run from the page's canvas to the grant, the stored start descriptor and
 * a continued run. openCanvas makes one page and two summaries of it: the plain one is enough for
 * the local grant and the scope binding, while snapshots and continued runs are tested with the
 * one that also tells what nodes can do. Grants are compared by tool names and digest, and a
 * descriptor is checked after a trip through JSON, against itself and against altered copies.
 */
import { expect, it } from 'vitest'
import { createAssistantProviderCanvasScopeBindingV1 } from '#main/assistant/cloud-agent/catalogue/canvas-context.ts'
import { selectAssistantModelToolGrantV2 } from '#main/assistant/cloud-agent/catalogue/select-grant.ts'
import {
  assertAssistantProviderCapabilitySnapshotV2,
  createAssistantProviderCapabilitySnapshotV2,
  createAssistantProviderLocalCapabilityGrantV1,
  type GrantInput,
} from '#main/assistant/cloud-agent/catalogue/tool-grants.ts'
import type { ProviderStartDescriptor } from '#main/assistant/cloud-agent/types.ts'
import { buildAssistantCanvasContext, buildCanvasBinding } from '#pages/assistant/gateway/capture/canvas-binding.ts'
import { buildSafeCanvasSummary } from '#pages/assistant/gateway/capture/safe-summary.ts'
import { testCanvasHost } from '#pages/assistant/gateway/testing.ts'
import { testEdge, testGroup, testNode } from '#shared/canvas/testing.ts'
import { catalogModel } from '#shared/generation/requests/testing.ts'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { startOf } from './cloud-start.ts'

// Which tools a run on the cloud service gets, from what the page says of its canvas.

const TITLED = { titleEligible: true, presentationEnabled: true }

/**
 * Lays out four text nodes at x = 0, 500, 1000 and 1500, with an edge from a to b. Selection is a
 * mark on each node, so the order of the given ids is lost.
 */
function openCanvas(selected: readonly string[] = []) {
  const nodes = ['a', 'b', 'locked', 'too'].map((id, index) => ({
    ...testNode('text', id, { x: index * 500 }),
    selected: selected.includes(id),
  }))
  // slice(2) takes the nodes `locked` and `too`. The lock is set on their group, so a grant has to
  // find it through the group.
  const groups = [testGroup('g', nodes.slice(2), { locked: true })]
  const models = [catalogModel([{ id: 'hd', label: '高清' }], { id: 'painter' })]
  const page = testCanvasHost({ nodes, edges: [testEdge('a', 'b')], groups }, models)
  const shown = page.take()!
  return {
    scope: { ...page.scope, threadId: 'thread', runId: 'run' },
    /** Of a page that describes what its nodes can do. */
    summary: buildSafeCanvasSummary(buildAssistantCanvasContext(shown)),
    plainSummary: buildSafeCanvasSummary(buildCanvasBinding(shown)),
  }
}

const READS = 'read_context read_node_capabilities'

// The selection decides on the canvas tools: one free node can be moved, two can be arranged, and
// one locked node among them takes both tools away although a is free. Reading and creating need
// just a canvas. The title and prompt tools depend on TITLED instead, so they are what remains
// without one.
it.each<[string, readonly string[], GrantInput, string]>([
  ['an idle canvas', [], {}, `${READS} create_node`],
  ['a selected node', ['a'], TITLED, `${READS} suggest_title present_prompt move_selected create_node`],
  ['two linked nodes', ['b', 'a'], {}, `${READS} arrange_selected create_node`],
  ['a locked node among them', ['a', 'locked'], {}, `${READS} create_node`],
  ['no canvas', [], { ...TITLED, safeCanvasSummary: undefined }, 'suggest_title present_prompt'],
])('%s offers the tools that can work on it', (_, selected, input, expected) => {
  const { plainSummary: safeCanvasSummary } = openCanvas(selected)
  // The row's input is spread last, so an explicit undefined in it takes the canvas away again.
  const grant = createAssistantProviderLocalCapabilityGrantV1({ safeCanvasSummary, ...input })
  // Cuts the prefixes but keeps the order, so the order of the tools is tested too:
  // `tessary_thread_suggest_title` becomes `suggest_title`.
  expect(grant.toolNames.map((name) => name.replace(/^tessary_(canvas_|thread_)?/, '')).join(' ')).toBe(expected)
  expect(grant.grantDigest).toMatch(/^[a-f0-9]{64}$/)
})

it('a selection is tied to the canvas of its run', () => {
  const { plainSummary: safeCanvasSummary, scope } = openCanvas(['b', 'a'])
  const bind = (canvasId: string) =>
    createAssistantProviderCanvasScopeBindingV1({ scope: { ...scope, canvasId }, safeCanvasSummary })
  // Asked for as b, a and bound as a, b.
  expect(bind(scope.canvasId)).toMatchObject({ targetNodeIds: ['a', 'b'], interactionKind: 'idle' })
  expect(() => bind('another')).toThrow('belongs to another canvas')
})

it('the tools of a run stay what they were when it started, to the last character', () => {
  const { scope, summary: safeCanvasSummary } = openCanvas()
  const grant = (assistantModeId: string, runScope = scope) =>
    createAssistantProviderCapabilitySnapshotV2({
      scope: runScope,
      safeCanvasSummary,
      assistantModeId,
      presentationEnabled: true,
    })
  const { actionPermissions, grantDigest, toolNames } = grant('low-risk-auto')
  // One fewer than the 14 of a new run in the next test, which may also suggest a title.
  expect(toolNames).toHaveLength(13)
  expect(grant('ask-each-step')).toMatchObject({ toolNames })
  // The mode changes no tool name but does enter the digest, so two grants with equal names can
  // still differ.
  expect(grant('ask-each-step').grantDigest).not.toBe(grantDigest)
  expect(() => grant('auto')).toThrow('requires an exact scope and assistant mode')
  expect(() => grant('low-risk-auto', { ...scope, canvasId: 'another' })).toThrow('belongs to another canvas')

  // As a journal gives it back.
  const stored = JSON.parse(canonicalJson(startOf(scope, safeCanvasSummary))) as ProviderStartDescriptor
  // The check has to hold for values rebuilt from text, since a resumed run no longer has the
  // objects it was started with.
  expect(assertAssistantProviderCapabilitySnapshotV2(stored, scope)).toBe(true)
  const [first, ...others] = stored.toolDeclarations
  // Each change touches one member and leaves the stored digest alone, so the two no longer agree.
  // A single full stop added to one description is enough.
  const changes: Partial<ProviderStartDescriptor>[] = [
    { assistantModeId: 'ask-each-step' },
    { safeCanvasSummary: { ...stored.safeCanvasSummary, summary: '另一张画布' } },
    { toolDeclarations: [{ ...first, description: `${String(first!['description'])}。` }, ...others] },
    { actionPermissions: actionPermissions.slice(1) },
  ]
  for (const change of changes) {
    expect(() => assertAssistantProviderCapabilitySnapshotV2({ ...stored, ...change })).toThrow(
      'declaration or permission changed',
    )
  }
  // The descriptor is unchanged here; a different runId alone makes it fail, with an error of its
  // own.
  expect(() => assertAssistantProviderCapabilitySnapshotV2(stored, { ...scope, runId: 'other' })).toThrow(
    'scope mismatch',
  )
})

it('a run that goes on keeps its catalogue and gains no tool', async () => {
  const { scope, summary } = openCanvas()
  const second = { toolCatalogVersion: 'assistant-tool-capability-catalog-v2', toolNames: ['tessary_present_prompt'] }
  // `started` is what the store answers when asked for the run's descriptor. The result is the
  // number of tools and whether the title tool is among them, as in `14 true`.
  const select = async (started: unknown, mode = 'continue', safeCanvasSummary: unknown = summary) => {
    const grant = await selectAssistantModelToolGrantV2({
      ...TITLED,
      scope,
      safeCanvasSummary: cleanAssistantSafeCanvasSummaryV1(safeCanvasSummary),
      assistantModeId: 'low-risk-auto',
      lifecycle: { mode },
      runtimeStore: { providerProcessRuns: { readStartDescriptor: async () => started as never } },
    })
    return `${grant.toolNames.length} ${grant.toolNames.includes('tessary_thread_suggest_title')}`
  }
  expect(await select(null, 'new')).toBe('14 true')
  // TITLED would allow the title tool, but the run started without it, so the 14 tools of a new
  // run become 13.
  expect(await select({ status: 'ok', descriptor: second })).toBe('13 false')
  // A descriptor without a catalogue version gives 3 tools, as many as the first table expects of
  // an idle canvas; a missing one gives 5, which is that number with the title and prompt tools
  // added.
  expect(await select({ status: 'ok', descriptor: { toolNames: [] } })).toBe('3 false')
  expect(await select({ status: 'missing' })).toBe('5 true')
  // An unreadable start is refused, not treated like a missing one. The anchors make sure that the
  // message is the bare code with no detail after it.
  await expect(select({ status: 'corrupt' })).rejects.toThrow(/^ASSISTANT_MODEL_TOOL_CATALOG_UNAVAILABLE$/)
})
