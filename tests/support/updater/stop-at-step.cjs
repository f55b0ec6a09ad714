// Loaded into the helper before its own code. The helper stands still at the step that the file `STOP_FILE` names, until
// it is killed or let go. The steps are told apart by the files that they put in place. On the disk of `FULL_FOLDER`
// nothing is free.
const fs = require('node:fs')
const path = require('node:path')

const { STOP_FILE = '', FULL_FOLDER } = process.env
const REACHED_FILE = `${STOP_FILE}.reached`

/** @param {string} step */
function reach(step) {
  if (step === '' || !fs.existsSync(STOP_FILE) || fs.readFileSync(STOP_FILE, 'utf8') !== step) return
  rename(STOP_FILE, REACHED_FILE)
  while (fs.existsSync(REACHED_FILE)) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 20)
}

/** @type {(target: string) => string} */
function stepAfter(target) {
  const name = path.basename(target)
  if (name === 'helper-recovery-state.json') return JSON.parse(fs.readFileSync(target, 'utf8')).phase
  if (name === 'helper-accepted.json') return 'accepted'
  if (name === 'helper-outcome.json') return 'outcome written'
  if (name.startsWith('helper-')) return ''
  return target.includes('backup-program') ? 'one file backed up' : 'one file restored'
}

const rename = fs.renameSync
fs.renameSync = (source, target) => {
  if (path.basename(String(target)) === 'helper-outcome.json') reach('outcome decided')
  rename(source, target)
  reach(stepAfter(String(target)))
}
const statfs = fs.statfsSync
fs.statfsSync = (folder) => ({ ...statfs(folder), ...(folder === FULL_FOLDER && { bavail: 0 }) })
const renameLater = fs.promises.rename
fs.promises.rename = async (source, target) => {
  await renameLater(source, target)
  reach(stepAfter(String(target)))
}
