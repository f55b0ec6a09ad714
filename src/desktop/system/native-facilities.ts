import { connectSessionBus, type SessionBus } from '../linux/bus.ts'
import { createStatusNotifier } from '../linux/status-notifier.ts'
import type { Facilities } from './automation.ts'
import { createHelperTray } from './helper-tray.ts'
import { createNativeSystem } from './native-system.ts'

export function createNativeFacilities(): Facilities {
  let connection: Promise<SessionBus> | undefined
  const bus = () => (connection ??= connectSessionBus())
  const no = () => Promise.reject(new Error('unavailable'))
  return {
    dialogs: { openFiles: no, openFolder: no, saveFile: no, showMessage: no },
    system: createNativeSystem(bus),
    createTray: (options) =>
      process.platform === 'linux' ? createStatusNotifier(options, connectSessionBus) : createHelperTray(options),
  }
}
