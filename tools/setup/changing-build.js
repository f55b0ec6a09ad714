import { fork } from 'node:child_process'
import { once } from 'node:events'
import { statSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { filesBelow, SOURCES } from './build.js'
import { PROJECT_ROOT } from './project.js'

const BUILD_PROCESS = fileURLToPath(new URL('build-process.js', import.meta.url))
const LOOK_EVERY_MS = 300

/** Every source with the time of its last change. */
function look() {
  const changedAt = (file) => statSync(file, { throwIfNoEntry: false })?.mtimeMs
  return new Map(SOURCES.flatMap(filesBelow).map((file) => [file, changedAt(file)]))
}

/** The others are markup, resources, the build's own settings and workers, each of which is an entry. */
const isModule = (file) => /[\\/]src[\\/].*(?<!\.worker)\.(tsx?|css)$/.test(file)

/** Builds the whole application once, and after each change only the parts that it reaches. */
export function createChangingBuild() {
  const prepare = () => fork(BUILD_PROCESS, { cwd: PROJECT_ROOT })
  /** The modules of each part, by its name; none after a failure, so that the next change tries it again. */
  const modules = new Map()
  let seen = look()
  let prepared = null
  const stopping = new AbortController()

  /** Answers the names of the parts that could be built; all are tried when none are named. */
  async function build(parts) {
    const builder = parts && prepared?.connected ? prepared : prepare()
    if (builder !== prepared && prepared?.connected) prepared.disconnect()
    builder.send({ parts })
    // It ends without an answer when the build's own settings are broken.
    const [built] = await Promise.race([once(builder, 'message'), once(builder, 'exit').then(() => [{}])])
    for (const [name, files] of Object.entries(built)) modules.set(name, new Set(files))
    prepared = stopping.signal.aborted ? null : prepare()
    return Object.keys(built).filter((name) => built[name].length > 0)
  }

  function buildFor(changed) {
    if (modules.size === 0 || !changed.every(isModule)) return build()
    const reached = [...modules].filter(([, files]) => files.size === 0 || changed.some((file) => files.has(file)))
    return reached.length > 0 ? build(reached.map(([name]) => name)) : []
  }

  return {
    buildAll: () => build(),
    /** Waits for a change that reaches something and is built; answers the names of its parts. */
    async next() {
      for (;;) {
        await delay(LOOK_EVERY_MS, undefined, { signal: stopping.signal })
        const [before, now] = [seen, look()]
        seen = now
        const changed = [...before.keys(), ...now.keys()].filter((file) => before.get(file) !== now.get(file))
        if (changed.length === 0) continue
        const built = await buildFor(changed)
        if (built.length > 0) return built
      }
    },
    stop() {
      stopping.abort()
      if (prepared?.connected) prepared.disconnect()
    },
  }
}
