/*
 * Lets a caller await the moment when the GPU has worked through the commands submitted so far. A
 * wait places a fence in the command stream and follows it with a timer, asking for its state
 * until it is signalled, fails or times out. Whatever the outcome, the wait ends through one
 * function that frees the fence and settles the promise. Open waits register a cancel function in
 * a shared set, which `dispose` uses to reject them.
 */
import { codedError } from '#shared/kit/errors.ts'
import { createTimer } from '../frame/timer.ts'

const POLL_MS = 16

export interface GpuFenceNeeds {
  readonly getContext: () => WebGL2RenderingContext | null
  readonly isDisposed: () => boolean
  readonly now?: () => number
  readonly timeoutMs?: number
}

export interface GpuCompletionFence {
  /** Resolves when the GPU has finished what was submitted so far. It polls, so the thread never blocks. */
  readonly wait: () => Promise<void>
  readonly dispose: () => void
}

export function createGpuCompletionFence(needs: GpuFenceNeeds): GpuCompletionFence {
  const { getContext, now = () => performance.now(), timeoutMs = 7500 } = needs
  const cancels = new Set<() => void>()
  let disposed = false
  // The owner's disposal counts as well, but a wait already running notices that one at its next
  // poll, whereas `dispose` below cancels at once.
  const isDisposed = () => disposed || needs.isDisposed()

  function isSignalled(gl: WebGL2RenderingContext, sync: WebGLSync, startedAt: number): boolean {
    if (isDisposed()) throw codedError('RENDERER_GPU_COMPLETION_DISPOSED')
    if (gl.isContextLost()) throw codedError('RENDERER_GPU_CONTEXT_LOST')
    // A timeout of zero makes this a mere query that returns immediately.
    const state = gl.clientWaitSync(sync, 0, 0)
    if (state === gl.ALREADY_SIGNALED || state === gl.CONDITION_SATISFIED) return true
    if (state !== gl.TIMEOUT_EXPIRED) throw codedError('RENDERER_GPU_WAIT_FAILED')
    // Tested after the signal, so a fence found complete at a late poll still succeeds. With the
    // default of 7500 and a start at 1000, an open fence fails at the first poll from 8500 on.
    if (now() - startedAt >= timeoutMs) throw codedError('RENDERER_GPU_COMPLETION_TIMEOUT')
    return false
  }

  function follow(gl: WebGL2RenderingContext, sync: WebGLSync, settle: (failure: Error | null) => void): void {
    const timer = createTimer()
    const startedAt = now()
    const cancel = () => end(codedError('RENDERER_GPU_COMPLETION_DISPOSED'))

    function end(failure: Error | null): void {
      timer.stop()
      // Keeps a later `dispose` from ending this wait a second time.
      cancels.delete(cancel)
      try {
        gl.deleteSync(sync)
      } catch {
        // A lost context has dropped the fence already.
      }
      settle(failure)
    }

    function poll(): void {
      try {
        if (isSignalled(gl, sync, startedAt)) end(null)
        else timer.start(poll, POLL_MS)
      } catch (error) {
        end(error instanceof Error ? error : codedError('RENDERER_GPU_WAIT_FAILED'))
      }
    }

    cancels.add(cancel)
    try {
      // The query in `isSignalled` does not flush by itself, so without this the fence might stay
      // in the command buffer and never be signalled.
      gl.flush()
      timer.start(poll, 0)
    } catch {
      end(codedError('RENDERER_GPU_FLUSH_FAILED'))
    }
  }

  function wait(): Promise<void> {
    return new Promise((resolve, reject) => {
      const gl = isDisposed() ? null : getContext()
      if (!gl || gl.isContextLost() || typeof gl.fenceSync !== 'function') {
        // Thrown inside the promise executor, so the caller gets a rejection and not a synchronous
        // exception.
        throw codedError('RENDERER_GPU_COMPLETION_UNAVAILABLE')
      }
      const sync = gl.fenceSync(gl.SYNC_GPU_COMMANDS_COMPLETE, 0)
      if (!sync) throw codedError('RENDERER_GPU_FENCE_UNAVAILABLE')
      follow(gl, sync, (failure) => (failure ? reject(failure) : resolve()))
    })
  }

  function dispose(): void {
    disposed = true
    // Each cancel removes itself from the set during this loop, which a JavaScript `Set` allows.
    for (const cancel of cancels) cancel()
  }

  return Object.freeze({ wait, dispose })
}
