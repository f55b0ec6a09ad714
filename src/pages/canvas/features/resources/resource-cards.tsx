/*
 * Shows the entries as a two-column grid but renders only a window of rows, with padding in place
 * of the rest. The row store from createCardRows supplies the window and the row height; a newly
 * pointed entry is scrolled to through its reveal, and Home and End move the window before they
 * move the focus.
 */
import { type KeyboardEvent, useEffectEvent, useLayoutEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import { gridSteps, walkFocus } from '#pages/ui/focus.ts'
import { useStore } from '#pages/ui/use-store.ts'
import { createCardRows } from './card-rows.ts'
import { ResourceCard, type ResourceCardProps } from './resource-card.tsx'
import type { ResourceEntry } from './resource-entries.ts'
import type { PointedResource } from './resources.ts'

const COLUMNS = 2
const CARD_WALK = { steps: gridSteps(COLUMNS), items: '.artifact-card', stops: true }

export function ResourceCards({
  entries,
  pointed,
  onPoint,
  onActivate,
}: Pick<ResourceCardProps, 'onPoint' | 'onActivate'> & {
  readonly entries: readonly ResourceEntry[]
  readonly pointed: PointedResource | null
}) {
  const [cardRows] = useState(() => createCardRows(COLUMNS))
  const rows = useStore(cardRows.rows)
  const rowCount = Math.ceil(entries.length / COLUMNS)
  // With rows 10 to 20 and a list cut to 15 rows, to becomes 15 and from 5, so the window keeps
  // its ten rows; with 6 rows left it is 0 to 6.
  const to = Math.min(rows.to, rowCount)
  // A filter may just have shortened the list.
  const from = Math.max(0, Math.min(rows.from, to - (rows.to - rows.from)))
  const shown = entries.slice(from * COLUMNS, to * COLUMNS)
  // The pointed card takes the Tab stop if it is rendered, otherwise the first card shown, so Tab
  // can still enter the list.
  const tabStop = shown.find(({ id }) => id === pointed?.itemId) ?? shown[0]
  const index = pointed ? entries.findIndex(({ id }) => id === pointed.itemId) : -1
  // Without a row height there is no position to scroll to; the effect runs again once one is
  // known.
  const canReveal = index >= 0 && rows.rowHeight > 0

  // An effect event reads the latest index without making it a dependency, so a list that merely
  // changes order does not scroll.
  const reveal = useEffectEvent(() => cardRows.reveal(Math.floor(index / COLUMNS)))
  useLayoutEffect(() => {
    if (pointed && canReveal) reveal()
  }, [pointed, canReveal])

  function walk(event: KeyboardEvent<HTMLUListElement>): void {
    const { key, currentTarget } = event
    if (key !== 'Home' && key !== 'End') return void walkFocus(event, CARD_WALK)
    event.preventDefault()
    // The cards at that end must be in the DOM before the query below looks for them.
    flushSync(key === 'Home' ? cardRows.showStart : cardRows.showEnd)
    const cards = [...currentTarget.querySelectorAll<HTMLElement>(CARD_WALK.items)]
    cards.at(key === 'Home' ? 0 : -1)?.focus()
  }

  // With rows 5 to 15 of 20 at 100 pixels each, this is 500px above and 500px below.
  const paddingBlock = `${from * rows.rowHeight}px ${(rowCount - to) * rows.rowHeight}px`
  return (
    <ul ref={cardRows.attach} style={{ paddingBlock }} onKeyDown={walk}>
      {shown.map((entry) => (
        <ResourceCard
          key={entry.id}
          entry={entry}
          current={entry.id === pointed?.itemId}
          isTabStop={entry === tabStop}
          onPoint={onPoint}
          onActivate={onActivate}
        />
      ))}
    </ul>
  )
}
