import { spawn } from 'node:child_process'
import { once } from 'node:events'
import path from 'node:path'
import { firstLine } from './companion.js'
import { OUT } from './project.js'

export const SERVICE_PROGRAM = path.join(OUT, 'service', 'start.js')

/**
 * Starts the built local service; `env` points the application at it.
 * @param {string} dataFolder
 * @param {readonly string[]} [options]
 */
export async function startServiceProcess(dataFolder, options = []) {
  const child = spawn(process.execPath, ['--enable-source-maps', SERVICE_PROGRAM, '--data', dataFolder, ...options], {
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  const ended = once(child, 'exit')
  /** @type {{ baseUrl: string, inviteCode: string, controlSecret: string, account?: string, password?: string, updateCertificate?: string }} */
  const greeting = JSON.parse(await firstLine(child.stdout, 'The local service'))
  return {
    ...greeting,
    env: {
      TESSARY_CLOUD_BASE_URL: greeting.baseUrl,
      TESSARY_LOCAL_SERVICE: '1',
      TESSARY_CLOUD_TASK_POLL_INTERVAL_MS: '1000',
      ...(greeting.updateCertificate && {
        NODE_EXTRA_CA_CERTS: greeting.updateCertificate,
        TESSARY_UPDATE_HOSTS: '127.0.0.1',
      }),
    },
    /** @param {NodeJS.Signals} [signal] */
    async stop(signal) {
      child.kill(signal)
      await ended
    },
  }
}
