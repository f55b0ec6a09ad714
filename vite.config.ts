/*
 * Configures one Vite run that builds browser pages, self-contained browser scripts and Node
 * programs side by side, each as its own environment. The output folder is settled and checked
 * first, because nearly every later setting derives a path from it. Small factories then turn a
 * name into environment options, and the exported config gathers these with the plugins. Its build
 * hook prepares the folder before building the environments together.
 */
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { defineConfig, type EnvironmentOptions } from 'vite'
import { toVirtualAddress } from './src/shared/bridge/private-schemes.ts'
import { ORIGIN } from './src/shared/bridge/renderer-resources.ts'
import { prepareApplicationFolder, RUNTIME_PACKAGES } from './tools/build/application-folder.ts'
import { builtPages } from './tools/build/built-pages.ts'
import { builtInExtensions, trustTable } from './tools/build/extension-packages.ts'
import { codecBuild, codecRecord } from './tools/build/image-codec.ts'
import { measuredMedia } from './tools/build/measured-media.ts'
import { BUILT_PAGES, programEntries, STANDALONE_SCRIPTS } from './tools/build/outputs.ts'
import { updaterBuild } from './tools/build/updater.ts'

// `vite build --app` makes the whole application folder; tools/build/outputs.ts lists what goes into it.
const out = path.resolve(process.env['TESSARY_OUT'] || 'out')
// Both sides end in a separator so that only whole folder names match: `/a/app` is refused for a
// project in `/a/app/web` or in `/a/app` itself, but not for one in `/a/app-two`.
if ((process.cwd() + path.sep).startsWith(path.join(out, path.sep))) {
  throw new Error('TESSARY_OUT must not be the project or a folder above it: the build replaces what it finds there.')
}

const forDeveloper = process.env['NODE_ENV'] === 'development'
const forBrowser = {
  target: 'chrome120',
  reportCompressedSize: false,
  chunkSizeWarningLimit: 8000,
  ...(forDeveloper && { minify: false, sourcemap: true }),
}

/** Developer tools read maps and sources from the disk: the private scheme does not serve them. */
const mapsOnDisk = (folder: string) => ({
  sourcemapBaseUrl: pathToFileURL(path.join(out, folder)).href,
  sourcemapExcludeSources: true,
})

// Component libraries mark their files for server rendering, which means nothing here.
const checks = { moduleLevelDirective: false }

const pages: EnvironmentOptions = {
  build: {
    ...forBrowser,
    outDir: path.join(out, 'dist'),
    emptyOutDir: true,
    modulePreload: { polyfill: false },
    rolldownOptions: {
      input: Object.assign({}, ...BUILT_PAGES.map((page) => page.scripts)),
      checks,
      output: { keepNames: true, ...mapsOnDisk('dist') },
    },
  },
}

/**
 * Every script shares one folder and the builds overlap, so none may empty it: that could delete a
 * neighbour's finished file. Inlined assets and a single stylesheet keep the result to fixed
 * names, such as `NAME.js`, with no chunks to load.
 */
function standaloneScript(name: string, entry: string): EnvironmentOptions {
  return {
    consumer: 'client',
    build: {
      ...forBrowser,
      outDir: path.join(out, 'standalone'),
      emptyOutDir: false,
      cssCodeSplit: false,
      modulePreload: false,
      assetsInlineLimit: Infinity,
      rolldownOptions: {
        input: entry,
        checks,
        output: {
          format: 'iife',
          ...mapsOnDisk('standalone'),
          entryFileNames: `${name}.js`,
          assetFileNames: `${name}[extname]`,
        },
      },
    },
  }
}

/**
 * Dependencies are bundled, except the listed runtime packages, which remain imports and must be
 * resolvable when the program runs.
 */
const FOR_NODE = { consumer: 'server', resolve: { noExternal: true, external: RUNTIME_PACKAGES } } as const

/**
 * The name picks both ends: `main` reads its entries from `src/main` and writes to `main` in the
 * output folder.
 */
function nodeProgram(name: string): EnvironmentOptions {
  return {
    ...FOR_NODE,
    build: {
      outDir: path.join(out, name),
      emptyOutDir: true,
      target: 'node20',
      sourcemap: true,
      minify: false,
      reportCompressedSize: false,
      rolldownOptions: {
        input: programEntries(`src/${name}`),
        // One flat folder, so that every chunk finds a worker at `./NAME.worker.js`.
        output: { format: 'esm', entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' },
      },
    },
  }
}

/**
 * Environment names allow no punctuation such as a hyphen, so `a-b` is registered as
 * `standalone_a_b` while its file stays `a-b.js`. Two scripts must not differ in punctuation
 * alone, or the later entry replaces the earlier.
 */
export default defineConfig({
  base: toVirtualAddress(`${ORIGIN}/`),
  publicDir: false,
  plugins: [
    builtPages(path.join(out, 'dist')),
    measuredMedia(path.join(out, 'dist')),
    builtInExtensions(out),
    codecRecord(),
  ],
  environments: {
    client: pages,
    main: { ...nodeProgram('main'), define: { EXTENSION_TRUST: JSON.stringify(trustTable()) } },
    service: nodeProgram('service'),
    codec: { ...FOR_NODE, build: codecBuild(out) },
    updater: { ...FOR_NODE, build: { ...updaterBuild(path.join(out, 'updater')), emptyOutDir: true } },
    ...Object.fromEntries(
      Object.entries(STANDALONE_SCRIPTS).map(([name, entry]) => [
        `standalone_${name.replaceAll(/\W/g, '_')}`,
        standaloneScript(name, entry),
      ]),
    ),
  },
  builder: {
    // Builds run concurrently, so none may depend on another's output; the first failure rejects
    // the whole run.
    async buildApp(builder) {
      prepareApplicationFolder(out)
      await Promise.all(Object.values(builder.environments).map((environment) => builder.build(environment)))
    },
  },
})
