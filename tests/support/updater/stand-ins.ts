import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { PROGRAM_FILE } from '#shared/updates/install-entries.ts'

// Two versions of the program and the installer between them, as shell scripts.

/** What the new version does when it is started for its proof. */
export type NewVersion = 'answers' | 'tells one that runs' | 'fails' | 'says nothing'
export type Installer = 'works' | 'fails' | 'hangs' | 'leaves half a program'

/** Contents by their paths. */
export type Tree = Readonly<Record<string, string>>

export interface StandInPlaces {
  /** Names the step at which somebody is to stand still, until `STOP_FILE.reached` is gone. */
  readonly stopFile: string
  /** Gets a line at each start of the program. */
  readonly journal: string
  /** The acknowledgement as the new version writes it, and where it belongs. */
  readonly answer: string
  readonly acknowledgement: string
}

export const USER_FILES: Tree = { 'UserData/main/canvas.json': 'a canvas', 'mine.txt': 'mine' }

export function writeTree(folder: string, tree: Tree): void {
  for (const [name, content] of Object.entries(tree)) {
    mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
    writeFileSync(path.join(folder, name), content, { mode: 0o755 })
  }
}

/** All files below the folder, and its empty folders. */
export function readTree(folder: string): Tree {
  return Object.fromEntries(
    readdirSync(folder, { recursive: true, encoding: 'utf8' }).flatMap((name) => {
      const place = path.join(folder, name)
      if (statSync(place).isFile()) return [[name, readFileSync(place, 'utf8')]]
      return readdirSync(place).length === 0 ? [[name, 'an empty folder']] : []
    }),
  )
}

const mayStopAt = ({ stopFile }: StandInPlaces) => `
reach() {
  [ "$(cat '${stopFile}' 2>/dev/null)" != "$1" ] || mv '${stopFile}' '${stopFile}.reached'
  while [ -e '${stopFile}.reached' ]; do sleep 0.02; done
}`

const program = (version: string, places: StandInPlaces, proof: string) => `#!/bin/sh
${mayStopAt(places)}
case "$*" in
  *--tessary-update-window=*) echo "window of ${version}" >> '${places.journal}' ;;
  *) echo "${version} $*" >> '${places.journal}' ;;
esac
case "$*" in
  *--tessary-update-attempt=*) ${proof} ;;
esac
sleep 300 & wait
`

export const oldProgram = (places: StandInPlaces): Tree => ({
  [PROGRAM_FILE]: program('1.2.2', places, 'exit 4'),
  'package.json': '{"version":"1.2.2"}',
  'main/start.js': 'old start',
  'main/old/only.js': 'old only',
  'resources/same.bin': 'same',
})

export function newProgram(places: StandInPlaces, behaviour: NewVersion): Tree {
  const { answer, acknowledgement } = places
  const acknowledge = `cp '${answer}' '${answer}.new'; mv '${answer}.new' '${acknowledgement}'`
  const proof = {
    answers: acknowledge,
    'tells one that runs': `{ sleep 0.5; ${acknowledge}; } & exit 0`,
    fails: 'exit 3',
    'says nothing': `reach 'new version started'`,
  }[behaviour]
  return {
    [PROGRAM_FILE]: program('1.2.3', places, proof),
    'package.json': '{"version":"1.2.3"}',
    'main/start.js': 'new start',
    'main/new/only.js': 'new only',
    'resources/same.bin': 'same',
    'standalone/new.js': 'new',
  }
}

/** It exchanges entry after entry, and can be met in the middle of it. */
export function installer(places: StandInPlaces, source: string, behaviour: Installer): string {
  const exchange = {
    works: `
for entry in '${PROGRAM_FILE}' package.json main resources standalone; do
  [ ! -e "$root/$entry" ] || mv "$root/$entry" "$old/"
  mv "$new/$entry" "$root/"
  [ "$entry" != main ] || reach 'half installed'
done
rm -r "$old" "$new"`,
    fails: 'rm -r "$old" "$new"; exit 2',
    hangs: 'mv "$root/main" "$old/"; sleep 300',
    'leaves half a program': `mv "$root/main" "$root/${PROGRAM_FILE}" "$old/"; mv "$new/main" "$root/"`,
  }[behaviour]
  return `${mayStopAt(places)}
[ "$1" = /S ] || exit 9
root="\${2#/D=}"; new="$root/Tessary Hub.new"; old="$root/Tessary Hub.old"
mkdir "$old"; cp -r '${source}' "$new"
${exchange}
`
}
