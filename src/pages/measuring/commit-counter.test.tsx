// oxlint-disable-next-line eslint/no-restricted-imports -- Only this way is the component library loaded anew.
import { createRequire } from 'node:module'
import { expect, test } from 'vitest'
import { createStore } from '#shared/kit/store.ts'
import type { CommitCounts } from './measured-canvas.ts'

test('a commit counts for every area of the page in which a component has rendered', async () => {
  // Imported for its effect: the hook must be in place before `react-dom` is loaded below.
  await import('./commit-counter.ts')
  // The library looks for the hook while it loads, and another test of this worker may have loaded it before.
  const load = createRequire(import.meta.url)
  // Without its cached modules `react-dom` is run again by the next `load`, and finds the hook.
  // The pattern takes both kinds of path separator and leaves `react` itself loaded.
  for (const file of Object.keys(load.cache)) if (/[\\/]react-dom[\\/]/.test(file)) delete load.cache[file]
  const { createRoot } = load('react-dom/client') as typeof import('react-dom/client')
  const { flushSync } = load('react-dom') as typeof import('react-dom')
  const { useStore } = await import('#pages/ui/use-store.ts')
  const [shell, canvas, chat] = [createStore(0), createStore(0), createStore(0)]
  const Chat = () => <aside className="agent-chat-panel tray-hidden">{useStore(chat)}</aside>
  // Its own element names no area, so it counts for the canvas frame around it.
  const Label = () => <i>{useStore(canvas)}</i>
  const Canvas = () => (
    <main className="canvas-frame">
      <Label />
    </main>
  )
  const Name = () => <b>{useStore(shell)}</b>
  const Shell = () => (
    <div className="app-shell">
      <Name />
      <Canvas />
      <Chat />
    </div>
  )
  flushSync(() => createRoot(document.body.appendChild(document.createElement('div'))).render(<Shell />))
  const read = (globalThis as unknown as { readonly measuredCommits: () => CommitCounts }).measuredCommits
  // `flushSync` finishes the commit before the second reading, and `read` returns a copy, so the
  // differences belong to this change alone.
  const changeOf = (change: () => void) => {
    const before = read()
    flushSync(change)
    const after = read()
    return [
      after.total - before.total,
      after.shell - before.shell,
      after.workspace - before.workspace,
      after.chat - before.chat,
    ]
  }
  // `Shell` and `Name` both render in the shell, yet an area counts once in a commit.
  expect(read()).toEqual({ total: 1, shell: 1, workspace: 1, chat: 1 })
  expect(changeOf(() => chat.set(1))).toEqual([1, 0, 0, 1])
  expect(changeOf(() => canvas.set(1))).toEqual([1, 0, 1, 0])
  expect(changeOf(() => shell.set(1))).toEqual([1, 1, 0, 0])
  // Two stores changed in one flush make a single commit, so the areas together can exceed the
  // total.
  expect(changeOf(() => [canvas, chat].forEach((store) => store.set(2)))).toEqual([1, 0, 1, 1])
  // Without a change there is no commit, and even the total stands still.
  expect(changeOf(() => {})).toEqual([0, 0, 0, 0])
})
