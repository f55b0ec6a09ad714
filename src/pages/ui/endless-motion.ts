import type { Release } from '#shared/kit/disposal.ts'
import { listen, releaseAll } from './listeners.ts'

const SOFTWARE_RENDERERS = /swiftshader|llvmpipe|softpipe|software|basic render/i

/** As on remote desktops, in virtual machines, and without hardware acceleration: the processor paints every pixel. */
function isDrawnInSoftware(): boolean {
  const context = document.createElement('canvas').getContext('webgl2')
  if (!context) return true
  const names = context.getExtension('WEBGL_debug_renderer_info')
  const renderer = String(context.getParameter(names ? names.UNMASKED_RENDERER_WEBGL : context.RENDERER))
  context.getExtension('WEBGL_lose_context')?.loseContext()
  return SOFTWARE_RENDERERS.test(renderer)
}

const reducedMotion = () => matchMedia('(prefers-reduced-motion: reduce)')

/**
 * Whether what moves endlessly by itself is to rest: the user wants less motion, or would pay for it with whole
 * processor cores. Transitions, and what follows the pointer, ask only for the user's wish. The answer stands as
 * `data-motion` ("calm" or "full") on the root element, for style sheets, and can be set there.
 */
export function isEndlessMotionCalm(): boolean {
  const { dataset } = document.documentElement
  dataset.motion ??= isDrawnInSoftware() ? 'calm' : 'full'
  return dataset.motion === 'calm' || reducedMotion().matches
}

export function watchEndlessMotion(onChange: () => void): Release {
  const observer = new MutationObserver(onChange)
  observer.observe(document.documentElement, { attributeFilter: ['data-motion'] })
  return releaseAll(listen(reducedMotion(), { change: onChange }), () => observer.disconnect())
}
