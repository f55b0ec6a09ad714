/*
 * Checks which pages the shell trusts and what that trust gives them. The address table asks a
 * policy directly. The other tests start the whole shell on the fake host and act as its main
 * page, a child frame, a foreign window or a background canvas, so they cover the wiring in
 * `registerShell` as well.
 */
import { describe, expect, it, vi } from 'vitest'
import { message, request } from '#shared/bridge/channel.ts'
import { BRIDGE_OWN_CHANNELS } from '#shared/bridge/shell.ts'
import { builtPageUrl } from '#main/platform/installation.ts'
import { startShell } from './testing/running-shell.ts'
import { createTrustedDocumentPolicy } from './trusted-documents.ts'

/**
 * Trusted by the policy but not the main page, which makes it the case where bridge access and the
 * stricter rules part.
 */
const BACKGROUND_PAGE = 'canvas-executor/canvas-executor.html'

describe('trusted addresses', () => {
  const root = '/application'
  const mainPage = builtPageUrl({ root }, 'index.html')
  const server = 'http://localhost:5174/'

  // Each row holds address, development server, packaged or not, and the expected answer. Query
  // and fragment do not matter in the first row. The server's own address counts only unpackaged,
  // and the last three rows fail although the server is configured: for a user name, for https and
  // for a host that is not local.
  it.each([
    [`${mainPage}?selfTest=local#top`, '', false, true],
    [builtPageUrl({ root }, 'other.html'), '', false, false],
    ['no address', '', false, false],
    [`${server}canvas-executor.html`, server, false, true],
    [server, server, true, false],
    ['http://someone@localhost:5174/', server, false, false],
    ['https://localhost/', 'https://localhost/', false, false],
    ['http://example.com/', 'http://example.com/', false, false],
  ])('%s with the server "%s", packaged %s: %s', (url, devServerUrl, isPackaged, trusted) => {
    // No window is needed, since `allowsUrl` looks at the address alone.
    const policy = createTrustedDocumentPolicy({ root, devServerUrl, isPackaged }, { ofPage: () => null })
    expect(policy.allowsUrl(url)).toBe(trusted)
  })
})

describe('the registrar', () => {
  it('refuses child frames and foreign pages, which use up no registration', async () => {
    const { shell, host, page } = await startShell()
    const [question, note] = [request<[], string>('desktop:question'), message<[]>('desktop:note')]
    const heard = vi.fn()
    shell.registrar.handleOnce(question, () => 'answer')
    shell.registrar.on(note, heard, { once: true })

    // The child frame has the right address but is no main frame; the other window has a main
    // frame but the wrong address. Each must fail for its own reason.
    for (const stranger of [page.childFrame(page.mainFrame()!.url()), host.openWindow('file:///other.html').page]) {
      await expect(stranger.request(question.name)).rejects.toMatchObject({ code: 'DESKTOP_IPC_SOURCE_FORBIDDEN' })
      // A refused sync call answers false, where a refused request rejects.
      expect(await stranger.callSync(BRIDGE_OWN_CHANNELS.isTrustedDocument.name)).toBe(false)
      stranger.post(note.name)
    }
    expect(heard).not.toHaveBeenCalled()

    expect(await page.request(question.name)).toBe('answer')
    // The first accepted request used up the `handleOnce` registration, so the second finds none.
    await expect(page.request(question.name)).rejects.toThrow()
    page.post(note.name)
    page.post(note.name)
    expect(heard).toHaveBeenCalledTimes(1)
  })
})

it('gives a background canvas the bridge, but neither permissions nor what is for the main page', async () => {
  const { shell, host, page, root } = await startShell()
  const background = host.openWindow(builtPageUrl({ root }, BACKGROUND_PAGE)).page
  const mayReadClipboard = (asking: typeof page, isMainFrame = true) =>
    host.allowsPermission({
      page: asking,
      permission: 'clipboard-read',
      isMainFrame,
      requestingUrl: asking.mainFrame()!.url(),
    })

  expect(await background.callSync(BRIDGE_OWN_CHANNELS.isTrustedDocument.name)).toBe(true)
  expect([mayReadClipboard(page), mayReadClipboard(page, false), mayReadClipboard(background)]).toEqual([
    true,
    false,
    false,
  ])
  // Passes by not throwing.
  shell.assertTrustedFeedbackFrame(page.event())
  expect(() => shell.assertTrustedFeedbackFrame(background.event())).toThrow('SAFE_DIAGNOSTICS_FEEDBACK_FORBIDDEN')
})

it('keeps the main frame on its page and child frames on the squares, and hands only web addresses out', async () => {
  const { page, machine } = await startShell()
  const inFrame = (url: string) => page.navigate(url, { isMainFrame: false })
  // The main frame may not even go to the square address that child frames are allowed next.
  expect([page.navigate('https://example.com/'), page.navigate('tessary-square://model/')]).toEqual([false, false])
  expect(['tessary-square://model/', 'tessary-square://model/x', 'file:///a.html'].map(inFrame)).toEqual([
    true,
    false,
    false,
  ])
  // Being https is not enough: the second address is dropped like the file, and only the third is
  // opened.
  for (const url of ['file:///bin/sh', 'https://app.tessary-bundle.invalid/a.js', 'https://example.com/'])
    page.requestOpen(url)
  expect(machine.opened).toEqual([{ kind: 'address', target: 'https://example.com/' }])
})
