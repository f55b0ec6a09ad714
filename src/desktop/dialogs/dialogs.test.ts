/*
 * Checks the dialogs and the folder browsing behind them against real files in a temporary folder,
 * made when the module loads and removed after the last test. Small fake means replace the visible
 * dialogs and record what they are asked. Listing and judging run unchanged on the actual folder.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { codedError } from '#shared/kit/errors.ts'
import { HOST_UNAVAILABLE } from '../host.ts'
import type { PathVerdict } from '../page-side/dialog-contract.ts'
import { createDialogs, type DialogMeans, type PathRequest } from './dialogs.ts'
import { isFolder, judgeChoice, listFolder, makeFolder } from './folder-browsing.ts'

const folder = mkdtempSync(join(tmpdir(), 'dialogs-'))
const at = (name: string) => join(folder, name)
const filters = [{ name: '图片', extensions: ['png', 'jpg'] }]
mkdirSync(at('sub'))
// One upper-case extension, one type that the filter leaves out and one dot file, each for a
// different rule of the listing.
for (const name of ['a.png', 'B.JPG', 'notes.txt', '.hidden.png']) writeFileSync(at(name), '')
afterAll(() => rmSync(folder, { recursive: true }))

/**
 * The order of the arguments is the order in which the means are tried.
 */
const dialogsOver = (...means: DialogMeans[]) =>
  createDialogs({
    means,
    applicationName: () => 'Test',
    homeFolder: folder,
    isFolder,
    signal: new AbortController().signal,
  })

test('a missing means is passed over, but a cancelled dialog is not shown again', async () => {
  const asked: PathRequest[] = []
  const dialogs = dialogsOver(
    { choosePaths: () => Promise.reject(codedError(HOST_UNAVAILABLE)) },
    { choosePaths: async (request) => (asked.push(request), []) },
    { choosePaths: async () => ['/never'], showMessage: async () => 0 },
  )
  // The first means is unavailable, so the second is asked; its empty list is a cancel and gives
  // null. A result of '/never' would show that the third was asked too.
  expect(await dialogs.saveFile({ defaultPath: 'new.png' })).toBeNull()
  expect(await dialogs.openFolder({ defaultPath: at('sub') })).toBeNull()
  // A bare name is placed in the home folder, while the path of an existing folder becomes the
  // starting folder with no file name.
  expect(asked).toMatchObject([
    { folder, fileName: 'new.png' },
    { folder: at('sub'), fileName: '' },
  ])
  // Only the third means has `showMessage`, so a means that lacks a method is passed over as well.
  expect(await dialogs.showMessage({ message: '', buttons: ['好'] })).toBe(0)
  await expect(dialogsOver().openFiles({})).rejects.toThrow(HOST_UNAVAILABLE)
})

test('a listing has folders first, and only the files that the filter admits', async () => {
  const names = async (mode: PathRequest['mode']) =>
    (await listFolder({ mode, filters }, folder, 0)).entries.map(({ name }) => name)
  // 'B.JPG' shows that extensions match regardless of case. The dot file is absent although it
  // ends in '.png'.
  expect(await names('files')).toEqual(['sub', 'a.png', 'B.JPG'])
  expect(await names('folder')).toEqual(['sub'])
  await expect(makeFolder(at('sub'), '../outside')).rejects.toThrow()
})

// Each row gives the mode, the chosen names, the expected part of the verdict and, optionally, a
// path already confirmed for replacement. 'new' gains '.png', the filter's first extension. 'a'
// becomes the existing 'a.png' and needs confirming, unless exactly that path was confirmed; a
// confirmation for 'B.JPG' does not count.
test.each<[PathRequest['mode'], string[], Partial<PathVerdict>, string?]>([
  ['files', ['sub', 'a.png', 'B.JPG'], { paths: [at('a.png'), at('B.JPG')] }],
  ['files', ['sub'], { outcome: 'enter', path: at('sub') }],
  ['files', ['gone.png'], { outcome: 'refused' }],
  ['folder', [], { paths: [folder] }],
  ['folder', ['a.png'], { outcome: 'refused' }],
  ['save', ['new'], { paths: [at('new.png')] }],
  ['save', ['a'], { outcome: 'confirm-replace', path: at('a.png') }],
  ['save', ['a'], { outcome: 'confirm-replace' }, at('B.JPG')],
  ['save', ['a'], { paths: [at('a.png')] }, at('a.png')],
  ['save', ['gone/new.png'], { outcome: 'refused' }],
])('choosing (%s) %j', async (mode, names, verdict, replace) => {
  expect(await judgeChoice({ mode, filters }, { folder, names, filterIndex: 0, replace })).toMatchObject(verdict)
})
