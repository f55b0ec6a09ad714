/*
 * Pins the tools of both catalogues by digest and shows which altered copies the checks on
 * catalogues and declarations refuse. The lists are read once at the top and shared by the tests.
 * A refusal case names one member by a dotted path, swaps its value and expects a fragment of the
 * error text, so rewording an error can fail a test here.
 */
import { expect, it } from 'vitest'
import { digest } from '#shared/kit/canonical-json.ts'
import { changed } from '#shared/models/protocols/testing.ts'
import {
  assistantToolActivityLabelV1,
  listAssistantToolCapabilitiesV1,
  listAssistantToolCapabilitiesV2,
} from './catalogues.ts'
import {
  cleanAssistantProviderToolDeclarationsV2 as clean,
  declarationsV1,
  declarationsV2,
  isAssistantProviderKnownDeclarationV2 as isKnown,
} from './declarations.ts'
import { assertAssistantToolCapabilityCatalogV1 } from './first-catalogue.ts'
import { createAssistantToolCapabilityCatalogV2 } from './second-catalogue.ts'

const first = listAssistantToolCapabilitiesV1()
const second = listAssistantToolCapabilitiesV2()
const declarations = declarationsV2(second)

// Stored runs hold their tools word for word. If this fails, put the old text back: a new one needs a new catalogue.
it('the tools never change', () => {
  // The digests stand in the order first catalogue, second catalogue, first declarations, second
  // declarations. A changed activity label moves just the catalogue's digest, because declarations
  // leave labels out; a changed description moves both.
  expect([first, second, declarationsV1(first), declarations].map((each) => digest('tools', each))).toEqual([
    '65ffe0f4cc7d9c0513cccbe079ec01e40d0c97cb4fac79212d4791c20ee92714',
    '146d416b00639d22795a810b3280a14c42a382f0c3e32bca1af24cf159072385',
    'bb623780d83cc3e8fb1a4f7b1884b6321ed4a91857cbf6abafbb122617953d52',
    '077e29c838b14138b5b1c907bed110b96fd13a6fd617f2455f0a6246a5712882',
  ])
})

// Entry 6 creates nodes on the canvas and entry 0 is answered by the main process. 'main' is a
// listed owner, so case two passes the check of single values and fails on the pairing of risk and
// owner. The label in case four fails for its trailing space.
it.each<[string, unknown, string]>([
  ['0.permission', first[1]!.permission, 'permission values must be unique'],
  ['6.owner', 'main', 'entry 6 weakens the reversible Canvas owner boundary'],
  ['0.recoveryPolicy', 'receipt-readback-only', 'entry 0 has an invalid Main recovery policy'],
  ['2.activityLabel', '整理 ', 'entry 2 contains invalid capability metadata'],
  ['2.inputSchema.additionalProperties', true, 'entry 2 contains invalid capability metadata'],
  ['2.price', 1, 'entry 2 has unknown or missing fields'],
])('a catalogue with %s %j is refused', (path, value, text) => {
  expect(() => assertAssistantToolCapabilityCatalogV1(changed(first, path, value))).toThrow(text)
})

it('the second catalogue needs the tools that it takes over', () => {
  const build = (path: string, value: unknown) => () =>
    createAssistantToolCapabilityCatalogV2(changed(first, path, value) as typeof first)
  // With entry 0 renamed, three of the four retained names are found.
  expect(build('0.toolName', 'other')).toThrow('retained tools changed')
  expect(build('6.inputSchema.properties.configuration', undefined)).toThrow('shared media configuration')
  // Four tools taken over and ten new ones.
  expect(second).toHaveLength(14)
  // The query tool exists in the second catalogue alone. The creating tool is in both and shows
  // its first label; 'x' is in neither and gets the general one.
  expect(['tessary_canvas_query_nodes', 'tessary_canvas_create_node', 'x'].map(assistantToolActivityLabelV1)).toEqual([
    '查找画布节点',
    '创建节点草稿',
    '使用可用能力',
  ])
})

const schema = '0.inputSchema.properties'

// The description of 513 characters is one over the limit. `format` is no keyword of this grammar,
// and the pattern with nested repeats is not of the one accepted form.
it.each<[string, unknown, string]>([
  ['1.name', declarations[0]!.name, 'names must be valid and unique'],
  ['0.description', 'x'.repeat(513), 'description is invalid'],
  ['0.description', '密钥 token=abc', 'private implementation data'],
  ['0.description', '见 https://example.com', 'private implementation data'],
  ['0.inputSchema', { type: 'string' }, 'root must be an object'],
  [schema, { a: { type: 'string', format: 'uri' } }, 'input schema is invalid'],
  [schema, { a: { type: 'string', pattern: '^(a+)+$' } }, 'input schema is invalid'],
  [schema, { a: { type: 'null' } }, 'input schema is invalid'],
])('a declaration with %s %j is refused', (path, value, text) => {
  expect(() => clean(changed(declarations, path, value))).toThrow(text)
})

it('a declaration is known only as it was written', () => {
  const [tool] = declarations
  expect(isKnown(tool!.name, { ...tool })).toBe(true)
  expect(isKnown(tool!.name, { ...tool, description: `${tool!.description}。` })).toBe(false)
  expect(isKnown('other', tool)).toBe(false)
  // The names differ and the tool itself is sound, so the count of 17 against a limit of 16 is
  // what gets refused.
  expect(() => clean(Array.from({ length: 17 }, (_, index) => ({ ...tool, name: `tool${index}` })))).toThrow('bounded')
})
