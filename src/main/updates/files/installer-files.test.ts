/*
 * Checks the file handling under a download on real temporary folders: safe paths, the form of a
 * Windows program, replacing and removing files, free space and the record of an unfinished
 * download. Refusals by the file system are brought about by swapping a function of
 * node:fs/promises for the length of a test. The other cases place files, folders or links and
 * look at what is left afterwards.
 */
import fs, { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { describe, expect, it, onTestFinished, test } from 'vitest'
import { sha256 } from '#primitives'
import { codedError } from '#shared/kit/errors.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import {
  assertDiskSpace,
  assertSafeTargetPath,
  assertWindowsPortableExecutable,
  removeFileIfPresent,
  replaceVerifiedInstaller,
} from './installer-files.ts'
import { type DownloadIdentity, loadReusablePartial, persistPartialManifest } from './partial-download.ts'

const MEBIBYTE = 1024 * 1024

/** The file system refuses this many calls before it does as it is told. */
function refuseFirst(name: 'rename' | 'unlink', count: number, code: string): void {
  // Kept both for the calls that are let through and for putting the function back.
  const original: (...paths: string[]) => Promise<void> = fs.promises[name]
  let refusals = 0
  function replace(operation: typeof original): void {
    Object.assign(fs.promises, { [name]: operation })
    // Carries the change over to modules that imported the function by name. Without it they would
    // go on calling the old one.
    syncBuiltinESMExports()
  }
  onTestFinished(() => replace(original))
  // The counter rises after the comparison: with a count of 1 the first call is refused, and the
  // second reaches the real function.
  replace((...paths) => (refusals++ < count ? Promise.reject(codedError(code)) : original(...paths)))
}

describe('the path of an installer', () => {
  const unsafe = (message: string) => ({ code: 'UPDATE_CACHE_PATH_UNSAFE', message, retryable: false })

  it('is usable once its folder is there', async () => {
    const root = temporaryFolder()
    const target = join(root, 'new', 'setup.exe')
    // The dot segment is gone from the returned path, and only the folder has been created, not
    // the file.
    expect(await assertSafeTargetPath(join(root, 'new', '.', 'setup.exe'), root)).toBe(target)
    expect(readdirSync(root)).toEqual(['new'])
    await expect(assertSafeTargetPath('setup.exe')).rejects.toMatchObject(unsafe('更新缓存路径必须是绝对路径。'))
    // The target itself does not exist here. A folder in the place of its partial file is enough
    // to refuse it.
    mkdirSync(`${target}.partial`)
    await expect(assertSafeTargetPath(target)).rejects.toMatchObject(unsafe('更新缓存路径不安全，已拒绝访问。'))
  })

  it('leads through no link', async () => {
    const [root, elsewhere] = [temporaryFolder(), temporaryFolder()]
    mkdirSync(join(elsewhere, 'inner'))
    symlinkSync(elsewhere, join(root, 'link'))
    writeFileSync(join(elsewhere, 'file'), '')
    symlinkSync(join(elsewhere, 'file'), join(root, 'setup.exe.partial'))
    // In the first path the target's folder is itself a link. In the second that folder is a real
    // one, but a link further up leads out of the root. In the third the folder is fine and the
    // partial file is a link.
    const refusals = {
      'link/setup.exe': '更新缓存目录不安全，已拒绝访问。',
      'link/inner/setup.exe': '更新缓存真实路径越界，已拒绝访问。',
      'setup.exe': '更新缓存路径不安全，已拒绝访问。',
    }
    for (const [path, message] of Object.entries(refusals)) {
      await expect(assertSafeTargetPath(join(root, path), root)).rejects.toMatchObject(unsafe(message))
    }
  })
})

test('a Windows program is known by its two signatures', async () => {
  const path = join(temporaryFolder(), 'setup.exe')
  // Builds a file with the start mark, the offset of the second signature at byte 60, and that
  // signature at the offset, then tells whether the check lets it pass.
  async function isProgram(size: number, offset: number, start = 'MZ', signature = 'PE\0\0'): Promise<boolean> {
    const bytes = Buffer.alloc(size)
    bytes.write(start, 'latin1')
    // The offset takes bytes 60 to 63, so a shorter file has no room for it.
    if (size >= 64) bytes.writeUInt32LE(offset, 60)
    bytes.write(signature, offset, 'latin1')
    writeFileSync(path, bytes)
    return assertWindowsPortableExecutable(path, size).then(
      () => true,
      (error: unknown) => {
        // Checked inside the helper, so that each refused form must fail with this code and not
        // for some other reason.
        expect(error).toMatchObject({ code: 'UPDATE_INSTALLER_INVALID', retryable: false })
        return false
      },
    )
  }
  // The smallest file that passes: 64 bytes of header and the four of the signature.
  expect(await isProgram(68, 64)).toBe(true)
  expect(await isProgram(63, 0)).toBe(false)
  // The signature is written over the offset field here. Read as a number, its bytes give 17,744,
  // far beyond the 100 bytes of the file.
  expect(await isProgram(100, 60)).toBe(false)
  // Only three of the signature's four bytes fit between 97 and the end.
  expect(await isProgram(100, 97)).toBe(false)
  expect(await isProgram(100, 64, 'ZM')).toBe(false)
  expect(await isProgram(100, 64, 'MZ', 'PE\0\x01')).toBe(false)
})

describe('a verified installer', () => {
  function installers() {
    const folder = temporaryFolder()
    const [staged, target] = [join(folder, 'setup.exe.partial'), join(folder, 'setup.exe')]
    writeFileSync(staged, 'new')
    writeFileSync(target, 'old')
    return { folder, staged, target }
  }

  it('takes the place of an older one, which is moved aside where that is needed', async () => {
    const { folder, staged, target } = installers()
    // One refusal makes the direct rename fail, so the older file has to be moved aside first. The
    // listing below shows that it does not stay behind.
    refuseFirst('rename', 1, 'EPERM')
    await replaceVerifiedInstaller(staged, target)
    expect(readdirSync(folder)).toEqual(['setup.exe'])
    expect(readFileSync(target, 'utf8')).toBe('new')
  })

  it('leaves the older one its name when it cannot be moved', async () => {
    const { staged, target } = installers()
    // More refusals than the replacement has attempts, so the error of the file system comes
    // through.
    refuseFirst('rename', 9, 'EPERM')
    await expect(replaceVerifiedInstaller(staged, target)).rejects.toMatchObject({ code: 'EPERM' })
    expect(readFileSync(target, 'utf8')).toBe('old')
    // A target in another folder is turned down with a message of its own and not with the error
    // of a rename.
    const elsewhere = join(temporaryFolder(), 'setup.exe')
    await expect(replaceVerifiedInstaller(staged, elsewhere)).rejects.toThrow('更新包缓存必须在同一目录内完成替换。')
  })
})

describe('a file that is removed', () => {
  it('may be missing already, or in use for a moment', async () => {
    const path = join(temporaryFolder(), 'file')
    await removeFileIfPresent(path)
    writeFileSync(path, '')
    // Seven refusals outlast the first call, which gives up with EBUSY. The second call gets past
    // whatever is left of them.
    refuseFirst('unlink', 7, 'EBUSY')
    await expect(removeFileIfPresent(path)).rejects.toMatchObject({ code: 'EBUSY' })
    await removeFileIfPresent(path)
    expect(readdirSync(join(path, '..'))).toEqual([])
  })

  it('is a file', async () => {
    const folder = temporaryFolder()
    await expect(removeFileIfPresent(folder)).rejects.toThrow('更新缓存不是普通文件，已拒绝访问。')
    const link = join(folder, 'link')
    // The link points to the folder that holds it, so following it would remove more than the
    // link. The last check shows that only the link is gone.
    symlinkSync(folder, link)
    await expect(removeFileIfPresent(link)).rejects.toThrow('更新缓存路径不安全，已拒绝访问。')
    await removeFileIfPresent(link, { allowSymlink: true })
    expect(readdirSync(folder)).toEqual([])
  })
})

test('16 MiB must stay free beside what is still to come', async () => {
  const check = (diskFreeBytes: number, bytesToCome?: number) =>
    assertDiskSpace(temporaryFolder(), bytesToCome, { diskFreeBytes })
  // Exactly enough: 116 MiB less the 100 still to come leave 16.
  await check(116 * MEBIBYTE, 100 * MEBIBYTE)
  // With an unknown size nothing is demanded, even when no space is free.
  await check(0)
  await assertDiskSpace(temporaryFolder(), 1)
  // An answer that is not a number does not hold up the download.
  await assertDiskSpace('/', 1, { getDiskFreeBytes: () => 'unknown' })
  // One byte short of the reserve. The failure is retryable, since space can be freed.
  await expect(check(116 * MEBIBYTE - 1, 100 * MEBIBYTE)).rejects.toMatchObject({
    code: 'UPDATE_DISK_SPACE_INSUFFICIENT',
    retryable: true,
  })
})

describe('the record of an unfinished download', () => {
  // The word installer has 9 letters, which is the expected size, and the partial file below holds
  // the first 4 of them.
  const identity: DownloadIdentity = {
    downloadUrl: 'https://files.test/setup.exe',
    version: '1.2.3',
    sha256: sha256('installer'),
    etag: '"v1"',
    expectedBytes: 9,
  }

  async function unfinished() {
    const target = join(temporaryFolder(), 'setup.exe')
    writeFileSync(`${target}.partial`, 'inst')
    expect(await persistPartialManifest(target, identity, 4)).toBe(true)
    return target
  }

  it('is found by the same download, whether or not that knows the entity tag and the size', async () => {
    const target = await unfinished()
    const record = JSON.parse(readFileSync(`${target}.partial.json`, 'utf8')) as object
    const names = ['confirmedBytes', 'downloadUrl', 'etag', 'expectedBytes', 'schemaVersion', 'sha256', 'updatedAt']
    // The keys are compared in order, and the record has them alphabetically.
    expect(Object.keys(record)).toEqual([...names, 'version'])
    expect(await loadReusablePartial(target, identity)).toEqual(record)
    // What the caller does not know is not compared. The returned record supplies it, and the tag
    // is what a continued request needs.
    expect(await loadReusablePartial(target, { ...identity, etag: undefined, expectedBytes: undefined })).toEqual(
      record,
    )
  })

  // Each case changes one thing about the download while the record stays the same. With maxBytes
  // the 9 recorded bytes exceed the 8 allowed.
  it.each<Partial<DownloadIdentity>>([
    { downloadUrl: 'https://files.test/other.exe' },
    { version: '1.2.4' },
    { sha256: sha256('other') },
    { etag: '"v2"' },
    { expectedBytes: 10 },
    { maxBytes: 8 },
  ])('is not taken for that of a download with %j', async (changes) => {
    expect(await loadReusablePartial(await unfinished(), { ...identity, ...changes })).toBeNull()
  })

  // The file holds 4 bytes, so a count of 3 does not fit it, and a count of 0 leaves nothing to
  // continue. The padding leaves the other fields intact and makes the record over 65,536
  // characters long.
  it.each<object>([
    { schemaVersion: 2 },
    { confirmedBytes: 3 },
    { confirmedBytes: 0 },
    { etag: 'W/"v1"' },
    { padding: 'x'.repeat(65_536) },
  ])('is not used when it is damaged (%#)', async (changes) => {
    const target = await unfinished()
    const record = JSON.parse(readFileSync(`${target}.partial.json`, 'utf8')) as object
    writeFileSync(`${target}.partial.json`, JSON.stringify({ ...record, ...changes }))
    expect(await loadReusablePartial(target, identity)).toBeNull()
  })

  it('is written only while something is missing and the entity is known', async () => {
    const target = join(temporaryFolder(), 'setup.exe')
    // With 0 bytes there is nothing to go on from, with 9 of 9 nothing is missing, and without a
    // tag a later request could not ask for the same entity. Each time false is returned and no
    // file is written.
    expect(await persistPartialManifest(target, identity, 0)).toBe(false)
    expect(await persistPartialManifest(target, identity, 9)).toBe(false)
    expect(await persistPartialManifest(target, { ...identity, etag: undefined }, 4)).toBe(false)
    expect(readdirSync(join(target, '..'))).toEqual([])
  })
})
