// The first script of the packaged program, kept inside it: it starts the application that lies beside it.
const { spawnSync } = require('node:child_process')
const { dirname, join } = require('node:path')
const { pathToFileURL } = require('node:url')

const MESSAGE_BOX = `Add-Type -AssemblyName System.Windows.Forms
[void][Windows.Forms.MessageBox]::Show($env:TESSARY_MESSAGE, 'Tessary Hub', 'OK', 'Error')`

/** Nobody looks at a window of a program that another one has started. */
const isStartedByProgram = process.argv.some((argument) => /^--(child-program|tessary-update-)/.test(argument))

/** On Windows the program has no console, so nobody reads what it prints. */
function tell(error) {
  console.error(error)
  if (process.platform !== 'win32' || isStartedByProgram) return
  const message = `Tessary Hub 无法启动，程序文件可能已损坏。请重新安装；画布和设置不受影响。\n\n${error?.message ?? error}`
  spawnSync('powershell.exe', ['-NoProfile', '-NonInteractive', '-STA', '-Command', MESSAGE_BOX], {
    env: { ...process.env, TESSARY_MESSAGE: message },
    windowsHide: true,
  })
}

import(pathToFileURL(join(dirname(process.execPath), 'main', 'start.js')).href).catch((error) => {
  tell(error)
  process.exit(1)
})
