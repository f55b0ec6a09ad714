/*
 * Makes the packages ordered in the first argument and prints the result as JSON.
 */
import path from 'node:path'
import { runnerImport } from 'vite'

const { module } = await runnerImport(path.resolve('tools/package/packages.ts'))
console.log(JSON.stringify(await module.makePackages(JSON.parse(process.argv[2]))))
