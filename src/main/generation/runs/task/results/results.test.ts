/*
 * Follows a reply on its way to installed files: which assets are read from it, how a crop is
 * computed, and what materializeCloudAssets writes, refuses or cleans up. The media are built in
 * memory and passed inline or as a data address, and installations write to temporary folders. No
 * test needs a server, since the remaining addresses are refused before the download or cannot be
 * fetched at all.
 */
import { randomBytes } from 'node:crypto'
import { readdirSync } from 'node:fs'
import sharp from 'sharp'
import { describe, expect, it } from 'vitest'
import { images } from '#desktop/images.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { stagingFolderPath } from '#main/storage/grants/work/staging-paths.ts'
import { cropRectForAspect } from './image-aspect.ts'
import { materializeCloudAssets } from './materialization.ts'
import { runtimePayloadAssets } from './result-envelopes.ts'

const A = 'https://files.example/a'
const B = 'https://files.example/b'

describe('the assets of a reply', () => {
  // toMatchObject checks the listed members only, but the length of the list exactly. The first
  // two rows show asyncTask ignored beside assets and used when it stands alone. The third keeps
  // the longer naming, and the fourth drops the repeated A and numbers B by its place in the list.
  it.each<[unknown, object[]]>([
    [{ assets: [{ url: A }], asyncTask: { resultUrl: B } }, [{ url: A }]],
    [{ asyncTask: { resultUrl: B } }, [{ url: B, title: 'Nimbrel生成结果' }]],
    [{ assets: [{ url: A }], data: [{ url: A, name: '较长的名字较长的名字' }] }, [{ title: '较长的名字较长的名字' }]],
    [{ result: { image_urls: [A, B, A] } }, [{ url: A }, { url: B, title: 'Nimbrel生成结果 2' }]],
    [
      { files: [{ url: A, type: 'song', kind: 'audio', duration: 1.001, durationMs: 1001 }] },
      [{ type: 'audio', durationMs: 1001 }],
    ],
    [{ images: ['word', 'A'.repeat(81)] }, [{ b64Json: 'A'.repeat(81) }]],
    [[A], []],
  ])('are read from %j', (reply, assets) => expect(runtimePayloadAssets(reply)).toMatchObject(assets))

  // In the first row both namings share the address, but only one states a type, and that is
  // enough for a conflict. The last two rows fail on a value of the wrong kind, not on two values
  // that differ.
  it.each([
    { resultUrl: A, assets: [{ url: A, type: 'image' }] },
    { assets: [A], data: [A, B] },
    { assets: [{ url: A, image: { url: B } }] },
    { assets: [{ url: A, b64_json: 'AAAA' }] },
    { assets: [{ url: A, duration: 5, duration_ms: 4000 }] },
    { assets: [{ url: A, width: 'wide' }] },
    { assets: [{ url: A, parentTaskId: 7 }] },
  ])('are refused in %j', (reply) => expect(() => runtimePayloadAssets(reply)).toThrow('互相冲突'))
})

// The second and third rows lie on either side of the tolerance. The surplus of 13 pixels in the
// third gives x = round(6.5) = 7.
it.each([
  [1024, 1024, '16:9', { y: 224, width: 1024, height: 576, matches: false }],
  [1010, 1000, '1:1', { width: 1010, matches: true }],
  [1013, 1000, '1:1', { x: 7, width: 1000, matches: false }],
])('crops %i × %i to %s', (width, height, ratio, crop) =>
  expect(cropRectForAspect(width, height, ratio)).toMatchObject(crop),
)

/**
 * At 64 × 36 the noise is already 16:9 and is installed without a crop, so the byte counts can be
 * compared with the input.
 */
const noise = () => sharp(randomBytes(64 * 36 * 3), { raw: { width: 64, height: 36, channels: 3 } })

/**
 * Three boxes of 12, 8 and 72 bytes, the last being 8 bytes of header and 64 zeros. Cut to 73 of
 * its 92 bytes, the clip ends inside mdat.
 */
const clip = () => Buffer.from(`\0\0\0\x0cftypisom\0\0\0\x08moov\0\0\0\x48mdat${'\0'.repeat(64)}`, 'latin1')

describe('installing', () => {
  const item = { capability: 'image', model: 'painter' } as const
  const node = { kind: 'image', generationSettings: { aspectRatio: '16:9' } }
  // A request passed in replaces the default as a whole, so a test that gives its own has to
  // repeat node if it wants the image settings.
  const install = (assets: object[], request: object = { node }) =>
    materializeCloudAssets(
      images,
      { assets },
      item,
      { projectFolderPath: temporaryFolder(), ...request },
      { expectedTaskId: 'task' },
    )

  it('crops a picture to the ratio that was asked for and keeps its format', async () => {
    const square = await sharp({ create: { width: 64, height: 64, channels: 3, background: 'red' } })
      .jpeg()
      .toBuffer()
    const [asset] = await install([{ b64Json: square.toString('base64') }])
    expect(asset).toMatchObject({
      aspectRatioCorrected: true,
      mimeType: 'image/jpeg',
      height: 36,
      parentTaskId: 'task',
    })
    // Reads the written file again, so the crop is proved on disk and not only in the record.
    expect(await images.inspect(asset!.path)).toMatchObject({ format: 'jpeg', width: 64, height: 36 })
  })

  it('keeps no picture as an address of its own bytes, which would fill the canvas file', async () => {
    const inline = `data:image/png;base64,${(await noise().png().toBuffer()).toString('base64')}`
    // fetch resolves data addresses by itself, so this takes the download branch without a
    // network.
    const [asset] = await install([{ url: inline }])
    expect(asset).toMatchObject({ mimeType: 'image/png', width: 64 })
    // Searching the whole record finds a copy of the address under any member.
    expect(JSON.stringify(asset)).not.toContain('base64')
  })

  it('leaves no picture behind when a later one of the same result fails', async () => {
    const projectFolderPath = temporaryFolder()
    const b64Json = (await noise().png().toBuffer()).toString('base64')
    // The first picture is valid and gets staged before the second turns out to be a page of HTML,
    // so the empty folder below shows that the staged file was discarded.
    const failing = install([{ b64Json }, { b64Json: btoa('<html>error</html>') }], { node, projectFolderPath })
    await expect(failing).rejects.toThrow('Nimbrel图片产物')
    expect(readdirSync(stagingFolderPath(projectFolderPath))).toEqual([])
  })

  it('refuses the assets of another task, and bytes that are no picture', async () => {
    // The task ids are compared before any download, so this address is never requested.
    await expect(install([{ url: A, parentTaskId: 'other' }])).rejects.toMatchObject({
      code: 'CLIENT_TASK_IDENTITY_MISMATCH',
    })
    await expect(install([{ b64Json: btoa('<html>error</html>') }])).rejects.toThrow('Nimbrel图片产物')
  })

  it.each(['png', 'jpeg', 'webp', 'mp4'] as const)('takes a whole %s file and refuses a cut one', async (format) => {
    const bytes = format === 'mp4' ? clip() : await noise().toFormat(format).toBuffer()
    const installed = (file: Buffer) =>
      install([{ type: format === 'mp4' ? 'video' : 'image', b64Json: file.toString('base64') }])
    expect(await installed(bytes)).toMatchObject([{ sizeBytes: bytes.length }])
    // The last fifth is cut away; subarray drops the fraction of the index.
    await expect(installed(bytes.subarray(0, bytes.length * 0.8))).rejects.toThrow('不完整或已损坏')
  })

  it.each([
    ['WAV', `RIFF\0\0\0\0WAVELIST\x04\0\0\0notedata\0\0\0\0${'\0'.repeat(64)}`, 32],
    ['MP3', `ID3\x03\0\0\0\0\0\x20${'\0'.repeat(32)}\xff\xfb\x14\0${'\0'.repeat(92)}`, 42],
  ])('takes a %s file with sound and refuses its header alone', async (_format, text, headerLength) => {
    // latin1 turns each character into one byte, so the header lengths count characters. In the
    // WAV row 12 + 12 + 8 = 32 ends just behind the header of the data chunk, and in the MP3 row
    // 10 + 32 = 42 ends with the tag.
    const bytes = Buffer.from(text, 'latin1')
    const installed = (file: Buffer) => install([{ type: 'audio', b64Json: file.toString('base64') }])
    expect(await installed(bytes)).toMatchObject([{ sizeBytes: bytes.length }])
    await expect(installed(bytes.subarray(0, headerLength))).rejects.toThrow('不完整或已损坏')
  })

  it('leaves a video that cannot be fetched in the cloud, unless the run promised a local file', async () => {
    // fetch does not know this scheme, so the download fails without a network.
    const video = { url: 'unreadable:clip', type: 'video' }
    expect(await install([video], {})).toMatchObject([{ path: video.url, mimeType: 'video/mp4' }])
    // The binding makes this a media run, where the download error is rethrown with its message
    // intact and no remote record is made.
    await expect(
      install([video], { generationCommitBinding: { nodeType: 'video', resultPolicy: 'media-result-v1' } }),
    ).rejects.toThrow('fetch failed')
  })
})
