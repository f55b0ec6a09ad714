/*
 * Starts the welcome decorations and disposes of them at the first pagehide.
 */
import { startWelcomePolish } from './welcome/polish.ts'
import './welcome/welcome-polish.css'

addEventListener('pagehide', startWelcomePolish().dispose, { once: true })
