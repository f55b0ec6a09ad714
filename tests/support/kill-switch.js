// Loaded into the application before its own code. It kills the process at the durable step that the file
// `KILL_SWITCH_FILE` names, and removes that file first. The steps are told apart by the renames and links they make.
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import path from 'node:path'
import threads from 'node:worker_threads'

const { KILL_SWITCH_FILE = '' } = process.env

/** The step that is over just before, and just after, the journal's entry takes a phase. */
const STEPS_AROUND_PHASE = new Map([
  ['prepared-promoting', ['staged', 'journaled']],
  ['sealed-recoverable', ['', 'sealed']],
  ['gone', ['canvas saved', 'committed']],
])

/** @param {string} journal */
function phaseIn(journal) {
  return (fs.existsSync(journal) && JSON.parse(fs.readFileSync(journal, 'utf8')).entries[0]?.phase) || 'gone'
}

/** The last record of a cloud run, once its manifest names it. @param {string} manifest */
function stepOfCloudRun(manifest) {
  const journal = manifest.replace('manifest.json', '000001.jsonl')
  const { kind, payload } = JSON.parse(fs.readFileSync(journal, 'utf8').trimEnd().split('\n').at(-1) || '{}')
  return kind === 'provider-process-generation-stage-v2' ? `generation ${payload.stage.candidate.stage}` : kind
}

/** @type {(source: string, target: string) => string[] | undefined} */
function stepsAround(source, target) {
  if (path.basename(source).startsWith('generation-staging-')) return ['', 'promoted']
  if (source.endsWith('.staging')) return ['', 'canvas folder placed']
  if (target.endsWith('.kelpflow.json')) return ['canvas file written beside', 'canvas file replaced']
  if (path.basename(path.dirname(target)) === 'delete-tombstones') return ['', 'delete recorded']
  if (path.basename(target) !== 'generation-pending.json' || phaseIn(source) === phaseIn(target)) return undefined
  return STEPS_AROUND_PHASE.get(phaseIn(source))
}

/** @param {string | undefined} step */
function reach(step) {
  if (!fs.existsSync(KILL_SWITCH_FILE) || fs.readFileSync(KILL_SWITCH_FILE, 'utf8') !== step) return
  fs.rmSync(KILL_SWITCH_FILE)
  process.kill(process.pid, 'SIGKILL')
}

for (const name of /** @type {const} */ (['renameSync', 'linkSync'])) {
  const place = fs[name]
  fs[name] = (source, target) => {
    const [before, after] = stepsAround(String(source), String(target)) ?? []
    reach(before)
    place(source, target)
    reach(after)
  }
}

const { rename } = fs.promises
fs.promises.rename = async (source, target) => {
  await rename(source, target)
  if (path.basename(String(target)) === 'provider-process-run-manifest.json') reach(stepOfCloudRun(String(target)))
}

// The file worker starts with an empty environment, and would go without the switch.
threads.Worker = class extends threads.Worker {
  /** @param {ConstructorParameters<typeof import('node:worker_threads').Worker>} parameters */
  constructor(...[file, options]) {
    super(file, { ...options, env: { KILL_SWITCH_FILE }, execArgv: ['--import', import.meta.url] })
  }
}
syncBuiltinESMExports()
