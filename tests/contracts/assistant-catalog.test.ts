/*
 * Takes the complete catalogue of the test service through the assistant's path: catalogue facts
 * become a bundle of choices and a descriptor, which is cleaned for transport and read again.
 * Choices made from the bundle must resolve to node settings and be found in the transported
 * summary. The other tests check that ids and private data stay out, that a changed catalogue is
 * noticed, and that a large canvas still fits beside it all.
 */
import { describe, expect, it } from 'vitest'
import { buildAssistantCanvasContext } from '#pages/assistant/gateway/capture/canvas-binding.ts'
import { buildSafeCanvasSummary } from '#pages/assistant/gateway/capture/safe-summary.ts'
import { testCanvasHost } from '#pages/assistant/gateway/testing.ts'
import { readAssistantNodeCapabilityViewV2 } from '#shared/assistant/capabilities/capability-read.ts'
import { readAssistantNodeCapabilityDescriptorV2 } from '#shared/assistant/capabilities/descriptor.ts'
import { checkNodeCapabilityDescriptor } from '#shared/assistant/capabilities/frozen-descriptor.ts'
import { buildNodeCapabilityDescriptor } from '#shared/assistant/capabilities/renderer-descriptor.ts'
import { testCapabilitySummary } from '#shared/assistant/capabilities/testing.ts'
import { cleanAssistantNodeCapabilityTransportV2 } from '#shared/assistant/capabilities/transport.ts'
import { cleanAssistantSafeCanvasSummaryV1 } from '#shared/assistant/capabilities/safe-summary.ts'
import { buildMediaConfigurationBundle } from '#shared/assistant/catalogue/bundle.ts'
import {
  canvasV3AssistantNodeConfigurationDigestFromNodeV1,
  resolveCanvasV3AssistantNodeConfigurationV1,
} from '#shared/assistant/catalogue/node-configuration.ts'
import type { MediaCatalogFacts } from '#shared/assistant/catalogue/types.ts'
import { publicData } from '#shared/assistant/formats/public-data.ts'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import { testEdge, testNode } from '#shared/canvas/testing.ts'
import { listPageCatalogModels, type PageCatalogModel } from '#shared/generation/catalog/page-catalog.ts'
import { generationNode, modelConfigOf } from '#shared/generation/requests/testing.ts'
import { overWire } from './canvas-capture.ts'
import { connectSignedIn } from './connection.ts'

const EVERY_PROTOCOL = {
  clientDefaultsProtocol: 'explicit-spec-v1',
  generationRunProtocol: 'generation-run-v2',
  generationProfileProtocol: 'input-constraints-v1',
  generationImageProtocol: 'mj-imagine-v4',
}

/**
 * Signs in afresh on each call, and splits one catalogue into the three lists that the page would
 * offer.
 */
async function readFacts(): Promise<MediaCatalogFacts> {
  const { cloud, session } = await connectSignedIn()
  const config = modelConfigOf((await cloud.getCloudModelCatalog(session(), EVERY_PROTOCOL)).models)
  return {
    imageModelOptions: listPageCatalogModels(config, 'image'),
    videoModelOptions: listPageCatalogModels(config, 'video'),
    audioModelOptions: listPageCatalogModels(config, 'audio'),
  }
}

describe("the service's whole catalogue, as the assistant gets it", () => {
  it('holds every model, and each spec of each can be chosen and read', async () => {
    const facts = await readFacts()
    const { snapshot } = buildMediaConfigurationBundle(facts)
    if (!snapshot.available) throw new Error(snapshot.reason)
    // Built from the same facts as the snapshot, because the choice ids of the one are looked up
    // in the other below. The canvas is empty, since only the catalogue matters here.
    const descriptor = buildNodeCapabilityDescriptor({ nodes: [], edges: [] }, facts)
    const summary = cleanAssistantNodeCapabilityTransportV2(testCapabilitySummary(descriptor))
    for (const kind of ['image', 'video', 'audio'] as const) {
      const { models } = snapshot.kinds[kind]
      // Without this count a model lost on the way would go unnoticed, as the loops visit only
      // what is left.
      expect(models).toHaveLength(facts[`${kind}ModelOptions`].length)
      for (const { choiceId: modelChoiceId, specs } of models) {
        for (const { choiceId: specChoiceId } of specs) {
          const choice = { modelChoiceId, specChoiceId }
          // The digest names the snapshot from which the choice was made.
          const configuration = { snapshotDigest: snapshot.snapshotDigest, ...choice }
          const resolved = resolveCanvasV3AssistantNodeConfigurationV1({ ...facts, kind, configuration })
          if (resolved.status !== 'resolved') throw new Error(`${kind} ${resolved.reason}`)
          const { configurationDigest, patch } = resolved.configuration!
          // Writes the resolved patch into a node as a real change would, so that the digest
          // worked out from the node's data can be compared with the one announced. A setting lost
          // in the patch would make them differ.
          const node = { type: NODE_TYPES[kind], data: generationNode('n', kind, patch).data }
          expect(canvasV3AssistantNodeConfigurationDigestFromNodeV1(node as never)).toBe(configurationDigest)
          expect(readAssistantNodeCapabilityViewV2(summary, { kind, ...choice })).toMatchObject({
            configuration: { level: 'spec', spec: { choiceId: specChoiceId } },
          })
        }
      }
    }
  })

  it('names no model, line or spec by its id, and no masking changes it', async () => {
    const facts = await readFacts()
    const descriptor = buildNodeCapabilityDescriptor({ nodes: [], edges: [] }, facts)
    const summary = cleanAssistantNodeCapabilityTransportV2(testCapabilitySummary(descriptor))
    const text = JSON.stringify(summary)
    // Spreads the facts into a plain record and joins its three lists into one.
    for (const { id, lineOptions } of Object.values<readonly PageCatalogModel[]>({ ...facts }).flat()) {
      // The quotes are part of the search: an id counts only as a complete JSON string, not as a
      // piece of a longer label.
      for (const secret of [id, ...lineOptions.map((line) => line.id)]) expect(text).not.toContain(`"${secret}"`)
    }
    // The masking of private data must find nothing to mask. If it altered a value, the digest
    // checked below would no longer fit the content.
    expect(publicData(summary, 'summary')).toEqual(summary)
    const frozen = readAssistantNodeCapabilityDescriptorV2(summary)
    expect(checkNodeCapabilityDescriptor(descriptor, frozen).descriptorDigest).toBe(frozen.descriptorDigest)
    // One audio model fewer is enough to change the descriptor, and the frozen one must then be
    // refused as out of date.
    const fewer = { ...facts, audioModelOptions: facts.audioModelOptions.slice(1) }
    const changed = buildNodeCapabilityDescriptor({ nodes: [], edges: [] }, fewer)
    expect(() => checkNodeCapabilityDescriptor(changed, frozen)).toThrow('CANVAS_REVISION_CONFLICT')
  })

  it('fits into a message beside a project canvas of 2,000 nodes, with nothing private in it', async () => {
    const facts = await readFacts()
    // A grid of 50 columns and 40 rows, 900 apart, with the three kinds in turn. The last node,
    // 1999, is in column 49 and row 39, at x 44,100 and y 35,100.
    const nodes = Array.from({ length: 2000 }, (_, index) =>
      testNode((['image', 'text', 'material'] as const)[index % 3]!, `n${index}`, {
        x: (index % 50) * 900,
        y: Math.floor(index / 50) * 900,
      }),
    )
    // `slice(1)` moves the index back by one, so node n1 is linked from n0, n2 from n1 and so on:
    // one chain of 1,999 links.
    const edges = nodes.slice(1).map(({ id }, index) => testEdge(`n${index}`, id))
    const page = testCanvasHost({ nodes, edges })
    const captured = page.capture({ ...page.host, ...facts }, page.scope.workflowScopeKey)!
    const summary = buildSafeCanvasSummary(buildAssistantCanvasContext(captured))
    // Cleaned only after `overWire`, as the receiving side would get it.
    const admitted = cleanAssistantSafeCanvasSummaryV1(overWire(summary))
    // The catalogue must still be available beside so large a canvas, and the overview must count
    // all its nodes and links, not only those described singly.
    expect(readAssistantNodeCapabilityDescriptorV2(admitted).mediaConfiguration.available).toBe(true)
    expect(admitted.canvasOverview).toMatchObject({ nodeCount: 2000, edgeCount: 1999 })
    const text = JSON.stringify(summary)
    for (const { id } of Object.values<readonly PageCatalogModel[]>({ ...facts }).flat()) {
      expect(text).not.toContain(`"${id}"`)
    }
    // Searches the whole text regardless of case, field names included, so even a field called
    // "price" would fail.
    expect(text).not.toMatch(/projects|\/media\/|token|price|points/i)
  })
})
