import { join } from 'node:path'
import { build } from 'vite'

/** Builds the program that a test is going to kill into one file that Node runs, and answers that file. */
export async function bundleVictim(source: string, outDir: string): Promise<string> {
  const rolldownOptions = { output: { entryFileNames: 'victim.mjs' } }
  const options = { ssr: source, outDir, rolldownOptions }
  await build({ configFile: false, publicDir: false, logLevel: 'silent', build: options })
  return join(outDir, 'victim.mjs')
}
