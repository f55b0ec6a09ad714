/*
 * Builds the update window's page as one HTML string, with its style and script inside, so that
 * the logo is the only other file it loads. The first texts are written into the markup, and the
 * script then replaces message and detail with what the bridge reads from the status. The version
 * is set once and not read again. The script relies on the bridge's global object being there
 * before it runs, and the height rules in the style turn the same markup into the mini form.
 */
import { resolve, sep } from 'node:path'
import { toVirtualAddress } from '#shared/bridge/private-schemes.ts'
import { ORIGIN } from '#shared/bridge/renderer-resources.ts'
import { updateWindowStatus } from '#shared/updates/window-status.ts'

/**
 * The ampersand has to go first: if it came after the others, the &lt; made from a < would become
 * &amp;lt; and show as an entity. Single quotes stay as they are, so an attribute that takes the
 * result must stand in double quotes.
 */
export const htmlEscape = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')

/** With every segment encoded, a drive's colon included. */
export function toFileUrl(path: string): string {
  // Encoding each segment by itself keeps the separators, while a # or ? within a name becomes
  // part of the path instead of starting a fragment or a query.
  const segments = resolve(path).split(sep).map(encodeURIComponent)
  return `file:///${segments.join('/').replace(/^\//, '')}`
}

/** The colours and fonts are those of the application's pages: `src/pages/ui/tokens.css`. */
const STYLE = `
  * { box-sizing: border-box; margin: 0; padding: 0 }
  :root { color-scheme: dark; --gold: rgb(204 163 86); --secondary: rgb(228 235 246 / 62%);
    font: 13px/1.5 "Microsoft YaHei UI", "Microsoft YaHei", DengXian, "Segoe UI Variable Text", "Segoe UI", "PingFang SC",
      "Noto Sans CJK SC", sans-serif }
  body { position: relative; display: grid; grid-template-columns: auto minmax(0, 1fr); align-items: center; gap: 18px;
    height: 100vh; padding: 0 24px 4px; overflow: hidden; color: #e4ebf6; user-select: none; cursor: default;
    background: radial-gradient(120% 190% at 0 0, rgb(28 62 150 / 46%), transparent 62%),
      radial-gradient(90% 160% at 100% 100%, rgb(204 163 86 / 15%), transparent 70%), #14171b;
    app-region: drag }
  [data-window-frame="none"] body { box-shadow: inset 0 0 0 1px rgb(255 255 255 / 10%) }
  img { display: block; width: 52px; height: 52px; animation: float 3.6s ease-in-out infinite }
  body:not(:has(img)) { grid-template-columns: minmax(0, 1fr) }
  h1 { font-size: 15px; font-weight: 600 }
  p { color: var(--secondary); font-size: 12px }
  h1, p { overflow: hidden; text-overflow: ellipsis; white-space: nowrap }
  h1 { padding-right: 56px }
  #version { margin-left: 8px; color: var(--gold); font-size: 12px; font-weight: 400; font-variant-numeric: tabular-nums }
  #bar { height: 4px; margin: 10px 0 8px; overflow: hidden; border-radius: 2px; background: rgb(255 255 255 / 9%) }
  #bar i { display: block; width: 38%; height: 100%; border-radius: inherit;
    background: linear-gradient(90deg, transparent, var(--gold) 45%, rgb(244 214 150)); animation: sweep 1.8s ease-in-out infinite }
  nav { position: absolute; top: 8px; right: 8px; display: flex; gap: 2px }
  button { width: 26px; height: 24px; border: 0; border-radius: 6px; background: none; color: var(--secondary); font: inherit;
    cursor: pointer; app-region: no-drag }
  button svg { display: block; margin: auto; width: 12px; height: 12px; fill: none; stroke: currentcolor; stroke-width: 1.4;
    stroke-linecap: round }
  button:hover { background: rgb(255 255 255 / 10%); color: #e4ebf6 }
  button:focus-visible { outline: 2px solid rgb(42 102 238) }
  [data-window-frame="system"] #close { display: none }
  /* The mini form, and what a frame of the system leaves of either. */
  @media (max-height: 100px) {
    #bar { margin: 7px 0 5px }
    img { width: 40px; height: 40px }
  }
  @media (max-height: 76px) {
    body { gap: 12px; padding: 0 16px }
    img { width: 30px; height: 30px }
    h1 { font-size: 13px }
    #bar { height: 3px; margin: 7px 0 0 }
    #version, #detail { display: none }
    nav { top: 6px }
  }
  @media (max-height: 44px) { img { width: 20px; height: 20px } #bar { margin-top: 3px } nav { top: 0 } }
  @keyframes sweep { from { translate: -110% } to { translate: 275% } }
  @keyframes float { 50% { translate: 0 -3px } }
  @media (prefers-reduced-motion: reduce) {
    img { animation: none }
    #bar i { animation-duration: 6s }
  }`

/**
 * Asks for the status twice a second. A null status, or a field that is no string, leaves the last
 * text standing, so a half-written file causes no flicker. Text is only set when it differs,
 * because the message is a live region and setting it anew could have it announced again. The mini
 * button keeps its state here alone and changes its icon and title before the window has moved. As
 * this is placed inside a script element, it must not contain that element's closing tag.
 */
const SCRIPT = `
  const element = (id) => document.getElementById(id)
  let isMini = false
  function showStatus() {
    const status = tessaryUpdater.readStatus()
    for (const name of ['message', 'detail']) {
      const text = status && status[name]
      if (typeof text === 'string' && element(name).textContent !== text) element(name).textContent = text
    }
  }
  element('mini').onclick = () => {
    isMini = !isMini
    element('mini').querySelector('path').setAttribute('d', isMini ? 'M2.5 2.5h7v7h-7z' : 'M2 6h8')
    element('mini').title = isMini ? '恢复大小' : '缩小到角落'
    tessaryUpdater.setMini(isMini)
  }
  element('close').onclick = () => tessaryUpdater.isPreview() ? tessaryUpdater.closePreview() : tessaryUpdater.closeWindow()
  showStatus()
  setInterval(showStatus, 500)`

/** The page reads its status through the address at which synchronous calls are answered. */
const POLICY = [
  "default-src 'none'",
  'img-src file:',
  "style-src 'unsafe-inline'",
  "script-src 'unsafe-inline'",
  `connect-src ${toVirtualAddress(`${ORIGIN}/`)}`,
].join('; ')

export interface UpdateWindowPage {
  readonly latestVersion: string
  /** Empty without one. */
  readonly logoPath: string
  readonly preview: boolean
}

export function createUpdateWindowHtml({ latestVersion, logoPath, preview }: UpdateWindowPage): string {
  // Gives the page something to show before the script's first reading, and also if no reading
  // ever succeeds.
  const { message, detail } = updateWindowStatus('working', latestVersion)
  // An empty path yields an empty string and thus no img element, upon which the style falls back
  // to a single column.
  const logo = logoPath && `<img src="${htmlEscape(toFileUrl(logoPath))}" alt="">`
  // Outside a preview the title tells the user that the update goes on after the window is closed.
  const closing = preview ? '关闭预览' : '关闭窗口，更新会继续'
  // The script stands after the elements it looks up, since it runs as soon as the parser reaches
  // it.
  return `<!doctype html><html lang="zh-CN"><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
<title>Tessary Hub正在更新</title>
<style>${STYLE}</style>
<body>${logo}
<main>
  <h1><span id="message" role="status">${message}</span><span id="version">${htmlEscape(latestVersion)}</span></h1>
  <div id="bar" role="progressbar" aria-label="正在更新"><i></i></div>
  <p id="detail">${detail}</p>
</main>
<nav>
  <button id="mini" title="缩小到角落" aria-label="缩小到角落"><svg viewBox="0 0 12 12"><path d="M2 6h8"/></svg></button>
  <button id="close" title="${closing}" aria-label="${closing}"><svg viewBox="0 0 12 12"><path d="m2.5 2.5 7 7m0-7-7 7"/></svg></button>
</nav>
<script>${SCRIPT}</script>
`
}
