/*
 * Checks the untyped facts of one captured node and opens a detail session on them. The facts are
 * first copied as plain data within size bounds, then checked field by field, and the session is
 * built from the checked result. A caller that already holds typed session input can open one
 * directly.
 */
import { boolean, exactRecord, id, literal, matching, refuseBare } from '#shared/kit/records.ts'
import { copyPlainData } from '#shared/kit/plain-copy.ts'
import { isQueryRef } from '../formats/wire-data.ts'
import type { NodeFacts } from '../query/build-source.ts'
import { createNodeDetailSession } from '../query/node-detail.ts'
import type { DetailFacade, NodeDetailFacts } from './types.ts'

export const DETAIL_FACTS_SCHEMA = 'assistant-canvas-node-detail-facts-v2'

const BOUNDS = { maxValues: 300_000, maxDepth: 24, maxItems: 20_000, maxKeys: 20_001, maxText: 8 * 1024 * 1024 }
const fail = refuseBare('ASSISTANT_CANVAS_NODE_DETAIL_FACTS_V2_INVALID')

/**
 * The checks run on the result of copyPlainData, and that result is returned, not the argument.
 */
function cleanFacts(value: unknown): NodeDetailFacts {
  const keys = ['schema', 'identity', 'captureId', 'detailId', 'nodeRef', 'node', 'selected'] as const
  const facts = exactRecord(copyPlainData(value, BOUNDS, fail), keys, fail)
  literal(facts.schema, DETAIL_FACTS_SCHEMA, fail)
  id(facts.captureId, fail)
  matching(facts.detailId, /^capture-[0-9a-f-]{36}$/, fail)
  if (!isQueryRef(facts.nodeRef, 'node')) fail()
  exactRecord(facts.node, ['id', 'definitionId', 'status', 'frame', 'content'], fail)
  boolean(facts.selected, fail)
  return facts as unknown as NodeDetailFacts
}

/** What a cloud run or the loop reads of one captured node. */
export const detailFacade: DetailFacade = Object.freeze<DetailFacade>({
  cleanAssistantCanvasNodeDetailFactsV2: cleanFacts,
  // namesParts, nodeRef and facts stand after the spread, so the caller's input cannot override
  // them.
  createAssistantCanvasNodeDetailFromFactsV2({ facts, ...input }) {
    const { node, nodeRef, selected } = cleanFacts(facts)
    return createNodeDetailSession({
      ...input,
      namesParts: true,
      nodeRef,
      facts: { node: node as NodeFacts, selected },
    })
  },
  createCanvasV3AssistantNodeDetailSession: createNodeDetailSession,
})
