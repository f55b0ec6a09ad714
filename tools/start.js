/*
 * Starts the application and exits with its code. If an earlier start still runs, its environment
 * is reused; otherwise `withSurroundings` builds and calls `start` with what it set up. On a
 * virtual screen, a picture is taken alongside the application once its window looks painted.
 */
import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { startApplication } from './setup/application.js'
import { ensureBuild } from './setup/build.js'
import { OUT } from './setup/project.js'
import { findRunning } from './setup/running.js'
import { savePicture } from './setup/screen.js'
import { withSurroundings } from './setup/surroundings.js'

/**
 * Bright looks in a row, 500 ms apart, so the picture comes after four seconds at the earliest;
 * one dark look starts the count again.
 */
const PAINTED_LOOKS = 8
const MOST_BRIGHT_VALUES_OF_POINTER = 1500

const present = await findRunning()
process.exitCode = present ? await startBeside(present) : await withSurroundings(ensureBuild, start)

/** The application itself brings the window forward that shows the same user data, or opens one for others. */
function startBeside(env) {
  console.log('Tessary Hub runs already, with the local service.')
  return startApplication(process.argv.slice(2), { ...process.env, ...env }, { isAttended: true }).ended
}

async function start({ screen, env }) {
  const running = new AbortController()
  const picture = screen && saveWindowPicture(screen, running.signal)
  const code = await startApplication(process.argv.slice(2), env, { isAttended: !screen }).ended
  // Ends the wait for a painted window if the application closed first.
  running.abort()
  await picture
  return code
}

/**
 * Counts colour values, not pixels: a white pixel adds three, so 500 of them give 1500, which is
 * not yet enough.
 */
function isPainted({ pixels }) {
  return pixels.filter((value) => value > 128).length > MOST_BRIGHT_VALUES_OF_POINTER
}

async function saveWindowPicture(screen, signal) {
  const file = path.join(OUT, 'screens', 'start.png')
  console.log(`There is no screen here, so Tessary Hub runs on a virtual one (${screen.env.DISPLAY}). Ctrl+C ends it.`)
  try {
    // A frame or a first flash is bright too, but only a painted page stays so.
    for (let looks = 0; looks < PAINTED_LOOKS; looks = isPainted(screen.capture()) ? looks + 1 : 0) {
      await delay(500, undefined, { signal })
    }
  } catch {
    return
  }
  mkdirSync(path.dirname(file), { recursive: true })
  await savePicture(screen.capture(), file)
  console.log(`A picture of its window: ${file}`)
}
