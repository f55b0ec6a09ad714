// Signs extensions, and packs the built-in image editor.
import { createHash, createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject, sign } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Plugin } from 'vite'

/**
 * Stands in each signed package and is also the name under which `trustTable` lists the public
 * key, so both change together.
 */
export const ISSUER = 'tessary'
const DEVELOPMENT_KEY = '.extension-key.pem'

/** A release is given its key. Any other build makes one of its own, once for each checkout. */
export function extensionKey(): KeyObject {
  // The variable holds the path of a PEM file, not the key itself.
  const given = process.env['TESSARY_EXTENSION_KEY']
  if (given) return createPrivateKey(readFileSync(given))
  if (!existsSync(DEVELOPMENT_KEY)) {
    const made = generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' })
    try {
      // With `wx` the write fails if the file exists, so of two builds at once the first key
      // stays. The mode lets only the owner read it.
      writeFileSync(DEVELOPMENT_KEY, made, { flag: 'wx', mode: 0o600 })
    } catch {
      // Another build was faster.
    }
  }
  // Read back from disk instead of using `made`, so that the slower build also signs with the key
  // that was kept.
  return createPrivateKey(readFileSync(DEVELOPMENT_KEY))
}

/** What the main process trusts: the public half alone. */
export const trustTable = (): Readonly<Record<string, string>> => ({
  [ISSUER]: createPublicKey(extensionKey()).export({ type: 'spki', format: 'pem' }) as string,
})

/**
 * Arrays do not count as records: their order has meaning and must survive `inOrder`.
 */
const isRecord = (value: unknown): value is object =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
/**
 * A replacer for `JSON.stringify`, which calls it at every depth. `{b: 1, a: {d: 2, c: 3}}` is
 * written as `{"a":{"c":3,"d":2},"b":1}`, so the signed text does not depend on the order in which
 * keys were added.
 */
const inOrder = (_key: string, value: unknown): unknown =>
  isRecord(value) ? Object.fromEntries(Object.entries(value).toSorted(([a], [b]) => (a < b ? -1 : 1))) : value

/** A package file of these resources, given by their paths. */
export function packExtension(manifest: object, resources: Readonly<Record<string, string | Uint8Array>>): Buffer {
  const encoded = Object.entries(resources).map(([name, bytes]) => [name, Buffer.from(bytes).toString('base64')])
  const signed = { schemaVersion: 1, issuer: ISSUER, manifest, resources: Object.fromEntries(encoded) }
  // The algorithm is null because Ed25519 does its own hashing. The signature covers the sorted
  // text without the signature field, while the file below keeps its keys unsorted, so a check has
  // to take out `signature` and sort again.
  const signature = sign(null, Buffer.from(JSON.stringify(signed, inOrder)), extensionKey()).toString('base64')
  return Buffer.from(JSON.stringify({ ...signed, signature }))
}

const MARKUP = 'src/pages/image-editor/editor.html'
/**
 * Must match the tag in the editor's markup exactly; if it does not, `replace` changes nothing and
 * the page keeps pointing at its source.
 */
const SOURCE_SCRIPT = /<script type="module" src="[^"]*"><\/script>/

function imageEditorPackage(standalone: string): Buffer {
  const { version } = JSON.parse(readFileSync('package.json', 'utf8')) as { version: string }
  const manifest = {
    id: 'tessary.image-editor',
    version,
    title: '图片编辑',
    description: '图层、调整、画笔、抠图、文字和画板，保存为画布上的新图片。',
    hostApi: 3,
    documentVersion: 2,
    contribution: 'image.toolbar',
    permissions: ['image.read', 'image.submit'],
    entry: 'editor.html',
  }
  // `defer` runs the script once the document is parsed, as the module script that it replaces
  // would.
  const built = '<link rel="stylesheet" href="editor.css" />\n    <script defer src="editor.js"></script>'
  // The names are those by which the markup loads its files. The source map is not packed, so the
  // line that points to it is removed.
  return packExtension(manifest, {
    'editor.html': readFileSync(MARKUP, 'utf8').replace(SOURCE_SCRIPT, built),
    'editor.js': readFileSync(path.join(standalone, 'image-editor.js'), 'utf8').replace(
      /^\/\/# sourceMappingURL.*$/m,
      '',
    ),
    'editor.css': readFileSync(path.join(standalone, 'image-editor.css')),
  })
}

/** Writes `dist/built-in-extensions`. The pages' build empties `dist`, so this also follows that one. */
export function builtInExtensions(out: string): Plugin {
  const [standalone, folder] = [path.join(out, 'standalone'), path.join(out, 'dist', 'built-in-extensions')]
  return {
    name: 'built-in-extensions',
    // Runs after either environment, since the client may empty `dist` after the editor is done,
    // or finish before it.
    applyToEnvironment: ({ name }) => name === 'client' || name === 'standalone_image_editor',
    writeBundle() {
      // Without the editor's styles there is nothing to pack yet; the editor's own pass comes back
      // here once they are written.
      if (!existsSync(path.join(standalone, 'image-editor.css'))) return
      const bytes = imageEditorPackage(standalone)
      // Taken from the very bytes that are written below, so a package that changes needs a new
      // catalog.
      const sha256 = createHash('sha256').update(bytes).digest('hex')
      const catalog = {
        schemaVersion: 1,
        entries: [{ id: 'tessary.image-editor', file: 'image-editor.kelpex', sha256 }],
      }
      mkdirSync(folder, { recursive: true })
      writeFileSync(path.join(folder, 'image-editor.kelpex'), bytes)
      writeFileSync(path.join(folder, 'catalog.json'), `${JSON.stringify(catalog, null, 2)}\n`)
    },
  }
}
