/*
 * Covers which definitions the registry refuses, how a node resolves by type and version, and
 * where a link's end is measured. The registering tests build their own registries, so the shared
 * default stays as it was for the other tests in the process.
 */
import { expect, test } from 'vitest'
import { TABLE_BODY_TOP } from '../../constants.ts'
import { testNode, testScene } from '../../testing.ts'
import {
  createBuiltinRegistry,
  projectNodeOverview,
  resolveNodeDefinition,
  unknownFallbackDefinition,
} from './builtin-definitions.ts'
import { measureEdgeEndpoint } from './edge-endpoint.ts'
import type { NodeDefinition } from './registry.ts'

/**
 * Starts from a complete definition, so a refusal comes from the fields that a case overrides. The
 * id `x` keeps it from clashing with the registered fallback, and the cast lets malformed fields
 * through.
 */
const definition = (fields: object) =>
  ({ ...unknownFallbackDefinition, definitionId: 'x', ...fields }) as NodeDefinition

test.each([
  [{ definitionId: ' ' }, 'definitionId must be a non-empty string'],
  [{ version: undefined, minVersion: 3, maxVersion: 2 }, 'definition must declare version compatibility'],
  [{ geometry: { getFrame: () => null } }, 'definition must declare renderer-neutral frame and port geometry'],
  [{ fallback: { preserveOpaquePayload: 1 } }, 'definition fallback must preserve opaque payload'],
  [
    { definitionId: 'builtin.text', supportsVersion: (version: number) => version < 9 },
    'duplicate or overlapping definition version: builtin.text',
  ],
])('registering %o is refused', (fields, message) => {
  expect(() => createBuiltinRegistry().register(definition(fields))).toThrow(message)
})

test('a node resolves by draft type and version; what cannot be served falls back and stays persistable', () => {
  const registry = createBuiltinRegistry()
  // Version 2 sits beside the built-in version 1 without overlapping it. Its overview throws,
  // which the last check of this test depends on.
  const broken = definition({ definitionId: 'builtin.video', version: 2, overviewProjection: () => JSON.parse('') })
  registry.register(broken, { scope: 'test' })
  // Version 1 finds the built-in, 2 the definition registered for tests, and 3 nothing.
  const [builtin, forTests, unknown] = [1, 2, 3].map((definitionVersion) =>
    resolveNodeDefinition({ definitionId: 'tessary-v2-basic-video', definitionVersion }, registry),
  )
  expect(builtin).toMatchObject({ definitionId: 'builtin.video', requestedDefinitionId: 'tessary-v2-basic-video' })
  expect(unknown).toMatchObject({ status: 'unknown', definitionId: 'tessary-v2-basic-video' })
  // A node served by a test definition must not be persisted, while one with an unknown version
  // may be.
  expect([builtin, forTests, unknown].map((resolution) => registry.canPersist(resolution!))).toEqual([
    true,
    false,
    true,
  ])
  expect([registry.list().includes(broken), registry.list({ includeTest: true }).at(-1)]).toEqual([false, broken])

  const node = testScene({ nodes: [testNode('video', 'v')] }).nodesById.get('v')!
  // The definition for version 2 does resolve; the status is `unknown` because its projection
  // throws.
  expect(projectNodeOverview({ ...node, definitionVersion: 2 }, registry).resolutionStatus).toBe('unknown')
})

test('a link ends at the drawn frame, or at its table row', () => {
  const rows = ['r1', 'r2'].map((id) => ({ id, cells: {} }))
  const { nodesById } = testScene({
    nodes: [
      testNode('image', 'i', { data: { aspectRatio: '1:2' } }),
      testNode('table', 't', { y: 100, data: { rows, rowDensity: 'compact' } }),
    ],
  })
  expect(measureEdgeEndpoint(nodesById.get('i')!, 'source')).toMatchObject({
    portId: 'v2-output',
    lineAnchor: { x: 240, y: 240 },
  })
  // The link leaves from the middle of the second row: one whole compact row of 44 and half of the
  // next, 66 below the top of the table's body.
  expect(measureEdgeEndpoint(nodesById.get('t')!, 'source', 'v2-table-row-output:r2')).toMatchObject({
    kind: 'table-row',
    terminalOuterSize: 0,
    lineAnchor: { y: 100 + TABLE_BODY_TOP + 44 * 1.5 },
  })
})
