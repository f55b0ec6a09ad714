/*
 * Runs the loading and verifying of a canvas against real files in temporary folders. The first
 * two tests walk through the refusals, of the content and then of the path; the third follows one
 * canvas through references, digests and summary; the last edits the files step by step and
 * watches which digests move. Each case starts from the small valid `draft` and spoils or replaces
 * one part of it.
 */
import { mkdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { loadLocalWorkflowPerformanceSource as load, verifyLocalWorkflowPerformanceSource } from './local-source.ts'

/**
 * `more` is spread last, so it can replace the type or the position as well as add members.
 */
const node = (id: string, data: object = {}, more: object = {}) => ({
  id,
  type: 'tessary-v2-material',
  position: { x: 0, y: 0 },
  data,
  ...more,
})
const picture = node('a', { kind: 'image', filePath: 'media/a.png' })
/**
 * Two nodes are just enough for the default minimum, and one of them shows a picture, which meets
 * the minimum of one reference.
 */
const draft = { version: 1, nodes: [picture, node('b')], edges: [], updatedAt: 1 }

/** A canvas beside the pictures `a.png` and `b.png`. */
function saveCanvas(v2Canvas: unknown = draft, name = 'Mine.KelpFlow.json'): string {
  const folder = temporaryFolder()
  mkdirSync(join(folder, 'media'))
  // Each picture holds its own name as content, so each is 5 bytes long; the total of 10 expected
  // further down comes from this.
  for (const file of ['a.png', 'b.png']) writeFileSync(join(folder, 'media', file), file)
  // Bytes are written as they are, which allows a file that is empty or no JSON; anything else is
  // wrapped as a canvas.
  const text = v2Canvas instanceof Uint8Array ? v2Canvas : JSON.stringify({ draft: { v2Canvas } })
  writeFileSync(join(folder, name), text)
  return join(folder, name)
}

/**
 * One more than the default limit of 512, and none of the files exists. The full list must fail
 * for its number before any file is looked for; its first two nodes pass the count and fail as
 * missing.
 */
const manyPictures = Array.from({ length: 513 }, (_, index) => node(`n${index}`, { filePath: `missing/${index}.png` }))
const NO_DRAFT = 'The workflow does not contain a supported V2 canvas draft.'
const NO_GRAPH = 'The workflow contains an invalid V2 canvas graph.'
const NO_NODE = 'The workflow contains an invalid V2 canvas node.'
const NO_VIEWPORT = 'The workflow contains an invalid V2 canvas viewport.'

// The fourth column gives the message where one code is used with several; without it any text
// will do.
it.each<[string, unknown, string, string?]>([
  ['no draft', null, 'INVALID_V2_DRAFT', NO_DRAFT],
  ['another version', { ...draft, version: 2 }, 'INVALID_V2_DRAFT', NO_DRAFT],
  ['one node', { ...draft, nodes: [picture] }, 'TOO_FEW_NODES'],
  ['no list of nodes', { ...draft, nodes: undefined }, 'TOO_FEW_NODES'],
  ['no edges', { ...draft, edges: undefined }, 'INVALID_V2_DRAFT', NO_GRAPH],
  [
    'a node without a place',
    { ...draft, nodes: [picture, node('b', {}, { position: {} })] },
    'INVALID_V2_DRAFT',
    NO_NODE,
  ],
  ['a flat viewport', { ...draft, viewport: { x: 0, y: 0, scale: 0 } }, 'INVALID_V2_DRAFT', NO_VIEWPORT],
  ['an empty viewport', { ...draft, viewport: null }, 'INVALID_V2_DRAFT', NO_VIEWPORT],
  [
    'media on the network alone',
    { ...draft, nodes: [node('a', { objectUrl: 'HTTPS://x/a.png' }), node('b')] },
    'NO_REAL_REFERENCES',
  ],
  ['too many media', { ...draft, nodes: manyPictures }, 'TOO_MANY_REFERENCES'],
  ['a medium that is gone', { ...draft, nodes: manyPictures.slice(0, 2) }, 'REFERENCE_MISSING'],
  ['a folder as its medium', { ...draft, nodes: [node('a', { filePath: 'media' }), node('b')] }, 'REFERENCE_MISSING'],
  [
    'an address of no file',
    { ...draft, nodes: [node('a', { objectUrl: 'file:///%' }), node('b')] },
    'INVALID_REFERENCE',
  ],
  ['no JSON', Buffer.from('\uFEFF{}'), 'SOURCE_JSON'],
  ['nothing', new Uint8Array(), 'SOURCE_SIZE'],
])('refuses a canvas with %s', async (_, canvas, code, message = expect.any(String) as string) => {
  await expect(load(saveCanvas(canvas))).rejects.toMatchObject({ name: 'LocalWorkflowPerformanceError', code, message })
})

it('refuses a path that names no canvas file', async () => {
  const folder = join(temporaryFolder(), 'folder.kelpflow.json')
  mkdirSync(folder)
  // Should a load succeed by mistake, the result has no `code`, and the comparison with the
  // expected one fails.
  const refused = async (path: string) => ((await load(path).catch((error: unknown) => error)) as { code: string }).code
  // In turn: empty, relative, with the wrong ending, and with a NUL character.
  expect(await Promise.all(['', 'a.kelpflow.json', '/a.json', '/a\0.kelpflow.json'].map(refused))).toEqual(
    Array(4).fill('INVALID_SOURCE_PATH'),
  )
  // The folder's name ends as a canvas should, so the path is accepted and the refusal comes from
  // the look at the disk.
  expect(await refused(folder)).toBe('SOURCE_NOT_FILE')
  expect(await refused(`${folder}.kelpflow.json`)).toBe('SOURCE_UNREADABLE')
  await expect(load(saveCanvas(), { maxBytes: 50 })).rejects.toMatchObject({ code: 'SOURCE_SIZE' })
})

it('tells a canvas by counts and geometry, and each of its files once', async () => {
  const path = saveCanvas()
  const address = pathToFileURL(join(path, '../media/b.png')).href
  // `media/A.png` and `media/a.png` differ in case alone and become one reference. The spelling
  // met last is kept, here that of the second node, which is also the one on the disk. The blanks
  // around the first path are trimmed, and the null asset is passed over.
  const nodes = [
    node('a', { kind: 'image', filePath: ' media/A.png ', previewWidth: 800 }, { position: { x: '-100', y: 10 } }),
    node('b', { kind: 'video', thumbnailPath: 'media/a.png', generatedAssets: [{ url: address }, null] }),
    node('c', {}, { type: 'tessary-v2-basic-audio', style: { width: '640px' }, position: { x: 700, y: null } }),
    node('d', { kind: 'image', objectUrl: 'data:image/png,' }, { type: 'tessary-v2-basic-table' }),
  ]
  writeFileSync(path, JSON.stringify({ draft: { v2Canvas: { ...draft, nodes } } }))
  const { references, integrity, summary } = await load(path)
  expect(references).toEqual([join(path, '../media/a.png'), join(path, '../media/b.png')])
  expect(integrity).toMatchObject({ referenceCount: 2, totalReferenceBytes: 10, missingReferenceCount: 0 })
  // The box follows from the sizes: the first node spans x -100 to 700 and y 10 to 230, the audio
  // node x 700 to 1340 and y 0 to 120. That makes 1340 + 100 = 1440 wide and 230 high. The table's
  // `kind` does not make it an image, and the audio node shows no file, hence `realAudio` 0.
  expect(summary).toEqual({
    documentCount: 0,
    edgeCount: 0,
    groupCount: 0,
    mediaCounts: { audio: 1, image: 1, realAudio: 0, realImage: 1, realVideo: 1, video: 1 },
    nodeCounts: {
      byType: { 'tessary-v2-basic-audio': 1, 'tessary-v2-basic-table': 1, 'tessary-v2-material': 2 },
      total: 4,
    },
    tableCount: 1,
    worldBounds: { x: -100, y: 0, width: 1440, height: 230 },
  })
})

it('sees whether the canvas or a medium has changed since', async () => {
  const path = saveCanvas()
  const medium = join(path, '../media/a.png')
  const before = await load(path)
  // Gives the verdict followed by the names of those digests that stayed equal.
  const compare = async () => {
    const { current, unchanged } = await verifyLocalWorkflowPerformanceSource(before)
    const same = (['workflowSha256', 'draftSha256', 'mediaManifestSha256'] as const).filter(
      (name) => current.integrity[name] === before.integrity[name],
    )
    return [unchanged, ...same]
  }
  // A new modification time alone enters no digest.
  utimesSync(medium, 1, 1)
  expect(await compare()).toEqual([true, 'workflowSha256', 'draftSha256', 'mediaManifestSha256'])
  // The same length with another first letter: the size cannot give the change away, the content
  // digest must.
  writeFileSync(medium, 'A.png')
  expect(await compare()).toEqual([false, 'workflowSha256', 'draftSha256'])
  writeFileSync(medium, 'a.png')
  // Saves the same canvas with `version` moved to the end, a new `updatedAt`, indentation and
  // `0.0` for 0. The bytes differ, so the verdict is false, but the canonical digest holds.
  const { version, ...rest } = draft
  const resaved = JSON.stringify({ draft: { v2Canvas: { ...rest, updatedAt: 2, version } } }, null, 2)
  writeFileSync(path, resaved.replace('"x": 0', '"x": 0.0'))
  // Makes sure that the replacement above really found its text.
  expect(readFileSync(path, 'utf8')).toContain('0.0')
  expect(await compare()).toEqual([false, 'draftSha256', 'mediaManifestSha256'])
  writeFileSync(path, '{}')
  await expect(compare()).rejects.toMatchObject({ code: 'INVALID_V2_DRAFT' })
  await expect(verifyLocalWorkflowPerformanceSource({})).rejects.toMatchObject({ code: 'INVALID_SNAPSHOT' })
})
