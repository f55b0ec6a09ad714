/*
 * Runs the benchmarks whose paths contain a name from the command line, or the whole set when no
 * name is given. Each is bundled in production mode into a fresh folder below `out`, then imported
 * either by this process or by a page in a browser, depending on where its source lies. Both ways
 * end by calling the default export, which gives a list of figures to print with their ratio to a
 * baseline. Packages must be in place before Vite is loaded, and the environment of the test
 * desktop before the first benchmark starts.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { ensureBuild, filesBelow } from './setup/build.js'
import { ensurePackages } from './setup/packages.js'
import { OUT, PROJECT_ROOT } from './setup/project.js'
import { toolBrowser } from './setup/system.js'
import { withTestDesktop } from './setup/test-desktop.js'

const wanted = process.argv.slice(2)
const sources = ['src', 'tests'].flatMap(filesBelow)
const benchmarks = sources.filter(
  (file) => /\.bench\.tsx?$/.test(file) && (wanted.length === 0 || wanted.some((name) => file.includes(name))),
)
/**
 * The joined path ends in a separator, so `src/pages` does not also take in a neighbour such as
 * `src/pages-old`.
 */
const isBelow = (file, folder) => file.startsWith(path.join(PROJECT_ROOT, folder, path.sep))

await ensurePackages()
// The built application is made only for benchmarks under `tests`; the others get along with their
// own bundle.
if (benchmarks.some((file) => isBelow(file, 'tests'))) await ensureBuild()
/**
 * Imported here and not at the top, because static imports load before `ensurePackages` could have
 * run.
 */
const { build } = await import('vite')

await withTestDesktop(async (env) => {
  // Benchmarks for Node run in this very process, so they read these variables from `process.env`.
  Object.assign(process.env, env, { TESSARY_OUT: OUT })
  // Inside the project, so that a benchmark finds the native packages.
  mkdirSync(path.join(PROJECT_ROOT, 'out'), { recursive: true })
  for (const file of benchmarks) {
    const folder = mkdtempSync(path.join(PROJECT_ROOT, 'out', 'bench-'))
    try {
      const figures = await (isBelow(file, 'src/pages') ? runInBrowser(file, folder) : runInNode(file, folder))
      for (const figure of figures) console.log(describe(figure))
    } catch (error) {
      console.error(`${path.basename(file)} failed:`, error)
      // One failure does not stop the rest; the code is kept until `process.exit()` at the end,
      // which uses it.
      process.exitCode = 1
    } finally {
      rmSync(folder, { recursive: true, force: true })
    }
  }
})
// The timers of a page that has run in this process go on for as long as it does.
process.exit()

function describe({ name, value, baseline, limit, unit = 'ms' }) {
  // A value of 12 against a baseline of 10 prints `12.0 ms`, `10.0 ms` and ratio 1.20. With a
  // limit of 1.1 the line ends in `over`, which is only a remark and leaves the exit code alone.
  const ratio = value / baseline
  const amount = (number) => `${number.toFixed(number < 10 ? 3 : 1)} ${unit}`.padStart(12)
  return `${name.padEnd(64)} ${amount(value)}  baseline ${amount(baseline)}  ratio ${ratio.toFixed(2)}  limit ${limit}${ratio > limit ? '  over' : ''}`
}

function bundle(outDir, options) {
  // Libraries take their production branch, and in the browser, which has no `process`, the
  // expression must be gone from the code.
  const define = { 'process.env.NODE_ENV': '"production"' }
  return build({
    configFile: false,
    root: PROJECT_ROOT,
    logLevel: 'error',
    define,
    build: { outDir, minify: false, ...options },
  })
}

async function runInNode(file, folder) {
  const workers = sources.filter((source) => source.endsWith('.worker.ts'))
  // Each worker becomes an entry of its own, so `x.worker.ts` lands as `x.worker.js` beside
  // `bench.js`.
  const input = { bench: file, ...Object.fromEntries(workers.map((worker) => [path.basename(worker, '.ts'), worker])) }
  const output = { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' }
  await bundle(folder, { ssr: true, target: 'node20', rolldownOptions: { input, output } })
  const { default: benchmark } = await import(pathToFileURL(path.join(folder, 'bench.js')).href)
  return benchmark()
}

async function runInBrowser(file, folder) {
  await bundle(folder, { lib: { entry: file, formats: ['es'], fileName: () => 'bench.js', cssFileName: 'bench' } })
  const markup = path.join(folder, 'index.html')
  writeFileSync(
    markup,
    '<!doctype html><meta charset="utf-8"><link rel="stylesheet" href="bench.css"><body style="margin:0">',
  )
  const { chromium } = await import('playwright-core')
  // The page is opened from a file, and without file access the browser would refuse to import the
  // script beside it. `--expose-gc` lets a benchmark collect garbage before it measures.
  const browser = await chromium.launch({
    ...(toolBrowser() ? { executablePath: toolBrowser() } : { channel: 'chrome' }),
    args: ['--allow-file-access-from-files', '--enable-unsafe-swiftshader', '--js-flags=--expose-gc'],
  })
  try {
    const page = await browser.newPage({ viewport: { width: 1500, height: 920 } })
    await page.goto(pathToFileURL(markup).href)
    // The import is resolved inside the page, and the figures come back serialised, so they must
    // be plain data. Without `await` the browser would be closed before the benchmark had ended.
    return await page.evaluate('import("./bench.js").then((module) => module.default())')
  } finally {
    await browser.close()
  }
}
