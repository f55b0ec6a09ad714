/*
 * Shows that loading a child frame keeps the subscription while a reload ends it: m2 is still
 * accepted, yet the count of notices stays at one until the page subscribes again.
 */
import { expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { CANVAS_SCOPE as canvasScope, startMainRuntime } from '../testing.ts'

it('tells a page what changes until the page itself has loaded anew, whatever its frames load', async () => {
  const { ask, notices, page, say, subscribe } = startMainRuntime(temporaryFolder())
  await ask({ type: 'open-canvas', canvasScope })
  await subscribe()
  page.loadChildFrame()
  await say('m1', '画海')
  expect(notices()).toHaveLength(1)
  page.reload()
  await say('m2', '再亮一点')
  expect(notices()).toHaveLength(1)
})
