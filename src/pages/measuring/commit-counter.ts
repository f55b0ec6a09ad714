// Runs before the page's own script: the component library looks for this hook only while it loads.
import type { CommitCounts } from './measured-canvas.ts'

interface Fiber {
  readonly tag: number
  readonly flags: number
  readonly child: Fiber | null
  readonly sibling: Fiber | null
  /** The same element as it was before this commit. */
  readonly alternate: Fiber | null
  readonly memoizedProps: { readonly className?: unknown } | null
}

type Area = Exclude<keyof CommitCounts, 'total'>

const HOST_ELEMENT = 5
const COMPONENT_TAGS = [0, 1, 11, 14, 15]
const RENDERED = 1
/** Whose a component is, by the element that it renders or the innermost one around it. */
const AREAS: Readonly<Record<string, Area>> = {
  'app-shell': 'shell',
  'canvas-frame': 'workspace',
  'agent-chat-panel': 'chat',
  'agent-chat-tray': 'chat',
}

const counts: Record<keyof CommitCounts, number> = { total: 0, shell: 0, workspace: 0, chat: 0 }

function areaOf(fiber: Fiber, around: Area): Area {
  let element: Fiber | null = fiber
  while (element && element.tag !== HOST_ELEMENT) element = element.child
  const className = element?.memoizedProps?.className
  if (typeof className !== 'string') return around
  for (const name of className.split(' ')) if (Object.hasOwn(AREAS, name)) return AREAS[name]!
  return around
}

/** What lies below an element with the same children as before has not been touched. */
function findRendered(fiber: Fiber, around: Area, found: Set<Area>): void {
  const area = areaOf(fiber, around)
  if (COMPONENT_TAGS.includes(fiber.tag) && (fiber.flags & RENDERED) !== 0) found.add(area)
  if (fiber.child === fiber.alternate?.child) return
  for (let child = fiber.child; child; child = child.sibling) findRendered(child, area, found)
}

Object.assign(globalThis, {
  __REACT_DEVTOOLS_GLOBAL_HOOK__: {
    supportsFiber: true,
    inject: () => 1,
    onCommitFiberRoot(_renderer: number, { current }: { readonly current: Fiber }) {
      const found = new Set<Area>()
      findRendered(current, 'shell', found)
      counts.total += 1
      for (const area of found) counts[area] += 1
    },
    onCommitFiberUnmount() {},
    onPostCommitFiberRoot() {},
  },
  measuredCommits: (): CommitCounts => ({ ...counts }),
})
