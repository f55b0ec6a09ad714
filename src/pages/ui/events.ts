type StoppableEvent = Pick<Event, 'preventDefault' | 'stopPropagation'>

/** The elements around do not hear of the event; what the page does by default still happens. */
export const keepInside = (event: StoppableEvent): void => event.stopPropagation()

export function consume(event: StoppableEvent): void {
  event.preventDefault()
  event.stopPropagation()
}
