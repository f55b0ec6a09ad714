export type Release = () => void

export interface DisposalStore {
  /** Registers a release; on a disposed store it runs at once. */
  readonly add: (release: Release) => void
  /** Registers a component and hands it back. */
  readonly own: <Owned extends { dispose: () => unknown }>(owned: Owned) => Owned
  readonly isDisposed: () => boolean
  /** Releases once, in reverse, going on past a failure. */
  readonly dispose: () => void
}

export function createDisposalStore(onFailure: (error: unknown) => void = () => {}): DisposalStore {
  const releases: Release[] = []
  let disposed = false

  function run(release: Release): void {
    try {
      release()
    } catch (error) {
      onFailure(error)
    }
  }

  function add(release: Release): void {
    if (disposed) run(release)
    else releases.push(release)
  }

  return Object.freeze<DisposalStore>({
    add,
    own(owned) {
      add(() => void owned.dispose())
      return owned
    },
    isDisposed: () => disposed,
    dispose() {
      disposed = true
      for (const release of releases.splice(0).reverse()) run(release)
    },
  })
}
