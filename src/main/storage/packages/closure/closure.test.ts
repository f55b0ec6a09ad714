/*
 * Builds small canvases on a real temporary folder, collects their files and checks both the
 * closure that comes out and the code that a refused file raises. withFolder makes the owner
 * folder and hands back a collect function bound to it, while payloadOf wraps nodes into a whole
 * workflow payload. The first test also feeds the collected items into a manifest and through the
 * package check, so collecting and checking are shown to agree. Later tests change files between
 * two adds or in the middle of a read, which is why they work on the disk itself.
 */
import { appendFileSync, linkSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { describe, expect, it } from 'vitest'
import { portableControlledActionValidators } from '#shared/registry/controlled-actions.ts'
import { testAsset, testDraft, testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraftNode } from '#shared/canvas/types.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { createManifest, type PortableFrameSource } from '../container/manifest.ts'
import { declaredReferences, validatePortableClosure } from './package-check.ts'
import { collectPortableClosure, createClosureCollector } from './reference-closure.ts'
import type { FileReferenceOptions } from './file-reference.ts'

/**
 * The round trip through JSON drops undefined fields and leaves plain objects, as a payload read
 * from a file would have.
 */
const payloadOf = (...nodes: object[]): unknown =>
  JSON.parse(
    JSON.stringify({
      version: 1,
      workflow: { id: 'w', title: '画布', fileName: 'w.kelpflow.json', updatedAt: 1 },
      draft: { nodes: [], edges: [], v2Canvas: testDraft({ nodes: nodes as CanvasDraftNode[] }) },
    }),
  )

/**
 * Each file contains its own name as text, so files with different names differ in content and the
 * length is easy to work out: a.png holds 5 bytes. The owner folder lies one level below the
 * temporary folder, which leaves room for a reference such as ../a.png to point outside it.
 */
function withFolder(...files: string[]) {
  const root = join(temporaryFolder(), 'canvas')
  const at = (name: string) => join(root, name)
  for (const name of files) {
    mkdirSync(dirname(at(name)), { recursive: true })
    writeFileSync(at(name), name)
  }
  mkdirSync(root, { recursive: true })
  const request = { ownerRoot: root, storageKind: 'project' as const, ...portableControlledActionValidators }
  const collect = (nodes: object[], fileReferenceOptions?: FileReferenceOptions) =>
    collectPortableClosure(payloadOf(...nodes), { ...request, fileReferenceOptions })
  return { root, at, request, collect }
}

/**
 * The fields are spread last, so a test can add to the node's data or replace the path itself.
 */
const material = (filePath: string, fields: object = {}) => ({
  ...testNode('material', 'node'),
  data: { ...testNode('material', 'node').data, filePath, ...fields },
})
/**
 * Reads the copy, not the payload, and only its first node.
 */
const dataOf = ({ clone }: { readonly clone: Record<string, unknown> }) =>
  (clone as { draft: { v2Canvas: { nodes: { data: Record<string, unknown> }[] } } }).draft.v2Canvas.nodes[0]!.data
/**
 * The two file paths are left out, because the test adds baseImagePath and documentPath for each
 * case.
 */
const EDITED = {
  resultId: '11111111-1111-4111-8111-111111111111',
  extensionId: 'tessary.image-editor',
  extensionVersion: '1.0.0',
  documentVersion: 1,
  sourceNodeId: 'image',
  baseImageSha256: 'a'.repeat(64),
  documentSha256: 'b'.repeat(64),
}

describe('the files of a canvas', () => {
  it('are taken once, however many fields name them, and the package holds exactly these', () => {
    const { at, collect } = withFolder('图 1.png', '.tessary/artifacts/b.png')
    const picture = testAsset('picture', 'image', { path: at('图 1.png') })
    // No such file is written. The collection still succeeds because this reference is not a
    // required one, so it leaves no item behind.
    const gone = testAsset('gone', 'image', { path: at('gone.png') })
    const versions = [{ id: 'v', createdAt: 1, title: 'v', output: '', assets: [picture, gone] }]
    let bytesRead = 0
    const closure = collect(
      [
        testNode('image', 'image', {
          data: { runStatus: 'done', generatedAsset: picture, generatedAssets: [picture], artifactVersions: versions },
        }),
        { ...material(at('图 1.png')), id: 'a' },
        { ...material(pathToFileURL(at('.tessary/artifacts/b.png')).href), id: 'b' },
      ],
      { onBytes: (count) => (bytesRead += count) },
    )
    // Sorted by package path, the dot comes before the Chinese character. The picture is named by
    // the image node as well as by a material, and the merged kind is artifact; b.png is named by
    // a material alone and stays an asset.
    expect(closure.items.map(({ packagePath, kind }) => [packagePath, kind])).toEqual([
      ['files/.tessary/artifacts/b.png', 'asset'],
      ['files/图 1.png', 'artifact'],
    ])
    // The contents are 24 and 9 bytes long, so 33 bytes are read in all. A second read of the
    // picture, which several fields name, would make the sum too large.
    expect(bytesRead).toBe(closure.items.reduce((sum, { byteLength }) => sum + byteLength, 0))
    expect(closure.clone).toHaveProperty('workflow.id', 'canvas-0001')

    const clone = JSON.parse(JSON.stringify(closure.clone)) as unknown
    // The manifest takes the package path under the name path and the length as a decimal string;
    // the other fields of an item pass through unchanged.
    const files = closure.items.map(
      ({ packagePath, sourcePath, sourceIdentityKey, byteLength, ...item }): PortableFrameSource => ({
        ...item,
        path: packagePath,
        sourcePath,
        sourceIdentityKey,
        byteLength: String(byteLength),
      }),
    )
    const workflow = { path: 'workflows/canvas.json', kind: 'workflow', bytes: Buffer.from('{}') } as const
    const manifestOf = (entries: PortableFrameSource[]) =>
      createManifest({
        kind: 'canvas',
        packageId: '11111111-1111-4111-8111-111111111111',
        createdAt: '2024-05-01T08:30:00.000Z',
        entry: { schemaVersion: 1, title: '画布', workflowPath: workflow.path },
        entries: [workflow, ...entries],
      })
    const check = (entries: PortableFrameSource[]) => () =>
      validatePortableClosure(clone, manifestOf(entries), workflow.path)
    // The same clone is checked against four manifests: the exact one, one without b.png, one with
    // an extra path for known content, and one where the picture has the weaker kind.
    expect(check(files)()).toHaveLength(2)
    expect(check(files.slice(1))).toThrow('PORTABLE_CLOSURE_ENTRY_MISSING')
    expect(check([...files, { ...files[0]!, path: 'files/more' }])).toThrow('PORTABLE_CLOSURE_ENTRY_UNREFERENCED')
    expect(check([files[0]!, { ...files[1]!, kind: 'asset' }])).toThrow('PORTABLE_CLOSURE_ENTRY_KIND')
  })

  it('leave an edited picture without its layers when one of them is missing or the editor’s own', () => {
    const { at, collect } = withFolder('a.png', 'base.png', 'layers', '.tessary/extension-results/layers')
    const edited = (documentPath: string) =>
      collect([material(at('a.png'), { extensionSource: { ...EDITED, baseImagePath: at('base.png'), documentPath } })])
    expect(dataOf(edited(at('layers')))).toHaveProperty('extensionSource.documentPath', 'files/layers')
    // The first path has no file and the second lies in a folder that references may not enter.
    // Either way the whole extensionSource goes, not just its documentPath.
    for (const left of [at('gone'), at('.tessary/extension-results/layers')]) {
      const closure = edited(left)
      expect(dataOf(closure)).not.toHaveProperty('extensionSource')
      // The base image exists, but only the dropped record named it, so it must not be packed
      // either.
      expect(closure.items.map(({ packagePath }) => packagePath)).toEqual(['files/a.png'])
    }
  })

  it('are shared between the canvases of a project', () => {
    const { at, request } = withFolder('a.png', 'b.png')
    const collector = createClosureCollector(request)
    // Three canvases are added and the first two share a file, which gives two items.
    for (const name of ['a.png', 'a.png', 'b.png']) collector.add(payloadOf(material(at(name))))
    expect(collector.items().map(({ packagePath }) => packagePath)).toEqual(['files/a.png', 'files/b.png'])
    // The new text is also 5 bytes long, so only the digest tells the contents apart. The file was
    // first taken by canvas 1 and is met again by canvas 4, hence the conflict between canvases
    // and not the code for a change within one.
    writeFileSync(at('a.png'), 'other')
    expect(() => collector.add(payloadOf(material(at('a.png'))))).toThrow('PORTABLE_PROJECT_SHARED_IDENTITY_CONFLICT')
  })
})

describe('a file that a canvas shows holds it back when it', () => {
  // Each row gives a title, the reference, the expected code and a step that prepares the disk
  // after the common files are written.
  it.each<[string, string, string, (at: (name: string) => string) => unknown]>([
    ['is gone', 'gone.png', 'PORTABLE_REFERENCE_MISSING', () => {}],
    ['lies elsewhere', '../a.png', 'PORTABLE_REFERENCE_EXTERNAL', () => {}],
    ['is an address', 'https://example.test/a.png', 'PORTABLE_REFERENCE_EXTERNAL', () => {}],
    ['is on another machine', '//server/a.png', 'PORTABLE_REFERENCE_EXTERNAL', () => {}],
    ['is a link', 'link.png', 'PORTABLE_REFERENCE_UNSAFE', (at) => symlinkSync(at('a.png'), at('link.png'))],
    ['has two names', 'a.png', 'PORTABLE_REFERENCE_UNSAFE', (at) => linkSync(at('a.png'), at('twin.png'))],
    ['is in the cache', '.Tessary/Cache/a.png', 'PORTABLE_REFERENCE_EXCLUDED', () => {}],
    ['is a canvas', 'w.kelpflow.json', 'PORTABLE_REFERENCE_FORBIDDEN_MANAGED', () => {}],
    ['has no portable name', 'con.png', 'PORTABLE_PATH_WINDOWS_INVALID', () => {}],
  ])('%s', (_, reference, code, arrange) => {
    const { at, collect } = withFolder('a.png', '.Tessary/Cache/a.png', 'w.kelpflow.json', 'con.png')
    arrange(at)
    // For an optional field the missing, external and excluded codes would only remove the field.
    // That they are thrown here shows that a material's filePath is required, and the message
    // names the exact field.
    expect(() => collect([material(reference)])).toThrow(`${code} at $.draft.v2Canvas.nodes[0].data.filePath`)
  })

  it('changes while it is read', () => {
    const { at, collect } = withFolder('a.png')
    const changing = (change: () => void) => () =>
      collect([material(at('a.png'))], {
        // The hook runs after the file is opened and its status taken, but before its bytes are
        // hashed.
        inject(stage) {
          if (stage === 'opened') change()
        },
      })
    // The file grows from 5 to 9 bytes. Only the first 5 are hashed, and the status taken
    // afterwards no longer matches the one from the opening.
    expect(changing(() => appendFileSync(at('a.png'), 'more'))).toThrow(/^PORTABLE_REFERENCE_CHANGED at \$\./)
    expect(changing(() => rmSync(at('a.png')))).toThrow('PORTABLE_REFERENCE_CHANGED')
  })
})

it('a material may be without a file, and its address must name the file beside it', () => {
  const { at, collect } = withFolder('a.png', 'b.png')
  // An empty path counts as vacant, so the field is removed from the copy and nothing is looked up
  // on the disk.
  expect(dataOf(collect([material('', { objectUrl: '' })]))).not.toHaveProperty('filePath')
  // The address is compared by the file it leads to, so a.png agrees with its own address and
  // b.png does not, although both files exist.
  const beside = (name: string) => () => collect([material(at('a.png'), { objectUrl: pathToFileURL(at(name)).href })])
  expect(dataOf(beside('a.png')())).toMatchObject({ filePath: 'files/a.png' })
  expect(beside('b.png')).toThrow('PORTABLE_REFERENCE_ALIAS_MISMATCH')
})

// The first two paths fail on their form. The third is well formed but lies outside files/, where
// packaged references must point.
it.each([
  ['/etc/passwd', 'PORTABLE_PATH_INVALID'],
  ['files/../../a', 'PORTABLE_PATH_TRAVERSAL'],
  ['workflows/canvas.json', 'PORTABLE_CLOSURE_REFERENCE_UNSCOPED'],
])('a packaged canvas cannot name %s', (path, code) =>
  expect(() => declaredReferences([payloadOf(material(path))])).toThrow(code),
)
