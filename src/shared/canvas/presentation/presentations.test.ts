/*
 * Checks the presentation helpers on small hand-made nodes and assets: source identities, the
 * order of image candidates, pending video, playable audio addresses, cloud origins and document
 * previews. Most node cases go through the real draft adapter, so they also depend on how it reads
 * a draft. No state is shared between the cases beyond a few constant helpers.
 */
import { expect, it } from 'vitest'
import { NODE_TYPES } from '../constants.ts'
import { runtimeNodeFromDraft } from '../scene/adapter/from-draft.ts'
import type { NodeKind } from '../types.ts'
import {
  projectImagePresentation,
  projectVideoPresentation,
  resolveAudioResultUrl,
} from './generation-presentations.ts'
import { buildVideoMediaPresentation } from './media-presentations.ts'
import { computePresentationSourceIdentity, readCloudMediaOrigin } from './source-identity.ts'
import { projectDocumentPresentation } from './text-presentations.ts'

/**
 * Has the 64 hex digits of a SHA-256 digest, so it passes as one; dropping a single character
 * makes it fail.
 */
const HEX = 'a'.repeat(64)
const node = (kind: NodeKind, data: object) =>
  runtimeNodeFromDraft({ id: 'n', type: NODE_TYPES[kind], data: { kind, ...data } }, 0)!
/**
 * The path follows from the id, "a" giving "/a.png", unless the extra fields override it.
 */
const asset = (id: string, more: object = {}) => ({ id, path: `/${id}.png`, ...more })

it('knows a verified picture everywhere and any other only in its place', () => {
  const identity = (contentSha256: string) =>
    computePresentationSourceIdentity({ asset: { contentSha256, path: '/a' }, nodeId: 'n', workflowScopeKey: 'k' })
  // An upper-case digest must give the lower-case key, and neither node, scope nor path may appear
  // in it.
  expect(identity(HEX.toUpperCase())).toBe(`8:verified|64:${HEX}|16:image-preview-v1`)
  // With 63 digits the digest is ignored and the place counts. The two "0:" parts are the absent
  // asset id and thumbnail.
  expect(identity(HEX.slice(1))).toBe('15:legacy-isolated|1:k|1:n|0:|2:/a|0:|16:image-preview-v1')
})

it('lists a grid before its tiles', () => {
  const tile = (candidateIndex: number) => asset(`t${candidateIndex}`, { semanticRole: 'mj-candidate', candidateIndex })
  // Deliberately listed backwards, so that the expected order cannot come from the input order.
  const generatedAssets = [tile(2), tile(1), asset('grid', { semanticRole: 'mj-grid' })]
  const image = projectImagePresentation(node('image', { generatedAssets }))
  expect(image?.imageCandidates.map(({ title }) => title)).toEqual(['MJ 四宫格', 'MJ 单图 1', 'MJ 单图 2'])
  expect(image).toMatchObject({ midjourney: true, selectedMjCandidateId: 'grid', phase: 'ready' })
})

it('keeps candidates in their places when another one is chosen', () => {
  const [a, b] = [asset('a'), asset('b')]
  // The chosen picture b leads generatedAssets, but the version lists a first. The candidates must
  // follow the version while the result address follows the choice.
  const data = { generatedAsset: b, generatedAssets: [b, a], artifactVersions: [{ assets: [a, b] }] }
  expect(projectImagePresentation(node('image', data))).toMatchObject({
    resultUrl: 'file:///b.png',
    imageCandidates: [{ id: 'a', title: '图片 1' }, { id: 'b' }],
  })
})

it('plays a pending video while the current one stays the result', () => {
  const pendingGeneratedArtifact = { token: 't', generatedAsset: { path: '/new.mp4' } }
  const video = projectVideoPresentation(
    node('video', { generatedAsset: { path: '/old.mp4' }, pendingGeneratedArtifact }),
  )
  // Both addresses are checked on one projection: the result stays old while the source to play is
  // already new.
  expect(video?.resultUrl).toBe('file:///old.mp4')
  expect(buildVideoMediaPresentation(video!, 'k')).toMatchObject({
    sourceUrl: 'file:///new.mp4',
    sourceHandoffToken: 't',
  })
})

// The mixed-case audio address must come back unchanged. Image data is refused although the asset
// calls itself audio, and a bare scheme without a host is refused too.
it.each([
  ['DATA:Audio/wav;base64,AA', true],
  ['data:image/png;base64,AA', false],
  ['javascript:alert(1)', false],
  ['https://', false],
])('plays %s: %s', (path, plays) => {
  expect(resolveAudioResultUrl({ generatedAsset: { type: 'audio', path } })).toBe(plays ? path : '')
})

it('trusts a cloud origin only when it names this asset', () => {
  const locator = { appId: 'app', taskId: 'task', assetId: 'asset', sha256: HEX, accountDigest: HEX }
  const json = JSON.stringify({ schema: 'runtime-generation-media-origin-v1', kind: 'image', ...locator })
  // Trailing spaces are valid JSON, so padding alters only the length: 2048 characters are
  // accepted and 2049 refused with the same content.
  const own = { parentTaskId: 'task', contentSha256: HEX, cloudMediaOriginJson: json.padEnd(2048) }
  expect(readCloudMediaOrigin(own)).toEqual(locator)
  expect(readCloudMediaOrigin({ ...own, parentTaskId: 'other' })).toBeUndefined()
  expect(readCloudMediaOrigin({ ...own, cloudMediaOriginJson: json.padEnd(2049) })).toBeUndefined()
})

it('previews a document without carriage returns and controls', () => {
  // A CRLF pair becomes one line break, not two; the lone carriage return becomes one as well, the
  // bell character goes and the tab stays.
  expect(projectDocumentPresentation(node('document', { text: 'a\r\nb\rc\u0007\td' }))?.previewText).toBe('a\nb\nc\td')
})
