// Refuses an import against the order of the groups, and cycles between neighbouring folders.
import { readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'

const PROJECT_ROOT = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '..')

/** What a layer may import besides itself. */
const LAYERS = {
  shared: [],
  desktop: ['shared'],
  main: ['shared', 'desktop'],
  pages: ['shared'],
  service: ['shared'],
}

/** A folder imports only the folders before it. Those in one list do not import each other. */
const ORDER = {
  shared: [
    'kit',
    'media',
    'models',
    'canvas',
    'settings',
    'generation',
    'assistant',
    'registry',
    'extensions',
    'diagnostics',
    'updates',
    'measuring',
    'bridge',
  ],
  main: [
    'platform',
    ['media', 'account'],
    'storage',
    'generation',
    ['assistant', 'extensions'],
    'diagnostics',
    ['updates', 'measuring'],
    'application',
  ],
  'main/updates': ['files', 'download', 'candidate', 'handoff', 'coordinator', 'acknowledgement', 'window', 'helper'],
  'main/media': ['types', 'decoding', 'inputs'],
  'main/account': ['cloud', 'settings'],
  'main/storage': [
    'user-files',
    'projects',
    'references',
    'grants',
    'personal',
    'materials',
    'library',
    'memory',
    'locations',
    'packages',
  ],
  'main/generation': ['records', 'delivery', 'runs', 'video-frames', 'manual'],
  'main/assistant': ['records', 'store', 'context', 'tasks', 'loop', 'cloud-agent', 'control'],
  'main/extensions': ['packages', 'canvas', 'jobs', 'formats', 'results', 'sessions'],
  pages: [
    ['ui', 'bridge'],
    ['image-editor', 'extension-sdk', 'canvas'],
    'assistant',
    'app',
    'measuring',
    'canvas-executor',
    'documents',
  ],
  'pages/image-editor': [
    'controls',
    'document',
    'frame',
    'drawing',
    'painting',
    'history',
    'editor',
    'saving',
    'layers',
    'stage',
    'tools',
  ],
  'pages/canvas': ['document', 'engine', 'core', 'features'],
  'pages/assistant': ['gateway', 'engine', 'facade', 'cloud-actions'],
}

/** Their rooms describe one thing together. */
const MAY_HOLD_CYCLES = ['shared/canvas', 'shared/models']

/** An entry puts its tree together, and a test looks at whatever it needs. */
const IS_FREE = /(^|\/)(start|main)\.tsx?$|\.worker\.ts$|\.(test|bench)\.tsx?$|(^|\/)testing(\.tsx?$|\/)|(^|\/)crash-/
/**
 * Matches static, dynamic and re-exporting imports in single quotes that begin with ./, ../ or a #
 * alias; plain package names do not match and go unchecked.
 */
const IMPORT = /(?:\bfrom\s+|\bimport\s*\(\s*|\bimport\s+)'((?:\.{1,2}|#\w+)\/[^']+)'/g

/**
 * Gives one sentence for each fault, and an empty list when there is none. Imports between layers
 * are judged at once. Those within a layer are held against the order, and the accepted ones are
 * gathered in `ties` for the cycle search at the end.
 */
export function findStructureFaults(source = path.join(PROJECT_ROOT, 'src')) {
  const faults = []
  /** By folder: which of its folders import which others, with one example. */
  const ties = {}
  for (const [importer, imported] of importsIn(source)) {
    const [from, to] = [importer.split('/'), imported.split('/')]
    const report = (why) => faults.push(`${importer} imports ${imported}: ${why}`)
    if (from[0] !== to[0]) {
      if (!LAYERS[from[0]]?.includes(to[0])) report(`${from[0]} may not import ${to[0]}`)
      continue
    }
    const depth = from.findIndex((name, index) => name !== to[index])
    if (depth > 2 || depth === -1) continue
    const parent = from.slice(0, depth).join('/')
    // Both paths must go on below the differing segment; a file lying directly in the parent has
    // no place in the order.
    const isFolder = from.length > depth + 1 && to.length > depth + 1
    const why = isFolder ? refusalOf(ORDER[parent], from[depth], to[depth]) : null
    if (why) report(why)
    else if (isFolder) ((ties[parent] ??= {})[from[depth]] ??= {})[to[depth]] ??= `${importer} imports ${imported}`
  }
  for (const [parent, neighbours] of Object.entries(ties)) {
    // Layers without an entry of their own in ORDER, desktop and service, are left out here.
    if (!(parent.split('/')[0] in ORDER) || MAY_HOLD_CYCLES.includes(parent)) continue
    const cycle = cycleIn(neighbours)
    if (cycle) faults.push(`The folders of ${parent} import each other: ${cycle.join(' -> ')}`)
  }
  return faults
}

/**
 * Gives the reason an import is refused, or null. A parent without an order refuses nothing, which
 * leaves its folders to the cycle search.
 */
function refusalOf(order, from, to) {
  if (!order) return null
  const placeOf = (name) => order.findIndex((entry) => [entry].flat().includes(name))
  if (placeOf(from) === -1) return `${from} has no place in the order (tools/structure.js)`
  if (placeOf(to) === -1) return `${to} has no place in the order (tools/structure.js)`
  // Equal places are refused as well: in main, storage (2) may import media (1), but media may not
  // import account, as both are at 1.
  return placeOf(to) < placeOf(from) ? null : `${from} comes before ${to}, or beside it`
}

/**
 * Searches depth first and gives the first cycle it meets, or null.
 */
function cycleIn(neighbours) {
  const finished = new Set()
  function visit(name, trail) {
    // With the trail a, b, c and b met again, this gives b, c, b.
    if (trail.includes(name)) return [...trail.slice(trail.indexOf(name)), name]
    if (finished.has(name)) return null
    for (const next of Object.keys(neighbours[name] ?? {})) {
      const cycle = visit(next, [...trail, name])
      if (cycle) return cycle
    }
    // Marked only after everything it leads to has been searched, so a name reached again by
    // another way is not walked twice.
    finished.add(name)
    return null
  }
  for (const name of Object.keys(neighbours)) {
    const cycle = visit(name, [])
    if (cycle) return cycle
  }
  return null
}

/**
 * Yields pairs of paths from the source root, with forward slashes: in main/storage/a.ts,
 * '../account/b.ts' becomes main/account/b.ts and '#shared/kit/c.ts' becomes shared/kit/c.ts.
 */
function* importsIn(source) {
  for (const name of readdirSync(source, { recursive: true, encoding: 'utf8' })) {
    const file = name.split(path.sep).join('/')
    if (!/\.tsx?$/.test(file) || IS_FREE.test(file)) continue
    for (const [, specifier] of readFileSync(path.join(source, name), 'utf8').matchAll(IMPORT)) {
      yield [
        file,
        specifier.startsWith('#') ? specifier.slice(1) : path.posix.join(path.posix.dirname(file), specifier),
      ]
    }
  }
}

// Holds only when run as a program; importing `findStructureFaults` prints nothing and sets no
// exit code.
if (process.argv[1] && path.resolve(process.argv[1]) === fileURLToPath(import.meta.url)) {
  const faults = findStructureFaults()
  for (const fault of faults) console.error(fault)
  if (faults.length > 0) process.exitCode = 1
}
