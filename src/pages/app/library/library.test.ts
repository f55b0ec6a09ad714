/*
 * Drives the library through overlapping reads of one project folder, with a fake bridge whose
 * answers are held back by a deferred promise. The steps build on each other: the list left by one
 * is the starting point of the next.
 */
import { expect, it, vi } from 'vitest'
import type { WorkflowSummary } from '#shared/bridge/workflow-payload.ts'
import { defer } from '#shared/kit/waiting.ts'
import { createLibrary, type LibraryBridge } from './library.ts'

const FILM = { folderPath: '/Film', identityKey: 'film' }
const canvas = (id: string): WorkflowSummary => ({ id, title: id, fileName: `${id}.kelpflow.json`, updatedAt: 1 })

it('keeps what was created or deleted while a list was still being read, and all of it when a list fails', async () => {
  let onDisk = ['a', 'b']
  let slowRead = defer()
  let isBusy = false
  const bridge: Pick<LibraryBridge, 'resolveProjectFolder' | 'listProjectCanvases'> = {
    resolveProjectFolder: async () => ({ ok: true, ...FILM }),
    async listProjectCanvases() {
      if (isBusy) return { ok: false, error: '请稍后重试。', workflows: [] }
      // The answer is fixed before the wait, so a held read returns what was on disk when it
      // began.
      const found = onDisk.map(canvas)
      await slowRead.promise
      return { ok: true, workflows: found }
    },
  }
  const library = createLibrary(bridge as LibraryBridge, window.sessionStorage)
  const listed = () => library.getSnapshot().projects.map(({ canvases }) => canvases.map(({ id }) => id).sort())
  slowRead.resolve()
  await library.refreshProject(FILM)

  slowRead = defer()
  const first = library.refreshProject(FILM)
  // One microtask lets the refresh pass the folder lookup and take its list of a and b, before c
  // appears.
  await Promise.resolve()
  onDisk = ['a', 'b', 'c']
  library.noteProjectCanvas(FILM.folderPath, canvas('c'))
  slowRead.resolve()
  await first
  expect(listed()).toEqual([['a', 'b', 'c']])

  const [early, late] = [defer(), defer()]
  slowRead = early
  const second = library.refreshProject(FILM)
  await Promise.resolve()
  onDisk = ['a']
  // The held read still waits on `early`, while later reads wait on `late`. The refresh in between
  // stores [a]; the held one then sees a changed project and reads again instead of bringing b and
  // c back.
  slowRead = late
  late.resolve()
  await library.refreshProject(FILM)
  early.resolve()
  await second
  expect(listed()).toEqual([['a']])

  isBusy = true
  expect(await library.refreshProject(FILM)).toMatchObject({ status: 'failed', error: '请稍后重试。' })
  expect(listed()).toEqual([['a']])

  // A save that passes proves that the folder is back.
  isBusy = false
  // The refresh that this starts is not awaited by the library, so the test polls for its result.
  library.noteProjectCanvas(FILM.folderPath, canvas('a'))
  await vi.waitFor(() => expect(library.getSnapshot().projects).toMatchObject([{ status: 'ready' }]))
})
