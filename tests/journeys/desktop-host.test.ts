/*
 * Exercises a real desktop host and its browser through scripts run in the page, a driver attached
 * from outside and the host's own interface. The first group shares one host whose handlers are
 * registered once; its tests clean up their windows, but a policy set on the host itself stays for
 * the tests after it. The second group runs on Linux only and starts a host per test, because
 * there the browser is killed, the application quits or the main process dies. Those tests then
 * look at the processes and folders that remain.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { readdirSync, readFileSync, rmdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest'
import type { HostWindow } from '#desktop/host.ts'
import { codedError } from '#shared/kit/errors.ts'
import { REMOTE_CONTROL, startBareHost, type BareHost } from '../support/bare-host.ts'
import { processesUsing } from '../support/processes.ts'

/**
 * Call this before the event can fire, or in the same turn as the call that causes it: an event
 * that has already passed is not seen, and the promise would stay pending.
 */
const nextEvent = <Name extends string>(source: { on: (name: Name, listener: () => void) => unknown }, name: Name) =>
  new Promise<void>((resolve) => void source.on(name, resolve))

/**
 * Gives the names of the profile folders of hidden pages. It throws when the parent folder does
 * not exist.
 */
const hiddenProfiles = (bare: BareHost) => readdirSync(join(bare.folder, 'browsing-data', 'hidden-pages'))

describe('in one running host', () => {
  let bare: BareHost

  beforeAll(() => {
    bare = startBareHost({ scripted: true })
    const { messages, schemes } = bare.host
    messages.handle('echo', (_event, ...args) => args)
    messages.handleSync('echo', (_event, ...args) => args)
    messages.handle('who', ({ sender, frame }) => [sender.id, frame.url(), frame === sender.mainFrame()])
    messages.handle('fail', () => Promise.reject(codedError('NO_LUCK', '不行')))
    // The body of this frame reports in two steps. At once it posts an array: its address, whether
    // it can see hostTransport, and any globals that start with an underscore. Later it posts one
    // object per context menu or key press, with the event's returnValue. That is read in a timer,
    // after the other listeners have had their turn, and false means that the default action was
    // prevented.
    schemes.handle('tessary-square', ({ url }) => ({
      status: 200,
      headers: { 'Content-Type': 'text/html' },
      body: `<script>parent.postMessage([${JSON.stringify(url)}, typeof hostTransport, Object.keys(window).filter((key) => /^_/.test(key))], '*')
        for (const name of ['contextmenu', 'keydown']) addEventListener(name, (event) => setTimeout(() => parent.postMessage({ [event.key ?? name]: event.returnValue }, '*')))</script>`,
    }))
  })
  afterAll(() => bare.dispose())

  // Registers the destruction at once, so a failing test leaves no window behind for the next one.
  async function open(...options: Parameters<BareHost['open']>): Promise<HostWindow> {
    const window = await bare.open(...options)
    onTestFinished(window.destroy)
    return window
  }

  async function drive(window: HostWindow): Promise<Page> {
    const browser = await chromium.connectOverCDP(readFileSync(join(bare.folder, 'endpoint'), 'utf8'))
    // Closing a browser that was reached over CDP drops the connection; the host's browser goes on
    // running for the other tests.
    onTestFinished(() => browser.close())
    // The driver sees the pages of the whole browser, so the window's own is picked by its
    // address. Two windows with the same address could not be told apart here.
    const page = browser
      .contexts()[0]!
      .pages()
      .find((each) => each.url() === window.page.mainFrame()?.url())!
    // Playwright dismisses dialogs by itself when nobody listens. The empty listener leaves them
    // to the host.
    return page.on('dialog', () => {})
  }

  test('requests, synchronous calls and events carry their values, their sender and their failures', async () => {
    const url = bare.page('<script>window.seen = [window.early, typeof hostTransport]</script>')
    // The bridge script calls echo before the page's own script runs. By then hostTransport is
    // gone, so the page sees early as [['--first']], the list of arguments echoed, and the
    // transport as 'undefined'.
    const bridgeScript = `window.early = hostTransport.callSync('echo', hostTransport.launchArguments);${REMOTE_CONTROL}`
    const window = await open({ url: `${url}?mode=1`, bridgeScript, launchArguments: ['--first'] })
    const values = '{ bytes: Uint8Array.of(0, 255), none: undefined, text: "画😀" }, undefined'
    // Compared with toStrictEqual, which tells a property that is undefined from one that is
    // absent. The trailing undefined argument has to survive as well.
    const echoed = [{ bytes: Uint8Array.of(0, 255), none: undefined, text: '画😀' }, undefined]

    expect(await bare.run(window, 'return seen')).toEqual([[['--first']], 'undefined'])
    expect(await bare.run(window, `return bridge.request('echo', ${values})`)).toStrictEqual(echoed)
    expect(await bare.run(window, `return bridge.callSync('echo', ${values})`)).toStrictEqual(echoed)
    expect(await bare.run(window, `return bridge.request('who')`)).toEqual([window.page.id, `${url}?mode=1`, true])
    // A synchronous call that no handler answers gives false rather than throwing or waiting.
    expect(await bare.run(window, `return bridge.callSync('nobody')`)).toBe(false)
    const failure = await bare.run(
      window,
      `return bridge.request('fail').catch((error) => [error.message, error.code])`,
    )
    expect(failure).toEqual(['NO_LUCK: 不行', 'NO_LUCK'])
  })

  test.each(['request', 'callSync'])('long texts and bytes arrive whole through %s', async (method) => {
    // The unit 画😀" takes 8 bytes in UTF-8, so the text has 3.2 MB. It mixes a character of three
    // bytes, a surrogate pair and a quote that JSON must escape. The byte pattern repeats every
    // 251, which does not line up with blocks of a power of two, so a lost or swapped block would
    // show. The comparison happens in the page, and a short result comes back.
    const outcome = await bare.run(
      await open(),
      `const text = '画😀"'.repeat(400_000), bytes = new Uint8Array(3_000_001).map((_, index) => index % 251)
      const [back] = await bridge.${method}('echo', { text, bytes })
      return [back.text === text, back.bytes.length, back.bytes.every((byte, index) => byte === bytes[index])]`,
    )
    expect(outcome).toEqual([true, 3_000_001, true])
  })

  test('large bytes reach a page that may load nothing, in their order, with or without room for their file', async () => {
    const url = bare.page(`<meta http-equiv="Content-Security-Policy" content="default-src 'none'">`)
    // For each piece of bytes the page reports its length and its last value, which is enough to
    // tell which piece arrived and whether it is complete.
    const bridgeScript = `hostTransport.subscribe('bytes', (list) => hostTransport.send('got', list.map((each) => [each.length, each.at(-1)])))`
    const { page, loaded, destroy } = bare.host.windows.openHidden({ url, bridgeScript })
    onTestFinished(destroy)
    const arrived: unknown[] = []
    onTestFinished(bare.host.messages.listen('got', (_event, value) => arrived.push(...(value as unknown[]))))
    await loaded
    // Large and tiny pieces are mixed, and a tiny message follows at once. Were the small ones to
    // overtake the large, the joined report would no longer read 9000000,1 then 1,2 then 3000000,3
    // then 1,4.
    page.send('bytes', [Buffer.alloc(9_000_000, 1), Buffer.of(2), Buffer.alloc(3_000_000, 3)])
    page.send('bytes', [Buffer.of(4)])
    await expect.poll(() => arrived.join(' ')).toBe('9000000,1 1,2 3000000,3 1,4')

    const folder = join(bare.folder, 'browsing-data', 'hidden-pages', hiddenProfiles(bare)[0]!, 'hand-over')
    // Nothing may be left in the folder once the bytes have arrived. The next step depends on it
    // too, as rmdirSync refuses a folder that is not empty.
    expect(readdirSync(folder)).toEqual([])
    rmdirSync(folder)
    // A plain file now has the folder's name, so no file can be created inside it. The bytes must
    // still arrive, as the fifth entry.
    writeFileSync(folder, 'in the way')
    page.send('bytes', [Buffer.alloc(3_000_000, 5)])
    await expect.poll(() => arrived[4]).toEqual([3_000_000, 5])
  })

  test('a child frame loads only where the policy allows, and has no way to the main process', async () => {
    const window = await open()
    const judged: string[] = []
    // push returns the new length, so the first term is true and merely records the address. Of
    // the two frames, model passes and skill is refused.
    window.page.setNavigationPolicy(
      ({ url, isMainFrame }) => judged.push(url) > 0 && !isMainFrame && url.includes('model'),
    )
    const report = await bare.run(
      window,
      `for (const host of ['skill', 'model']) document.body.insertAdjacentHTML('beforeend', '<iframe src="https://' + host + '.tessary-square.invalid/">')
      return new Promise((resolve) => addEventListener('message', (event) => resolve(event.data)))`,
    )
    expect(report).toEqual(['tessary-square://model/', 'undefined', []])
    // Sorted, because the order in which the two frames are judged does not matter.
    await expect.poll(() => judged.toSorted()).toEqual(['tessary-square://model/', 'tessary-square://skill/'])
  })

  // Without allow-same-origin the sandbox gives the frame an opaque origin; with it the frame
  // keeps its own. The keys and the menu must behave alike in both.
  test.each(['', 'allow-same-origin'])(
    'a child frame (%s) shows neither the menu of the browser nor obeys its keys',
    async (freedom) => {
      const window = await open()
      window.page.setNavigationPolicy(() => true)
      // The array is the frame's first message and shows that its script has run; only then does
      // the test go on. Later messages are gathered in untouched.
      await bare.run(
        window,
        `document.body.innerHTML = '<iframe sandbox="allow-scripts ${freedom}" src="https://model.tessary-square.invalid/" style="position: fixed; inset: 0; width: 100%; height: 100%">'
      window.untouched = {}
      return new Promise((resolve) => addEventListener('message', ({ data }) => {
        if (Array.isArray(data)) return resolve()
        Object.assign(untouched, data)
      }))`,
      )
      const page = await drive(window)
      await page.mouse.click(200, 200, { button: 'right' })
      // An ordinary click puts the keyboard's focus inside the frame, so that the keys below reach
      // its listeners.
      await page.mouse.click(200, 200)
      await page.keyboard.press('F12')
      await page.keyboard.press('a')
      // What the frame's own listeners may still do is seen as it was; the event's other face says what the browser does.
      await expect.poll(() => bare.run(window, 'return untouched')).toEqual({ contextmenu: false, F12: false, a: true })
    },
  )

  test('a child frame cannot speak to others past its content policy, nor can a frame inside it', async () => {
    const window = await open()
    window.page.setNavigationPolicy(() => true)
    // One script reports to its parent, the other from a srcdoc frame inside it to the top window.
    // Each sends the type of RTCPeerConnection, which must be missing in both places.
    const report = `parent.postMessage(typeof RTCPeerConnection, '*')`
    const inside = `<iframe srcdoc="<script>top.postMessage(typeof RTCPeerConnection, '*')</script>"></iframe>`
    const release = bare.host.schemes.handle('tessary-extension', () => ({
      status: 200,
      headers: { 'Content-Type': 'text/html' },
      body: `<script>${report}</script>${inside}`,
    }))
    // Takes the handler off the shared host again, so that later tests do not find this scheme
    // answered.
    onTestFinished(release)
    // push returns the new length, so the promise resolves with the second message, one from each
    // level.
    const found = await bare.run(
      window,
      `const found = []
      document.body.innerHTML = '<iframe sandbox="allow-scripts" src="https://a.tessary-extension.invalid/">'
      return new Promise((resolve) => addEventListener('message', ({ data }) => found.push(data) === 2 && resolve(found)))`,
    )
    expect(found).toEqual(['undefined', 'undefined'])
  })

  test('a page loads from the network only what its policy allows', async () => {
    const asked: string[] = []
    const server = createServer(({ url = '' }, response) => {
      // Records what reached the server, in contrast to judged, which records what the policy was
      // asked about.
      asked.push(url)
      response.writeHead(url === '/allowed-but-moved' ? 302 : 200, { Location: '/elsewhere' }).end()
    }).listen(0, '127.0.0.1')
    onTestFinished(() => void server.close())
    await once(server, 'listening')
    const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    const window = await open()
    const judged: string[] = []
    window.page.setResourcePolicy((url) => judged.push(url) > 0 && url.includes('/allowed'))
    const addresses = [
      ...['/picture', '/allowed', '/allowed-but-moved'].map((path) => origin + path),
      'file://machine/share/a.png',
    ]
    // Each address is tried both by fetch and as an image, and each attempt is awaited whether it
    // succeeds or not. When the script returns, nothing is under way that could still add to the
    // two lists.
    await bare.run(
      window,
      `for (const address of ${JSON.stringify(addresses)}) {
        await fetch(address, { mode: 'no-cors' }).catch(() => {})
        await new Promise((done) => Object.assign(new Image(), { src: address, onload: done, onerror: done }))
      }`,
    )
    // Sets are compared because each address is tried twice. /elsewhere is missing here: the
    // redirect from /allowed-but-moved was judged as an address of its own and refused before it
    // reached the server.
    expect(new Set(asked)).toEqual(new Set(['/allowed', '/allowed-but-moved']))
    expect(new Set(judged)).toEqual(new Set([...addresses, `${origin}/elsewhere`]))
  })

  test('a page that replaces built-ins cannot send under a name of its own choice', async () => {
    const heard: string[] = []
    // Both names are listened to, so a name changed on its way would be noticed and not simply be
    // lost.
    for (const name of ['offered', 'withheld']) onTestFinished(bare.host.messages.listen(name, () => heard.push(name)))
    // The page replaces next() of its generators with one that turns offered into withheld. Code
    // of the bridge that iterates with the page's generators would then send under the wrong name.
    await bare.run(
      await open(),
      `const generators = Object.getPrototypeOf(function* () {}).prototype, { next } = generators
      generators.next = function () {
        const { done, value } = next.call(this)
        return { done, value: value?.replace('offered', 'withheld') }
      }
      bridge.send('offered')`,
    )
    expect(heard).toEqual(['offered'])
  })

  test('the page can neither leave nor open a window, but may reload', async () => {
    const window = await open()
    const frame = window.page.mainFrame()
    const wanted: string[] = []
    let closeAttempts = 0
    window.page.on('open-requested', (url) => wanted.push(url))
    // The guard does nothing but count, which shows at the end that neither leaving nor reloading
    // was taken for an attempt to close.
    window.setCloseGuard(() => (closeAttempts += 1))
    for (const address of [bare.page(), 'about:blank', 'https://elsewhere.invalid/']) {
      await bare.run(window, `location.href = '${address}'`)
    }
    await bare.run(window, `open('https://elsewhere.invalid/a')`)
    // The same frame object as before means that the document was not replaced by any of the three
    // addresses. The call to open() made no window but told the page's owner the address.
    expect([window.page.mainFrame(), wanted]).toEqual([frame, ['https://elsewhere.invalid/a']])

    const reloaded = nextEvent(window.page, 'loaded')
    // The timer lets the script's answer get out before the reload takes the page away.
    await bare.run(window, 'setTimeout(() => location.reload())')
    await reloaded
    await (await drive(window)).reload()
    // After the reloads the frame taken at the start is detached, so a reference to a frame must
    // not be kept across a load.
    expect([frame?.isDetached(), closeAttempts]).toEqual([true, 0])
  })

  test('dropped and picked files have their native paths, files made by the page have none', async () => {
    const window = await open({ url: bare.page('<input type="file">') })
    const file = join(bare.folder, '素材 1.png')
    writeFileSync(file, 'x')
    // A file made by the page gives an empty path instead of an error. The drop also records
    // clientX, to show that it lands where it was aimed.
    await bare.run(
      window,
      `window.paths = [bridge.pathOfFile(new File([], 'made.png'))]
      document.addEventListener('change', (event) => paths.push(bridge.pathOfFile(event.target.files[0])))
      document.addEventListener('drop', (event) => paths.push(bridge.pathOfFile(event.dataTransfer.files[0]), event.clientX))`,
    )
    const page = await drive(window)
    const session = await page.context().newCDPSession(page)
    // setFileInputFiles needs the id of a remote object, so the input is fetched through the same
    // session first.
    const { result } = await session.send('Runtime.evaluate', { expression: 'document.querySelector("input")' })
    await session.send('DOM.setFileInputFiles', { objectId: result.objectId!, files: [file] })
    await expect.poll(() => bare.run(window, 'return paths')).toEqual(['', file])
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await session.send('Input.dispatchDragEvent', {
        type,
        x: 300,
        y: 200,
        data: { items: [], files: [file], dragOperationsMask: 1 },
      })
    }
    await expect.poll(() => bare.run(window, 'return paths')).toEqual(['', file, file, 300])
  })

  test('a guarded window stays when it is closed from outside, also with a driver attached', async () => {
    const window = await open()
    const page = await drive(window)
    let attempts = 0
    window.setCloseGuard(() => (attempts += 1))
    // Done twice, since a refused close must not use up the guard.
    for (const expected of [1, 2]) {
      // With runBeforeUnload the driver's call returns without waiting for the page to close, so a
      // refusal does not leave the test hanging.
      await page.close({ runBeforeUnload: true })
      await expect.poll(() => attempts).toBe(expected)
      expect(await bare.run(window, 'return 1')).toBe(1)
    }
    // destroy() goes through in spite of the guard, and the driver sees the page close.
    window.destroy()
    await expect.poll(() => page.isClosed()).toBe(true)
  })

  test('a window survives the crash of its page', async () => {
    const window = await open()
    window.page.terminate()
    await nextEvent(window.page, 'crashed')
    // Between the crash and the reload the page has no main frame, and send reports false instead
    // of throwing. The window itself is still there.
    expect([window.page.mainFrame(), window.page.send('anything'), window.isDestroyed()]).toEqual([null, false, false])
    window.page.reload()
    await nextEvent(window.page, 'loaded')
    expect(await bare.run(window, `return bridge.callSync('echo', 1)`)).toEqual([1])
  })

  test('a frameless window keeps its place through every state, and its frames while hidden', async () => {
    const window = await open({ frameless: true, position: { x: 40, y: 60 }, minimumSize: { width: 700, height: 500 } })
    const seen = () =>
      bare.run(window, 'return [document.documentElement.dataset.windowFrame, innerWidth, innerHeight]')
    // Without a size given, the content measures 900 × 600, the size that unmaximize has to bring
    // back later.
    await expect.poll(seen).toEqual(['none', 900, 600])
    const { workArea } = (await bare.host.displays.matching(await window.bounds()))!
    window.maximize()
    await expect.poll(window.bounds).toEqual(workArea)
    window.hide()
    await window.bounds()
    // A page treated as hidden by the browser gets no animation frames, and this loop would then
    // never end.
    expect(
      await bare.run(window, 'for (let i = 0; i < 30; i++) await new Promise(requestAnimationFrame); return 1'),
    ).toBe(1)
    window.show()
    // The window was hidden while maximized and has to come back in that state.
    await expect.poll(seen).toEqual(['none', workArea.width, workArea.height])
    window.unmaximize()
    await expect.poll(window.bounds).toEqual({ x: 40, y: 60, width: 900, height: 600 })
    // 100 × 100 is below the minimum given at opening, so the window stops at 700 × 500.
    window.setBounds({ width: 100, height: 100 })
    await expect.poll(seen).toEqual(['none', 700, 500])
  })

  test('permissions follow the policy, and the clipboard keeps typed items', async () => {
    const window = await open()
    const states = () =>
      bare.run(
        window,
        `return Promise.all(['clipboard-read', 'geolocation'].map(async (name) => (await navigator.permissions.query({ name })).state))`,
      )
    expect(await states()).toEqual(['denied', 'denied'])
    const items = { 'text/plain': Buffer.from('你好'), 'application/x-nodes': Buffer.of(1, 2) }
    await bare.host.clipboard.write(items)
    expect(await bare.host.clipboard.read()).toEqual(items)
    // The clipboard becomes readable for this one page, while geolocation stays denied although
    // the policy says yes. The policy remains on the shared host after this test.
    bare.host.permissions.setPolicy(({ page }) => page === window.page)
    await expect.poll(states).toEqual(['granted', 'denied'])
  })

  test('hidden pages draw, take input, have storage of their own and no network', async () => {
    const url = bare.page('<input autofocus>')
    const openHidden = () =>
      bare.host.windows.openHidden({ url, bridgeScript: REMOTE_CONTROL, size: { width: 640, height: 480 } })
    // Two pages from the same address, of which one alone is written to below; whatever the second
    // one knows would have leaked from the first.
    const [first, second] = [openHidden(), openHidden()]
    await Promise.all([first.loaded, second.loaded])
    await bare.run(first, `localStorage.mark = 1; document.querySelector('input').focus()`)
    await first.page.injectInput({ type: 'key-down', key: 'k' })
    // The endpoint belongs to a server that runs on this machine, so a failed fetch shows that the
    // page has no network, not that nobody answers.
    const endpoint = readFileSync(join(bare.folder, 'endpoint'), 'utf8')
    const facts = `await new Promise(requestAnimationFrame)
      const network = await fetch('${endpoint}/json/version', { mode: 'no-cors' }).then(() => true, () => false)
      return [localStorage.mark, document.querySelector('input').value, network, !!new OffscreenCanvas(1, 1).getContext('webgl2')]`

    expect(await bare.run(first, facts)).toEqual(['1', 'k', false, true])
    expect(await bare.run(second, facts)).toEqual([undefined, '', false, true])
    expect(await bare.host.images.inspect(await first.page.capture())).toMatchObject({ width: 640, height: 480 })
    expect(await first.page.contentSize()).toEqual({ width: 640, height: 480 })
    const processes = await Promise.all([first, second].map(({ page }) => page.process()))
    // Different ids show that the two pages do not share a process.
    expect(new Set(processes.map((each) => each?.id)).size).toBe(2)
    expect(processes[0]!.heapBytes).toBeGreaterThan(processes[0]!.scriptHeapBytes!)
    if (process.platform === 'linux') expect(processes[0]!.residentBytes).toBeGreaterThan(processes[0]!.privateBytes!)
    first.destroy()
    second.destroy()
  })

  test('a hidden page that never yields ends at its time limit, and one that is missing does not load', async () => {
    // The script never lets the page finish loading, so the close can come from the time limit
    // alone.
    const endless = bare.host.windows.openHidden({ url: bare.page('<script>for (;;);</script>'), timeLimitMs: 1500 })
    await nextEvent(endless, 'closed')
    const missing = bare.host.windows.openHidden({ url: `${bare.page()}.gone` })
    await expect(missing.loaded).rejects.toThrow('DESKTOP_PAGE_LOAD_FAILED')
    // A failed load does not remove the page; it has to be destroyed like any other.
    missing.destroy()
    // Also holds the tests before this one to their duty: a window left open on the shared host
    // would appear here.
    expect(bare.host.windows.all()).toEqual([])
  })
})

describe.runIf(process.platform === 'linux')('from start to end', () => {
  function start(): BareHost {
    const bare = startBareHost()
    onTestFinished(bare.dispose)
    return bare
  }

  test('the death of the browser is told, and a new window starts it again', async () => {
    const bare = start()
    const window = await bare.open()
    // Several processes may belong to the folder. The switch in the command line picks out the one
    // to kill.
    const browser = processesUsing(bare.folder).find(({ command }) => command.includes('--no-startup-window'))!
    process.kill(browser.pid, 'SIGKILL')
    await nextEvent(bare.host.application, 'engine-lost')
    expect(window.isDestroyed()).toBe(true)
    expect(await bare.run(await bare.open(), 'return 1')).toBe(1)
  })

  test('what a page remembers is soon on the disk, where the death of the browser does not take it', async () => {
    const bare = start()
    const window = await bare.open()
    const folder = join(bare.folder, 'browsing-data/windows/Default/Local Storage/leveldb')
    // By itself the browser lets a minute pass between two times of writing.
    for (const project of ['the-film', 'the-next-film']) {
      await bare.run(window, `localStorage.setItem("projects", "${project}")`)
      // Which file of the database holds the value is not fixed, so each one is searched for the
      // plain text.
      const isWritten = () => readdirSync(folder).some((name) => readFileSync(join(folder, name)).includes(project))
      // The limit of 30 seconds lies below the browser's own minute, so success means that the
      // writing was prompted. The second value shows that this goes on after the first time.
      await expect.poll(isWritten, { timeout: 30_000 }).toBe(true)
    }
  })

  test('quitting waits for a guarded window and leaves no process and no hidden profile', async () => {
    const bare = start()
    const window = await bare.open()
    // Makes sure that there is a hidden profile whose removal can be checked at the end.
    await bare.host.windows.openHidden({ url: bare.page() }).loaded
    // The guard resolves the promise and destroys nothing, so quitting has to wait until the test
    // destroys the window itself.
    const asked = new Promise<void>((resolve) => window.setCloseGuard(resolve))
    bare.host.application.quit()
    await asked
    expect(await bare.run(window, 'return 1')).toBe(1)
    window.destroy()

    expect(await bare.exited).toBe(0)
    await expect.poll(() => processesUsing(bare.folder)).toEqual([])
    expect(hiddenProfiles(bare)).toEqual([])
  })

  test('a killed main process leaves no process and no hidden profile either', async () => {
    const bare = start()
    // The host runs in a Node process of its own, so that it can be killed without taking the test
    // along. runnerImport loads the TypeScript module there.
    const program = `import { runnerImport } from 'vite'
      const { module } = await runnerImport('./src/desktop/create-host.ts')
      const { windows } = module.createDesktopHost({ launchArguments: [process.env.SWITCH] })
      const options = { url: process.env.PAGE, title: 'Doomed', size: { width: 400, height: 300 } }
      await Promise.all([windows.open(options).loaded, windows.openHidden(options).loaded])
      console.log('open')`
    // The switch puts the browser's data into the folder of this test, where processesUsing and
    // hiddenProfiles look for it.
    const env = { ...process.env, SWITCH: `--user-data-dir=${bare.folder}`, PAGE: bare.page() }
    const main = spawn(process.execPath, ['--input-type=module', '--eval', program], {
      env,
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    onTestFinished(() => void main.kill('SIGKILL'))
    // The program prints once both its window and its hidden page have loaded.
    await once(main.stdout, 'data')
    // Without this the empty list at the end would prove nothing.
    expect(hiddenProfiles(bare)).toHaveLength(1)
    // SIGKILL cannot be caught, so no code of the main process runs any more and the cleaning up
    // must happen elsewhere.
    main.kill('SIGKILL')

    await expect.poll(() => processesUsing(bare.folder)).toEqual([])
    // Checked once and without polling: by the time the last process has ended, the profile must
    // already be gone.
    expect(hiddenProfiles(bare)).toEqual([])
  })
})
