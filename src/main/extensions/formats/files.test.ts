/*
 * Runs the format helpers against real files in temporary folders, with the picker, clipboard,
 * image inspector, clock and font program replaced by small functions. Failures are mostly checked
 * by their code property rather than their message. The fixtures hold just enough bytes to be
 * recognised, so they are no complete pictures. One font test asks the real system instead.
 */
import { linkSync, readdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it, vi } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { createEditorClipboard } from './editor-clipboard.ts'
import { createEditorExports, writeExport } from './editor-exports.ts'
import { createEditorFiles } from './editor-files.ts'
import { format } from './file-kinds.ts'
import { cleanFonts, createFontCatalog } from './font-catalog.ts'

const authorize = () => true as const
const owner = { id: 'session' } as never
/**
 * The zeros bring a bare signature up to the minimum lengths that format asks for: PNG has 8 + 40
 * = 48 bytes, where 33 are needed.
 */
const filled = (text: string, length = 40) => Buffer.concat([Buffer.from(text, 'latin1'), Buffer.alloc(length)])
const PNG = filled('\x89PNG\r\n\x1a\n')

/**
 * The shortest profile that format accepts: 128 bytes that also declare 128. Only the colour space
 * varies, so a refusal can come from nothing else.
 */
function profile(space: string): Buffer {
  const bytes = Buffer.alloc(128)
  bytes.writeUInt32BE(128)
  bytes.write(space, 16, 'latin1')
  bytes.write('acsp', 36, 'latin1')
  return bytes
}

describe('the kind of a file', () => {
  // The PDF header starts at byte 1000 and ends at 1008, still inside the 1024 bytes that are
  // searched.
  it.each([
    ['png', PNG],
    ['jpeg', filled('\xff\xd8\xff')],
    ['webp', filled('RIFF0000WEBP')],
    ['tiff', filled('MM\0*')],
    ['psd', filled('8BPS\0\x01')],
    ['psb', filled('8BPS\0\x02')],
    ['pdf', Buffer.concat([Buffer.alloc(1000), filled('%PDF-1.7')])],
  ])('is told by its first bytes: %s', (kind, bytes) => expect(format(bytes, 'image')).toBe(kind))

  it('must be one that the editor can use', () => {
    expect(() => format(filled('GIF89a'), 'image')).toThrow(
      expect.objectContaining({ code: 'EDITOR_FILE_UNSUPPORTED' }),
    )
    expect(format(profile('CMYK'), 'icc')).toBe('icc')
    expect(() => format(profile('RGB '), 'icc')).toThrow(expect.objectContaining({ code: 'EDITOR_FILE_ICC_INVALID' }))
  })
})

describe('choosing a file', () => {
  // Null plays a user who closes the picker, which then answers with no paths.
  const selecting = (path: string | null) => createEditorFiles({ pick: async () => (path === null ? [] : [path]) })
  const put = (name: string, bytes: Uint8Array) => {
    const path = join(temporaryFolder(), name)
    writeFileSync(path, bytes)
    return path
  }

  it('reads it whole', async () => {
    // The tab in the name has to come back as a space.
    const file = await selecting(put('海\t报.png', PNG)).select(owner, 'image', authorize)
    expect(file).toMatchObject({ canceled: false, name: '海 报.png', kind: 'png' })
    // The test for 'bytes' narrows the union; a canceled answer would give false here and fail.
    expect('bytes' in file && Buffer.from(file.bytes)).toEqual(PNG)
    expect(await selecting(null).select(owner, 'icc', authorize)).toEqual({ canceled: true })
  })

  it('fails with a code of its own', async () => {
    const large = put('large.png', PNG)
    // Lengthens the file with zeros to one byte over 32 MiB. The signature stays intact, so only
    // the size can be the reason for the refusal.
    truncateSync(large, 33_554_433)
    const select = (path: string) => selecting(path).select(owner, 'image', authorize)
    await expect(select(large)).rejects.toMatchObject({ code: 'EDITOR_FILE_SIZE' })
    await expect(select(put('empty.png', Buffer.alloc(0)))).rejects.toMatchObject({ code: 'EDITOR_FILE_SIZE' })
    await expect(select('/gone/a.png')).rejects.toMatchObject({ code: 'EDITOR_FILE_MISSING' })
    // This picker never answers, so the first selection stays at work and the second one of the
    // same owner meets it. Awaiting the first would hang the test.
    const files = createEditorFiles({ pick: () => new Promise(() => {}) })
    void files.select(owner, 'image', authorize)
    await expect(files.select(owner, 'image', authorize)).rejects.toMatchObject({ code: 'EDITOR_FILE_BUSY' })
  })
})

describe('an export', () => {
  // The colon and the question mark must become underscores in the suggested name, and the final
  // dot must give way to the extension.
  const picture = { format: 'png', name: '海报:最终?.', bytes: new Uint8Array(PNG).buffer }

  it('is written where the user chooses, over an old file too', async () => {
    const folder = temporaryFolder()
    const target = join(folder, 'a.png')
    writeFileSync(target, 'old')
    const pick = vi.fn(async () => target)
    const answer = await createEditorExports({ pick }).perform(owner, picture, authorize)
    expect(answer).toMatchObject({ canceled: false, name: 'a.png', sizeBytes: PNG.length })
    expect(readFileSync(target)).toEqual(PNG)
    // The folder holds the target alone, so no helper file is left beside it.
    expect(readdirSync(folder)).toEqual(['a.png'])
    expect(pick).toHaveBeenCalledWith(owner, expect.objectContaining({ defaultPath: '海报_最终_.png' }))
  })

  it('leaves the old file when it fails', () => {
    const folder = temporaryFolder()
    const target = join(folder, 'a.png')
    writeFileSync(target, 'old')
    // Agrees once and refuses from then on. The export must therefore ask again after its first
    // check, and a late refusal must still leave the old content.
    const refuse = vi.fn(() => false).mockReturnValueOnce(true)
    expect(() => writeExport(target, PNG, refuse)).toThrow(expect.objectContaining({ code: 'EDITOR_EXPORT_OWNER' }))
    // A promise is truthy, so an asynchronous answer must not pass for consent.
    expect(() => writeExport(target, PNG, async () => true)).toThrow('编辑连接已失效。')
    // A second hard link to the target makes the export fail; both names must survive it.
    linkSync(target, join(folder, 'b.png'))
    expect(() => writeExport(target, PNG, authorize)).toThrow()
    expect(readFileSync(target, 'utf8')).toBe('old')
    expect(readdirSync(folder)).toEqual(['a.png', 'b.png'])
  })

  // Each change spoils one thing in a good request: a slash in the name, PSB bytes declared as
  // PSD, or 40 zero bytes that match no signature.
  it.each([
    ['EDITOR_EXPORT_INVALID', { name: 'a/b' }],
    ['EDITOR_EXPORT_INVALID', { bytes: new Uint8Array(filled('8BPS\0\x02')).buffer, format: 'psd' }],
    ['EDITOR_FILE_UNSUPPORTED', { bytes: new ArrayBuffer(40) }],
  ])('is refused with %s', async (code, change) => {
    const exports = createEditorExports({ pick: async () => null })
    await expect(exports.perform(owner, { ...picture, ...change }, authorize)).rejects.toMatchObject({ code })
  })
})

it('takes pictures from the clipboard and puts them there', async () => {
  // The text entry comes first and holds the same bytes, so the picture must be found by its type
  // and not by its position or content.
  let items: Record<string, Uint8Array> = { 'text/plain': PNG, 'image/jpeg': PNG }
  // Writing replaces all items, which lets the test see exactly what was put there.
  const clipboard = { read: async () => items, write: async (written: object) => void (items = { ...written }) }
  // The reported type follows the flag alone and not the bytes, which are PNG throughout.
  const inspectImage = async (_bytes: Uint8Array, pngOnly = false) => ({
    mimeType: pngOnly ? 'image/png' : 'image/jpeg',
    width: 2,
    height: 1,
  })
  const { perform } = createEditorClipboard({ clipboard, inspectImage })
  const read = { action: 'clipboard-read' }
  expect(await perform(owner, read, authorize)).toMatchObject({ kind: 'image', mimeType: 'image/jpeg', width: 2 })
  const write = { action: 'clipboard-write', bytes: new Uint8Array(PNG).buffer }
  expect(await perform(owner, write, authorize)).toEqual({ kind: 'written' })
  expect(Object.keys(items)).toEqual(['image/png'])
  items = { 'text/plain': PNG }
  expect(await perform(owner, read, authorize)).toEqual({ kind: 'empty' })
  const empty = perform(owner, { ...write, bytes: new ArrayBuffer(0) }, authorize)
  await expect(empty).rejects.toMatchObject({ code: 'EDITOR_CLIPBOARD_SIZE' })
})

describe('the installed fonts', () => {
  it('are asked for at most once a minute', async () => {
    // The catalog reads this variable as its clock, so the test passes a minute without waiting.
    let time = 0
    const execute = vi.fn(async () => '["宋体","Arial","宋体"]')
    const query = { program: '', args: [], env: {}, read: JSON.parse }
    const read = createFontCatalog({ execute, query, now: () => time })
    // The second read starts before the first has finished and must share its run. The name given
    // twice comes back once.
    expect(await Promise.all([read(), read()])).toEqual([cleanFonts(['宋体', 'Arial']), cleanFonts(['宋体', 'Arial'])])
    // The list read at 0 expires at 60,000: one millisecond earlier it is still served, at 60,000
    // it no longer is.
    time = 59_999
    await read()
    expect(execute).toHaveBeenCalledTimes(1)
    time = 60_000
    // With 129 characters the name is one over the limit, and that fails the whole reading. The
    // next read must run the program again instead of repeating the failure.
    execute.mockResolvedValueOnce(`["${'长'.repeat(129)}"]`)
    await expect(read()).rejects.toThrow('字体列表读取失败。')
    expect(await read()).toHaveLength(2)
  })

  it.runIf(process.platform === 'linux')('are found on this system', async () => {
    expect((await createFontCatalog()()).length).toBeGreaterThan(0)
  })
})
