/*
 * Exercises packages, stores and session resources against real temporary folders and freshly
 * signed packages. The store tests share a folder that is made before and removed after each of
 * them, and they reopen stores on it to see what was really written. The resource tests share one
 * registered session, whose life is controlled by a variable.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { createBuiltInExtensionStore } from './built-in-store.ts'
import { hash, verifyPackage } from './package.ts'
import { createExtensionResources, entryUrlOf, resourceUrl } from './resources.ts'
import { createExtensionStore } from './store.ts'
import { packedExtension, TEST_TRUST as trust } from './testing.ts'

describe('a package', () => {
  it('is taken when it is whole and signed', () => {
    const bytes = packedExtension()
    const { digest, files, manifest } = verifyPackage(bytes, trust)
    expect(digest).toBe(hash(bytes))
    expect(manifest.title).toBe('裁剪')
    expect(files.get('img/a.png')).toMatchObject({ mime: 'image/png', bytes: Buffer.from('a') })
  })

  // These resources are signed as given, so the signature holds and the refusal comes from the
  // later resource or entry checks.
  const resources = (content: object) => packedExtension({}, { change: { resources: content } })
  // 129 entries is one more than the limit of 128. Each content is valid Base64 for one byte, so
  // the count alone causes the refusal.
  const many = Object.fromEntries(Array.from({ length: 129 }, (_, index) => [`${index}.html`, 'QQ==']))
  // The expected sentence shows which step refused. The resource "?" is put in after signing and
  // is also invalid Base64, yet the signature sentence is expected, which proves that the
  // signature is checked first. The issuer "constructor" exists on every plain object and must
  // still be unknown.
  it.each([
    ['扩展包为空或超过48MB。', Buffer.alloc(0)],
    ['扩展包文件格式无效。', Buffer.from([0x22, 0xff, 0x22])],
    ['扩展包字段不完整或包含未支持字段。', packedExtension({}, { afterwards: { extra: 1 } })],
    ['扩展包不是受信的官方发布。', packedExtension({}, { change: { issuer: 'constructor' } })],
    ['扩展包不是受信的官方发布。', packedExtension({}, { afterwards: { signature: 'A==' } })],
    ['扩展包签名校验失败，文件可能已被修改。', packedExtension({}, { afterwards: { resources: { 'a.html': '?' } } })],
    ['扩展资源数量无效。', resources(many)],
    ['扩展资源路径或内容无效。', resources({ 'index.html': 'QQ==', 'A.png': 'QQ==', 'a.png': 'QQ==' })],
    ['扩展资源路径或内容无效。', resources({ 'index.html': 'a=bc' })],
    ['扩展资源超过32MB或编码无效。', resources({ 'index.html': 'QR==' })],
    ['扩展资源超过32MB或编码无效。', resources({ 'index.html': 'ab=c' })],
    ['扩展入口文件缺失。', resources({ 'other.html': 'QQ==' })],
  ])('is refused: %s', (sentence, bytes) => expect(() => verifyPackage(bytes, trust)).toThrow(sentence))
})

describe('the stores', () => {
  let folder: string
  let isActive = false
  // Each call builds a new store on the same folder, so what it lists comes from disk. The
  // callback reads the variable when asked, which lets a test change it after the store was
  // opened.
  const open = () => createExtensionStore({ root: join(folder, 'extensions-v1'), trust, isActive: () => isActive })
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'extensions-'))
    isActive = false
  })
  afterEach(() => rmSync(folder, { recursive: true }))

  it('install, update, roll back and switch off', () => {
    const store = open()
    store.install(packedExtension())
    store.install(packedExtension({ version: '1.10.0' }))
    // Version parts compare as numbers: 9 is below 10, although "1.9.0" sorts after "1.10.0" as
    // text.
    expect(() => store.install(packedExtension({ version: '1.9.0' }))).toThrow('请选择更高版本的扩展包')
    store.setEnabled('tester.crop', false)
    store.rollback('tester.crop')
    // The rollback swapped the two digests, so there is still a version to return to, and the
    // switched-off state was carried along.
    expect(open().list()).toMatchObject([{ version: '1.0.0', canRollback: true, enabled: false, available: true }])
    // A second rollback undoes the first and leads back to 1.10.0.
    store.rollback('tester.crop')
    expect(store.current('tester.crop').pkg.manifest.version).toBe('1.10.0')
    isActive = true
    expect(() => store.rollback('tester.crop')).toThrow('扩展正在使用，请先关闭其编辑窗口。')
    // Besides the record and the package folder nothing remains, so the temporary files of the
    // writes are gone.
    expect(readdirSync(join(folder, 'extensions-v1')).toSorted()).toEqual(['install-state.json', 'packages'])
  })

  it('keep the record when its publication is stopped', () => {
    open().install(packedExtension())
    const state = join(folder, 'extensions-v1/install-state.json')
    const before = readFileSync(state)
    const beforePublish = () => {
      throw new Error('stopped')
    }
    // The hook belongs to the record alone. The package of version 2.0.0 is still stored before
    // the throw, while the record must keep its old bytes.
    const store = createExtensionStore({ root: join(folder, 'extensions-v1'), trust, beforePublish })
    expect(() => store.install(packedExtension({ version: '2.0.0' }))).toThrow('stopped')
    expect(readFileSync(state)).toEqual(before)
    // The two entries are the record and the package folder; a leftover temporary file would make
    // three.
    expect(readdirSync(join(folder, 'extensions-v1'))).toHaveLength(2)
  })

  it('show a package whose file was exchanged as one that cannot be verified', () => {
    const store = open()
    const { currentDigest } = store.install(packedExtension())
    // The replacement is itself correctly signed, so the signature check passes. What gives it
    // away is that its digest differs from the one in its file name.
    writeFileSync(join(folder, `extensions-v1/packages/${currentDigest}.kelpex`), packedExtension({ version: '3.0.0' }))
    expect(store.list()).toMatchObject([{ title: 'tester.crop', available: false, enabled: false }])
    expect(() => store.current('tester.crop')).toThrow('扩展内容已变化，已停止加载。')
  })

  it('are missing, not fatal, where their folder cannot be made', () => {
    // An ordinary file where the folder belongs makes creating the folder fail. Opening the store
    // ignores that, but listing tries again and throws.
    writeFileSync(join(folder, 'extensions-v1'), 'a file in its place')
    const store = open()
    expect(() => store.list()).toThrow()
    rmSync(join(folder, 'extensions-v1'))
    // Once the obstacle is removed the same store works, because the folders are ensured again on
    // use.
    expect(store.install(packedExtension()).enabled).toBe(true)
  })

  it('bring the built-in editor first, and show it also beside a damaged record', () => {
    const editor = { id: 'tessary.image-editor', hostApi: 3, documentVersion: 2 } as const
    const bytes = packedExtension(editor)
    writeFileSync(join(folder, 'image-editor.kelpex'), bytes)
    const entry = { id: editor.id, file: 'image-editor.kelpex', sha256: hash(bytes) }
    writeFileSync(join(folder, 'catalog.json'), JSON.stringify({ schemaVersion: 1, entries: [entry] }))
    const installed = open()
    installed.install(packedExtension())
    // The temporary folder stands in for the application's own folder, holding the catalog and the
    // editor package beside the installed store.
    const store = createBuiltInExtensionStore({ directory: folder, trust, installed })
    expect(store.list()).toMatchObject([{ id: editor.id, builtIn: true, available: true }, { id: 'tester.crop' }])
    // Besides returning the editor, current stores its package in the installed store, which the
    // read by digest below depends on.
    expect(store.current(editor.id).currentDigest).toBe(hash(bytes))
    // The version that was used can be loaded after the application has another one.
    expect(installed.readPackage(hash(bytes)).manifest.id).toBe(editor.id)
    expect(() => store.install(bytes)).toThrow('此工具由Corvelune内置提供')
    expect(() => store.setEnabled(editor.id, true)).toThrow('内置工具默认可用')

    writeFileSync(join(folder, 'extensions-v1/install-state.json'), '{')
    expect(store.list()).toMatchObject([{ id: editor.id, description: ' 原有扩展记录暂不可读，原记录已保留。' }])
    // A damaged record also stops installing. Treating it as empty would let the next publication
    // overwrite it.
    expect(() => store.install(packedExtension())).toThrow('扩展安装记录无法读取，原记录已保留。')

    writeFileSync(join(folder, 'image-editor.kelpex'), 'other')
    // A new store is needed to notice the damage, since the earlier one keeps the verified package
    // in memory.
    const damaged = createBuiltInExtensionStore({ directory: folder, trust, installed })
    expect(damaged.list()).toMatchObject([{ title: '图片编辑', enabled: false, available: false }])
    expect(() => damaged.current(editor.id)).toThrow('内置图片编辑资源无法校验')
  })
})

describe('the resources of a session', () => {
  const pkg = verifyPackage(packedExtension(), trust)
  const token = 'a1'.repeat(24)
  const entry = resourceUrl(token, 'index.html')
  let lives = true
  const resources = createExtensionResources()
  // The session asks this callback on each lookup, so changing the variable ends it without
  // releasing the token.
  const release = resources.registerSession(token, pkg, () => lives)
  const statusOf = async (url: string, method = 'GET') => (await resources.handle({ url, method })).status

  it('are served only in their plain spelling and only while it lives', async () => {
    const answer = await resources.handle({ url: entry, method: 'GET' })
    expect(answer).toMatchObject({ status: 200, body: Buffer.from('<p>裁剪') })
    expect(answer.headers['Content-Type']).toBe('text/html; charset=utf-8')
    expect(entryUrlOf(token, pkg)).toBe(`https://${token}.tessary-extension.invalid/index.html`)
    expect(answer.headers['Content-Security-Policy']).toContain('script-src https://*.tessary-extension.invalid;')
    expect(await resources.handle({ url: entry, method: 'HEAD' })).toMatchObject({ status: 200, body: '' })

    const image = resourceUrl(token, 'img/a.png')
    // Query, fragment, port and the escaped dot all lead to a known session and file, but the
    // address rebuilt from token and path differs from the one given.
    const others = [`${entry}?x=1`, `${entry}#top`, entry.replace(token, `${token}:8`), image.replace('.png', '%2Epng')]
    // The upper-case token and "b2" were not registered, so no session is found for them.
    const strange = [...others, entry.replace(token, token.toUpperCase()), resourceUrl('b2', 'index.html')]
    expect(await Promise.all(strange.map((url) => statusOf(url)))).toEqual(strange.map(() => 404))
    expect(await statusOf(entry, 'POST')).toBe(404)
    expect([entry, image].map(resources.isExtensionDocumentUrl)).toEqual([true, false])

    lives = false
    expect(await statusOf(entry)).toBe(404)
    // The session is made live again first, so the last check can fail to find it only because of
    // the release.
    lives = true
    release()
    expect(resources.isExtensionDocumentUrl(entry)).toBe(false)
  })
})
