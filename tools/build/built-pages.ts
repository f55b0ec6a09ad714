/*
 * Turns the finished client bundle into pages that can be served. Every file but the source maps
 * is hashed as it lies on disk, and the list goes into the manifest. The same list then supplies
 * the integrity attributes of each page, so the two cannot disagree. For a page, its entry chunks
 * are followed through their imports, and policy, styles, preloads and scripts are put into the
 * markup. All this has to wait for `writeBundle`, when the files are there to be read.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Plugin, Rolldown } from 'vite'
import { toVirtualAddress } from '../../src/shared/bridge/private-schemes.ts'
import {
  MANIFEST_NAME,
  resourceType,
  resourceUrl,
  type ResourceEntry,
} from '../../src/shared/bridge/renderer-resources.ts'
import { BUILT_PAGES, type BuiltPage } from './outputs.ts'

/** Writes the documents, with their content policy and integrity attributes, and the manifest of resources. */
export function builtPages(dist: string): Plugin {
  return {
    name: 'built-pages',
    // Only the client environment holds the chunks that the pages name.
    applyToEnvironment: ({ name }) => name === 'client',
    writeBundle(_options, bundle) {
      const served = Object.keys(bundle).filter((file) => !file.endsWith('.map'))
      const resources = served.flatMap((file) => describeResource(dist, file))
      const manifest = { schemaVersion: 1, ...sourceRevision(), resources }
      writeFileSync(path.join(dist, MANIFEST_NAME), `${JSON.stringify(manifest, null, 2)}\n`)
      const chunks = Object.values(bundle).filter((output) => output.type === 'chunk')
      for (const page of BUILT_PAGES) {
        const file = path.join(dist, page.document)
        mkdirSync(path.dirname(file), { recursive: true })
        writeFileSync(file, pageDocument(page, chunks, resources))
      }
    },
  }
}

/**
 * Gives a list of one entry, or an empty list for an empty file, which `flatMap` then leaves out
 * of the manifest. A type that cannot be served stops the build here instead of failing later in a
 * page.
 */
function describeResource(dist: string, file: string): ResourceEntry[] {
  const mime = resourceType(file)
  if (mime === null) throw new Error(`${file} is of a type that the pages' scheme does not serve.`)
  const bytes = readFileSync(path.join(dist, file))
  const sha256 = createHash('sha256').update(bytes).digest('hex')
  return bytes.length > 0 ? [{ path: file, mime, bytes: bytes.length, sha256 }] : []
}

function sourceRevision(): { buildCommit: string; buildDirty: boolean } {
  // `git status` may otherwise take a lock to refresh the index, and so get in the way of another
  // git command.
  const git = (...args: string[]) =>
    execFileSync('git', ['--no-optional-locks', ...args], { encoding: 'utf8', stdio: 'pipe' }).trim()
  try {
    // Porcelain output has a line for each change, untracked files included, so only empty output
    // means a clean tree.
    return { buildCommit: git('rev-parse', 'HEAD').slice(0, 40), buildDirty: git('status', '--porcelain') !== '' }
  } catch {
    // Sources from an archive have no revision.
    return { buildCommit: '0'.repeat(40), buildDirty: true }
  }
}

function pageDocument(page: BuiltPage, chunks: Rolldown.OutputChunk[], resources: ResourceEntry[]): string {
  // The order of `page.scripts` is kept, as it is the order in which they run. Each name must also
  // be the name of an entry in the client build.
  const entries = Object.keys(page.scripts).map((name) => chunks.find((chunk) => chunk.isEntry && chunk.name === name)!)
  const loaded = withImports(entries, chunks)
  assertOwnCode(page, loaded)
  // A set, so that a style shared by several chunks is linked once, at its first place.
  const styles = new Set(loaded.flatMap((chunk) => [...(chunk.viteMetadata?.importedCss ?? [])]))
  const checked = (attribute: string, { fileName }: Rolldown.OutputChunk): string => {
    const { sha256 } = resources.find((resource) => resource.path === fileName)!
    // The manifest keeps the digest as 64 hex digits, but an integrity attribute wants the same 32
    // bytes in base64, which is 44 characters.
    const integrity = `sha256-${Buffer.from(sha256, 'hex').toString('base64')}`
    return `${attribute}="${toVirtualAddress(resourceUrl(fileName))}" integrity="${integrity}" crossorigin="anonymous"`
  }
  // For `canvas-executor/canvas-executor.html`, the file `assets/a.css` becomes `../assets/a.css`.
  const relative = (file: string): string => path.posix.relative(path.posix.dirname(page.document), file)
  // A policy in a `meta` element governs only what follows it, so it comes first. Module scripts
  // run in document order, which makes the order of the entries count.
  const head = [
    `<meta http-equiv="Content-Security-Policy" content="${policyForPage(page.policy)}" />`,
    ...[...styles].map((file) => `<link rel="stylesheet" href="${relative(file)}" />`),
    ...loaded
      .filter((chunk) => !chunk.isEntry)
      .map((chunk) => `<link rel="modulepreload" ${checked('href', chunk)} />`),
    ...entries.map((chunk) => `<script type="module" ${checked('src', chunk)}></script>`),
  ]
  // Given as a function, because in a plain replacement string a `$` followed by certain
  // characters has a meaning of its own.
  return readFileSync(page.markup, 'utf8').replace('<!-- built head -->', () => head.join('\n    '))
}

/** The scripts of a measurement are no part of any other page, whatever chunks the bundler makes. */
function assertOwnCode({ document, markup }: BuiltPage, loaded: readonly Rolldown.OutputChunk[]): void {
  const folder = '/src/pages/measuring/'
  // Module ids are full paths, with backslashes on Windows, so the folder is looked for anywhere
  // in them after the slashes are made alike.
  const foreign = loaded.flatMap(({ moduleIds }) => moduleIds).find((id) => id.replaceAll('\\', '/').includes(folder))
  if (foreign && !`/${markup}`.startsWith(folder)) throw new Error(`${document} would load ${foreign}.`)
}

/** Every chunk that the entries load at once, each after those that it imports. */
function withImports(entries: Rolldown.OutputChunk[], chunks: Rolldown.OutputChunk[]): Rolldown.OutputChunk[] {
  // Shared by all entries of a page: a common chunk is listed once, and a circle of imports comes
  // to an end.
  const seen = new Set<Rolldown.OutputChunk>()
  const visit = (chunk: Rolldown.OutputChunk): Rolldown.OutputChunk[] => {
    if (seen.has(chunk)) return []
    seen.add(chunk)
    // If a imports b and b imports c, the result is c, b, a. Chunks that are imported dynamically
    // are not in `imports` and so get no preload.
    return [...chunks.filter(({ fileName }) => chunk.imports.includes(fileName)).flatMap(visit), chunk]
  }
  return entries.flatMap(visit)
}

/**
 * Rewrites each source of a private scheme, up to the next space or semicolon, to its virtual
 * address. The bare `tessary-extension:` is first given a wildcard host, so that it covers every
 * extension.
 */
function policyForPage(policy: string): string {
  return policy.replace(/tessary-[^\s;]+/g, (source) =>
    toVirtualAddress(source === 'tessary-extension:' ? 'tessary-extension://*' : source),
  )
}
