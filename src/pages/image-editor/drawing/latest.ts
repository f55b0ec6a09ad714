/** Keeps what was used last for as many layers as a design usually shows; the rest is made again when it is needed. */
export function createLatest<Value>(limit = 24, forget: (value: Value) => void = () => {}) {
  const values = new Map<string, Value>()

  return Object.freeze({
    get(id: string): Value | undefined {
      const value = values.get(id)
      if (value === undefined) return undefined
      values.delete(id)
      values.set(id, value)
      return value
    },
    set(id: string, value: Value): void {
      values.delete(id)
      values.set(id, value)
      const [[oldest, old]] = values as unknown as [[string, Value]]
      if (values.size <= limit) return
      values.delete(oldest)
      forget(old)
    },
    delete: (id: string) => void values.delete(id),
    clear() {
      for (const value of values.values()) forget(value)
      values.clear()
    },
  })
}
