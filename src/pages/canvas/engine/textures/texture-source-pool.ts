import type { Texture } from 'pixi.js'
import { codedError } from '#shared/kit/errors.ts'

export const TEXTURE_KINDS = ['image-texture', 'video-poster'] as const
export type TextureKind = (typeof TEXTURE_KINDS)[number]

export interface TextureLoad {
  readonly kind: TextureKind
  readonly signal: AbortSignal
  readonly sourceUrl: string
}

export interface TextureHooks {
  readonly loadTexture: (load: TextureLoad) => Promise<Texture | null | undefined>
  readonly destroyTexture: (texture: Texture) => void
}

export interface SourceLease {
  readonly prepare: () => Promise<Texture>
  readonly release: () => void
}

/** One load and one texture for each distinct source, destroyed when its last lease ends. */
export interface TextureSourcePool {
  readonly retain: (sourceIdentity: string, sourceUrl: string, kind: TextureKind) => SourceLease
  readonly drainCleanup: () => Promise<void>
  readonly getSnapshot: () => { readonly sharedSourceCount: number; readonly pendingSourceCount: number }
  readonly dispose: () => Promise<void>
}

interface SharedSource {
  readonly key: string
  readonly sourceUrl: string
  readonly kind: TextureKind
  readonly abortController: AbortController
  consumers: number
  texture: Texture | null
  load: Promise<Texture> | null
}

const released = () => codedError('RENDERER_TEXTURE_SOURCE_RELEASED')

export function createTextureSourcePool({ loadTexture, destroyTexture }: TextureHooks): TextureSourcePool {
  const sources = new Map<string, SharedSource>()
  const loads = new Set<Promise<Texture>>()
  const destructions = new Set<Promise<unknown>>()
  let disposed = false

  function destroyLater(texture: Texture): void {
    const destruction = Promise.allSettled([Promise.resolve(texture).then(destroyTexture)]).then(() =>
      destructions.delete(destruction),
    ) as Promise<unknown>
    destructions.add(destruction)
  }

  function discard(source: SharedSource): void {
    sources.delete(source.key)
    source.abortController.abort()
    if (source.texture) destroyLater(source.texture)
    source.texture = null
  }

  async function load(source: SharedSource): Promise<Texture> {
    const { signal } = source.abortController
    const texture = await loadTexture({ kind: source.kind, signal, sourceUrl: source.sourceUrl })
    if (!texture) throw codedError('RENDERER_TEXTURE_HANDLE_INVALID')
    if (signal.aborted) {
      destroyLater(texture)
      throw released()
    }
    source.texture = texture
    return texture
  }

  function startLoad(source: SharedSource): Promise<Texture> {
    const running = load(source).finally(() => {
      source.load = null
      loads.delete(running)
    })
    loads.add(running)
    return running
  }

  function leaseOn(source: SharedSource): SourceLease {
    let ended = false
    source.consumers += 1
    return Object.freeze({
      async prepare() {
        if (ended || disposed) throw released()
        const texture = source.texture ?? (await (source.load ??= startLoad(source)))
        if (ended || disposed) throw released()
        return texture
      },
      release() {
        if (ended) return
        ended = true
        source.consumers -= 1
        if (source.consumers === 0) discard(source)
      },
    })
  }

  function retain(sourceIdentity: string, sourceUrl: string, kind: TextureKind): SourceLease {
    if (disposed) throw codedError('RENDERER_TEXTURE_SOURCE_POOL_DISPOSED')
    const key = JSON.stringify([sourceIdentity, sourceUrl, kind])
    let source = sources.get(key)
    if (!source) {
      source = { key, sourceUrl, kind, abortController: new AbortController(), consumers: 0, texture: null, load: null }
      sources.set(key, source)
    }
    return leaseOn(source)
  }

  async function drainCleanup(): Promise<void> {
    await Promise.all(destructions)
  }

  async function dispose(): Promise<void> {
    disposed = true
    for (const source of sources.values()) discard(source)
    await Promise.allSettled(loads)
    await drainCleanup()
  }

  const getSnapshot = () => ({ sharedSourceCount: sources.size, pendingSourceCount: loads.size })
  return Object.freeze({ retain, drainCleanup, getSnapshot, dispose })
}
