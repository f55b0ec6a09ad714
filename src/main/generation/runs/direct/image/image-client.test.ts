/*
 * Runs image generation against relays that record what they receive, and checks the staged file,
 * the text for the user and the requests. The shared `png` is 64 × 64 and `jpeg` 64 × 32, and the
 * expected sizes follow from that. The cases cover the search for an accepted size, edits with
 * three kinds of source, translated failures, refusals before sending, and two parser edge cases.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import sharp from 'sharp'
import { expect, it } from 'vitest'
import { images } from '#desktop/images.ts'
import { readImageSize } from '#main/media/decoding/images/image-header.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { API_KEY, formOf, imageAt, poolWith, requestWith, startRelay } from '../testing.ts'
import { runImageGeneration } from './image-client.ts'
import { firstImagePayload } from './image-protocol.ts'

const square = () => sharp({ create: { width: 64, height: 64, channels: 3, background: 'teal' } })
const png = await square().png().toBuffer()
const jpeg = await square().resize(64, 32).jpeg().toBuffer()
const run = (baseUrl: string, request = requestWith(), item?: object) =>
  runImageGeneration(images, poolWith('image', baseUrl, item), request)

it('finds the endpoint and a size that it takes, then crops and stages the picture', async () => {
  const { origin } = await startRelay(({ path, body }) => {
    if (path !== '/images/generations') return undefined
    // Refuses the 2k size for 16:9, so that the run has to move on to another payload; the
    // diagnostic below shows 1536x1024 as the one accepted.
    if (body.includes('2048x1152')) return { status: 400, body: { message: 'unsupported size' } }
    return { body: { data: [{ b64_json: png.toString('base64') }] } }
  })
  // The reference has a blank path and must not turn the run into an edit.
  const result = await run(
    origin,
    requestWith({ aspectRatio: '16:9', sizePreset: '2k' }, { referenceAssets: [imageAt(' ')] }),
  )
  if (!result.ok) throw new Error(result.error)
  const { path } = result.assets![0]!
  // The relay returns a square although 16:9 was asked for, so the height is cropped to 64 × 9 /
  // 16 = 36.
  expect(readImageSize(readFileSync(path), ['image/png'])).toEqual({ width: 64, height: 36 })
  expect(result.output).toBe(`图片生成完成：m1 生成图\n模型：m1\n尺寸：64 × 36\n文件：${path}`)
  expect(result.diagnostic).toMatchObject({
    prompt: '山',
    size: '1536x1024',
    aspectRatioCorrected: true,
    originalSize: { width: 64, height: 64 },
  })
})

it('edits local, inline and remote sources, and downloads without the key', async () => {
  const files = await startRelay(() => ({ body: jpeg, headers: { 'content-type': 'image/jpeg' } }))
  const { origin, seen } = await startRelay(() => ({ body: { images: [`${files.origin}/result`] } }))
  const local = join(temporaryFolder(), 'a b.webp')
  writeFileSync(local, png)
  const referenceAssets = [
    imageAt(pathToFileURL(local).href),
    imageAt(`data:image/png;base64,${png.toString('base64')}`, '草图'),
    { ...imageAt(`${files.origin}/c.jpg`), referenceLabel: '图3' },
  ]
  const result = await run(`${origin}/v1`, requestWith({}, { referenceAssets }))
  expect(result).toMatchObject({
    mode: 'remote-image-edit-model',
    assets: [{ mimeType: 'image/jpeg', width: 64, height: 32 }],
  })
  // Names come from the label, then the title, then the file name; the upload below ignores the
  // label and sends c.jpg.
  expect(result).toHaveProperty('output', expect.stringContaining('源图：a b.webp、草图、图3'))
  expect((await formOf(seen[0]!)).getAll('image[]')).toMatchObject([
    { name: 'a b.webp', type: 'image/webp' },
    { name: '草图', size: png.length },
    { name: 'c.jpg', type: 'image/jpeg' },
  ])
  // Two requests reach the file server, one for the source c.jpg and one for the result, both on
  // another origin than the configured one.
  expect(files.seen.map(({ headers }) => headers.authorization)).toEqual([undefined, undefined])
})

it.each([
  [401, { message: `Incorrect API key: ${API_KEY}` }, '是否正确。原始错误：Incorrect API key: [已隐藏]'],
  [
    503,
    { message: 'No available channel for model m1 under group vip' },
    '没有找到 m1 的可用图片通道。当前分组：vip。',
  ],
  [200, { data: [] }, '图片模型没有返回图片数据。'],
  [200, { data: [{ b64_json: 'AAAA' }] }, '图片模型产物返回的不是有效图片'],
])('explains the answer %i %j', async (status, body, text) => {
  const { origin } = await startRelay(() => ({ status, body }))
  expect(await run(origin)).toEqual({ ok: false, error: expect.stringContaining(text) as string })
})

it.each([
  [{ apiKey: '' }, {}, '请先在模型广场把图片模型加入画布。'],
  [{}, { node: { input: ' ' }, source: '山' }, '请先输入图片提示词。'],
  [{}, { referenceAssets: [imageAt('relative.png')] }, '走文生图。原始错误：源图文件不存在'],
])('sends nothing with %j %j', async (item, more, text) => {
  const { origin, seen } = await startRelay(() => undefined)
  expect(await run(origin, requestWith({}, more), item)).toHaveProperty('error', expect.stringContaining(text))
  expect(seen).toEqual([])
})

it('passes over an item whose first field is no text, and a JPEG that ends early', () => {
  // An object under b64_json rules out the whole first item, even its url; an empty text only
  // makes the search go on to image_url.
  expect(
    firstImagePayload({
      data: [
        { b64_json: {}, url: 'a' },
        { b64_json: '', image_url: { url: ' b ' } },
      ],
    }),
  ).toBe('b')
  // Eight bytes from the ffc0 marker end halfway through the two-byte width, so the height is
  // there but the size is incomplete.
  expect(readImageSize(jpeg.subarray(0, jpeg.indexOf('ffc0', 0, 'hex') + 8), ['image/jpeg'])).toBeUndefined()
})
