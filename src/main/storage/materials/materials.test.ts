/*
 * Tests the material channels from the outside: each request goes through a simulated page to the
 * handlers that `registerMaterials` installs, and the results are checked on a real disk. `opened`
 * prepares a fresh storage with one open canvas, and a test replaces single needs, such as the
 * limits or the poster drawer, through its argument. Only the test of running copies calls the
 * import budget directly. Several cases also watch the file gate, which has to be free during long
 * work and is not waited for when busy.
 */
import { existsSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import sharp from 'sharp'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { images } from '#desktop/images.ts'
import { MATERIAL_CHANNELS as CHANNELS } from '#shared/bridge/materials.ts'
import { startStorage, succeeded } from '../grants/testing.ts'
import { heldCanonicalOperations, tryAcquireCanonicalObjects } from '#main/platform/files/file-gate.ts'
import { diskStepsOf, REPLACED_DURABLY } from '#main/platform/files/testing.ts'
import { putFile, textOf } from '../projects/testing.ts'
import { createImportBudget } from './import-budget.ts'
import { type MaterialNeeds, registerMaterials } from './register.ts'

/**
 * Equals the default free space reserve of 512 MiB, that is 512 × 1,048,576 bytes.
 */
const RESERVE = 536_870_912n
/**
 * With a block size of one byte, the number of free blocks is the number of free bytes.
 */
const volumeOf = (bytes: bigint) => () => ({ bsize: 1n, bavail: bytes })

async function opened(needs: Partial<MaterialNeeds> = {}) {
  const app = startStorage()
  // Twice the reserve leaves 512 MiB for imports, so free space does not get in the way of a test
  // that is about something else.
  const statfs = volumeOf(2n * RESERVE)
  registerMaterials({ ...app, images, statfs, temporaryFolder: app.base, drawPoster: async () => null, ...needs })
  const rootGrantId = await app.open('a')
  const ask: typeof app.page.request = (channel, fields) =>
    app.page.request(channel, { rootGrantId, ...(fields as object) })
  // Drops a file called `name` and then asks for its import under `fileName`, so the two names can
  // differ.
  async function importFile(assetType: string, name: string, content: string, fileName = name) {
    const sourceCapabilityId = await app.drop(rootGrantId, name, content)
    return ask(CHANNELS.importMaterialFile, { assetType, fileName, sourceCapabilityId })
  }
  const artifacts = (folder: string) => readdirSync(join(app.root, '.tessary', 'artifacts', folder))
  return { ...app, rootGrantId, ask, importFile, artifacts }
}

describe('an import', () => {
  // 2,500,000 bytes, enough for the copy to be still under way after one turn of the event loop,
  // as the gate test below needs.
  const SEVERAL_PIECES = '0123456789'.repeat(250_000)

  it('copies under the display name with the extension of the source', async () => {
    const { importFile } = await opened()
    // The type is trimmed and put in lower case. Of the display name, the folder part and '.mp4'
    // are dropped and the space becomes a hyphen; '.mov' comes from 'clip.MOV'.
    const { filePath } = succeeded(await importFile(' VIDEO ', 'clip.MOV', SEVERAL_PIECES, '../第 一场.mp4'))
    expect(filePath).toMatch(/videos.1-\d{8}-第-一场\.mov$/)
    // Comparing to a boolean keeps a failure from printing both long strings.
    expect(textOf(filePath) === SEVERAL_PIECES).toBe(true)
    // The name is cut, but never through a character.
    const longName = `${'长'.repeat(59)}🎬🎬.txt`
    // Each clapper board takes two UTF-16 units, so a cut after 60 units would split the first
    // one. The expected name stops at the 59 characters before it.
    expect(succeeded(await importFile('document', longName, 'x')).filePath).toMatch(/-长{59}\.txt$/)
  })

  it.each([
    ['pdf', 'a.pdf', 'x', '不支持的素材类型。'],
    ['document', 'a.pdf', '', '暂不支持此文档格式。'],
    ['image', 'a.png', '', '导入素材为空或身份无效。'],
    ['image', 'a.png', 'large', '单个导入素材超过安全上限。'],
    ['document', 'a.docx', 'four', expect.any(String)],
  ])('of a %s from %s holding "%s" is refused and costs no budget', async (type, name, content, error) => {
    // The session limit of four bytes is the probe: 'four' fits afterwards only if the refused
    // import cost nothing, and then uses it up, so that a single byte more is refused. The
    // 'a.docx' row fails after its reservation was made, which shows that the reservation is
    // released.
    const { importFile } = await opened({ materialImportMaxBytes: 4, materialImportSessionMaxBytes: '4' })
    expect(await importFile(type, name, content)).toEqual({ ok: false, error })
    expect(await importFile('document', 'b.TXT', 'four')).toMatchObject({
      document: { content: 'four', extension: 'txt' },
    })
    expect(await importFile('audio', 'c.wav', '1')).toMatchObject({
      error: '当前画布本次会话导入素材累计大小超过安全上限。',
    })
  })

  it('leaves the gate free while it copies, and nothing behind when the page leaves the canvas', async () => {
    const { drop, ask, rootGrantId, root, artifacts, page } = await opened()
    const sourceCapabilityId = await drop(rootGrantId, 'clip.mp4', SEVERAL_PIECES)
    const answer = ask(CHANNELS.importMaterialFile, { assetType: 'video', sourceCapabilityId })
    // One turn of the event loop lets the import be admitted, so its unfinished file is already in
    // the folder while the answer is pending.
    await new Promise(setImmediate)
    expect(artifacts('videos')).toHaveLength(1)
    // Acquiring the root yields nothing if the import still holds it, and the call on the result
    // would then throw.
    tryAcquireCanonicalObjects([root])!.release()
    page.reload()
    expect(await answer).toEqual({ ok: false, error: '画布存储授权无效。' })
    expect(artifacts('videos')).toEqual([])
  })

  it('counts copies that are still running against the free space', () => {
    // Exactly ten bytes are free above the reserve and the first copy takes them all. The second
    // request uses another key, which shows that space is counted by root.
    const { reserveMaterialImport } = createImportBudget({ statfs: volumeOf(RESERVE + 10n) })
    const running = reserveMaterialImport('key', '/root', 10n)
    expect(() => reserveMaterialImport('other', '/root', 1n)).toThrow('目标磁盘剩余空间不足，已取消素材导入。')
    running.release()
    reserveMaterialImport('other', '/root', 1n)
  })
})

describe('a thumbnail', () => {
  const picture = (width: number, height: number, orientation = 1) =>
    sharp({ create: { width, height, channels: 3, background: 'teal' } })
      .withMetadata({ orientation })
      .jpeg()
      .toBuffer()

  // The long side is reduced to 960: 1920 by 1080 is halved, 800 by 600 is not enlarged, and a
  // height of 0.48 is kept at 1. Orientation 6 is a quarter turn, so the sides change places.
  it.each([
    [1920, 1080, 1, [960, 540]],
    [1920, 1080, 6, [540, 960]],
    [800, 600, 1, [800, 600]],
    [2000, 1, 1, [960, 1]],
  ])('of %i by %i in orientation %i measures %j and is made once', async (width, height, orientation, size) => {
    const convert = vi.fn(images.convert)
    const { root, ask } = await opened({ images: { ...images, convert } })
    writeFileSync(join(root, 'a.jpg'), await picture(width, height, orientation))
    const thumbnail = (expectedContentSha256: string) =>
      ask(CHANNELS.ensureCanvasImageThumbnail, { sourceFilePath: 'a.jpg', expectedContentSha256 })
    // A hash that is malformed is ignored, not refused. The two durable replacements are the
    // thumbnail and the smaller card picture.
    expect(await diskStepsOf(() => thumbnail('malformed'))).toEqual([...REPLACED_DURABLY, ...REPLACED_DURABLY])
    const first = succeeded(await thumbnail('malformed'))
    expect(await images.inspect(first.thumbnailPath)).toMatchObject({ width: size[0], height: size[1] })
    expect(await thumbnail(first.contentSha256.toUpperCase())).toEqual(first)
    const card = await images.inspect(first.cardPath)
    expect(Math.max(card.width, card.height)).toBe(384)
    // Three requests have succeeded by now, but only the first one converted anything, once for
    // each of its two files.
    expect(convert).toHaveBeenCalledTimes(2)
    // A well-formed hash that differs from the content is a conflict, even though the thumbnail
    // exists.
    expect(await thumbnail('0'.repeat(64))).toMatchObject({ error: '图片素材内容身份冲突，请刷新画布后重试。' })
  })

  it('is made anew once the picture has changed, or the cache was emptied', async () => {
    const { root, ask } = await opened()
    const request = { sourceFilePath: 'a.jpg' }
    const thumbnail = async () => succeeded(await ask(CHANNELS.ensureCanvasImageThumbnail, request))
    writeFileSync(join(root, 'a.jpg'), await picture(80, 60))
    const first = await thumbnail()
    writeFileSync(join(root, 'a.jpg'), await picture(60, 80))
    const second = await thumbnail()
    expect(second.contentSha256).not.toBe(first.contentSha256)
    expect(await images.inspect(second.thumbnailPath)).toMatchObject({ width: 60, height: 80 })
    // The source is unchanged, so the answer has to be equal to the earlier one, with the deleted
    // file back in its place.
    rmSync(second.thumbnailPath)
    expect(await thumbnail()).toEqual(second)
    expect(existsSync(second.thumbnailPath)).toBe(true)
  })
})

// The rows are a path outside the root, a link inside the root that leads out of it, and a missing
// file. Where no refusal is given, the fallback sentence of the channel is expected; audio answers
// with its fallback in all three.
it.each([
  ['../secret.bin', '素材不属于当前画布根。'],
  ['link.bin', '受控文件路径包含链接或联接点。'],
  ['不见了.bin', undefined],
])('no request reads %s, and none names a path in its refusal', async (sourceFilePath, refusal) => {
  const { base, root, ask } = await opened()
  putFile(join(base, 'secret.bin'), 'secret')
  symlinkSync(join(base, 'secret.bin'), join(root, 'link.bin'))
  const request = { sourceFilePath }
  expect([
    await ask(CHANNELS.ensureCanvasImageThumbnail, request),
    await ask(CHANNELS.ensureMaterialVideoThumbnail, request),
    await ask(CHANNELS.readMaterialAudioBytes, request),
  ]).toMatchObject([
    { error: refusal ?? '图片缩略图生成失败。' },
    { error: refusal ?? '视频缩略图生成失败。' },
    { error: '音频波形读取失败。' },
  ])
})

it('hands back exactly the bytes of an audio file', async () => {
  const { root, ask } = await opened()
  putFile(join(root, 'a.wav'), 'RIFF')
  const { bytes } = succeeded(await ask(CHANNELS.readMaterialAudioBytes, { sourceFilePath: 'a.wav' }))
  // Reads the whole underlying buffer and not just the view, so the test would fail if `bytes`
  // were a slice of a larger buffer.
  expect(Buffer.from(bytes.buffer).toString()).toBe('RIFF')
})

it('draws a poster from a private copy while the gate is free', async () => {
  const drawPoster = vi.fn(async (path: string) =>
    Buffer.from(`${basename(path)} ${textOf(path)} ${heldCanonicalOperations().length}`),
  )
  const { root, ask } = await opened({ drawPoster })
  putFile(join(root, 'clip'), 'frames')
  const { thumbnailPath } = succeeded(await ask(CHANNELS.ensureMaterialVideoThumbnail, { sourceFilePath: 'clip' }))
  expect(thumbnailPath).toMatch(/clip-poster\.jpg$/)
  // 'clip' has no extension, so its copy is called 'source.mp4'; the 0 says that no gate was held
  // during the drawing.
  expect(textOf(thumbnailPath)).toBe('source.mp4 frames 0')
  // The private copy is gone once the request has been answered.
  expect(existsSync(drawPoster.mock.calls[0]![0])).toBe(false)
})

describe('a captured frame', () => {
  // The header may be in capitals and the data may contain a line break: 'AAAA' decodes to three
  // bytes. An extra parameter such as 'charset=x' makes the address invalid.
  it.each([
    ['DATA:IMAGE/JPEG;base64,AA\nAA', { filePath: expect.stringMatching(/video-frame\.jpg$/), fileSize: 3 }],
    ['data:image/png;charset=x;base64,AAAA', { error: '截帧图片数据无效。' }],
    ['data:image/gif;base64,AAAA', { error: '不支持的截帧图片格式。' }],
    ['data:image/png;base64,', { error: '截帧图片为空。' }],
  ])('from %j', async (dataUrl, answer) => {
    expect(await (await opened()).ask(CHANNELS.saveCapturedVideoFrame, { dataUrl })).toMatchObject(answer)
  })

  it('does not wait for a busy root', async () => {
    const { root, ask } = await opened()
    // The root stays taken until the test ends, so a request that waited for it would never be
    // answered in time.
    onTestFinished(tryAcquireCanonicalObjects([root])!.release)
    const answer = await ask(CHANNELS.saveCapturedVideoFrame, { dataUrl: 'data:image/png;base64,AAAA' })
    expect(answer).toEqual({ ok: false, error: '画布正在执行另一项文件操作。' })
  })
})
