// What the build makes from which source. Paths are relative to the project.
import { readdirSync } from 'node:fs'
import path from 'node:path'
import { rendererCsp } from '../../src/shared/bridge/renderer-resources.ts'

export interface BuiltPage {
  readonly markup: string
  /** Below `dist`. */
  readonly document: string
  readonly policy: string
  /** Script names and their entries, in the order in which they run. */
  readonly scripts: Readonly<Record<string, string>>
}

/** Pages whose scripts come through the private scheme, checked against the manifest. */
export const BUILT_PAGES: readonly BuiltPage[] = [
  {
    markup: 'src/pages/index.html',
    document: 'index.html',
    policy: rendererCsp(false),
    scripts: {
      'tessary-login-experience': 'src/pages/documents/decoration/login-experience.ts',
      'tessary-welcome-polish': 'src/pages/documents/decoration/welcome-polish.ts',
      interface: 'src/pages/app/main.tsx',
    },
  },
  {
    markup: 'src/pages/measuring/measuring.html',
    document: 'measuring.html',
    policy: rendererCsp(false),
    scripts: {
      'commit-counter': 'src/pages/measuring/commit-counter.ts',
      measuring: 'src/pages/measuring/main.tsx',
    },
  },
  {
    markup: 'src/pages/canvas-executor/canvas-executor.html',
    document: 'canvas-executor/canvas-executor.html',
    policy: rendererCsp(true),
    scripts: { 'canvas-executor': 'src/pages/canvas-executor/main.ts' },
  },
]

/** Each becomes one self-contained `standalone/NAME.js`, with `NAME.css` when it has styles. */
export const STANDALONE_SCRIPTS: Readonly<Record<string, string>> = {
  bridge: 'src/pages/bridge/main.ts',
  'view-bridge': 'src/pages/documents/decoding/view-bridge.ts',
  'square-model': 'src/pages/documents/squares/model/main.tsx',
  'square-skill': 'src/pages/documents/squares/skill/main.tsx',
  'image-editor': 'src/pages/image-editor/main.tsx',
  'extension-sdk': 'src/pages/extension-sdk/main.ts',
  ...Object.fromEntries(hiddenViews().map((markup) => [path.parse(markup).name, markup.replace(/html$/, 'ts')])),
}

/** `NAME.html` is copied to `standalone`, where it loads `NAME.js`, built from the `NAME.ts` beside it. */
export function hiddenViews(): string[] {
  return filesEndingIn('src/pages/documents/decoding', '.html')
}

/** The entries of a Node program: `start.js` and, beside it, one `NAME.worker.js` for each worker. */
export function programEntries(folder: string): Record<string, string> {
  const workers = filesEndingIn(folder, '.worker.ts').map((file) => [path.parse(file).name, file])
  return { start: `${folder}/start.ts`, ...Object.fromEntries(workers) }
}

function filesEndingIn(folder: string, ending: string): string[] {
  const names = readdirSync(folder, { recursive: true, encoding: 'utf8' })
  return names.filter((name) => name.endsWith(ending)).map((name) => path.join(folder, name))
}
