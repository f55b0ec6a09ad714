import { join } from 'node:path'
import { writeFileSync } from 'node:fs'
import { expect, it } from 'vitest'
import { EXTENSION_CHANNELS } from '#shared/bridge/extensions.ts'
import { startStorage } from '#main/storage/grants/testing.ts'
import { packedExtension, TEST_TRUST } from './packages/testing.ts'
import { registerExtensionIpc } from './register.ts'

it('lets the user install an extension from a file, switch it off and go back', async () => {
  const world = startStorage()
  const { base, userDataPath, page } = world
  let picked: string[] = []
  // The dialog reads the variable when it is opened, so choose can set the path after
  // registration.
  const host = {
    application: { folder: () => userDataPath },
    dialogs: { openFiles: () => Promise.resolve(picked) },
    schemes: { handle: () => () => {} },
  }
  registerExtensionIpc({
    ...world,
    host: host as never,
    installation: { root: base, resourcesFolder: base } as never,
    extensionResources: {} as never,
    trust: TEST_TRUST,
    activeWindowForEvent: () => null,
  })
  const ask = (action: string, fields?: object) => page.request(EXTENSION_CHANNELS.extensions, { action, ...fields })
  const choose = (name: string, content: Buffer) => {
    picked = [join(base, name)]
    writeFileSync(picked[0]!, content)
    return ask('install')
  }
  // The test supplies no built-in package, so the editor's row leads each list as unavailable.
  const editor = { id: 'tessary.image-editor', available: false }
  const cropAt = (version: string, more?: object) => ({
    ok: true,
    extensions: [editor, { id: 'tester.crop', version, ...more }],
  })

  // Nothing has been picked yet, which counts as a cancelled choice and not as an error.
  expect(await ask('install')).toMatchObject({ ok: true, canceled: true, extensions: [editor] })
  expect(await choose('a.kelpex', packedExtension())).toMatchObject(cropAt('1.0.0'))
  expect(await choose('b.kelpex', packedExtension({ version: '2.0.0' }))).toMatchObject(cropAt('2.0.0'))
  const crop = { extensionId: 'tester.crop' }
  expect(await ask('set-enabled', { ...crop, enabled: false })).toMatchObject(cropAt('2.0.0', { enabled: false }))
  expect(await ask('rollback', crop)).toMatchObject(cropAt('1.0.0'))
  // An empty object is valid JSON but lacks the package fields, and that specific sentence reaches
  // the page.
  expect(await choose('c.kelpex', Buffer.from('{}'))).toMatchObject({
    ok: false,
    error: expect.stringMatching(/^扩展包/),
  })
  expect(await ask('remove', crop)).toEqual({ ok: false, error: '扩展管理操作不受支持。' })
  // The list action takes no path, so the extra field makes the request invalid.
  expect(await ask('list', { path: base })).toEqual({ ok: false, error: '扩展操作参数无效。' })
  // This file was never written. The page gets a general sentence, without the system error or the
  // path.
  picked = [join(base, 'gone.kelpex')]
  expect(await ask('install')).toEqual({ ok: false, error: '扩展管理操作没有完成。' })
})
