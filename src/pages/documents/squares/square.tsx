/*
 * Provides what the square pages share: their start, their messages to the parent window, stored
 * preferences and the layout. Content flows in as `square-content` messages that render the page,
 * and user actions flow out through `tell` as intents. The page keeps one React root, so component
 * state such as a preference survives new content.
 */
import '#pages/ui/base.css'
import { RefreshCw } from 'lucide-react'
import { type ComponentType, type ReactNode, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { orNull } from '#shared/kit/records.ts'
import type {
  SquareContent,
  SquareContentMessage,
  SquareIntent,
  SquareIntentMessage,
  SquareKind,
} from '#shared/bridge/squares.ts'
import { Button, IconButton } from '#pages/ui/button.tsx'
import { Notice } from '#pages/ui/notice.tsx'
import { Waiting } from '#pages/ui/progress.tsx'
import { squarePageBootstrap } from './square-bootstrap.ts'
import './square.css'

export type Tell = (intent: SquareIntent) => void

export interface SquareProps<Item> {
  readonly content: SquareContent<Item>
  readonly tell: Tell
}

/**
 * Waits for the bootstrap first, because `usePreference` reads the storage on the first render and
 * would miss preferences adopted later. Nothing is rendered until the first content message.
 */
export async function startSquare<Item>(kind: SquareKind, Square: ComponentType<SquareProps<Item>>): Promise<void> {
  await squarePageBootstrap(kind)
  const root = createRoot(document.getElementById('root')!)
  const tell: Tell = (intent) =>
    parent.postMessage({ type: 'square-intent', kind, intent } satisfies SquareIntentMessage, '*')
  addEventListener('message', ({ data }: MessageEvent<SquareContentMessage<Item> | undefined>) => {
    if (data?.type === 'square-content') root.render(<Square content={data.content} tell={tell} />)
  })
  addEventListener('keydown', ({ key }) => {
    // An open list of options takes the key for itself.
    if (key === 'Escape' && !document.querySelector('select:open')) tell({ action: 'close' })
  })
  // Asked for only after the message listener is in place, so that the answer cannot arrive
  // unheard.
  tell({ action: 'send-content' })
}

/** A text kept in the square's own storage, with a copy in the main page for a storage that does not last. */
export function usePreference(key: string, fallback: string, tell: Tell): [string, (value: string) => void] {
  // Read once, on mount; a later change to the storage from elsewhere does not show. An absent key
  // gives the fallback, while a stored empty text is kept, as `??` replaces only null and
  // undefined.
  const [value, setValue] = useState(() => orNull(() => localStorage.getItem(key)) ?? fallback)
  function remember(next: string): void {
    setValue(next)
    orNull(() => localStorage.setItem(key, next))
    tell({ action: 'remember', key, value: next })
  }
  return [value, remember]
}

interface SquareLayoutProps extends SquareProps<unknown> {
  readonly controls: ReactNode
  readonly children: ReactNode
}

/**
 * Items already there stay visible during a refresh or after an error. Without items, loading or
 * an error hides the children, so a page's own empty state appears only when a load has ended with
 * nothing to show.
 */
export function SquareLayout({ content: { loading, error, items }, tell, controls, children }: SquareLayoutProps) {
  const isEmpty = items.length === 0
  const refresh = () => tell({ action: 'refresh' })
  return (
    <div className="square">
      <header>
        {controls}
        <IconButton icon={RefreshCw} label="刷新" busy={loading} onClick={refresh} />
      </header>
      <main>
        {error && (
          <Notice
            tone="failure"
            actions={
              <Button size="small" busy={loading} onClick={refresh}>
                重试
              </Button>
            }
          >
            {error}
          </Notice>
        )}
        {isEmpty && loading && !error && <Waiting>正在读取…</Waiting>}
        {!(isEmpty && (loading || error)) && children}
      </main>
    </div>
  )
}

export function SquareSection({ title, children }: { readonly title: string; readonly children: ReactNode }) {
  return (
    <section aria-label={title}>
      <h2 className="ui-ellipsis">{title}</h2>
      {children}
    </section>
  )
}
