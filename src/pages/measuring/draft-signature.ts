import type { MeasuredCanvas } from './measured-canvas.ts'

/** Of everything on the canvas; the same wherever the view is. */
export async function draftSignature({ session }: MeasuredCanvas): Promise<string> {
  const { nodes, edges, groups } = session.readDraft()
  const bytes = new TextEncoder().encode(JSON.stringify({ nodes, edges, groups }))
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes))
  return `sha256-${Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('')}`
}
