import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import path from 'node:path'
import { DEVELOPMENT_DATA } from './project.js'

// What a running `npm start` gave its application, so that a second one finds the same screen, keyring and service.
const RECORD = path.join(DEVELOPMENT_DATA, 'running.json')

function answers(address) {
  const { hostname, port } = new URL(address)
  return new Promise((resolve) => {
    const socket = connect(Number(port), hostname, () => {
      resolve(true)
      socket.destroy()
    }).on('error', () => resolve(false))
  })
}

/** The surroundings of the application that runs already, or null. */
export async function findRunning() {
  try {
    const { launcher, env } = JSON.parse(readFileSync(RECORD, 'utf8'))
    process.kill(launcher, 0)
    // The launcher's number may belong to another program by now.
    return (await answers(env.TESSARY_CLOUD_BASE_URL)) ? env : null
  } catch {
    return null
  }
}

/** Gives the way to take the record back. */
export function recordRunning(env) {
  mkdirSync(DEVELOPMENT_DATA, { recursive: true })
  writeFileSync(RECORD, JSON.stringify({ launcher: process.pid, env }), { mode: 0o600 })
  return () => rmSync(RECORD, { force: true })
}
