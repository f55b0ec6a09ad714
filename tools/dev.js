/*
 * Builds the application, starts it, and then keeps it in step with its sources until it ends. A
 * single loop waits for whichever comes first, the end of the application or the next finished
 * build. What was built decides the least that must happen: restart the service, mark the pages as
 * built, or restart the application.
 */
import './setup/development.js'
import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { startApplication } from './setup/application.js'
import { createChangingBuild } from './setup/changing-build.js'
import { OUT, stopWith } from './setup/project.js'
import { findRunning } from './setup/running.js'
import { withSurroundings } from './setup/surroundings.js'

if (await findRunning()) stopWith('Tessary Hub runs already. Quit it first: its data can be open only once.')
const build = createChangingBuild()

/** Everything else is read when the main process or its window starts. */
const isOfPages = (part) => part === 'client' || part.startsWith('standalone_square')

async function buildFirst() {
  console.log('Building…')
  const built = await build.buildAll()
  // Other parts may fail and be mended while the application runs, but without these two it cannot
  // start.
  if (!built.includes('main') || !built.includes('client')) stopWith('The build failed.')
}

process.exitCode = await withSurroundings(buildFirst, async ({ screen, env, restartService }) => {
  const settings = {
    TESSARY_OPEN_DEVTOOLS: '1',
    ...env,
    TESSARY_DEV_SERVER_URL: pathToFileURL(path.join(OUT, 'dist', 'index.html')).href,
  }
  const start = () => startApplication(process.argv.slice(2), settings, { isAttended: !screen })
  let application = start()
  let wasInterrupted = false
  // A handler replaces the default action, so a signal does not end this process at once; the loop
  // leaves when the application has ended.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => (wasInterrupted = true))
  console.log('Tessary Hub runs, and follows every change of its sources.')
  for (;;) {
    const built = await Promise.race([application.ended, build.next()])
    // A build gives a list of parts, the end of the application an exit code.
    if (!Array.isArray(built)) return built
    console.log(`${new Date().toLocaleTimeString()}  built ${built.join(', ')}`)
    if (built.includes('service')) await restartService()
    const ofApplication = built.filter((part) => part !== 'service')
    if (ofApplication.length === 0) continue
    // After `service` and `client` the service is restarted and this file written, while the
    // application runs on. After `main` and `client` the application is restarted instead.
    if (ofApplication.every(isOfPages)) writeFileSync(path.join(OUT, '.pages-built'), '')
    else {
      application.quit()
      // The old one must be gone before the next starts, because its data can be open only once. A
      // signal during the wait means quit, not restart.
      const code = await application.ended
      if (wasInterrupted) return code
      application = start()
    }
  }
})
build.stop()
