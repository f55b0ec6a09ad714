// The documents of the host's own dialogs. They hold no outside text: their scripts fill that in as text nodes.

const icon = (path: string) =>
  `url("data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 24 24' fill='none' stroke='black' stroke-width='1.8' stroke-linejoin='round'%3E%3Cpath d='${path}'/%3E%3C/svg%3E")`

const COMMON_STYLE = `
  * { box-sizing: border-box; margin: 0; padding: 0 }
  [hidden] { display: none !important }
  html { color-scheme: dark; background: #16181b; color: #e7e9ec; user-select: none;
    font: 13px/1.6 system-ui, "Microsoft YaHei", "PingFang SC", "Noto Sans CJK SC", sans-serif }
  body { height: 100vh; display: flex; flex-direction: column }
  [data-window-frame="none"] body { border: 1px solid #383c43 }
  header { flex: none; padding: 14px 20px 4px; font-weight: 600; -webkit-app-region: drag }
  [data-window-frame="system"] header { display: none }
  footer { flex: none; display: flex; align-items: center; justify-content: flex-end; gap: 8px; padding: 12px 20px 16px }
  button, input, select { height: 32px; padding: 0 12px; border: 1px solid #33373d; border-radius: 8px;
    background: #22252a; color: inherit; font: inherit; outline: none; white-space: nowrap }
  input { min-width: 0; background: #101214 }
  input:focus { border-color: #8a929e }
  button { cursor: pointer }
  button:hover { background: #2c3036 }
  button:focus-visible, select:focus-visible { outline: 2px solid #8a929e; outline-offset: 1px }
  footer button { min-width: 84px; padding: 0 16px }
  button.primary { border-color: transparent; background: #e7e9ec; color: #101214; font-weight: 600 }
  button.primary:hover { background: #fff }`

function documentOf(style: string, body: string): string {
  return `<!doctype html><html lang="zh-CN"><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; img-src data:">
<style>${COMMON_STYLE}${style}</style><body><header></header>${body}`
}

export const MESSAGE_DOCUMENT = documentOf(
  `header { color: #9aa1ab; font-weight: 400 }
  main { flex: 1; display: flex; gap: 14px; padding: 14px 20px 0; overflow: auto }
  #sign { flex: none; width: 36px; height: 36px; border-radius: 50%; background: #6ea8fe26; color: #6ea8fe;
    font-size: 20px; font-weight: 700; line-height: 36px; text-align: center }
  #sign.warning { background: #f2b84b26; color: #f2b84b }
  #sign.error { background: #f4707026; color: #f47070 }
  #message { margin: 5px 0 6px; font-size: 15px }
  #detail { color: #aab0b9; white-space: pre-wrap; overflow-wrap: anywhere; user-select: text }`,
  `<main role="alertdialog"><div id="sign" aria-hidden="true"></div><div><h1 id="message"></h1><p id="detail"></p></div></main>
  <footer id="buttons"></footer>`,
)

export const PATH_DOCUMENT = documentOf(
  `.bar { flex: none; display: flex; align-items: center; gap: 8px; padding: 10px 20px }
  #address, #name { flex: 1 }
  #name-label { color: #9aa1ab }
  #filter { max-width: 240px }
  main { flex: 1; display: flex; min-height: 0; margin: 0 20px; border: 1px solid #2a2e33; border-radius: 10px;
    background: #101214; overflow: hidden }
  nav { flex: none; width: 140px; padding: 6px; border-right: 1px solid #2a2e33; overflow: auto }
  nav button { width: 100%; border: 0; background: none; color: #aab0b9; text-align: left }
  nav button[aria-current="true"] { background: #22252a; color: inherit }
  ul { flex: 1; padding: 6px; overflow: auto; outline: none; scrollbar-width: thin }
  ul:empty::after { content: "这里没有可选择的内容"; display: grid; place-items: center; height: 100%; color: #6d747e }
  li { display: grid; grid-template-columns: 16px 1fr 76px 124px; align-items: center; gap: 10px; height: 30px;
    padding: 0 10px; border-radius: 6px; content-visibility: auto }
  li:hover { background: #1b1e22 }
  li[aria-selected="true"] { background: #30353c }
  li::before { content: ""; height: 16px; background: #8a929e; mask: ${icon('M5 3h9l5 5v13H5zM14 3v5h5')} }
  li.folder::before { background: #f2b84b; mask: ${icon('M2 5h7l2 3h11v12H2z')} }
  li span { overflow: hidden; text-overflow: ellipsis; white-space: nowrap }
  li span + span { color: #7d848e; font-size: 12px; text-align: right; font-variant-numeric: tabular-nums }
  footer { padding-top: 2px }
  #notice { flex: 1; color: #f2b84b }`,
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
