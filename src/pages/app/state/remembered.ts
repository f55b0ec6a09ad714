import { orNull } from '#shared/kit/records.ts'
import { createStore, type Store } from '#shared/kit/store.ts'
import { asList, asText } from '#shared/kit/values.ts'

export const readTexts = (stored: unknown): readonly string[] => asList(stored).map((each) => asText(each))

/** A store kept in the page's local storage; `read` turns whatever is found there into a sound value. */
export function createRemembered<Value>(storage: Storage, key: string, read: (stored: unknown) => Value): Store<Value> {
  const store = createStore(read(orNull(() => JSON.parse(storage.getItem(key) ?? 'null'))))
  store.subscribe(() => orNull(() => storage.setItem(key, JSON.stringify(store.getSnapshot()))))
  return store
}
