/*
 * Exercises the preparation of references from the first check to the inline form, with the real
 * image codec and cache files in temporary folders. The cases cover refusals, what is reported
 * after an upload, the byte budget of a list, the lifetime of cache entries, the compaction of
 * photos and the older inline reading. The upload service itself is not imitated, so no case here
 * covers a successful upload.
 */
import { randomBytes } from 'node:crypto'
import sharp from 'sharp'
import { expect, it } from 'vitest'
import { images } from '#desktop/images.ts'
import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { compactReferenceImage } from './image-compaction.ts'
import { legacyRuntimeReferencePolicy, referenceAssetsForRuntime } from './inline-references.ts'
import { postflightRuntimeReferenceAssets, validateRuntimeReferenceAssets } from './reference-checks.ts'
import { ensureRuntimeReferenceAssetUrls } from './reference-uploads.ts'
import { createUploadCache, uploadCacheKey } from './upload-cache.ts'

/**
 * The stray capital and space in the type and the upper-case extension before a query make the
 * cases depend on normalisation.
 */
const picture = (id: string, fields: object = {}) => ({
  id,
  type: 'Image ',
  url: `https://files.example/${id}.JPG?x`,
  ...fields,
})
const INLINE = 'data:image/png;base64,AAAA'
/**
 * The cast is needed because just the three fields that the cache key reads are filled in.
 */
const CLOUD = { baseUrl: 'http://127.0.0.1:1', appId: 'app', accessToken: 'token' } as CloudSettings

// Each row gives a capability, the references and a part of the first error. The first row holds
// two pictures with different ids but the same node, which makes them duplicates. The third has
// nine pictures against a limit of eight, and the sixth lies one byte above 30 MiB.
it.each<[string, object[], string]>([
  ['image', [picture('a', { sourceNodeId: 'n' }), picture('b', { sourceNodeId: 'n' })], '参考图2 已经作为参考输入'],
  ['image', [{ type: 'document', title: '剧本' }], '剧本 不是当前模型'],
  ['image', [...'abcdefghi'].map((id) => picture(id)), '当前模型最多支持 8 个图片参考'],
  ['image', [{ type: 'image', path: '/etc/passwd' }], '参考素材文件已失效'],
  ['image', [{ type: 'image', __mainOwnedBytes: Buffer.alloc(4) }], '素材格式无法识别'],
  ['image', [picture('a', { sizeBytes: 30 * 2 ** 20 + 1 })], '超过图片参考的 30MB 上传上限'],
  ['video', [{ type: 'video', dataUrl: INLINE }], '文件类型与视频参考不一致'],
  ['audio', [{ type: 'audio', url: 'https://files.example/a.m4a' }], '仅支持 mp3 / wav'],
  ['audio', [{ type: 'audio', url: 'https://files.example/a.WAV?x', sizeBytes: 8e6 }], '不能超过 7MB'],
])('refuses %s references: case %#', (capability, referenceAssets, sentence) => {
  const { assets, errors } = validateRuntimeReferenceAssets(
    { referenceAssets },
    capability,
    legacyRuntimeReferencePolicy(capability),
  )
  expect(errors[0]).toContain(sentence)
  // One bad reference empties the list: in the first row picture 'a' alone would be acceptable,
  // yet nothing is returned.
  expect(assets).toEqual([])
})

it('tells the service nothing local about an uploaded reference', () => {
  const uploaded = picture('a', { dataUrl: INLINE, path: '/home/a.png', runtimeUploadComplete: true })
  // The picture declares no type, so image/jpeg comes from the .JPG in its address and not from
  // the PNG data URL, which counts as local. The title is the numbered fallback for index 0.
  expect(
    postflightRuntimeReferenceAssets({ referenceAssets: [uploaded] }, { capability: 'image', model: 'm' }, '').assets,
  ).toEqual([{ id: 'a', mimeType: 'image/jpeg', title: '参考图1', type: 'image', url: uploaded.url }])
})

it('checks the byte budget of the whole list before the first upload', async () => {
  const services = { images, uploadCache: createUploadCache(temporaryFolder(), {}) }
  // fill puts the same object in all four places, so 196 MiB are counted while one buffer of 49
  // MiB is allocated.
  const referenceAssets = Array<object>(4).fill({ type: 'video', __mainOwnedBytes: Buffer.alloc(49 * 2 ** 20) })
  // Checking the code tells the refusal of the budget apart from a failed upload.
  await expect(ensureRuntimeReferenceAssetUrls(services, CLOUD, { referenceAssets })).rejects.toMatchObject({
    code: 'CLIENT_REFERENCE_TOTAL_TOO_LARGE',
  })
})

// The empty environment selects the default age of 1,200,000 ms. An entry must be younger than
// that, so one of exactly this age is already stale.
it('reuses an upload only under the same token and for twenty minutes', () => {
  const cache = createUploadCache(temporaryFolder(), {})
  const keyOf = (accessToken: string) =>
    uploadCacheKey({ ...CLOUD, accessToken }, 'runtime_reference', 'image', {
      bytes: Buffer.alloc(1),
      mimeType: 'image/png',
    })
  const entry = { filename: 'a.png', kind: 'image', url: 'https://files.example/a' }
  cache.remember(keyOf('fresh'), { ...entry, uploadedAt: Date.now() })
  cache.remember(keyOf('stale'), { ...entry, uploadedAt: Date.now() - 1_200_000 })
  // Its age is about minus 60,000 ms, which fails the test for a negative age although it is below
  // the maximum.
  cache.remember(keyOf('before the clock was set back'), { ...entry, uploadedAt: Date.now() + 60_000 })
  const tokens = ['fresh', 'stale', 'before the clock was set back', 'other']
  expect(tokens.filter((token) => cache.findFresh(keyOf(token)))).toEqual(['fresh'])
})

it('shrinks a large photo upright, and leaves alone what it cannot read', async () => {
  // Random pixels compress badly, so the JPEG stays large enough to be compacted.
  const noise = sharp(randomBytes(2000 * 1000 * 3), { raw: { width: 2000, height: 1000, channels: 3 } })
  const bytes = await noise
    .withMetadata({ orientation: 6 })
    .jpeg({ quality: 100, chromaSubsampling: '4:4:4' })
    .toBuffer()
  const shrunk = await compactReferenceImage(images, { bytes, mimeType: 'image/jpeg' })
  // Orientation 6 means a quarter turn: the 2000 by 1000 pixels are shown as 1000 by 2000. Scaled
  // to a longest side of 1600 that gives 800 by 1600, and orientation 1 shows that the turn is now
  // in the pixels.
  expect(await images.inspect(shrunk.bytes)).toMatchObject({ width: 800, height: 1600, orientation: 1 })
  const unreadable = { bytes: Buffer.alloc(3_000_000), mimeType: 'image/png' }
  // Expects the very same object back, not an equal copy. Comparing outside expect also keeps a
  // failure from printing three million bytes.
  expect((await compactReferenceImage(images, unreadable)) === unreadable).toBe(true)
})

it('sends pictures inline in the older reading, but no local clip', async () => {
  const read = (reference: object) => referenceAssetsForRuntime(images, { referenceAssets: [reference] }, 'video')
  expect((await read({ type: 'image', __mainOwnedBytes: Buffer.alloc(3) })).assets).toMatchObject([{ dataUrl: INLINE }])
  expect((await read({ type: 'video', title: '片段', path: '/a.mp4' })).errors).toEqual([
    '片段 是本地视频，Nimbrel视频参考目前需要公网 URL。',
  ])
})
