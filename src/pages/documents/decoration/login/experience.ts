/*
 * Keeps the decoration in step with the login page as that comes and goes. A scan runs once at the
 * start and then at most once a frame after elements change; it removes the decoration of a shell
 * that has gone and mounts it on a new one. The mounted state lives in one variable, which the
 * control object on the window reads at each call. Disposing the returned store ends the watching
 * and unmounts.
 */
import { createDisposalStore, type DisposalStore } from '#shared/kit/disposal.ts'
import { oncePerFrame } from '../drawing/animation.ts'
import { LOGIN_WORDMARK } from '../drawing/wordmark-profiles.ts'
import { initParticles } from '../drawing/wordmark.ts'
import { createIntro, initIntroShader } from './intro.ts'
import { mountGhost } from './liquid-ghost.ts'
import { enhanceLoginPanel } from './login-card.ts'
import { createTransitionController, type TransitionController } from './transition.ts'

declare global {
  interface Window {
    __TESSARY_LOGIN_EXPERIENCE__?: Pick<TransitionController, 'showIntro' | 'showLogin'> & {
      readonly progress: number | null
    }
    __tessaryLiquidGhostFactory?: { readonly mount: typeof mountGhost }
  }
}

/**
 * The boot class goes after this time even when nothing has been mounted.
 */
const LONGEST_BOOT_MS = 4000

const endBoot = () => document.documentElement.classList.remove('tle-boot')

function mount(shell: HTMLElement) {
  // Null leaves the state empty, so the next change in the document tries again until the brand
  // element exists.
  if (!shell.querySelector('.login-brand [data-approved-brand-ghost]')) return null
  const card = enhanceLoginPanel(shell)
  const intro = createIntro()
  document.body.append(intro.element)
  document.documentElement.classList.add('tle-experience-ready')
  document.body.classList.add('tle-login-active')
  const drawings = [
    initIntroShader(intro.shaderCanvas, intro.fallbackNote),
    initParticles(intro.element, intro.particleCanvas, LOGIN_WORDMARK),
  ]
  const controller = createTransitionController(intro.element, shell, drawings)
  requestAnimationFrame(endBoot)

  function destroy(): void {
    // The controller was given the drawings, so it goes before them.
    for (const part of [controller, ...drawings, card]) part.destroy()
    intro.element.remove()
    document.body.classList.remove('tle-login-active')
    document.documentElement.classList.remove('tle-experience-ready')
  }

  return { shell, controller, destroy }
}

/** Watches the document for the login page and decorates it for as long as it is there. */
export function startLoginExperience(): DisposalStore {
  const owned = createDisposalStore()
  let current: ReturnType<typeof mount> = null
  const control = Object.freeze({
    get progress() {
      return current?.controller.progress ?? null
    },
    showIntro: () => current?.controller.showIntro(),
    showLogin: () => current?.controller.showLogin(),
  })

  // Empties the state before destroying, so a call through the control in the meantime finds
  // nothing instead of a half-removed page.
  function unmount(): void {
    const leaving = current
    current = null
    leaving?.destroy()
    delete window.__TESSARY_LOGIN_EXPERIENCE__
  }

  function scan(): void {
    const shell = document.querySelector<HTMLElement>('.login-shell')
    // Covers both a shell that has gone and one that was replaced by another element.
    if (current && current.shell !== shell) unmount()
    if (!shell) return
    current ??= mount(shell)
    if (current) window.__TESSARY_LOGIN_EXPERIENCE__ = control
    // Repeated on every scan, as the dialog may appear long after the shell. Attributes are not
    // observed, so this causes no new scan.
    shell.querySelector('.login-register-dialog button.login-icon-button')?.setAttribute('aria-label', '关闭注册窗口')
  }

  window.__tessaryLiquidGhostFactory = Object.freeze({ mount: mountGhost })
  const changes = new MutationObserver(oncePerFrame(owned, scan).request)
  // Mounting adds elements and so asks for one more scan, which finds the same shell and mounts
  // nothing.
  changes.observe(document.documentElement, { childList: true, subtree: true })
  const bootTimer = setTimeout(endBoot, LONGEST_BOOT_MS)
  owned.add(() => {
    // Stops the observer first, as unmounting changes the document too.
    changes.disconnect()
    clearTimeout(bootTimer)
    unmount()
  })
  // The page may be there already, in which case no change would report it.
  scan()
  return owned
}
