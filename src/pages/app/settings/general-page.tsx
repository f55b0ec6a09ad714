/*
 * Shows the window and display settings, each of which is written to the settings store as soon as
 * it is changed. Hardware acceleration is also compared with what the running app reports, because
 * a change to it waits for the next start. While the two differ, a notice with a restart button is
 * shown.
 */
import { useEffect, useState } from 'react'
import { Segmented, Switch } from '#pages/ui/field.tsx'
import { ListRow, Notice } from '#pages/ui/notice.tsx'
import { useStore } from '#pages/ui/use-store.ts'
import { useApp } from '../app-context.ts'
import { RestartButton } from './restart-button.tsx'

/**
 * `as const` keeps the values as literals, so that what is chosen fits the setting and is not just
 * a string.
 */
const RENDERERS = [
  { value: 'auto', label: '自动' },
  { value: 'gpu', label: 'GPU' },
  { value: 'compatibility', label: '兼容' },
] as const

export function GeneralPage() {
  const { bridge, settings } = useApp()
  const { closeToTrayOnWindowClose, hardwareAcceleration, canvasAcceleration } = useStore(settings)
  // Stays undefined until the app has answered, and for good if the call fails; then no notice is
  // shown.
  const [acceleratedNow, setAcceleratedNow] = useState<boolean>()

  useEffect(() => {
    bridge.getAppInfo().then(
      (info) => setAcceleratedNow(info.hardwareAccelerationEnabled),
      () => {},
    )
  }, [bridge])

  // Comparing with the negation keeps the notice away while `acceleratedNow` is undefined, where
  // `!==` would show it too early. Running with acceleration and switching it off gives `true ===
  // true` and the notice; switching it on again takes the notice away.
  return (
    <div className="settings-page">
      <h4>窗口</h4>
      <div className="settings-group">
        <ListRow title="关闭窗口时留在托盘" description="关闭窗口后应用继续运行，正在进行的生成不会中断。">
          <Switch
            label="关闭窗口时留在托盘"
            value={closeToTrayOnWindowClose}
            onChange={(value) => void settings.update(() => ({ closeToTrayOnWindowClose: value }))}
          />
        </ListRow>
      </div>
      <h4>显示</h4>
      <div className="settings-group">
        <ListRow title="画布加速" description="画布显示异常时可改用兼容模式。重新打开画布后生效。">
          <Segmented
            label="画布加速"
            value={canvasAcceleration}
            options={RENDERERS}
            onChange={(value) => void settings.update(() => ({ canvasAcceleration: value }))}
          />
        </ListRow>
        <ListRow title="硬件加速" description="使用显卡绘制界面。重新启动后生效。">
          <Switch
            label="硬件加速"
            value={hardwareAcceleration}
            onChange={(value) => void settings.update(() => ({ hardwareAcceleration: value }))}
          />
        </ListRow>
      </div>
      {acceleratedNow === !hardwareAcceleration && (
        <Notice tone="warning" actions={<RestartButton size="small" />}>
          硬件加速的更改会在重新启动后生效。
        </Notice>
      )}
    </div>
  )
}
