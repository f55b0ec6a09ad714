// The program that installs an update. It is copied into the attempt's folder and runs there alone, in one file, while
// the application's own files are exchanged.
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { parseArgs } from 'node:util'
import { openAttempt } from './updates/helper/attempt.ts'
import { installUpdate } from './updates/helper/installation.ts'
import { recoverAfterRestart, watchHelper } from './updates/helper/recovery.ts'
import { OWN_COMMAND } from './updates/helper/system.ts'
import { UPDATE_FILES } from './updates/protocol.ts'

async function run(): Promise<void> {
  const { values } = parseArgs({
    options: {
      manifest: { type: 'string' },
      'manifest-sha256': { type: 'string' },
      watch: { type: 'boolean' },
      recover: { type: 'boolean' },
    },
  })
  const beside = join(dirname(OWN_COMMAND.at(-1)!), UPDATE_FILES.manifest)
  // Only the system's own command is too short for a digest. Somebody who starts this program by hand changes nothing.
  const sha256 = values.recover ? undefined : (values['manifest-sha256'] ?? '')
  const attempt = await openAttempt(values.manifest ?? beside, sha256)
  // A folder that a program stands in cannot be removed on Windows.
  process.chdir(homedir())
  if (values.recover) await recoverAfterRestart(attempt)
  else if (values.watch) await watchHelper(attempt)
  else await installUpdate(attempt)
}

run().then(
  () => process.exit(0),
  () => process.exit(1),
)
