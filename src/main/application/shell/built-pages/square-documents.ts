/*
 * Serves each square as a single HTML page, put together on request from one script file and one
 * style file. The address picks the kind, the kind picks the files and the title, and
 * `squareDocument` sets both into a page whose content policy admits just that script. Nothing is
 * kept between requests.
 */
import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import type { SchemeRequest, SchemeResponse } from '#desktop/host.ts'
import { SQUARE_KINDS, squareUrl, type SquareKind } from '#shared/bridge/squares.ts'
import { standalonePath, type Installation } from '#main/platform/installation.ts'
import { isRead, served, unavailable } from './responses.ts'

const TITLES: Record<SquareKind, string> = { model: '模型广场', skill: '创作广场' }

/**
 * Compares whole addresses and allows one trailing slash; with a query or fragment added, the
 * address names no square.
 */
const squareAt = (url: string) => SQUARE_KINDS.find((kind) => url === squareUrl(kind) || url === `${squareUrl(kind)}/`)

export const isSquareDocumentUrl = (url: string): boolean => squareAt(url) !== undefined

/** Each square is one document that holds its own script and styles, and may load nothing else. */
export function createSquareDocumentHandler(
  installation: Pick<Installation, 'root'>,
): (request: SchemeRequest) => Promise<SchemeResponse> {
  const read = (fileName: string) => readFile(standalonePath(installation, fileName), 'utf8')

  return async (request) => {
    const kind = squareAt(request.url)
    if (!kind || !isRead(request)) return unavailable(404)
    try {
      // Both files are needed: if either cannot be read, the answer is 503 and not half a page.
      const [script, styles] = await Promise.all([read(`square-${kind}.js`), read(`square-${kind}.css`)])
      return served(request, 'text/html; charset=utf-8', Buffer.from(squareDocument(TITLES[kind], script, styles)))
    } catch {
      return unavailable(503)
    }
  }
}

function squareDocument(title: string, source: string, styles: string): string {
  // Inside a script element, `</script` would end it early and `<!--` can change how the rest is
  // parsed. In a JavaScript string `\x3C` still means `<`, so `'</script>'` keeps its value. This
  // has to come before the hash, which must cover the text as embedded.
  const script = source.replace(/<(?=\/script|!--)/gi, '\\x3C')
  const policy = [
    "default-src 'none'",
    `script-src 'sha256-${createHash('sha256').update(script).digest('base64')}'`,
    "style-src 'unsafe-inline'",
    'img-src data:',
    'font-src data:',
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; ')
  // The script stands directly between its tags: even one added line break there would no longer
  // match the hash, and the browser would not run it.
  return `<!doctype html>
<html lang="zh-CN">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${policy}">
<title>${title}</title>
<style>${styles}</style>
</head>
<body><div id="root"></div><script>${script}</script></body>
</html>
`
}
