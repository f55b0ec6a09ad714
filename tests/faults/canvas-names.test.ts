/*
 * Holds the save of a second canvas open with a deferred promise, renames the first one meanwhile,
 * and checks that the rename finishes after the promise is resolved.
 */
import { expect, it } from 'vitest'
import { allEntries } from '#pages/app/library/entries.ts'
import { defer, within } from '#shared/kit/waiting.ts'
import { startHeadless } from '../support/headless/application.ts'
import { addProject, untilShown } from '../support/headless/user.ts'

it('a canvas gets its new name once the save of the one beside it has ended', async () => {
  const app = await startHeadless()
  await addProject(app)
  const { canvases, library } = app.page
  canvases.createInProject(library.getSnapshot().projects[0]!)
  const { autosave } = await untilShown(app, '画布 2')
  // Looks the canvas up by what it is not called, so it is found under its old and its new name.
  const first = () => allEntries(library.getSnapshot()).find(({ title }) => title !== '画布 2')!
  const save = defer()
  void autosave.exclusively(() => save.promise)
  const renamed = canvases.rename(first(), '初稿').then(() => first().title)
  // The rename yields a title, so undefined means that the second ran out first.
  expect(await within(1_000, renamed)).toBeUndefined()
  save.resolve()
  expect(await renamed).toBe('初稿')
})
