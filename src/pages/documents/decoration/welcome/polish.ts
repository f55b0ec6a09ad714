/*
 * Keeps the decorations of a changing document in step with what is on the page. Mutations,
 * scrolling and resizing request a scan; the scan syncs the title bar and the sidebar, then follow
 * mounts, keeps or destroys one decoration for each entry of PLACES. What is mounted lives in a
 * map keyed by the entry, along with its host. The returned store stops the watching and unmounts
 * the decorations; a click listener for the entry buttons shares that store.
 */
import { createDisposalStore, type DisposalStore } from '#shared/kit/disposal.ts'
import { desktop } from '#pages/bridge/desktop.ts'
import { listen, oncePerFrame } from '../drawing/animation.ts'
import { HIDDEN, html } from '../drawing/elements.ts'
import { initWelcomeStarfield, type StarfieldProfile } from '../drawing/starfield.ts'
import { WELCOME_WORDMARK } from '../drawing/wordmark-profiles.ts'
import { initParticles } from '../drawing/wordmark.ts'
import { decorateAssistantTray } from './assistant-tray.ts'
import { createEntryClickHandler } from './entry-click.ts'
import { createLabelMeasure, syncSidebarPolish } from './sidebar-width.ts'

interface Mounted {
  /** A decoration whose element has left the page is mounted afresh. */
  readonly element: Element | undefined
  readonly destroy: () => void
}

interface Place {
  readonly selector: string
  readonly mount: (host: HTMLElement) => Mounted
  /**
   * Set where the decoration must be gone while the project entry overlay is on the page.
   */
  readonly goesWhileEntering?: true
}

const starfield =
  (className: string, profile: StarfieldProfile) =>
  (host: HTMLElement): Mounted => {
    const element = html('canvas', { class: className, ...HIDDEN })
    // Prepended so that it comes before the host's own content, and in place before the field is
    // started on it.
    host.prepend(element)
    const field = initWelcomeStarfield(host, element, profile)
    return {
      element,
      destroy() {
        field.destroy()
        element.remove()
      },
    }
  }

function mountWelcomeWordmark(brand: HTMLElement): Mounted {
  const canvas = html('canvas', { class: 'twp-wordmark-canvas', ...HIDDEN })
  const element = html(
    'div',
    { class: 'twp-wordmark', role: 'img', 'aria-label': 'TESSARY' },
    html('span', { class: 'twp-wordmark-fallback', ...HIDDEN }, 'TESSARY'),
    canvas,
  )
  brand.classList.add('twp-wordmark-mounted')
  brand.append(element)
  const particles = initParticles(element, canvas, WELCOME_WORDMARK)
  particles.setActive(true)
  return {
    element,
    destroy() {
      particles.destroy()
      brand.classList.remove('twp-wordmark-mounted')
      element.remove()
    },
  }
}

/**
 * A selector is looked up with querySelector, so a place decorates its first match alone.
 */
const PLACES: readonly Place[] = [
  { selector: 'button.agent-chat-tray', mount: decorateAssistantTray },
  {
    selector: '.app-shell.welcome-view .welcome-shell',
    goesWhileEntering: true,
    mount: starfield('twp-starfield', {
      brandMix: false,
      calmFloor: 0.24,
      densityScale: 1,
      intensity: 1,
      trailIntensity: 1,
    }),
  },
  {
    selector: '.project-entry-overlay',
    mount: starfield('twp-starfield tle-entry-starfield', {
      brandMix: true,
      calmFloor: 0.18,
      densityScale: 1.04,
      intensity: 1.02,
      trailIntensity: 1.08,
    }),
  },
  {
    selector: '.login-shell',
    mount: starfield('twp-starfield tle-login-starfield', {
      brandMix: true,
      calmFloor: 0.34,
      densityScale: 1.12,
      intensity: 1.1,
      trailIntensity: 1.16,
    }),
  },
  { selector: '.app-shell.welcome-view .welcome-brand', goesWhileEntering: true, mount: mountWelcomeWordmark },
]

function syncTitlebarRailJunction(): void {
  const titlebar = document.querySelector('.app-titlebar')
  const isRailShown = Boolean(
    document.querySelector('.app-shell:not(.welcome-view)') && document.querySelector('.sidebar'),
  )
  titlebar?.classList.toggle('tle-titlebar-rail-junction', isRailShown)
  const toggle = titlebar?.querySelector('button.titlebar-sidebar-toggle')
  // Returns when the button already agrees with the rail, so the scan leaves its attributes
  // untouched.
  if (!toggle || toggle.classList.contains('tle-titlebar-wordmark-button') === isRailShown) return
  toggle.classList.toggle('tle-titlebar-wordmark-button', isRailShown)
  if (isRailShown) toggle.setAttribute('data-tle-wordmark-mounted', 'true')
  else toggle.removeAttribute('data-tle-wordmark-mounted')
}

/** Watches the document and decorates what the interface renders; a burst of changes costs one scan. */
export function startWelcomePolish(): DisposalStore {
  const owned = createDisposalStore()
  const mounted = new Map<Place, Mounted & { readonly host: HTMLElement }>()
  const measure = createLabelMeasure()

  // Brings one place to the given host; null unmounts it. The old decoration is destroyed before
  // the new one is mounted, so the two do not overlap.
  function follow(place: Place, host: HTMLElement | null): void {
    const current = mounted.get(place)
    if (current?.host === host && current.element?.isConnected) return
    current?.destroy()
    if (host) mounted.set(place, { ...place.mount(host), host })
    else mounted.delete(place)
  }

  const scan = oncePerFrame(owned, () => {
    const isEntering = document.querySelector('.project-entry-overlay') !== null
    const sidebar = document.querySelector<HTMLElement>('.sidebar')
    syncTitlebarRailJunction()
    if (sidebar) syncSidebarPolish(sidebar, measure)
    for (const place of PLACES)
      follow(place, isEntering && place.goesWhileEntering ? null : document.querySelector(place.selector))
  })

  // Mounting adds elements and so asks for one more scan; once follow finds the same host with a
  // connected element it leaves it alone, which ends the chain.
  const changes = new MutationObserver(scan.request)
  // A renamed canvas changes only the text of its label.
  changes.observe(document.documentElement, { childList: true, characterData: true, subtree: true })
  // Capturing on the document puts the handler ahead of listeners further down, which it has to
  // stop. The async wrapper turns an error thrown by desktop() into a rejection, which the handler
  // ignores.
  listen(
    owned,
    document,
    'click',
    createEntryClickHandler(async () => desktop().maximizeWindow()),
    { capture: true },
  )
  listen(owned, document, 'scroll', scan.request, { capture: true, passive: true })
  listen(owned, window, 'resize', scan.request)
  // Disconnected first, so that the removals below do not ask for a new scan.
  owned.add(() => {
    changes.disconnect()
    for (const place of PLACES) follow(place, null)
  })
  scan.request()
  return owned
}
