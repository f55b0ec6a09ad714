// Loaded into every program that runs under Wine. Wine forgets the device of an open file that has been renamed; Windows
// does not, and the application would take it for another file.
const fs = require('node:fs')
const { syncBuiltinESMExports } = require('node:module')

const devices = new Map()

/** By the file's number, which stays. */
function repair(stats) {
  if (!stats) return stats
  const file = String(stats.ino)
  if (Number(stats.dev) !== 0) devices.set(file, stats.dev)
  else if (devices.has(file))
    stats.dev = typeof stats.dev === 'bigint' ? BigInt(devices.get(file)) : Number(devices.get(file))
  return stats
}

for (const name of ['fstatSync', 'lstatSync', 'statSync']) {
  const original = fs[name]
  fs[name] = (...args) => repair(original(...args))
}
for (const name of ['lstat', 'stat']) {
  const original = fs.promises[name]
  fs.promises[name] = async (...args) => repair(await original(...args))
}
const open = fs.promises.open
fs.promises.open = async (...args) => {
  const handle = await open(...args)
  const stat = handle.stat.bind(handle)
  handle.stat = async (...options) => repair(await stat(...options))
  return handle
}
syncBuiltinESMExports()
