/*
 * Runs the user file requests from the page's side, against a fake host and real files in a
 * temporary folder. setUp registers the handlers and returns helpers: write fills the disk, choose
 * queues an answer for a dialog, request sends the call, and read or the fake machine's records
 * show the effect. An answer has to be queued before the request that uses it.
 */
import { linkSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { describe, expect, it } from 'vitest'
import { HOST_UNAVAILABLE } from '#desktop/host.ts'
import { createFakeHost } from '#desktop/testing/fake-host.ts'
import { USER_FILES_CHANNELS as FILES } from '#shared/bridge/user-files.ts'
import { codedError } from '#shared/kit/errors.ts'
import { isInside } from '#main/platform/files/paths.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { createTestBridge } from '#main/application/shell/testing/test-bridge.ts'
import { buildCopyFileName } from './file-names.ts'
import { registerUserFiles } from './register.ts'

function setUp() {
  const root = temporaryFolder()
  const host = createFakeHost({ root })
  const { registrar, page } = createTestBridge()
  registerUserFiles({
    registrar,
    host,
    resourcesFolder: resolve('resources'),
    activeWindowForEvent: () => null,
    // Allows home alone. The folders canvas and other lie beside it, which lets the tests name
    // sources outside the permitted place.
    assertSafePath(path, label) {
      if (!isInside(join(root, 'home'), path)) throw new Error(`${label} 超出允许范围`)
      return path
    },
    assertTrustedFeedbackFrame() {},
    resolveCanvasRoot: () => join(root, 'canvas'),
  })
  const at = (path: string) => join(root, path)
  const write = (path: string, content = path) => {
    mkdirSync(dirname(at(path)), { recursive: true })
    writeFileSync(at(path), content)
    return at(path)
  }
  const read = (path: string) => readFileSync(at(path), 'utf8')
  const choose = (path: string) => host.machine.dialogAnswers.push(at(path))
  return { machine: host.machine, request: page.request, at, write, read, choose }
}

// In the third row the separators become spaces and the last dot goes; what follows the leading
// dots then counts as an extension, so no .mp4 is added. The fourth row has nothing left after
// cleaning and takes the source's own name.
it.each([
  ['aux.final.png', 'aux-file.final.png'],
  ['COM¹.txt', 'COM¹-file.txt'],
  ['../a:b\\c. ', '.. a b c'],
  ['<>?..', 'clip.mp4'],
  ['开场', '开场.mp4'],
  ['开场.mov', '开场.mov'],
  [`${'长'.repeat(300)}.mov`, `${'长'.repeat(72)}.mov`],
])('names a copy of clip.mp4 suggested as %j %j', (suggestion, name) => {
  expect(buildCopyFileName('/media/clip.mp4', suggestion)).toBe(name)
})

describe('saving one artifact', () => {
  it('replaces the name that the user confirmed, and never a name that was only completed', async () => {
    const { request, write, read, choose, at } = setUp()
    const source = { sourceFilePath: write('home/a.png', 'new') }
    write('saved/photo.png', 'old')
    // The bare name is completed to photo.png, which the dialog did not ask about, so the old file
    // has to stay.
    choose('saved/photo')
    expect(await request(FILES.saveArtifactAs, source)).toMatchObject({ ok: true, filePath: at('saved/photo (2).png') })
    expect(read('saved/photo.png')).toBe('old')
    choose('saved/photo.png')
    await request(FILES.saveArtifactAs, source)
    expect(read('saved/photo.png')).toBe('new')
  })

  // The first row saves onto the source itself, which must survive. The second target is a link
  // that leads nowhere, and it is refused as a link instead of passing for a free name. The third
  // lacks its folder.
  it.each([
    ['home/a.png', { ok: true }],
    ['home/link.png', { error: '保存目标不是普通文件' }],
    ['nowhere/a.png', { error: '保存位置无效' }],
  ])('to %s answers %j and leaves the source whole', async (target, answer) => {
    const { request, write, read, choose, at } = setUp()
    const sourceFilePath = write('home/a.png', 'picture')
    symlinkSync(at('gone'), at('home/link.png'))
    choose(target)
    expect(await request(FILES.saveArtifactAs, { sourceFilePath })).toMatchObject(answer)
    expect(read('home/a.png')).toBe('picture')
  })

  // No dialog answer is queued here, so canceled means that the source passed the preflight and
  // the dialog was reached. The link lies in home but leads outside, and its target decides.
  it.each([
    ['canvas/.tessary/artifacts/a.png', 'grant', { canceled: true }],
    ['canvas/.tessary/artifacts/a.png', '', { error: 'sourceFilePath 超出允许范围' }],
    ['canvas/.tessary/project.json', 'grant', { error: '受控文件不属于当前画布根。' }],
    ['home/link.png', '', { error: 'sourceFilePath 超出允许范围' }],
    ['home/gone.png', '', { error: '产物文件不存在' }],
  ])('from %s with the grant %j answers %j', async (source, rootGrantId, answer) => {
    const { request, write, at } = setUp()
    for (const file of ['canvas/.tessary/artifacts/a.png', 'home/a.png']) write(file)
    symlinkSync(write('canvas/.tessary/project.json'), at('home/link.png'))
    expect(await request(FILES.saveArtifactAs, { sourceFilePath: at(source), rootGrantId })).toMatchObject(answer)
  })
})

it('saves a batch under free names and goes on past a failure', async () => {
  const { request, write, choose, at } = setUp()
  const item = { sourceFilePath: write('home/a.png') }
  write('saved/a.png')
  // A link that leads nowhere occupies a (2).png, so the batch starts at (3). The empty item
  // between the two good ones fails without shifting their indexes.
  symlinkSync(at('gone'), at('saved/a (2).png'))
  choose('saved')
  expect(await request(FILES.saveArtifactsAs, { items: [item, {}, item] })).toEqual({
    ok: false,
    folderPath: at('saved'),
    savedCount: 2,
    failedCount: 1,
    items: [
      { index: 0, status: 'saved', filePath: at('saved/a (3).png') },
      { index: 1, status: 'failed', error: '产物文件路径无效' },
      { index: 2, status: 'saved', filePath: at('saved/a (4).png') },
    ],
  })
  const tooMany = { items: Array.from({ length: 101 }, () => item) }
  expect(await request(FILES.saveArtifactsAs, tooMany)).toMatchObject({ error: '批量另存为一次只支持 1-100 个文件' })
})

it('never writes into the file that it replaces, which a full disk would cost the user', async () => {
  const { request, write, read, choose, at } = setUp()
  const sourceFilePath = write('home/a.png', 'new')
  // Each old file gets a second hard link in home. Writing into the file in place would change
  // what both names show, while a rename puts a new file under the saved name and leaves the old
  // text under the other.
  for (const name of ['a.png', 'a.txt']) linkSync(write(`saved/${name}`, 'old'), at(`home/old ${name}`))
  choose('saved/a.png')
  await request(FILES.saveArtifactAs, { sourceFilePath })
  choose('saved/a.txt')
  await request(FILES.saveTextFileAs, { content: 'new' })
  const names = ['saved/a.png', 'saved/a.txt', 'home/old a.png', 'home/old a.txt']
  expect(names.map(read)).toEqual(['new', 'new', 'old', 'old'])
  // No temporary file may stay behind.
  expect(readdirSync(at('saved'))).toEqual(['a.png', 'a.txt'])
})

it('exports text, with a byte order mark only for CSV', async () => {
  const { request, write, read, choose, machine } = setUp()
  write('saved/table.csv', 'old')
  // The same bare name is chosen twice: .CSV is read as csv, finds table.csv taken and goes to
  // table (2).csv, while md gets table.md at once.
  for (const defaultExtension of ['.CSV', 'md']) {
    choose('saved/table')
    await request(FILES.saveTextFileAs, { content: '甲', defaultExtension, filters: [{ extensions: ['exe', 'bat'] }] })
  }
  expect(['table.csv', 'table (2).csv', 'table.md'].map((name) => read(`saved/${name}`))).toEqual([
    'old',
    '\uFEFF甲',
    '甲',
  ])
  expect(machine.dialogs[0]?.options).toMatchObject({
    title: '导出表格',
    defaultPath: 'tessary-table.csv',
    filters: [{ name: 'TXT', extensions: ['txt'] }],
  })
  // The queued error makes the dialog fail instead of answering. Empty content is still a string,
  // so it passes the checks before the dialog.
  machine.dialogAnswers.push(codedError(HOST_UNAVAILABLE))
  expect(await request(FILES.saveTextFileAs, { content: '' })).toEqual({ ok: false, error: '当前环境不能选择保存位置' })
})

it('opens folders, reveals files, and keeps to the allowed places', async () => {
  const { request, write, at, machine } = setUp()
  await request(FILES.showInFolder, write('home/project/a.png'))
  await request(FILES.showInFolder, at('home/project'))
  expect(await request(FILES.openPath, write('other/a.png'))).toEqual({ ok: false, error: 'filePath 超出允许范围' })
  // A file is shown in its folder, and a folder is opened as a path. The refused request adds no
  // third entry.
  expect(machine.opened.map(({ kind }) => kind)).toEqual(['folder', 'path'])
})

it('opens media, documents and folders, and only shows where anything else lies', async () => {
  const { request, write, at, machine } = setUp()
  const files = ['a.PNG', '剧本.pdf', 'run.bat', 'tool', 'page.html', '工具.app/Contents/Info.plist', 'v1.2/a.txt']
  for (const file of files) write(`home/${file}`)
  // The name says pdf, but the real path ends in .bat, so it is shown and not opened.
  symlinkSync(at('home/run.bat'), at('home/第一集.pdf'))
  for (const name of [...files, '第一集.pdf', '工具.app', 'v1.2']) await request(FILES.openPath, at(`home/${name}`))
  const opened = machine.opened.filter(({ kind }) => kind === 'path').map(({ target }) => target)
  expect(opened).toEqual(['a.PNG', '剧本.pdf', 'v1.2/a.txt', 'v1.2'].map((name) => at(`home/${name}`)))
  // Seven files, the link and two folders make ten requests, and each leaves one entry: four
  // opened, six shown.
  expect(machine.opened).toHaveLength(files.length + 3)
})

it('exports a fresh template, and keeps the filled-in one in the recycle bin or in place', async () => {
  const { request, write, read, at, machine } = setUp()
  const folder = 'documents/TessaryCorvelune/共创中心/TessaryCorvelune共创交付包模板'
  const exportTemplate = () => request(FILES.exportCoCreation, { resourceId: 'delivery-template' })
  write(`${folder}/mine.md`, 'my work')
  // Without a recycle bin the export has to reject and leave the filled-in folder as it was.
  machine.recycleBinAvailable = false
  await expect(exportTemplate()).rejects.toThrow()
  expect(read(`${folder}/mine.md`)).toBe('my work')

  machine.recycleBinAvailable = true
  expect(await exportTemplate()).toMatchObject({ ok: true, label: '交付包模板', path: at(folder) })
  expect(machine.recycled).toEqual([at(folder)])
  // The old folder went to the bin as a whole, so the new one lists the same names as the
  // template, without mine.md.
  expect(readdirSync(at(folder))).toEqual(readdirSync('resources/co-creation-guide/交付包模板'))
})
