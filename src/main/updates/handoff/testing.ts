import { type ChildProcess, spawn, type SpawnOptions } from 'node:child_process'
import { createHash } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { IS_WINDOWS } from '#main/platform/files/paths.ts'
import { HELPER_BUILD_FILE_NAME, HELPER_FILE_NAME } from '../protocol.ts'

/** A program in the helper's place: it speaks the hand-off's protocol and installs nothing. */
export interface StandInBehaviour {
  /** Fields of `helper-ready.json` that differ; a text is written as it stands, and null writes nothing. */
  readonly ready?: object | string | null
  /** The same for `helper-accepted.json`. */
  readonly accepted?: object | string | null
  /** Ends right after this file has come up, or at its start. */
  readonly endsAt?: 'start' | 'handoff'
}

const program = ({ ready = {}, accepted = {}, endsAt }: StandInBehaviour) => `#!${process.execPath}
const { existsSync, readFileSync, renameSync, writeFileSync } = require('node:fs')
const [manifestSwitch, manifestPath, digestSwitch, manifestSha256] = process.argv.slice(2)
const { attemptId, ...manifest } = JSON.parse(readFileSync(manifestPath, 'utf8'))
if (manifestSwitch !== '--manifest' || digestSwitch !== '--manifest-sha256') process.exit(2)
function say({ path }, content, changes) {
  if (changes === null) return
  const notice = { schemaVersion: 1, attemptId, manifestSha256, helperPid: process.pid, ...content }
  writeFileSync(path + '.new', typeof changes === 'string' ? changes : JSON.stringify({ ...notice, ...changes }))
  renameSync(path + '.new', path)
}
if (${endsAt === 'start'}) process.exit(1)
say(manifest.ready, { status: 'ready' }, ${JSON.stringify(ready)})
const looking = setInterval(() => {
  if (!existsSync(manifest.handoff.path)) return
  if (${endsAt === 'handoff'}) process.exit(1)
  clearInterval(looking)
  const { token } = JSON.parse(readFileSync(manifest.handoff.path, 'utf8'))
  say(manifest.accepted, { status: 'accepted', token, recoveryPid: process.pid }, ${JSON.stringify(accepted)})
  setInterval(() => {}, 1000)
}, 10)
`

/** Puts the program and its identity into the folder, as they ship. */
export function writeStandInHelper(folder: string, behaviour: StandInBehaviour = {}, identity: object = {}) {
  const helperPath = join(folder, HELPER_FILE_NAME)
  const buildIdentityPath = join(folder, HELPER_BUILD_FILE_NAME)
  const content = Buffer.from(program(behaviour))
  writeFileSync(helperPath, content, { mode: 0o755 })
  const sha256 = createHash('sha256').update(content).digest('hex')
  const fixed = { schemaVersion: 1, fileName: HELPER_FILE_NAME, architecture: 'x64', signingStatus: 'unsigned' }
  writeFileSync(buildIdentityPath, JSON.stringify({ ...fixed, sha256, sizeBytes: content.length, ...identity }))
  return { helperPath, buildIdentityPath, sha256 }
}

/** Starts it as the system does (Windows runs no scripts), and ends it with the running test. */
export function startStandIn(path: string, args: readonly string[], options: SpawnOptions): ChildProcess {
  const child = IS_WINDOWS ? spawn(process.execPath, [path, ...args], options) : spawn(path, args, options)
  onTestFinished(() => void child.kill('SIGKILL'))
  return child
}
