/**
 * Builds HTML and SVG elements in one call: both builders create the bare element and hand it to
 * one helper, which sets the attributes as strings, appends the children in order and returns the
 * same element with its type.
 */
type Attributes = Readonly<Record<string, string | number>>

export const HIDDEN = Object.freeze({ 'aria-hidden': 'true' })

function filled<Made extends Element>(made: Made, attributes: Attributes, children: readonly (Node | string)[]): Made {
  for (const [name, value] of Object.entries(attributes)) made.setAttribute(name, String(value))
  made.append(...children)
  return made
}

export function html<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  attributes: Attributes,
  ...children: (Node | string)[]
) {
  return filled(document.createElement(tag), attributes, children)
}

export function svg<Tag extends keyof SVGElementTagNameMap>(tag: Tag, attributes: Attributes, ...children: Node[]) {
  return filled(document.createElementNS('http://www.w3.org/2000/svg', tag), attributes, children)
}
