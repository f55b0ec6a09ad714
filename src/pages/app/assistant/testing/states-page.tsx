/*
 * Mounts the real chat panel and tray button over an in-memory runtime, in the state the query
 * string names. The runtime is filled first, then the assistant is created on its port and shown a
 * fixed place, and the render comes last. Runtime and assistant are also put on `window`, so the
 * page can be driven from the console. With `streams`, a timer keeps rewriting a reply.
 */
import '#pages/ui/base.css'
import { createRoot } from 'react-dom/client'
import type { ReferenceAttachment } from '#shared/assistant/nodes/reference-attachments.ts'
import { normalizeSettings } from '#shared/settings/desktop-settings.ts'
import { createStore } from '#shared/kit/store.ts'
import type { SettingsAccess } from '#pages/canvas/core/workspace-host.ts'
import { createAssistant } from '../assistant.ts'
import type { AssistantPlace } from '../conversation/port.ts'
import { ChatPanel } from '../panel/chat-panel.tsx'
import { SurfaceContext } from '../panel/surface.ts'
import { TrayButton } from '../panel/tray-button.tsx'
import '../../shell/shell.css'
import { CANVAS_SCOPE, createStandInRuntime } from './stand-in-runtime.ts'
import { STATES, type StateName, STREAMED_ANSWER } from './states.ts'

// `npx vite src/pages/app/assistant/testing` shows the panel in each of its states: ?state=…&floating&tray&streams&messages=500

const asked = new URLSearchParams(location.search)
const name = (asked.get('state') ?? 'idle') as StateName

/**
 * Only the image gets a label of its own; the others use their title as label.
 */
const NODES: readonly ReferenceAttachment[] = [
  ['node-1', 'image', '林小满 定妆图'],
  ['node-2', 'text', '第一场 雨夜便利店'],
  ['node-3', 'audio', '钢琴小样'],
  ['group-1', 'group', '角色设定'],
].map(([id, kind, nodeTitle]) => ({
  id: id!,
  kind: kind as ReferenceAttachment['kind'],
  label: kind === 'image' ? '图片1' : nodeTitle!,
  nodeTitle: nodeTitle!,
  targetId: id!,
  targetType: kind === 'group' ? 'group' : 'node',
  asset: { id },
  textPreview: '',
}))

const place: AssistantPlace = {
  scope: CANVAS_SCOPE,
  scopeKey: 'workflow-1',
  // Results follow the order of `NODES`, not of `ids`, and unknown ids are dropped.
  describe: (ids) => NODES.filter(({ id }) => ids.includes(id)),
  listIds: () => NODES.map(({ id }) => id),
  selectedIds: () => ['node-2'],
  summarize: () => ({}),
  revealNode() {},
  importFiles: async () => ['node-1'],
  // Undo fails here by design of the data, which lets the refusal message be seen.
  undo: async () => ({ status: 'failed', mutationCount: 0, summary: '画布已经变化，没有撤销。' }),
}

function createPageSettings(): SettingsAccess {
  const layout = {
    panelPlacement: asked.has('floating') ? 'floating' : 'docked',
    displayMode: asked.has('tray') ? 'tray' : 'panel',
    sizeMode: asked.has('expanded') ? 'expanded' : 'compact',
  }
  // The normalizer completes the settings from these few fields. `broken-limits` adds an empty
  // `taskSpending`, while its state in `STATES` offers no execution modes.
  const settings = normalizeSettings(
    { agentChatLayout: layout, ...(name === 'broken-limits' && { taskSpending: {} }) },
    {
      defaultCloudBaseUrl: 'http://127.0.0.1/',
      paths: { isAbsolute: () => true, resolve: (path: string) => path } as never,
    },
  ) as unknown as ReturnType<SettingsAccess['getSnapshot']>
  const store = createStore(settings)
  return {
    ...store,
    // `change` returns only the fields to replace; they are merged one level deep over the current
    // snapshot.
    async update(change) {
      store.set({ ...store.getSnapshot(), ...change(store.getSnapshot()) })
      return true
    },
  }
}

const runtime = createStandInRuntime(STATES[name]())
const wanted = Number(asked.get('messages'))
// A missing parameter becomes 0 and text becomes NaN, so both skip this block.
if (wanted) {
  const { 'thread-1': thread } = runtime.getState().threads
  const before = STATES['many-messages']().threads['thread-1']!.messages
  // Keeps the newest messages. With `idle` and 500 wanted, 500 made-up messages plus its own 2
  // make 502, and the oldest 2 fall away.
  runtime.changeThread('thread-1', { messages: [...before, ...thread!.messages].slice(-wanted) })
}
const assistant = createAssistant({ port: runtime.port, storage: localStorage })
Object.assign(window, { runtime, assistant })
if (name !== 'no-canvas') assistant.conversation.show(place)
// An archived thread is not what the runtime gives by default, so it has to be opened explicitly
// once the first load has had time to finish.
if (name === 'archived') setTimeout(() => assistant.conversation.openThread('thread-1'), 300)

if (asked.has('streams')) {
  let length = 0
  setInterval(() => {
    // The 400 extra steps let the full answer rest before it restarts: at 24 characters per 150
    // ms, about 17 ticks or 2.5 seconds.
    length = (length + 24) % (STREAMED_ANSWER.length + 400)
    // Needs a state whose `run-2` already has a public reply, as `streaming` does.
    const { mainPublicReply } = runtime.getState().runs['run-2']!
    runtime.changeRun('thread-1', 'run-2', {
      mainPublicReply: { ...mainPublicReply!, text: STREAMED_ANSWER.slice(0, length || 1) },
    })
  }, 150)
}

createRoot(document.getElementById('root')!).render(
  <div className="app-shell inspector-collapsed">
    <main className="canvas-frame" />
    <SurfaceContext
      value={{
        assistant,
        settings: createPageSettings(),
        openSettings() {},
        copyTargets: () => [{ title: '画布 2', scope: { ...CANVAS_SCOPE, canvasId: 'canvas-2' }, announce() {} }],
      }}
    >
      <ChatPanel />
      <TrayButton />
    </SurfaceContext>
  </div>,
)
