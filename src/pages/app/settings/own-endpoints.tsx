/*
 * Lists the model sources that are not cloud ones, removes them, and adds a new one from a typed
 * address and key. Adding first asks the bridge which models the address offers, and only a
 * successful answer becomes a source. Adding and removing both go through `changeSources`, and the
 * list is read back from the settings store, so no second copy is kept here.
 */
import { ChevronRight, Trash2 } from 'lucide-react'
import { type SubmitEvent, useState } from 'react'
import { DEFAULT_MODEL_CONFIG, type ModelAccessSource } from '#shared/models/cloud/model-pool-types.ts'
import { Button, IconButton } from '#pages/ui/button.tsx'
import { TextField } from '#pages/ui/field.tsx'
import { ListRow, Notice } from '#pages/ui/notice.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import { succeeded } from '../state/succeeded.ts'
import { useWork } from '../state/use-work.ts'

/** Addresses and keys of the user's own, for accounts that may keep them. Keys go only to the encrypted settings. */
export function OwnEndpoints() {
  const { bridge, settings } = useApp()
  // Cloud sources live in the same array. They are left out for display only; changes work on the
  // full list and so keep them.
  const sources = useStore(settings).model.pool.sources.filter(({ accessType }) => accessType !== 'cloud')
  const [baseUrl, setBaseUrl] = useState('')
  const [apiKey, setApiKey] = useState('')
  const { busy, error, run } = useWork('无法读取这个地址的模型列表，请检查地址和密钥。')

  // `change` gets the sources as stored when the update runs, not those of this render, so a
  // change made in between is not overwritten.
  const changeSources = (change: (all: readonly ModelAccessSource[]) => readonly ModelAccessSource[]) =>
    settings.update(({ model }) => ({
      model: { ...model, pool: { ...model.pool, sources: change(model.pool.sources) } },
    }))

  async function add() {
    const { provider, protocol } = DEFAULT_MODEL_CONFIG
    const { models } = succeeded(await bridge.detectModels({ protocol, baseUrl, apiKey }))
    const now = Date.now()
    // The id is random and not derived from the address, so the same address can be added twice
    // and each entry removed by itself.
    const source: ModelAccessSource = {
      id: `source-${crypto.randomUUID()}`,
      title: baseUrl,
      note: '',
      accessType: 'compatible',
      provider,
      protocol,
      baseUrl,
      apiKey,
      availableModels: models,
      createdAt: now,
      updatedAt: now,
    }
    // On a falsy result the address and key stay in the fields, ready for another try.
    if (!(await changeSources((all) => [...all, source]))) return
    setBaseUrl('')
    setApiKey('')
  }

  function submit(event: SubmitEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    run(add)
  }

  return (
    <details className="own-endpoints">
      <summary>
        <ChevronRight aria-hidden />
        自有接口与密钥
      </summary>
      <p>密钥加密保存在这台电脑上。画布节点目前只使用云端模型。</p>
      {sources.map(({ id, title, availableModels }) => (
        <ListRow key={id} title={title} description={availableModels.join('、')}>
          <IconButton
            icon={Trash2}
            label={`移除 ${title}`}
            onClick={() => void changeSources((all) => all.filter((source) => source.id !== id))}
          />
        </ListRow>
      ))}
      <form onSubmit={submit}>
        <TextField
          label="接口地址"
          placeholder="https://"
          value={baseUrl}
          onChange={(event) => setBaseUrl(event.target.value.trim())}
        />
        <TextField
          label="API 密钥"
          type="password"
          value={apiKey}
          onChange={(event) => setApiKey(event.target.value.trim())}
        />
        <Button type="submit" busy={busy} disabled={!baseUrl}>
          检测并保存
        </Button>
      </form>
      {error && <Notice tone="failure">{error}</Notice>}
    </details>
  )
}
