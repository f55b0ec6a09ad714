/*
 * Checks the durable writers from outside: which steps they take on the disk and what is left when
 * something goes wrong midway. The first group compares the recorded steps of the different
 * writers with one common order. The others interfere with a write, by a thrown error, a swapped
 * folder, foreign bytes or a second writer. Several then read the whole folder, so that a
 * forgotten temporary file fails a test just as wrong content does.
 */
import { cpSync, linkSync, mkdirSync, readdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { sha256 } from '#primitives'
import { publishJsonAtomic, publishJsonAtomicAsync } from './atomic-publish.ts'
import { createJournal } from './journal.ts'
import type { ScopedStage } from './scoped-directories.ts'
import { writeScopedJsonDurable, writeScopedTextDurable } from './scoped-files.ts'
import {
  commitStagedReplacement,
  discardStagedReplacement,
  prepareTextReplacement,
  readCommittedReplacement,
  replaceTextResponsive,
  type StagedReplacementOptions,
  syncStagedReplacement,
} from './staged-replacement.ts'
import { diskStepsOf, REPLACED_DURABLY, temporaryFolder } from './testing.ts'
import { createTextDurable, replaceTextDurable, writeTextExclusive } from './text-files.ts'

/** So long that nothing fits beside it in a name of 255 bytes. */
const LONG_NAME = `${'长'.repeat(80)}.json`
const FILE_STAGES = ['before-scoped-file-open', 'before-scoped-file-write', 'before-scoped-file-rename'] as const
/**
 * Compares the code property of an error, where a plain string would be looked for in its message.
 */
const withCode = (code: string) => expect.objectContaining({ code })
const contentsOf = (folder: string) => readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'))

function withTarget() {
  const root = temporaryFolder()
  const folder = join(root, 'state')
  // The name takes 80 times 3 plus 5, so 245 bytes in UTF-8; a temporary name made by adding more
  // than 10 bytes to it would not fit.
  const target = join(folder, LONG_NAME)
  mkdirSync(folder)
  writeFileSync(target, 'old')
  // Lets a test act at exactly one stage of the write; the other stages pass untouched.
  const writeWith = (at: ScopedStage, interfere: () => void) =>
    writeScopedTextDurable(root, target, 'new', { inject: (stage) => stage === at && interfere() })
  return { root, folder, target, writeWith }
}

describe('the order on the disk', () => {
  it.each<[string, (root: string, target: string) => unknown]>([
    ['replaced text', (_root, target) => replaceTextDurable(target, 'new')],
    ['created text', (_root, target) => createTextDurable(`${target}.new`, 'new')],
    ['exclusive text', (_root, target) => writeTextExclusive(`${target}.new`, 'new')],
    ['published JSON', (_root, target) => publishJsonAtomic(target, 'new')],
    ['JSON published beside other work', (_root, target) => publishJsonAtomicAsync(target, 'new')],
    ['scoped text', (root, target) => writeScopedTextDurable(root, target, 'new')],
    ['staged text', (root, target) => replaceTextResponsive(root, target, 'new')],
  ])('of %s', async (_name, write) => {
    // Made outside the recorded call, so that the preparation adds no steps.
    const { root, target } = withTarget()
    expect(await diskStepsOf(() => write(root, target))).toEqual(REPLACED_DURABLY)
  })

  it('of a journal record', async () => {
    const place = { ownedRoot: temporaryFolder(), relativeDirectory: 'a', journal: 'events', store: 'a' }
    const journal = createJournal({ ...place, scopeDigest: 'a'.repeat(64) })
    const append = () => journal.appendCurrentVerified({ kind: 'note', payload: '', occurredAt: 1 })
    // The first append sets the journal up, so that the second shows the steps of an ordinary
    // record.
    await append()
    expect(await diskStepsOf(append)).toEqual(['write file', 'flush file', ...REPLACED_DURABLY])
  })
})

describe('a scoped write', () => {
  it('creates its folders, and answers the identity of what it read back', () => {
    // Neither x, y nor z exists yet, so the write has to make the root as well.
    const root = join(temporaryFolder(), 'x/y')
    const { identity } = writeScopedJsonDurable(root, join(root, 'z/a.json'), { a: [1] })
    const text = '{\n  "a": [\n    1\n  ]\n}\n'
    expect([contentsOf(join(root, 'z')), identity.sha256]).toEqual([[text], sha256(text)])
  })

  it.each(FILE_STAGES)('leaves the old content when it fails or the process dies at %s', (stage) => {
    const { folder, writeWith } = withTarget()
    const afterCrash = temporaryFolder()
    function crash(): never {
      // The copy shows the disk as a dead process leaves it, without clean-up, while the thrown
      // error lets the original folder be cleaned up. One run thus covers both endings.
      cpSync(folder, afterCrash, { recursive: true })
      throw new Error('power lost')
    }
    expect(() => writeWith(stage, crash)).toThrow('power lost')
    expect(contentsOf(folder)).toEqual(['old'])
    const target = join(afterCrash, LONG_NAME)
    expect(readFileSync(target, 'utf8')).toBe('old')
    // Whatever the copy still holds must not stand in the way of the next write.
    expect(writeScopedTextDurable(afterCrash, target, 'new').identity.sha256).toBe(sha256('new'))
  })

  it.each(FILE_STAGES)('is not diverted by a folder that becomes a link at %s', (stage) => {
    const { folder, writeWith } = withTarget()
    const elsewhere = temporaryFolder()
    function swap(): void {
      renameSync(folder, `${folder}-aside`)
      symlinkSync(elsewhere, folder)
    }
    // The swap keeps the path but makes it lead elsewhere. Nothing may arrive there, and the
    // folder that was moved aside keeps the old content.
    expect(() => writeWith(stage, swap)).toThrow('事务目录不是普通目录。')
    expect([readdirSync(elsewhere), readFileSync(`${folder}-aside/${LONG_NAME}`, 'utf8')]).toEqual([[], 'old'])
  })

  it('yields to another writer, and refuses targets that are not its to replace', () => {
    const { root, folder, target, writeWith } = withTarget()
    // A complete second write, run when the first is about to rename. The first must then give up,
    // and 'theirs' stays.
    const overtake = () => writeScopedTextDurable(root, target, 'theirs')
    expect(() => writeWith('before-scoped-file-rename', overtake)).toThrow('PORTABLE_TARGET_CHANGED')
    expect(() => writeScopedTextDurable(root, target, '', { createOnly: true })).toThrow('PORTABLE_TARGET_CONFLICT')
    expect(() => writeScopedTextDurable(folder, join(root, 'outside'), '')).toThrow('PORTABLE_TARGET_UNSAFE')
    // The second hard link makes the file reachable under another name outside the folder, and
    // such a target is refused.
    linkSync(target, join(root, 'second'))
    expect(() => writeScopedTextDurable(root, target, '')).toThrow(withCode('PORTABLE_TARGET_UNSAFE'))
    expect(contentsOf(folder)).toEqual(['theirs'])
  })
})

describe('a staged replacement', () => {
  it('changes the target at the commit and at no other stage', async () => {
    const { root, folder, target } = withTarget()
    const token = await prepareTextReplacement(root, target, '新', { expectedTargetDigest: sha256('old') })
    expect(readFileSync(target, 'utf8')).toBe('old')
    // A copy with equal fields is refused: what counts is the token object itself.
    expect(() => commitStagedReplacement({ ...token })).toThrow('STAGED_REPLACEMENT_INVALID')
    const { identity } = commitStagedReplacement(token)
    expect(() => commitStagedReplacement(token)).toThrow('STAGED_REPLACEMENT_INVALID')
    await syncStagedReplacement(token)
    expect(readCommittedReplacement(token)).toMatchObject({ raw: '新', digest: sha256('新'), identity })
    // After the commit, discarding leaves the new content in place.
    discardStagedReplacement(token)
    expect(contentsOf(folder)).toEqual(['新'])
  })

  // The first three contradict the target that exists; the last is refused because it is no digest
  // at all.
  it.each<[StagedReplacementOptions, string]>([
    [{ expectedTarget: null }, 'STAGED_TARGET_CHANGED'],
    [{ createOnly: true }, 'STAGED_TARGET_EXISTS'],
    [{ expectedTargetDigest: sha256('other') }, 'STAGED_TARGET_CHANGED'],
    [{ expectedTargetDigest: 'x' }, 'STAGED_REPLACEMENT_INPUT_INVALID'],
  ])('leaves everything as it was with %j', async (options, code) => {
    const { root, folder, target } = withTarget()
    await expect(replaceTextResponsive(root, target, 'new', options)).rejects.toThrow(withCode(code))
    expect(contentsOf(folder)).toEqual(['old'])
  })

  it.each([
    ['targetPath', 'STAGED_TARGET_CHANGED', ['foreign']],
    ['tempPath', 'STAGED_FILE_CHANGED', ['foreign', 'old']],
  ] as const)('keeps foreign bytes at its %s', async (path, code, left) => {
    const { root, folder, target } = withTarget()
    const token = await prepareTextReplacement(root, target, 'our own')
    writeFileSync(token[path], 'foreign')
    expect(() => commitStagedReplacement(token)).toThrow(code)
    // Discarding removes only what the replacement wrote itself: its own temporary file goes in
    // the first case, while the foreign bytes at that place stay in the second.
    discardStagedReplacement(token)
    expect(contentsOf(folder)).toEqual(left)
  })

  it('stays inside its root and the folder that it began in', async () => {
    const { root, folder, target } = withTarget()
    await expect(prepareTextReplacement(folder, join(root, 'x'), '')).rejects.toThrow('STAGED_TARGET_OUTSIDE_SCOPE')
    const token = await prepareTextReplacement(root, target, 'new')
    renameSync(folder, `${folder}-aside`)
    // The same path again, but another folder: the token is bound to the object, not to the name.
    mkdirSync(folder)
    expect(() => commitStagedReplacement(token)).toThrow('STAGED_DIRECTORY_CHANGED')
  })
})
