// The documents of the host's own dialogs. They hold no outside text: their scripts fill that in as text nodes.

const icon = (path: string) =>
  `url("data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 24 24' fill='none' stroke='black' stroke-width='1.8' stroke-linejoin='round'%3E%3Cpath d='${path}'/%3E%3C/svg%3E")`

/** The colours, sizes and fonts are those of the application's pages: `src/pages/ui/tokens.css`. */
const COMMON_STYLE = `
  * { box-sizing: border-box; margin: 0; padding: 0 }
  [hidden] { display: none !important }
  :root { --text: #e4ebf6; --secondary: rgb(228 235 246 / 62%); --faint: rgb(228 235 246 / 52%);
    --line: rgb(255 255 255 / 8%); --hover: rgb(255 255 255 / 6%); --pressed: rgb(255 255 255 / 10%); --sunken: #0c0e10;
    --gold: rgb(204 163 86); --gold-bright: rgb(226 189 118); --gold-tint: rgb(204 163 86 / 14%); --focus: rgb(42 102 238) }
  html { color-scheme: dark; background: #16191d; color: var(--text); user-select: none;
    font: 13px/1.6 "Microsoft YaHei UI", "Microsoft YaHei", DengXian, "Segoe UI Variable Text", "Segoe UI", "PingFang SC",
      "Noto Sans CJK SC", sans-serif }
  body { height: 100vh; display: flex; flex-direction: column }
  [data-window-frame="none"] body { border: 1px solid var(--line) }
  header { flex: none; padding: 18px 24px 8px; font-size: 15px; font-weight: 600; -webkit-app-region: drag }
  [data-window-frame="system"] header { display: none }
  footer { flex: none; display: flex; align-items: center; justify-content: flex-end; gap: 8px; padding: 12px 24px 20px }
  button, input, select { height: 32px; padding: 0 14px; border: 1px solid var(--line); border-radius: 8px;
    background: var(--hover); color: inherit; font: inherit; outline: none; white-space: nowrap }
  input { min-width: 0; padding: 0 10px; background: var(--sunken) }
  select option { background: #22272d }
  input:focus { border-color: var(--focus) }
  button { cursor: pointer }
  button:hover { background: var(--pressed) }
  button:focus-visible, select:focus-visible { outline: 2px solid var(--focus); outline-offset: 1px }
  button.primary { border-color: transparent; background: var(--gold); color: #1c1508; font-weight: 600 }
  button.primary:hover { background: var(--gold-bright) }`

function documentOf(style: string, body: string): string {
  return `<!doctype html><html lang="zh-CN"><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; img-src data:">
<style>${COMMON_STYLE}${style}</style><body><header></header>${body}`
}

export const MESSAGE_DOCUMENT = documentOf(
  `header { color: var(--secondary); font-size: 13px; font-weight: 400 }
  main { flex: 1; display: flex; gap: 14px; padding: 14px 24px 0; overflow: auto }
  #sign { flex: none; width: 36px; height: 36px; border-radius: 50%; background: rgb(122 162 255 / 14%); color: rgb(122 162 255);
    font-size: 20px; font-weight: 700; line-height: 36px; text-align: center }
  #sign.warning { background: var(--gold-tint); color: var(--gold-bright) }
  #sign.error { background: rgb(242 131 123 / 12%); color: #f2837b }
  #message { margin: 5px 0 6px; font-size: 15px }
  #detail { color: var(--secondary); white-space: pre-wrap; overflow-wrap: anywhere; user-select: text }`,
  `<main role="alertdialog"><div id="sign" aria-hidden="true"></div><div><h1 id="message"></h1><p id="detail"></p></div></main>
  <footer id="buttons"></footer>`,
)

export const PATH_DOCUMENT = documentOf(
  `.bar { flex: none; display: flex; align-items: center; gap: 8px; padding: 10px 24px }
  #address, #name { flex: 1 }
  #name-label { color: var(--secondary) }
  #filter { max-width: 240px }
  main { flex: 1; display: flex; min-height: 0; margin: 0 24px; border: 1px solid var(--line); border-radius: 12px;
    background: var(--sunken); overflow: hidden }
  nav { flex: none; width: 140px; padding: 6px; border-right: 1px solid var(--line); overflow: auto }
  nav button { width: 100%; border: 0; background: none; color: var(--secondary); text-align: left }
  nav button:hover { background: var(--hover) }
  nav button[aria-current="true"] { background: var(--gold-tint); color: var(--text) }
  ul { flex: 1; padding: 6px; overflow: auto; outline: none; scrollbar-width: thin }
  ul:empty::after { content: "这里没有可选择的内容"; display: grid; place-items: center; height: 100%; color: var(--faint) }
  li { display: grid; grid-template-columns: 16px 1fr 76px 124px; align-items: center; gap: 10px; height: 30px;
    padding: 0 10px; border-radius: 6px; content-visibility: auto }
  li:hover { background: var(--hover) }
  li[aria-selected="true"] { background: var(--gold-tint) }
  li::before { content: ""; height: 16px; background: var(--faint); mask: ${icon('M5 3h9l5 5v13H5zM14 3v5h5')} }
  li.folder::before { background: var(--gold); mask: ${icon('M2 5h7l2 3h11v12H2z')} }
  li span { overflow: hidden; text-overflow: ellipsis; white-space: nowrap }
  li span + span { color: var(--faint); font-size: 12px; text-align: right; font-variant-numeric: tabular-nums }
  footer { padding-top: 2px }
  #notice { flex: 1; color: var(--gold-bright) }`,
  `<div class="bar">
    <button id="up">上一级</button><input id="address" aria-label="位置" spellcheck="false">
    <input id="new-name" aria-label="新文件夹名称" title="按回车键创建" hidden><button id="new-folder">新建文件夹</button>
  </div>
  <main><nav id="places"></nav><ul id="entries" role="listbox" tabindex="0" aria-label="文件和文件夹"></ul></main>
  <div class="bar">
    <label id="name-label" for="name"></label><input id="name" spellcheck="false">
    <select id="filter" aria-label="文件类型"></select>
  </div>
  <footer><p id="notice" role="status"></p><button id="cancel">取消</button><button id="accept" class="primary"></button></footer>`,
)
