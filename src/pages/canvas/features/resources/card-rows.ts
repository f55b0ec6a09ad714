import type { Release } from '#shared/kit/disposal.ts'
import { createStore } from '#shared/kit/store.ts'
import { listen, releaseAll } from '#pages/ui/listeners.ts'

/** Mounted above and below those that can be seen. */
const ROWS_AROUND = 4
const ROOM = 8

export interface CardRows {
  /** With its gap; 0 until a card was measured. */
  readonly rowHeight: number
  readonly from: number
  readonly to: number
}

/** All cards are equally high, so only the rows near the view are mounted, however many files a project has. */
export function createCardRows(columns: number) {
  const rows = createStore<CardRows>({ rowHeight: 0, from: 0, to: 2 * ROWS_AROUND })
  let cards: HTMLElement | null = null

  const hiddenAbove = (list: HTMLElement) =>
    list.parentElement!.getBoundingClientRect().top - list.getBoundingClientRect().top

  function measure(): void {
    const [first, below] = [cards?.children[0], cards?.children[columns]]
    if (!cards || !first) return
    const { top, height } = first.getBoundingClientRect()
    const rowHeight = below ? below.getBoundingClientRect().top - top : height
    if (rowHeight === 0) return
    const hidden = hiddenAbove(cards)
    const from = Math.max(0, Math.floor(hidden / rowHeight) - ROWS_AROUND)
    const seenTo = Math.ceil((hidden + cards.parentElement!.clientHeight) / rowHeight)
    const next = { rowHeight, from, to: Math.max(from + 1, seenTo + ROWS_AROUND) }
    const last = rows.getSnapshot()
    if (last.rowHeight === rowHeight && last.from === next.from && last.to === next.to) return
    keepFocus(cards, last, next)
    rows.set(next)
  }

  /** The focus of a card that goes stays in the list: the keys would else go to the canvas. */
  function keepFocus(list: HTMLElement, last: CardRows, next: CardRows): void {
    const index = [...list.children].findIndex((card) => card.contains(document.activeElement))
    const row = last.from + Math.floor(index / columns)
    if (index >= 0 && (row < next.from || row >= next.to)) list.parentElement!.focus({ preventScroll: true })
  }

  function scrollTo(top: number): void {
    cards!.parentElement!.scrollTop = top
    measure()
  }

  return Object.freeze({
    rows,
    /** The list's parent scrolls. */
    attach(list: HTMLElement | null): Release | undefined {
      if (!list) return undefined
      cards = list
      const scroller = list.parentElement!
      const sizes = new ResizeObserver(measure)
      for (const element of [list, scroller]) sizes.observe(element)
      measure()
      return releaseAll(listen(scroller, { scroll: measure }, { passive: true }), () => {
        sizes.disconnect()
        cards = null
      })
    },
    /** A card that is not mounted has its place nevertheless. */
    reveal(row: number): void {
      const { rowHeight } = rows.getSnapshot()
      if (!cards || rowHeight === 0) return
      const { scrollTop, clientHeight } = cards.parentElement!
      const above = row * rowHeight - hiddenAbove(cards) - ROOM
      const below = above + rowHeight + 2 * ROOM - clientHeight
      scrollTo(scrollTop + Math.min(above, Math.max(below, 0)))
    },
    showStart: () => scrollTo(0),
    showEnd: () => scrollTo(cards!.parentElement!.scrollHeight),
  })
}
