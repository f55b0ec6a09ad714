import { beforeEach, vi } from 'vitest'
import './patience.ts'

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true })

// Registered first, so it runs after the test's own clean-up.
beforeEach(({ onTestFinished }) => {
  onTestFinished(() => {
    vi.useRealTimers()
    if (typeof document !== 'undefined') document.body.replaceChildren()
  })
})
