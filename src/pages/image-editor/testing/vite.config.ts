import { defineConfig } from 'vite'

const folder = (relative: string): string => decodeURI(new URL(relative, import.meta.url).pathname)

export default defineConfig({
  root: folder('..'),
  cacheDir: folder('../../../../out/image-editor-testing'),
  // The sandboxed frame has an origin of its own.
  server: { host: '127.0.0.1', port: 5280, cors: { origin: '*' }, hmr: false },
  appType: 'mpa',
})
