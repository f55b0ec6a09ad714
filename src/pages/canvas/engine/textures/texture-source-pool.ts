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
  /** Null until somebody has loaded the source. */
  readonly getLoaded: () => Texture | null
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

/**
 * What was loaded from one address. Copies of a node are sources of their own, and would load the same file a hundred
 * times; they share it when it was read after each of them had asked, and so is as new as they can expect.
 */
interface LoadedFile {
  readonly key: string
  readonly startedAt: number
  readonly abortController: AbortController
  readonly texture: Promise<Texture>
  loaded: Texture | null
  users: number
}

interface SharedSource {
  readonly key: string
  readonly sourceUrl: string
  readonly kind: TextureKind
  readonly askedAt: number
  consumers: number
  file: LoadedFile | null
}

const released = () => codedError('RENDERER_TEXTURE_SOURCE_RELEASED')

export function createTextureSourcePool({ loadTexture, destroyTexture }: TextureHooks): TextureSourcePool {
  const sources = new Map<string, SharedSource>()
  /** The latest of each address. */
  const files = new Map<string, LoadedFile>()
  const loads = new Set<Promise<Texture>>()
  const destructions = new Set<Promise<unknown>>()
  let disposed = false
  /** Counts what happens, to tell the order. */
  let now = 0

  function destroyLater(texture: Texture): void {
    const destruction = Promise.allSettled([Promise.resolve(texture).then(destroyTexture)]).then(() =>
      destructions.delete(destruction),
    ) as Promise<unknown>
    destructions.add(destruction)
  }

  function forget(file: LoadedFile): void {
    if (files.get(file.key) === file) files.delete(file.key)
  }

  function letGo(source: SharedSource): void {
    const { file } = source
    source.file = null
    if (!file || (file.users -= 1) > 0) return
    forget(file)
    file.abortController.abort()
  }

  function discard(source: SharedSource): void {
    sources.delete(source.key)
    letGo(source)
  }

  async function load({ kind, sourceUrl }: SharedSource, signal: AbortSignal): Promise<Texture> {
    const texture = await loadTexture({ kind, signal, sourceUrl })
    if (!texture) throw codedError('RENDERER_TEXTURE_HANDLE_INVALID')
    if (signal.aborted) {
      destroyLater(texture)
      throw released()
    }
    signal.addEventListener('abort', () => destroyLater(texture))
    return texture
  }

  function startLoad(source: SharedSource, key: string): LoadedFile {
    const abortController = new AbortController()
    const texture = load(source, abortController.signal).finally(() => loads.delete(texture))
    loads.add(texture)
    const file: LoadedFile = { key, startedAt: (now += 1), abortController, texture, loaded: null, users: 0 }
    files.set(key, file)
    return file
  }

  function fileFor(source: SharedSource): LoadedFile {
    const key = JSON.stringify([source.sourceUrl, source.kind])
    const latest = files.get(key)
    const file = latest && latest.startedAt > source.askedAt ? latest : startLoad(source, key)
    file.users += 1
    return file
  }

  async function textureOf(source: SharedSource): Promise<Texture> {
    const file = (source.file ??= fileFor(source))
    try {
      return (file.loaded = await file.texture)
    } catch (error) {
      // The next attempt reads it anew.
      forget(file)
      if (source.file === file) source.file = null
      throw error
    }
  }

  function leaseOn(source: SharedSource): SourceLease {
    let ended = false
    source.consumers += 1
    return Object.freeze({
      getLoaded: () => (ended || disposed ? null : (source.file?.loaded ?? null)),
      async prepare() {
        if (ended || disposed) throw released()
        const texture = await textureOf(source)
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
      source = { key, sourceUrl, kind, askedAt: (now += 1), consumers: 0, file: null }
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
